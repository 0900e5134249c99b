/** Computers of one account around one service, on real folders. */
import { createHash, randomUUID } from 'node:crypto';
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, renameSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import type { CatalogEdit, CatalogItem, SkillDescriptor, ToolDescriptor } from '@agent-vantle/contract';
import { withLinks } from '@agent-vantle/system/testing';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import type { OAuthProxyRow } from '../connectors/oauth';
import { createServerList } from '../connectors/server-list';
import { changes as onDisk } from '../skills/disk';
import { skillFingerprint } from '../skills/fingerprint';
import { createSkillsFolder } from '../skills/folder';
import { readBundle } from './bundle';
import type { CustodyOptions } from './custody';
import { createCatalogApp } from './facade';
import { mappedName } from './ownership';
import { createCatalogTransport } from './transport';

/** Counts down to the moment in which the process is killed: from then on nothing reaches the disk. */
const power = vi.hoisted(() => {
  // With no limit set, `left` is infinite and stays so when 1 is taken away, so ordinary tests
  // never run out. After `cut(2)` two steps pass and the third throws. `isOff` is true only once a
  // step was refused: work that needs exactly two steps ends with `left` at 0 and counts as
  // finished.
  let left = Number.POSITIVE_INFINITY;
  return {
    cut: (steps: number) => (left = steps),
    restore: () => (left = Number.POSITIVE_INFINITY),
    isOff: () => left < 0,
    use() {
      // The count keeps falling below zero, so after the first refusal the later steps are refused
      // too, until `restore` is called. Code that catches the error and tries again gets no
      // further.
      left -= 1;
      if (left < 0) throw new Error('The power is off');
    },
  };
});
vi.mock('../../base/atomic-file', () => ({
  /** Without the wait for the disk. */
  writeAtomic(path: string, text: string) {
    // Counted before the folder is made, so a refused write leaves neither a temporary file nor a
    // changed target. A whole atomic write is one step: the file is either the old one or the new
    // one.
    power.use();
    mkdirSync(dirname(path), { recursive: true });
    writeFileSync(`${path}.tmp`, text);
    renameSync(`${path}.tmp`, path);
  },
}));
/**
 * The skills folder gets these wrapped functions in place of the real ones. A step is taken before
 * the real change runs, so a cut falls between two changes and not inside one.
 */
const changes = Object.fromEntries(
  Object.entries(onDisk).map(([name, change]) => [
    name,
    (...args: never[]) => {
      // `write` passes through without being counted at this place; the other changes cost one
      // step per call.
      if (name !== 'write') power.use();
      return (change as (...args: never[]) => unknown)(...args);
    },
  ]),
) as unknown as typeof onDisk;

const digest = (data: string | Buffer) => createHash('sha256').update(data).digest('hex');
const ID = 'aaaaaaaa-0000-4000-8000-00000000000a';
const notion: ToolDescriptor = { kind: 'connection', provider: 'notion', scopes: [] };

/**
 * A service in memory. Revisions count per account, bundles are found by file id, and receipts by
 * mutation id. Its switches are read at the moment of a request, so a test can flip them between
 * two calls of the same app.
 */
