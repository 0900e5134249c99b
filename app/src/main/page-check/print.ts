/** Prints a designed HTML document of the project to PDF, with a small picture of every page, and says what went wrong on which. */
import { readFileSync, realpathSync } from 'node:fs';
import { join, relative } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { pathToFileURL } from 'node:url';
import type { BrowserWindow as DesktopWindow, Session } from 'electron';
import type { PrintReport } from '../../base/page-results';
import { writeInto } from '../../base/write-into';
import { isFile, readable, writable } from '../../brand-kit/project-files';
import { type DistinctParts, distinctCheck } from './distinct-check';
import { guard } from './guard';
import { type HiddenPage, withHiddenPage } from './hidden-page';
import { FONTS_READY, SECTIONS, type Sections } from './print-page';

/**
 * 210 by 297 mm in CSS pixels, at 96 to the inch. It is used when the document has no sections of
 * a usable size.
 */
const A4 = { width: 794, height: 1123 };
/**
 * Limits each side of a section and the height of the window for the contact sheet, so that a huge
 * document can't ask for a huge window.
 */
const MAX_SIDE = 2400;
const THUMB_WIDTH = 397;
/**
 * Pages after these are still printed and measured, but get no picture and do not appear on the
 * contact sheet.
 */
const MAX_PREVIEWS = 40;
const COLUMNS = 5;
/** A font that never comes must not hold up every later print. */
const FONTS_MS = 10_000;

export interface PrintRequest {
  html: string;
  out: string;
  brand?: string;
  previewDir?: string;
}

/**
 * The first entry that the palette has decides. If its value is not usable the property is left
 * out, and the next name is not tried.
 */
const COLOURS: [property: string, ...entries: string[]][] = [
  ['--ink', 'bg', 'ink'],
  ['--lime', 'primary'],
  ['--violet', 'secondary', 'danger'],
  ['--paper', 'paper'],
  ['--pink', 'accent2'],
];

/**
 * Throws when the text is not valid JSON. The allowed characters leave out semicolon, colon and
 * braces, so a value can't end its declaration and begin another. The doubled :root outweighs a
 * plain :root in the document, wherever the rule is inserted.
 */
