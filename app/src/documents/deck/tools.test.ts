/*
 * Runs the deck tools from end to end: decks are created and updated in a temporary project
 * folder, and the files that come out are opened again to compare words, notes, parts and
 * pictures. Most tests start from the same outline, whose slide positions they rely on, and some
 * then change the file as a person with an office program would, to see what an update keeps,
 * redraws or refuses. A new folder for each test keeps them apart, while settings in the
 * environment are shared and put back at the end. The last tests deal with pictures alone: their
 * turning, their shrinking and the search for photos, which talks to a small local server.
 */
import { appendFileSync, copyFileSync, existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { contrast } from '@agent-vantle/contract/contrast';
import JSZip from 'jszip';
import { PNG } from 'pngjs';
import { afterAll, beforeAll, beforeEach, describe, expect, test } from 'vitest';
import { buildBrandFonts } from '../../base/brand/build-fonts.mjs';
import { editPptx } from '../edit/slides';
import { fontPath } from '../fonts';
import { contentLines, openPptx, slideText } from '../office/presentation';
import { els, parseXml } from '../office/xml';
import { soundLook } from './look';
import { groundFor, loadImage, pictureOf, searchPhoto } from './pictures';
import { deckTools } from './tools';

/**
 * Serves as shop.png in the project and as what a download brings in the photo search.
 */
const SHOP = Buffer.from('iVBORw0KGgoAAAANSUhEUgAAAAgAAAAECAIAAAA8r+mnAAAAEUlEQVQI12P8z4AdMDFQTQIAZJEBB3IAL7EAAAAASUVORK5CYII=', 'base64');
const JPEG = Buffer.from(
  '/9j/4AAQSkZJRgABAQAAAQABAAD/2wBDABsSFBcUERsXFhceHBsgKEIrKCUlKFE6PTBCYFVlZF9VXVtqeJmBanGQc1tdhbWGkJ6jq62rZ4C8ybqmx5moq6T/2wBDARweHigjKE4rK06kbl1upKSkpKSkpKSkpKSkpKSkpKSkpKSkpKSkpKSkpKSkpKSkpKSkpKSkpKSkpKSkpKSkpKT/wAARCAAEAAgDASIAAhEBAxEB/8QAFQABAQAAAAAAAAAAAAAAAAAAAAT/xAAUEAEAAAAAAAAAAAAAAAAAAAAA/8QAFQEBAQAAAAAAAAAAAAAAAAAABAb/xAAUEQEAAAAAAAAAAAAAAAAAAAAA/9oADAMBAAIRAxEAPwCAANSP/9k=',
  'base64',
);
/** What a phone writes that was held upright: turn by a quarter to see it. */
const TURN = Buffer.from('ffe100224578696600004d4d002a000000080001011200030000000100060000000000000000', 'hex').subarray(0, 36);
/**
 * The turning note goes right behind the two bytes that open a JPEG, ahead of the other segments,
 * where readers look for it.
 */
const PHOTO = Buffer.concat([JPEG.subarray(0, 2), TURN, JPEG.subarray(2)]);

let folder: string;
/**
 * Read while the module loads, before the first beforeEach overwrites it.
 */
const before = process.env.AV_DOC_PROJECT;
// Hooks of the whole file run before those inside a describe, so the nested ones can already
// create decks in this folder.
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'av-deck-'));
  process.env.AV_DOC_PROJECT = folder;
  writeFileSync(join(folder, 'shop.png'), SHOP);
  writeFileSync(join(folder, 'phone.jpg'), PHOTO);
});
// Deleted rather than set back to undefined, because process.env turns values into text and would
// hold the word "undefined".
afterAll(() => {
  if (before === undefined) delete process.env.AV_DOC_PROJECT;
  else process.env.AV_DOC_PROJECT = before;
  // Set by the typeface test alone; it stays set for the tests that follow that one.
  delete process.env.AV_DOC_TYPEFACES;
});

/**
 * Reads folder when called, so it has to be used inside a test or hook: while a describe is being
 * collected, there is no folder yet.
 */
const file = (name: string) => join(folder, name);
const slidesOf = async (name: string) => {
  const deck = await openPptx(readFileSync(file(name)));
  return Promise.all(deck.slides().map((slide) => slideText(deck, slide)));
};

/**
 * Edits name these slides by number: 2 has the notes, 3 the table, 4 the chart, 5 and 6 the
 * pictures, 8 the closing. Moving one breaks many tests. The title's "&", "<" and ">" have to
 * survive being written as XML, and only the closing names its layout.
 */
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
  // One after the other, since several changes may touch the same part and each has to find the
  // result of the one before.
  for (const [part, from, to] of changes) {
    const xml = await zip.file(part)!.async('string');
    // Without this check, a text that no longer occurs would leave the deck untouched, and the
    // test would go on with a file nobody had worked on.
    expect(xml).toContain(from);
    // Given a string, replace changes the first occurrence only.
    zip.file(part, xml.replace(from, to));
  }
  writeFileSync(file(name), await zip.generateAsync({ type: 'nodebuffer' }));
}

