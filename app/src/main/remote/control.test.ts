/*
 * Each test drives a newly built control over a made-up pair of displays, a clipboard held in
 * `copied` and native calls that are written down in `sent` instead of moving a real mouse. Events
 * go in through `input`, and the order and rounded arguments of what reaches the native side are
 * compared. Received files are written to a real temporary folder, so what is left on disk can be
 * checked too. Two tables cover the naming helpers without the control.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { type ControlOptions, createControl } from './control';
import { freePath, safeName } from './file-names';
import { MAX_FILE_BYTES } from './received-files';

let downloads: string;
let sent: unknown[][];
let copied: string;
let control: ReturnType<typeof createControl>;
const folder = () => join(downloads, 'Agent Vantle remote');

/**
 * Display 2 starts at x 1920, right where display 1 ends, so a place that is off by one column
 * would land on the neighbour.
 */
const display = (id: number, x: number, width: number) => ({ id, bounds: { x, y: 0, width, height: 1080 } });

beforeEach(() => {
  downloads = mkdtempSync(join(tmpdir(), 'av-control-'));
  sent = [];
  copied = '';
  const note =
    (name: string) =>
    (...args: unknown[]) =>
      void sent.push([name, ...args]);
  control = createControl({
    screen: { getAllDisplays: () => [display(1, 0, 1920), display(2, 1920, 1000)], getPrimaryDisplay: () => display(1, 0, 1920) },
    clipboard: {
      readText: () => copied,
      writeText: (text: string) => {
        copied = text;
      },
    },
    downloadsDir: downloads,
    platform: 'win32',
    native: { move: note('move'), button: note('button'), wheel: note('wheel'), key: note('key') },
  } as unknown as ControlOptions);
});
afterEach(async () => {
  // Ends transfers a test has left open before their folder is removed; `maxRetries` covers a
  // system that still reports a file there as busy.
  control.stop();
  await rm(downloads, { recursive: true, force: true, maxRetries: 3 });
});

test.each([
  [{ m: [1.5, -0.2] }, ['move', 1919, 0]],
  [{ m: [0.5, 0.5], d: 0 }, ['move', 960, 540]],
  [{ d: 0, k: 'KeyA', down: true }, ['button', 0, true]],
  [{ u: 2 }, ['button', 2, false]],
  [{ w: -143.5 }, ['wheel', false, -143]],
  [{ h: 120 }, ['wheel', true, 120]],
  [{ k: 'KeyA' }, ['key', 'KeyA', false]],
  [{ d: 3 }, undefined],
  [{ w: Number.NaN }, undefined],
  [{ k: 'Key-A', down: true }, undefined],
  [{ m: ['1', '1'] }, undefined],
  [null, undefined],
])('%o does %o', (event, expected) => {
  control.input('1', [event]);
  expect(sent).toEqual(expected ? [expected] : []);
});

test('a place belongs to its screen, or to the first when that one is gone; a batch has an end', () => {
  control.input('2', [{ m: [0, 0] }]);
  // No display has this id, so the primary one is used, and its far corner is 1919, 1079 rather
  // than 1920, 1080.
  control.input('gone', [{ m: [1, 1] }]);
  expect(sent).toEqual([
    ['move', 1920, 0],
    ['move', 1919, 1079],
  ]);
  // Of these 250 events 200 pass, which makes 202 with the two moves above. The object in the next
  // call has a length but is no array, so it adds nothing.
  control.input('1', Array(250).fill({ w: 120 }));
  control.input('1', { length: 1 });
  expect(sent).toHaveLength(202);
});

test('everything held is let go once, buttons first', () => {
  control.input('1', [{ k: 'ShiftLeft', down: true }, { d: 0 }]);
  // Leaves the two presses out of the comparison. This works because the recorders look up `sent`
  // at each call.
  sent = [];
  control.stop();
  // Finds nothing left to let go, since `stop` has already emptied both sets.
  control.release();
  expect(sent).toEqual([
    ['button', 0, false],
    ['key', 'ShiftLeft', false],
  ]);
});

test('copied text goes over once and never comes back', async () => {
  copied = 'here';
  expect([await control.readClipboard(), await control.readClipboard()]).toEqual(['here', null]);
  // The written text is remembered as the last one seen, so the read that follows gives null
  // instead of sending it back.
  await control.writeClipboard('from there');
  expect([copied, await control.readClipboard()]).toEqual(['from there', null]);
  // One character over the limit, which holds in both directions: the write leaves the clipboard
  // as it was, and the read gives null.
  const long = 'x'.repeat(100_001);
  await control.writeClipboard(long);
  expect(copied).toBe('from there');
  copied = long;
  expect(await control.readClipboard()).toBe(null);
});

