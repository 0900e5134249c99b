/** What an answer shows while its last line is still being written: emphasis and code look at once as they will in the end. */

const CODE = /(`+)(?!`)[^\n]+?(?<!`)\1(?!`)/g;
const FENCE = /^ {0,3}(?:```|~~~)/gm;
/** A link whose address is not complete; until then only its words matter. */
const HALF_LINK = /!?\[([^\]\n]*)\]\([^)\n]*$/;

export function closeHalfWritten(text: string): string {
  if ((text.match(FENCE)?.length ?? 0) % 2) return text;
  const start = text.lastIndexOf('\n') + 1;
  const line = text.slice(start).replace(HALF_LINK, '$1').trimEnd();
  const plain = line.replace(CODE, '');
  // A sign that stands alone at the end has nothing to mark yet.
  if (plain.includes('`')) return text.slice(0, start) + (line.endsWith('`') ? line.replace(/`+$/, '') : `${line}\``);
  if (plain.split('**').length % 2) return text.slice(0, start) + line;
  const words = line.replace(/\*+$/, '').trimEnd();
  return text.slice(0, start) + (plain.endsWith('**') ? words : `${words}**`);
}
