/*
 * Runs the scripts of the skills as child processes in throwaway folders and checks what they
 * print, write and refuse. A test hands its input files to `project`, starts a script by its path
 * below the skills folder, and reads the results back from the same folder. Files stay between the
 * runs of one test, so later steps build on earlier output and their order matters. The first
 * suite differs: it goes through each folder with a SKILL.md and checks the text, not the
 * behaviour.
 */
import { execFileSync, spawnSync } from 'node:child_process';
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { deflateSync } from 'node:zlib';
import { describe, expect, test } from 'vitest';
import { parse } from '../../app/src/base/front-matter';
import { inspectBuiltin } from '../../app/src/main/skills/builtin';

const skills = import.meta.dirname;
/**
 * Read while the tests are being collected, because `test.each` needs its ids before a test runs.
 * Entries without a SKILL.md drop out, such as this test itself, which lies in the same folder.
 */
const ids = readdirSync(skills).filter((id) => existsSync(join(skills, id, 'SKILL.md')));
const textOf = (id: string) => readFileSync(join(skills, id, 'SKILL.md'), 'utf8');

/** A project with these files; `run` gives what a skill's script prints there. */
function project(files: Record<string, string | Buffer> = {}) {
  // A new folder for each call, so that tests can't see each other's output. That matters because
  // several scripts refuse to write over a file that exists.
  const folder = mkdtempSync(join(tmpdir(), 'av-shipped-'));
  const at = (name: string) => join(folder, name);
  // Makes the missing parent folders, so a name such as `sub/b.txt` works without preparation. A
  // file that is there already is replaced, which tests use to change an input between two runs.
  const put = (name: string, content: string | Buffer) => {
    mkdirSync(dirname(at(name)), { recursive: true });
    writeFileSync(at(name), content);
  };
  for (const [name, content] of Object.entries(files)) put(name, content);
  // `spawnSync` hands back the exit code where `execFileSync` would throw, so `fail` can look at
  // it. The script runs in the project folder, hence tests name files relative to it.
  const start = (script: string, args: string[]) => spawnSync(process.execPath, [join(skills, script), ...args], { cwd: folder, encoding: 'utf8' });
  return {
    at,
    put,
    read: (name: string) => readFileSync(at(name), 'utf8'),
    // Throws when the script ends with a code other than 0, so each call also checks that it
    // succeeded. It returns stdout alone; a message on stderr doesn't reach the caller.
    run: (script: string, ...args: string[]) => execFileSync(process.execPath, [join(skills, script), ...args], { cwd: folder, encoding: 'utf8' }),
    // For runs that have to be refused: expects exit code 1 and returns stderr. Node also ends
    // with 1 on an uncaught exception, so callers should check the message too.
    fail(script: string, ...args: string[]) {
      const { status, stderr } = start(script, args);
      expect(status).toBe(1);
      return stderr;
    },
  };
}

