import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import JSZip from 'jszip';
import { PNG } from 'pngjs';
import { afterAll, beforeAll, beforeEach, describe, expect, test } from 'vitest';
import { contentLines, openPptx, slideText } from '../office/presentation';
import { parseXml } from '../office/xml';
import { pictureOf, searchPhoto } from './pictures';
import { deckTools } from './tools';

const SHOP = Buffer.from('iVBORw0KGgoAAAANSUhEUgAAAAgAAAAECAIAAAA8r+mnAAAAEUlEQVQI12P8z4AdMDFQTQIAZJEBB3IAL7EAAAAASUVORK5CYII=', 'base64');
const JPEG = Buffer.from(
  '/9j/4AAQSkZJRgABAQAAAQABAAD/2wBDABsSFBcUERsXFhceHBsgKEIrKCUlKFE6PTBCYFVlZF9VXVtqeJmBanGQc1tdhbWGkJ6jq62rZ4C8ybqmx5moq6T/2wBDARweHigjKE4rK06kbl1upKSkpKSkpKSkpKSkpKSkpKSkpKSkpKSkpKSkpKSkpKSkpKSkpKSkpKSkpKSkpKSkpKT/wAARCAAEAAgDASIAAhEBAxEB/8QAFQABAQAAAAAAAAAAAAAAAAAAAAT/xAAUEAEAAAAAAAAAAAAAAAAAAAAA/8QAFQEBAQAAAAAAAAAAAAAAAAAABAb/xAAUEQEAAAAAAAAAAAAAAAAAAAAA/9oADAMBAAIRAxEAPwCAANSP/9k=',
  'base64',
);
/** What a phone writes that was held upright: turn by a quarter to see it. */
const TURN = Buffer.from('ffe100224578696600004d4d002a000000080001011200030000000100060000000000000000', 'hex').subarray(0, 36);
const PHOTO = Buffer.concat([JPEG.subarray(0, 2), TURN, JPEG.subarray(2)]);

let folder: string;
const before = process.env.AV_DOC_PROJECT;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'av-deck-'));
  process.env.AV_DOC_PROJECT = folder;
  writeFileSync(join(folder, 'shop.png'), SHOP);
  writeFileSync(join(folder, 'phone.jpg'), PHOTO);
});
afterAll(() => {
  if (before === undefined) delete process.env.AV_DOC_PROJECT;
  else process.env.AV_DOC_PROJECT = before;
});

const file = (name: string) => join(folder, name);
const slidesOf = async (name: string) => {
  const deck = await openPptx(readFileSync(file(name)));
  return Promise.all(deck.slides().map((slide) => slideText(deck, slide)));
};

const OUTLINE = {
  path: 'pitch.pptx',
  title: 'Bakery & co <2026>',
  slides: [
    { title: 'We grow' },
    { title: 'Three reasons', points: ['Retail: two shops', 'Online: orders doubled', 'Prices: all accepted'], notes: 'Say hello' },
    {
      title: 'Numbers',
      table: [
        ['Product', 'Sold'],
        ['Bread', '1,200'],
        ['Cake', ''],
      ],
    },
    { title: 'Every month', chart: { labels: ['Jul', 'Aug'], series: [{ name: '2026', values: [3, 4] }] }, points: ['Up'] },
    { title: 'The shop', points: ['Warm', 'Bright'], image: 'shop.png' },
    { title: 'By phone', points: ['Warm', 'Bright'], image: { url: 'phone.jpg', credit: 'By Ana' } },
    { title: 'Shares', chart: { type: 'pie', labels: ['a', 'b'], series: [{ values: [1, 2] }] } },
    { intent: 'closing', title: 'Thanks', points: ['a@b.example'] },
  ],
};

/** Changes the texts of a deck's parts as an office program would. */
async function rewrite(name: string, changes: [part: string, from: string, to: string][]): Promise<void> {
  const zip = await JSZip.loadAsync(readFileSync(file(name)));
  for (const [part, from, to] of changes) {
    const xml = await zip.file(part)!.async('string');
    expect(xml).toContain(from);
    zip.file(part, xml.replace(from, to));
  }
  writeFileSync(file(name), await zip.generateAsync({ type: 'nodebuffer' }));
}