test('a deck comes as a presentation and a PDF, with a report for the agent', async () => {
  const { text: report, pictures } = await deckTools.create(OUTLINE);
  // One picture stands for all eight slides, not one for each.
  expect(pictures).toHaveLength(1);
  // The theme is ink because no topic word occurs in the titles. "Retail" in a point would mean
  // coral, but points don't count for the choice.
  expect(report.split('\n').slice(0, 3)).toEqual([
    `Saved: ${file('pitch.pptx')}`,
    `Saved: ${file('pitch.pdf')}`,
    expect.stringMatching(/^Created a 8-slide deck, theme ink\. The app shows it/),
  ]);
  // No layout was asked for; three points of the form "name: text" become cards.
  expect(report).toContain('2. cards: Three reasons');
  expect(report).toContain('Layout check: no overflow');
  const pdf = readFileSync(file('pitch.pdf'));
  expect(pdf.includes('agentvantle-deck')).toBe(true);
  // Read as latin1, each byte is one character. The \b keeps the "/Type /Pages" nodes of the page
  // tree from being counted as pages.
  expect(pdf.toString('latin1').match(/\/Type \/Page\b/g)).toHaveLength(8);
  const slides = await slidesOf('pitch.pptx');
  expect(slides.map(({ title }) => title)).toEqual(OUTLINE.slides.map(({ title }) => title));
  expect(slides[1].notes).toBe('Say hello');
  expect(slides[5].notes).toBe('Image: By Ana');

  const zip = await JSZip.loadAsync(readFileSync(file('pitch.pptx')));
  const parts = Object.keys(zip.files).filter((name) => /\.(xml|rels)$/.test(name));
  for (const name of parts) parseXml(await zip.file(name)!.async('string'));
  const types = await zip.file('[Content_Types].xml')!.async('string');
  // Each part that the list of content types names has to be in the file. The names begin with a
  // slash there but not in the zip, so it is left out of the match. The second argument of expect
  // names the part when it fails.
  for (const [, listed] of types.matchAll(/PartName="\/([^"]+)"/g)) expect(zip.file(listed), listed).not.toBeNull();
});

test("another's PDF is left alone, the deck's own is replaced", async () => {
  // Stands for a PDF that a person put there under the very name the deck would take.
  writeFileSync(file('pitch.pdf'), '%PDF-1.4 mine');
  // The first round has to step aside to another name; the second has to find its own PDF there
  // and replace it instead of taking a third name.
  for (const time of [1, 2]) expect((await deckTools.create({ ...OUTLINE, time })).text).toContain(`Saved: ${file('pitch-slides.pdf')}`);
  expect(readFileSync(file('pitch.pdf'), 'utf8')).toBe('%PDF-1.4 mine');
  // Many programs add a reader's notes at the end.
  appendFileSync(file('pitch-slides.pdf'), 'notes in the margin');
  // With something added at its end, the PDF no longer counts as the deck's own to replace, so the
  // next free number is used.
  expect((await deckTools.create(OUTLINE)).text).toContain(`Saved: ${file('pitch-slides-2.pdf')}`);
});

