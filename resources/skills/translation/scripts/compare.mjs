#!/usr/bin/env node
// Holds a translation against its source and names what got lost:  node compare.mjs SOURCE TRANSLATION
// Texts, Markdown and subtitles (.srt .vtt) are compared line by line, language files (.json .po .strings .properties) entry by entry.
import { readFileSync } from 'node:fs';
import { extname } from 'node:path';

/**
 * Marks failures whose message is enough for the user: the handler at the end prints it without a
 * stack and sets exit code 1.
 */
class CompareError extends Error {}

/**
 * Arrays pass through Object.entries too, so their indexes become keys: {"a":{"b":["x"]}} gives
 * [["a.b.0", "x"]]. Null, numbers and booleans are compared as text, and an empty object or array
 * yields no entry.
 */
const flat = (value, path = '') =>
  value !== null && typeof value === 'object'
    ? Object.entries(value).flatMap(([key, each]) => flat(each, path ? `${path}.${key}` : key))
    : [[path, String(value)]];

/**
 * A .po text may run over several quoted lines, which are joined without a separator. Escapes stay
 * as written, so \n remains two characters.
 */
const unquote = (text) => [...text.matchAll(/"((?:[^"\\]|\\.)*)"/g)].map(([, part]) => part).join('');

/** Entries of a .po file: the text to translate is part of it. One text may stand for several things, and have a plural. */
function readPo(text) {
  // Entries are parted by blank lines. The header has an empty msgid and therefore falls out
  // below.
  return text.split(/\r?\n\s*\r?\n/).flatMap((entry) => {
    // The name goes into a pattern, so callers must escape its brackets. The white space demanded
    // after it keeps msgid from matching msgid_plural.
    const field = (name) => unquote(new RegExp(`^${name}\\s+((?:"(?:[^"\\\\]|\\\\.)*"\\s*)+)`, 'm').exec(entry)?.[1] ?? '');
    const [id, plural, context] = ['msgid', 'msgid_plural', 'msgctxt'].map(field);
    // The highest plural form stands for the plural: with msgstr[0] to msgstr[2] it is msgstr[2].
    // The 0 keeps Math.max finite when an entry has no forms.
    const last = Math.max(0, ...[...entry.matchAll(/^msgstr\[(\d+)\]/gm)].map(([, form]) => Number(form)));
    // The context is part of the key, since compare() looks entries up by key and would otherwise
    // mix up equal texts.
    const under = (words) => (context ? `${words} (${context})` : words);
    return [
      ...(id ? [[under(id), field('msgstr') || field('msgstr\\[0\\]'), undefined, id]] : []),
      ...(plural ? [[`${under(plural)} [plural]`, field(`msgstr\\[${last}\\]`), undefined, plural]] : []),
    ];
  });
}

/** Each cue under its number, with its times as part of it. */
const readCues = (text) =>
  text
    .replace(/^\ufeff/, '')
    .split(/\r?\n\s*\r?\n/)
    .filter((cue) => cue.includes('-->'))
    .map((cue, index) => {
      // Lines above the times, such as the cue's own number, are dropped. The key comes from
      // counting, so a cue missing in one file shifts all that follow it.
      const lines = cue.trim().split(/\r?\n/);
      const at = lines.findIndex((line) => line.includes('-->'));
      return [`cue ${index + 1}`, lines.slice(at + 1).join('\n'), lines[at].trim()];
    });

/**
 * Readers return entries of key and text, for cues also the times. Only readPo adds a fourth part,
 * the original wording.
 */
