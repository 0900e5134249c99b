/*
 * Builds small files in memory or in a temporary folder and checks what the measuring, the
 * findings and the search for changed files make of them. Images, Word documents, workbooks and
 * archives are made byte by byte or packed on the spot, so the numbers expected can be worked out
 * from the test itself. The first groups hand their input straight to the functions; the last
 * writes real files with set modification times, because there the time and the place on the disk
 * decide. That folder is shared by its tests and removed when all have run.
 */
import { mkdirSync, mkdtempSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import JSZip from 'jszip';
import { afterAll, describe, expect, it } from 'vitest';
import { changesSince } from './changed-files';
import { contradictions, manifestNote } from './findings';
import { imageSizeOf } from './image-size';
import { describeFile, type ManifestEntry } from './manifest';
import { turnCheck } from './turn-check';

const root = mkdtempSync(join(tmpdir(), 'deliverables-'));
afterAll(() => rmSync(root, { recursive: true, force: true }));

/**
 * Only the fields that are read get filled: the start of the signature, the width at byte 16 and
 * the height at byte 20, both big-endian. The other bytes stay zero, so this is no picture that
 * could be shown. Its 40 bytes also serve as the entry size expected further down.
 */
const png = (width: number, height: number) => {
  const bytes = Buffer.alloc(40);
  bytes.set([137, 80, 78, 71]);
  bytes.writeUInt32BE(width, 16);
  bytes.writeUInt32BE(height, 20);
  return bytes;
};

/**
 * Compression matters here: without it, the test with 120 MB of blanks would have to hold an
 * archive just as large.
 */
async function zip(files: Record<string, string | Buffer>): Promise<Buffer> {
  const archive = new JSZip();
  for (const [name, content] of Object.entries(files)) archive.file(name, content);
  return archive.generateAsync({ type: 'nodebuffer', compression: 'DEFLATE' });
}

describe('an answer', () => {
  it('is held against what was measured', () => {
    // Fills in the required fields, so that each case states only what it is about.
    const entry = (more: Partial<ManifestEntry>): ManifestEntry => ({ id: 'a', name: 'a', bytes: 1, kind: 'other', ...more });
    const manifest = [
      entry({ name: 'out/post.png', size: '1080x1350' }),
      entry({ name: 'blog.docx', words: 1180, sections: [{ heading: 'Blog', words: 1180 }] }),
      entry({ missingLocal: ['style.css'] }),
    ];
    // Nothing is wrong here. The true size in the first sentence excuses the 3000x2000 beside it,
    // 1200 words are within five percent of 1180, and the last sentence names no file.
    expect(contradictions('post.png is 1080x1350, cut from 3000x2000. blog.docx has about 1200 words. Your text had 900 words.', manifest)).toEqual([]);
    // A size without the name of a picture may be that of a window, so it is not compared.
    expect(contradictions('I checked the page at 1440x900.', manifest)).toEqual([]);
    // Now 900 is 280 away from 1180, where only 45 are allowed, and the missing stylesheet of the
    // third entry speaks against "offline". That finding comes last, after those of the sentences.
    expect(contradictions('post.png is 1080x1080. blog.docx has 900 words. The page works offline.', manifest)).toEqual([
      'the reply says 1080x1080 but out/post.png is 1080x1350',
      'the reply says 900 words but blog.docx has 1180',
      'the reply says that the page works offline, but it still loads files that are not there or on the web',
    ]);
  });
});

describe('a file', () => {
  it('has its pixel size read in every format', () => {
    // Each value is written little-endian at its offset with its length in bytes; the tag picks
    // one of the three layouts.
    const webp = (tag: string, ...values: [value: number, offset: number, length: number][]) => {
      const bytes = Buffer.alloc(40);
      bytes.write(`RIFF0000WEBP${tag}`, 'latin1');
      for (const [value, offset, length] of values) bytes.writeUIntLE(value, offset, length);
      return bytes;
    };
    // A segment of length 4 stands before the frame header, so the reader has to skip from byte 2
    // to byte 8. There the height comes first: 5 * 256 + 70 = 1350, then 4 * 256 + 56 = 1080.
    const jpeg = Buffer.from([255, 216, 255, 224, 0, 4, 0, 0, 255, 192, 0, 17, 8, 5, 70, 4, 56, 0, 0, 0]);
    // Little-endian: 0x0438 is 1080 and 0x0546 is 1350.
    const gif = Buffer.from('GIF89a\x38\x04\x46\x05\0\0', 'latin1');
    // Two fields of 14 bits, each holding its measure less one, with the width in the low bits.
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
    // Cut off after the width, the header must give null and not throw.
    expect(imageSizeOf(png(1, 1).subarray(0, 20))).toBeNull();
  });

  it('is measured by its sections, sheets and weekdays', async () => {
    const paragraph = (text: string, style = '') => `<w:p w:x="1"><w:pPr><w:pStyle w:val="${style}"/></w:pPr><w:r><w:t>${text}</w:t></w:r></w:p>`;
    // The paragraph written as a single tag must not swallow the one that follows it. The heading
    // is part of the text, but its words are not counted.
    const body = [paragraph('Blog &amp; more', 'Heading1'), '<w:p/>', paragraph('Five words are in here')].join('');
    expect(await describeFile('a', 'a.docx', await zip({ 'word/document.xml': body }))).toMatchObject({
      sections: [{ heading: 'Blog & more', words: 5 }],
      text: 'Blog & more\nFive words are in here',
    });

    const cell = (text: string) => `<c t="inlineStr"><is><t>${text}</t></is></c>`;
    const row = (...cells: string[]) => `<row r="1">${cells.map(cell).join('')}</row>`;
    // The first two rows are wrong, with the day after and before its date. The third has "mon" as
    // a French word in a longer cell, which must not pass for Monday, and the fourth is right.
    const sheet = [row('2025-03-03', 'Tuesday'), row('Mon', '2025-03-04'), row('2025-03-04', 'mon rendez-vous'), row('2025-03-03', 'Monday')].join('');
    const book = await zip({ 'xl/workbook.xml': '<sheet name="Plan"/>', 'xl/worksheets/sheet1.xml': sheet });
    expect(await describeFile('a', 'a.xlsx', book)).toMatchObject({
      sheets: [{ name: 'Plan', rows: 4 }],
      weekdayErrors: ['2025-03-03 is a monday, not tuesday', '2025-03-04 is a tuesday, not monday'],
    });
  });

  it('is a page that works offline, or tells what it lacks', async () => {
    // The stylesheet is something the page loads, the link to another site is not, and the
    // script's code is nothing that a reader sees.
    const page = '<link href="style.css"><a href="https://a.example/">x</a><script>hidden()</script><p>Fish &amp; chips</p>';
    expect(await describeFile('a', 'index.html', Buffer.from(page))).toMatchObject({ missingLocal: ['style.css'], external: [], text: ' x Fish & chips ' });
    // The empty stylesheet is enough, since only the paths in the archive are looked up.
    const site = await zip({ 'site/index.html': page, 'site/style.css': '', 'site/a.png': png(8, 9) });
    const entry = await describeFile('a', 'site.zip', site);
    expect(entry).toMatchObject({ missingLocal: [], entries: expect.arrayContaining([{ path: 'site/a.png', bytes: 40, size: '8x9' }]) });
    expect(manifestNote([entry])).toContain('site/a.png (8x9); offline: yes\n');
  });

  it('can be damaged, or a small archive that unpacks to more than the memory holds', async () => {
    // A failed unpacking still gives a zip its empty list of entries.
    expect(await describeFile('a', 'a.zip', Buffer.from('no archive'))).toEqual({ id: 'a', name: 'a.zip', bytes: 10, kind: 'zip', entries: [] });
    // The blanks shrink to a small archive. The document is expected without sections, words or
    // text, as for any content that can't be read.
    const bomb = await zip({ 'word/document.xml': Buffer.alloc(120 * 1024 * 1024, ' ') });
    expect(await describeFile('a', 'a.docx', bomb)).toEqual({ id: 'a', name: 'a.docx', bytes: bomb.length, kind: 'document' });
  });
});

describe('the files of a job', () => {
  const since = Date.now();
  // Files count as changed five seconds after the start unless told otherwise; `utimesSync` takes
  // seconds, hence the division.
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
    // None of these may turn up: an unknown ending, a hidden folder, installed packages, and a
    // file six folders down.
    for (const name of ['notes.xyz', '.hidden/a.pdf', 'node_modules/a.pdf', '1/2/3/4/5/6/deep.pdf']) file(`project/${name}`);
    // The newest comes first. A file outside the folder counts because a step names it, but being
    // named helps neither one that is too old nor one that doesn't exist.
    expect((await changesSince(join(root, 'project'), since, [outside, old, 'no.pdf'])).files).toEqual([newest, first, outside]);
  });

  it('state nothing about somebody that nobody gave', async () => {
    const folder = join(root, 'site');
    const page = '<h1>Bakery</h1><p>Founded in 2012, call +974 4412 3456.</p>';
    // `known` is what the person has given, and `content` what the agent's step wrote, which may
    // differ from what the file holds.
    const check = async (known: string, content = page) => {
      const steps = [{ kind: 'tool' as const, id: 'c', tool: 'write', status: 'completed' as const, input: { content } }];
      return (await turnCheck({ reply: 'Done.', root: folder, files: [join(folder, 'index.html')], known, steps })).findings;
    };
    file('site/index.html', page);
    expect(await check('')).toEqual([
      expect.stringMatching(/^index\.html: a founding year "Founded in 2012"; a phone number "\+974 4412 3456"\. Unless somebody gave you these/),
    ]);
    // The phone number is recognised although it has 00 for the plus sign and no spaces.
    expect(await check('since 2012, 0097444123456')).toEqual([]);
    // It stood there before.
    expect(await check('', 'color: blue')).toEqual([]);
    // Years and places are common knowledge where nobody is spoken for.
    const history = '<h1>The bicycle</h1><p>Since 1817 people ride it, first in Paris.</p>';
    file('site/index.html', history);
    expect(await check('', history)).toEqual([]);
  });
});