function createService() {
  const accounts = new Map<string, { revision: number; items: CatalogItem[] }>();
  const bundles = new Map<string, Buffer>();
  const receipts = new Map<string, object>();
  // An account comes into being when it is first asked for, with revision 0 and no items. That is
  // why a key such as `kim`, which no test sets up, gets an empty catalog and not an error.
  const of = (key: string) => {
    if (!accounts.has(key)) accounts.set(key, { revision: 0, items: [] });
    return accounts.get(key)!;
  };
  const snapshot = (key: string) => ({ schemaVersion: 1, accountId: key, ...of(key) });
  const service = {
    key: 'sam',
    offline: false,
    losesAnswers: false,
    /** What another computer does right before a change arrives. */
    overtake: () => {},
    /** As another computer or the web site does it. */
    put(edit: Partial<CatalogEdit>, key = 'sam') {
      const account = of(key);
      // `enabled` follows from `deleted` unless it is given: `put({ deleted: true })` is also
      // switched off, and `put({})` is switched on.
      const { id = ID, deleted = false, enabled = !deleted } = edit;
      // An edit without a descriptor keeps the one that the item has, and a new item becomes a
      // Notion connection. So `put({ enabled: false })` switches off what is there without naming
      // it again.
      const descriptor = deleted ? null : (edit.descriptor ?? account.items.find((item) => item.id === id)?.descriptor ?? notion);
      // One counter serves the whole account, and the item takes its new value. On an empty
      // account `put({})` gives item and account revision 1, and `put({ enabled: false })` then
      // moves both to 2.
      account.revision += 1;
      // A deleted item stays in the list with a null descriptor, so that other computers can learn
      // of the deletion. The item that was changed moves to the end, where the next line picks it
      // up.
      account.items = [...account.items.filter((item) => item.id !== id), { id, revision: account.revision, deleted, enabled, descriptor }];
      return account.items.at(-1)!;
    },
    // Only stores the bundle and describes it; no catalog changes until the result is given to
    // `put`. The bytes go through the app's own `readBundle`, so the hash in the descriptor is the
    // one that belongs to the stored form.
    skill(name: string, text: string): ToolDescriptor {
      const content = Buffer.from(`---\nname: ${name}\ndescription: Test\n---\n${text}`).toString('base64');
      const { bytes, sha256 } = readBundle(Buffer.from(JSON.stringify({ schemaVersion: 1, files: [{ path: 'SKILL.md', content }] })));
      const fileId = randomUUID();
      bundles.set(fileId, bytes);
      return { kind: 'skill', name, source: { type: 'private-bundle', fileId, sha256 } };
    },
    items: (key = 'sam') => of(key).items,
    fetch: (async (input, { method = 'GET', headers, body } = {}) => {
      const path = new URL(String(input)).pathname;
      // The key doubles as the account id: whoever sends `Bearer sam` reads and changes the
      // account `sam`. A request without this header throws here.
      const key = new Headers(headers).get('authorization')!.replace('Bearer ', '');
      // Fails as `fetch` does without a network: it rejects, and no status code comes back. It
      // stands before everything else, so an offline request changes nothing in the service.
      if (service.offline) throw new TypeError('fetch failed');
      // The last part of the path is tried as a file id. This has to come before the plain GET
      // below, which would answer a download with the catalog.
      const bundle = bundles.get(path.split('/').at(-1)!);
      if (bundle) return new Response(new Uint8Array(bundle), { headers: { 'x-skill-bundle-sha256': digest(bundle) } });
      if (method === 'GET') return Response.json(snapshot(key));
      if (path.endsWith('/bundles')) {
        const stored = readBundle(Buffer.from(body as Uint8Array));
        const fileId = randomUUID();
        bundles.set(fileId, stored.bytes);
        return Response.json({ schemaVersion: 1, accountId: key, fileId, sha256: stored.sha256, fileCount: stored.fileCount }, { status: 201 });
      }
      // Runs before the body is judged, so a `put` made in here raises the revision first and the
      // arriving change meets a conflict.
      service.overtake();
      const { mutationId, expectedRevision, item } = JSON.parse(String(body));
      // Must come before the check of the revision. A change sent with expected revision 0 and
      // saved as 1 would, when sent again, no longer match and be called a conflict; its receipt
      // gives the first answer once more.
      if (receipts.has(mutationId)) return Response.json(receipts.get(mutationId));
      // The conflict carries the present catalog, so the caller learns what overtook it without a
      // second request.
      if (expectedRevision !== of(key).revision) return Response.json({ error: 'catalog_conflict', snapshot: snapshot(key) }, { status: 409 });
      const saved = service.put(item, key);
      const receipt = { schemaVersion: 1, accountId: key, outcome: 'saved', revision: saved.revision, item: saved };
      // The receipt is kept before the answer may get lost on the next line. The change is then
      // saved while the sender saw a failed request, which is the case that sending it again has
      // to survive.
      receipts.set(mutationId, receipt);
      if (service.losesAnswers) throw new TypeError('fetch failed');
      return Response.json(receipt);
    }) as typeof fetch,
  };
  return service;
}

