/** Makes a project's brand file into a book: a page of HTML with its typefaces beside it, ready to be printed. */
import { readFileSync, realpathSync } from 'node:fs';
import { basename, dirname, extname, join, relative } from 'node:path';
import { pathToFileURL } from 'node:url';
import { bookFonts, readShelf } from '../base/brand/fonts';
import { type BrandRecord, checkBrand, gapsIn, list } from '../base/brand/record';
import { writeInto } from '../base/write-into';
import { buildGuidelinesHtml } from './book';
import { BOOK_CSS } from './book-css';
import { SERIF } from './directed-context';
import { checkDirection, coversFor, directionPlan } from './direction';
import { lookAtLogo } from './logo-check';
import { isFile, readable, writable } from './project-files';
import { recordForm } from './record-form';
import { inOwnLanguage } from './words';

export interface BookRequest {
  /**
   * Path of the brand file inside the project folder, not the record itself.
   */
  brand: string;
  out?: string;
  preview?: boolean;
}

export interface BookAnswer {
  ok: boolean;
  /**
   * Carries the reason when `ok` is false, and otherwise the notes on the finished book.
   */
  text: string;
}

const problemList = (problems: string[]) => problems.map((problem) => `- ${problem}`).join('\n');

/** The path from a page to a file, as an address. */
function addressFrom(folder: string, file: string): string {
  // The closing slash gives `from` an empty last part, which the loop stops short of and
  // `slice(shared, -1)` drops. From /p/work/brand/x to /p/logo.svg two parts are shared (the empty
  // one before the first slash, and p), three folders remain, and the result is ../../../logo.svg.
  const from = pathToFileURL(`${folder}/`).pathname.split('/');
  const to = pathToFileURL(file).pathname.split('/');
  let shared = 0;
  while (from[shared] === to[shared] && shared < from.length - 1) shared += 1;
  return [...from.slice(shared, -1).map(() => '..'), ...to.slice(shared)].join('/');
}

