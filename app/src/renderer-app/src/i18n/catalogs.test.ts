/** Holds every value of every catalog to what the window, and the person reading it, rely on. */

import { LANGUAGES } from '@agent-vantle/contract';
import { describe, expect, it } from 'vitest';
import { CATALOGS } from './catalogs';
import type { Catalog } from './lookup';

/**
 * Languages not written in Latin letters. A Latin word in their values is accepted only if the key
 * has it too.
 */
const OWN_SCRIPT = ['ar', 'hi', 'ja', 'ko', 'ru'];
/** Where the next word may follow without a blank. */
const JOINS_WORDS = ['ar', 'ja'];
/** Names that stand in every language as the key writes them. */
const NAMES =
  /Agent Vantle|Google Chrome|Microsoft Edge|\b(?:Brave|Canva|GitHub|PayPal|Stripe|Photoshop|Firefly|PowerPoint|PDF|MCP|URL|ffmpeg|OpenCV|Esc|README)\b|\breverse-engineer(?= skill)|\b[a-z]+:\/\/[^\s,]*[^\s,.]|\bbrands\/<|>\.json/g;
/**
 * The position gives the number: index 0 is 1.
 */
const NUMBER_WORDS = ['one', 'two', 'three', 'four', 'five', 'six', 'seven', 'eight', 'nine', 'ten'];

/**
 * Patterns need the `g` flag; without it `match` would return the first match and its groups
 * instead of all matches.
 */
const all = (text: string, pattern: RegExp): string[] => text.match(pattern) ?? [];
/**
 * Sorting allows another word order: a language may turn "{a} of {b}" round, but must keep both.
 */
const sorted = (words: string[]) => [...words].sort().join(' ');
/**
 * Placeholders become blanks, so their names do not count as Latin words and the texts on both
 * sides do not grow together.
 */
const withoutPlaceholders = (text: string) => text.replace(/\{\w+\}/g, ' ');
const latinWords = (text: string) => all(withoutPlaceholders(text), /[A-Za-z\u00c0-\u024f]+/g);
/**
 * A number directly followed by a Latin letter, as in "300MB", is not counted. The `\d` in the
 * lookahead matters: without it the expression would step back and report "30".
 */
const numbers = (text: string) => all(withoutPlaceholders(text), /\d+(?![A-Za-z\d])/g);

/** The sentence's last mark, whatever the language draws for it. The point of a shortened word ("дн.") is none. */
function finalMark(text: string): string {
  const end = text.trimEnd().replace(/ дн\.$/, '');
  if (/(?:\.\.\.|…)$/.test(end)) return '…';
  // Marks of other scripts are mapped to their Latin counterparts, so that "。" equals ".". A text
  // without a final mark gives an empty string.
  return { '。': '.', '।': '.', '？': '?', '؟': '?', '：': ':' }[end.slice(-1)] ?? (/[.?:!]$/.test(end) ? end.slice(-1) : '');
}

/** Percentages that the key writes out and the value lacks. */
function lostPercents(id: string, key: string, value: string): string[] {
  // For "{n}%" the number is "{n}". Turkish must have "%{n}", while the other languages need
  // "{n}%", with or without a plain blank before the sign.
  return all(key, /(?:\{\w+\}|\d+)%/g).filter((percent) => {
    const number = percent.slice(0, -1);
    return id === 'tr' ? !value.includes(`%${number}`) : !value.includes(`${number}%`) && !value.includes(`${number} %`);
  });
}

