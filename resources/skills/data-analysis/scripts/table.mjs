#!/usr/bin/env node
// Looks into tables and converts them.
//   node table.mjs look FILE [--sheet NAME]               what each column holds, and the traps in it
//   node table.mjs convert FILE... OUT [--sheet NAME]     several files are put below each other, by column names
// Reads .csv .tsv .xlsx .xls .ods .json .jsonl .vcf; writes .csv .tsv .xlsx .json .jsonl .vcf .md.
import { basename, extname } from 'node:path';
import { doubtOf, kindsOf, textOf, toDate, toNumber, typed } from './kinds.mjs';
import { readTable, TableError } from './reading.mjs';
import { writeTable } from './writing.mjs';

/**
 * Quotes the first few values. One of more than 40 characters is cut to 39 and an ellipsis, and
 * the total is added if some were left out.
 */
const shown = (values, most = 5) => {
  const cut = values.slice(0, most).map((value) => (value.length > 40 ? `${value.slice(0, 39)}…` : value));
  return cut.map((value) => `"${value}"`).join(', ') + (values.length > most ? `, … ${values.length} in all` : '');
};
/**
 * Twelve significant digits hide the noise of binary fractions: 0.1 + 0.2 is shown as 0.3.
 * Number() takes off the zeros that toPrecision pads with.
 */
const round = (value) => String(Number(value.toPrecision(12)));
const places = (lines) => `row${lines.length > 1 ? 's' : ''} ${lines.slice(0, 8).join(', ')}${lines.length > 8 ? ', …' : ''}`;

/**
 * Expects only cells that passed as numbers. `decimal` is missing when both signs read the same,
 * and also when the column is unsure; the figures then hold for "." alone, which is why the
 * warning follows them.
 */