test('a deck comes as a presentation and a PDF, with a report for the agent', async () => {
  const report = await deckTools.create(OUTLINE);
  expect(report.split('\n').slice(0, 3)).toEqual([
    `Saved: ${file('pitch.pptx')}`,
    `Saved: ${file('pitch.pdf')}`,
    expect.stringMatching(/^Created a 8-slide deck, theme ink\. The app shows it/),
  ]);
  expect(report).toContain('2. cards: Three reasons (outline slide 2)');
  expect(report).toContain('Layout check: no overflow');
  const pdf = readFileSync(file('pitch.pdf'));
  expect(pdf.includes('agentvantle-deck')).toBe(true);
  expect(pdf.toString('latin1').match(/\/Type \/Page\b/g)).toHaveLength(8);
  const slides = await slidesOf('pitch.pptx');
  expect(slides.map(({ title }) => title)).toEqual(OUTLINE.slides.map(({ title }) => title));
  expect(slides[1].notes).toBe('Say hello');
  expect(slides[5].notes).toBe('Image: By Ana');

  const zip = await JSZip.loadAsync(readFileSync(file('pitch.pptx')));
  const parts = Object.keys(zip.files).filter((name) => /\.(xml|rels)$/.test(name));
  for (const name of parts) parseXml(await zip.file(name)!.async('string'));
  const types = await zip.file('[Content_Types].xml')!.async('string');
  for (const [, listed] of types.matchAll(/PartName="\/([^"]+)"/g)) expect(zip.file(listed), listed).not.toBeNull();
});

test("another's PDF is left alone, the deck's own is replaced", async () => {
  writeFileSync(file('pitch.pdf'), '%PDF-1.4 mine');
  for (const time of [1, 2]) expect(await deckTools.create({ ...OUTLINE, time })).toContain(`Saved: ${file('pitch-slides.pdf')}`);
  expect(readFileSync(file('pitch.pdf'), 'utf8')).toBe('%PDF-1.4 mine');
  writeFileSync(file('pitch-slides.pdf'), '%PDF-1.4 also mine');
  expect(await deckTools.create(OUTLINE)).toContain(`Saved: ${file('pitch-slides-2.pdf')}`);
});

describe('another design', () => {
  beforeEach(() => deckTools.create(OUTLINE));

  test('keeps every word and picture of an untouched deck, also when the picture is gone', async () => {
    const words = await slidesOf('pitch.pptx');
    writeFileSync(file('shop.png'), 'no picture any more');
    const report = await deckTools.update({ path: 'pitch.pptx', theme: 'Dark', output: 'dark.pptx' });
    expect(report).toContain('Updated a 8-slide deck, theme midnight');
    expect(report).not.toMatch(/changed since|could not be found/);
    expect(await slidesOf('dark.pptx')).toEqual(words);
  });

  test('keeps what the person changed in the file, and applies the edits to that', async () => {
    await rewrite('pitch.pptx', [
      ['ppt/slides/slide1.xml', 'We grow', 'We grow fast'],
      ['ppt/slides/slide2.xml', 'Orders doubled', 'Orders tripled'],
      ['ppt/slides/slide3.xml', '1,200', '1,300'],
      ['ppt/charts/chart1.xml', '<c:v>4</c:v>', '<c:v>9</c:v>'],
      ['ppt/notesSlides/notesSlide2.xml', 'Say hello', 'Say goodbye'],
      ['ppt/presentation.xml', '<p:sldId id="262" r:id="rId13"/>', ''],
      [
        'ppt/presentation.xml',
        '<p:sldId id="257" r:id="rId8"/><p:sldId id="258" r:id="rId9"/>',
        '<p:sldId id="258" r:id="rId9"/><p:sldId id="257" r:id="rId8"/>',
      ],
    ]);
    const report = await deckTools.update({ path: 'pitch.pptx', edits: [{ slide: 7, content: { title: 'Thank you, investors' } }] });
    expect(report).toContain('The file had been changed since it was designed');
    expect(report).toContain('Updated a 7-slide deck, theme ink');
    const slides = await slidesOf('pitch.pptx');
    expect(slides.map(({ title }) => title)).toEqual([
      'We grow fast',
      'Numbers',
      'Three reasons',
      'Every month',
      'The shop',
      'By phone',
      'Thank you, investors',
    ]);
    const lines = slides.map(({ contents }) => contentLines(contents));
    expect(lines[1]).toContain('| Bread | 1,300 |');
    expect(lines[2]).toContain('Orders tripled');
    expect(slides[2].notes).toBe('Say goodbye');
    const zip = await JSZip.loadAsync(readFileSync(file('pitch.pptx')));
    expect(await zip.file('ppt/charts/chart1.xml')!.async('string')).toContain('<c:v>9</c:v>');
  });

  test('refuses what it cannot do in plain words', async () => {
    await expect(deckTools.update({ path: 'pitch.pptx', theme: 'neon' })).rejects.toThrow(
      'Choose a theme: ink, midnight, ivory, forest, ocean, charcoal, coral, royal, dark or light.',
    );
    const zip = await JSZip.loadAsync(readFileSync(file('pitch.pptx')));
    zip.remove('customXml/item1.xml');
    writeFileSync(file('other.pptx'), await zip.generateAsync({ type: 'nodebuffer' }));
    writeFileSync(file('broken.pptx'), 'PK nothing');
    for (const path of ['other.pptx', 'broken.pptx'])
      await expect(deckTools.update({ path })).rejects.toThrow('This deck was not made with presentation_create');
    await expect(deckTools.create({ ...OUTLINE, path: 'pitch' })).rejects.toThrow('A presentation must end in .pptx.');
  });
});

