/** One look at a page: at one width, in one theme, with or without motion. */
import { setTimeout as wait } from 'node:timers/promises';
import type { PageProblem, WidthResult } from '../../base/page-results';
import { visualAudit } from './audit';
import { type HiddenPage, type HiddenPageOptions, inTime, withHiddenPage } from './hidden-page';

const HEIGHT = 900;
const SETTLE_MS = 3000;
const SHOT_MIN_HEIGHT = 600;
const SHOT_MAX_HEIGHT = 6000;
const MAX_CONTROLS = 40;
export const CLICKS_UNKNOWN = 'The controls of the page could not be tried; nothing is known about what they do.';

/** Each frame comes as a slow timer, so that an endless animation can't starve the checks. */
const SLOW_FRAMES = `
  window.requestAnimationFrame = (callback) => setTimeout(() => callback(performance.now()), 250);
  window.cancelAnimationFrame = (id) => clearTimeout(id);`;

/**
 * It is used here as a pattern and also written into the page script as text, so it must stay a
 * plain literal with its flags. Without the g flag, repeated tests keep no position.
 */
export const DARK_HINT = /prefers-color-scheme\s*:\s*dark|data-theme|\.dark\b|theme-dark|dark-mode/i;
/**
 * The browser throws when the rules of a style sheet from another origin are read; such a sheet
 * counts as having none.
 */
const DARK_IN_PAGE = `(() => {
  const rules = [...document.styleSheets].flatMap((sheet) => { try { return [...sheet.cssRules].map((rule) => rule.cssText); } catch { return []; } });
  return ${DARK_HINT}.test(document.documentElement.outerHTML.slice(0, 200000)) || rules.some((rule) => ${DARK_HINT}.test(rule));
})()`;
/**
 * Emulating the media feature does not reach pages that switch by an attribute or a class, so
 * these common marks are set as well.
 */
const DARK_MARKS = `
  document.documentElement.setAttribute('data-theme', 'dark');
  document.documentElement.classList.add('dark');
  document.body.classList.add('dark');`;

/** Requests that the guard refused, and libraries out of reach: neither is a fault of the page. */
const BLOCKED = /ERR_BLOCKED_BY_CLIENT/;
/**
 * The ending must close the address or stand before a query or fragment: logo.svg?v=2 is a
 * picture, logo.svg.js is not.
 */
