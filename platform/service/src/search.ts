/** `/v1/search`: web search with the person's account. Here it asks a search address of one's own, and is missing without one. */
import { accountOf } from './account-api';
import type { Accounts } from './accounts';
import { type Handler, Refused } from './http';

/**
 * `ownSearch` builds this from the environment, and `startService` hands it to `searchHandler`;
 * null in its place means that there is no web search.
 */
export interface OwnSearch {
  /** Takes `q` and `format=json` and answers { results: [{ title, url, content }] }. */
  url: string;
  key: string;
}

const TIMEOUT_MS = 15_000;

export function ownSearch(env: NodeJS.ProcessEnv): OwnSearch | null {
  const url = env.AV_SERVICE_SEARCH_URL?.trim();
  if (!url) return null;
  if (!/^https?:\/\//i.test(url) || !URL.canParse(url)) throw new Error('AV_SERVICE_SEARCH_URL is not an address that begins with http:// or https://.');
  return { url, key: env.AV_SERVICE_SEARCH_KEY?.trim() ?? '' };
}

export function searchHandler(accounts: Accounts, own: OwnSearch | null): Handler {
  return async (call) => {
    // Comes before the account check, so a service without search answers 404 even to a caller who
    // isn't signed in.
    if (!own) throw new Refused(404, 'not_found', 'There is no web search here.');
    accountOf(accounts, call);
    const query = call.url.searchParams.get('q')?.trim();
    if (!query) throw new Refused(400, 'request_incomplete', 'A search needs its words in "q".');
    // Made anew for each request, because `set` changes it. Other parameters in the configured
    // address stay; its own `q` or `format` would be replaced.
    const address = new URL(own.url);
    address.searchParams.set('q', query);
    address.searchParams.set('format', 'json');
    const failed = (why: string) => new Refused(502, 'own_model', `The search address in AV_SERVICE_SEARCH_URL ${why}.`);
    // The time limit also covers reading the body: if it runs out there, the JSON below becomes
    // null and counts as no results.
    const answer = await fetch(address, {
      headers: { accept: 'application/json', ...(own.key && { authorization: `Bearer ${own.key}` }) },
      signal: AbortSignal.timeout(TIMEOUT_MS),
    }).catch(() => {
      throw failed("can't be reached");
    });
    if (!answer.ok) throw failed(`answered with status ${answer.status}`);
    const found = (await answer.json().catch(() => null)) as { results?: unknown } | null; // said below
    if (!Array.isArray(found?.results)) throw failed('gave no results in JSON');
    return { json: { results: found.results } };
  };
}
