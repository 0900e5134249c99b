/** Asks the script in a tab's page, and waits for pages to settle. */
import type { PageAnswer, PageRequest } from './page/main';
import { PRESS, REF } from './page/sign';
import type { Leave, Needs, View } from './protocol';

/** Nothing was done: the person has to be asked first. */
export class Ask extends Error {
  constructor(readonly needs: Needs) {
    super();
  }
}

const ANSWER_MS = 15_000;
const LOADING_MS = 20_000;
const LOOK_MS = 100;

export const pause = (ms: number) => new Promise<void>((resolve) => void setTimeout(resolve, ms));

const DIALOG = 'The page does not answer. It may show a message that only the person can close: ask them to look at the tab.';

/** Runs among the page's own scripts: browsers follow "javascript:" links for no other. */
function pressForPage(type: string) {
  const press = (event: Event) => {
    event.stopImmediatePropagation();
    (event.composedPath()[0] as HTMLElement).click();
  };
  addEventListener(type, press, { capture: true, once: true });
}

async function inFrames(target: chrome.scripting.InjectionTarget, request: PageRequest): Promise<{ frame: number; answer: PageAnswer }[]> {
  const run = async () => {
    const there = { target, injectImmediately: true };
    await chrome.scripting.executeScript({ ...there, files: ['page.js'] });
    if (request.ask === 'step') await chrome.scripting.executeScript({ ...there, world: 'MAIN', func: pressForPage, args: [PRESS] });
    const asking = chrome.scripting.executeScript({ ...there, func: (asked: PageRequest) => globalThis.agentVantle!(asked), args: [request] });
    // A press may close the frame that it was made in.
    return asking.catch((error: Error) => (/was removed/.test(error.message) ? [] : Promise.reject(error)));
  };
  let timer: ReturnType<typeof setTimeout> | undefined;
  const late = new Promise<never>((_resolve, reject) => {
    timer = setTimeout(() => reject(new Error(DIALOG)), ANSWER_MS);
  });
  try {
    const results = await Promise.race([run(), late]);
    // A frame that went on to its next page has nothing more to say.
    return results.map(({ frameId, result }) => ({ frame: frameId, answer: (result ?? {}) as PageAnswer }));
  } finally {
    clearTimeout(timer);
  }
}

/** "f7-12" is number 12 in frame 7. */
function placeOf(ref: string): { frame: number; ref: string } {
  const [, frame = '0', number = ref] = /^\[?(?:f(\d+)-)?(\d+)\]?$/.exec(ref.trim()) ?? [];
  return { frame: Number(frame), ref: number };
}

function unlessAsked({ site, yes, about, mayHold = false, error, ...answer }: PageAnswer): PageAnswer {
  if (site !== undefined) throw new Ask({ site });
  if (yes !== undefined) throw new Ask({ yes, ...(about && { about }), mayHold });
  if (error !== undefined) throw new Error(error);
  return answer;
}

export async function askPage(tab: number, request: PageRequest): Promise<PageAnswer> {
  const step = request.ask === 'step' ? request.step : request.ask === 'link' ? request : null;
  const place = step && 'ref' in step && step.ref !== undefined ? placeOf(step.ref) : null;
  const own = place && (request.ask === 'step' ? { ...request, step: { ...step, ref: place.ref } } : { ...request, ref: place.ref });
  const [result] = await inFrames({ tabId: tab, frameIds: [place?.frame ?? 0] }, (own ?? request) as PageRequest);
  return unlessAsked(result?.answer ?? {});
}

/** Whether something secret has its place on the page, or in a frame of it: such a page may be about to take money. */
export const hasSecrets = async (tab: number): Promise<boolean> =>
  (await inFrames({ tabId: tab, allFrames: true }, { ask: 'secrets' })).some(({ answer }) => answer.secrets !== false);

/** Takes what is secret, and every frame that isn't open to the agent, out of the picture. */
export async function coverAll(tab: number, leave: Leave, key: string): Promise<void> {
  const answers = await inFrames({ tabId: tab, allFrames: true }, { ask: 'cover', key, ...leave });
  unlessAsked(answers.find(({ frame }) => frame === 0)?.answer ?? {});
}

export const uncoverAll = (tab: number) => inFrames({ tabId: tab, allFrames: true }, { ask: 'uncover' });

/** Until the page is loaded, and nothing has moved on it for a moment. */
export async function settled(tab: number): Promise<void> {
  const end = Date.now() + LOADING_MS;
  await pause(LOOK_MS);
  while (Date.now() < end) {
    if ((await chrome.tabs.get(tab)).status === 'complete') {
      await askPage(tab, { ask: 'quiet' }).catch(() => {}); // it went on to another page, which is looked at next
      if ((await chrome.tabs.get(tab)).status === 'complete') return;
    }
    await pause(LOOK_MS);
  }
}

export async function viewOf(tab: number, { sites }: Leave): Promise<View> {
  const { url = '', title = '' } = await chrome.tabs.get(tab);
  if (!/^https?:/.test(url)) throw new Error(`This tab shows no web page (${url.split(':')[0] || 'nothing'}).`);
  const frames = await inFrames({ tabId: tab, allFrames: true }, { ask: 'outline', sites });
  const main = unlessAsked(frames.find(({ frame }) => frame === 0)?.answer ?? {});
  const lines = (main.lines ?? []).map((line) => line.replaceAll(REF, ''));
  const closed = new Set<string>();
  for (const { frame, answer } of frames) {
    if (frame === 0) continue;
    if (answer.site) closed.add(answer.site);
    if (answer.lines?.length) lines.push('Embedded part:', ...answer.lines.map((line) => line.replaceAll(REF, `f${frame}-`)));
  }
  return { tab, url, title, lines, closed: [...closed] };
}