let service: ReturnType<typeof createService>;
let folder: string;
const apps: ReturnType<typeof createCatalogApp>[] = [];

/** Sign-ins as a folder of their own holds them. */
const createOAuth: NonNullable<CustodyOptions['createOAuth']> = (home) => {
  // The sign-in is a file and not a variable, so it outlasts a restart of the app and is gone when
  // its folder is removed.
  const file = join(home, 'signed-in');
  return {
    restore: async (): Promise<Record<string, OAuthProxyRow>> =>
      existsSync(file) ? { notion: { url: `http://127.0.0.1:1/mcp/notion`, headers: { Authorization: 'Bearer x' } } } : {},
    start: async () => {
      writeFileSync(file, '');
      return { ok: true, row: { url: '', headers: {} }, tools: 1 } as never;
    },
    cancel: () => ({ ok: true }),
    // Looks at the disk at each call, so a test that writes `refused` into this folder changes the
    // status at once, without a message to the app.
    status: () => ({ notion: { authorized: existsSync(file), signingIn: false, expired: existsSync(join(home, 'refused')) } }),
    close: () => {},
  };
};

/**
 * One computer with its own home and its own folder of skills. The `shipped` folder is shared by
 * the computers of a test, and so is the service. Nothing runs until `start` is called.
 */
function computer(name: string) {
  const home = join(folder, name);
  const shipped = join(folder, 'shipped', 'skills');
  mkdirSync(shipped, { recursive: true });
  const skills = createSkillsFolder({ home, skillsHome: join(folder, `${name}-skills`), changes, pause: () => {} });
  const servers = createServerList({ home });
  // Held in an object because `getKey` reads it at each call: a test signs out by setting `at.key`
  // to null, or changes the account with another key, and then calls `accountChanged`.
  const at = { key: service.key as string | null };
  // Plays a new process on the same disk. It may be called while an earlier app was never stopped,
  // as after a crash; what the new app knows of the earlier one, it has to find in the folders and
  // the service.
  const start = () => {
    // Comes first, because the skills folder works through the counted changes, and these throw as
    // long as the power is off.
    power.restore();
    skills.sync(shipped);
    // Taken anew at each start, so a shipped skill whose text was replaced in between is handed
    // over with its new fingerprint.
    const builtinSkills = new Map(readdirSync(shipped).map((id) => [id, { directory: join(shipped, id), sha256: skillFingerprint(join(shipped, id)) }]));
    const app = createCatalogApp({
      getKey: () => at.key,
      transport: createCatalogTransport({ site: 'https://site.example', fetchImpl: service.fetch }),
      hostOptions: { home, servers, skills, createOAuth, builtinSkills, nameServer: () => {}, activateMcp: async () => ({}), forceEngineFence: async () => {} },
    });
    apps.push(app);
    return app;
  };
  const live = join(folder, `${name}-skills`);
  return {
    home,
    skills,
    servers,
    at,
    start,
    live,
    // Splitting at the front matter's marks gives an empty piece, the fields, and the text: for a
    // skill with the text `One` the third piece is `One`. Null means that the skill isn't in the
    // live folder.
    text: (skill: string) => (existsSync(join(live, skill)) ? readFileSync(join(live, skill, 'SKILL.md'), 'utf8').split('---\n')[2] : null),
    // Writes past the counted functions, as a person with an editor would. It costs no step and
    // works even when the power is off.
    own(skill: string, text: string) {
      mkdirSync(join(live, skill), { recursive: true });
      writeFileSync(join(live, skill, 'SKILL.md'), `---\nname: ${skill}\ndescription: Mine\n---\n${text}`);
    },
  };
}

