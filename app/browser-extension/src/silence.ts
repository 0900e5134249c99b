/**
 * What the agent does unasked must not send anything, whatever the page makes of it. While it acts, and for a moment
 * afterwards, the browser itself holds back all requests of the tab but those that read.
 */
import { ACTING_PAGE, ACTING_REQUEST } from './addresses';
import { settled } from './pages';
import type { HeldBack } from './protocol';

const SENDING = ['post', 'put', 'patch', 'delete'] as chrome.declarativeNetRequest.RequestMethod[];
const KINDS = 'main_frame sub_frame stylesheet script image font object xmlhttprequest ping csp_report media websocket webtransport webbundle other'.split(
  ' ',
) as chrome.declarativeNetRequest.ResourceType[];
const PAGES = KINDS.slice(0, 2);
/** Pages like to wait before they save or send: for more typing, or for an "Undo". */
const AFTERWARDS_MS = 10_000;

type Where = chrome.declarativeNetRequest.RuleCondition;

const NO_TAB = -1;

interface Silenced {
  rules: number[];
  end?: ReturnType<typeof setTimeout>;
}

const acting = new RegExp(`${ACTING_PAGE}|${ACTING_REQUEST}`);

const siteOf = (address: string | undefined) => (address && URL.canParse(address) ? new URL(address).hostname.split('.').slice(-2).join('.') : '');

export type Silence = ReturnType<typeof createSilence>;

export function createSilence() {
  const silenced = new Map<number, Silenced>();
  let lastRule = 0;
  // They outlive this program, and a tab must not stay silenced.
  const cleared = chrome.declarativeNetRequest
    .getSessionRules()
    .then((rules) => chrome.declarativeNetRequest.updateSessionRules({ removeRuleIds: rules.map(({ id }) => id) }));

  async function lift(...tabs: number[]): Promise<void> {
    const found = tabs.flatMap((tab) => silenced.get(tab) ?? []);
    for (const tab of tabs) silenced.delete(tab);
    for (const { end } of found) clearTimeout(end);
    if (found.length > 0) await chrome.declarativeNetRequest.updateSessionRules({ removeRuleIds: found.flatMap(({ rules }) => rules) });
  }

  /** A page may have it sent by its site's helper in the background, which is in no tab, or from a tab that it opens for that. */
  async function silenceIn(tab: number, accomplices: Where): Promise<void> {
    const { hostname } = new URL((await chrome.tabs.get(tab)).url ?? 'about:blank');
    const places: Where[] = [{ tabIds: [tab] }, ...(/^[\w.-]+$/.test(hostname) ? [{ ...accomplices, initiatorDomains: [hostname] }] : [])];
    const block = (condition: Where): chrome.declarativeNetRequest.Rule => ({
      id: ++lastRule,
      action: { type: 'block' as chrome.declarativeNetRequest.RuleActionType },
      condition,
    });
    const addRules = places.flatMap((place) => [
      block({ ...place, requestMethods: SENDING, resourceTypes: KINDS }),
      // Some pages order and delete by what should only read.
      block({ ...place, regexFilter: ACTING_PAGE, isUrlFilterCaseSensitive: true, resourceTypes: PAGES }),
      block({ ...place, regexFilter: ACTING_REQUEST, isUrlFilterCaseSensitive: true, resourceTypes: KINDS.filter((kind) => !PAGES.includes(kind)) }),
    ]);
    const before = silenced.get(tab);
    clearTimeout(before?.end);
    silenced.set(tab, { rules: addRules.map(({ id }) => id) });
    await chrome.declarativeNetRequest.updateSessionRules({ addRules, removeRuleIds: before?.rules ?? [] });
  }

  async function begin(tab: number): Promise<void> {
    await cleared;
    const others = (await chrome.tabs.query({})).flatMap(({ id }) => (id === undefined || id === tab ? [] : [id]));
    await silenceIn(tab, { excludedTabIds: others });
  }

  async function end(tab: number): Promise<void> {
    if (!silenced.has(tab)) return;
    await silenceIn(tab, { tabIds: [NO_TAB] });
    const found = silenced.get(tab);
    if (found) found.end = setTimeout(() => void lift(tab), AFTERWARDS_MS);
  }

  chrome.webRequest.onResponseStarted.addListener(
    ({ tabId, statusCode }) => {
      // The next page is there: it was not what the agent pressed on.
      if (statusCode < 300 && statusCode !== 204 && statusCode !== 205) void lift(tabId);
    },
    { urls: ['<all_urls>'], types: ['main_frame'] },
  );

  /** Where the agent is not at work just now. */
  const idle = () => [...silenced].flatMap(([tab, { end }]) => (end ? [tab] : []));

  return {
    /** For what the person has agreed to. */
    lift: (tab: number) => lift(tab, ...idle()),
    /** For what they do themselves. */
    liftForPerson: () => lift(...idle()),
    async during<T>(tab: number, work: () => Promise<T>): Promise<{ value: T; heldBack: HeldBack | undefined }> {
      const kept = new Set<HeldBack>();
      let lost = false;
      const note = ({ tabId, type, method, error, url, initiator }: chrome.webRequest.OnErrorOccurredDetails) => {
        if (tabId !== tab || error !== 'net::ERR_BLOCKED_BY_CLIENT' || (method === 'GET' && !acting.test(url)) || type === 'ping' || type === 'csp_report')
          return;
        if (type === 'main_frame') lost = true;
        kept.add(lost || siteOf(url) === siteOf(initiator) ? 'own' : 'others');
      };
      chrome.webRequest.onErrorOccurred.addListener(note, { urls: ['<all_urls>'] });
      try {
        await begin(tab);
        const { url: page } = await chrome.tabs.get(tab);
        const value = await work();
        // In place of the page there is the browser's word that it was held back. Going back would leave out more than that.
        if (lost) {
          await chrome.tabs.update(tab, { url: page });
          await settled(tab);
        }
        return { value, heldBack: kept.has('own') ? 'own' : kept.has('others') ? 'others' : undefined };
      } finally {
        chrome.webRequest.onErrorOccurred.removeListener(note);
        await end(tab).catch(() => {}); // the tab was closed
      }
    },
  };
}
