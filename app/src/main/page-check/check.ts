/** Looks at a page that the agent has built as people will meet it: four widths, both themes, with and without motion. */
import { existsSync, readFileSync, realpathSync, statSync } from 'node:fs';
import { resolve } from 'node:path';
import { fileURLToPath, pathToFileURL } from 'node:url';
import type { BrowserWindow as DesktopWindow, Session } from 'electron';
import { insideFolder } from '../../base/inside';
import type { PageCheckResult, PageProblem, WidthResult } from '../../base/page-results';
import { guard } from './guard';
import { CLICKS_UNKNOWN, DARK_HINT, type PageScripts, type Rendering, type RenderOptions, render } from './render';

/**
 * Checks one page by rendering it in several looks and merging them into one result per width.
 * Looks are taken from a queue by a few workers until the time budget ends, and each outcome is
 * kept under its `Look` object, so the same objects must be used to find it again. Findings of the
 * phone clicks, the reduced motion look and the dark theme are then added to the results of the
 * ordinary widths. Checks run one after another, because they set their rules on stores that they
 * share.
 */
const BUDGET_MS = 100_000;
/** Renderings side by side; more would only slow each other down. */
const SIDE_BY_SIDE = 5;
const LOCAL_APP = /^http:\/\/(?:localhost|127\.0\.0\.1|\[::1\]):\d{2,5}(?:\/|$)/i;
/**
 * `contrast` has to match as a whole, but the `vqa-` kinds may carry any ending. Other kinds found
 * in a dark look are dropped.
 */
const DARK_KINDS = /^(?:contrast|hidden-content|image-broken|vqa-(?:contrast|field|theme).*)$/;

interface Look extends RenderOptions {
  width: number;
}

const WIDTHS: Look[] = [
  { width: 360, screenshot: true, audit: true },
  { width: 768, audit: true },
  { width: 1280, screenshot: true, audit: true, clickThrough: true },
  { width: 1920 },
];
/** A menu that only a phone shows is tried there. */
const ON_PHONE: Look = { width: 360, clickThrough: true };

export interface CheckParts {
  BrowserWindow: typeof DesktopWindow;
  /** What clicks leave behind must not meet the other renderings. */
  sessions: () => { looks: Session; clicks: Session; phoneClicks: Session };
  scripts: () => PageScripts;
  /** Whether a running app may be tried out: clicks may change what it has stored. */
  mayUse?: () => boolean;
}

function realFile(path: string): string {
  try {
    return realpathSync(path);
  } catch {
    throw new Error('That page does not exist.');
  }
}

function pageIn(root: string, file: string): string {
  const path = realFile(resolve(root, file));
  // Both paths have had their links resolved by now, so a link inside the project that points out
  // of it is refused here.
  if (!/\.html?$/i.test(path) || !insideFolder(path, root) || !statSync(path).isFile())
    throw new Error('Only HTML files inside the open project folder can be checked.');
  return path;
}

