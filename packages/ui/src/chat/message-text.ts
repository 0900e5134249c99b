/** How the person's own message reads: its links, its length and its time. */

const LONG_CHARACTERS = 600;
const LONG_LINES = 8;

export const isLongMessage = (text: string): boolean => text.length > LONG_CHARACTERS || text.split('\n').length > LONG_LINES;

export interface TextPiece {
  text: string;
  link: boolean;
}

/** A text cut into plain pieces and web links; punctuation after an address stays outside the link. */
export function linkify(text: string): TextPiece[] {
  const pieces: TextPiece[] = [];
  let from = 0;
  for (const match of text.matchAll(/https?:\/\/[^\s<>"]*[^\s<>".,;:!?')\]]/g)) {
    if (match.index > from) pieces.push({ text: text.slice(from, match.index), link: false });
    pieces.push({ text: match[0], link: true });
    from = match.index + match[0].length;
  }
  if (from < text.length) pieces.push({ text: text.slice(from), link: false });
  return pieces;
}

const SHORT_TIME: Intl.DateTimeFormatOptions = { day: 'numeric', month: 'short', hour: '2-digit', minute: '2-digit' };
/** By language: making a format takes longer than drawing the message. */
const formats = new Map<string, Intl.DateTimeFormat>();

function shortTime(language = ''): Intl.DateTimeFormat {
  const format = formats.get(language) ?? new Intl.DateTimeFormat(language || undefined, SHORT_TIME);
  formats.set(language, format);
  return format;
}

export function formatMessageTime(at: number | string | null | undefined, language?: string): string {
  if (at === undefined || at === null || at === '') return '';
  const date = new Date(at);
  if (Number.isNaN(date.getTime())) return '';
  try {
    return shortTime(language).format(date);
  } catch {
    return date.toLocaleString(); // A language tag that the platform does not know
  }
}