describe('another design', () => {
  // The promise is returned, so each test waits until the deck is there.
  beforeEach(() => deckTools.create(OUTLINE));

  test('keeps every word and picture of an untouched deck, also when the picture is gone', async () => {
    const words = await slidesOf('pitch.pptx');
    // The source is spoilt, so the picture has to come out of the deck itself.
    writeFileSync(file('shop.png'), 'no picture any more');
    // The name is taken whatever its case. The deck is in ink, whose dark partner is midnight.
    const { text: report } = await deckTools.update({ path: 'pitch.pptx', theme: 'Dark', output: 'dark.pptx' });
    expect(report).toContain('Updated a 8-slide deck, theme midnight');
    expect(report).not.toMatch(/in place|could not be/);
    expect(await slidesOf('dark.pptx')).toEqual(words);
  });

  test("leaves the name of a picture's maker on the slides that had it", async () => {
    const image = { path: 'shop.png', alt: 'Shop' };
    // Both slides show the same file, and just one has a credit, so the credit must not spread by
    // way of the picture. Plain strings stand for slides with nothing but a title.
    const slides = ['Start', { title: 'A', points: ['x'], image }, { title: 'B', points: ['x'], image: { ...image, credit: 'By Ana' } }, 'End'];
    await deckTools.create({ path: 'two.pptx', title: 'Two', slides });
    await deckTools.update({ path: 'two.pptx', theme: 'dark' });
    expect((await slidesOf('two.pptx')).map(({ notes }) => notes)).toEqual(['', '', 'Image: By Ana', '']);
  });

  test('counts the slides as they are shown, also behind one that was split', async () => {
    // Too many rows for one slide, so the table goes on over two.
    const rows = Array.from({ length: 20 }, (_, index) => [`row ${index}`, '1']);
    await deckTools.update({ path: 'pitch.pptx', edits: [{ slide: 3, content: { table: { columns: ['a', 'b'], rows } } }] });
    const titles = async () => (await slidesOf('pitch.pptx')).map(({ title }) => title);
    expect((await titles()).slice(2, 5)).toEqual(['Numbers (1/2)', 'Numbers (2/2)', 'Every month']);
    // Slide 5 is what a reader counts, although it is the fourth entry of the outline, as the
    // table before it takes two slides.
    await deckTools.update({ path: 'pitch.pptx', edits: [{ slide: 5, content: { title: 'Each month' } }] });
    expect((await titles()).slice(2, 5)).toEqual(['Numbers (1/2)', 'Numbers (2/2)', 'Each month']);
    // A title of its own makes the second half a separate slide, so the first one loses its
    // "(1/2)".
    await deckTools.update({ path: 'pitch.pptx', edits: [{ slide: 4, content: { title: 'More' } }] });
    expect((await titles()).slice(2, 5)).toEqual(['Numbers', 'More', 'Each month']);
  });

  test('deletes the slide that is shown, also one of several that go on', async () => {
    // Nine points make two parts of nearly equal size, five and four.
    const points = Array.from({ length: 9 }, (_, index) => `Threat ${index + 1}`);
    await deckTools.update({ path: 'pitch.pptx', edits: [{ slide: 2, action: 'replace', content: { title: 'Threats', intent: 'bullets', points } }] });
    // Slide 3 is the second part, so the last four points go with it and the title of what is left
    // needs no number.
    await deckTools.update({ path: 'pitch.pptx', edits: [{ slide: 3, action: 'delete' }] });
    const [, threats, next] = await slidesOf('pitch.pptx');
    // Only the first five lines are compared, as contentLines may give more of the slide than its
    // points.
    expect([threats.title, contentLines(threats.contents).slice(0, 5), next.title]).toEqual(['Threats', points.slice(0, 5), 'Numbers']);
  });

  test('numbers the rest anew when one of several slides goes, also after someone has worked on them', async () => {
    const rows = Array.from({ length: 40 }, (_, index) => [`row ${index}`, '1']);
    // Looks at slides 2 to 5 only, so the fourth part of the table is out of view at first.
    const titles = async () => (await slidesOf('pitch.pptx')).slice(1, 5).map(({ title }) => title);
    const change = (...operations: object[]) => editPptx(file('pitch.pptx'), file('pitch.pptx'), operations);
    await deckTools.update({ path: 'pitch.pptx', edits: [{ slide: 3, content: { table: { columns: ['a', 'b'], rows } } }] });
    expect(await titles()).toEqual(['Three reasons', 'Numbers (1/4)', 'Numbers (2/4)', 'Numbers (3/4)']);
    // The cell on slide 4 is changed while that is part 2 of 4. After slide 3 is deleted, the same
    // slide is number 3 and part 1 of 3, which is why the update of slide 3 below is refused.
    const cell = { op: 'setCell', slide: 4, row: 2, column: 1, text: 'by hand' };
    expect(await change(cell, { op: 'deleteSlide', slide: 3 })).toContain('deleted slide 3 and numbered the rest of "Numbers" anew');
    expect(await titles()).toEqual(['Three reasons', 'Numbers (1/3)', 'Numbers (2/3)', 'Numbers (3/3)']);
    // What was done by hand is not drawn over, what is only numbered anew is still known.
    await expect(deckTools.update({ path: 'pitch.pptx', edits: [{ slide: 3, content: { subtitle: 'x' } }] })).rejects.toThrow('would lose something');
    // Slide 4 was only given a new number, so it may still be drawn anew. Deleting slide 5, the
    // last part, leaves two, and the slide worked on by hand is renumbered again without a redraw.
    await deckTools.update({
      path: 'pitch.pptx',
      edits: [
        { slide: 4, content: { subtitle: 'x' } },
        { slide: 5, action: 'delete' },
      ],
    });
    expect(await titles()).toEqual(['Three reasons', 'Numbers (1/2)', 'Numbers (2/2)', 'Every month']);
  });

  test('says "Updated" only when something has changed', async () => {
    const update = (given: object) => deckTools.update({ path: 'pitch.pptx', ...given });
    await expect(update({ edits: [{ slide: 2, action: 'remove' }] })).rejects.toThrow('There is no action "remove"');
    // An unknown field is not an error of its own, but when nothing else was given, the update has
    // nothing to do and must not claim success.
    await expect(update({ edits: [{ slide: 2, content: { colour: 'red' } }] })).rejects.toThrow('These edits change nothing');
    expect((await update({ theme: 'royal' })).text).toContain('theme royal');
    // "auto" chooses by the titles again instead of keeping royal.
    expect((await update({ theme: 'auto' })).text).toContain('theme ink');
    // The slide already has a chart, and one layout doesn't show both, so the table gets a slide
    // of its own and the two are numbered.
    const { text } = await update({
      edits: [
        {
          slide: 4,
          content: {
            table: [
              ['Month', 'Sold'],
              ['July', '31'],
            ],
          },
        },
      ],
    });
    expect(text).toContain('4. chart: Every month (1/2); 5. table: Every month (2/2)');
  });

  test('refuses what it cannot do in plain words', async () => {
    // The names come in the order in which THEMES lists them.
    await expect(deckTools.update({ path: 'pitch.pptx', theme: 'neon' })).rejects.toThrow(
      'Choose a theme: ink, midnight, ivory, forest, ocean, charcoal, coral, royal, dark or light; a brand file (.json)',
    );
    const zip = await JSZip.loadAsync(readFileSync(file('pitch.pptx')));
    // This part holds the deck's own description. Without it the file is still a presentation, but
    // not one that can be updated, and a file that is no zip at all gets the same answer.
    zip.remove('customXml/item1.xml');
    writeFileSync(file('other.pptx'), await zip.generateAsync({ type: 'nodebuffer' }));
    writeFileSync(file('broken.pptx'), 'PK nothing');
    for (const path of ['other.pptx', 'broken.pptx'])
      await expect(deckTools.update({ path })).rejects.toThrow('This deck was not made with presentation_create');
    await expect(deckTools.create({ ...OUTLINE, path: 'pitch' })).rejects.toThrow('A presentation must end in .pptx.');
  });
});