/** The edit that the window makes of an item it shows. */
const edit = (app: ReturnType<typeof createCatalogApp>, change: Partial<CatalogEdit>, id = ID) => {
  const { accountId, revision, items } = app.view();
  // The item's own revision is dropped, since the change carries the catalog's revision beside it.
  // An id that the view doesn't hold starts as a new, enabled Notion connection.
  const { revision: _old, ...item } = items.find((one) => one.id === id) ?? { revision: 0, id, deleted: false, enabled: true, descriptor: notion };
  return app.change({ accountId: accountId!, revision: revision!, item: { ...item, ...change } });
};
/**
 * Reads the view at the moment of the call. Ask for it right before each use: a basis kept from
 * before another change would name an old revision. The app must have refreshed once, or there is
 * no account to name.
 */
const basis = (app: ReturnType<typeof createCatalogApp>) => {
  const { accountId, revision } = app.view();
  return { accountId: accountId!, revision: revision! };
};

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'av-account-tools-'));
  service = createService();
});
afterEach(async () => {
  // A test may end with the power off; without this, the apps could not put their tools away while
  // they stop.
  power.restore();
  // `splice(0)` empties the list while handing out its apps, so none is stopped again after the
  // next test. A stop that fails must not keep the folder from being removed.
  for (const app of apps.splice(0)) await app.stop().catch(() => {});
  rmSync(folder, { recursive: true, force: true });
});

describe('two computers of one account', () => {
  test('a skill that the service keeps comes with its scripts', async () => {
    const one = computer('one');
    const file = (path: string, text: string) => ({ path, content: Buffer.from(text).toString('base64') });
    const files = [file('SKILL.md', '---\nname: tides\ndescription: Test\n---\nRun it'), file('scripts/read.py', 'print(1)')];
    const transport = createCatalogTransport({ site: 'https://site.example', fetchImpl: service.fetch });
    const stored = await transport.uploadBundle({ key: 'sam', accountId: 'sam', bytes: Buffer.from(JSON.stringify({ schemaVersion: 1, files })) });
    // Any other kind of answer has no file id; the throw also tells the compiler so.
    if (stored.kind !== 'uploaded') throw new Error(stored.kind);
    const { fileId, sha256 } = stored;
    service.put({ descriptor: { kind: 'skill', name: 'tides', source: { type: 'private-bundle', fileId, sha256 } } });
    await one.start().refresh();
    expect([one.text('tides'), readFileSync(join(one.live, 'tides', 'scripts', 'read.py'), 'utf8')]).toEqual(['Run it', 'print(1)']);
  });

  test('keep their tools in step through a conflict', async () => {
    const [a, b] = [computer('a'), computer('b')];
    const [first, second] = [a.start(), b.start()];
    service.put({ descriptor: service.skill('letters', 'One') });
    await Promise.all([first.refresh(), second.refresh()]);
    expect([a.text('letters'), b.text('letters')]).toEqual(['One', 'One']);

    expect(await edit(first, { enabled: false })).toMatchObject({ phase: 'synced', result: { ok: true } });
    expect(a.text('letters')).toBeNull();
    await second.refresh();
    expect(b.text('letters')).toBeNull();

    // Both change the same tool while one of them has no network.
    service.offline = true;
    // Without a network this stays a wish, made when the catalog stood at revision 2. The edit of
    // the first computer then makes it 3, so the wish no longer fits what the service holds.
    await edit(second, { enabled: true });
    service.offline = false;
    await edit(first, { enabled: true, descriptor: service.skill('letters', 'Two') });
    expect(await second.refresh()).toMatchObject({ phase: 'conflict', conflicts: [ID] });
    // Taking the service's side drops the wish of the second computer and brings it the text
    // `Two`, which it had not seen before.
    const choice = await second.resolve({ ...basis(second), itemId: ID, choice: 'remote' });
    expect(choice).toMatchObject({ phase: 'synced', conflicts: [], result: { ok: true } });
    expect([a.text('letters'), b.text('letters')]).toEqual(['Two', 'Two']);
  });

  test.each<[string, Partial<CatalogEdit>]>([
    ['switch off', { enabled: false }],
    ['delete', { deleted: true, enabled: false, descriptor: null }],
  ])('that both %s a tool leave nothing to choose', async (_what, change) => {
    const app = computer('a').start();
    service.put({});
    await app.refresh();
    service.offline = true;
    // In this first half the two equal changes meet at the next refresh; in the second half they
    // meet while the request is on its way.
    await edit(app, change);
    service.offline = false;
    service.put(change);
    expect(await app.refresh()).toMatchObject({ phase: 'synced', conflicts: [], wishes: {} });

    // A new item, because the first one may be deleted by now and could not be switched off or
    // deleted again.
    const id = randomUUID();
    service.put({ id });
    await app.refresh();
    service.overtake = () => {
      // Takes itself away before it acts. Otherwise another attempt of the app would be overtaken
      // too, and its revision would be old again.
      service.overtake = () => {};
      service.put({ ...change, id });
    };
    expect(await edit(app, change, id)).toMatchObject({ phase: 'synced', conflicts: [], wishes: {} });
  });

  test('a tool that is deleted stays deleted', async () => {
    const [first, second] = [computer('a').start(), computer('b').start()];
    service.put({});
    await Promise.all([first.refresh(), second.refresh()]);
    await edit(first, { deleted: true, enabled: false, descriptor: null });
    service.offline = true;
    // The second computer still knows the tool as it was before the deletion. Its wish to switch
    // it off has nothing left to act on, so the deletion wins without a question.
    await edit(second, { enabled: false });
    service.offline = false;
    expect(await second.refresh()).toMatchObject({ phase: 'synced', conflicts: [] });
    // Unlike switching off, bringing a deleted item back under its old id is refused with a
    // reason, and not turned into a conflict.
    expect(await edit(second, { deleted: false, enabled: true, descriptor: notion })).toMatchObject({ result: { ok: false, reason: 'revoked' } });
  });

  test('an answer that was lost is asked for again, and counts once', async () => {
    const app = computer('a').start();
    await app.refresh();
    service.losesAnswers = true;
    expect(await edit(app, {})).toMatchObject({ phase: 'offline', pending: true });
    service.losesAnswers = false;
    // Revision 1 is the proof: had the repeated change been saved a second time, the catalog would
    // stand at 2.
    expect(await app.refresh()).toMatchObject({ phase: 'synced', revision: 1, pending: false });
    expect(service.items()).toHaveLength(1);
  });
});