export function brandCss(text: string): string {
  const { palette } = JSON.parse(text) as { palette?: Record<string, unknown> };
  const usable = (value: unknown): value is string => typeof value === 'string' && /^[#A-Za-z0-9(),.%\s-]{1,40}$/.test(value);
  const entries = COLOURS.flatMap(([property, ...names]) => {
    const value = names.map((name) => palette?.[name]).find((entry) => entry !== undefined);
    return usable(value) ? [`${property}:${value}`] : [];
  });
  return `:root:root{${entries.join(';')}}`;
}

/**
 * Counts the page objects in the raw bytes. Latin1 turns each byte into one character, so binary
 * parts do no harm to the search. The lookahead keeps /Pages, the tree above the pages, from being
 * counted.
 */
export const pageCount = (pdf: Buffer): number => pdf.toString('latin1').match(/\/Type\s*\/Page(?![A-Za-z])/g)?.length ?? 0;

/**
 * Settles every path before a window is opened, so a bad request fails with a clear message and
 * leaves nothing behind.
 */
function pathsOf({ html, out, brand, previewDir = 'work/pdf-preview' }: PrintRequest, root: string) {
  const inProject = (path: string, missing: string, outside: string) => {
    const found = readable(root, path);
    if (isFile(found)) return found;
    // A path that would be allowed but has nothing there is called missing. Anything else, a
    // folder included, gets the message about the place.
    throw new Error(writable(root, path) && !found ? missing : outside);
  };
  const page = inProject(html, 'That HTML file does not exist.', 'Only an HTML file inside the open project folder can be printed.');
  if (!/\.html?$/i.test(page)) throw new Error('Only an HTML file inside the open project folder can be printed.');
  const pdf = /\.pdf$/i.test(out) ? writable(root, out) : null;
  if (!pdf) throw new Error('The PDF must be a .pdf path inside the open project folder.');
  let css = '';
  if (brand) {
    const file = inProject(brand, 'That brand file does not exist.', 'The brand file must be inside the open project folder.');
    try {
      css = brandCss(readFileSync(file, 'utf8'));
    } catch {
      throw new Error('The brand file is not valid JSON.');
    }
  }
  const previews = writable(root, previewDir);
  if (!previews) throw new Error('The preview folder must be inside the open project folder.');
  return { page, pdf, css, previews };
}

/**
 * Replaces the document in the window by a grid of the pictures, so it may run only after the PDF
 * and all the page pictures are made.
 */
async function contactSheet(page: HiddenPage, pictures: Buffer[], size: { width: number; height: number }): Promise<{ png: Buffer; jpeg: string }> {
  const columns = Math.min(COLUMNS, pictures.length);
  const images = pictures
    .map((png) => `<img src="data:image/png;base64,${png.toString('base64')}" style="display:block;width:${size.width}px;height:${size.height}px">`)
    .join('');
  // Seven pictures of 397 by 562 give five columns and two rows: 1985 by 1124. With fewer than
  // five pictures the sheet is only as wide as they are.
  const whole = { width: columns * size.width, height: Math.ceil(pictures.length / columns) * size.height };
  page.window.setContentSize(whole.width, Math.min(whole.height, MAX_SIDE));
  await page.show(
    `<!doctype html><body style="margin:0;background:#fff;display:grid;grid-template-columns:repeat(${columns},${size.width}px)">${images}</body>`,
  );
  return { png: Buffer.from(await page.capture(whole), 'base64'), jpeg: await page.capture({ ...whole, type: 'jpeg' }) };
}

export interface PrintParts extends DistinctParts {
  BrowserWindow: typeof DesktopWindow;
  session: () => Session;
}

/**
 * Prints run one after another in the order they were asked for. Each guards the session for the
 * root of its own project.
 */
export function createPrinter({ BrowserWindow, session, nativeImage }: PrintParts) {
  let last: Promise<unknown> = Promise.resolve();

  async function print(request: PrintRequest, folder: string, historyFile: string | null): Promise<PrintReport> {
    const root = realpathSync(folder);
    const { page: file, pdf: target, css, previews: previewFolder } = pathsOf(request, root);
    const shown = (path: string) => relative(root, path).split('\\').join('/');
    return withHiddenPage({ BrowserWindow, session: guard(session(), root, null), ...A4, offscreen: true }, async (page) => {
      page.webContents.setFrameRate(30);
      await page.load(pathToFileURL(file).href, 20_000);
      await page.command('Emulation.setEmulatedMedia', { media: 'print' }).catch(() => {}); // then it is printed as it looks on a screen
      if (css) await page.webContents.insertCSS(css);
      await page.run(FONTS_READY, FONTS_MS);
      await wait(500);

      // If the page gives no measurements, zeros stand in for them. The print then goes on at A4
      // size and reports that it found no sections.
      const measure = async () => (await page.run<Sections>(SECTIONS, 20_000)) ?? { count: 0, width: 0, height: 0, tops: [], overflow: [], missing: [] };
      const first = await measure();
      // The first section sets the size for the whole document. A side of 100 px or less is taken
      // for a section without a layout of its own.
      const own = first.width > 100 && first.height > 100;
      const size = own ? { width: Math.min(first.width, MAX_SIDE), height: Math.min(first.height, MAX_SIDE) } : A4;
      page.window.setContentSize(size.width, size.height);
      await wait(200);
      // Measured again because the new window size can move everything. From the first round only
      // the size is used; positions, overflow and missing pictures come from this one.
      const { count, tops, overflow, missing } = await measure();

      // A page size given in the document's own CSS wins over A4. The margins are zero, so each
      // section fills its sheet to the edge.
      const pdf = await page.webContents.printToPDF({
        pageSize: 'A4',
        printBackground: true,
        preferCSSPageSize: true,
        margins: { top: 0, bottom: 0, left: 0, right: 0 },
      });
      // Written before any preview is tried, so the PDF is there even if a picture fails later.
      writeInto(root, target, pdf);
      const pages = pageCount(pdf);

      const thumb = { width: THUMB_WIDTH, height: Math.round((THUMB_WIDTH * size.height) / size.width) };
      const pictures: { name: string; png: Buffer }[] = [];
      for (const [index, top] of tops.slice(0, MAX_PREVIEWS).entries()) {
        // Cuts one section out of the long page at its measured top. A section 794 px wide is
        // scaled by 0.5.
        const png = Buffer.from(await page.capture({ ...size, y: top, scale: THUMB_WIDTH / size.width }), 'base64');
        const name = `page-${String(index + 1).padStart(2, '0')}.png`;
        writeInto(root, join(previewFolder, name), png);
        pictures.push({ name, png });
      }
      const names = pictures.map(({ name }) => name);
      const sheet =
        pictures.length > 0
          ? await contactSheet(
              page,
              pictures.map(({ png }) => png),
              thumb,
            )
          : null;
      if (sheet) writeInto(root, join(previewFolder, 'contact-sheet.png'), sheet.png);

      // Each test gives a text or false, and the false ones are filtered out. Page and section
      // counts are compared only if there are sections; a document without them gets its own
      // message instead.
      const fails = [
        count > 0 && pages !== count && `page count ${pages} != ${count} sections (content spilled onto extra pages)`,
        count === 0 && 'no <section class="page"> in the document: one section per A4 page',
        overflow.length > 0 && `content overflows (down or sideways) on page(s) ${overflow.join(', ')}`,
        missing.length > 0 && `images not found: ${missing.slice(0, 10).join(', ')}`,
      ].filter((fail) => fail !== false);
      // Only a print without faults is compared with earlier ones. A likeness that is found then
      // becomes a fault itself.
      if (fails.length === 0 && historyFile) {
        try {
          const sister = distinctCheck(
            readFileSync(file, 'utf8'),
            pictures.map(({ png }) => png),
            historyFile,
            { nativeImage },
          );
          if (sister) fails.push(sister);
        } catch {
          // The book is printed; only its likeness to others stays unknown.
        }
      }
      return {
        out: shown(target),
        pages,
        sections: count,
        overflow,
        missing,
        previews: names.map((name) => shown(join(previewFolder, name))),
        sheet: sheet?.jpeg ?? null,
        fails,
      };
    });
  }

  return function renderPdfFile(request: PrintRequest, folder: string, { historyFile = null as string | null } = {}): Promise<PrintReport> {
    // The caller gets the print with its error, while the queue keeps a copy that never rejects.
    // Without that, one failed print would make every later one fail too.
    const work = last.then(() => print(request, folder, historyFile));
    last = work.catch(() => {});
    return work;
  };
}