test('a photo that was taken upright is shown upright', () => {
  expect(pictureOf(PHOTO, undefined)).toMatchObject({ turn: 90, width: 4, height: 8 });
  expect(pictureOf(JPEG, undefined)).toMatchObject({ turn: 0, width: 8, height: 4 });
  expect(pictureOf(Buffer.from('GIF89a........'), undefined)).toBeUndefined();
});

test('a heavy photo is made lighter, whatever it was saved as', () => {
  const photo = new PNG({ width: 3000, height: 900 });
  for (let at = 0; at < photo.data.length; at++) photo.data[at] = at % 4 === 3 ? 255 : Math.imul(at ^ (at >>> 9), 2654435761) >>> 24;
  const bytes = PNG.sync.write(photo);
  const picture = pictureOf(bytes, undefined)!;
  expect(picture).toMatchObject({ mime: 'image/jpeg', width: 2560, height: 768 });
  expect(picture.data.length).toBeLessThan(bytes.length / 2);
  photo.data[3] = 0;
  expect(pictureOf(PNG.sync.write(photo), undefined)).toMatchObject({ mime: 'image/png', width: 3000 });
});

describe('the photo search', () => {
  const asked: string[] = [];
  let relay: Server;
  beforeAll(async () => {
    const photo = (id: string, width: number, height: number) => ({
      id,
      width,
      height,
      provider: 'p',
      imageUrl: `https://photos.example/${id}`,
      title: 'Dunes',
      creator: 'Ana',
      license: 'CC BY',
      requiresAttribution: true,
    });
    relay = createServer((request, response) => {
      asked.push(`${request.method} ${request.url}`);
      response.end(JSON.stringify({ items: [photo('small', 1300, 900), photo('tall', 900, 4000), photo('wide', 3000, 1500)] }));
    });
    await new Promise<void>((resolve) => relay.listen(0, '127.0.0.1', resolve));
    const state = join(mkdtempSync(join(tmpdir(), 'av-relay-')), 'state.json');
    writeFileSync(state, JSON.stringify({ proxy: `http://127.0.0.1:${(relay.address() as AddressInfo).port}` }));
    process.env.AV_MEDIA_STATE = state;
  });
  afterAll(() => {
    delete process.env.AV_MEDIA_STATE;
    relay.close();
  });

  test('takes the widest that can be had, names its maker, and tells the service', async () => {
    const tried: string[] = [];
    const picture = await searchPhoto('dunes at dusk', 4, async (address) => {
      tried.push(address.slice(-5));
      if (address.endsWith('wide')) throw new Error('gone');
      return SHOP;
    });
    expect(tried).toEqual(['/wide', 'small']);
    expect(picture).toMatchObject({ credit: 'Dunes by Ana CC BY', ref: { url: 'https://photos.example/small' } });
    await expect
      .poll(() => asked)
      .toEqual(['GET /av/media/search?q=dunes+at+dusk&size=8&aspect=landscape&min_width=1200&license=commercial', 'POST /av/media/select']);
  });
});
