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
const TARGET = /\(\s*((?:[^\s()]|\([^\s()]*\))*)(?:\s+"[^"]*")?\s*\)/y;
const BARE_LINK = /<?(https?:\/\/[^\s<>()]+)>?/iy;
/** What is taken as text at once when no form begins at a place. */
const PLAIN = /`+| +|[\s\S][^\\`*_![<hH ]*/y;

const EMPHASIS = [
  { mark: '**', type: 'strong', closing: /[^\s]\*\*(?!\*)/g },
  { mark: '__', type: 'strong', closing: /[^\s]__(?!_)/g },
  { mark: '*', type: 'em', closing: /[^\s*]\*(?!\*)/g },
  { mark: '_', type: 'em', closing: /[^\s_]_(?!_)/g },
] as const;

function matchAt(pattern: RegExp, text: string, at: number): RegExpExecArray | null {
  pattern.lastIndex = at;
  return pattern.exec(text);
}

export function parseInline(text: string, insideLink = false): InlineNode[] {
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
      nodes.push({ type, children: parseInline(text.slice(start, end - mark.length), insideLink) });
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
    if (href) nodes.push({ type: 'link', href, children: parseInline(label, true), ...(image && { image }) });
    else addText(label);
    at = labelEnd + 1 + target[0].length;
    return true;
  };

  while (at < text.length) {
    const char = text[at]!;
    let found: RegExpExecArray | null = null;
    if (char === '\\' && (found = matchAt(ESCAPE, text, at))) addText(found[1]!);
    else if (char === '`' && (found = matchAt(CODE, text, at))) nodes.push({ type: 'code', text: found[2]!.trim() });
    else if (char === ' ' && (found = matchAt(BREAK, text, at))) nodes.push({ type: 'break' });
    else if ((char === '*' || char === '_') && emphasis()) continue;
    else if ((char === '[' || char === '!') && link()) continue;
    else if (/[<h]/i.test(char) && !insideLink && (found = matchAt(BARE_LINK, text, at)))
      nodes.push({ type: 'link', href: safeHref(found[1]!), children: [{ type: 'text', text: found[1]! }] });
    else {
      found = matchAt(PLAIN, text, at)!;
      addText(found[0]);
    }
    at += found[0].length;
  }
  return nodes;
}
