/*
 * Drives the catalogue transport with a stubbed fetch, so no case touches the network. `answering`
 * turns a body into a response and builds a transport around it, and `change` sends one fixed
 * mutation through that. The two tables part the answers that come back as an outcome from those
 * that make the call reject. The remaining tests look at the request itself, the deadline and the
 * digest checks on a bundle.
 */
import { expect, test, vi } from 'vitest';
import { readBundle } from './bundle';
import { createCatalogTransport } from './transport';

const id = 'aaaaaaaa-0000-4000-8000-00000000000a';
const item = { id, deleted: false, enabled: true, descriptor: { kind: 'connection' as const, provider: 'notion', scopes: [] } };
/**
 * The mutation expects revision 4, so a fitting receipt carries 5, both at its top level and in
 * its item.
 */
const mutation = { mutationId: id, expectedRevision: 4, item };
const receipt = { schemaVersion: 1, accountId: 'sam', outcome: 'saved', revision: 5, item: { ...item, revision: 5 } };
const empty = { schemaVersion: 1, accountId: 'sam', revision: 7, items: [] };

/**
 * A ready-made Response passes through untouched, a string becomes the raw body, and other values
 * are sent as JSON. With `now` fixed at 0, an expected `retryAt` is simply the wait in
 * milliseconds.
 */
function answering(body: unknown, init?: ResponseInit, deadlineMs?: number) {
  const fetchImpl = vi.fn<typeof fetch>(async () =>
    body instanceof Response ? body : new Response(typeof body === 'string' ? body : JSON.stringify(body), init),
  );
  return { fetchImpl, transport: createCatalogTransport({ site: 'https://site.example', fetchImpl, now: () => 0, deadlineMs }) };
}
const change = (body: unknown, init?: ResponseInit) => answering(body, init).transport.mutate({ key: 'av_k', accountId: 'sam', mutation });

// Waits are held between 45 s and 86,400 s: no header gives 45,000 ms and 999999 is cut to
// 86,400,000. A date is not a number, so it gives 60 s whatever it says.
test.each<[string, unknown, ResponseInit, object]>([
  ['a refused key', { error: { code: 'invalid_api_key' } }, { status: 401 }, { kind: 'auth-required' }],
  ["a proxy's page", '<html>Blocked</html>', { status: 403 }, { kind: 'unconfirmed' }],
  ['another owner', { error: 'account_changed' }, { status: 400 }, { kind: 'auth-required', code: 'account_changed' }],
  ['no time named', '', { status: 429 }, { kind: 'rate-limited', retryAt: 45_000 }],
  ['120 s', '', { status: 429, headers: { 'retry-after': '120' } }, { kind: 'rate-limited', retryAt: 120_000 }],
  ['a date', '', { status: 429, headers: { 'retry-after': 'Fri, 01 Jan 2027 00:00:00 GMT' } }, { kind: 'rate-limited', retryAt: 60_000 }],
  ['a very long time', '', { status: 429, headers: { 'retry-after': '999999' } }, { kind: 'rate-limited', retryAt: 86_400_000 }],
  ['a failing service', 'no json', { status: 503 }, { kind: 'unconfirmed' }],
  ['a known refusal', { error: 'mutation_id_reused' }, { status: 409 }, { kind: 'rejected', code: 'mutation_id_reused' }],
  ['an unknown one', { error: 'Not Found' }, { status: 404 }, { kind: 'rejected', code: 'invalid_response' }],
  ['a conflict', { error: 'catalog_conflict', snapshot: empty }, { status: 409 }, { kind: 'conflict', snapshot: empty }],
  ['a receipt', receipt, {}, { kind: 'saved', accountId: 'sam', revision: 5, item: { ...item, revision: 5 } }],
])('understands %s', async (_what, body, init, outcome) => {
  expect(await change(body, init)).toEqual(outcome);
});

// The receipt for revision 6 agrees with itself but not with the mutation, which allows only 4 +
// 1. Both floods announce or hold one byte more than 4,194,304: the first fails on its header
// although its body is two bytes, the second is counted while it is read.
test.each<[string, unknown, ResponseInit, string]>([
  ['a page', '<html>', { status: 404 }, 'JSON'],
  ['an error that looks like success', { error: 'account_changed' }, {}, 'Invalid catalog receipt'],
  ['another revision', { ...receipt, revision: 6, item: { ...receipt.item, revision: 6 } }, {}, 'Unbound catalog receipt'],
  ['another tool', { ...receipt, item: { ...receipt.item, enabled: false } }, {}, 'Unbound catalog receipt'],
  ['an announced flood', '{}', { headers: { 'content-length': '4194305' } }, 'Catalog response too large'],
  ['a flood', ' '.repeat(4_194_305), {}, 'Catalog response too large'],
])('fails on %s', async (_what, body, init, message) => {
  await expect(change(body, init)).rejects.toThrow(message);
});

test('names the account and follows no redirect', async () => {
  const { fetchImpl, transport } = answering(receipt);
  await transport.mutate({ key: 'av_k', accountId: 'sam', mutation });
  expect(fetchImpl.mock.calls[0]).toMatchObject([
    'https://site.example/api/desktop/account-sync/catalog',
    { method: 'PUT', redirect: 'error', headers: { authorization: 'Bearer av_k', 'x-account-sync-owner': 'sam' } },
  ]);
  // A key with a line break and a signal already aborted both fail before fetch is reached, so the
  // count below stays at 1.
  await expect(transport.snapshot({ key: 'av_k\nx: y' })).rejects.toThrow('Account credential required');
  await expect(transport.snapshot({ key: 'av_k', signal: AbortSignal.abort(new Error('Enough')) })).rejects.toThrow('Enough');
  expect(fetchImpl).toHaveBeenCalledTimes(1);
});

test('waits for no answer, and for no end of one, beyond its deadline', async () => {
  // `pull` never settles, so the headers arrive but the first read hangs until the 5 ms deadline
  // ends it.
  const endless = new Response(new ReadableStream({ pull: () => new Promise(() => {}) }));
  await expect(answering(endless, {}, 5).transport.snapshot({ key: 'k' })).rejects.toThrow('Catalog request timed out');
});

test('takes a skill only when all digests agree', async () => {
  const files = [{ path: 'SKILL.md', content: 'QQ==' }];
  const { bytes, sha256 } = readBundle(Buffer.from(JSON.stringify({ schemaVersion: 1, files })));
  const load = (headers: Record<string, string>, wanted = sha256) =>
    answering(new Response(new Uint8Array(bytes), { headers })).transport.downloadBundle({ key: 'k', fileId: id, sha256: wanted });
  expect(await load({ 'x-skill-bundle-sha256': sha256 })).toMatchObject({ kind: 'bundle', fileCount: 1, sha256 });
  await expect(load({})).rejects.toThrow('Bundle integrity check failed');
  // Here the header and the reference agree with each other but not with the bytes, so comparing
  // those two alone would not be enough.
  await expect(load({ 'x-skill-bundle-sha256': 'b'.repeat(64) }, 'b'.repeat(64))).rejects.toThrow('Bundle integrity check failed');
});
