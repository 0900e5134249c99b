/** Compares what was asked for and what the reply says with the files as measured. */
import type { ManifestEntry } from './manifest';
import { type Checklist, sizesIn, type WordRange } from './request';

const MB = 1_048_576;
const IMAGE_IN_ZIP = /\.(?:png|jpe?g|webp)$/i;

const sectionsOf = (manifest: ManifestEntry[]) => manifest.flatMap(({ sections = [] }) => sections);

function wrongSizes(sizes: string[], images: ManifestEntry[]): string[] {
  const wrong = images.filter(({ size }) => size && !sizes.includes(size));
  if (!sizes.length || !wrong.length) return [];
  return [`${wrong.map(({ name, size }) => `${name} is ${size}`).join(', ')}: render again at exactly ${sizes.join(' or ')}`];
}

function wrongLength({ label, min, max }: WordRange, manifest: ManifestEntry[]): string[] {
  const named = label === 'blog' || label === 'article' ? /blog|article/i : new RegExp(label, 'i');
  const found = sectionsOf(manifest).filter(({ heading }) => named.test(heading));
  const longest = Math.max(...found.map(({ words }) => words));
  return found.length && (longest < min || longest > max) ? [`the ${label} section has ${longest} words; it must have ${min} to ${max}`] : [];
}

/** The newest archive: a corrected one may have a new name. */
function zipProblem({ images }: Checklist, manifest: ManifestEntry[]): string[] {
  const archive = manifest.find(({ kind }) => kind === 'zip');
  if (!archive) return ['the ZIP with all the files'];
  const packed = (archive.entries ?? []).filter(({ path }) => IMAGE_IN_ZIP.test(path)).length;
  const made = manifest.filter(({ kind }) => kind === 'image').length;
  return images && packed < Math.min(images, made) ? ['the ZIP does not contain every image: build it again with all of them'] : [];
}

export function missingDeliverables(checklist: Checklist, manifest: ManifestEntry[]): string[] {
  const images = manifest.filter(({ kind }) => kind === 'image');
  const has = (wanted: ManifestEntry['kind']) => manifest.some(({ kind }) => kind === wanted);
  const lacks = [
    checklist.document && !has('document') && 'the document (DOCX or PDF) with every section asked for',
    checklist.spreadsheet && !has('spreadsheet') && 'the spreadsheet (XLSX)',
    checklist.website && !has('website') && 'the website file (index.html)',
    images.length < checklist.images && `${checklist.images - images.length} more of the ${checklist.images} images`,
  ].filter((gap) => gap !== false);
  return [
    ...lacks,
    ...wrongSizes(checklist.sizes, images),
    ...checklist.wordRanges.flatMap((range) => wrongLength(range, manifest)),
    ...manifest.flatMap(({ name, weekdayErrors }) => (weekdayErrors?.length ? [`${name}: ${weekdayErrors.slice(0, 3).join('; ')}`] : [])),
    ...manifest.flatMap(({ name, beacon }) => (beacon ? [`${name} contains an analytics script that must be removed`] : [])),
    ...(checklist.zip ? zipProblem(checklist, manifest) : []),
  ];
}

const OFFLINE = /\boffline\b|\bwithout\s+(?:an?\s+)?(?:internet|wi-?fi|connection)\b/i;
const CHANGED = /\b(?:applied|updated|changed|made (?:the|these) changes|is now|are now)\b/i;
const MOST_CONTRADICTIONS = 6;

function sizeClaims(reply: string, manifest: ManifestEntry[]): string[] {
  const measured = new Set(manifest.flatMap(({ size, entries = [] }) => [size, ...entries.map((entry) => entry.size)]).filter(Boolean));
  return measured.size ? sizesIn(reply).flatMap((size) => (measured.has(size) ? [] : [`the reply says ${size} but no file has that size`])) : [];
}