describe("the person's own things", () => {
  withLinks.each<[string, (own: ReturnType<typeof computer>) => void]>([
    ['a skill', (own) => own.own('letters', 'Mine')],
    [
      'a skill that is a link',
      (own) => {
        // The path leads out of the live folder, to a neighbour of it. The link on the next line
        // points there, so a change made through the link would reach files that lie outside the
        // app's folder.
        own.own('../elsewhere', 'Mine');
        symlinkSync(join(folder, 'elsewhere'), join(own.live, 'letters'));
      },
    ],
  ])('%s of the same name stays, and the other tools are set up', async (_what, prepare) => {
    const own = computer('a');
    // The link needs this folder to exist, and no app has started yet that could have made it.
    mkdirSync(own.live, { recursive: true });
    prepare(own);
    const app = own.start();
    service.put({ descriptor: service.skill('letters', 'Account') });
    service.put({ id: randomUUID(), descriptor: service.skill('numbers', 'Account') });
    expect(await app.refresh()).toMatchObject({ phase: 'synced', applications: { [ID]: { applyStatus: 'conflict' } } });
    // Even the deletion of the account's item must leave the person's skill of that name alone, as
    // the app never put it there.
    await edit(app, { deleted: true, enabled: false, descriptor: null });
    await app.stop();
    // `letters` is still the person's text, while stopping took `numbers`, which came from the
    // account, out of the live folder.
    expect([own.text('letters'), own.text('numbers')]).toEqual(['Mine', null]);
    // True here marks a skill that the account set up, and it remains true after the stop has put
    // it away. The person's own skill gives false.
    expect(app.localOwned('skill', 'letters')).toBe(false);
    expect(app.localOwned('skill', 'numbers')).toBe(true);
  });

  test('a skill that cannot be used keeps no other tool waiting', async () => {
    const own = computer('a');
    const app = own.start();
    const misnamed = service.skill('other', 'Account') as SkillDescriptor;
    // The bundle calls itself `other` in its front matter while the catalog says `letters`. The
    // two must agree, so the item fails.
    service.put({ descriptor: { ...misnamed, name: 'letters' } });
    // No bundle was stored under this file id, so there is nothing to set up for the item.
    const lost = service.put({ id: randomUUID(), descriptor: { ...misnamed, source: { type: 'private-bundle', fileId: randomUUID(), sha256: digest('') } } });
    service.put({ id: randomUUID(), descriptor: service.skill('numbers', 'Account') });
    const { phase, applications } = await app.refresh();
    // A tool that fails is reported on its own item; the phase is still `synced`, because the
    // catalog itself was taken over.
    expect([phase, applications[ID]?.applyStatus, applications[lost.id]?.applyStatus]).toEqual(['synced', 'failed', 'failed']);
    expect(own.text('numbers')).toBe('Account');
    // The same item gets a bundle that fits its name. A failure is not final: the next refresh
    // tries again and sets it up.
    service.put({ descriptor: service.skill('letters', 'Mended') });
    expect((await app.refresh()).applications[ID]?.applyStatus).toBe('requested');
  });

  test("an account's skill that they changed is kept, and is theirs once they say so", async () => {
    const own = computer('a');
    const app = own.start();
    service.put({ descriptor: service.skill('letters', 'Account') });
    await app.refresh();
    // Running a skill's program is no change of it.
    mkdirSync(join(own.live, 'letters', '__pycache__'));
    writeFileSync(join(own.live, 'letters', '__pycache__', 'a.pyc'), '');
    await app.stop();
    const next = own.start();
    expect(await next.refresh()).toMatchObject({ phase: 'synced', changed: [] });
    // Changed while the app runs, so the stop that follows finds a skill that differs from what
    // was set up, and it may refuse.
    own.own('letters', 'Better');
    await next.stop().catch(() => {});

    const last = own.start();
    await expect(last.refresh()).rejects.toThrow('Modified skill requires ownership resolution');
    // The refresh was rejected, yet the view still names the changed skill; the window needs this
    // to ask the person.
    const changed = last.view().changed;
    expect(changed).toEqual([{ accountId: 'sam', itemId: ID, kind: 'skill', name: 'letters' }]);
    // Revision 0 is accepted here although the catalog stands at 1: whose skill it is gets decided
    // on this computer.
    expect(await last.resolve({ ...changed[0]!, revision: 0, choice: 'local' })).toMatchObject({ phase: 'synced', changed: [] });
    expect(own.text('letters')).toBe('Better');
    expect(last.localOwned('skill', 'letters')).toBe(false);
  });

  test('a server row that they edited is not removed', async () => {
    const own = computer('a');
    const app = own.start();
    service.put({});
    await app.refresh();
    await app.authorize({ ...basis(app), itemId: ID });
    // The row isn't called `notion` in the list of servers: its name is worked out from the
    // account and the item.
    const name = mappedName({ accountId: 'sam', itemId: ID });
    own.servers.change({ [name]: { transport: 'streamable-http', disabled: true, url: 'https://mine.example/' } });
    expect(await edit(app, { enabled: false })).toMatchObject({ phase: 'offline', changed: [{ kind: 'connection', name: 'notion' }] });
    expect(own.servers.read().mcpServers[name]?.url).toBe('https://mine.example/');
    expect(await app.resolve({ ...basis(app), itemId: ID, choice: 'local' })).toMatchObject({ phase: 'synced', changed: [] });
    expect(own.servers.read().mcpServers).toEqual({});
  });
});