/** Pages that a page of the project leads to, and that nobody has made. */
function deadFiles({ result }: Rendering): PageProblem[] {
  // The query and fragment are cut off first, so `a.html#top` is looked up as `a.html`.
  // `fileURLToPath` throws for anything but a file address, which then doesn't count as dead.
  const dead = (result.links ?? []).filter(({ address }) => {
    try {
      return !existsSync(fileURLToPath(address.replace(/[?#].*$/, '')));
    } catch {
      // An address of another computer.
      return false;
    }
  });
  // Only eight are listed, but `count` below tells the full number: twelve dead links give eight
  // items and a count of 12.
  const items = dead.slice(0, 8).map(({ address, selector }) => ({ selector, detail: `${decodeURI(address.split('/').pop() ?? '')} does not exist` }));
  return dead.length > 0 ? [{ kind: 'link-file', message: 'Links lead to files that do not exist.', count: dead.length, items }] : [];
}

export function createPageCheck({ BrowserWindow, sessions, scripts, mayUse = () => true }: CheckParts) {
  // The tail of the queue. It never rejects, as each check is stored with its failure swallowed.
  let last: Promise<unknown> = Promise.resolve();

  async function check(file: string, folder: string, app: string | null): Promise<PageCheckResult> {
    const root = realpathSync(folder);
    if (app !== null && !LOCAL_APP.test(app)) throw new Error('Only an app running on this computer can be checked: http://localhost:PORT/...');
    const path = app === null ? pageIn(root, file) : null;
    const address = app ?? pathToFileURL(path!).href;
    const { looks: quietStore, clicks: clickStore, phoneClicks } = sessions();
    for (const store of [quietStore, clickStore, phoneClicks]) guard(store, root, app);
    const target = { BrowserWindow, address, app: app !== null, scripts: scripts() };

    // Pages from a file are always clicked through; `mayUse` is asked only for a running app.
    const clicks = app === null || mayUse();

    // The clock starts when this check gets its turn, so time spent waiting behind another check
    // isn't counted.
    const end = Date.now() + BUDGET_MS;
    /** Null for a look that failed or had no time left. */
    async function look(looks: Look[]): Promise<(Rendering | null)[]> {
      const found: (Rendering | null)[] = looks.map(() => null);
      // Indexes still to be done, shared by all workers. `shift` runs without a pause, so no two
      // workers get the same one, and writing to `found[index]` keeps the order of `looks`
      // whichever finishes first.
      const waiting = [...looks.keys()];
      const work = async () => {
        for (let index = waiting.shift(); index !== undefined; index = waiting.shift()) {
          const wanted = looks[index]!;
          const { width, ...options } = wanted;
          // `ON_PHONE` also has `clickThrough`, so it must be recognised first, by identity;
          // otherwise it would share the store of the 1280 px clicks.
          const session = wanted === ON_PHONE ? phoneClicks : options.clickThrough ? clickStore : quietStore;
          // The time is tested only before a rendering starts, so one already under way may end
          // after the budget. Once it is over, the workers empty the queue and the remaining
          // entries stay null.
          if (Date.now() < end)
            found[index] = await render({ ...target, session }, width, { ...options, clickThrough: clicks && options.clickThrough }).catch(() => null);
        }
      };
      await Promise.all(Array.from({ length: SIDE_BY_SIDE }, work));
      return found;
    }

    const darkLooks = [360, 1280].map((width): Look => ({ width, audit: true, dark: true }));
    const darkFile = path !== null && DARK_HINT.test(readFileSync(path, 'utf8'));
    const still: Look = { width: 360, reducedMotion: true };
    const tryOut = WIDTHS.filter(({ clickThrough }) => clickThrough);
    const watch = [...WIDTHS.filter(({ clickThrough }) => !clickThrough), still, ...(darkFile ? darkLooks : [])];
    // Clicks change what an app's server has stored, so there they wait until the others have looked.
    const seen = new Map<Look, Rendering | null>();
    // A file without a dark hint gives one round of six looks: 1280, the phone clicks, 360, 768,
    // 1920 and reduced motion. Five start together and the sixth follows when a worker is free. An
    // app gets up to three rounds, each awaited before the next.
    for (const round of app === null ? [[...tryOut, ON_PHONE, ...watch]] : [watch, tryOut, clicks ? [ON_PHONE] : []])
      for (const [index, rendering] of (await look(round)).entries()) seen.set(round[index]!, rendering);
    const hasDarkTheme = tryOut.some((wanted) => seen.get(wanted)?.hasDarkTheme);
    // With a hint in the file, the dark looks have already run above. Otherwise they run now, if
    // the 1280 px look found a dark theme, and come out null when the budget is used up.
    const dark = darkFile ? darkLooks.map((wanted) => seen.get(wanted)) : hasDarkTheme ? await look(darkLooks) : [];

    const renderings = WIDTHS.map((wanted) => seen.get(wanted) ?? null);
    const results = renderings.flatMap((rendering) => (rendering ? [rendering.result] : []));
    // The narrowest width that rendered, so 768 if 360 failed. It carries the findings that
    // concern the whole page. These are the same objects that are returned in the end, so pushing
    // to them is enough.
    const [first] = results;
    if (!first) {
      throw new Error(
        'The page was too slow to check: it did not finish rendering at any width. Make it lighter (fewer effects running at once) and check again.',
      );
    }

    const dead = renderings.find((rendering) => rendering !== null);
    if (dead) first.problems.push(...deadFiles(dead));
    const phone = results.find(({ width }) => width === ON_PHONE.width);
    if (phone) {
      const tried = seen.get(ON_PHONE)?.result;
      phone.tested = tried?.tested;
      // Only control problems are taken over, as the ordinary look at 360 px has a list of its own
      // and other kinds could appear twice.
      phone.problems.push(...(tried?.problems ?? []).filter(({ kind }) => kind.startsWith('control-')));
      if (tried?.tested === undefined) phone.advice = [...(phone.advice ?? []), { kind: 'not-judged', message: CLICKS_UNKNOWN }];
    }
    const reduced = seen.get(still)?.result;
    const hidden = reduced?.problems.find(({ kind }) => kind === 'hidden-content');
    // The copy keeps the count and items but gets its own kind, which tells it apart from content
    // that is hidden with motion on.
    if (hidden) first.problems.push({ ...hidden, kind: 'reduced-motion', message: 'With reduced motion on, content stays invisible.' });
    if (reduced?.advice?.length) first.advice = [...(first.advice ?? []), ...reduced.advice];

    // `dark` has the order of `darkLooks`, so the index pairs them. It is empty without a dark
    // theme, and then every width returns early. A `contrast` problem of the dark look at 360 px
    // ends up as `dark-contrast` in the ordinary 360 px result.
    darkLooks.forEach(({ width }, index) => {
      const found = dark[index]?.result;
      const result = results.find((entry) => entry.width === width);
      if (!found || !result) return;
      const problems = found.problems.filter(({ kind }) => DARK_KINDS.test(kind));
      result.problems.push(...problems.map((entry) => ({ ...entry, kind: `dark-${entry.kind}`, message: `Dark theme: ${entry.message}` })));
      const advice = (found.advice ?? []).filter(({ kind }) => DARK_KINDS.test(kind));
      result.advice = [...(result.advice ?? []), ...advice.map((entry) => ({ ...entry, kind: `dark-${entry.kind}` }))];
    });

    const missed = WIDTHS.filter((_wanted, index) => !renderings[index]);
    if (missed.length > 0) {
      first.problems.push({
        kind: 'not-checked',
        message: 'The page was too slow to check at these widths; nothing is known about them.',
        count: missed.length,
        items: missed.map(({ width }) => ({ selector: `${width} px`, detail: 'not checked' })),
      });
    }
    // Undefined when that width failed, and the picture's key is then left out of the answer
    // altogether.
    const shot = (width: number) => renderings[WIDTHS.findIndex((wanted) => wanted.width === width)]?.screenshot;
    const [mobile, desktop] = [shot(360), shot(1280)];
    const widths = results.map(({ links: _links, ...result }): WidthResult => result);
    return { widths, screenshots: { ...(mobile !== undefined && { mobile }), ...(desktop !== undefined && { desktop }) } };
  }

  /** One page at a time: the rules of what may be loaded are those of its project. */
  return function checkPageFile(file: string, folder: string, app: string | null = null): Promise<PageCheckResult> {
    // The caller gets `work` and sees its failure; the queue keeps the caught version, so a failed
    // check doesn't block the next one.
    const work = last.then(() => check(file, folder, app));
    last = work.catch(() => {});
    return work;
  };
}
