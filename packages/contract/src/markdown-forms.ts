/** Forms of inline Markdown that people and models write and the common rules leave as typed; for every reader that the application has. */

/**
 * The numbers that a list's items are written with: dates ("24.", "26.") and places ("3.", "2.", "1.") don't count on by one, as
 * the usual rules have it. Where all are the same they do.
 */
export function itemNumbers(items: readonly { raw: string }[]): number[] {
  const written = items.map(({ raw }) => Number.parseInt(raw, 10) || 0);
  return new Set(written).size === 1 ? written.map((first, index) => first + index) : written;
}

interface Reading {
  lexer: { inlineTokens(text: string): object[] };
}

/** The usual rules take **「…」** between letters for plain asterisks, as they expect blanks around words. */
const BOLD_WITHOUT_BLANKS = /^\*\*(?=\S)([^*\n]+)(?<=\S)\*\*(?!\*)(?=(.?))/u;
const NO_BLANKS = /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}]/u;

/** A picture whose name has blanks, which the usual rules take for words in brackets. */
const PICTURE_WITH_BLANKS = /^!\[([^\]\n]*)\]\(\s*((?=\S* \S)[^\n<>"]*?\.(?:png|jpe?g|gif|bmp|svg))(?:\s+"[^"\n]*")?\s*\)/i;

/** Between digits asterisks are for reckoning: 120*60*75 cm, 2**3. */
const TIMES = /(?<=\d)\*+(?=\d)/g;

/** A formula as mathematicians type it. The usual rules read its signs as emphasis and drop some; only these signs tell it from two prices. */
const FORMULA =
  /^(?:\$\$((?:(?!\$\$|\n[ \t]*\n)[\s\S]){1,4000})\$\$|\$(?=\S)([^$\n]+)(?<=\S)\$(?!\d)|\\\(((?:(?!\\\)|\n[ \t]*\n)[\s\S]){1,4000})\\\)|\\\[((?:(?!\\\]|\n[ \t]*\n)[\s\S]){1,4000})\\\])/;
const MATHS = /(?<!\\)(?:\\[a-z]|[_^])/i;
function formulaAt(source: string): string | undefined {
  const [raw, ...parts] = FORMULA.exec(source) ?? [];
  return MATHS.test(parts.find(Boolean) ?? '') ? raw : undefined;
}

/** The usual rules drop what a row has beyond its columns, as `a || b` has: code stays whole, and the last cell takes in the rest. */
function fitRow(row: string, columns: number): string {
  const cellsOf = (text: string) => text.split(/(?<!\\)\|/);
  const text = row.trim().replace(/^\||(?<!\\)\|$/g, '');
  if (cellsOf(text).length <= columns) return row;
  const cells = cellsOf(text.replace(/(`+)[^`]+\1/g, (code) => code.replace(/(?<!\\)\|/g, '\\|')));
  while (cells.length > columns && !cells.at(-1)!.trim()) cells.pop();
  return `|${[...cells.slice(0, columns - 1), cells.slice(columns - 1).join('\\|')].join('|')}|`;
}
const TABLE = /^[^\n]*\|[^\n]*\n[ \t]*\|?[ \t]*:?-[-:| \t]*(?:\n|$)/;
interface TableReader {
  table(source: string): { raw: string } | undefined;
}

export const MARKDOWN_FORMS = {
  hooks: { emStrongMask: (text: string) => text.replace(TIMES, (signs) => '+'.repeat(signs.length)) },
  tokenizer: {
    emStrong: (source: string, _masked: string, before: string) => (/^\*+\d/.test(source) && /\d$/.test(before) ? undefined : false),
    /** One tilde says "about", or begins a path: two strike words. */
    del: (source: string) => (source.startsWith('~~') ? false : undefined),
    table(this: TableReader, source: string) {
      if (!TABLE.test(source)) return false;
      const lines = source.split(/(?<=\n)/);
      const columns = lines[1]!.split('|').filter((part) => part.trim()).length;
      const end = lines.findIndex((line) => !line.trim());
      const fitted = lines.map((line, index) => (index < 2 || (end >= 0 && index > end) ? line : line.replace(/^.+/, (row) => fitRow(row, columns))));
      const token = (Object.getPrototypeOf(this) as TableReader).table.call(this, fitted.join(''));
      return token && { ...token, raw: lines.slice(0, token.raw.split(/(?<=\n)/).length).join('') };
    },
  },
  extensions: [
    {
      name: 'paragraph',
      level: 'block' as const,
      start: (source: string) => source.indexOf('\n$$'),
      tokenizer(source: string) {
        const text = source.startsWith('$$') ? formulaAt(source) : undefined;
        const rest = text === undefined ? undefined : /^[ \t]*(?:\n|$)/.exec(source.slice(text.length))?.[0];
        return rest === undefined ? undefined : { type: 'paragraph', raw: text + rest, text, tokens: [{ type: 'text', raw: text, text }] };
      },
    },
    {
      name: 'text',
      level: 'inline' as const,
      start: (source: string) => source.search(/\$|\\[([]/),
      tokenizer(source: string) {
        const text = formulaAt(source);
        return text === undefined ? undefined : { type: 'text', raw: text, text };
      },
    },
    {
      name: 'image',
      level: 'inline' as const,
      start: (source: string) => source.indexOf('!['),
      tokenizer(source: string) {
        const [raw, text, href] = PICTURE_WITH_BLANKS.exec(source) ?? [];
        return raw === undefined ? undefined : { type: 'image', raw, text, href };
      },
    },
    {
      name: 'strong',
      level: 'inline' as const,
      start: (source: string) => source.indexOf('**'),
      tokenizer(this: Reading, source: string) {
        const found = BOLD_WITHOUT_BLANKS.exec(source);
        if (!found || !(NO_BLANKS.test(found[2]!) || /^\p{P}/u.test(found[1]!))) return undefined;
        return { type: 'strong', raw: found[0], text: found[1]!, tokens: this.lexer.inlineTokens(found[1]!) };
      },
    },
  ],
};
