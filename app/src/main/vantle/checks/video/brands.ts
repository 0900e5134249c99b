/** The brands and styles that people keep in the folder, for a film to follow. */
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { inside } from '../../../../base/inside';

const LONGEST_BRAND = 16_000;

function brandFiles(folder: string): string[] {
  try {
    const names = readdirSync(join(folder, 'brands')).filter((name) => name.endsWith('.json') && !name.startsWith('_'));
    // What a link leads to may be anybody's.
    return names.filter((name) => inside(folder, join(folder, 'brands', name)));
  } catch {
    // Most folders have none.
    return [];
  }
}

export function brandNote(folder: string, chosen: string | undefined): string {
  const files = brandFiles(folder);
  if (files.length === 0) return '';
  if (chosen && files.includes(chosen)) {
    const text = readFileSync(join(folder, 'brands', chosen), 'utf8').slice(0, LONGEST_BRAND);
    return (
      `Brand or style that the person chose: brands/${chosen}. Its palette, fonts, captions, tone and avoid list override the style recipes and the style log; ` +
      `write them into \`plan.look\` and \`plan.brief.user_constraints\`.\n${text}`
    );
  }
  const names = files.map((name) => `brands/${name}`).join(', ');
  return `Brand files in this folder: ${names}. Their colours, fonts and style override the style recipes; use the one that the person names.`;
}