const READERS = {
  '.json': (text) => flat(JSON.parse(text)),
  '.po': readPo,
  '.srt': readCues,
  '.vtt': readCues,
  '.strings': (text) => [...text.matchAll(/"((?:[^"\\]|\\.)*)"\s*=\s*"((?:[^"\\]|\\.)*)"/g)].map(([, key, value]) => [key, value]),
  '.properties': (text) => [...text.matchAll(/^\s*([^#!\s][^=:\s]*)\s*[=:]\s*(.*)$/gm)].map(([, key, value]) => [key, value]),
};
/**
 * Blank lines go before the counting, so extra ones in one file don't shift the pairs.
 */
const readLines = (text) =>
  text
    .split(/\r?\n/)
    .filter((line) => line.trim())
    .map((line, index) => [`paragraph ${index + 1}`, line]);

/** What must be the same in both, whatever the language. */
const KEPT = {
  placeholder: /\{\{[^}]*\}\}|\$?\{[\w.]+\}|(?<!\d)%(?:\d+\$)?[-+0]*\d*(?:\.\d+)?(?:l?[dsfiu@])|%\([\w]+\)[sd]|<\/?[a-z][\w-]*/gi,
  link: /https?:\/\/[^\s)"'<>\]]*[^\s)"'<>\].,;:!?]|[\w.+-]+@[\w-]+\.[\w.]+/g,
  code: /`[^`]+`/g,
};

/** Numbers without the marks that each language sets differently: those before three digits are left out. Small ones may well be written as words. */
const numbers = (text) =>
  (
    text
      .replace(KEPT.placeholder, ' ')
      .replace(KEPT.link, ' ')
      .match(/\d[\d.,:/\u00a0\u202f'’]*\d|\d/g) ?? []
  )
    .map((number) =>
      number
        .replace(/\D(?=\d{3}(?!\d))/g, '')
        .replace(/\D+/g, '.')
        .replace(/^0+(?=\d)/, ''),
    )
    .filter((digits) => digits.length > 1);

/**
 * Compares as bags, where order is ignored but repeats count: [a, a, b] against [a, c] gives lost
 * [a, b] and added [c].
 */
function difference(before, after) {
  const left = [...after];
  const lost = before.filter((each) => {
    const at = left.indexOf(each);
    if (at < 0) return true;
    left.splice(at, 1);
    return false;
  });
  return { lost, added: left };
}

function compare(source, target) {
  const problems = [];
  const found = new Map(target.map((entry) => [entry[0], entry]));
  // For a .po source, words is the msgid, so the translation is held against the original and not
  // against the source file's own msgstr. Other formats fall back to the text.
  for (const [key, text, time, words = text] of source) {
    const [, other, otherTime] = found.get(key) ?? [];
    const report = (problem) => problems.push(`${key.slice(0, 60)}: ${problem}`);
    if (other === undefined || (other.trim() === '' && words.trim() !== '')) {
      report(`not translated: "${words.slice(0, 60)}"`);
      // Without this, a missing text would also be reported for its placeholders, links and
      // numbers.
      continue;
    }
    if (time !== otherTime) report(`the time changed from ${time} to ${otherTime}`);
    for (const [kind, pattern] of Object.entries(KEPT)) {
      const { lost, added } = difference(words.match(pattern) ?? [], other.match(pattern) ?? []);
      if (lost.length > 0) report(`${kind} lost: ${lost.join(' ')}`);
      if (added.length > 0) report(`${kind} added: ${added.join(' ')}`);
    }
    // "1,234.50" and "1.234,50" both become 1234.50 and count as equal.
    const { lost, added } = difference(numbers(words), numbers(other));
    if (lost.length > 0 || added.length > 0) report(`numbers differ: ${lost.join(', ') || 'none'} became ${added.join(', ') || 'none'}`);
    // Three words in a row are needed, so names and short labels may stay as they are.
    if (words === other && /\p{L}+\s+\p{L}+\s+\p{L}+/u.test(words)) report('is the same as the source');
    // Only cues carry a time. Spreading the line counts code points, so a character outside the
    // basic plane counts once.
    if (time && other.split('\n').some((line) => [...line].length > 42)) report('a line has more than 42 characters');
  }
  const known = new Set(source.map(([key]) => key));
  for (const [key] of target) if (!known.has(key)) problems.push(`${key.slice(0, 60)}: not in the source`);
  return problems;
}

try {
  const [from, to] = process.argv.slice(2);
  if (!from || !to) throw new CompareError('Usage: compare.mjs SOURCE TRANSLATION');
  // The source's ending picks the reader for both files, so both must have the same format.
  const kind = extname(from).toLowerCase();
  const read = READERS[kind] ?? readLines;
  const [source, target] = [from, to].map((file) => read(readFileSync(file, 'utf8')));
  // Otherwise a source without entries would pass as "nothing lost".
  if (source.length === 0) throw new CompareError(`${from} holds no text to compare.`);
  const problems = compare(source, target);
  console.log(
    problems.length > 0
      ? `${problems.slice(0, 60).join('\n')}\n${problems.length} to look at, in ${source.length} entries`
      : `${source.length} entries, nothing lost`,
  );
} catch (error) {
  // Failures to read a file carry a code, and broken JSON throws a SyntaxError: both are the
  // user's to mend. Anything else keeps its stack. Problems found in a translation leave the exit
  // code at 0.
  if (!(error instanceof CompareError) && !(error instanceof SyntaxError) && !error.code) throw error;
  console.error(error.message);
  process.exitCode = 1;
}
