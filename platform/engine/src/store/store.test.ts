/*
 * Checks that chats outlast the process that wrote them: a lost or damaged index, turns taken
 * back, entries of a newer kind, a full disk. Each test works on real files in a fresh folder.
 * Calling createStore again on that folder plays a restart, as the new store shares no memory with
 * the old one and must read everything from disk.
 */
import { appendFileSync, mkdtempSync, readFileSync, rmSync, statSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { createJournal } from './journal';
import type { StoredMessage, StoredSession, UndoneMessage } from './records';
import { createStore } from './store';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'av-store-'));
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

const chat = (id: string, title: string): StoredSession => ({
  id,
  title,
  location: { directory: '/work' },
  time: { created: 1, updated: 1 },
  usage: { input: 0, output: 0, reasoning: 0, cache: { read: 0 } },
});
const said = (id: string, text = id): StoredMessage => ({ id, type: 'user', text, time: { created: 5 } });
const aside = (id: string): UndoneMessage => ({ id, type: 'undone', text: '', since: 1, time: { created: 6 } });
const logFile = (id: string) => join(folder, 'chats', `${id}.jsonl`);

it.each(['empty', 'damaged', 'gone'])('finds every chat again when the index is %s, and no deleted one', (state) => {
  const store = createStore(folder);
  for (const id of ['a', 'b']) {
    store.save(chat(id, `First ${id}`));
    store.log(id).put(said('m1'));
  }
  // The title goes to the chat's own log as well as to the index, so it survives the loss of the
  // latter. Removing b deletes its log, which leaves nothing to find it by.
  store.save(chat('a', 'Renamed'));
  store.remove('b');
  const index = join(folder, 'chats.jsonl');
  if (state === 'gone') rmSync(index);
  else writeFileSync(index, state === 'empty' ? '' : '\0\0\0{"put":');
  // The first start rebuilds the list from the logs and notes it in the index; the second must not
  // list a chat twice because of that.
  for (const start of ['first', 'second']) {
    expect([...createStore(folder).sessions()], start).toMatchObject([{ id: 'a', title: 'Renamed', location: { directory: '/work' } }]);
  }
});

it('names a chat of an older log, which has no title, by its first words', () => {
  const store = createStore(folder);
  store.log('a').put(said('m1', 'Sort my photos'));
  expect([...createStore(folder).sessions()]).toMatchObject([{ id: 'a', title: 'Sort my photos' }]);
});

it('takes turns back and brings them back in lines that versions without such records keep whole', () => {
  const log = createStore(folder).log('a');
  for (const id of ['m1', 'm2', 'm3']) log.put(said(id));
  log.cut('m2', aside('u1'));
  log.put(said('m4'));
  // Before this the history is m1, u1 (holding m2 and m3), m4. Bringing u1 back moves m4 into u2
  // and lets m2 and m3 out behind it.
  log.back('u1', aside('u2'));
  const shown = log.messages.map(({ id }) => id);
  expect(shown).toEqual(['m1', 'u2', 'm2', 'm3']);
  expect(createStore(folder).log('a').messages).toEqual(log.messages);
  const kinds = readFileSync(logFile('a'), 'utf8')
    .trim()
    .split('\n')
    .map((line) => Object.keys(JSON.parse(line))[0]);
  expect([...new Set(kinds)]).toEqual(['put']);
});

it('does not grow with each time that turns are taken back and brought back', () => {
  const log = createStore(folder).log('a');
  for (const id of ['m1', 'm2', 'm3']) log.put(said(id, id.repeat(50_000)));
  const { size } = statSync(logFile('a'));
  log.cut('m2', aside('u1'));
  for (let n = 1; n < 11; n++) log.back(`u${n}`, aside(`u${n + 1}`));
  // Three texts of 100,000 characters make about 300 kB, so the margin of some 30 kB is less than
  // one more copy of a single message.
  expect(statSync(logFile('a')).size).toBeLessThan(size * 1.1);
});

it('shows a chat that a newer version has continued, and changes nothing in it', () => {
  const log = createStore(folder).log('a');
  for (let n = 0; n < 600; n++) log.put(said('m1', `${n}`));
  // A record without "put" passes the journal's check for damage, so this unknown kind reaches the
  // log instead of being skipped.
  appendFileSync(logFile('a'), '{"woven":{"id":"m9"}}\n');
  const before = readFileSync(logFile('a'));
  const later = createStore(folder).log('a');
  expect(later.messages).toMatchObject([{ text: '599' }]);
  expect(() => later.put(said('m2'))).toThrow('newer version');
  expect(() => later.wait({ message: said('m2') as never, delivery: 'queue' })).toThrow('newer version');
  expect(readFileSync(logFile('a')).equals(before)).toBe(true);
});

it.runIf(process.platform === 'linux')('keeps the longer history when the disk is full', () => {
  const file = join(folder, 'some.jsonl');
  const journal = createJournal<{ drop: string }>(file);
  journal.append([{ drop: 'a' }, { drop: 'b' }]);
  // The rewrite opens its new file through this link, and writing to /dev/full fails with ENOSPC
  // before anything replaces the old history.
  symlinkSync('/dev/full', `${file}.next`);
  expect(() => journal.rewrite([{ drop: 'b' }])).toThrow('ENOSPC');
  expect(journal.read()).toEqual([{ drop: 'a' }, { drop: 'b' }]);
});
