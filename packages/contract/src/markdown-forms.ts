/** Forms of inline Markdown that people and models write and the common rules leave as typed; for every reader that the application has. */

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

export const MARKDOWN_FORMS = {
  hooks: { emStrongMask: (text: string) => text.replace(TIMES, (signs) => '+'.repeat(signs.length)) },
  tokenizer: {
    emStrong: (source: string, _masked: string, before: string) => (/^\*+\d/.test(source) && /\d$/.test(before) ? undefined : false),
    /** One tilde says "about", or begins a path: two strike words. */
    del: (source: string) => (source.startsWith('~~') ? false : undefined),
  },
  extensions: [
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