const PICTURE = /\.(?:png|jpe?g|gif|webp|avif|svg|ico)(?:$|[?#])/i;
const UNREACHED = /net::ERR_(?!FILE_NOT_FOUND|ABORTED)/;

export interface PageScripts {
  check: string;
  audit: string;
}

export interface RenderOptions {
  screenshot?: boolean;
  clickThrough?: boolean;
  audit?: boolean;
  reducedMotion?: boolean;
  dark?: boolean;
}

export interface Rendering {
  result: WidthResult & { links?: { address: string; selector: string }[] };
  screenshot?: string | null;
  /** Of an app's page that was clicked through. */
  hasDarkTheme?: boolean;
}

export type Target = Pick<HiddenPageOptions, 'BrowserWindow' | 'session'> & { address: string; app: boolean; scripts: PageScripts };

/**
 * Sorts console errors while the page runs. Refused requests are dropped, https addresses out of
 * reach are kept once per host, and the rest become errors of at most 160 characters. A missing
 * script a%20b.js reads "a b.js does not exist". Both collections go on filling after they are
 * returned.
 */
function listen(page: HiddenPage) {
  const errors: string[] = [];
  const unreached = new Set<string>();
  page.webContents.on('console-message', ({ level, message, sourceId }) => {
    if (level !== 'error' || BLOCKED.test(message)) return;
    if (UNREACHED.test(message) && /^https:/.test(sourceId)) unreached.add(new URL(sourceId).host);
    else if (/ERR_FILE_NOT_FOUND/.test(message)) {
      // Missing pictures are named by the page check.
      if (!PICTURE.test(sourceId)) errors.push(`${decodeURI(sourceId.split('/').pop() ?? '')} does not exist`.slice(0, 160));
    } else errors.push(message.slice(0, 160));
  });
  return { errors, unreached };
}

/**
 * Has to run before the page's address is loaded: the script for slow frames takes effect only in
 * documents that are opened afterwards.
 */
async function emulate(page: HiddenPage, { reducedMotion, dark }: RenderOptions): Promise<void> {
  await page.command('Page.enable');
  await page.command('Page.addScriptToEvaluateOnNewDocument', { source: SLOW_FRAMES });
  await page.command('Emulation.setFocusEmulationEnabled', { enabled: true }).catch(() => {}); // pages behave a little better with it
  const features = [
    ...(reducedMotion ? [{ name: 'prefers-reduced-motion', value: 'reduce' }] : []),
    ...(dark ? [{ name: 'prefers-color-scheme', value: 'dark' }] : []),
  ];
  if (features.length > 0) await page.command('Emulation.setEmulatedMedia', { features });
}

async function takeShot(page: HiddenPage, width: number): Promise<string | null> {
  const height = (await page.run<number>('document.documentElement.scrollHeight', 5000)) ?? HEIGHT;
  // A page 400 px high is taken at 600 and one of 9000 at 6000. If the height can't be read, 900
  // is used.
  return inTime(15_000, page.capture({ width, height: Math.max(SHOT_MIN_HEIGHT, Math.min(height, SHOT_MAX_HEIGHT)), type: 'jpeg' }));
}

/**
 * The parts run from the least to the most intrusive: check, picture, audit, then clicks. If
 * loading or the page check fails, the whole look fails; a later part that fails costs only its
 * own findings.
 */
export async function render({ BrowserWindow, session, address, app, scripts }: Target, width: number, options: RenderOptions): Promise<Rendering> {
  return withHiddenPage({ BrowserWindow, session, width, height: HEIGHT }, async (page) => {
    // An empty page comes first so that there is something to attach the emulation to before the
    // real address opens.
    await page.load('about:blank', 5000);
    await emulate(page, options);
    // Listening starts before the address is loaded, or the errors of the first moments would be
    // lost.
    const { errors, unreached } = listen(page);
    await page.load(address, 15_000);
    await wait(SETTLE_MS);
    if (options.dark) {
      await page.run(DARK_MARKS, 3000);
      await wait(400);
    }
    const result = await page.run<Rendering['result']>(`${scripts.check}\n;__vantlePageCheck()`, 20_000);
    if (!result) throw new Error('The page did not answer in time.');

    const extra: PageProblem[] = [];
    const advise = (kind: string, message: string) => {
      result.advice = [...(result.advice ?? []), { kind, message }];
    };
    // Errors are taken over at this point, so those that the clicks cause later are not in the
    // result. The count covers all of them, the items only the first eight.
    if (errors.length > 0) {
      const items = errors.slice(0, 8).map((detail) => ({ selector: 'console', detail }));
      extra.push({ kind: 'console', message: 'Errors in the browser console.', count: errors.length, items });
    }
    const screenshot = options.screenshot ? await takeShot(page, width).catch(() => null) : undefined;
    if (options.audit || options.reducedMotion) {
      const { audit: script } = scripts;
      // A look with less motion and no audit asks for the motion findings alone.
      const motionOnly = !options.audit;
      const found = await visualAudit(page, { script, dark: options.dark, focus: options.clickThrough, motionOnly }).catch(() => null);
      if (found) {
        extra.push(...found.problems);
        // This replaces the advice collected so far, so a note made with advise has to come after
        // it.
        result.advice = found.advice;
      } else advise('not-judged', `The ${motionOnly ? 'motion' : 'look'} of the page could not be judged here; nothing is known about it.`);
    }
    if (unreached.size > 0) {
      advise('offline', `Not reached from here, so what they bring was not judged: ${[...unreached].join(', ')}.`);
    }
    // Asked before the clicks, since a click may switch the theme. It is undefined when nobody
    // asked and false when the page gave no answer.
    const hasDarkTheme = app && options.clickThrough ? ((await page.run<boolean>(DARK_IN_PAGE, 5000)) ?? false) : undefined;
    if (options.clickThrough) {
      // Comes last because clicking can change the page. A failure is told as advice, so untried
      // controls don't pass for working ones.
      const clicked = await page.run<{ tested: number; problems: PageProblem[] }>(`__vantleClickThrough(${MAX_CONTROLS})`, 25_000).catch(() => null);
      if (clicked) {
        result.tested = clicked.tested;
        extra.push(...clicked.problems);
      } else advise('not-judged', CLICKS_UNKNOWN);
    }
    // The extra faults go behind those that the page check found itself.
    result.problems.push(...extra);
    return { result, screenshot, hasDarkTheme };
  });
}
