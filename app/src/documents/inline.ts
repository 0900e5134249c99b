/** Text with inline Markdown: its styled runs, its plain words, and the direction it is read in. */
import { MARKDOWN_FORMS } from '@agent-vantle/contract/markdown-forms';
import { decodeHTMLStrict } from 'entities';
import { Marked, type MarkedToken, type Token } from 'marked';

export interface TextRun {
  text: string;
  bold?: true;
  italic?: true;
  code?: true;
  struck?: true;
  /** The address that it leads to. */
  link?: string;
}

/** A remark to whoever edits the text, and a table in the language of web pages. Every other tag is a word like others. */
const KNOWN_TAGS = /^ {0,3}(?:<!--(?:(?!-->)[\s\S])*-->|<table\b(?:(?!<\/table)[\s\S])*<\/table\s*>)[ \t]*(?:\n+|$)/i;

export const markdown = new Marked(MARKDOWN_FORMS as never, {
  tokenizer: {
    html(source) {
      const raw = KNOWN_TAGS.exec(source)?.[0];
      return raw === undefined ? undefined : { type: 'html', block: true, pre: false, raw, text: raw };
    },
    // An address in brackets is there to be read.
    def: () => undefined,
  },
});

/** The text as Markdown that means nothing but these letters. */
export const asWritten = (text: string): string => text.replace(/[!-/:-@[-`{-~]/g, '\\$&');

function walk(tokens: Token[], style: Omit<TextRun, 'text'>, found: TextRun[]): TextRun[] {
  for (const token of tokens as MarkedToken[]) {
    if (token.type === 'strong') walk(token.tokens, { ...style, bold: true }, found);
    else if (token.type === 'em') walk(token.tokens, { ...style, italic: true }, found);
    else if (token.type === 'del') walk(token.tokens, { ...style, struck: true }, found);
    else if (token.type === 'link') walk(token.tokens, { ...style, link: token.href }, found);
    else if (token.type === 'codespan') found.push({ ...style, code: true, text: token.text });
    // Inside a table cell this tag is the only way to write a line break.
    else if (token.type === 'br' || (token.type === 'html' && /^<br\s*\/?>$/i.test(token.text))) found.push({ ...style, text: '\n' });
    else if (token.type === 'html' && token.text.startsWith('<!--')) continue;
    else if (token.type === 'image') found.push({ ...style, text: token.text });
    else if ('tokens' in token && token.tokens?.length) walk(token.tokens, style, found);
    else if ('text' in token) found.push({ ...style, text: token.type === 'text' ? decodeHTMLStrict(token.text) : token.text });
  }
  return found;
}

export function runs(text: unknown): TextRun[] {
  const found = walk(markdown.Lexer.lexInline(String(text ?? ''), markdown.defaults), {}, []);
  return found.length > 0 ? found : [{ text: '' }];
}

export const plain = (text: unknown): string =>
  runs(text)
    .map((run) => run.text)
    .join('');

/** For places without any style, where a price that was crossed out would read like one that holds. */
export const unstyled = (text: unknown): string =>
  runs(text)
    .map((run) => (run.struck ? `~~${run.text}~~` : run.text))
    .join('');

const RIGHT_TO_LEFT = /[\u0590-\u08ff\ufb1d-\ufdff\ufe70-\ufeff]/g;
const ANY_LETTER = /\p{L}/gu;

/** As somebody set it, or 'around' for a text that stands among others which read from right to left. */
export type Direction = boolean | 'around';

/** Whether a text reads from right to left: it has such letters, and on its own no more of others. */
export function isRtl(text: string, given?: Direction): boolean {
  if (typeof given === 'boolean') return given;
  const ownLetters = text.match(RIGHT_TO_LEFT)?.join('').match(ANY_LETTER)?.length ?? 0;
  // An address or a name may have more letters than the sentence that it stands in.
  if (given === 'around' && /\p{L}/u.exec(text)?.[0].match(RIGHT_TO_LEFT)) return true;
  return ownLetters > 0 && ownLetters * 2 >= (text.match(ANY_LETTER)?.length ?? 0);
}
