/** Names for chats: cut from the person's first request at once, then written by a small model. */

const TITLE_INPUT_CHARS = 2000;
export const TITLE_TIMEOUT_MS = 20_000;

const LONGEST = 80;
/** More than any title can need: a pasted log in one line would take the patterns below minutes. */
const LOOKED_AT = 4000;
const ATTACHED_FILES = '\n\nAttached private workspace files (';
const DEFAULT_TITLE = /^New session - \d{4}-\d{2}-\d{2}T/;

const LABEL = /^(?:title|titre|العنوان|عنوان)\s*[:：]\s*/i;
// biome-ignore lint/suspicious/noMisleadingCharacterClass: each joiner and selector is to be removed on its own.
const EMOJI = /[\p{Extended_Pictographic}\p{Emoji_Modifier}\u200D\uFE0F\u20E3]/gu;
const QUOTES = /["“”„«»‹›「」『』`]/g;
const DASHES = /[\u2013-\u2015]/g;
const LEADING_MARKS = /^[\s'‘’*_#>~-]+/;
const TRAILING_MARKS = /[\s'‘’*_#~]+$/;
const TRAILING_POINTS = /[\s.,;:!?¡¿،؛؟…。！？、-]+$/;

// Not "\b", which ends a word at any accent: "Noël" is no "no".
const REPLY_OPENING = /^(?:i['’]|here(?: is|['’]s)|(?:i|sure|sorry|certainly|okay|ok|unfortunately|yes|no)(?![\p{L}\p{M}\p{N}_])|as an ai)/iu;
const REPLY_REFUSAL = /(?:can['’]t|cannot) (?:help|do|assist)\b/i;

export const TITLE_INSTRUCTION =
  'Write a title of 3 to 7 words that names this chat, in the language of the message (Arabic stays Arabic, French stays French). ' +
  'Say what the person wants rather than repeating their first words. No quotes, no emojis, no final punctuation. Answer with the title only.';

const firstChars = (text: string, count: number) => [...text].slice(0, count).join('');

/** The person's request, without the listing of attached files. */
export function promptText(prompt: unknown): string {
  return (String(prompt ?? '').split(ATTACHED_FILES, 1)[0] as string).trim();
}

/** What the small model reads to name the chat. */
export const titleText = (prompt: unknown): string => firstChars(promptText(prompt), TITLE_INPUT_CHARS);

export function cleanTitle(text: unknown, mostWords = 7): string | null {
  if (typeof text !== 'string') return null;
  const line =
    text
      .trimStart()
      .slice(0, LOOKED_AT)
      .split(/\r?\n/)
      .find((candidate) => candidate.trim()) ?? '';
  const plain = line.trim().replace(LABEL, '').replace(EMOJI, '').replace(QUOTES, '').replace(DASHES, '-').replace(/\s+/g, ' ').trim();
  const bare = [LEADING_MARKS, TRAILING_MARKS, TRAILING_POINTS, LEADING_MARKS, TRAILING_MARKS].reduce((title, marks) => title.replace(marks, ''), plain);
  const words = bare.split(' ').filter(Boolean).slice(0, mostWords);
  const title = firstChars(words.join(' '), LONGEST).replace(TRAILING_POINTS, '').trim();
  return /[\p{L}\p{N}]/u.test(title) ? title : null;
}

export function fallbackTitle(prompt: unknown): string | null {
  return cleanTitle(promptText(prompt).replace(/\s+/g, ' '), 6);
}

/** A model that answers the message instead of naming it. */
export function looksLikeReply(title: string): boolean {
  const trimmed = title.trim();
  return REPLY_OPENING.test(trimmed) || REPLY_REFUSAL.test(trimmed);
}

export function isUntitled(title: unknown): boolean {
  return typeof title !== 'string' || !title.trim() || DEFAULT_TITLE.test(title);
}
