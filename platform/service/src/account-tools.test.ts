import { createHash, randomUUID } from 'node:crypto';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { createAccountTools } from './account-tools';
import { type Accounts, findAccount } from './accounts';
import type { Answer, Call, Handler } from './http';

const PATH = '/api/desktop/account-sync';
const data = mkdtempSync(join(tmpdir(), 'service-tools-'));
const accounts = { ofKey: (key: string) => findAccount(key.replace('av_', '')) ?? null } as Accounts;
const notion = { kind: 'connection', provider: 'notion', scopes: [] };

/**
 * The key is that of `paid` each time; `owner` changes just the header, so 'pro' makes the two
 * disagree.
 */
async function ask(route: 'GET catalog' | 'PUT catalog' | 'POST bundles', body?: object, owner = 'paid') {
  const [method, path] = route.split(' ');
  const routes: Record<string, Handler> = createAccountTools(accounts, data).routes;
  const headers = { authorization: 'Bearer av_paid', 'x-account-sync-owner': owner };
  const { status = 200, json } = (await routes[`${method} ${PATH}/${path}`]!({ request: { headers }, json: async () => body } as unknown as Call)) as Answer;
  return { status, json: json as Record<string, unknown> };
}

test('keeps the list of tools by its rules, also from one run to the next', async () => {
  const id = randomUUID();
  const item = { id, deleted: false, enabled: true, descriptor: notion };
  const change = { mutationId: randomUUID(), expectedRevision: 0, item };
  // Starts from a change that fits revision 1 under a new mutation id, so a refusal comes from the
  // patch alone.
  const put = (patch: object, owner?: string) => ask('PUT catalog', { ...change, mutationId: randomUUID(), expectedRevision: 1, ...patch }, owner);
  const error = async (answer: ReturnType<typeof put>) => (await answer).json.error;

  const saved = await ask('PUT catalog', change);
  expect(saved.json).toEqual({ schemaVersion: 1, accountId: 'paid', outcome: 'saved', revision: 1, item: { ...item, revision: 1 } });
  expect(await ask('PUT catalog', change)).toEqual(saved);
  // The id is the first one, but the expected revision is now 1 and not 0, so the text differs
  // from the kept one.
  expect(await error(put({ mutationId: change.mutationId }))).toBe('mutation_id_reused');
  expect(await error(put({ expectedRevision: 0 }))).toBe('catalog_conflict');
  expect(await error(put({}, 'pro'))).toBe('account_changed');
  expect(await error(put({ item: { ...item, descriptor: { kind: 'plugin', catalogId: 'x' } } }))).toBe('catalog_kind_changed');
  expect(await error(put({ item: { ...item, descriptor: null } }))).toBe('change_invalid');
  // Deleting raises the revision to 2, which the next step has to name.
  expect((await put({ item: { id, deleted: true, enabled: false, descriptor: null } })).status).toBe(200);
  expect(await error(put({ expectedRevision: 2 }))).toBe('catalog_item_revoked');
  expect((await ask('GET catalog')).json).toMatchObject({ revision: 2, items: [{ id, deleted: true }] });
});

test('names a private skill by the digest of what was sent', async () => {
  const bundle = { schemaVersion: 1, files: [{ path: 'SKILL.md', content: 'QQ==' }] };
  const sha256 = createHash('sha256').update(JSON.stringify(bundle)).digest('hex');
  expect(await ask('POST bundles', bundle)).toMatchObject({ status: 201, json: { sha256, fileCount: 1 } });
});