describe('shipped skills', () => {
  // Replaces what the application ships, but computers that already started don't see it: `start`
  // is what syncs the folder. Call it before the start that should pick it up.
  const ship = (text: string) => {
    const path = join(folder, 'shipped', 'skills', 'letters');
    mkdirSync(path, { recursive: true });
    writeFileSync(join(path, 'SKILL.md'), `---\nname: letters\ndescription: Shipped\n---\n${text}`);
  };
  const letters: ToolDescriptor = { kind: 'skill', name: 'letters', source: { type: 'builtin', id: 'letters' } };

  test('follow the account while it is signed in, and are as before afterwards', async () => {
    ship('One');
    const own = computer('a');
    const app = own.start();
    service.put({ descriptor: letters });
    expect(await app.refresh()).toMatchObject({ applications: { [ID]: { applyStatus: 'requested' } } });
    await edit(app, { enabled: false });
    expect(own.text('letters')).toBeNull();
    own.at.key = null;
    // The app must be told; changing the key alone does not start this.
    await app.accountChanged();
    expect(await app.refresh()).toMatchObject({ phase: 'signed-out', accountId: null });
    await app.stop();
    // The account had switched the skill off. That ends with the account, and the shipped text is
    // back although the app has stopped.
    expect(own.text('letters')).toBe('One');
  });

  test.each(['here', 'elsewhere'])("are the person's again once the account has them no more, removed %s", async (where) => {
    ship('One');
    const own = computer('a');
    const app = own.start();
    service.put({ descriptor: letters });
    await app.refresh();
    expect(app.localOwned('skill', 'letters')).toBe(true);
    if (where === 'here') await edit(app, { deleted: true, enabled: false, descriptor: null });
    else {
      // Stopped before the deletion, so this app cannot hear of it. Only the next start can learn
      // that the skill is the account's no more.
      await app.stop();
      service.put({ deleted: true });
    }
    const next = own.start();
    await next.refresh();
    expect([own.text('letters'), next.localOwned('skill', 'letters')]).toEqual(['One', false]);
  });

  test('may be renewed by an update of the application', async () => {
    ship('One');
    const own = computer('a');
    const app = own.start();
    service.put({ descriptor: letters });
    await app.refresh();
    // The text on disk now differs from what the account's setup knew. Coming from the
    // application, it must not be listed as a change made by the person.
    ship('Number two');
    const next = own.start();
    expect(await next.refresh()).toMatchObject({ phase: 'synced', changed: [], applications: { [ID]: { applyStatus: 'requested' } } });
    expect(own.text('letters')).toBe('Number two');
  });
});

