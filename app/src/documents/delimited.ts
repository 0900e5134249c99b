/** Reads tables that are plain text: CSV files, and the many exports that are such a file under another name. */
import { numberOf } from '@agent-vantle/contract/figures';
import type { ParseConfig } from 'papaparse';
import { decode } from './text-encoding';

const LOOKED_AT = 50_000;
const UNCLEAR = ['.', ','] as const;

/** A quotation mark opens a cell only when another one ends it; else it belongs to the words, as in: "Big" burger. */
function withSoundQuotes(text: string, delimiter: string): string {
  const end = `[${delimiter}\\r\\n]`;
  const cells = new RegExp(`(^|${end})(?:"[^"]*(?:""[^"]*)*"(?= *${end}| *$)|("[^${delimiter}\\r\\n]*))`, 'g');
  return text.replace(cells, (all, before: string, broken?: string) => (broken === undefined ? all : `${before}"${broken.replaceAll('"', '""')}"`));
}

const isFilled = (row: string[]): boolean => row.some((cell) => cell.trim());

/** "12,50" is one amount, not two cells. */
function isAmount(line: string): boolean {
  const [, digits = ''] = /^\W*?(\d[\d.,'’\s]*\d|\d)[\s\p{Sc}%"-]*$/u.exec(line) ?? [];
  return UNCLEAR.some((decimal) => numberOf(digits, { decimal }) !== undefined);
}

export interface DelimitedTable {
  /** Without those in which nothing stands. */
  rows: string[][];
  /** Where each row stands in the file, from 1. */
  places: number[];
  delimiter: string;
  encoding: string;
}

export async function readDelimited(bytes: Buffer, extension = ''): Promise<DelimitedTable> {
  const { default: papa } = await import('papaparse');
  const { text: all, encoding } = await decode(bytes);
  // Excel may write the delimiter into the first line.
  const [first = '', named] = /^sep=(.)\r?\n/i.exec(all) ?? [];
  const text = all.slice(first.length);

  const parse = (words: string, delimiter: string): string[][] => {
    const options: ParseConfig<string[]> & { download?: false } = { delimiter };
    const { data, errors } = papa.parse<string[]>(words, options);
    return errors.some(({ type }) => type === 'Quotes') ? papa.parse<string[]>(withSoundQuotes(words, delimiter), options).data : data;
  };
  /** The one that cuts every line into as many cells; else the one that comes closest to it. */
  function guess(): string {
    const head = text.slice(0, LOOKED_AT);
    const whole = head.length < text.length ? head.slice(0, head.lastIndexOf('\n') + 1) || head : head;
    const isDecimals = whole.split(/\r?\n/).every((line) => !line.includes(',') || isAmount(line));
    const found = [';', '\t', '|', ...(isDecimals ? [] : [','])].map((delimiter) => {
      const widths = parse(whole, delimiter).flatMap((row) => (isFilled(row) ? row.length : []));
      const middle = widths.toSorted((a, b) => a - b)[Math.floor(widths.length / 2)] ?? 1;
      const even = middle > 1 ? widths.filter((width) => width === middle).length / widths.length : 0;
      return { delimiter, even, score: even && even + Math.min(middle, 20) / 100 };
    });
    const best = found.find(({ even }) => even === 1) ?? found.toSorted((a, b) => b.score - a.score)[0]!;
    return best.score > 0 ? best.delimiter : isDecimals ? ';' : ',';
  }
  const delimiter = named ?? (extension === '.tsv' ? '\t' : guess());
  const rows = parse(text, delimiter);
  const places = rows.flatMap((row, index) => (isFilled(row) ? index + (named ? 2 : 1) : []));
  return { rows: rows.filter(isFilled), places, delimiter, encoding };
}
