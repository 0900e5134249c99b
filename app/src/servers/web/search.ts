/** Asks the search service that is set up; there is none built in. */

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

export async function search(query: string, { url, key }: SearchSettings, request: typeof fetch = fetch): Promise<Hit[]> {
  if (!url) {
    throw new Error(
      'Web search is not set up on this computer: it needs the setting AV_SEARCH_URL. Tell the person when that matters. Pages whose address you know can still be read with web_fetch.',
    );
  }
  if (!URL.canParse(url)) throw new Error('Web search is not set up rightly on this computer: AV_SEARCH_URL is not a web address.');
  const address = new URL(url);
  address.searchParams.set('q', query);
  address.searchParams.set('format', 'json');
  const answer = await request(address, {
    headers: { accept: 'application/json', ...(key && { authorization: `Bearer ${key}` }) },
    signal: AbortSignal.timeout(TIMEOUT_MS),
  });
  if (!answer.ok) throw new Error(`The search service answered with status ${answer.status}.`);
  const found = (await answer.json().catch(() => null)) as { results?: Record<string, unknown>[] } | null;
  const results = found?.results;
  if (!Array.isArray(results)) throw new Error('The search service gave an answer that could not be read.');
  return results
    .filter((hit) => typeof hit?.url === 'string')
    .slice(0, MAX_HITS)
    .map((hit) => ({ title: String(hit.title ?? hit.url), url: String(hit.url), snippet: String(hit.content ?? '').slice(0, 600) }));
}
