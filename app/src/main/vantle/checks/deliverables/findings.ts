/** Holds what the agent wrote, in its files and about them, against the files as measured. */
import type { ManifestEntry } from './manifest';

const MB = 1_048_576;
/**
 * Three or four digits on both sides, with no letter or digit adjoining, so that part of a longer
 * number is not taken for a size.
 */
const SIZE = /(?<!\w)(\d{3,4})\s*[x×]\s*(\d{3,4})(?!\w)/g;
/**
 * Brings "1080 × 1350" into the form "1080x1350" that the manifest uses, so that sizes can be
 * compared as strings.
 */
const sizesIn = (text: string): string[] => [...text.matchAll(SIZE)].map(([, width, height]) => `${Number(width)}x${Number(height)}`);
/**
 * Replies name "post.png" where the manifest has "out/post.png".
 */
const baseName = (name: string) => name.split('/').at(-1)!;

/** Faults that the agent has put in itself: `written` holds the texts of its steps. Whatever else is in a file is the person's. */
export const faultsIn = (manifest: ManifestEntry[], written: string): string[] =>
  manifest.flatMap(({ name, weekdayErrors = [], beacon }) => {
    // An error begins with its date, and "2025-03-03" is ten characters long. If the steps never
    // wrote that date, the row was there before and is left alone.
    const wrong = weekdayErrors.filter((error) => written.includes(error.slice(0, 10))).slice(0, 3);
    return [
      ...(wrong.length ? [`${name}: ${wrong.join('; ')}`] : []),
      ...(beacon && written.includes('cloudflareinsights') ? [`${name} contains an analytics script that must be removed`] : []),
    ];
  });

const OFFLINE = /\boffline\b|\bwithout\s+(?:an?\s+)?(?:internet|wi-?fi|connection)\b/i;

/** A picture that the reply names together with a size, when it has another one. */
function wrongSize(sentence: string, { name, size }: ManifestEntry): string[] {
  const stated = sizesIn(sentence);
  // One right size excuses the whole sentence, as in "1080x1350, cut from 3000x2000".
  if (!size || !stated.length || stated.includes(size) || !sentence.includes(baseName(name))) return [];
  return [`the reply says ${stated[0]} but ${name} is ${size}`];
}

/**
 * A claim may mean the whole document or one of its sections, so it is held against every count.
 * One claim that fits excuses the others in its sentence.
 */
function wrongCount(sentence: string, { name, sections = [], words }: ManifestEntry): string[] {
  const stated = [...sentence.matchAll(/\b(\d{3,4})\s*[-–]?\s*words?\b/gi)].map(([, digits]) => Number(digits));
  const measured = [words ?? 0, ...sections.map((section) => section.words)];
  // The leeway grows with the claim: 1200 allows 60 either way, so 1180 passes, while 900 allows
  // only 45.
  const isClose = (claimed: number) => measured.some((count) => Math.abs(count - claimed) <= Math.max(3, claimed * 0.05));
  // Undefined means that the words were not counted, which is not the same as a count of 0.
  if (words === undefined || !stated.length || stated.some(isClose) || !sentence.includes(baseName(name))) return [];
  return [`the reply says ${stated[0]} words but ${name} has ${words}`];
}

export function contradictions(reply: string, manifest: ManifestEntry[]): string[] {
  // A full stop ends a sentence only when white space follows. Otherwise "post.png" would be cut
  // in two and its name never found.
  const sentences = reply.split(/(?<=[.!?؟。])\s+|\n/);
  const needsNet = manifest.some(({ external = [], missingLocal = [] }) => external.length + missingLocal.length > 0);
  return [
    ...sentences.flatMap((sentence) => manifest.flatMap((entry) => [...wrongSize(sentence, entry), ...wrongCount(sentence, entry)])),
    ...(needsNet && OFFLINE.test(reply) ? ['the reply says that the page works offline, but it still loads files that are not there or on the web'] : []),
  ];
}

/**
 * Never shows 0 KB: a file of one byte is given as 1 KB.
 */
const sizeInWords = (bytes: number) => (bytes >= MB ? `${(bytes / MB).toFixed(1)} MB` : `${Math.max(1, Math.round(bytes / 1024))} KB`);

function describe({ name, bytes, size, entries, sections, words, sheets, external, missingLocal = [] }: ManifestEntry): string {
  // Stays undefined for files that are no page, which then say nothing about offline use. An empty
  // list is truthy and becomes "yes".
  const outside = external && [...external, ...missingLocal.map((path) => `missing ${path}`)];
  return [
    `- ${name}: ${sizeInWords(bytes)}`,
    size && `, ${size}`,
    entries && `; contains ${entries.map((inner) => (inner.size ? `${inner.path} (${inner.size})` : inner.path)).join(', ')}`,
    sections && `; sections: ${sections.map((section) => `${section.heading || '(start)'} ${section.words} words`).join(' | ')}; total ${words} words`,
    sheets && `; sheets: ${sheets.map((sheet) => `${sheet.name} ${sheet.rows} rows`).join(', ')}`,
    outside && `; offline: ${outside.length ? `NO (${outside.slice(0, 6).join(', ')})` : 'yes'}`,
  ]
    .filter(Boolean)
    .join('');
}

/** What the agent writes its final reply from. */
export const manifestNote = (manifest: ManifestEntry[]): string =>
  [
    'These are the files of this turn as the application measured them; they are the only truth about what exists.',
    ...(manifest.length ? manifest.map(describe) : ['- none']),
    'Name no file, size or count that is not so, and no tools or file ids. When something that was asked for is not there, say so plainly in one sentence.',
  ].join('\n');
