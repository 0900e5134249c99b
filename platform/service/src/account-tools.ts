/** The tools that an account keeps for its computers: a list in which each change names the revision it was made on, and private skills. */
import { createHash, randomUUID } from 'node:crypto';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { accountOf } from './account-api';
import { type Accounts, findAccount } from './accounts';
import { type Answer, type Call, type Handler, Refused } from './http';
import { saveJson } from './saved';

const PATH = '/api/desktop/account-sync';
/**
 * Deleted items stay in the list and count too. At the limit a known item can still be changed; a
 * new one is refused.
 */
const MOST_ITEMS = 500;
/**
 * Matches lower-case hex digits and hyphens alone, so an id that passes can serve as a file name
 * without naming another folder.
 */
const UUID = /^[0-9a-f]{8}-[0-9a-f]{4}-[1-5][0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/;

interface Item {
  id: string;
  deleted: boolean;
  enabled: boolean;
  descriptor: { kind: string; [field: string]: unknown } | null;
}

/**
 * `expectedRevision` is the revision of the account's whole list, not that of the item.
 */
interface Change {
  mutationId: string;
  expectedRevision: number;
  item: Item;
}

/**
 * `revision` goes up by one with each saved change, and an item carries the revision at which it
 * was last saved.
 */
interface Kept {
  revision: number;
  items: (Item & { revision: number })[];
  /** By mutation id: a request that comes again gets the same answer. */
  receipts: Record<string, { change: string; receipt: object }>;
}

/** A tool as a test has it appear, as if it came from another computer or from the web site. */
export interface ToolChange extends Partial<Item> {
  account: string;
  /** Makes it a private skill of these files, by path. */
  files?: Record<string, string>;
  name?: string;
}

const digest = (bytes: string) => createHash('sha256').update(bytes).digest('hex');
const refused = (status: number, error: string, more = {}): Answer => ({ status, json: { error, ...more } });

/**
 * The type is a mere claim about parsed JSON, so each field is tested. A missing item becomes `{}`
 * and fails the tests instead of throwing.
 */
function isValid({ mutationId, expectedRevision, item }: Change): boolean {
  const { id, deleted, enabled, descriptor } = item ?? {};
  // A deleted item must be switched off and have no descriptor; one that is not deleted needs a
  // descriptor with a kind.
  const isWhole = typeof enabled === 'boolean' && (deleted === true ? !enabled && descriptor === null : deleted === false && Boolean(descriptor?.kind));
  return isWhole && UUID.test(mutationId) && UUID.test(id) && Number.isSafeInteger(expectedRevision) && expectedRevision >= 0;
}

/**
 * The file is read once, here. After that `kept` is what requests read, and `save` writes it out
 * after each change.
 */
export function createAccountTools(accounts: Accounts, data: string) {
  const file = join(data, 'account-tools.json');
  const folder = join(data, 'skill-bundles');
  let kept: Record<string, Kept> = {};
  try {
    kept = JSON.parse(readFileSync(file, 'utf8'));
  } catch {
    // Nobody has a tool yet.
  }
  // The empty record is not stored, so reading an account's list leaves no trace; its entry
  // appears with the first save.
  const of = (account: string): Kept => kept[account] ?? { revision: 0, items: [], receipts: {} };

  function save(account: string, next: Kept): void {
    kept[account] = next;
    saveJson(file, kept);
  }

  function snapshot(accountId: string) {
    const { revision, items } = of(accountId);
    return { schemaVersion: 1, accountId, revision, items };
  }

  // The order of the checks matters. A repeated request names a revision that its own first run
  // has made old, so the receipt must be looked up before the revision is compared. Revoked items
  // and changed kinds are also reported ahead of a stale revision, because reading the list again
  // would not help there.
  function put(accountId: string, change: Change): Answer {
    // Compared as text later, so the same fields in another order count as a different change.
    const text = JSON.stringify(change);
    const { mutationId, expectedRevision, item } = change;
    const { revision, items, receipts } = of(accountId);
    const known = receipts[mutationId];
    if (known) return known.change === text ? { json: known.receipt } : refused(409, 'mutation_id_reused');
    const current = items.find(({ id }) => id === item.id);
    // Deleting is final for an id, though deleting it once more is accepted and raises the
    // revision again.
    if (current?.deleted && !item.deleted) return refused(409, 'catalog_item_revoked');
    if (current?.descriptor && item.descriptor && current.descriptor.kind !== item.descriptor.kind) return refused(409, 'catalog_kind_changed');
    // The snapshot comes along so that the sender can redo its change on the current list without
    // another request.
    if (expectedRevision !== revision) return refused(409, 'catalog_conflict', { snapshot: snapshot(accountId) });
    if (!current && items.length >= MOST_ITEMS) return refused(409, 'catalog_full');
    // Taken field by field, so that extra fields of the request do not get into the list.
    const { id, deleted, enabled, descriptor } = item;
    // With the list at revision 4, both the item and the list become 5.
    const saved = { id, revision: revision + 1, deleted, enabled, descriptor };
    const receipt = { schemaVersion: 1, accountId, outcome: 'saved', revision: saved.revision, item: saved };
    save(accountId, {
      revision: saved.revision,
      items: [...items.filter((other) => other.id !== id), saved],
      receipts: { ...receipts, [mutationId]: { change: text, receipt } },
    });
    // Success carries no status; the control 'POST /account-tools' tells it from a refusal by
    // that.
    return { json: receipt };
  }

  // Each call writes a new file under a random id, even for text that is already kept; equal texts
  // share just the digest.
  function keepBundle(accountId: string, text: string) {
    const [fileId, sha256] = [randomUUID(), digest(text)];
    mkdirSync(join(folder, accountId), { recursive: true, mode: 0o700 });
    writeFileSync(join(folder, accountId, fileId), text, { mode: 0o600 });
    return { fileId, sha256 };
  }

  function isOwner(call: Call, accountId: string): boolean {
    return call.request.headers['x-account-sync-owner'] === accountId;
  }

  // Writes the response itself, since the body is the stored bytes and not an `Answer`; hence the
  // undefined result.
  function getBundle(call: Call): undefined {
    const { id } = accountOf(accounts, call);
    const fileId = call.url.pathname.split('/').pop()!;
    // Tested before the id becomes part of a path. The folder is the caller's own, so a bundle of
    // another account gives the same 404.
    if (!UUID.test(fileId)) throw new Refused(404, 'bundle_unknown', 'bundle_unknown');
    let bytes: Buffer;
    try {
      bytes = readFileSync(join(folder, id, fileId));
    } catch {
      throw new Refused(404, 'bundle_unknown', 'bundle_unknown');
    }
    call.response.writeHead(200, { 'content-type': 'application/json', 'x-skill-bundle-sha256': digest(bytes.toString()) }).end(bytes);
  }

  return {
    // The path ends in a file id, so it cannot be a fixed key in `routes`.
    handlerOf: (path: string): Handler | undefined => (path.startsWith(`${PATH}/bundles/`) ? getBundle : undefined),

    routes: {
      [`GET ${PATH}/catalog`]: (call) => ({ json: snapshot(accountOf(accounts, call).id) }),
      async [`PUT ${PATH}/catalog`](call) {
        const { id } = accountOf(accounts, call);
        // Compared before the body is read, so nothing is changed when key and header name
        // different accounts.
        if (!isOwner(call, id)) return refused(409, 'account_changed');
        const change = (await call.json()) as Change;
        return isValid(change) ? put(id, change) : refused(400, 'change_invalid');
      },
      async [`POST ${PATH}/bundles`](call) {
        const { id } = accountOf(accounts, call);
        if (!isOwner(call, id)) return refused(409, 'account_changed');
        const bundle = (await call.json()) as { files?: unknown[] };
        if (!Array.isArray(bundle.files)) return refused(400, 'bundle_invalid');
        // Sent in its one form, which this gives back byte for byte.
        const stored = keepBundle(id, JSON.stringify(bundle));
        return { status: 201, json: { schemaVersion: 1, accountId: id, ...stored, fileCount: bundle.files.length } };
      },
    } satisfies Record<string, Handler>,

    controls: {
      async 'POST /account-tools'(call) {
        const { account, files, name = 'skill', id = randomUUID(), ...change } = (await call.json()) as ToolChange;
        const accountId = findAccount(account)?.id;
        if (!accountId) throw new Refused(400, 'account_unknown');
        // Nothing is awaited from here to `put`, so this revision is still the current one there
        // and cannot conflict.
        const { revision, items } = of(accountId);
        const current = items.find((item) => item.id === id);
        // A change that names neither a descriptor nor files keeps the one the tool has.
        let { descriptor = current?.descriptor ?? null } = change;
        if (files) {
          // Sorted by path, so the same files given in another order produce the same text and
          // digest.
          const entries = Object.entries(files).sort(([a], [b]) => (a < b ? -1 : 1));
          const bundle = { schemaVersion: 1, files: entries.map(([path, text]) => ({ path, content: Buffer.from(text).toString('base64') })) };
          descriptor = { kind: 'skill', name, source: { type: 'private-bundle', ...keepBundle(accountId, JSON.stringify(bundle)) } };
        }
        // `enabled` does not fall back to the current value: leaving it out switches a tool on
        // unless it is being deleted.
        const { deleted = false, enabled = !deleted } = change;
        const item = { id, deleted, enabled, descriptor: deleted ? null : descriptor };
        const answer = put(accountId, { mutationId: randomUUID(), expectedRevision: revision, item });
        if (answer.status) throw new Refused(answer.status, 'tool_refused', JSON.stringify(answer.json));
        return { json: { ok: true, id } };
      },
    } satisfies Record<string, Handler>,
  };
}
