/** Runs in a world of its own beside the page's scripts, which can neither see nor call it. */
import { siteOf } from '../addresses';
import type { Leave, Step } from '../protocol';
import { act, Elsewhere, Final, unlessAllowed } from './act';
import { cover, hasSecrets, uncover } from './cover';
import { elementOf } from './elements';
import { judgePress } from './judge';
import { hideMark, showMark } from './mark';
import { outline, topmost } from './outline';
import { watchPasswords } from './private';

export type PageRequest =
  | ({ ask: 'step'; step: Step } & Leave)
  | ({ ask: 'outline' } & Leave)
  /** Only whether the page may be touched. */
  | ({ ask: 'leave' } & Leave)
  | ({ ask: 'back' } & Leave)
  | ({ ask: 'link'; ref: string } & Leave)
  | { ask: 'quiet' }
  | { ask: 'mark'; shown: boolean }
  | { ask: 'secrets' }
  /** Takes out of the picture what isn't for the agent; the frames of one picture know each other by its key. */
  | ({ ask: 'cover'; key: string } & Leave)
  | { ask: 'uncover' };

export interface PageAnswer {
  /** The site that the page belongs to now, which is none of those allowed. */
  site?: string;
  yes?: string;
  about?: string;
  mayHold?: boolean;
  error?: string;
  note?: string;
  lines?: string[];
  link?: string | null;
  secrets?: boolean;
}

const QUIET_MS = 250;
const LONGEST_MS = 3000;

const siteHere = () => (URL.canParse(self.origin) ? (siteOf(self.origin) ?? '') : '');

/** Until nothing on the page has changed for a moment. */
const quiet = () =>
  new Promise<void>((resolve) => {
    const done = () => {
      observer.disconnect();
      resolve();
    };
    let timer = setTimeout(done, QUIET_MS);
    const observer = new MutationObserver(() => {
      clearTimeout(timer);
      timer = setTimeout(done, QUIET_MS);
    });
    observer.observe(document, { subtree: true, childList: true, attributes: true, characterData: true });
    setTimeout(done, LONGEST_MS);
  });

async function answer(request: PageRequest): Promise<PageAnswer> {
  if (request.ask === 'quiet') await quiet();
  if (request.ask === 'mark') (request.shown ? showMark : hideMark)();
  if (request.ask === 'secrets') return { secrets: hasSecrets() };
  if (request.ask === 'uncover') uncover();
  if (!('sites' in request)) return {};
  const site = siteHere();
  // Asked here, where the page can't change in between.
  if (!request.sites.includes(site)) return { site };
  switch (request.ask) {
    case 'leave':
      return {};
    case 'back':
      if (history.length < 2) throw new Error('There is no page before this one.');
      // The browser's own way back leaves out pages that no hand has touched: all that the agent came through.
      history.back();
      return {};
    case 'cover':
      cover(request.key);
      return {};
    case 'link': {
      const judged = judgePress(elementOf(request.ref));
      unlessAllowed(judged, false, request);
      return { link: judged.opens ?? null };
    }
    case 'outline':
      // Frames too small to hold anything are there to count visitors.
      return { lines: self !== top && (innerWidth < 40 || innerHeight < 40) ? [] : outline(topmost()) };
    case 'step':
      return { note: await act(request.step, request) };
  }
}

/** A page that is left may be kept as it stands, for the way back: it would answer only then. */
const left = () => new Promise<PageAnswer>((resolve) => addEventListener('pagehide', () => resolve({}), { once: true }));

async function respond(request: PageRequest): Promise<PageAnswer> {
  try {
    return await Promise.race([answer(request), left()]);
  } catch (error) {
    if (error instanceof Elsewhere) return { site: error.message };
    return error instanceof Final ? { yes: error.message, about: error.about, mayHold: error.mayHold } : { error: (error as Error).message };
  }
}

declare global {
  var agentVantle: typeof respond | undefined;
}

// Put in again and again: the first keeps the numbers that it gave.
if (!globalThis.agentVantle) {
  globalThis.agentVantle = respond;
  watchPasswords(document);
}
