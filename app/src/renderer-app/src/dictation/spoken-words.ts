/** Spoken words in a text that the person may go on writing in. */

const wordsOf = (text: string) => text.split(' ');

/** Puts what was understood by now in the place of what was understood before. Everything else stays as it was typed. */
export function withSpoken(text: string, before: string, now: string): string {
  const follow = (spoken: string) => (text.trim() && spoken ? `${text.trimEnd()} ${spoken}` : spoken || text);
  if (!before) return follow(now);
  const at = text.lastIndexOf(before);
  // The person has mended the words: only what was said since then is new.
  if (at < 0) return follow(wordsOf(now).slice(wordsOf(before).length).join(' '));
  const start = text.slice(0, at);
  return `${now ? start : start.trimEnd()}${now}${text.slice(at + before.length)}`;
}
