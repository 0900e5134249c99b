/** The inline forms of Markdown. What is not recognised stays text, so nothing an answer holds can become markup. */

export type InlineNode =
  | { type: 'text'; text: string }
  | { type: 'code'; text: string }
  | { type: 'break' }
  | { type: 'strong' | 'em'; children: InlineNode[] }
  | { type: 'link'; href: string; children: InlineNode[]; image?: true };

/** A link target without control characters; empty when its scheme is none that a reader would follow. */
export function safeHref(target: string): string {
  const href = target.replace(/[\u0000-\u0020\u007f-\u009f]/g, '').trim();
  return /^[a-z][a-z0-9+.-]*:/i.test(href) && !/^(?:https?|mailto|tel):/i.test(href) ? '' : href;
}

export function plainText(nodes: InlineNode[]): string {
  return nodes.map((node) => ('text' in node ? node.text : 'children' in node ? plainText(node.children) : '')).join('');
}

const ESCAPE = /\\([^A-Za-z0-9])/y; // A backslash before a letter or digit is part of a Windows path.
const CODE = /(`+)(?!`)([\s\S]+?)(?<!`)\1(?!`)/y;
const BREAK = / {2,}\n/y;
const TARGET = /\(\s*(?!\s)((?:[^\s()]|\([^\s()]*\))*)(?:\s+"[^"]*")?\s*\)/y;
const BARE_LINK = /<?(https?:\/\/[^\s<>()]+)>?/iy;
const SENTENCE_END = /(?<=[^.,;:!?'"*_،؛؟。])[.,;:!?'"*_،؛؟。]+$/;
/** What is taken as text at once when no form begins at a place. */
const PLAIN = /`+| +|[\s\S][^\\`*_![<hH ]*/y;

const EMPHASIS = [
  { mark: '**', type: 'strong', closing: /[^\s]\*\*(?!\*)/g },
  { mark: '__', type: 'strong', closing: /[^\s]__(?![\p{L}\p{N}_])/gu },
  { mark: '*', type: 'em', closing: /[^\s*]\*(?!\*)/g },
  { mark: '_', type: 'em', closing: /[^\s_]_(?![\p{L}\p{N}_])/gu },
] as const;

function matchAt(pattern: RegExp, text: string, at: number): RegExpExecArray | null {
  pattern.lastIndex = at;
  return pattern.exec(text);
}

/** Emphasis within emphasis beyond this is text: a row of asterisks must not exhaust the stack. */
const DEEPEST = 20;

export function parseInline(text: string, insideLink = false, depth = 0): InlineNode[] {
  if (depth > DEEPEST) return [{ type: 'text', text }];
  const nodes: InlineNode[] = [];
  // A mark without a closing partner has none further on either; searching again for each would take quadratic time.
  const unclosed = new Set<string>();
  let at = 0;
  let labelEnd = -1;

  const addText = (piece: string) => {
    const last = nodes.at(-1);
    if (last?.type === 'text') last.text += piece;
    else nodes.push({ type: 'text', text: piece });
  };

  const emphasis = (): boolean => {
    // "my_final_report.pdf" is a name.
    if (text[at] === '_' && /[\p{L}\p{N}]$/u.test(text.slice(Math.max(0, at - 2), at))) return false;
    for (const { mark, type, closing } of EMPHASIS) {
      const start = at + mark.length;
      if (!text.startsWith(mark, at) || unclosed.has(mark) || !/\S/.test(text[start] ?? ' ')) continue;
      closing.lastIndex = start;
      const found = closing.exec(text);
      if (!found) {
        unclosed.add(mark);
        continue;
      }
      const end = closing.lastIndex;
      nodes.push({ type, children: parseInline(text.slice(start, end - mark.length), insideLink, depth + 1) });
      at = end;
      return true;
    }
    return false;
  };

  const link = (): boolean => {
    const image = text[at] === '!';
    const open = image ? at + 1 : at;
    if (text[open] !== '[' || insideLink) return false;
    if (labelEnd <= open) labelEnd = text.indexOf(']', open);
    if (labelEnd < 0) labelEnd = Number.POSITIVE_INFINITY;
    const target = text[labelEnd + 1] === '(' ? matchAt(TARGET, text, labelEnd + 1) : null;
    if (!target) return false;
    const label = text.slice(open + 1, labelEnd) || target[1]!;
    const href = safeHref(target[1]!);
    if (href) nodes.push({ type: 'link', href, children: parseInline(label, true, depth + 1), ...(image && { image }) });
    else addText(label);
    at = labelEnd + 1 + target[0].length;
    return true;
  };

  const take = (pattern: RegExp, add: (found: RegExpExecArray) => void): boolean => {
    const found = matchAt(pattern, text, at);
    if (!found) return false;
    add(found);
    at += found[0].length;
    return true;
  };
  const bareLink = (): boolean => {
    const found = matchAt(BARE_LINK, text, at);
    if (!found) return false;
    const [whole, inside] = found as unknown as [string, string];
    // What ends the sentence is not part of the address, unless the address stands in brackets of its own.
    const address = whole.endsWith('>') ? inside : inside.replace(SENTENCE_END, '');
    nodes.push({ type: 'link', href: safeHref(address), children: [{ type: 'text', text: address }] });
    at += whole.length - (whole.endsWith('>') ? 0 : inside.length - address.length);
    return true;
  };

  while (at < text.length) {
    const char = text[at]!;
    const taken =
      (char === '\\' && take(ESCAPE, ([, escaped]) => addText(escaped!))) ||
      (char === '`' && take(CODE, ([, , code]) => nodes.push({ type: 'code', text: code!.trim() }))) ||
      (char === ' ' && take(BREAK, () => nodes.push({ type: 'break' }))) ||
      ((char === '*' || char === '_') && emphasis()) ||
      ((char === '[' || char === '!') && link()) ||
      (/[<h]/i.test(char) && !insideLink && bareLink());
    if (!taken) take(PLAIN, ([plain]) => addText(plain));
  }
  return nodes;
}