function numbersOf(cells, { decimal, unsure }) {
  const values = cells.map((cell) => toNumber(cell, decimal ?? '.'));
  const sorted = [...values].sort((a, b) => a - b);
  // Takes a value that occurs and doesn't interpolate: of four sorted values, the median is the
  // third.
  const at = (part) => sorted[Math.min(sorted.length - 1, Math.floor(sorted.length * part))];
  const sum = values.reduce((total, value) => total + value, 0);
  const facts = [`number, decimals with "${decimal ?? '.'}"; ${round(sorted[0])} to ${round(sorted.at(-1))}, median ${round(at(0.5))}, sum ${round(sum)}`];
  if (unsure) facts.push('! "1,234" may be a thousand or a decimal: find out which');
  // With quartiles of 10 and 20 the spread is 10, so only values above 120 or below -90 are
  // reported. A spread of 0 reports none, or each value that differs at all would count as far
  // off.
  const spread = at(0.75) - at(0.25);
  const far = values.filter((value) => spread > 0 && (value > at(0.75) + 10 * spread || value < at(0.25) - 10 * spread));
  if (far.length > 0) facts.push(`! far from the rest: ${shown(far.map(round))}`);
  // Debit and credit, or two currencies.
  const signs = [...new Set(cells.map((cell) => (typeof cell === 'string' ? cell.replace(/[\s\d.,'’()+−-]/g, '') : '')))];
  // What is left of a text without digits, separators and minus signs is its sign. "€ 5" beside a
  // plain 5 gives "€" and "none".
  if (signs.length > 1) facts.push(`! carries different signs (${shown(signs.map((sign) => sign || 'none'))}): don't add them up as they are`);
  const last = values.at(-1);
  // A total in the last row makes the sum twice that row: 10, 20, 30 and 60 add up to 120. The
  // margin is relative, as decimals seldom add up exactly.
  if (values.length > 3 && last !== 0 && Math.abs(sum - 2 * last) < Math.abs(last) * 1e-6) facts.push('! the last row is the sum of the others: leave it out');
  return facts;
}

function textsOf(values) {
  const counts = new Map();
  for (const value of values) counts.set(value, (counts.get(value) ?? 0) + 1);
  // The sort is stable, so values that occur equally often stay in the order of the file.
  const common = [...counts].sort((a, b) => b[1] - a[1]);
  const facts = [`text, ${counts.size} different: ${shown(common.map(([value, count]) => (count > 1 ? `${value} × ${count}` : value)))}`];
  const spellings = new Map();
  for (const value of counts.keys()) {
    // "New York", "new-york" and "NEW YORK" all end as "newyork". The loop runs over different
    // values only, so two entries under one key are really two spellings.
    const key = value
      .normalize('NFKC')
      .toLowerCase()
      .replace(/[\s.,\-_]+/g, '');
    spellings.set(key, [...(spellings.get(key) ?? []), value]);
  }
  const doubled = [...spellings.values()].filter((each) => each.length > 1);
  if (doubled.length > 0)
    facts.push(
      `! same thing, written differently: ${doubled
        .slice(0, 5)
        .map((each) => shown(each))
        .join('; ')}`,
    );
  return facts;
}

function describe(cells, lines, found) {
  const texts = cells.map(textOf);
  const values = texts.map((text) => text.trim()).filter(Boolean);
  // These are positions in the whole column, empty cells included, so they must be compared before
  // anything is filtered out.
  const odd = new Set(found.odd);
  const fitting = cells.filter((_, index) => texts[index].trim() && !odd.has(index));
  // Functions, so that only the one for the kind found runs: numbersOf would fail on the cells of
  // a text column.
  const facts = {
    empty: () => ['empty'],
    code: () => [`code with leading zeros or more digits than a number holds: treat as text. ${shown(values, 3)}`],
    number: () => numbersOf(fitting, found),
    text: () => textsOf(texts.filter((text) => text.trim())),
    date: () => {
      // Sorted as texts, which is the order of time for dates written year first.
      const dates = fitting.map((cell) => toDate(cell, found.order)).sort();
      return [
        `date, written ${shown(values, 1)}; ${dates[0]} to ${dates.at(-1)}`,
        ...(found.unsure ? ['! day and month can be told apart in no row: find out which comes first'] : []),
      ];
    },
  }[found.kind]();
  if (found.odd.length > 0)
    facts.push(`! not a ${found.kind} in ${places(found.odd.map((index) => lines[index]))}: ${shown(found.odd.map((index) => texts[index]))}`);
  // Doubts about order or decimals were already told by the function of the kind. The conditions
  // also keep doubtOf from reaching its branches for odd cells and signs, which have facts of
  // their own.
  if (!found.unsure && (found.both || found.phone || found.uneven || found.short)) facts.push(`! ${doubtOf(found, cells)}: settle it before any sum`);
  const missing = cells.length - values.length;
  if (missing > 0 && found.kind !== 'empty') facts.push(`${missing} empty (${Math.round((missing / cells.length) * 100)} %)`);
  return facts;
}

/** What stands above the header, which has no column. */
const leftOut = ({ above = [] }) => (above.length > 0 ? `; above the header, left out: ${above.join(' / ')}` : '');

async function look(file, options) {
  const table = await readTable(file, options);
  const { columns, rows, lines, about } = table;
  const kinds = kindsOf(table);
  console.log(`${basename(file)}: ${rows.length} rows, ${columns.length} columns; ${about}${leftOut(table)}`);
  columns.forEach((column, index) => {
    console.log(`\n${column}`);
    for (const fact of describe(
      rows.map((row) => row[index]),
      lines,
      kinds[index],
    ))
      console.log(`  ${fact}`);
  });
  const seen = new Set();
  // Rows are compared by the JSON of all their cells, so the number 1 and the text "1" differ. The
  // first of several equal rows isn't listed.
  const twice = rows.flatMap((row, index) => {
    const key = JSON.stringify(row);
    if (seen.has(key)) return [lines[index]];
    seen.add(key);
    return [];
  });
  if (twice.length > 0) console.log(`\n! ${twice.length} row(s) repeat an earlier one completely: ${places(twice)}`);
}

/** Whether all files write a column alike, so that its texts can stand below each other as they are. */
const areAlike = (parts) => ['kind', 'decimal', 'order'].every((fact) => new Set(parts.flatMap((part) => part[fact] ?? [])).size <= 1);

async function convert(files, options) {
  // The output is the last argument and has to leave the list before the loop, which reads every
  // file that remains. Nothing is written until all of them have been read.
  const target = files.pop();
  const tables = [];
  for (const file of files) {
    const table = await readTable(file, options);
    tables.push({ file: basename(file), ...table, kinds: kindsOf(table) });
  }
  // These formats hold only texts; the others can tell numbers from texts.
  const isText = /\.(?:csv|tsv|md|vcf)$/i.test(target);
  // One table as a text of another kind: nothing in it changes, not even what stands above its header.
  if (tables.length === 1 && tables[0].all && /\.[ct]sv$/i.test(target)) {
    const [{ file, all, about, delimiter }] = tables;
    const rows = [];
    // Blank lines keep their places.
    for (const { line, row } of all) {
      while (rows.length < line - all[0].line) rows.push([]);
      rows.push(row);
    }
    // The first line goes in as columns only because the writer puts those on top. The delimiter
    // is kept within the same kind of file; otherwise the format's own applies.
    writeTable(target, { columns: rows[0], rows: rows.slice(1), delimiter: extname(file) === extname(target) ? delimiter : undefined });
    console.log(`${file}: ${all.length} lines (${about})\n${target}: the same lines, each cell as it stood`);
    return;
  }
  const columns = [...new Set(tables.flatMap((table) => table.columns))];
  const several = tables.length > 1;
  const notes = [];
  /** A column is a number or date in all files or in none: in half of them a sum would be wrong without a word. */
  const values = columns.map((column) => {
    const parts = tables.map(({ file, columns: own, rows, kinds }) => {
      // A file without this column gives -1: its cells are all null, and kinds[-1] is undefined,
      // so it counts as empty.
      const at = own.indexOf(column);
      const cells = rows.map((row) => (at < 0 ? null : row[at]));
      const found = kinds[at] ?? { kind: 'empty', odd: [] };
      // An empty column has no say in what the others are, so its kind is dropped and can't cause
      // a mismatch between files.
      return { ...found, kind: found.kind === 'empty' ? undefined : found.kind, doubt: doubtOf(found, cells), file, cells };
    });
    // Where all files agree, a text format takes the cells as written, doubts or not, since
    // nothing is converted.
    if (isText && areAlike(parts)) return parts.flatMap(({ cells }) => cells.map(textOf));
    const kinds = [...new Set(parts.flatMap(({ kind }) => kind ?? []))];
    const doubts = parts.filter(({ doubt }) => doubt);
    for (const { file, doubt } of doubts) notes.push(`! "${column}" stays text: in ${file} it ${doubt}`);
    if (kinds.length > 1 && doubts.length === 0) notes.push(`! "${column}" stays text: it holds ${kinds.join('s in one file and ')}s in another`);
    // One file in doubt keeps the column as text in all of them. Null stays null, so that JSON
    // doesn't show an empty text for a missing value.
    if (kinds.length > 1 || doubts.length > 0) return parts.flatMap(({ cells }) => cells.map((cell) => (cell === null ? null : textOf(cell))));
    // Each part is read with its own decimal sign and order, so "1,5" from one file and "1.5" from
    // another both become 1.5.
    return parts.flatMap((part) => part.cells.map((cell) => typed(cell, part)));
  });
  // Goes through the files in the same order as the columns above, so the same index means the
  // same row in both.
  const from = tables.flatMap(({ file, rows }) => rows.map(() => file));
  const rows = from.map((file, row) => [...values.map((column) => column[row]), ...(several ? [file] : [])]);
  writeTable(target, { columns: several ? [...columns, 'from file'] : columns, rows });
  // Reports come after writing: if that fails, only the error is shown.
  for (const table of tables) {
    const missing = columns.filter((column) => !table.columns.includes(column));
    console.log(
      `${table.file}: ${table.rows.length} rows (${table.about}${leftOut(table)})${missing.length > 0 ? `; has no column ${shown(missing, 9)}` : ''}`,
    );
  }
  for (const note of notes) console.log(note);
  console.log(`${target}: ${rows.length} rows, ${columns.length} columns`);
}

try {
  const [command, ...given] = process.argv.slice(2);
  const at = given.indexOf('--sheet');
  // Takes out the flag together with its value, so that only file names are left to be counted
  // below.
  const options = at < 0 ? {} : { sheet: given.splice(at, 2)[1] };
  if (command === 'look' && given.length === 1) await look(given[0], options);
  else if (command === 'convert' && given.length > 1) await convert(given, options);
  else throw new TableError('Usage: table.mjs look FILE | table.mjs convert FILE... OUT   [--sheet NAME]');
} catch (error) {
  // Expected failures are shown as a message alone: those of the tables, broken JSON, and system
  // errors, which carry a code. Anything else keeps its stack.
  if (!(error instanceof TableError) && !(error instanceof SyntaxError) && !error.code) throw error;
  console.error(error.message);
  process.exitCode = 1;
}
