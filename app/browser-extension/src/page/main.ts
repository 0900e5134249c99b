/** Runs in a world of its own beside the page's scripts, which can neither see nor call it. */
import type { Leave, Step } from '../protocol';
import { act, Final } from './act';
import { elementOf } from './elements';
import { hideMark, showMark } from './mark';
import { outline, topmost } from './outline';
import { isSecret, watchPasswords } from './private';

export type PageRequest =
  | ({ ask: 'step'; step: Step } & Leave)
  | ({ ask: 'outline' } & Leave)
  /** Only whether the page may be touched. */
  | ({ ask: 'leave' } & Leave)
  | ({ ask: 'back' } & Leave)
  | ({ ask: 'link'; ref: string } & Leave)
  | { ask: 'quiet' }
  | { ask: 'mark'; shown: boolean }
  /** Takes the mark and what was typed into secret fields out of the picture, and back. */
  | ({ ask: 'cover'; covered: boolean } & Leave);

export interface PageAnswer {
  /** The site that the page belongs to now, which is none of those allowed. */
  site?: string;
  yes?: string;
  error?: string;
  note?: string;
  lines?: string[];
  link?: string | null;
}

const QUIET_MS = 250;
const LONGEST_MS = 3000;

const siteHere = () => (URL.canParse(self.origin) ? new URL(self.origin).hostname.replace(/^www\./, '') : '');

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

/** Also those in parts of the page that keep their insides to themselves. */
function fieldsIn(root: ParentNode): HTMLElement[] {
  return [...root.querySelectorAll<HTMLElement>('*')].flatMap((element) => {
    const shadow = chrome.dom.openOrClosedShadowRoot(element);
    return [...(element.matches('input, textarea') ? [element] : []), ...(shadow ? fieldsIn(shadow) : [])];
  });
}

let hidden: HTMLElement[] = [];
function cover(covered: boolean): void {
  for (const field of hidden) field.style.removeProperty('-webkit-text-security');
  hidden = covered ? fieldsIn(document).filter(isSecret) : [];
  for (const field of hidden) field.style.setProperty('-webkit-text-security', 'disc', 'important');
  if (covered) hideMark();
  else showMark();
}

async function answer(request: PageRequest): Promise<PageAnswer> {
  if (request.ask === 'quiet') await quiet();
  if (request.ask === 'mark') (request.shown ? showMark : hideMark)();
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
      cover(request.covered);
      return {};
    case 'link': {
      const link = elementOf(request.ref).closest('a');
      return { link: link && /^https?:/.test(link.href) ? link.href : null };
    }
    case 'outline':
      // Frames too small to hold anything are there to count visitors.
      return { lines: self !== top && (innerWidth < 40 || innerHeight < 40) ? [] : outline(topmost()) };
    case 'step':
      return { note: act(request.step, request.agreed) };
  }
}

async function respond(request: PageRequest): Promise<PageAnswer> {
  try {
    return await answer(request);
  } catch (error) {
    return error instanceof Final ? { yes: error.message } : { error: (error as Error).message };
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
