/** The account's preferences, shared by its computers: each change names the revision that it was based on. */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { accountOf } from './account-api';
import type { Accounts } from './accounts';
import type { Answer, Handler } from './http';
import { saveJson } from './saved';

const PATH = '/api/desktop/account-sync/preferences';
const APPEARANCES: unknown[] = ['system', 'light', 'dark'];

interface Change {
  appearance: string;
  expectedRevision: number;
  mutationId: string;
}

interface Kept {
  revision: number;
  appearance: string;
  /** By mutation id: what was changed, so that a repeated request is known as one. */
  changes: Record<string, Change>;
}

export function preferenceRoutes(accounts: Accounts, data: string): Record<string, Handler> {
  const file = join(data, 'preferences.json');
  // Filled from the file once; afterwards requests are answered from memory and the file is
  // rewritten after a change.
  let kept: Record<string, Kept> = {};
  try {
    kept = JSON.parse(readFileSync(file, 'utf8'));
  } catch {
    // Nobody has chosen anything yet.
  }
  // An account without an entry counts as revision 0, so its first change has to expect 0.
  const of = (account: string): Kept => kept[account] ?? { revision: 0, appearance: 'system', changes: {} };
  const snapshot = (accountId: string) => {
    const { revision, appearance } = of(accountId);
    return { schemaVersion: 1, accountId, revision, preferences: { appearance } };
  };
  const refused = (status: number, error: string, more = {}): Answer => ({ status, json: { error, ...more } });

  return {
    [`GET ${PATH}`]: (call) => ({ json: snapshot(accountOf(accounts, call).id) }),
    async [`PUT ${PATH}`](call) {
      const { id } = accountOf(accounts, call);
      const { appearance, expectedRevision, mutationId } = (await call.json()) as Change;
      if (call.request.headers['x-account-sync-owner'] !== id) return refused(409, 'account_changed');
      if (!APPEARANCES.includes(appearance) || !Number.isSafeInteger(expectedRevision) || !/^[0-9a-f-]{36}$/.test(mutationId))
        return refused(400, 'change_invalid');
      const { revision, changes } = of(id);
      // Rebuilt with three fields in a fixed order: extras from the body are dropped, and the
      // comparison by JSON text below depends on that order.
      const change = { appearance, expectedRevision, mutationId };
      const known = changes[mutationId];
      // Comes before the revision test, because a repeated request still names the old revision.
      // One that expected 3 and was stored as 4 gets the snapshot when sent again, not a conflict.
      if (known) return JSON.stringify(known) === JSON.stringify(change) ? { json: snapshot(id) } : refused(409, 'mutation_id_reused');
      if (expectedRevision !== revision) return refused(409, 'sync_conflict', { snapshot: snapshot(id) });
      // No `await` stands between reading the revision and storing the next, so two requests can't
      // both build on the same one.
      kept[id] = { revision: revision + 1, appearance, changes: { ...changes, [mutationId]: change } };
      saveJson(file, kept);
      return { json: snapshot(id) };
    },
  };
}