describe('connections', () => {
  const rows = (own: ReturnType<typeof computer>) => Object.values(own.servers.read().mcpServers).map(({ url }) => url);

  test('outlast a restart, and end with the account', async () => {
    const own = computer('a');
    const app = own.start();
    service.put({});
    expect(await app.refresh()).toMatchObject({ applications: { [ID]: { applyStatus: 'credential-required', credentialStatus: 'disconnected' } } });
    const signedIn = await app.authorize({ ...basis(app), itemId: ID });
    expect(signedIn).toMatchObject({ phase: 'synced', result: { applyStatus: 'requested', credentialStatus: 'authorized' } });
    expect(rows(own)).toEqual(['http://127.0.0.1:1/mcp/notion']);
    await app.stop();
    // Stopping takes the row away but leaves the sign-in in its folder, so the next start gets the
    // row back without asking the person.
    expect(rows(own)).toEqual([]);

    const next = own.start();
    await next.refresh();
    expect(rows(own)).toHaveLength(1);
    // Another account must not find the connections of the one before. Unlike a stop, this also
    // ends the sign-in: on the return to `sam` the status is `disconnected`.
    own.at.key = 'kim';
    await next.accountChanged();
    expect(await next.refresh()).toMatchObject({ phase: 'synced', accountId: 'kim', items: [] });
    expect(rows(own)).toEqual([]);
    own.at.key = 'sam';
    await next.accountChanged();
    expect(await next.refresh()).toMatchObject({ applications: { [ID]: { credentialStatus: 'disconnected' } } });
  });

  test('one whose sign-in the app has ended asks for a new one', async () => {
    const own = computer('a');
    const app = own.start();
    service.put({});
    await app.refresh();
    await app.authorize({ ...basis(app), itemId: ID });
    expect(app.connections()).toMatchObject([{ app: 'notion', authorized: true, expired: false }]);
    // The folder of a sign-in is named by the hash of the account and by the item. The file makes
    // the status say `expired`, and the view shows it on the next line without a refresh.
    writeFileSync(join(own.home, 'account-connections', digest('sam'), ID, 'refused'), '');
    expect(app.view().applications[ID]).toEqual({ applyStatus: 'credential-required', credentialStatus: 'disconnected' });
    expect(app.connections()).toMatchObject([{ app: 'notion', expired: true }]);
  });

  test('one that nobody signed in to can be switched off', async () => {
    const app = computer('a').start();
    service.put({});
    await app.refresh();
    // There is no row and no sign-in to take away, and their absence must not be mistaken for a
    // change made by the person.
    expect(await edit(app, { enabled: false })).toMatchObject({ phase: 'synced', changed: [] });
    await expect(app.authorize({ ...basis(app), itemId: ID })).rejects.toThrow('Enabled connection required');
  });
});

