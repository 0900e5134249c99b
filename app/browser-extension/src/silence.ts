/**
 * What the agent does unasked must not send anything, whatever the page makes of it. While it acts, and for a moment
 * afterwards, the browser itself holds back all requests of the tab but those that read.
 */
import { settled } from './pages';
import type { HeldBack } from './protocol';

const SENDING = ['post', 'put', 'patch', 'delete'] as chrome.declarativeNetRequest.RequestMethod[];
const KINDS = 'main_frame sub_frame stylesheet script image font object xmlhttprequest ping csp_report media websocket webtransport webbundle other'.split(
  ' ',
) as chrome.declarativeNetRequest.ResourceType[];
/** Pages like to wait before they save or send: for more typing, or for an "Undo". */
const AFTERWARDS_MS = 10_000;

interface Silenced {
  rules: number[];
  end?: ReturnType<typeof setTimeout>;
}

const siteOf = (address: string | undefined) => (address && URL.canParse(address) ? new URL(address).hostname.split('.').slice(-2).join('.') : '');

export type Silence = ReturnType<typeof createSilence>;

export function createSilence() {
  const silenced = new Map<number, Silenced>();
  let lastRule = 0;
  // They outlive this program, and a tab must not stay silenced.
  const cleared = chrome.declarativeNetRequest
    .getSessionRules()
    .then((rules) => chrome.declarativeNetRequest.updateSessionRules({ removeRuleIds: rules.map(({ id }) => id) }));

  async function lift(tab: number): Promise<void> {
    const found = silenced.get(tab);
    if (!found) return;
    silenced.delete(tab);
    clearTimeout(found.end);
    await chrome.declarativeNetRequest.updateSessionRules({ removeRuleIds: found.rules });
  }

  async function begin(tab: number): Promise<void> {
    await cleared;
    const found = silenced.get(tab);
    if (found) {
      clearTimeout(found.end);
      found.end = undefined;
      return;
    }
    const others = (await chrome.tabs.query({})).flatMap(({ id }) => (id === undefined || id === tab ? [] : [id]));
    const { hostname } = new URL((await chrome.tabs.get(tab)).url ?? 'about:blank');
    const rule = (condition: chrome.declarativeNetRequest.RuleCondition): chrome.declarativeNetRequest.Rule => ({
      id: ++lastRule,
      action: { type: 'block' as chrome.declarativeNetRequest.RuleActionType },
      condition: { requestMethods: SENDING, resourceTypes: KINDS, ...condition },
    });
    const addRules = [rule({ tabIds: [tab] })];
    // A page may have it sent by its site's helper in the background, which is in no tab, or from a tab that it opens for that.
    if (/^[\w.-]+$/.test(hostname)) addRules.push(rule({ excludedTabIds: others, initiatorDomains: [hostname] }));
    silenced.set(tab, { rules: addRules.map(({ id }) => id) });
    await chrome.declarativeNetRequest.updateSessionRules({ addRules });
  }

  chrome.webRequest.onResponseStarted.addListener(
    ({ tabId, statusCode }) => {
      // The next page is there: it was not what the agent pressed on.
      if (statusCode < 300 && statusCode !== 204 && statusCode !== 205) void lift(tabId);
    },
    { urls: ['<all_urls>'], types: ['main_frame'] },
  );

  return {
    lift,
    /** Not while the agent itself is at work. */
    liftForPerson: (tab: number): void => void (silenced.get(tab)?.end && lift(tab)),
    async during<T>(tab: number, work: () => Promise<T>): Promise<{ value: T; heldBack: HeldBack | undefined }> {
      const kept = new Set<HeldBack>();
      let lost = false;
      const note = ({ tabId, type, method, error, url, initiator }: chrome.webRequest.OnErrorOccurredDetails) => {
        if (tabId !== tab || error !== 'net::ERR_BLOCKED_BY_CLIENT' || method === 'GET' || type === 'ping' || type === 'csp_report') return;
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
        const found = silenced.get(tab);
        if (found) found.end = setTimeout(() => void lift(tab), AFTERWARDS_MS);
      }
    },
  };
}