/** What is wrong with a value, in words. */
function faults(id: string, key: string, value: string): string[] {
  // Each word also counts without its final "s", so a key with "PDFs" allows "PDF" in the value.
  const latin = new Set(latinWords(key).flatMap((word) => [word, word.replace(/s$/, '')]));
  // Numbers written as words count as well: a key with "three" allows a 3 in the value.
  const keyNumbers = [...numbers(key), ...NUMBER_WORDS.flatMap((word, index) => (new RegExp(`\\b${word}\\b`, 'i').test(key) ? [String(index + 1)] : []))];
  const [mark, wanted] = [finalMark(value), finalMark(key)];
  // Every check runs and gives a pair of fault and result, so one value can have several faults. A
  // value may end in a colon where its key has no mark. The number 1 may come or go, because many
  // languages write it as a word.
  const found: [string, boolean][] = [
    ['is empty', value.trim() === ''],
    ['has other placeholders', sorted(all(value, /\{\w+\}/g)) !== sorted(all(key, /\{\w+\}/g))],
    ['has a long dash', /[\u2012-\u2015\u2e3a\u2e3b]/.test(value)],
    ['loses a name or an address', all(key, NAMES).some((name) => !value.includes(name))],
    ['has a Latin word that the key lacks', OWN_SCRIPT.includes(id) && latinWords(value).some((word) => !latin.has(word))],
    ['ends in another mark', mark !== wanted && !(wanted === '' && mark === ':')],
    ['has other ellipses', sorted(all(value, /…|\.{3}/g)) !== sorted(all(key, /…|\.{3}/g))],
    ['has digits other than 0 to 9', /(?![0-9])\p{Nd}/u.test(value)],
    ['loses a number', numbers(key).some((number) => number !== '1' && !all(withoutPlaceholders(value), /\d+/g).includes(number))],
    ['has a number that the key lacks', numbers(value).some((number) => number !== '1' && !keyNumbers.includes(number))],
    ['misplaces a percent sign', lostPercents(id, key, value).length > 0],
    [
      'begins or ends with another blank',
      (/^\s/.test(value) && key !== ': ') || (/ $/.test(value) !== / $/.test(key) && !(/ $/.test(key) && JOINS_WORDS.includes(id))),
    ],
    [
      'has a line break, markup or a direction mark',
      /[\n\r\u2028\u2029\u061c\u200e\u200f\u202a-\u202e\u2066-\u2069]|&\w+;/.test(value) || (/<\/?\w/.test(value) && !key.includes('<')),
    ],
    ['has a no-break space, an exclamation mark or English quotes', id === 'fr' && /[\u00a0\u202f!"“”]/.test(value)],
    ['lacks the blank before a mark', id === 'fr' && /[^\s:][:;?](?!\/\/)|[\d}]%|«(?! )|[^ ]»/.test(value)],
  ];
  return found.filter(([, wrong]) => wrong).map(([fault]) => fault);
}

/** The French catalog is the list of all texts. */
const KEYS = Object.keys(CATALOGS.fr!);

/**
 * Looks both ways, for keys that are missing and for keys that the list does not know.
 */
function keyFaults(id: string, catalog: Catalog): string[] {
  const missing = KEYS.filter((key) => !Object.hasOwn(catalog, key));
  const unknown = Object.keys(catalog).filter((key) => !KEYS.includes(key));
  return [...missing.map((key) => `${id}.ts lacks "${key}".`), ...unknown.map((key) => `${id}.ts translates "${key}", which fr.ts lacks.`)];
}

// One example for each kind of fault tested. `toContain` leaves room for others: "파일 10개까지" for
// "Up to 20 files" loses the 20 and also brings in a 10.
describe('a value', () => {
  it.each([
    ['de', '{n} steps', 'Schritte', 'has other placeholders'],
    ['de', 'Close', 'Zu \u2013 machen', 'has a long dash'],
    ['es', 'Ask Agent Vantle', 'Pregunta al agente', 'loses a name or an address'],
    ['es', 'See https://example.com.', 'Mira example.com.', 'loses a name or an address'],
    ['ru', 'Create deck', 'Создать Deck', 'has a Latin word that the key lacks'],
    ['ja', 'Not now.', '後で', 'ends in another mark'],
    ['tr', 'Saving…', 'Kaydediliyor...', 'has other ellipses'],
    ['ar', '20 files', '٢٠ ملفًا', 'has digits other than 0 to 9'],
    ['ko', 'Up to 20 files', '파일 10개까지', 'loses a number'],
    ['tr', '{n}% left', '{n}% kaldı', 'misplaces a percent sign'],
    ['ko', 'Write about ', '글쓰기:', 'begins or ends with another blank'],
    ['ar', 'Close', '\u200fإغلاق', 'has a line break, markup or a direction mark'],
    ['fr', 'Name:', 'Nom:', 'lacks the blank before a mark'],
  ])('in %s for "%s" is refused: "%s" %s', (id, key, value, fault) => {
    expect(faults(id, key, value)).toContain(fault);
  });

  // These look irregular but must pass without a single fault. The Arabic value may drop the key's
  // final blank because its last letter joins the next word, and in "약 300MB" the number is still
  // found although letters follow it.
  it.each([
    ['ja', 'Bigger job? Work as a team.', '大きな作業ですか？チームで取り組みましょう。'],
    ['ar', 'Analyze the attached file and ', 'حلّل الملف المرفق و'],
    ['fr', 'From', 'Source :'],
    ['hi', 'in 1 day', 'एक दिन में'],
    ['ko', 'About 300 MB', '약 300MB'],
    ['tr', 'Top-up balance: {n}% left', 'Yükleme bakiyesi: %{n} kaldı'],
  ])('in %s for "%s" may be "%s"', (id, key, value) => {
    expect(faults(id, key, value)).toEqual([]);
  });
});

describe.each(Object.entries(CATALOGS))('the catalog %s', (id, catalog) => {
  it('is one of the offered languages and has their keys', () => {
    // Checks the catalog's id against the offered languages, not that each offered language has a
    // catalog.
    expect(LANGUAGES.map((language) => language.id)).toContain(id);
    expect(keyFaults(id, catalog)).toEqual([]);
  });

  it('keeps placeholders, names, marks and numbers', () => {
    // Gathers the faults of the whole catalog before comparing, so one failed run names them all
    // with key and value.
    expect(Object.entries(catalog).flatMap(([key, value]) => faults(id, key, value).map((fault) => `${id}: "${key}" as "${value}" ${fault}.`))).toEqual([]);
  });
});