describe('a deck that a person has worked on', () => {
  // The id has to be the one in MINE's r:embed; together they tie the picture on the slide to its
  // file.
  const PHOTO_LINK = '<Relationship Id="rId90" Type="http://schemas.openxmlformats.org/officeDocument/2006/relationships/image" Target="../media/mine.png"/>';
  const MINE =
    '<p:pic><p:nvPicPr><p:cNvPr id="90" name="Mine"/><p:cNvPicPr/><p:nvPr/></p:nvPicPr><p:blipFill><a:blip r:embed="rId90"/></p:blipFill><p:spPr/></p:pic>';
  // Takes the place of a closing tag and therefore begins with it: in a slide's XML the transition
  // has to come right after clrMapOvr.
  const FADE = '</p:clrMapOvr><p:transition><p:fade/></p:transition>';

  /** The parts that an update changed, added and removed. */
  async function changedBy(given: object): Promise<{ text: string; parts: string[] }> {
    // Written to another file, so pitch.pptx stays as it was for the comparison and for a second
    // call in the same test.
    const { text } = await deckTools.update({ path: 'pitch.pptx', output: 'next.pptx', ...given });
    const [old, next] = await Promise.all(['pitch.pptx', 'next.pptx'].map((name) => JSZip.loadAsync(readFileSync(file(name)))));
    // The names of both files together, so that a part found in only one of them shows up as well.
    // Entries ending in a slash are folders.
    const names = [...new Set([...Object.keys(old.files), ...Object.keys(next.files)])].filter((name) => !name.endsWith('/'));
    // A part missing on one side gives undefined there, which never equals the content on the
    // other.
    const same = await Promise.all(names.map(async (name) => (await old.file(name)?.async('base64')) === (await next.file(name)?.async('base64'))));
    return { text, parts: names.filter((_, index) => !same[index]).sort() };
  }

  beforeEach(async () => {
    await deckTools.create(OUTLINE);
    // Slide 4 alone is touched: a picture with its link, a transition, and a shape that is moved
    // by putting a 1 before its x, so that 500 would become 1500.
    await rewrite('pitch.pptx', [
      ['ppt/slides/slide4.xml', '</p:spTree>', `${MINE}</p:spTree>`],
      ['ppt/slides/_rels/slide4.xml.rels', '</Relationships>', `${PHOTO_LINK}</Relationships>`],
      ['ppt/slides/slide4.xml', '</p:clrMapOvr>', FADE],
      ['ppt/slides/slide4.xml', '<a:off x="', '<a:off x="1'],
    ]);
    // A separate step, as rewrite changes texts and can't add a file.
    const zip = await JSZip.loadAsync(readFileSync(file('pitch.pptx')));
    writeFileSync(file('pitch.pptx'), await zip.file('ppt/media/mine.png', SHOP).generateAsync({ type: 'nodebuffer' }));
  });

  test('changes only on the slides that were named', async () => {
    const { text, parts } = await changedBy({ edits: [{ slide: 2, content: { points: ['Retail: three shops', 'Online: more'] } }] });
    // Slide 2 and the description, and nothing else: the chart, the other slides and the theme
    // have to be the same to the byte.
    expect(parts).toEqual(['customXml/item1.xml', 'ppt/slides/slide2.xml']);
    expect(text).toContain('Changed in place, as someone has worked on this deck since it was designed: drew slide 2 anew.');
    expect(text).toContain('No new PDF was made');
    expect(text).not.toContain('.pdf\n');
    // Read before the second update, so it shows the first one: its new point, and the notes that
    // the edit didn't mention.
    const [, second] = await slidesOf('next.pptx');
    // A slide that an update drew is still the deck's own and may be drawn once more.
    const again = { path: 'next.pptx', edits: [{ slide: 2, content: { points: ['Retail: all shops', 'Online: more'] } }] };
    expect((await deckTools.update(again)).text).toContain('drew slide 2 anew');
    expect([contentLines(second.contents).includes('three shops'), second.notes]).toEqual([true, 'Say hello']);
  });

  test('keeps what was done by hand on the very slide, unless it is to be made anew', async () => {
    // A title can be exchanged where it stands, so the moved shape and the added picture stay.
    // Other points would need the slide drawn anew, which is refused below.
    const { text, parts } = await changedBy({ edits: [{ slide: 4, content: { title: 'Each month' } }] });
    expect([text.includes('changed the title (its place and size stay) of slide 4'), parts]).toEqual([true, ['customXml/item1.xml', 'ppt/slides/slide4.xml']]);
    await expect(changedBy({ edits: [{ slide: 4, content: { points: ['Down'] } }] })).rejects.toThrow(
      'drawing it anew would lose something. Nothing was changed.',
    );

    // "replace" is the explicit wish for a new slide, so the picture and the chart go.
    await changedBy({ edits: [{ slide: 4, action: 'replace', content: { title: 'New', points: ['a: b', 'c: d'] } }] });
    const zip = await JSZip.loadAsync(readFileSync(file('next.pptx')));
    // The files behind them have to go too, not just the links on the slide. The transition,
    // checked next, is kept.
    expect(Object.keys(zip.files).filter((name) => /mine|chart1\./.test(name))).toEqual([]);
    expect(await zip.file('ppt/slides/slide4.xml')!.async('string')).toMatch(/New.*<p:transition/s);
  });

  test('takes another theme without a change on any slide', async () => {
    const { parts } = await changedBy({ theme: 'dark' });
    // Slides take their colours from the theme and the master, so these two and the description
    // are enough.
    expect(parts).toEqual(['customXml/item1.xml', 'ppt/slideMasters/slideMaster1.xml', 'ppt/theme/theme1.xml']);
  });

  test('keeps nothing of what was taken out of it, and no PDF that says something else', async () => {
    // All parts as text, each with the decoded content of its deck element, if any. Words left
    // behind in that description would otherwise be hidden by the Base64.
    const everything = async () => {
      const zip = await JSZip.loadAsync(readFileSync(file('pitch.pptx')));
      const texts = await Promise.all(Object.values(zip.files).map((entry) => entry.async('string')));
      return texts.map((text) => text + Buffer.from(/<deck [^>]*>([^<]*)</.exec(text)?.[1] ?? '', 'base64').toString()).join('\n');
    };
    // Shows that the search can find these words at all; without it, the checks that they are gone
    // would prove nothing.
    expect(await everything()).toMatch(/Say hello.*Retail/s);
    // No output is given, so the deck is changed in place and the PDF beside it becomes outdated.
    const { text } = await deckTools.update({ path: 'pitch.pptx', edits: [{ slide: 2, action: 'replace', content: { title: 'Why', points: ['x'] } }] });
    expect(text).toContain('pitch.pdf beside it showed the deck as it was before and was removed');
    expect(existsSync(file('pitch.pdf'))).toBe(false);
    expect(await everything()).not.toMatch(/Say hello|Retail/);
    const change = (operation: object) => editPptx(file('pitch.pptx'), file('pitch.pptx'), [operation]);
    // Deletes the closing slide through the general editor, not the deck tools; its text has to
    // leave the description too.
    await change({ op: 'deleteSlide', slide: 8 });
    // What is still there is still known.
    expect((await deckTools.update({ path: 'pitch.pptx', edits: [{ slide: 2, content: { points: ['y'] } }] })).text).toContain('drew slide 2 anew');
    await change({ op: 'replaceText', find: 'Bakery & co <2026>', replace: 'Mill' });
    expect(await everything()).not.toMatch(/a@b\.example|Bakery & co/);
    // Without a slide number the new one goes to the end. It carries "Mill", so the replaced title
    // has reached the description from which new slides are drawn.
    await deckTools.update({ path: 'pitch.pptx', edits: [{ action: 'add', content: { title: 'New', points: ['z'] } }] });
    expect(contentLines((await slidesOf('pitch.pptx')).at(-1)!.contents)).toContain('Mill');
  });

  test('turns texts of which a program did not write that they stand at the left', async () => {
    // The paragraph has no a:pPr, so there is no alignment to turn round; one has to be added.
    const text = '<p:sp><p:txBody><a:bodyPr/><a:p><a:r><a:t>Mine</a:t></a:r></a:p></p:txBody></p:sp>';
    await rewrite('pitch.pptx', [['ppt/slides/slide2.xml', '</p:spTree>', `${text}</p:spTree>`]]);
    await changedBy({ direction: 'rtl' });
    const zip = await JSZip.loadAsync(readFileSync(file('next.pptx')));
    expect(await zip.file('ppt/slides/slide2.xml')!.async('string')).toMatch(/<a:pPr algn="r" rtl="1"\/><a:r><a:t>Mine/);
  });

  test('takes another title and direction', async () => {
    const { text } = await changedBy({ title: 'Mill', direction: 'rtl' });
    // The number of slides is left open, as not every layout has to show the title at its foot.
    expect(text).toMatch(/changed the deck's title at the foot of \d slides; turned all slides to be read from right to left/);
    const xml = (await JSZip.loadAsync(readFileSync(file('next.pptx')))).file('ppt/slides/slide3.xml')!.async('string');
    // Read from right to left, the table has its columns in reverse order, so "Sold" is written
    // before "Product".
    expect(await xml).toMatch(/>Sold<.*>Product<.*>Mill</s);
    await deckTools.update({ path: 'next.pptx', direction: 'ltr' });
    // Turning twice has to give back the order of the start. Just the title differs, as the way
    // back names only the direction.
    const [before, after] = await Promise.all(['pitch.pptx', 'next.pptx'].map(async (name) => contentLines((await slidesOf(name))[2]!.contents)));
    expect(after).toEqual(before!.map((line) => (line === OUTLINE.title ? 'Mill' : line)));
  });

  test('gets, loses and moves slides', async () => {
    const rows = Array.from({ length: 20 }, (_, index) => [`row ${index}`, '1']);
    // Each edit counts the slides as the edits before it left them: eight and two make ten, the
    // deletion leaves nine, and slide 9 is then "Thanks". Counted in the first deck, there would
    // be no slide 9.
    const { text } = await changedBy({
      edits: [
        { slide: 1, action: 'insert_after', content: { title: 'Long', table: { columns: ['a', 'b'], rows } } },
        { slide: 1, action: 'delete' },
        { slide: 9, action: 'move', to: 1 },
      ],
    });
    expect(text).toContain('added slide 2, on 2 slides; deleted slide 1; moved slide 9 to 1.');
    const titles = (await slidesOf('next.pptx')).map(({ title }) => title);
    expect(titles).toEqual(['Thanks', 'Long (1/2)', 'Long (2/2)', 'Three reasons', 'Numbers', 'Every month', 'The shop', 'By phone', 'Shares']);
  });
});

describe("a brand's deck", () => {
  // Four times as wide as high, which the test of the logo's shape relies on.
  const LOGO = (color: string) => `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 40 10"><path d="M0 0h40v10z" fill="${color}"/></svg>`;
  // Writes the brand file and returns the outline that uses it. What is given in more comes last
  // and so can replace the palette as a whole.
  const brand = (more: object) => {
    writeFileSync(
      file('brand.json'),
      JSON.stringify({ name: 'Yolk & co', palette: { primary: [{ hex: '#FFE14D' }], neutrals: ['#2A1610', '#FBF4E8'] }, ...more }),
    );
    return { ...OUTLINE, theme: 'brand.json' };
  };
  const imagesOf = async (slide: number) => {
    const { parts } = await openPptx(readFileSync(file('pitch.pptx')));
    // The a:ext elements of an extension list share their name with the one that holds the size,
    // which comes later in a picture; hence the last.
    return els(parts.xml(`ppt/slides/slide${slide}.xml`), 'p', 'pic').map((pic) => ({
      ratio: Number(els(pic, 'a', 'ext').at(-1)!.getAttribute('cx')) / Number(els(pic, 'a', 'ext').at(-1)!.getAttribute('cy')),
      crop: ['l', 't'].map((side) => Number(els(pic, 'a', 'srcRect')[0]!.getAttribute(side))),
    }));
  };

  test('has its colours, typefaces and whole logo', async () => {
    writeFileSync(file('logo.svg'), LOGO('#B5431D'));
    const { text } = await deckTools.create(brand({ fonts: { display: { family: 'Fraunces' }, body: 'DM Sans' }, logo: { primary: 'logo.svg' } }));
    // The lighter neutral becomes the background and the darker one the text; the primary colour
    // is the accent.
    expect(text).toMatch(/theme Yolk & co\..*background #FBF4E8, text #2A1610, accent #FFE14D.*Fraunces and DM Sans/s);
    for (const slide of [1, 2]) {
      const [logo] = await imagesOf(slide);
      // Within 0.05 of the drawing's 40 by 10, and with nothing cropped at the left or the top:
      // the logo is neither stretched nor cut.
      expect(logo!.ratio).toBeCloseTo(4, 1);
      expect(logo!.crop).toEqual([0, 0]);
    }
    const { parts } = await openPptx(readFileSync(file('pitch.pptx')));
    expect(parts.text('ppt/theme/theme1.xml')).toMatch(
      /lt1><a:srgbClr val="FBF4E8".*accent1><a:srgbClr val="FFE14D".*typeface="Fraunces".*typeface="DM Sans"/s,
    );
    // The brand's dark form swaps its two neutrals and keeps the accent.
    expect((await deckTools.update({ path: 'pitch.pptx', theme: 'dark' })).text).toContain('background #2A1610, text #FBF4E8, accent #FFE14D');
  });

  test("that a person has worked on keeps its logo in sight and its pictures, also when the project's are gone", async () => {
    writeFileSync(file('logo.svg'), LOGO('#2A1610'));
    await deckTools.create(brand({ logo: 'logo.svg' }));
    // One moved shape is enough to make this a deck that is changed in place.
    await rewrite('pitch.pptx', [['ppt/slides/slide3.xml', '<a:off x="', '<a:off x="1']]);
    // From here on, the logo and the picture can come only from the deck.
    for (const name of ['logo.svg', 'shop.png']) rmSync(file(name));
    const change = async (given: object) => (await deckTools.update({ path: 'pitch.pptx', ...given })).text;
    const shapes = async (slide: number) => {
      const { parts } = await openPptx(readFileSync(file('pitch.pptx')));
      // Counts PNG files only: the logo and the shop picture, but not the phone's JPEG.
      const count = parts.names().filter((name) => /media.*png/.test(name)).length;
      return [parts.text(`ppt/slides/slide${slide}.xml`).match(/Logo background|Logo: Yolk|<p:pic>/g), count];
    };
    // The logo has the colour of the new background and would vanish on it, so it gets a ground of
    // its own, which has to stand before the picture in the XML to lie beneath it.
    expect(await change({ theme: 'dark' })).toContain('fitted the logo to the new background on 5 slides');
    expect(await shapes(2)).toEqual([['Logo background', '<p:pic>', 'Logo: Yolk'], 2]);
    expect(await change({ edits: [{ slide: 5, content: { title: 'Our shop' } }] })).toMatch(/: drew slide 5 anew(?!.*could not)/s);
    expect(await shapes(5)).toEqual([['<p:pic>'], 2]);
    // A built-in theme has no logo. Its shapes go, and so does its file, which leaves one PNG.
    expect(await change({ theme: 'ink' })).toContain('took the logo off 5 slides');
    expect(await shapes(2)).toEqual([null, 1]);
  });

  test('has its typefaces in the PDF, too, where they ship or lie in the project', async () => {
    process.env.AV_DOC_TYPEFACES = join(folder, 'typefaces');
    await buildBrandFonts(process.env.AV_DOC_TYPEFACES);
    copyFileSync(fontPath('serif-400'), file('own.ttf'));
    // Creates the deck with one body typeface and returns the names embedded in the PDF, and
    // whether the report speaks of a plain substitute. An embedded subset has capital letters and
    // a plus before its name, which the pattern skips.
    const facesWith = async (body: object) => {
      const { text } = await deckTools.create(brand({ fonts: { display: { family: 'Instrument Serif' }, body } }));
      const pdf = readFileSync(file('pitch.pdf'), 'latin1');
      return [new Set(Array.from(pdf.matchAll(/\/FontName \/[A-Z]+\+([\w-]+)/g), ([, name]) => name)), text.includes('in a plain typeface instead of')];
    };
    expect(await facesWith({ family: 'Fraunces' })).toEqual([
      new Set(['InstrumentSerif-Regular', expect.stringMatching(/^Fraunces.*400$/), expect.stringMatching(/^Fraunces.*700$/)]),
      false,
    ]);
    // "Ours" is only what the brand calls it; the PDF has the name written in the font file
    // itself.
    expect(await facesWith({ family: 'Ours', file: 'own.ttf' })).toEqual([new Set(['InstrumentSerif-Regular', 'Gelasio-Regular']), false]);
    expect((await facesWith({ family: 'Nobody Sans' }))[1]).toBe(true);
  });

  test('says why a picture is missing, and what a brand file lacks', async () => {
    // Two reasons for a missing picture: "b" names a file that isn't there, while the one for
    // "Sums" exists but has no place in a layout of figures.
    const slides = [{ title: 'a' }, { title: 'Sums', stats: [{ value: '1' }], image: 'shop.png' }, { title: 'b', image: 'brand.json.png' }];
    expect((await deckTools.create({ path: 'pitch.pptx', slides })).text).toMatch(
      /for "b" could not be used: .* does not exist\. The picture for "Sums" is not shown/,
    );
    writeFileSync(file('logo.svg'), 'no drawing');
    expect((await deckTools.create(brand({ logo: 'logo.svg' }))).text).toContain('The logo could not be used: ');
    // The empty palette replaces the default one, so there is no colour left to build a look from.
    await expect(deckTools.create(brand({ palette: {} }))).rejects.toThrow('brand.json names no brand colour');
  });

  test.each([
    ['FFFFFF', 'FBF4E8', '111111'],
    ['2A1610', '2A1610', 'FFFFFF'],
    ['B5431D', 'FBF4E8', undefined],
  ])('a logo of #%s on #%s stands on %s', async (color, background, ground) => {
    // A light logo on a light background gets a dark ground, a dark one on its own colour a white
    // one, and one that stands out already gets none.
    writeFileSync(file('logo.svg'), LOGO(`#${color}`));
    const picture = await loadImage({ path: 'logo.svg' }, 0);
    expect(groundFor(picture!, background)).toBe(ground);
  });

  test.each([
    ['000000', '000000', '777777'],
    ['FFFFFF', 'EEEEEE', 'FFFFFF'],
    ['FFE14D', 'FFFFFF', 'FFE14D'],
  ])('can be read whatever the brand says: %s on %s with %s', (text, bg, accent) => {
    // The hardest case on purpose: muted equals the background and onAccent equals the accent, so
    // both are unreadable as given.
    const look = soundLook('x', { text, bg, accent, muted: bg, onAccent: accent }, {});
    // Both text colours on both grounds, four pairs; the text on the accent is added below. The
    // weakest of the five decides.
    const pairs = [look.text, look.muted].flatMap((color) => [look.bg, look.surface].map((ground) => contrast(color, ground)));
    expect(Math.min(...pairs, contrast(look.onAccent, accent))).toBeGreaterThanOrEqual(4.4);
  });
});

test('a photo that was taken upright is shown upright', () => {
  // The stored picture is 8 by 4; turned by a quarter, it is reported as 4 by 8. Without the
  // turning note it stays as stored.
  expect(pictureOf(PHOTO, undefined)).toMatchObject({ turn: 90, width: 4, height: 8 });
  expect(pictureOf(JPEG, undefined)).toMatchObject({ turn: 0, width: 8, height: 4 });
  expect(pictureOf(Buffer.from('GIF89a........'), undefined)).toBeUndefined();
});

test('a heavy photo is made lighter, whatever it was saved as', () => {
  const photo = new PNG({ width: 3000, height: 900 });
  // Each fourth byte is the alpha and is set to opaque. The others are scrambled from their
  // position, with the top 8 of 32 bits giving 0 to 255, so that the PNG can hardly be compressed
  // and is heavy.
  for (let at = 0; at < photo.data.length; at++) photo.data[at] = at % 4 === 3 ? 255 : Math.imul(at ^ (at >>> 9), 2654435761) >>> 24;
  const bytes = PNG.sync.write(photo);
  const picture = pictureOf(bytes, undefined)!;
  // Scaled to 2560 wide, the height follows: 900 * 2560 / 3000 = 768.
  expect(picture).toMatchObject({ mime: 'image/jpeg', width: 2560, height: 768 });
  expect(picture.data.length).toBeLessThan(bytes.length / 2);
  // One transparent pixel is enough: a JPEG has no transparency, so the picture stays a PNG in its
  // full size.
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
    // Gives the same answer to whatever is asked and notes each request. The widest photo comes
    // last, so the order of the list can't pass for a choice by width.
    relay = createServer((request, response) => {
      asked.push(`${request.method} ${request.url}`);
      response.end(JSON.stringify({ items: [photo('small', 1300, 900), photo('tall', 900, 4000), photo('wide', 3000, 1500)] }));
    });
    // Port 0 lets the system pick a free one, which is known only once the server listens.
    await new Promise<void>((resolve) => relay.listen(0, '127.0.0.1', resolve));
    // A folder of its own, since this hook runs before the beforeEach that creates the project
    // folder.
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
    // Stands in for the download. The widest photo fails, so the search has to go on to the next
    // instead of giving up.
    const picture = await searchPhoto('dunes at dusk', 4, async (address) => {
      tried.push(address.slice(-5));
      if (address.endsWith('wide')) throw new Error('gone');
      return SHOP;
    });
    // The last five characters of each address. The tall one is not tried at all, although it was
    // in the answer.
    expect(tried).toEqual(['/wide', 'small']);
    expect(picture).toMatchObject({ credit: 'Dunes by Ana CC BY', ref: { url: 'https://photos.example/small' } });
    // Polled, so the test holds even if the notice to the service arrives after searchPhoto has
    // returned.
    await expect
      .poll(() => asked)
      .toEqual(['GET /av/media/search?q=dunes+at+dusk&size=8&aspect=landscape&min_width=1200&license=commercial', 'POST /av/media/select']);
  });
});
