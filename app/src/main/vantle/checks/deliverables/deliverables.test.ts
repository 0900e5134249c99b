import { mkdirSync, mkdtempSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import JSZip from 'jszip';
import { afterAll, describe, expect, it } from 'vitest';
import { changedFiles } from './changed-files';
import { filesClaimed } from './claims';
import { manifestNote, missingDeliverables, replyContradictions } from './findings';
import { imageSizeOf } from './image-size';
import { describeFile, type ManifestEntry } from './manifest';
import { parseDeliverables } from './request';
import { turnCheck } from './turn-check';
import { wanted } from './wanted';

const root = mkdtempSync(join(tmpdir(), 'deliverables-'));
afterAll(() => rmSync(root, { recursive: true, force: true }));

const png = (width: number, height: number) => {
  const bytes = Buffer.alloc(40);
  bytes.set([137, 80, 78, 71]);
  bytes.writeUInt32BE(width, 16);
  bytes.writeUInt32BE(height, 20);
  return bytes;
};

async function zip(files: Record<string, string | Buffer>): Promise<Buffer> {
  const archive = new JSZip();
  for (const [name, content] of Object.entries(files)) archive.file(name, content);
  return archive.generateAsync({ type: 'nodebuffer', compression: 'DEFLATE' });
}

describe('a request', () => {
  it('is read for images, sizes and lengths', () => {
    expect(parseDeliverables('3 Instagram posts at 1080 × 1350 and a ZIP, with an Arabic version of the poster')).toMatchObject({
      images: 4,
      sizes: ['1080x1350'],
      zip: true,
    });
    expect(parseDeliverables('Make 3 Instagram posts and 10 slides').images).toBe(0);
    expect(parseDeliverables('A post at 1080x1350px or 1080X1080').sizes).toEqual([]);
    expect(parseDeliverables('A blog article (800-1000 words), then 20 to 5 words of summary').wordRanges).toEqual([{ label: 'blog', min: 800, max: 1000 }]);
  });

  it.each([
    ['Save a summary as report.pdf', 'document'],
    ['Make me a PDF from this Excel', 'document'],
    ['3 Instagram posts at 1080x1350 and a ZIP', 'zip images'],
    ['Create the Excel file with the budget', 'spreadsheet'],
    ['Can you create a spreadsheet for my expenses?', 'spreadsheet'],
    ['PDF report on our sales, please', 'document'],
    ['Fais-moi un PDF avec le menu', 'document'],
    ['PDFを作成してください', 'document'],
    ['Summarise this PDF', ''],
    ['What does the report say about costs?', ''],
    ['Unpack the zip and list the files', ''],
    ['I have a PDF with 3 tables. Which is the largest?', ''],
    ['Résume ce PDF', ''],
    ['Mach mir eine Zusammenfassung dieser PDF', ''],
    ['Update the prices in index.html from the excel sheet', ''],
    ['Is 1080x1350 better for one post?', ''],
    ['Write a script that converts docx to pdf', ''],
    ['Add PDF export to the app', ''],
    ['Add a zip code field to the form', ''],
    ['Make a landing page for my bakery', 'website'],
    ['Make the header of my website blue', ''],
    ['Make the website faster', ''],
    ['Can you make the report shorter?', ''],
    ['Make the report for the board', 'document'],
  ])('%j wants %j to be made', (text, kinds) => {
    const checklist = wanted(text, parseDeliverables(text));
    expect((['document', 'spreadsheet', 'zip', 'website', 'images'] as const).filter((kind) => checklist[kind]).join(' ')).toBe(kinds);
  });
});

describe('a reply', () => {
  it.each([
    ['I saved report.pdf.', ['report.pdf']],
    ['Done: I saved the summary as `deliveries/report.pdf`.', ['report.pdf']],
    ['Ich habe bericht.pdf gespeichert.', ['bericht.pdf']],
    ['report.pdfを保存しました。', ['report.pdf']],
    ["I couldn't save report.pdf.", []],
    ['You can find it in report.pdf if I saved it.', []],
    ['I saved it, see https://a.example/report.pdf', []],
    ['Open report.pdf to read more.', []],
  ])('%j claims %j', (text, files) => expect(filesClaimed(text)).toEqual(files));

  it('is held against what was measured', () => {
    const entry = (more: Partial<ManifestEntry>): ManifestEntry => ({ id: 'a', name: 'a', bytes: 1, kind: 'other', ...more });
    const manifest = [entry({ size: '1080x1350' }), entry({ sections: [{ heading: 'Blog', words: 1180 }] }), entry({ missingLocal: ['style.css'] })];
    expect(replyContradictions('1080x1350, about 1200 words, 800 to 900 words', manifest)).toEqual([]);
    expect(replyContradictions('A 1080x1080 post, a 900-word blog, works offline', manifest)).toEqual([
      'the reply says 1080x1080 but no file has that size',
      'the reply says the site works offline but the package still points to files outside it',
      'the reply says 900 words but the measured sections are 1180',
    ]);
  });
});

describe('a file', () => {
  it('has its pixel size read in every format', () => {
    const webp = (tag: string, ...values: [value: number, offset: number, length: number][]) => {
      const bytes = Buffer.alloc(40);
      bytes.write(`RIFF0000WEBP${tag}`, 'latin1');
      for (const [value, offset, length] of values) bytes.writeUIntLE(value, offset, length);
      return bytes;
    };
    const jpeg = Buffer.from([255, 216, 255, 224, 0, 4, 0, 0, 255, 192, 0, 17, 8, 5, 70, 4, 56, 0, 0, 0]);
    const gif = Buffer.from('GIF89a\x38\x04\x46\x05\0\0', 'latin1');
    const packed = (1080 - 1) | ((1350 - 1) << 14);
    const images = [
      png(1080, 1350),
      gif,
      jpeg,
      webp('VP8X', [1079, 24, 3], [1349, 27, 3]),
      webp('VP8 ', [1080, 26, 2], [1350 | 0xc000, 28, 2]),
      webp('VP8L', [packed, 21, 4]),
    ];
    expect(images.map(imageSizeOf)).toEqual(Array(6).fill('1080x1350'));
    expect(imageSizeOf(png(1, 1).subarray(0, 20))).toBeNull();
  });

  it('is measured by its sections, sheets and weekdays', async () => {
    const paragraph = (text: string, style = '') => `<w:p w:x="1"><w:pPr><w:pStyle w:val="${style}"/></w:pPr><w:r><w:t>${text}</w:t></w:r></w:p>`;
    const body = [paragraph('Blog &amp; more', 'Heading1'), '<w:p/>', paragraph('Five words are in here')].join('');
    expect(await describeFile('a', 'a.docx', await zip({ 'word/document.xml': body }))).toMatchObject({
      sections: [{ heading: 'Blog & more', words: 5 }],
      text: 'Blog & more\nFive words are in here',
    });

    const cell = (text: string) => `<c t="inlineStr"><is><t>${text}</t></is></c>`;
    const row = (...cells: string[]) => `<row r="1">${cells.map(cell).join('')}</row>`;
    const sheet = [row('2025-03-03', 'Tuesday'), row('Mon', '2025-03-04'), row('2025-03-04', 'mon rendez-vous'), row('2025-03-03', 'Monday')].join('');
    const book = await zip({ 'xl/workbook.xml': '<sheet name="Plan"/>', 'xl/worksheets/sheet1.xml': sheet });
    expect(await describeFile('a', 'a.xlsx', book)).toMatchObject({
      sheets: [{ name: 'Plan', rows: 4 }],
      weekdayErrors: ['2025-03-03 is a monday, not tuesday', '2025-03-04 is a tuesday, not monday'],
    });
  });

  it('is a page that works offline, or tells what it lacks', async () => {
    const page = '<link href="style.css"><a href="https://a.example/">x</a><script>hidden()</script><p>Fish &amp; chips</p>';
    expect(await describeFile('a', 'index.html', Buffer.from(page))).toMatchObject({ missingLocal: ['style.css'], external: [], text: ' x Fish & chips ' });
    const site = await zip({ 'site/index.html': page, 'site/style.css': '', 'site/a.png': png(8, 9) });
    const entry = await describeFile('a', 'site.zip', site);
    expect(entry).toMatchObject({ missingLocal: [], entries: expect.arrayContaining([{ path: 'site/a.png', bytes: 40, size: '8x9' }]) });
    expect(manifestNote(parseDeliverables('a zip'), [entry])).toContain('site/a.png (8x9); offline: yes\nAsked for: a ZIP.');
  });

  it('can be damaged, or a small archive that unpacks to more than the memory holds', async () => {
    expect(await describeFile('a', 'a.zip', Buffer.from('no archive'))).toEqual({ id: 'a', name: 'a.zip', bytes: 10, kind: 'zip', entries: [] });
    const bomb = await zip({ 'word/document.xml': Buffer.alloc(120 * 1024 * 1024, ' ') });
    expect(await describeFile('a', 'a.docx', bomb)).toEqual({ id: 'a', name: 'a.docx', bytes: bomb.length, kind: 'document' });
  });
});

it('what is missing is listed in the order in which to mend it, by the newest archive', async () => {
  const image = (name: string, size: string): ManifestEntry => ({ id: name, name, bytes: 1, kind: 'image', size });
  const archive = (...paths: string[]): ManifestEntry => ({
    id: 'z',
    name: 'z.zip',
    bytes: 1,
    kind: 'zip',
    entries: paths.map((path) => ({ path, bytes: 1 })),
  });
  const checklist = parseDeliverables('3 posts at 1080x1350 in a zip, with a pdf');
  const images = [image('a.png', '1080x1350'), image('b.png', '9x9')];
  expect(missingDeliverables(checklist, [archive('a.png'), archive('a.png', 'b.png'), ...images])).toEqual([
    'the document (DOCX or PDF) with every section asked for',
    '1 more of the 3 images',
    'b.png is 9x9: render again at exactly 1080x1350',
    'the ZIP does not contain every image: build it again with all of them',
  ]);
});

describe('the files of a job', () => {
  const since = Date.now();
  const file = (name: string, content: string | Buffer = 'x', at = since + 5000) => {
    const path = join(root, name);
    mkdirSync(dirname(path), { recursive: true });
    writeFileSync(path, content);
    utimesSync(path, at / 1000, at / 1000);
    return path;
  };

  it('are those changed since, also where only the steps name them', async () => {
    const outside = file('elsewhere/report.pdf');
    const [old, newest] = [file('project/old.pdf', 'x', since - 60_000), file('project/a/new.pdf', 'x', since + 9000)];
    const first = file('project/first.html');
    for (const name of ['notes.txt', '.hidden/a.pdf', 'node_modules/a.pdf', '1/2/3/4/5/6/deep.pdf']) file(`project/${name}`);
    expect(await changedFiles(join(root, 'project'), since, { named: [outside, old, 'no.pdf'] })).toEqual([newest, first, outside]);
  });

  it('must be there, and state nothing that nobody gave', async () => {
    const folder = join(root, 'site');
    const page = '<h1>Bakery</h1><p>Founded in 2012, call +974 4412 3456.</p>';
    const given = file('site/brief.pdf');
    const check = (known: string | null, request = 'Create a website for my bakery and a PDF of it') =>
      turnCheck({ request, reply: 'Done.', root: folder, since, given: [given], known });
    file('site/index.html', page);
    expect((await check(''))?.findings).toEqual([
      'the document (DOCX or PDF) with every section asked for',
      expect.stringMatching(/^index\.html: a founding year "Founded in 2012"; a phone number "\+974 4412 3456"\. Nobody gave you these/),
    ]);
    expect((await check('since 2012, 0097444123456'))?.findings).toHaveLength(1);
    // What the agent saw can't be read here.
    expect((await check(null))?.findings).toHaveLength(1);
    expect(await check('', 'How do I make bread?')).toBeNull();
  });
});
