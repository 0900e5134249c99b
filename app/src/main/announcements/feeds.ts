/** Where announcements come from: the service, and a file that whoever runs this computer may put beside the settings. */

import { readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { record } from '@agent-vantle/contract/reading';
import { responseBody } from '../http-body';

const LARGEST = 256 * 1024;
const MOST_ROWS = 50;
const PATIENCE_MS = 3000;
const FRESH_MS = 120_000;
const RETRY_MS = 30_000;

export function readLocal(home: string): unknown[] {
  const file = join(home, 'announcements.json');
  try {
    const items = statSync(file).size > LARGEST ? null : record(JSON.parse(readFileSync(file, 'utf8'))).items;
    return Array.isArray(items) ? items : [];
  } catch {
    // Hardly anybody has one.
    return [];
  }
}

/** A change of the terms says from when on it holds. */
function withDate(row: unknown): unknown {
  const { effectiveAt, body } = record(row);
  const time = typeof effectiveAt === 'string' ? Date.parse(effectiveAt) : Number.NaN;
  if (Number.isNaN(time)) return row;
  const date = new Intl.DateTimeFormat(undefined, { dateStyle: 'long' }).format(time);
  return { ...(row as object), body: `${typeof body === 'string' ? body : ''}\nEffective ${date}` };
}

/** Never rejects: while the service can't be asked, its last answer counts. */
export function createRemoteFeed({ site, fetchImpl, now = Date.now }: { site: string; fetchImpl: typeof fetch; now?: () => number }): () => Promise<unknown[]> {
  let items: unknown[] = [];
  let validUntil = 0;
  let reading: Promise<unknown[]> | null = null;

  async function read(): Promise<unknown[]> {
    try {
      const request = { headers: { accept: 'application/json' }, redirect: 'error', signal: AbortSignal.timeout(PATIENCE_MS) } as const;
      const response = await fetchImpl(`${site}/api/announcements`, request);
      const body = response.ok ? await responseBody(response, LARGEST) : null;
      if (!body) throw new Error('no feed');
      const answer = record(JSON.parse(body.toString('utf8')));
      if (!Array.isArray(answer.items)) throw new Error('no list');
      items = answer.items.slice(0, MOST_ROWS).map(withDate);
      validUntil = now() + FRESH_MS;
    } catch {
      validUntil = now() + RETRY_MS;
    }
    return items;
  }

  return async () => {
    if (now() < validUntil) return items;
    reading ??= read().finally(() => {
      reading = null;
    });
    return reading;
  };
}
