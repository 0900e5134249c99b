/** Words and visible text, counted and cut alike wherever finished work is measured. */

export const LONGEST_TEXT = 400_000;

export const countWords = (text: string): number => text.match(/[\p{L}\p{N}][\p{L}\p{N}'’-]*/gu)?.length ?? 0;

const HIDDEN = /<(script|style|noscript|template)\b[\s\S]*?<\/\1\s*>|<!--[\s\S]*?-->/gi;
const ENTITIES: [RegExp, string][] = [
  [/&nbsp;/g, ' '],
  [/&quot;/g, '"'],
  [/&#0?39;|&apos;/g, "'"],
  [/&amp;/g, '&'],
];

export function visibleText(html: string): string {
  const text = html.replace(HIDDEN, '').replace(/<[^>]*>/g, ' ');
  return ENTITIES.reduce((plain, [entity, sign]) => plain.replace(entity, sign), text).replace(/[ \t]+/g, ' ');
}
