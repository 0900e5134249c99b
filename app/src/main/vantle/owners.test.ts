/*
 * Checks who owns a chat and what the conversation index keeps, against real files in a temporary
 * folder. Each test gets a folder of its own, so no stored state passes from one to the next.
 * Making a second store on the same path stands for a restart of the application: what it knows
 * then comes from the file. The signed-in account is a variable that the store reads through a
 * callback, so a test switches accounts by assigning to it.
 */
import { mkdtempSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Session } from '@agent-vantle/contract';
import { isPosix } from '@agent-vantle/system/testing';
import { beforeEach, describe, expect, it } from 'vitest';
import { createOwners } from './owners';
import { createSessionIndex } from './session-index';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'stores-'));
});

describe('owners', () => {
  it('knows an account by its address in any spelling, and gives old chats away only once', () => {
    // Spaces and capitals are there on purpose: trimmed and in lower case this is the address
    // assigned further down, so both give the same digest.
    let email: string | null = ' Ada@Example.org ';
    const file = join(folder, 'engine', 'owners.json');
    const owners = createOwners(file, () => ({ email }));
    const ada = owners.current();
    expect(ada).toMatch(/^acct:[0-9a-f]{16}$/);
    // Gives "old" to the first account and marks the claim as done in the file.
    owners.claimLegacy(['old']);
    owners.set('new');
    email = 'ada@example.org';
    expect(owners.mine('new')).toBe(true);

    email = 'bob@example.org';
    const again = createOwners(file, () => ({ email }));
    // The reopened store finds that mark, so this second claim changes nothing: "old" stays with
    // the first account and "later" stays without an owner.
    again.claimLegacy(['old', 'later']);
    // A chat without an owner counts as everyone's, hence true for "later". The name "constructor"
    // exists on every plain object, so it shows that only the table's own entries are looked up.
    expect([again.ownerOf('old'), again.ownerOf('later'), again.mine('old'), again.mine('later'), again.mine('constructor')]).toEqual([
      ada,
      null,
      false,
      true,
      true,
    ]);
    // No address and no access key leave nothing to know the account by.
    email = null;
    expect(again.current()).toBe('local');
    // The mask drops the file type bits, so only the permissions are compared.
    if (isPosix) expect(statSync(file).mode & 0o777).toBe(0o600);
  });

  it('knows an account by its access key when the settings that name it are lost', () => {
    let email: string | null = 'ada@example.org';
    let key = 'av_ada';
    const file = join(folder, 'owners.json');
    // A new store for each call, so an account can only be recognised from what an earlier one
    // wrote to the file.
    const open = () => {
      const owners = createOwners(file, () => ({ email }));
      owners.identifyBy(() => key);
      return owners;
    };
    // Asking while the address is known is what links the access key to the account.
    const ada = open().current();
    email = '';
    expect(open().current()).toBe(ada);
    // This key was never seen together with an address, so it leads to no account.
    key = 'av_bob';
    expect(open().current()).toBe('local');
    email = 'bob@example.org';
    const owners = open();
    const bob = owners.current();
    // The same store stays open here: the link learnt a moment ago must serve at once, without
    // reading the file anew.
    email = '';
    expect([owners.current(), bob === ada]).toEqual([bob, false]);
    expect(readFileSync(file, 'utf8')).not.toContain('av_');
  });

  it('keeps a damaged file beside the one that follows it', () => {
    const file = join(folder, 'owners.json');
    // The text breaks off inside a string, so it cannot be parsed as JSON.
    writeFileSync(file, '{"version":1,"owners":{"cha');
    // Without an account the chat is recorded for "local". Writing it must not cost the damaged
    // text, which is looked for under another name.
    createOwners(file, () => null).set('chat');
    const kept = readdirSync(folder).find((name) => name.startsWith('owners.json.damaged'));
    expect(readFileSync(join(folder, kept as string), 'utf8')).toContain('"cha');
    expect(JSON.parse(readFileSync(file, 'utf8')).owners).toEqual({ chat: 'local' });
  });
});

describe('the conversation index', () => {
  // The clock moves on by 1 with each reading, from 1000, so no two entries share a time and their
  // order is certain.
  const indexAt = (stored?: object) => {
    const file = join(folder, 'session-index.json');
    if (stored) writeFileSync(file, JSON.stringify(stored));
    let clock = 1000;
    return createSessionIndex(file, { now: () => clock++ });
  };

  it('keeps the latest recent folders and the first connected ones', () => {
    const index = indexAt();
    // Folders 0 to 12 are opened, then 5 again, which moves it to the front instead of listing it
    // twice. The relative path is not taken, and of the 13 folders 12 remain: the oldest, 0, is
    // gone.
    for (let count = 0; count < 13; count += 1) index.touchFolder(`/home/${count}`);
    index.touchFolder('/home/5');
    index.touchFolder('relative');
    expect(index.recentFolders().map(({ path }) => path)).toEqual(['/home/5', ...[12, 11, 10, 9, 8, 7, 6, 4, 3, 2, 1].map((count) => `/home/${count}`)]);

    // With 51 folders connected and room for 50, folder 0 has dropped out and folder 1 comes
    // first. Connecting folder 1 again must leave both its place and its time as they were.
    for (let count = 0; count < 51; count += 1) index.connectFolder(`/project/${count}`);
    const [first] = index.connectedFolders();
    index.connectFolder('/project/1');
    expect(index.connectedFolders()).toHaveLength(50);
    expect(index.connectedFolders()[0]).toEqual(first);
    expect(first?.path).toBe('/project/1');
  });

  it('connects the recent folders of an older file, and reads another version as empty but keeps it', () => {
    // The entry whose path is a number is left out, and the others carry their opening time over
    // as the time of connection.
    const recentFolders = [{ path: '/a', openedAt: 5 }, { path: 7 }, { path: '/b', openedAt: 6 }];
    expect(indexAt({ version: 1, conversations: {}, recentFolders }).connectedFolders()).toEqual([
      { path: '/a', connectedAt: 5 },
      { path: '/b', connectedAt: 6 },
    ]);
    const next = indexAt({ version: 2, conversations: { chat: { pinned: true } } });
    expect(next.get('chat')).toBeNull();
    next.upsert('chat', { archived: true });
    expect(readdirSync(folder).some((name) => name.includes('damaged'))).toBe(true);
  });

  it('takes only fields of the right kind, and gives listed chats an entry', () => {
    const index = indexAt();
    // The archived value is a string, so the chat still reads as not archived, while the valid
    // pinned value beside it is kept.
    index.upsert('a', { pinned: true, archived: 'yes' as unknown as boolean, engineSessionId: 'has space' });
    const session = (id: string): Session => ({ id, directory: '/w', title: '', model: null, agent: 'build', createdAt: 3, updatedAt: 3, busy: false });
    expect(index.decorate([session('a'), session('b')])).toMatchObject([
      { id: 'a', pinned: true, archived: false },
      { id: 'b', pinned: false, archived: false },
    ]);
    // Nobody stored "b": listing it made the entry, with the listed id as its engine session.
    expect(index.get('b')).toMatchObject({ engineSessionId: 'b', directory: '/w', createdAt: 3 });
    expect(() => index.upsert('../x', {})).toThrow('Invalid conversation id');
  });
});
