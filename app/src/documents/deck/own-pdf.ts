/** The PDF that stands beside a designed deck. */
import { existsSync, readFileSync, rmSync } from 'node:fs';
import { basename } from 'node:path';
import { noteWritten } from '../../base/written-files';
import { isMarked } from './pdf/mark';

export function isOwnPdf(path: string): boolean {
  try {
    return isMarked(readFileSync(path));
  } catch {
    return false; // one that can't be read is the person's
  }
}

/** A deck that was changed on its own has no PDF that says the same. Answers what the agent should tell. */
export function removeOldPdf(pptx: string): string {
  const stem = pptx.replace(/\.pptx$/i, '');
  const old = [stem, ...(existsSync(`${stem}-slides.pptx`) ? [] : [`${stem}-slides`])].map((path) => `${path}.pdf`).find(isOwnPdf);
  if (!old) return '';
  rmSync(old);
  noteWritten(old);
  return `${basename(old)} beside it showed the deck as it was before and was removed: say so, and that a new one can be exported from PowerPoint.`;
}
