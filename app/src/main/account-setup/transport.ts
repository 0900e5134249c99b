/** Speaks to the service about the account's tools. Each call is bounded in time and size, and gives a checked record or fails. */

import type { CatalogItem } from '@agent-vantle/contract';
import { isRecord } from '@agent-vantle/contract/reading';
import { sha256 as digest } from '../../base/digest';
import { decodeText, MAX_BUNDLE_BYTES, readBundle, type SkillBundle } from './bundle';
import {
  type CatalogMutation,
  type CatalogSnapshot,
  editOf,
  hasExactly,
  isAccount,
  isHash,
  isRevision,
  isUuid,
  readItem,
  readMutation,
  readSnapshot,
} from './contract';

const PATH = '/api/desktop/account-sync';
/**
 * The limits are inclusive: 4,194,304 bytes still pass and one more fails.
 */
const MAX_CATALOG_BYTES = 4 * 1024 * 1024;
const MAX_MUTATION_BYTES = 8192;
const MAX_RECEIPT_BYTES = 4096;
const DEADLINE_MS = 10_000;
const SHORTEST_WAIT_S = 45;
const LONGEST_WAIT_S = 86_400;

/**
 * Outcomes a caller is expected to handle, so they are returned. Broken input, a cancelled or late
 * call and an answer that does not fit its request are thrown instead, apart from failures while
 * reading a 401 or 403 body, which give `unconfirmed`.
 */
export type Refusal =
  | { kind: 'auth-required'; code?: string }
  | { kind: 'rate-limited'; retryAt: number }
  /** The service failed: whether it took the request is open. */
  | { kind: 'unconfirmed' }
  | { kind: 'rejected'; code: string };
export interface Saved {
  kind: 'saved';
  accountId: string;
  revision: number;
  item: CatalogItem;
}
export type BundleOutcome = ({ kind: 'bundle' } & SkillBundle) | Refusal;

export interface BundleReference {
  fileId: string;
  sha256: string;
  signal?: AbortSignal;
}

interface Call {
  key: string;
  signal?: AbortSignal;
}

/**
 * `limit` bounds the bytes of the answer, not of `body`. `owner` is sent as a header only when it
 * is given.
 */
interface Exchange extends Call {
  method?: string;
  path: string;
  owner?: string;
  body?: string | Buffer;
  limit: number;
}

interface Received {
  status: number;
  bytes: Buffer;
  headers: Headers;
}

export interface TransportOptions {
  /** The service's web site. */
  site: string;
  fetchImpl?: typeof fetch;
  deadlineMs?: number;
  now?: () => number;
}

export type CatalogTransport = ReturnType<typeof createCatalogTransport>;

const json = (bytes: Buffer): unknown => JSON.parse(decodeText(bytes));

/**
 * Only a short code of lower-case letters and underscores is passed on; other values, such as "Not
 * Found" or a nested object, become `invalid_response`. `account_changed` is singled out because
 * it calls for a new sign-in rather than a different request.
 */
function refusalOf(body: unknown): Refusal {
  const error = isRecord(body) ? body.error : undefined;
  const code = typeof error === 'string' && /^[a-z_]{1,80}$/.test(error) ? error : 'invalid_response';
  return code === 'account_changed' ? { kind: 'auth-required', code } : { kind: 'rejected', code };
}

/**
 * Gives seconds. A missing header counts as 0 and is raised to 45; text that is not a number, such
 * as an HTTP date, becomes 60. The upper bound keeps a huge value from blocking the caller for
 * more than a day.
 */
function retryAfter(header: string | null): number {
  const seconds = Number(header ?? 0);
  return Math.min(LONGEST_WAIT_S, Math.max(SHORTEST_WAIT_S, Number.isNaN(seconds) ? 60 : seconds));
}