function wordClaims(reply: string, manifest: ManifestEntry[]): string[] {
  const measured = [...new Set(sectionsOf(manifest).map(({ words }) => words))];
  if (!measured.length) return [];
  return [...reply.matchAll(/\b(\d{3,4})\s*[-–]?\s*words?\b/gi)].flatMap(([, digits = '']) => {
    const claimed = Number(digits);
    const isClose = measured.some((words) => Math.abs(words - claimed) <= Math.max(3, claimed * 0.02));
    const isRange = new RegExp(`\\d{2,4}\\s*(?:[-–]|to)\\s*${digits}`).test(reply);
    return isClose || isRange ? [] : [`the reply says ${digits} words but the measured sections are ${measured.slice(0, 8).join(', ')}`];
  });
}

export function replyContradictions(reply: string, manifest: ManifestEntry[]): string[] {
  const needsNet = manifest.some(({ external = [], missingLocal = [] }) => external.length + missingLocal.length > 0);
  const compared = manifest.filter(({ changed }) => changed !== undefined);
  const findings = [
    ...sizeClaims(reply, manifest),
    ...(OFFLINE.test(reply) && needsNet ? ['the reply says the site works offline but the package still points to files outside it'] : []),
    ...wordClaims(reply, manifest),
    ...(compared.length && !compared.some(({ changed }) => changed) && CHANGED.test(reply)
      ? ['the reply says changes were applied but every edited file is identical to its previous version']
      : []),
  ];
  return [...new Set(findings)].slice(0, MOST_CONTRADICTIONS);
}

const sizeInWords = (bytes: number) => (bytes >= MB ? `${(bytes / MB).toFixed(1)} MB` : `${Math.max(1, Math.round(bytes / 1024))} KB`);

function describe(entry: ManifestEntry): string {
  const { name, bytes, size, entries, sections, words, sheets, external, missingLocal = [], changed } = entry;
  const outside = external && [...external, ...missingLocal.map((path) => `missing ${path}`)];
  return [
    `- ${name}: ${sizeInWords(bytes)}`,
    size && `, ${size}`,
    entries && `; contains ${entries.map((inner) => (inner.size ? `${inner.path} (${inner.size})` : inner.path)).join(', ')}`,
    sections && `; sections: ${sections.map((section) => `${section.heading || '(start)'} ${section.words} words`).join(' | ')}; total ${words} words`,
    sheets && `; sheets: ${sheets.map((sheet) => `${sheet.name} ${sheet.rows} rows`).join(', ')}`,
    outside && `; offline: ${outside.length ? `NO (${outside.slice(0, 6).join(', ')})` : 'yes'}`,
    changed !== undefined && (changed ? '; changed from the previous version' : '; UNCHANGED from the previous version'),
  ]
    .filter(Boolean)
    .join('');
}

function askedFor({ images, sizes, zip, document, spreadsheet, website }: Checklist): string[] {
  const pictures = sizes.length ? `${images} images at ${sizes.join(' / ')}` : `${images} images`;
  return [images > 0 && pictures, zip && 'a ZIP', document && 'a document', spreadsheet && 'a spreadsheet', website && 'a website'].filter(
    (item) => item !== false,
  );
}

/** What the agent writes its final reply from. */
export function manifestNote(checklist: Checklist, manifest: ManifestEntry[]): string {
  const asked = askedFor(checklist);
  return [
    'System note, not from the person: these are the files of this turn as the application measured them. They are the only truth about what exists.',
    ...(manifest.length ? manifest.map(describe) : ['- none']),
    ...(asked.length ? [`Asked for: ${asked.join(', ')}.`] : []),
    'Write the final reply now, from this list only. Begin with a short checklist: one line for each item asked for, with its real file name and measured size. ' +
      'State no size, count or file that is not in the list, and never name tools or file ids. ' +
      'When something that was asked for is not in the list, say so plainly in one sentence.',
  ].join('\n');
}