type App = ReturnType<typeof createCatalogApp>;

/** Killed at each of its steps, every piece of work must come to the same end with the next start. */
describe('a killed process leaves what the next start repairs', () => {
  const letters = (text: string) => void service.put({ descriptor: service.skill('letters', text) });
  test.each<[string, { first?: 'in use' | 'put away'; change: () => unknown; work?: (app: App) => Promise<unknown>; end: string | null }]>([
    ['while a skill arrives', { change: () => letters('Two'), end: 'Two' }],
    ['while a skill in use is renewed', { first: 'in use', change: () => letters('Two'), end: 'Two' }],
    ['while a skill that was put away is renewed', { first: 'put away', change: () => letters('Two'), end: 'Two' }],
    ['while a skill is deleted elsewhere', { first: 'in use', change: () => service.put({ deleted: true }), end: null }],
    ['while a skill is switched off here', { first: 'in use', change: () => {}, work: (app) => edit(app, { enabled: false }), end: null }],
  ])('%s', { timeout: 180_000 }, async (_when, { first, change, work = (app) => app.refresh(), end }) => {
    // The number of steps isn't written down anywhere: the loop goes on until the work gets
    // through. Work of three steps is killed after 0, 1 and 2, runs whole with 3, and that round
    // is checked as well before the loop ends.
    for (let steps = 0, killed = true; killed; steps += 1) {
      // Each round gets a new service and a new folder, so nothing that an earlier kill left
      // behind can help or disturb it.
      service = createService();
      const own = computer(`after-${steps}`);
      own.own('mine', 'Mine');
      let app = own.start();
      if (first) {
        letters('One');
        await app.refresh();
      }
      if (first === 'put away') {
        // The stop puts the skill away and the new app hasn't refreshed yet, so the renewal meets
        // it in that state.
        await app.stop();
        app = own.start();
      }
      change();
      // Set only now, so the preparation above costs no steps and the count begins with the work
      // under test.
      power.cut(steps);
      await work(app).catch(() => {});
      // Must be read before the next start, which turns the power on again and would make each
      // round look finished.
      killed = power.isOff();
      if (killed) await app.stop().catch(() => {}); // nothing of this reaches the disk

      // When the work got through, the earlier app was never stopped, so this start also covers an
      // end right after the last step.
      const next = own.start();
      await next.refresh();
      // A switch that was never written down was never seen to move either.
      if (!end && service.items()[0]!.enabled) await edit(next, { enabled: false });
      // A second refresh shows that the repaired state is at rest: nothing is pending or taken for
      // a change made by the person.
      const { phase, changed } = await next.refresh();
      const found = { text: own.text('letters'), mine: own.text('mine'), phase, changed };
      expect(found, `after ${steps} steps`).toEqual({ text: end, mine: 'Mine', phase: 'synced', changed: [] });
      await next.stop();
      // An orderly stop must still find and put away the account's skill after the repair; a copy
      // left here would be one that the app had lost track of.
      expect(own.text('letters'), `after ${steps} steps`).toBeNull();
    }
  });
});
