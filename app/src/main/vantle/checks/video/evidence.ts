/** What a film job has left in the folder: the film itself and the files that the plan says are there. */
import { existsSync, readdirSync, readFileSync, statSync } from 'node:fs';
import { join, relative, resolve } from 'node:path';
import { record } from '@agent-vantle/contract/reading';
import { inside } from '../../../../base/inside';
import { isNumber, isText, rows, type VideoPlan } from './plan';

const FILM = /\.(?:mp4|mov|webm)$/i;
const RULES_LINE = /^\s*rules\s*:/i;

export const deliveries = (folder: string, ...names: string[]): string => join(folder, 'deliveries', ...names);

/** The real file, when the name that the plan gives leads to one in the folder. */
export function fileIn(folder: string, name: unknown): string | null {
  if (!isText(name)) return null;
  const file = resolve(folder, name);
  return inside(folder, file) ? file : null;
}

export function holds(file: string | null): file is string {
  const found = file ? statSync(file, { throwIfNoEntry: false }) : undefined;
  return !!found?.isFile() && found.size > 0;
}

/** A name relative to the folder, as people write it. */
export const shown = (folder: string, file: string): string => relative(folder, file).replaceAll('\\', '/') || '.';

const filmsIn = (folder: string): string[] => {
  try {
    return readdirSync(deliveries(folder)).filter((name) => FILM.test(name));
  } catch {
    // Nothing is delivered yet.
    return [];
  }
};

/** The film that was written no earlier than `since`: the one the plan names, else the newest that was delivered. */
export function finalVideo(folder: string, plan: VideoPlan | null, since = 0): string | null {
  const written = (file: string) => statSync(file).mtimeMs;
  const isNew = (file: string | null): file is string => holds(file) && written(file) >= since - 1000;
  const planned = fileIn(folder, record(plan?.delivery).final);
  if (isNew(planned)) return planned;
  const delivered = filmsIn(folder)
    .map((name) => fileIn(folder, deliveries(folder, name)))
    .filter(isNew);
  return delivered.sort((one, other) => written(other) - written(one))[0] ?? null;
}

/** Tells one state of a film from the next. */
export function signatureOf(film: string): string {
  const { mtimeMs, size } = statSync(film);
  return `${mtimeMs}:${size}`;
}

function hasRulesLine(file: string): boolean {
  const lines = holds(file) ? readFileSync(file, 'utf8').split(/\r?\n/) : [];
  return RULES_LINE.test(lines.find((line) => line.trim()) ?? '');
}

/** The notes on the film: any others are somebody's own. */
export const notesFile = (folder: string): string | null => [deliveries(folder, 'NOTES.md'), join(folder, 'NOTES.md')].find(hasRulesLine) ?? null;

function notesProblems(folder: string): string[] {
  if (notesFile(folder)) return [];
  return holds(deliveries(folder, 'NOTES.md'))
    ? ['deliveries/NOTES.md must start with the rules line ("Rules: <skill + contract>, recipe: ..., voice: ..., thumbnails: ...")']
    : ['deliveries/NOTES.md is missing'];
}

function captionProblems(folder: string): string[] {
  const file = join(folder, 'work', 'captions.json');
  if (!existsSync(file)) return [];
  const isWord = (entry: unknown) => Array.isArray(entry) && isNumber(entry[0]) && isNumber(entry[1]) && isText(entry[2]) && !/\s/.test(entry[2].trim());
  try {
    const captions: unknown = JSON.parse(readFileSync(file, 'utf8'));
    if (Array.isArray(captions) && captions.every(isWord)) return [];
  } catch {
    // Damaged is as good as wrong.
  }
  return ['work/captions.json must be [[start, end, word], ...] with exactly one printed word per entry'];
}

export function evidenceProblems(folder: string, plan: VideoPlan | null): string[] {
  const { final, thumbs } = record(plan?.delivery);
  const missing = (what: string, name: unknown, file = name) => (holds(fileIn(folder, file)) ? [] : [`${what} ${name} is missing or empty`]);
  const thumbnail = (name: unknown) => missing('the thumbnail', name, isText(name) && !/[\\/]/.test(name) ? deliveries(folder, name) : name);
  const asset = ({ id, path }: Record<string, unknown>) => (fileIn(folder, path) ? [] : [`asset ${id || path} is marked ready but ${path} does not exist`]);
  return [
    ...(final ? missing('the final video', final) : []),
    ...(Array.isArray(thumbs) ? thumbs.flatMap(thumbnail) : []),
    ...rows(plan?.assets)
      .filter(({ status, path }) => status === 'ready' && path)
      .flatMap(asset),
    ...notesProblems(folder),
    ...captionProblems(folder),
  ];
}