export async function makeBrandBook({ brand: path, out, preview = false }: BookRequest, projectFolder: string, fontsFolder: string): Promise<BookAnswer> {
  // The lookups, the writes and the path shown in the answer all start from this resolved folder.
  // `realpathSync` throws when the folder doesn't exist, so that case doesn't come back as a
  // refusal.
  const project = realpathSync(projectFolder);
  const refuse = (text: string) => ({ ok: false, text });

  // Accepts `unknown` because `bookFonts` gets this function before `checkBrand` has looked at the
  // record. The result is null unless the path leads to a file.
  const find = (file: unknown) => {
    const found = readable(project, String(file));
    return isFile(found) ? found : null;
  };

  const brandFile = find(path);
  if (!brandFile)
    return refuse(`There is no ${path} in the project folder. Write it in this form, then call again:\n${recordForm(Object.keys(readShelf(fontsFolder)))}`);
  // An agent writes null for what it doesn't know: that is the same as nothing.
  let given: BrandRecord;
  try {
    // An undefined result makes `JSON.parse` drop the key, so {"story": null} reads as {} and
    // defaults such as `story = {}` in the page builders apply. They would not apply to null. A
    // file holding just null yields undefined, which `isRecord` turns away.
    given = JSON.parse(readFileSync(brandFile, 'utf8'), (_key, value) => value ?? undefined) as BrandRecord;
  } catch (error) {
    return refuse(`${path} is not valid JSON: ${(error as Error).message}`);
  }

  const isRecord = given !== null && typeof given === 'object';
  const fonts = isRecord ? bookFonts(given, { folder: fontsFolder, always: given.direction ? [SERIF] : [], find }) : null;
  // The checks and the pages below work on the record that `bookFonts` hands back; the given one
  // stands in when there was no object to pass to it.
  const brand = fonts?.brand ?? given;
  const problems = checkBrand(brand);
  if (isRecord) {
    const shipped = new Set(Object.values(readShelf(fontsFolder)).flatMap((faces) => faces.map(({ file }) => file)));
    const named = [
      brand.logo?.primary,
      brand.logo?.symbol,
      ...list(brand.imagery?.images),
      ...Object.values(brand.fonts ?? {}).flatMap((font) => [font?.file, font?.file_bold]),
    ];
    // The set reports a file named twice just once. Names of shipped typefaces pass without a copy
    // in the project, since those files come from the fonts folder.
    for (const file of new Set(named.filter(Boolean))) if (!shipped.has(file!) && !find(file)) problems.push(`${file} is not in the project folder`);
    if (brand.direction) problems.push(...checkDirection(brand, { preview }));
  }
  // Problems are gathered first and returned together, so one correction round can settle them
  // all. Nothing has been written up to this point.
  if (problems.length > 0 || !fonts) return refuse(`No book was made. Correct these in ${path} and call again:\n${problemList(problems)}`);

  // An empty `out` counts as absent. The brand file acme.json then gives
  // work/brand/acme/guidelines.html, or preview.html in the same folder for a preview.
  const target = writable(project, out || `work/brand/${basename(brandFile, extname(brandFile))}/${preview ? 'preview' : 'guidelines'}.html`);
  if (!target || !/\.html?$/i.test(target)) return refuse('"out" must be an .html file inside the project folder.');
  const folder = dirname(target);
  // Without a symbol the primary logo is looked at in its place, so `symbol` below may describe
  // the whole logo.
  const [logo, symbol] = await Promise.all([brand.logo!.primary, brand.logo!.symbol || brand.logo!.primary].map((file) => lookAtLogo(find(file)!)));
  const english = buildGuidelinesHtml(brand, {
    css: `${fonts.css}\n${BOOK_CSS}`,
    assetUrl: (file) => addressFrom(folder, find(file)!),
    // A typeface found in the project is linked where it lies. Any other is expected in the fonts
    // folder beside the page, which is where the copies below go, so the two paths must change
    // together.
    fontUrl: (file) => (find(file) ? addressFrom(folder, find(file)!) : `fonts/${file}`),
    directions: true,
    preview,
    textWidth: fonts.textWidth,
    logoLook: logo,
    symbolLook: symbol,
  });
  const { html, missing } = inOwnLanguage(english, brand);
  for (const font of fonts.shipped()) writeInto(project, join(folder, 'fonts', basename(font)), readFileSync(font));
  writeInto(project, target, html);

  const shown = relative(project, target).split('\\').join('/');
  const notes = [`Made ${shown}. Print it with render_pdf and look at every page before you hand it over.`];
  const gaps = preview ? [] : gapsIn(brand);
  if (gaps.length > 0)
    notes.push(`Their places in the book are empty: ${gaps.join(', ')}. Draft the words yourself, ask the person for the facts, and make the book again.`);
  if (missing.length > 0)
    notes.push(
      `These words of the book itself are still English. Give each in the brand's language, as "words": {"English": "translation"} in ${path}, and make the book again: ${JSON.stringify(missing)}`,
    );
  if (logo!.filled)
    notes.push(
      'The logo brings its own background, which shows as a box on every other colour. Ask the person for the original as SVG, or as PNG without a background, name it in logo.primary and make the book again.',
    );
  if (!symbol!.silhouette)
    notes.push(
      'The logo has several colours, so the book shows it as it is, on a field of its own where a page would swallow it. For black and white versions and a pattern it needs logo.symbol: the sign alone in one colour, as SVG or PNG without a background.',
    );
  if (brand.direction) {
    // The plan is worked out again for the answer, with the same preview flag and silhouette, to
    // name the family, cover and pages and to suggest alternatives without the current choice.
    const { family, name, cover, sector, seq, ranked } = directionPlan(brand, { preview, silhouette: symbol!.silhouette });
    const others = coversFor(family, symbol!.silhouette)
      .filter((one) => one !== cover)
      .join(' or ');
    notes.push(
      `Design family ${family} (${name}), cover ${cover}, sector ${sector}, ${seq.length} pages: ${seq.join(', ')}.`,
      `For another look set direction.cover to ${others}, or direction.family; the next closest are ${ranked
        .filter((id) => id !== family)
        .slice(0, 3)
        .join(', ')}.`,
    );
  }
  return { ok: true, text: notes.join('\n') };
}