// In the last row the cut at 120 characters leaves 119 letters and a dot, and the dot must go as
// well. Names that are empty after trimming, or that mean a device, become 'file'.
test.each([
  ['../../notes?.txt', 'notes_.txt'],
  ['\u202egpj.exe', '_gpj.exe'],
  ['C:\\secret\\plan.pdf', 'plan.pdf'],
  ['CON.txt', 'file'],
  ['lpt1', 'file'],
  ['. . .', 'file'],
  [undefined, 'file'],
  ['.bashrc', 'bashrc'],
  [`${'x'.repeat(119)}. name`, 'x'.repeat(119)],
])('%s is kept as %s', (given, name) => expect(safeName(given)).toBe(name));

test('a file replaces nothing', () => {
  const taken = new Set(['archive.tar.gz', 'archive.tar (2).gz', 'notes']);
  const next = (name: string) => freePath('', name, (path) => taken.has(path));
  // The number goes before the last ending, or at the end of a name without one, and counts on
  // past numbers already taken.
  expect([next('archive.tar.gz'), next('notes'), next('new.txt')]).toEqual(['archive.tar (3).gz', 'notes (2)', 'new.txt']);
});

/**
 * Gives the id of the opened file, or null for an answer without one, so refusals can be compared
 * simply.
 */
const open = async (name: string, size: number) => {
  const answer = await control.file({ op: 'open', name, size });
  return answer && typeof answer === 'object' && 'id' in answer ? answer.id : null;
};
const bytes = (text: string) => new TextEncoder().encode(text);

test('a file is saved when it is whole, and leaves nothing when it is not', async () => {
  const id = (await open('a.txt', 6))!;
  expect(await control.file({ op: 'chunk', id, data: bytes('abc') })).toBe(true);
  // A chunk that is not bytes is refused without ending the transfer: the next three bytes still
  // complete the six announced.
  expect(await control.file({ op: 'chunk', id, data: 'no bytes' as never })).toBe(null);
  expect(await control.file({ op: 'chunk', id, data: bytes('def') })).toBe(true);
  expect(await control.file({ op: 'close', id })).toEqual({ saved: join(folder(), 'a.txt') });
  expect(readFileSync(join(folder(), 'a.txt'), 'utf8')).toBe('abcdef');
  const empty = (await open('empty', 0))!;
  expect(await control.file({ op: 'close', id: empty })).toEqual({ saved: join(folder(), 'empty') });

  const short = (await open('short', 4))!;
  // Three of four announced bytes: the chunk is accepted, and it is closing that finds the file
  // incomplete. A chunk that exceeds the announced size, as below, is refused at once.
  await control.file({ op: 'chunk', id: short, data: bytes('abc') });
  expect(await control.file({ op: 'close', id: short })).toBe(null);
  const long = (await open('long', 2))!;
  expect(await control.file({ op: 'chunk', id: long, data: bytes('abc') })).toBe(null);
  const dropped = (await open('dropped', 2))!;
  // Not awaited, so that `stop` arrives while the opening is still under way; it must then yield
  // no id and leave no file.
  const opening = open('opening', 2);
  control.stop();
  expect([await control.file({ op: 'chunk', id: dropped, data: bytes('ab') }), await opening]).toEqual([null, null]);
  expect(readdirSync(folder()).sort()).toEqual(['a.txt', 'empty']);
});

test('no more than four files at a time, none too large, none where they can not be kept', async () => {
  expect([await open('x', MAX_FILE_BYTES + 1), await open('x', -1), await open('x', Number.NaN)]).toEqual([null, null, null]);
  // All five start together, so the limit of four must also count openings that have not finished.
  const opened = await Promise.all(['1', '2', '3', '4', '5'].map((name) => open(name, MAX_FILE_BYTES)));
  expect(opened.filter(Boolean)).toHaveLength(4);
  // Gives back the four places, which would otherwise keep the last opening from succeeding.
  control.stop();
  rmSync(folder(), { recursive: true });
  // A plain file where the folder belongs makes the opening fail with null; once it is gone, the
  // same control can open files again.
  writeFileSync(folder(), 'in the way');
  expect(await open('x', 1)).toBe(null);
  rmSync(folder());
  expect(await open('x', 1)).not.toBe(null);
});
