/** Asks for search results at the address that the application gives: its service, with the person's account. */

export interface SearchSettings {
  /** An address that takes `q` and `format=json` and answers { results: [{ title, url, content }] }. */
  url?: string;
  key?: string;
}

export interface Hit {
  title: string;
  url: string;
  snippet: string;
}

const TIMEOUT_MS = 20_000;
const MAX_HITS = 10;

/**
 * What the service sends is not taken on trust: each field is checked or turned into a string
 * before use.
 */
interface Body {
  results?: Record<string, unknown>[];
  error?: { message?: unknown };
}

export async function search(query: string, { url, key }: SearchSettings, request: typeof fetch = fetch): Promise<Hit[]> {
  if (!url || !URL.canParse(url)) throw new Error('There is no web search here. Pages whose address you know can still be read with web_fetch.');
  const address = new URL(url);
  // Setting replaces a `q` or `format` that the given address already has and keeps its other
  // parameters.
  address.searchParams.set('q', query);
  address.searchParams.set('format', 'json');
  const answer = await request(address, {
    headers: { accept: 'application/json', ...(key && { authorization: `Bearer ${key}` }) },
    signal: AbortSignal.timeout(TIMEOUT_MS),
  }).catch((error: Error) => {
    throw new Error(
      error.name === 'TimeoutError' ? 'The search did not answer in time.' : "The search can't be reached: this computer may have no internet connection.",
    );
  });
  // A body that isn't JSON becomes null instead of throwing, so a failed answer can still be
  // reported by its status below.
  const body = (await answer.json().catch(() => null)) as Body | null;
  if (!answer.ok) {
    const reason = body?.error?.message;
    throw new Error(typeof reason === 'string' && reason ? reason : `The search failed (status ${answer.status}).`);
  }
  const results = body?.results;
  if (!Array.isArray(results)) throw new Error('The search gave an answer that could not be read.');
  // Entries without a string as address go before the cut, so they take no place among the ten: of
  // 12 results with 3 such entries, 9 remain. Only a missing title gives way to the address; an
  // empty one stays empty.
  return results
    .filter((hit) => typeof hit?.url === 'string')
    .slice(0, MAX_HITS)
    .map((hit) => ({ title: String(hit.title ?? hit.url), url: String(hit.url), snippet: String(hit.content ?? '').slice(0, 600) }));
}
