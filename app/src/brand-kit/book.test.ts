/*
 * Follows a brand book from its record to the laid-out page. The first tests ask `checkBrand` for
 * the faults of a record, the next search the HTML that `buildGuidelinesHtml` returns, and the
 * last make whole books on disk and open them in Chromium. They start from one record, `BRAND`,
 * which is spread into changed copies and not altered itself. The tests on disk share one project
 * folder and overwrite the same record file, so they must run one after another.
 */
import { existsSync, mkdirSync, mkdtempSync, readFileSync, realpathSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { isPosix } from '@agent-vantle/system/testing';
import { type Browser, chromium } from 'playwright-core';
import { afterAll, beforeAll, describe, expect, it } from 'vitest';
import { buildBrandFonts } from '../base/brand/build-fonts.mjs';
import { type BrandRecord, checkBrand } from '../base/brand/record';
import { buildGuidelinesHtml } from './book';
import { makeBrandBook } from './brand-book';
import { FAMILIES, SECTOR_APPS } from './direction';
import { readLayoutMeta } from './distinct';
import { lookAtLogo } from './logo-check';

/**
 * Passes `checkBrand` without a fault, though its texts are awkward: the name holds angle
 * brackets, the body font closes a CSS string and the picture's name has blanks and parentheses.
 * The tests on escaping rest on these values.
 */
const BRAND: BrandRecord = {
  name: 'Café <Nord>',
  tagline: 'Slow mornings',
  palette: {
    primary: [{ hex: '#B5431D', name: 'Crust' }],
    secondary: [{ hex: '#f2b84b', name: 'Wheat' }],
    neutrals: [
      { hex: '#2A1610', name: 'Oven' },
      { hex: '#FBF5EA', name: 'Flour' },
    ],
    ratio: [{ label: 'Flour', pct: 100 }],
  },
  fonts: { display: { family: 'Fraunces', file: 'a.woff2' }, body: { family: "Odd'; } body { display: none", file: 'b.woff2' } },
  logo: { primary: 'logo.svg' },
  story: { mission: 'We bake for the street.', values: [{ name: 'Patience', text: 'Thirty hours.' }] },
  imagery: { images: ['Team photo (1).jpg'], do: ['Morning light'], dont: ['Studio white'] },
};

/** Runs in the page: what reaches into its section's right margin or off its foot, except what is laid over it on purpose. */
const OVERFULL = `[...document.querySelectorAll('.page')].flatMap((sheet) => {
  const edge = sheet.getBoundingClientRect();
  const margin = Number.parseFloat(getComputedStyle(sheet).paddingRight);
  const layered = (part) => part !== sheet && (getComputedStyle(part).position === 'absolute' || layered(part.parentElement));
  return [...sheet.querySelectorAll('*')]
    .filter((part) => {
      const { height, right, bottom } = part.getBoundingClientRect();
      return height > 0 && (right > edge.right - margin + 3 || bottom > edge.bottom + 2) && !layered(part);
    })
    .map((part) => sheet.className + ': ' + part.tagName + ' ' + part.className);
})`;

/**
 * Splitting gives one piece more than there are matches: two matches leave three pieces, so 2. A
 * pattern with a capturing group would count too many, since `split` puts the groups among the
 * pieces.
 */
const count = (html: string, part: string | RegExp) => html.split(part).length - 1;
/**
 * Takes a kicker only where an `h2` follows it directly, so pages headed otherwise don't appear in
 * the list.
 */
const kickers = (html: string) => [...html.matchAll(/<p class="kicker">([^<]*)<\/p><h2>/g)].map(([, kicker]) => kicker);

describe('the record', () => {
  it('names what is missing, in order', () => {
    expect([checkBrand(null), checkBrand('x')]).toEqual([['brand.json is not an object'], ['brand.json is not an object']]);
    // An array gets past the first check, so every later one speaks too: five missing fields, then
    // five details within them. A missing field doesn't end the check, and `toEqual` holds the
    // order fast.
    expect(checkBrand([])).toEqual([
      ...['name', 'palette', 'fonts', 'logo', 'story'].map((field) => `missing ${field}`),
      'palette.primary needs one colour',
      'fonts.display needs family and file',
      'fonts.body needs family and file',
      'logo.primary is missing',
      'story.values must be a list',
    ]);
    expect(checkBrand(BRAND)).toEqual([]);
    // The short form of a colour is refused. It is the only complaint although secondary colours,
    // neutrals and ratio are gone as well, so a palette can do without those.
    expect(checkBrand({ ...BRAND, palette: { primary: [{ hex: '#FFF' }] } })).toEqual(['palette.primary: "#FFF" is not a #RRGGBB colour']);
  });
});

describe('the pages', () => {
  it('has sixteen sections in the fixed book, also for a brand with hardly anything', () => {
    // Without `directions` the fixed book is built, even where the record has a `direction`. The
    // tiny style sheet shows what the placeholders become: with no symbol in the record, `__SYM__`
    // falls back to the primary logo.
    const html = buildGuidelinesHtml({ ...BRAND, direction: {} }, { css: '__PRIM__/__SYM__' });
    expect(count(html, /<section class="page/)).toBe(16);
    expect(html).toContain('#B5431D/logo.svg');
    // Tags become blanks and runs of blanks become one, which leaves titles and page numbers. The
    // steps between the numbers give the length of a chapter: Logo at 04 and Colour at 08 means
    // four pages of logo.
    expect(
      html
        .match(/<ol class="contents">.*?<\/ol>/)![0]
        .replace(/<[^>]+>/g, ' ')
        .replace(/\s+/g, ' ')
        .trim(),
    ).toBe('Brand story 03 Logo 04 Colour 08 Typography 10 Imagery 11 Graphic elements 12 Applications 13 Voice and tone 15');
    // Copies the palette without its secondary colours and neutrals and leaves `BRAND` whole. Even
    // then, and with no pictures, the number of pages stays the same.
    const { secondary: _, neutrals: __, ...palette } = BRAND.palette!;
    expect(count(buildGuidelinesHtml({ ...BRAND, palette, imagery: {} }, { css: '' }), /<section class="page/)).toBe(16);
  });

  it('lets nothing in the record leave its place', () => {
    const html = buildGuidelinesHtml({ ...BRAND, direction: { family: 'magazine', cover: 'masthead' } }, { css: "--body:'__BODY__'", directions: true });
    expect(html).not.toContain('<Nord>');
    // The quote, the semicolon and the braces drop out while the blanks around them stay, hence
    // the double blanks. The colon may remain, since nothing ends the quoted string any more.
    expect(html).toContain("--body:'Odd  body  display: none'");
    expect(html).toContain("url('Team%20photo%20%281%29.jpg')");
  });

  it('shows a dark logo on dark pages as a white shape, and writes in no colour that is pale on white', () => {
    const palette = { ...BRAND.palette, primary: [{ hex: '#D8FF1F' }] };
    const look = { filled: false, silhouette: true, shape: 1 };
    // Gives what follows the start of the closing page. One outline colour makes the logo a
    // silhouette, two make it a logo that can't be drawn in a single colour.
    const back = (...outline: string[]) =>
      buildGuidelinesHtml(BRAND, { css: '', logoLook: { ...look, silhouette: outline.length < 2, outline } }).split('cover back')[1];
    // Half white, half black: neither a light nor a dark page carries it.
    expect(back('#FFFFFF', '#111111')).toMatch(/<img style="background:#(?!FFFFFF)/);
    // The dark brown would be lost on the dark page and is turned white; the light yellow shows
    // there as it is.
    expect([back('#7A2C10'), back('#F2B84B')]).toEqual([expect.stringContaining('<img class="white"'), expect.not.stringContaining('class="white"')]);
    // Yellow-green can't be read on white, so text takes the dark neutral of the record instead,
    // and a label on the yellow-green itself is nearly black.
    expect(buildGuidelinesHtml({ ...BRAND, palette }, { css: 'text:__PRIMTEXT__ label:__ONPRIM__' })).toContain('text:#2A1610 label:#0A0A0A');
  });

  it('numbers the chapters of a directed book and says what it is', () => {
    const brand: BrandRecord = { ...BRAND, brief: { sector: 'bakery' }, direction: { family: 'swiss', self_check: 'Only "here".' } };
    const html = buildGuidelinesHtml(brand, { css: '', directions: true });
    // Numbers count chapters, not pages, so the four logo pages share 02, and Applications fills
    // two chapters. These are 15 headings for 17 pages: two pages have no kicker right before an
    // `h2`.
    expect(kickers(html)).toEqual([
      'Contents',
      '01 · Brand story',
      ...new Array(4).fill('02 · Logo'),
      ...new Array(2).fill('03 · Colour'),
      '04 · Typography',
      '05 · Imagery',
      '06 · Graphic elements',
      '07 · Applications',
      '08 · Applications',
      '08 · Applications',
      '09 · Voice',
    ]);
    expect(readLayoutMeta(html)).toMatchObject({ layout: { family: 'swiss', pages: 17 }, preview: false });
    // The key must not depend on capitals, accented ones included, or on blanks around the name,
    // or one brand would pass for two.
    expect(readLayoutMeta(buildGuidelinesHtml({ ...brand, name: ' CAFÉ <nord> ' }, { css: '', directions: true }))!.brandKey).toBe(
      readLayoutMeta(html)!.brandKey,
    );
    // A preview numbers its own two chapters from 01 instead of keeping their numbers from the
    // full book.
    expect(kickers(buildGuidelinesHtml(brand, { css: '', directions: true, preview: true }))).toEqual(['01 · Applications', '02 · Imagery']);
  });

  it('gives each page a picture of its own, and closes without an empty line', () => {
    const images = ['1.jpg', '2.jpg', '3.jpg', '4.jpg', '5.jpg', '6.jpg'];
    const brand: BrandRecord = { ...BRAND, imagery: { images }, direction: { family: 'magazine', cover: 'masthead' } };
    const html = buildGuidelinesHtml(brand, { css: '', directions: true });
    // Equality with the whole list means that the six pictures appear in their order, with none
    // left out and none used twice.
    expect([...html.matchAll(/url\('(\d\.jpg)'\)/g)].map(([, image]) => image)).toEqual(images);
    expect(html.split('cover back')[1]).toMatch(/<h2>Slow mornings<\/h2><\/div>/);
    expect(buildGuidelinesHtml({ ...brand, website: 'nord.example' }, { css: '', directions: true }).split('cover back')[1]).toContain('>nord.example</p>');
  });

  it('runs from right to left only in Arabic', () => {
    const root = (language: string, family: string, story = BRAND.story) =>
      /<html[^>]*>/.exec(buildGuidelinesHtml({ ...BRAND, language, story, direction: { family } }, { css: '', directions: true }))![0];
    expect([root('en', 'heritage'), root('ar-EG', 'swiss')]).toEqual(['<html lang="en">', '<html lang="ar-EG" dir="rtl">']);
    // The language says English, yet the Arabic mission turns the page: the script of the texts
    // counts as well. The text opens with a quotation mark, so looking at its first character
    // wouldn't do.
    expect(root('en', 'magazine', { mission: '«نخبز لأهل الحي»' })).toContain('dir="rtl"');
  });
});

const program = process.env.CHROMIUM_PATH || '/usr/bin/chromium';

// Decided while the tests are collected, before `beforeAll` runs: without a browser at that path
// the whole group is skipped, not failed.
describe.runIf(isPosix && existsSync(program))('a book in a project', () => {
  let folder: string;
  let project: string;
  let browser: Browser;
  const save = (brand: object) => writeFileSync(join(project, 'brands/nord.json'), JSON.stringify(brand));
  // Reads the record from disk, so `save` has to come first. `request` is spread last and may
  // replace the brand's path.
  const make = (request: object = {}) => makeBrandBook({ brand: 'brands/nord.json', ...request }, project, join(folder, 'fonts'));
  const direction = { taste: { read: 'For neighbours who bake', variance: 5, energy: 5, density: 7 }, self_check: 'Only this bakery cuts loaves this way.' };
  // Names font families without files. That is enough for a family found among the fonts built in
  // `beforeAll`; an unknown one is reported as incomplete.
  const complete = { ...BRAND, fonts: { display: { family: 'fraunces' }, body: { family: 'DM Sans' } }, direction };

  beforeAll(async () => {
    // The system's temporary folder may itself be reached through a link; its real path keeps
    // later comparisons of paths from failing for that reason.
    folder = realpathSync(mkdtempSync(join(tmpdir(), 'brand-')));
    project = join(folder, 'project');
    mkdirSync(join(project, 'brands'), { recursive: true });
    const logo =
      '<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 400 90" width="400" height="90"><rect x="9" y="9" width="380" height="70" rx="30" fill="#fff"/></svg>';
    writeFileSync(join(project, 'logo.svg'), logo);
    writeFileSync(join(project, 'Team photo (1).jpg'), logo);
    // A path through this link looks as if it lay in the project but leads to the folder above it.
    symlinkSync(folder, join(project, 'outside'));
    process.env.AV_DOC_PROJECT = project;
    await buildBrandFonts(join(folder, 'fonts'));
    browser = await chromium.launch({ executablePath: program, args: ['--no-sandbox'] });
  });
  afterAll(async () => {
    // Assigning `undefined` would leave the text "undefined" in the environment, so the variable
    // is deleted.
    delete process.env.AV_DOC_PROJECT;
    await browser?.close();
    rmSync(folder, { recursive: true, force: true });
  });

  it('shows the form of a file that is missing, and then what it lacks', async () => {
    expect(await make({ brand: 'brands/new.json' })).toMatchObject({ ok: false, text: expect.stringContaining('"palette":{"primary"') });
    // Two faults at once, a font nobody has and a logo behind the link: one answer has to name
    // both.
    save({ ...complete, logo: { primary: 'outside/secret.svg' }, fonts: { ...complete.fonts, body: { family: 'Nobody Sans' } } });
    const { text } = await make();
    expect(text).toContain('- fonts.body needs family and file\n- outside/secret.svg is not in the project folder');
    save(complete);
    expect(await make({ out: 'outside/book.html' })).toMatchObject({ ok: false });
    expect((await make()).text).toContain('are empty: contact or website, applications.social_headline, applications.web_headline, voice.we_are,');
  });

  it.each([
    ['letters on a background of their own', '<rect width="100" height="100" fill="#fff"/><path d="M20 20h20v60H20z"/>', { filled: true, silhouette: false }],
    [
      'a badge with a drawing inside',
      '<circle cx="50" cy="50" r="45"/><path d="M30 30h8v40h-8zM46 30h8v40h-8zM62 30h8v40h-8z" fill="#fff"/>',
      { filled: false, silhouette: false },
    ],
    [
      'a sign in two colours beside a name',
      '<path d="M5 30h20v40H5z" fill="#e00"/><path d="M5 50h20v8H5z"/><path d="M35 40h10v20H35zM50 40h10v20H50zM65 40h10v20H65zM80 40h10v20H80z"/>',
      { filled: false, silhouette: false },
    ],
    ['a flat sign', '<path d="M10 10h30v80H10zM60 10h30v80H60z" fill="#7A2C10"/>', { filled: false, silhouette: true, outline: ['#7A2C10'] }],
  ])('sees by its pixels how a logo can be shown: %s', async (_name, drawing, look) => {
    writeFileSync(join(project, 'sign.svg'), `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 100 100">${drawing}</svg>`);
    // Compares just the properties given in the row, so `outline` is checked for the flat sign
    // alone.
    expect(await lookAtLogo(join(project, 'sign.svg'))).toMatchObject(look);
    save({ ...complete, logo: { primary: 'sign.svg' }, direction: { ...direction, family: 'swiss', cover: 'symbol-crop' } });
    const { text } = await make({ out: 'book/sign.html' });
    expect(/<img class="(?:white|black)"/.test(readFileSync(join(project, 'book/sign.html'), 'utf8'))).toBe(look.silhouette);
    // Black letters or a black line would vanish on the dark pages: there the original has a light field.
    expect(/<img style="background:#FFFFFF;[^"]*"/.test(readFileSync(join(project, 'book/sign.html'), 'utf8'))).toBe(!look.silhouette);
    // The cover crops a symbol, which takes a logo that works as a silhouette; the other three
    // drawings bring the request for `logo.symbol`.
    expect([text.includes('brings its own background'), text.includes('needs logo.symbol')]).toEqual([look.filled, !look.silhouette]);
  });

  it("speaks the brand's language once it is given the words, and says which it lacks", async () => {
    // `JSON.stringify` drops `words` while it is undefined, so the first round has no translations
    // at all. An answer without the sentence counts as an empty list, which is why the test also
    // reads the finished book at its end.
    const asked = async (words?: object) => {
      save({ ...complete, language: 'de', words });
      const { text } = await make({ out: 'book/german.html' });
      return JSON.parse(/make the book again: (\[.*\])/.exec(text)?.[1] ?? '[]') as string[];
    };
    const missing = await asked();
    expect(missing).toEqual(expect.arrayContaining(['Who we are', 'Brand guidelines', 'Colour palette']));
    // Neither the brand's own texts nor measures.
    expect(missing.filter((phrase) => /Patience|Crust|HEX|Fraunces|^Aa/.test(phrase))).toEqual([]);
    expect(await asked(Object.fromEntries(missing.map((phrase) => [phrase, `«${phrase}»`])))).toEqual([]);
    expect(readFileSync(join(project, 'book/german.html'), 'utf8')).toContain('<h2>«Who we are»</h2>');
  });

  it('takes the frame of a box for no background', async () => {
    // The grey shows as a rim one unit wide out of 100, around a white field. Judged by its
    // outermost pixels alone, the logo would get a grey ground.
    const framed = '<rect width="100" height="100" fill="#777"/><rect x="1" y="1" width="98" height="98" fill="#fff"/><path d="M20 20h20v60H20z"/>';
    writeFileSync(join(project, 'sign.svg'), `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 100 100">${framed}</svg>`);
    save({ ...complete, logo: { primary: 'sign.svg' } });
    expect(await make({ out: 'book/framed.html' })).toMatchObject({ ok: true });
    expect(readFileSync(join(project, 'book/framed.html'), 'utf8')).not.toContain('background:#777777');
  });

  it('has no page that holds more than it can, in any family and sector, also with a long name', async () => {
    // The size of a page in CSS pixels, at 96 to the inch: 297 mm are 1122.5 and 210 mm are 793.7,
    // both rounded up.
    const page = await browser.newPage({ viewport: { width: 1123, height: 794 } });
    const sectors = Object.keys(SECTOR_APPS);
    const long = {
      ...complete,
      name: 'Museum of Extraordinarily Small Wonders',
      story: { ...BRAND.story, values: new Array(4).fill({ name: 'Patience first', text: 'Thirty hours from the flour to the crust, every day.' }) },
    };
    // The rail of the swiss family leaves the least room beside it.
    const books = [...Object.keys(FAMILIES).map((family, index) => [family, sectors[index % sectors.length]]), ...sectors.map((sector) => ['swiss', sector])];
    // Takes every family once, with the sectors in turn, and then every sector with swiss, not all
    // combinations. Each round overwrites the same record and the same book.
    for (const [family, sector] of books) {
      save({ ...long, direction: { ...direction, family, sector } });
      expect(await make({ out: 'book/guide.html' })).toMatchObject({ ok: true });
      const failed: string[] = [];
      // Has to listen before the page is opened, or a font or picture that fails early would go
      // unnoticed.
      page.on('requestfailed', (request) => failed.push(request.url()));
      await page.goto(`file://${project}/book/guide.html`);
      // Text in a substitute font has other widths, so measuring waits until the fonts are loaded.
      await page.evaluate('document.fonts.ready');
      const over = await page.evaluate(OVERFULL);
      // Family and sector stand on both sides so that a failure names the book it happened in.
      expect({ family, sector, over, failed }).toEqual({ family, sector, over: [], failed: [] });
      expect(await page.evaluate("document.fonts.check('800 20px Fraunces')")).toBe(true);
    }
    // The white logo shows on white pages, as a silhouette.
    expect(readFileSync(join(project, 'book/guide.html'), 'utf8')).toContain('<img class="black"');
  });
});
