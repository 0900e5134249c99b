/** A browser in which the styles' pages find their typefaces on this computer instead of at the font service. */
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { dirname, join } from 'node:path';
import { type Browser, type BrowserContextOptions, chromium, type Page } from 'playwright-core';

/**
 * An ES module has no require of its own; this one finds packages as seen from this file.
 */
const require = createRequire(import.meta.url);
/**
 * The made-up font addresses begin with this, and the route below knows them by it.
 */
const FILES = 'https://fonts.gstatic.com/';

/** Typefaces that only a company's own computers have, and what stands in for them. */
const STAND_INS: Record<string, string> = { 'SF Pro Display': 'Inter', 'SF Pro Text': 'Inter' };

/**
 * The variable package is tried first, so it wins when both are installed. "Instrument Serif" is
 * looked for as instrument-serif.
 */
function packageFolder(family: string): string {
  const name = family.toLowerCase().replaceAll(' ', '-');
  for (const scope of ['@fontsource-variable', '@fontsource']) {
    try {
      return dirname(require.resolve(`${scope}/${name}/package.json`));
    } catch {
      // The other scope has it.
    }
  }
  throw new Error(`No package holds the typeface ${family}.`);
}

function faces(family: string, shownAs = family): string {
  const folder = join(packageFolder(family), 'files');
  // Keeps names with -latin-wght- or -latin-400- and drops those with -latin-ext-.
  const files = readdirSync(folder).filter((file) => /-latin-(?!ext)/.test(file) && file.endsWith('.woff2'));
  // One axis is chosen for the whole family, opsz before wght, so that the same face isn't
  // declared from two files.
  const variable = ['opsz', 'wght'].find((axis) => files.some((file) => file.includes(`-latin-${axis}-`)));
  return files
    .flatMap((file) => {
      const [, axis, slant] = /-latin-(\w+)-(normal|italic)\.woff2$/.exec(file) ?? [];
      // Without a variable file, names with a plain weight stay, such as 400 or 700. A name that
      // the pattern doesn't fit has no axis and drops out either way.
      if (variable ? axis !== variable : !/^\d+$/.test(axis ?? '')) return [];
      const weight = variable ? '100 1000' : axis;
      // Encoding turns the slashes of the path into %2F, so the whole path is one piece of the
      // address. The route takes off the leading slash and decodes the rest.
      const address = `${FILES}${encodeURIComponent(join(folder, file))}`;
      return `@font-face { font-family: '${shownAs}'; font-style: ${slant}; font-weight: ${weight}; src: url('${address}') format('woff2'); }`;
    })
    .join('\n');
}

/**
 * The weights after the colon are ignored. When a page asks for Inter, its files are also declared
 * under the names it stands in for.
 */
function styleSheet(request: URL): string {
  const asked = request.searchParams.getAll('family').map((family) => family.split(':')[0]!);
  const standIns = Object.entries(STAND_INS).filter(([, family]) => asked.includes(family));
  return [...asked.map((family) => faces(family)), ...standIns.map(([name, family]) => faces(family, name))].join('\n');
}

export async function openBrowser(): Promise<{ browser: Browser; newPage: (options?: BrowserContextOptions) => Promise<Page> }> {
  // With none of these present the path is undefined, and Playwright starts its own browser.
  const executablePath = ['/usr/bin/chromium', '/usr/bin/google-chrome', process.env.CHROMIUM_PATH ?? ''].find((path) => path && existsSync(path));
  const browser = await chromium.launch({ executablePath, args: ['--no-sandbox', '--font-render-hinting=none'] });
  return {
    browser,
    async newPage(options) {
      const context = await browser.newContext(options);
      // The route is set before the page exists, so it catches the first request too. Pages opened
      // from file: addresses don't match and load as usual.
      await context.route(/^https?:/, (route) => {
        const address = new URL(route.request().url());
        if (address.hostname === 'fonts.googleapis.com') return route.fulfill({ contentType: 'text/css', body: styleSheet(address) });
        if (address.href.startsWith(FILES)) {
          const body = readFileSync(decodeURIComponent(address.pathname.slice(1)));
          // Browsers load fonts across origins under CORS and would refuse this one without the
          // header.
          return route.fulfill({ contentType: 'font/woff2', headers: { 'access-control-allow-origin': '*' }, body });
        }
        return route.abort();
      });
      return context.newPage();
    },
  };
}
