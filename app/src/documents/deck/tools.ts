/** The two presentation tools: a deck from an outline, and another version of a deck made here. */
import { existsSync, readFileSync, statSync } from 'node:fs';
import { openPptx } from '../office/presentation';
import { checkExt, DocError, resolveRead, resolveWrite, writeInProject } from '../paths';
import { buildDeck, type DeckSummary, type LoadImage } from './build';
import { keepChanges } from './changes';
import { applyEdits } from './edits';
import type { DeckOutline, Given } from './outline';
import { PDF_MARK } from './pdf/render';
import { loadImage } from './pictures';
import { currentSlides } from './pptx/current';
import { readOutline } from './pptx/stored-outline';
import { darker, isTheme, lighter, pickTheme, THEME_NAMES } from './themes';

function isOwnPdf(path: string): boolean {
  try {
    return readFileSync(path).includes(PDF_MARK);
  } catch {
    return false; // one that can't be read is the person's
  }
}

interface Outputs {
  pptx: string;
  pdf: string;
}

/** The PDF stands beside the deck and never takes the place of another PDF. */
function outputs(given: unknown): Outputs {
  const pptx = resolveWrite(given);
  checkExt(pptx, ['.pptx'], 'A presentation');
  const stem = pptx.slice(0, -'.pptx'.length);
  const free = (path: string) => !existsSync(path) || isOwnPdf(path);
  if (free(`${stem}.pdf`)) return { pptx, pdf: `${stem}.pdf` };
  let pdf = `${stem}-slides.pdf`;
  for (let count = 2; !free(pdf); count++) pdf = `${stem}-slides-${count}.pdf`;
  return { pptx, pdf };
}

function report({ pptx, pdf }: Outputs, verb: string, { slides, theme, direction, layouts, fixed, problems, note }: DeckSummary): string {
  return [
    `Saved: ${pptx}`,
    `Saved: ${pdf}`,
    `${verb} a ${slides}-slide deck, theme ${theme}${direction === 'rtl' ? ', right to left' : ''}. The app shows it as a deck card with slide previews and downloads, so do not list the slides again or paste their content.`,
    `Slides: ${layouts.join('; ')}`,
    fixed.length > 0 && `Fixed while checking the layout: ${fixed.join('; ')}`,
    problems.length > 0
      ? `Still to fix (shorten the text on these slides and call presentation_update): ${problems.join('; ')}`
      : 'Layout check: no overflow, overlap, empty or low-contrast slides.',
    note,
    'To change it, call presentation_update with this path: a different theme, or edits by outline slide number.',
  ]
    .filter(Boolean)
    .join('\n');
}

async function save(files: Outputs, verb: string, outline: unknown, load: LoadImage): Promise<string> {
  const { pptx, pdf, summary } = await buildDeck(outline, { loadImage: load });
  writeInProject(files.pptx, pptx);
  writeInProject(files.pdf, pdf);
  return report(files, verb, summary);
}

function themeWish(given: unknown, outline: DeckOutline): string {
  const wish = typeof given === 'string' ? given.trim().toLowerCase() : '';
  if (wish === 'dark' || wish === 'darker') return darker(pickTheme(outline));
  if (wish === 'light' || wish === 'lighter') return lighter(pickTheme(outline));
  if (wish && wish !== 'auto' && !isTheme(wish)) throw new DocError(`Choose a theme: ${THEME_NAMES.join(', ')}, dark or light.`);
  return wish;
}

async function update({ path, output, theme, direction, title, edits }: Given): Promise<string> {
  const source = resolveRead(path);
  checkExt(source, ['.pptx'], 'The presentation');
  const deck = await openPptx(readFileSync(source)).catch(() => undefined);
  const stored = deck && readOutline(deck.parts);
  if (!stored) {
    throw new DocError(
      'This deck was not made with presentation_create, so it cannot be redesigned. Use presentation_edit for text changes, or make a new deck with presentation_create.',
    );
  }
  const kept = keepChanges(stored, await currentSlides(deck));
  // A new headline is no reason for another theme.
  const outline = applyEdits(kept.outline, edits, { theme: themeWish(theme, stored) || pickTheme(stored), direction, title });
  const saved = statSync(source).mtimeMs;
  const load: LoadImage = async (wish, slide) => {
    const shown = kept.pictureOf(wish);
    const isNewer = wish.path && existsSync(wish.path) && statSync(wish.path).mtimeMs > saved;
    return shown && !isNewer ? shown : ((await loadImage(wish, slide).catch(() => undefined)) ?? shown);
  };
  const answer = await save(outputs(output || source), 'Updated', outline, load);
  return [
    answer,
    kept.changed && 'The file had been changed since it was designed: its texts, pictures and slide order were kept, hand-made formatting was not.',
    kept.lost.length > 0 && `Not kept, as the outline has no place for it: ${kept.lost.map((text) => `"${text.slice(0, 80)}"`).join('; ')}`,
  ]
    .filter(Boolean)
    .join('\n');
}

export const deckTools = {
  create: async (given: Given): Promise<string> => save(outputs(given.path), 'Created', given, loadImage),
  update,
};