describe('every skill', () => {
  test.each(ids)('%s can ship, and says in one line when to read it', (id) => {
    // The name that the app's own inspection finds must be the folder's name, since the folder is
    // what `ids` lists.
    expect(inspectBuiltin(dirname(skills), id).name).toBe(id);
    const { description } = parse(textOf(id))!;
    // It stands in the agent's list, which goes with every request.
    const when = /^---\n(?:.*\n)*?when: (.*)\n(?:.*\n)*?---\n/.exec(textOf(id))![1]!;
    expect(when.length).toBeLessThanOrEqual(120);
    // Else it is no valid YAML, and some readers lose it.
    for (const line of [description, when]) expect(line).not.toMatch(/: | #|^["'[{>|*&!%@`]/);
  });

  test.each(ids)('%s names only scripts and files that it has', (id) => {
    // The path has to end in a word character, so the full stop of a sentence isn't taken as part
    // of it: `SKILL/scripts/table.mjs.` gives `scripts/table.mjs`. The second argument of `expect`
    // names the missing path when this fails.
    for (const [, path] of textOf(id).matchAll(/\bSKILL\/([\w./-]+\w)/g)) expect(existsSync(join(skills, id, path!)), path).toBe(true);
  });
});

describe('tables', () => {
  const table = 'data-analysis/scripts/table.mjs';
  const sales =
    'Sales 2026;;;\n\nDate;Customer;Code;Amount\n03.01.2026;Meier;00123;1.234,50\n15.01.2026;MEIER;00123;99,00\n03.02.2026;"Kurz; Sohn";80331;-5,00\nTotal;;;1.328,50\n';

  test('shows the traps in a file before anybody adds it up', () => {
    const text = project({ 'sales.csv': Buffer.from(sales, 'latin1') }).run(table, 'look', 'sales.csv');
    // The four rows are three sales and the Total line; the title and the blank line above the
    // header don't count. Row 7 below is counted from the top of the file: title 1, blank 2,
    // header 3, sales 4 to 6. Total really is the sum: 1.234,50 + 99,00 - 5,00 = 1.328,50.
    expect(text).toContain('4 rows, 4 columns');
    for (const trap of ['not a date in row 7: "Total"', '"Meier", "MEIER"', 'code with leading zeros', 'the last row is the sum of the others'])
      expect(text).toContain(trap);
  });

  test('keeps codes and numbers on the way through Excel and back', () => {
    const { run, read, put, fail } = project({ 'sales.csv': sales });
    run(table, 'convert', 'sales.csv', 'sales.xlsx');
    // Nothing has made the folder `work` yet, so the script has to do it.
    run(table, 'convert', 'sales.xlsx', 'work/sales.json');
    // 80331 could be a number, but it shares its column with 00123, so the whole column stays
    // text. The date also keeps its spelling here, where "Total" stands below it; in a column of
    // dates alone, 05.01.2026 becomes 2026-01-05 in a later test.
    expect(JSON.parse(read('work/sales.json'))[2]).toEqual({ Date: '03.02.2026', Customer: 'Kurz; Sohn', Code: '80331', Amount: -5 });
    expect(JSON.parse(read('work/sales.json'))[0]).toMatchObject({ Code: '00123', Amount: 1234.5 });
    // An existing output is never written over by `convert`, so a further conversion in a test
    // needs a new name.
    expect(fail(table, 'convert', 'sales.csv', 'work/sales.json')).toContain('exists already');
    // The same rule for codes when JSON brings a real number: 80331 becomes text because 01067
    // stands in its column.
    put('towns.json', '[{"Code":"01067"},{"Code":80331}]');
    run(table, 'convert', 'towns.json', 'codes.json');
    expect(JSON.parse(read('codes.json'))).toEqual([{ Code: '01067' }, { Code: '80331' }]);
  });

  test('tells debit from credit before a sum takes them for one', () => {
    const { run } = project({ 'a.csv': 'Amount\n"850,00 S"\n"2.913,40 H"\n' });
    // The letters behind the amounts mark debit and credit. Dropping them would turn both amounts
    // into plain positive numbers, and a sum would add what it should subtract.
    expect(run(table, 'look', 'a.csv')).toContain('! carries different signs ("S", "H")');
  });

  test('reads the euro sign of an old Windows file', () => {
    // Written as latin1, each character becomes one byte. The lone byte E9 isn't valid UTF-8, and
    // byte 80 is the euro sign in Windows-1252 but a control character in ISO 8859-1, so the
    // result shows which encoding was chosen.
    const { run, read } = project({ 'a.csv': Buffer.from('name;price\nCaf\xe9;5 \x80\n', 'latin1') });
    run(table, 'convert', 'a.csv', 'a.json');
    expect(JSON.parse(read('a.json'))).toEqual([{ name: 'Café', price: '5 €' }]);
  });

  test('puts files below each other by their columns', () => {
    const { run, read } = project({ 'a.csv': 'name,town\nAna,Ulm\n', 'b.csv': 'town,phone\nBonn,0123\n' });
    expect(run(table, 'convert', 'a.csv', 'b.csv', 'all.csv')).toContain('b.csv: 1 rows (columns cut at commas, UTF-8); has no column "name"');
    // The columns are name, town, phone and the source file. Ana has no phone and Bonn no name, so
    // those cells stay empty instead of moving values into the wrong column.
    expect(read('all.csv').split('\r\n').slice(1, 3)).toEqual(['Ana,Ulm,,a.csv', ',Bonn,0123,b.csv']);
  });

  test('merges the money of every country by the decimal sign of its file, and names what contradicts itself', () => {
    const { run, read } = project({
      'de.csv': 'Net;Weight\n1.200,50;1.234\n9,90;2.500\n',
      'ch.csv': "Net;Weight\n1'234.50;1.5\n",
      'fr.csv': 'Net;Weight\n1 234,56;\n',
      'in.csv': 'Net,Weight\n"12,34,567.89",\n"1,234",\n',
      'real.json': '[{"Net":1.234}]',
      'both.csv': 'Net\n"1.200,50"\n9.90\n',
      'euro.csv': 'Net\n"9,90 €"\n',
      'real.csv': 'Day;Net\n05.01.2026;-R$ 1.500,00\n',
    });
    // A warning begins with "!", so its absence means that all five files could be merged without
    // a contradiction.
    expect(run(table, 'convert', 'de.csv', 'ch.csv', 'fr.csv', 'in.csv', 'real.json', 'all.json')).not.toContain('!');
    const merged = JSON.parse(read('all.json')) as { Net: unknown; Weight: unknown }[];
    // The decimal sign is settled for each file. "1,234" in in.csv is 1234, because "12,34,567.89"
    // beside it shows that commas group digits there. The JSON value 1.234 is a number already and
    // stays as it is.
    expect(merged.map(({ Net }) => Net)).toEqual([1200.5, 9.9, 1234.5, 1234.56, 1234567.89, 1234, 1.234]);
    // 1.234 in de.csv has no sign of its own that decides it, but the Net column of that file
    // writes decimals with a comma. The point therefore groups thousands and gives 1234, while 1.5
    // from ch.csv stays 1.5.
    expect(merged.slice(0, 3).map(({ Weight }) => Weight)).toEqual([1234, 2500, 1.5]);
    // One contradictory file keeps the column as text for the entire merge, even though the values
    // of de.csv alone would be clear.
    expect(run(table, 'convert', 'de.csv', 'both.csv', 'both.json')).toContain(
      '! "Net" stays text: in both.csv it writes decimals in two ways ("1.200,50" and "9.90")',
    );
    expect(run(table, 'convert', 'de.csv', 'euro.csv', 'euro.json')).toContain('! "Net" stays text: in euro.csv it carries a sign ("9,90 €")');
    const real = run(table, 'convert', 'real.csv', 'br.json');
    // The amount with its currency sign stays text and is named, while the date in the same row is
    // still converted. Message and data are compared together, so a failure shows both.
    expect([real, JSON.parse(read('br.json'))]).toEqual([expect.stringContaining('("-R$ 1.500,00")'), [{ Day: '2026-01-05', Net: '-R$ 1.500,00' }]]);
    // The values of de.csv keep their original spelling too: a column is either numbers throughout
    // or text throughout.
    expect((JSON.parse(read('euro.json')) as { Net: unknown }[]).map(({ Net }) => Net)).toEqual(['1.200,50', '9,90', '9,90 €']);
  });

  test('leaves a text as it stands where it can be read in two ways, and everything from CSV to CSV', () => {
    const rows = [
      'Item;Price;Phone;When;Note',
      '1.2;12,50;612 345 678;1/15/2026 2:30 PM;5',
      '1.20;9,90;612 345 679;1/16/2026 9:00 AM;from 1.3.2024, 4 months free',
      '1.3;8,00;612 345 680;1/17/2026 9:00 AM;7',
      '1.4;7,00;612 345 681;1/18/2026 9:00 AM;8',
    ];
    const { run, read } = project({ 'a.csv': `Prices 2026\n\n${rows.join('\n')}\n` });
    run(table, 'convert', 'a.csv', 'a.xlsx');
    // The CSV and the workbook made from it must give the same rows, so nothing may be lost or
    // reinterpreted on the way through Excel.
    for (const from of ['a.csv', 'a.xlsx']) {
      run(table, 'convert', from, `${from}.json`);
      // Item stays text because 1.2 and 1.20 would become the same number. Phone looks like
      // grouped thousands and stays text as well. Note holds a sentence further down, so its 5 is
      // text. In When, 15 can't be a month, so the month comes first, and 2:30 PM becomes 14:30.
      expect((JSON.parse(read(`${from}.json`)) as unknown[]).slice(0, 2)).toEqual([
        { Item: '1.2', Price: 12.5, Phone: '612 345 678', When: '2026-01-15 14:30', Note: '5' },
        { Item: '1.20', Price: 9.9, Phone: '612 345 679', When: '2026-01-16 09:00', Note: 'from 1.3.2024, 4 months free' },
      ]);
    }
    run(table, 'convert', 'a.csv', 'b.csv');
    // From CSV to CSV the cells, the semicolons, the title and the blank line stay. What differs
    // is the byte order mark at the start and the line ends, which become CRLF.
    expect(read('b.csv')).toBe(`\ufeff${['Prices 2026', '', ...rows, ''].join('\r\n')}`);
    run(table, 'convert', 'a.csv', 'b.tsv');
    // `slice(2)` passes over the title and the blank line. The rows then differ from the input in
    // nothing but the tab between the cells.
    expect(read('b.tsv').trimEnd().split('\r\n').slice(2)).toEqual(rows.map((row) => row.replaceAll(';', '\t')));
  });

  test('contacts keep every column', () => {
    const { run, read } = project({ 'a.csv': 'name,E-mail,Mobile,Shoe size\nAna,a@b.example,+49 171 555,38\n' });
    run(table, 'convert', 'a.csv', 'a.vcf');
    run(table, 'convert', 'a.vcf', 'b.csv');
    // A contact has no field for a shoe size, so the column goes into the note together with its
    // heading. The known columns come back under fixed names: E-mail has become email.
    expect(read('b.csv').split('\r\n').slice(0, 2)).toEqual(['\ufeffname,email,mobile,note', 'Ana,a@b.example,+49 171 555,Shoe size: 38']);
  });

  test('draws what the numbers say, and refuses a chart with a gap in its data', () => {
    const chart = { type: 'bar', labels: ['A', 'B'], series: [{ name: 'x', values: [4, 2] }] };
    const { run, read, put, fail } = project({ 'chart.json': JSON.stringify(chart) });
    run('data-analysis/scripts/chart.mjs', 'chart.json', 'chart.svg');
    const [a, b] = [...read('chart.svg').matchAll(/<rect x="[\d.]+" y="[\d.]+" width="([\d.]+)"/g)].map(([, width]) => Number(width));
    // Bar A stands for 4 and bar B for 2, so the widths must have the ratio 2. One digit of
    // precision allows a difference of less than 0.05, which leaves room for rounded coordinates.
    expect(a! / b!).toBeCloseTo(2, 1);
    put('chart.json', JSON.stringify({ ...chart, labels: ['A', 'B', 'C'] }));
    expect(fail('data-analysis/scripts/chart.mjs', 'chart.json', 'chart.svg')).toContain('2 values for 3 labels');
  });
});

describe('files that move', () => {
  const tidy = 'tidy-files/scripts/tidy.mjs';

  test('a plan is carried out and taken back, with places changed between files', () => {
    const { run, read, put, at } = project({ 'a.txt': 'A', 'sub/b.txt': 'B', '#1.txt': '1', 'plan.tsv': '' });
    // The first two lines swap two files, so neither target is free when the moves begin. The
    // third shows that a line starting with # is a file name and not a remark.
    put('plan.tsv', 'a.txt\tsub/b.txt\nsub/b.txt\ta.txt\n#1.txt\t#2.txt\n');
    // The script prints the command that takes the move back, with the name of its log in quotes.
    // `undo` needs exactly that name.
    const log = /undo FOLDER "(.*)"/.exec(run(tidy, 'move', '.', 'plan.tsv'))![1]!;
    expect([read('a.txt'), read('sub/b.txt'), read('#2.txt')]).toEqual(['B', 'A', '1']);
    run(tidy, 'undo', '.', log);
    expect([read('a.txt'), read('sub/b.txt'), read('#1.txt')]).toEqual(['A', 'B', '1']);
    // Nothing may be left over from the swap, such as a file under a passing name.
    expect(readdirSync(at('sub'))).toEqual(['b.txt']);
  });

  test('what was deleted, or whose old place is taken, keeps nothing else from going back', () => {
    const { run, read, put, at } = project({
      'a.txt': 'A',
      'b.txt': 'B',
      'sub/c.txt': 'C',
      'plan.tsv': 'a.txt\t_to_delete/a.txt\nb.txt\tx/b.txt\nsub/c.txt\tx/c.txt\n',
    });
    const log = /undo FOLDER "(.*)"/.exec(run(tidy, 'move', '.', 'plan.tsv'))![1]!;
    // a.txt is now gone for good, and the next line puts a new file at the old place of b.txt. Of
    // the three moves, c.txt alone can be taken back.
    rmSync(at('_to_delete'), { recursive: true });
    put('b.txt', 'new');
    expect(run(tidy, 'undo', '.', log)).toMatch(/Moved 1 files back\.\nLeft 2:\n.*a\.txt\n.*b\.txt/);
    // The new b.txt isn't overwritten, and the moved one stays in x, so neither content is lost.
    expect([read('sub/c.txt'), read('b.txt'), read('x/b.txt')]).toEqual(['C', 'new', 'B']);
  });

  // Linux only, because the usual file systems of Windows and macOS would take Foto.txt and
  // foto.txt for one file.
  test.runIf(process.platform === 'linux')('names that differ only in case go back', () => {
    const { run, at } = project({ 'in/Foto.txt': 'A', 'in/foto.txt': 'B', 'in/README': 'C' });
    run(tidy, 'plan', 'in', '{kind}/{name}.{ext}', 'plan.tsv');
    const log = /undo FOLDER "(.*)"/.exec(run(tidy, 'move', 'in', 'plan.tsv'))![1]!;
    // README has no extension, so the pattern `{name}.{ext}` must not leave a point at its end.
    expect(readdirSync(at('in/other'))).toEqual(['README']);
    expect(run(tidy, 'undo', 'in', log)).toContain('Moved 3 files back');
    // The log stays in the folder after the undo and is filtered out. The list also proves that
    // the folders made by the move are gone again.
    expect(
      readdirSync(at('in'))
        .filter((name) => name !== log)
        .sort(),
    ).toEqual(['Foto.txt', 'README', 'foto.txt']);
  });

  test('the way back is kept when an emptied folder has to stay', () => {
    const { run, read, at } = project({ 'real/a.txt': 'A', 'plan.tsv': 'linked/a.txt\tb.txt\n' });
    // The folder that the move empties is a link here. The type `junction` counts on Windows
    // alone, where it needs no special rights, but it does need a full path, which `at` gives.
    symlinkSync(at('real'), at('linked'), 'junction');
    const log = /undo FOLDER "(.*)"/.exec(run(tidy, 'move', '.', 'plan.tsv'))![1]!;
    run(tidy, 'undo', '.', log);
    expect(read('real/a.txt')).toBe('A');
  });

  test.each([
    ['a.txt\tb.txt', 'is taken: b.txt'],
    ['a.txt\t../a.txt', 'leads out of the folder'],
    ['a.txt\tc.txt\nb.txt\tC.txt', 'two files would get this place'],
    ['a.txt\tc.txt\ngone.txt\td.txt', 'does not exist: gone.txt'],
  ])('%j moves nothing', (plan, problem) => {
    const { fail, at } = project({ 'a.txt': 'A', 'b.txt': 'B', 'plan.tsv': plan });
    expect(fail(tidy, 'move', '.', 'plan.tsv')).toContain(problem);
    // In the third and fourth plan the first line is fine by itself, and still a.txt hasn't moved:
    // the whole plan is checked before the first move. No log is left behind either. The third
    // plan also shows that c.txt and C.txt count as one place.
    expect(readdirSync(at('.')).sort()).toEqual(['a.txt', 'b.txt', 'plan.tsv']);
  });

  test('plans by the date in a name, into a folder that is not there yet', () => {
    const { run, read, fail } = project({ 'in/IMG_20260302_101500.png': 'A', 'in/b.txt': 'B', 'in/RE-2019-1015.pdf': 'a bill' });
    const plan = [tidy, 'plan', 'in', '{year}/{month} {name}.{ext}', 'work/plan.txt'] as const;
    // With `photos` the plan takes the PNG and leaves out the text and the PDF.
    expect(run(...plan, 'photos')).toContain('work/plan.txt: 1 files');
    expect(read('work/plan.txt')).toBe('IMG_20260302_101500.png\t2026/03 IMG_20260302_101500.png\n');
    expect(fail(...plan)).toContain('exists already');
    // 2019-1015 in the name of a bill is a number that looks like a date, so it must not put the
    // bill under 2019.
    expect(run(tidy, 'plan', 'in', '{year} {name}.{ext}', 'bills.txt', 'documents')).not.toContain('2019 RE');
  });

  test('leaves projects whole, and finds equal files', () => {
    const { run } = project({ 'a.txt': 'same', 'b/c.txt': 'same', 'app/package.json': '{}', 'app/x.txt': 'same' });
    // The folder app has a package.json and counts as a project. Its x.txt has the same content as
    // the other two but isn't offered as a duplicate, since a project may need its copy.
    const text = run(tidy, 'look', '.');
    expect(text).toContain('a.txt  =  b/c.txt');
    expect(text).not.toContain('app/x.txt');
  });
});

test('PDF pages are joined, turned and split, and pictures become pages', () => {
  const objects = [
    '<</Type/Catalog/Pages 2 0 R>>',
    '<</Type/Pages/Kids[3 0 R 4 0 R]/Count 2/MediaBox[0 0 200 100]>>',
    '<</Type/Page/Parent 2 0 R>>',
    '<</Type/Page/Parent 2 0 R/Rotate 90>>',
  ];
  // Without a table of objects, as a damaged file has it.
  const pdf = `%PDF-1.4\n${objects.map((object, index) => `${index + 1} 0 obj${object}endobj\n`).join('')}`;
  const jpeg = Buffer.from('ffd8ffc0000b080010002001011100ffda', 'hex');
  const { run, fail, at } = project({ 'a.pdf': pdf, 'p.jpg': jpeg });
  const script = 'pdf-files/scripts/pdf.mjs';
  // `2-1` takes the pages backwards, `1@90` takes page 1 turned by 90 degrees, and the picture
  // gets a page of its own: 2 + 1 + 1 = 4.
  expect(run(script, 'join', 'out.pdf', 'a.pdf:2-1', 'a.pdf:1@90', 'p.jpg')).toContain('4 pages');
  // The pages inherit 200 × 100 points from their parent; at 25.4 / 72 mm a point that is 71 × 35
  // mm. Page 1 comes from the source page with Rotate 90, and page 3 was turned while joining, so
  // both stand upright.
  expect(run(script, 'info', 'out.pdf')).toContain('35 × 71 mm (page 1, 3); 71 × 35 mm (page 2); 297 × 210 mm (page 4)');
  run(script, 'split', 'out.pdf', '3');
  expect(readdirSync(at('.')).sort()).toEqual(['a.pdf', 'out 1-3.pdf', 'out 4.pdf', 'out.pdf', 'p.jpg']);
  expect(fail(script, 'join', 'b.pdf', 'a.pdf:3')).toContain('the file has 2 pages');
  expect(fail(script, 'join', 'out.pdf', 'a.pdf')).toContain('exists already');
});

test('the form of another program is filled in, in every script, or not at all', () => {
  const form = readFileSync(join(skills, '../../app/src/documents/testing/form.pdf'));
  const right = { Name: 'Łukasz Müller', Country: 'France', Agree: true, Kind: 'company', Note: 'سلام' };
  const { run, fail, at } = project({ 'form.pdf': form, 'right.json': JSON.stringify(right), 'wrong.json': '{"Nam":"x","Country":"Spain"}' });
  const script = 'pdf-files/scripts/pdf.mjs';
  expect(run(script, 'fields', 'form.pdf')).toContain('"Country": one of ["Germany","France"]; now ""');
  // `toBe` compares the complete message: all problems are told in one go, and the valid part of
  // the data isn't written, as the missing out.pdf confirms.
  expect(fail(script, 'fill', 'form.pdf', 'out.pdf', 'wrong.json')).toBe(
    'Nothing was written.\n"Nam": there is no such field\n"Country": takes one of ["Germany","France"]\n',
  );
  expect(existsSync(at('out.pdf'))).toBe(false);
  expect(run(script, 'fill', 'form.pdf', 'out.pdf', 'right.json')).toContain('5 of 5 fields filled in. Still empty: none');
  const filled = run(script, 'fields', 'out.pdf');
  // `fields` prints values as JSON, so texts stand in quotes and the tick box reads `now true`.
  // The Polish and Arabic texts must come back unchanged.
  for (const value of Object.values(right)) expect(filled).toContain(`now ${JSON.stringify(value)}`);
});

test('what stands in a form is drawn, also where its own program left that to others', async () => {
  const { PDFDocument, PDFName, PDFBool } = await import(join(skills, 'pdf-files/scripts/build/library.mjs'));
  const file = await PDFDocument.load(readFileSync(join(skills, '../../app/src/documents/testing/form.pdf')));
  const form = file.getForm();
  const field = form.getTextField('Name');
  field.setText('Ada');
  // Without its AP entry a field has a value but no drawing. NeedAppearances, set next, asks the
  // viewer to draw it, which not every viewer does.
  for (const widget of field.acroField.getWidgets()) widget.dict.delete(PDFName.of('AP'));
  form.acroForm.dict.set(PDFName.of('NeedAppearances'), PDFBool.True);
  // Saving would normally draw the fields again and undo the preparation, so that is switched off.
  // `null` for Country leaves the field empty, which is why it is listed as such below.
  const { run, at } = project({ 'form.pdf': Buffer.from(await file.save({ updateFieldAppearances: false })), 'data.json': '{"Note":"here","Country":null}' });
  const script = 'pdf-files/scripts/pdf.mjs';
  expect(run(script, 'fill', 'form.pdf', 'filled.pdf', 'data.json')).toContain('1 of 5 fields filled in. Still empty: Country, Kind');
  // Joining doesn't touch a field's value, yet it has to add the missing drawings as well.
  run(script, 'join', 'joined.pdf', 'form.pdf');
  for (const name of ['filled.pdf', 'joined.pdf']) {
    const [page] = (await PDFDocument.load(readFileSync(at(name)))).getPages();
    const annotations = page.node.Annots().asArray();
    const drawn = annotations.map((each: unknown) => page.doc.context.lookup(each).has(PDFName.of('AP')));
    // The file's name is compared along with the result, so a failure tells which of the two lacks
    // a drawing.
    expect([name, drawn.every(Boolean)]).toEqual([name, true]);
  }
});

test('a form that is filled in again shows its new texts, choices by their names, and names what its own program works out', async () => {
  const { PDFDocument, PDFName, PDFHexString } = await import(join(skills, 'pdf-files/scripts/build/library.mjs'));
  const file = await PDFDocument.create();
  const form = file.getForm();
  const page = file.addPage();
  for (const name of ['Net', 'Total']) form.createTextField(name).addToPage(page);
  // An action under C in a field's AA entry means that the form's own program calculates it.
  // Filling in Net doesn't run that, so the script has to say that Total may be out of date.
  form.getTextField('Total').acroField.dict.set(PDFName.of('AA'), file.context.obj({ C: {} }));
  const country = form.createDropdown('Country');
  // The choice is stored as AT and shown as Austria. The data gives the shown name, and the file
  // must hold the stored value, which `getSelected` checks below.
  country.acroField.setOptions([{ value: PDFHexString.fromText('AT'), display: PDFHexString.fromText('Austria') }]);
  country.addToPage(page);
  const data = (net: string) => JSON.stringify({ Net: net, Country: 'Austria' });
  const { run, at } = project({ 'form.pdf': Buffer.from(await file.save()), 'one.json': data('11'), 'two.json': data('22') });
  const script = 'pdf-files/scripts/pdf.mjs';
  expect(run(script, 'fill', 'form.pdf', 'one.pdf', 'one.json')).toContain('may hold old numbers: Total.');
  // Fills the output of the first run, where Net already has a drawing with 11 in it.
  run(script, 'fill', 'one.pdf', 'two.pdf', 'two.json');
  expect(run(script, 'fields', 'two.pdf')).toContain('"Country": one of ["Austria"]; now "Austria"');
  const [one, two] = await Promise.all(['one.pdf', 'two.pdf'].map(async (name) => (await PDFDocument.load(readFileSync(at(name)))).getForm()));
  expect(two.getDropdown('Country').getSelected()).toEqual(['AT']);
  const drawn = (filled: typeof one) => {
    const [widget] = filled.getTextField('Net').acroField.getWidgets();
    return Buffer.from(filled.doc.context.lookup(widget.getNormalAppearance()).getContents()).toString('hex');
  };
  // The drawings are compared as bytes in hex. If they were equal, the page would still show 11
  // although the value is 22.
  expect(drawn(two)).not.toBe(drawn(one));
});

test('an invoice is right to the cent, with each rate on its own sum', () => {
  const items = [
    { description: 'Work', quantity: 3.5, price: 33.33, tax: 19 },
    { description: 'Book', price: 10.01, tax: 7 },
  ];
  const { run, read, put, fail } = project({ 'i.json': JSON.stringify({ items, language: 'en', number: '7', discount: { name: 'Less', percent: 10 } }) });
  // 116.66 + 10.01 = 126.67, less 12.67; 19 % of 104.99 and 7 % of 9.01
  expect(run('invoices/scripts/invoice.mjs', 'i.json', 'i.html')).toContain('total €134.58');
  expect(read('i.html')).toMatch(/€19\.95[\s\S]*€0\.63/);
  put('i.json', JSON.stringify({ items: [{ description: 'Repair', price: 179.9, tax: 19 }], language: 'en', prices: 'gross' }));
  run('invoices/scripts/invoice.mjs', 'i.json', 'i.html');
  // Gross prices contain the tax: 179.90 / 1.19 = 151.18, and the remaining 28.72 is the tax, so
  // both parts add up to the price again.
  expect(read('i.html')).toMatch(/Includes 19 % Tax of €151\.18<\/span><span>€28\.72/);
  for (const [currency, total] of [
    ['JPY', '¥1,359'],
    ['KWD', 'KWD\u00a01,358.024'],
  ]) {
    put('i.json', JSON.stringify({ items: [{ description: 'x', price: 1234.567, tax: 10 }], language: 'en', currency }));
    // Rounding follows the currency. Yen have no decimals: 1235 + 124 = 1359. Kuwaiti dinars have
    // three: 1234.567 + 123.457 = 1358.024.
    expect(run('invoices/scripts/invoice.mjs', 'i.json', 'i.html')).toContain(`total ${total},`);
  }
  // A credit note takes back each cent of its invoice, and a rate is one however it is written.
  for (const sign of [1, -1]) {
    const part = (price: number, tax: number | string) => ({ description: 'x', price: sign * price, tax });
    // 19 and "19.0" must land in one sum: 33.33 less 10 % is 30.00, and 10.01 less 10 % is 9.01.
    // Rounded per item or differently for negative amounts, the credit note could miss its invoice
    // by a cent.
    put('i.json', JSON.stringify({ items: [part(33, 19), part(0.33, '19.0'), part(10.01, 7)], language: 'en', number: '7', discount: { percent: 10 } }));
    run('invoices/scripts/invoice.mjs', 'i.json', 'i.html');
    expect(read('i.html')).toMatch(/19 % Tax of -?€30\.00<[\s\S]*7 % Tax of -?€9\.01</);
  }
  put('i.json', JSON.stringify({ items: [{ description: 'x', price: '1,50' }] }));
  expect(fail('invoices/scripts/invoice.mjs', 'i.json', 'i.html')).toContain('Item 1: the price must be a number with a point');
});

test('a calendar keeps the hour over a change of the clock, and refuses a wrong weekday', () => {
  const event = { title: 'Choir', start: '2026-03-25 18:00', repeat: 'weekly', until: '2026-04-08 18:00', except: ['2026-04-01 18:00'] };
  const { run, read, put, fail } = project({ 'e.json': JSON.stringify({ zone: 'Europe/Berlin', events: [event] }) });
  run('schedules/scripts/calendar.mjs', 'e.json', 'e.ics');
  expect(read('e.ics')).toContain('DTSTART;TZID=Europe/Berlin:20260325T180000');
  // The zone is 60 minutes ahead before the change and 120 after it. The change happens at 01:00
  // UTC, and DTSTART gives it on the old clock: 01:00 + 60 minutes = 02:00.
  expect(read('e.ics')).toContain('BEGIN:DAYLIGHT\r\nDTSTART:20260329T020000\r\nTZOFFSETFROM:+0100\r\nTZOFFSETTO:+0200');
  expect(read('e.ics')).toContain('EXDATE;TZID=Europe/Berlin:20260401T180000');
  // The last day in summer time, as UTC.
  expect(read('e.ics')).toContain('UNTIL=20260408T215959Z');
  // Auckland's clock changes on 27 September at 02:00, just after the last day. At 00:00 UTC that
  // day the offset is already 13 hours, but at the zone's own midnight it is still 12. Asking for
  // the offset once would end the series at 10:59:59Z and lose the last evening, which starts at
  // 11:30 UTC; asking again at the corrected moment gives 11:59:59Z.
  const evening = { title: 'Night', start: '2026-09-20 23:30', repeat: 'daily', until: '2026-09-26' };
  put('e.json', JSON.stringify({ zone: 'Pacific/Auckland', events: [evening] }));
  run('schedules/scripts/calendar.mjs', 'e.json', 'night.ics');
  expect(read('night.ics')).toContain('UNTIL=20260926T115959Z');
  const idsIn = (text: string) => text.match(/^UID:.*/gm);
  // Has to be read before e.ics is written anew below. The Auckland calendar went to night.ics for
  // that reason.
  const [id] = idsIn(read('e.ics'))!;
  put('e.json', JSON.stringify({ zone: 'Europe/Berlin', events: [event, { ...event, place: 'Hall B' }] }));
  run('schedules/scripts/calendar.mjs', 'e.json', 'e.ics');
  // The number comes from title and start, so the first event keeps it over a second import. The
  // copy has the same title and start, its place doesn't count, and it gets another number because
  // it is the second of its kind.
  expect(idsIn(read('e.ics'))).toEqual([id, expect.not.stringMatching(id!)]);
  put('e.json', JSON.stringify({ events: [{ ...event, weekday: 'Thursday' }] }));
  expect(fail('schedules/scripts/calendar.mjs', 'e.json', 'e.ics')).toContain('is a Wednesday, not a Thursday');
  // Each change breaks one rule of a repetition that is otherwise valid. 25 March is a Wednesday,
  // so MO,TU misses the start, and 2 April is a Thursday that a weekly Wednesday never reaches.
  for (const [change, problem] of [
    [{ repeat: 'MO,TU' }, '2026-03-25 18:00 is no MO or TU'],
    [{ except: ['2026-04-02'] }, '2026-04-02 is no WE'],
    [{ start: '2026-01-31', repeat: 'monthly' }, 'not every month has such a day'],
    [{ until: '2026-03-01' }, 'before it starts'],
  ] as const) {
    put('e.json', JSON.stringify({ events: [{ ...event, ...change }] }));
    expect(fail('schedules/scripts/calendar.mjs', 'e.json', 'e.ics')).toContain(problem);
  }
});

test('a translation that lost something is named', () => {
  const { run, put } = project({ 'en.json': '{"a":"Hi {name}, pay $1,234.50","b":"Bye"}', 'de.json': '{"a":"Hallo, zahle 1.234,05 $"}' });
  const text = run('translation/scripts/compare.mjs', 'en.json', 'de.json');
  expect(text).toContain('a: placeholder lost: {name}');
  // Numbers are compared by value and not by spelling: 1,234.50 and 1.234,05 each become plain
  // decimals, and what remains is the swapped cents.
  expect(text).toContain('a: numbers differ: 1234.50 became 1234.05');
  expect(text).toContain('b: not translated');

  put('en.json', '{"a":"1.5 litres by 12/03/2026"}');
  put('de.json', '{"a":"15 Liter bis 12.03.2026"}');
  // The line break directly after 15 proves that the date isn't reported as well: 12/03/2026 and
  // 12.03.2026 count as equal.
  expect(run('translation/scripts/compare.mjs', 'en.json', 'de.json')).toContain('a: numbers differ: 1.5 became 15\n');
  // Differences that are no loss: the blank before the percent sign, and the mark after the
  // address, a full stop here and a comma there, which must not count as part of it.
  put('en.md', 'Pay 5% of it, see https://a.example.');
  put('de.md', 'Zahle 5 % und sieh auf https://a.example, danke.');
  expect(run('translation/scripts/compare.mjs', 'en.md', 'de.md')).toContain('nothing lost');
  const entry = (context: string, first: string, many: string) =>
    `msgctxt "${context}"\nmsgid "One file"\nmsgid_plural "%d files"\nmsgstr[0] "${first}"\nmsgstr[1] "${many}"\n`;
  put('de.po', [entry('menu', '', '%d Dateien'), entry('page', 'Eine Datei', 'Dateien')].join('\n'));
  // A PO file holds source and translation together, so it is given for both sides.
  const found = run('translation/scripts/compare.mjs', 'de.po', 'de.po');
  // Both entries have the same source text, so the context in brackets is what tells them apart.
  // The entry for the menu lacks its singular, the one for the page loses %d in its plural.
  expect(found).toContain('One file (menu): not translated');
  expect(found).toContain('%d files (page) [plural]: placeholder lost: %d');
});

test('a photo loses its place and keeps its way up', () => {
  const short = (value: number) => value.toString(16).padStart(4, '0');
  // One entry takes 12 bytes: tag 2, type 2, count 4, value 4. A value that doesn't fit into 4
  // bytes is replaced by its offset from the start of the block's header.
  const entry = (tag: string, type: number, count: number, value: string) => tag + short(type) + count.toString(16).padStart(8, '0') + value;
  // Two entries: turned to the right, and a place list at 38 with latitude and longitude.
  const degrees = (value: number) => `${value.toString(16).padStart(8, '0')}00000001${'0000000000000001'.repeat(2)}`;
  const place = [entry('0001', 2, 2, '4e000000'), entry('0002', 5, 3, '0000005c'), entry('0003', 2, 2, '57000000'), entry('0004', 5, 3, '00000074')];
  // The offsets depend on this order. The first list starts at 8 and takes 2 + 2 × 12 + 4 bytes,
  // so the place list is at 38. That one takes 2 + 4 × 12 + 4, so the latitude is at 92 (5c), and
  // 24 bytes later the longitude at 116 (74). An entry more or less moves them all.
  const exif = `4d4d002a00000008${short(2)}${entry('0112', 3, 1, '00060000')}${entry('8825', 4, 1, '00000026')}00000000${short(4)}${place.join('')}00000000${degrees(52)}${degrees(13)}`;
  const block = `457869660000${exif}`;
  // Two runs of pixels, as pictures have them that sharpen while they load, and a clip behind the end.
  const pixels = 'ffda0002aabbff00ffd0ccffda0002ddffd9';
  // The length of a JPEG segment counts its own two bytes, and `block` has two hex digits for each
  // byte, hence half its length plus 2.
  const photo = Buffer.from(`ffd8ffe1${short(block.length / 2 + 2)}${block}${pixels}${Buffer.from('ftypmp42 +52.0-13.0/').toString('hex')}`, 'hex');
  const { run, fail, at, put } = project({ 'home.jpg': photo, 'a.webp': 'RIFF', 'torn.jpg': photo.subarray(0, 100) });
  const script = 'photos/scripts/private.mjs';
  expect(run(script, 'look', 'home.jpg')).toMatch(/place 52\.00000, -13\.00000.*1 KB after the picture/);
  // The two bad files make the run fail, but home.jpg is still cleaned, as the next check reads it
  // from the folder `clean`.
  expect(fail(script, 'clean', 'a.webp', 'torn.jpg', 'home.jpg', 'clean')).toMatch(/a\.webp is neither.*\n.*torn\.jpg is damaged/);
  expect(run(script, 'look', 'clean/home.jpg')).toContain('home.jpg: nothing');
  const cleaned = readFileSync(at('clean/home.jpg')).toString('hex');
  // The entry for the orientation must survive with its value 6, or the photo would be shown lying
  // on its side.
  expect(cleaned).toContain(`0112${short(3)}000000010006`);
  // Both runs of pixels are kept to the last byte, and the clip behind them, which held the place
  // once more, is gone.
  expect(cleaned.endsWith(pixels)).toBe(true);

  // Editing programs write the place a second time, as text.
  const text = '<x exif:GPSLatitude="52,31.2N"><exif:GPSLongitude>13,24,30W</exif:GPSLongitude></x>';
  const length = (size: number) => Buffer.from(size.toString(16).padStart(8, '0'), 'hex');
  // A PNG chunk is length, name, data and checksum. The checksum is just zero here, so these
  // pictures work for reading the place and not as valid images.
  const part = (name: string, data: Buffer) => Buffer.concat([length(data.length), Buffer.from(name), data, length(0)]);
  const packed = Buffer.concat([Buffer.from('XML:com.adobe.xmp\0\x01\0\0\0'), deflateSync(text)]);
  const head = Buffer.from(`http://ns.adobe.com/xap/1.0/\0${text}`);
  put('edited.png', Buffer.concat([Buffer.from('89504e470d0a1a0a', 'hex'), part('iTXt', packed), part('IEND', Buffer.alloc(0))]));
  put('edited.jpg', Buffer.concat([Buffer.from(`ffd8ffe1${short(head.length + 2)}`, 'hex'), head, Buffer.from(pixels, 'hex')]));
  expect(run(script, 'look', 'edited.png', 'edited.jpg').match(/place 52\.52000, -13\.40833/g)).toHaveLength(2);
});

test('a design carries its pictures with it, and says what is missing', () => {
  const { run, read } = project({ 'd/a.svg': '<svg><image href="p.png"/><image href="gone.png"/></svg>', 'd/p.png': 'picture' });
  // The picture is found beside the design in `d`, not in the folder where the script runs. A
  // missing one is reported, but the rest is still packed.
  expect(run('graphic-design/scripts/pack.mjs', 'd/a.svg', 'b.svg')).toContain('not packed: gone.png');
  expect(read('b.svg')).toContain(`href="data:image/png;base64,${Buffer.from('picture').toString('base64')}"`);
});

test('a page full of habits is told apart from a plain one', () => {
  const { run } = project({
    'a.html': '<h1>Elevate your day</h1><p>Not just bread, but a journey.</p><style>.a{background:linear-gradient(#667eea,#764ba2)}</style>',
    'b.html': '<h1>Bread from noon</h1><p>We open at twelve.</p>',
  });
  // Both pages consist of a heading and a paragraph, so the plain one shows that such a structure
  // alone isn't counted as a habit.
  const text = run('unslop/scripts/tells.mjs', 'a.html', 'b.html');
  expect(text).toContain('a.html: 3 to look at');
  expect(text).toContain('b.html: nothing found');
});

test('an app tells its technology and the words of its screens', () => {
  const inner = { 'package.json': '{"productName":"Noter","version":"2.0.0"}', 'en.json': '{"export":"Export as PDF"}' };
  const [manifest, words] = Object.values(inner);
  // Offsets in the index are texts and count from the end of the index. The words follow the
  // manifest directly, so they start at its length.
  const index = JSON.stringify({
    files: {
      'package.json': { size: manifest.length, offset: '0' },
      locales: { files: { 'en.json': { size: words.length, offset: String(manifest.length) } } },
    },
  });
  const head = Buffer.alloc(16);
  // The archive begins with four little-endian numbers that nest sizes: for an index of n bytes
  // they are 4, n + 8, n + 4 and n. The contents then start at byte 16 + n.
  [4, index.length + 8, index.length + 4, index.length].forEach((value, at) => void head.writeUInt32LE(value, at * 4));
  const { run } = project({
    'resources/app.asar': Buffer.concat([head, Buffer.from(index + manifest + words)]),
    // Damaged files keep nothing else from being told.
    'old/app.asar': 'xx',
    'old/package.json': '{',
    'share/main.ui': '<property name="label" translatable="yes">_Print Preview</property><property name="id">row_1</property>',
  });
  const text = run('reverse-engineer/scripts/app-facts.mjs', '.');
  for (const fact of ['Electron', 'Noter 2.0.0', 'Export as PDF', 'Print Preview']) expect(text).toContain(fact);
  // The id isn't marked as translatable, so it is no word that a user sees on the screen.
  expect(text).not.toContain('row_1');
});
