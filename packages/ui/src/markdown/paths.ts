/** Finds file paths in an answer, so that they can be opened. */
import { anyOf, RESULTS } from '@agent-vantle/contract/file-kinds';

const PATH_IN_TEXT = /(?<![A-Za-z])[A-Za-z]:\\[^\s"'`<>|]+|(?<![\p{L}\p{N}_/.])\/(?:[\p{L}\p{M}\p{N}_.-]+\/)+(?:[\p{L}\p{M}\p{N}_.-]+)?/gu;

const FILE_NAME = new RegExp(`^[\\p{L}\\p{M}\\p{N}_() .-]+\\.(?:${anyOf(RESULTS, ['json'])})$`, 'iu');
const PATH_FORMS = [
  /^(?:[A-Za-z]:[\\/]|\\\\|~[\\/]|\.{1,2}[\\/])/,
  /^\/[^\s/]*\/\S*$/,
  /^[\p{L}\p{M}\p{N}_.-]+(?:[\\/][\p{L}\p{M}\p{N}_.()-]+)+[\\/]?$/u,
  FILE_NAME,
];

/** Whether a code span names a file or folder. */
export function isPathLike(text: string): boolean {
  const path = text.trim();
  if (!path || path.length > 400 || /[\n<>"|?*]/.test(path.replace(/^[A-Za-z]:/, ''))) return false;
  return PATH_FORMS.some((form) => form.test(path));
}

/** A text cut into plain pieces and paths, in order. */
export function splitPaths(text: string): { text: string; path: boolean }[] {
  const pieces: { text: string; path: boolean }[] = [];
  let from = 0;
  for (const match of text.matchAll(PATH_IN_TEXT)) {
    const path = match[0].replace(/(?<![.,;:)])[.,;:)]+$/, '');
    if (match.index > from) pieces.push({ text: text.slice(from, match.index), path: false });
    pieces.push({ text: path, path: true });
    from = match.index + path.length;
  }
  if (from < text.length || !pieces.length) pieces.push({ text: text.slice(from), path: false });
  return pieces;
}