async function readBody({ headers, body }: Response, limit: number, cancelled: Promise<never>): Promise<Buffer> {
  // A missing header reads as 0 and passes, so this is only an early exit; the count in the loop
  // is what enforces the limit.
  if (Number(headers.get('content-length')) > limit) throw new Error('Catalog response too large');
  if (!body) throw new Error('Catalog response missing');
  const reader = body.getReader();
  const chunks: Uint8Array[] = [];
  let size = 0;
  try {
    for (;;) {
      // Racing each read lets the deadline or the caller end a body that stalls halfway, even when
      // the stream itself ignores the abort.
      const { done, value } = await Promise.race([reader.read(), cancelled]);
      if (done) return Buffer.concat(chunks);
      size += value.length;
      if (size > limit) throw new Error('Catalog response too large');
      chunks.push(value);
    }
  } finally {
    reader.cancel().catch(() => {}); // already over
  }
}

function requireOwner(accountId: unknown): void {
  if (!isAccount(accountId)) throw new Error('Account identity required');
}

export function createCatalogTransport({ site, fetchImpl = fetch, deadlineMs = DEADLINE_MS, now = Date.now }: TransportOptions) {
  // Runs one exchange for the four public methods. It returns either a refusal read from the
  // status alone or nearly so, or the raw answer for the caller to interpret. One deadline covers
  // both the wait for headers and the reading of the body.
  async function request({ key, signal, method = 'GET', path, owner, body, limit }: Exchange): Promise<Received | Refusal> {
    if (!key || /[\r\n]/.test(key)) throw new Error('Account credential required');
    // Must come before the listener is added: a signal that is already aborted fires no further
    // event, so the request would go out.
    signal?.throwIfAborted();
    const own = new AbortController();
    const forward = () => own.abort(signal?.reason);
    signal?.addEventListener('abort', forward);
    const deadline = setTimeout(() => own.abort(new Error('Catalog request timed out')), deadlineMs);
    // This promise can only reject, so it can be raced against every step. The abort in `finally`
    // rejects it even after a good answer, and without the empty catch below Node would report an
    // unhandled rejection.
    const cancelled = new Promise<never>((_resolve, reject) => {
      own.signal.addEventListener('abort', () => reject(own.signal.reason ?? new Error('Catalog request cancelled')));
    });
    cancelled.catch(() => {}); // nobody may be waiting any more
    try {
      const headers = {
        authorization: `Bearer ${key}`,
        ...(owner !== undefined && { 'x-account-sync-owner': owner }),
        ...(body !== undefined && { 'content-type': 'application/json' }),
      };
      // With `redirect: 'error'` a redirect fails the call, so the request and its key are not
      // sent on to another address.
      const asked = fetchImpl(site + PATH + path, { method, headers, body: body as RequestInit['body'], redirect: 'error', signal: own.signal });
      const response = await Promise.race([asked, cancelled]);
      const { status } = response;
      if (status === 401 || status === 403) {
        // A refused key ends every sign-in on this computer: a proxy's page on the way there must not.
        const body = await readBody(response, limit, cancelled)
          .then(json)
          .catch(() => null);
        return isRecord(body) && 'error' in body ? { kind: 'auth-required' } : { kind: 'unconfirmed' };
      }
      if (status === 429) return { kind: 'rate-limited', retryAt: now() + retryAfter(response.headers.get('retry-after')) * 1000 };
      if (status >= 500) return { kind: 'unconfirmed' };
      // The body must be awaited inside the `try`, because `finally` clears the deadline and
      // aborts the transfer.
      return { status, headers: response.headers, bytes: await readBody(response, limit, cancelled) };
    } finally {
      clearTimeout(deadline);
      signal?.removeEventListener('abort', forward);
      own.abort(); // no transfer outlives its call
    }
  }

  return {
    async snapshot(call: Call): Promise<{ kind: 'snapshot'; snapshot: CatalogSnapshot } | Refusal> {
      const answer = await request({ ...call, path: '/catalog', limit: MAX_CATALOG_BYTES });
      // Only refusals have a `kind`; a received answer has `status`, `headers` and `bytes`.
      if ('kind' in answer) return answer;
      const body = json(answer.bytes);
      return answer.status === 200 ? { kind: 'snapshot', snapshot: readSnapshot(body) } : refusalOf(body);
    },

    async mutate({
      accountId,
      mutation,
      ...call
    }: Call & { accountId: string; mutation: CatalogMutation }): Promise<Saved | { kind: 'conflict'; snapshot: CatalogSnapshot } | Refusal> {
      requireOwner(accountId);
      // The checked form is what gets sent and what the receipt is later compared with, not the
      // caller's object.
      const sent = readMutation(mutation);
      const text = JSON.stringify(sent);
      if (Buffer.byteLength(text) > MAX_MUTATION_BYTES) throw new Error('Catalog mutation too large');
      const answer = await request({ ...call, method: 'PUT', path: '/catalog', owner: accountId, body: text, limit: MAX_CATALOG_BYTES });
      if ('kind' in answer) return answer;
      const body = json(answer.bytes);
      // Has to precede the general refusal, which would turn the conflict into a plain `rejected`
      // and lose the snapshot.
      if (answer.status === 409 && isRecord(body) && body.error === 'catalog_conflict') return { kind: 'conflict', snapshot: readSnapshot(body.snapshot) };
      if (answer.status !== 200) return refusalOf(body);
      const isReceipt = hasExactly(body, ['schemaVersion', 'accountId', 'outcome', 'revision', 'item']);
      if (!isReceipt || body.schemaVersion !== 1 || body.accountId !== accountId || body.outcome !== 'saved' || !isRevision(body.revision))
        throw new Error('Invalid catalog receipt');
      const { revision } = body;
      const item = readItem(body.item);
      // Ties the receipt to this very change: with `expectedRevision` 4, both revisions must be 5
      // and the item must match what was sent. Comparing JSON text depends on key order, so
      // `editOf` and `readMutation` must yield their keys in the same order.
      const isOurs = item.revision === revision && revision === sent.expectedRevision + 1 && JSON.stringify(editOf(item)) === JSON.stringify(sent.item);
      if (!isOurs) throw new Error('Unbound catalog receipt');
      return { kind: 'saved', accountId, revision, item };
    },

    async downloadBundle({ fileId, sha256, ...call }: Call & BundleReference): Promise<BundleOutcome> {
      if (!isUuid(fileId) || !isHash(sha256)) throw new Error('Invalid bundle reference');
      const answer = await request({ ...call, path: `/bundles/${fileId}`, limit: MAX_BUNDLE_BYTES });
      if ('kind' in answer) return answer;
      if (answer.status !== 200) return refusalOf(json(answer.bytes));
      // The bytes and the header must each match the digest the caller asked for. This runs before
      // the bundle is parsed, and a missing header is null and fails.
      if (digest(answer.bytes) !== sha256 || answer.headers.get('x-skill-bundle-sha256') !== sha256) throw new Error('Bundle integrity check failed');
      return { kind: 'bundle', ...readBundle(answer.bytes) };
    },

    async uploadBundle({
      accountId,
      bytes,
      ...call
    }: Call & { accountId: string; bytes: Uint8Array }): Promise<{ kind: 'uploaded'; fileId: string; sha256: string; fileCount: number } | Refusal> {
      requireOwner(accountId);
      // Body, digest and file count come from one reading, so the receipt can be held against
      // exactly what was sent.
      const { bytes: body, sha256, fileCount } = readBundle(bytes);
      const answer = await request({ ...call, method: 'POST', path: '/bundles', owner: accountId, body, limit: MAX_RECEIPT_BYTES });
      if ('kind' in answer) return answer;
      const receipt = json(answer.bytes);
      if (answer.status !== 201) return refusalOf(receipt);
      const isReceipt = hasExactly(receipt, ['schemaVersion', 'accountId', 'fileId', 'sha256', 'fileCount']);
      const isOurs =
        isReceipt && receipt.schemaVersion === 1 && receipt.accountId === accountId && receipt.sha256 === sha256 && receipt.fileCount === fileCount;
      // The file id is the one value the service chooses here, so its form is checked rather than
      // its content.
      if (!isOurs || !isUuid(receipt.fileId)) throw new Error('Invalid bundle receipt');
      return { kind: 'uploaded', fileId: receipt.fileId, sha256, fileCount };
    },
  };
}
