/** The picture calls of the person's account. The application writes down where they are answered once the engine is up. */
import { readFileSync } from 'node:fs';
import { request } from 'undici';

const PATIENCE_MS = 190_000;
const NOT_YET = 'The picture service can not be reached yet. Try again in a moment.';

export interface FoundPicture {
  id: string;
  provider: string;
  imageUrl: string;
  width: number;
  height: number;
  title?: string;
  creator?: string;
  license?: string;
  requiresAttribution?: boolean;
  attribution?: { text?: string };
}

export interface Pictures {
  items: FoundPicture[];
  note?: string;
}

/**
 * Reads the file anew for each call, so an address written after this process started is found. A
 * file that can't be read or parsed, or that holds no proxy text, ends in the same message.
 */
function state(): { proxy: string; key?: string } {
  try {
    const found = JSON.parse(readFileSync(process.env.AV_MEDIA_STATE ?? '', 'utf8'));
    if (typeof found?.proxy === 'string') return found;
  } catch {
    // Said below.
  }
  throw new Error(NOT_YET);
}

export async function askPictures<T>(call: 'search' | 'select' | 'quota' | 'generate', { query, body }: { query?: object; body?: object } = {}): Promise<T> {
  const { proxy, key } = state();
  const address = new URL(`/av/media/${call}`, proxy);
  // Values left undefined are skipped, since String would send the word "undefined".
  for (const [name, value] of Object.entries(query ?? {})) if (value !== undefined) address.searchParams.set(name, String(value));
  const answer = await request(address, {
    method: body ? 'POST' : 'GET',
    headers: { accept: 'application/json', ...(key && { 'x-av-media-key': key }), ...(body && { 'content-type': 'application/json' }) },
    body: body && JSON.stringify(body),
    headersTimeout: PATIENCE_MS,
    bodyTimeout: PATIENCE_MS,
  }).catch(() => {
    // Covers a refused connection and a wait for headers that ran out; an answer with a bad status
    // does not come here.
    throw new Error(NOT_YET);
  });
  // A body that is not JSON becomes null, so a failed status is still reported by its number, and
  // a 200 without readable JSON is an error as well.
  const found = (await answer.body.json().catch(() => null)) as { error?: { message?: string } } | null; // judged by its status
  if (answer.statusCode !== 200 || !found) throw new Error(found?.error?.message ?? `The picture service answered with status ${answer.statusCode}.`);
  return found as T;
}
