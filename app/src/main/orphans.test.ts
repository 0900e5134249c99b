/*
 * Checks how child processes are recorded, found and stopped. Most cases use a fresh temporary
 * home and a clock fixed at 5, so that the record can be compared literally. One starts real
 * processes on POSIX, and the Windows rules are tested with a made-up process table.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { onPosix } from '@agent-vantle/system/testing';
import { expect, test } from 'vitest';
import { createOrphans, descendants, isAlive } from './orphans';

const make = () => createOrphans({ home: mkdtempSync(join(tmpdir(), 'av-orphans-')), now: () => 5 });

// The three records fail in different ways: entries without a whole-number id, no list at all, and
// broken JSON. Tracking 123 twice leaves one entry with the later label.
test.each(['[null, 7, {"pid":"1; calc"}]', '{}', '[{'])('a damaged record (%s) is replaced by the next child', (damaged) => {
  const { PID_FILE, track, untrack } = make();
  writeFileSync(PID_FILE, damaged);
  track(123, 'engine');
  track(123, 'preview');
  expect(readFileSync(PID_FILE, 'utf8')).toBe('[{"pid":123,"label":"preview","at":5}]');
  untrack(123);
  expect(readFileSync(PID_FILE, 'utf8')).toBe('[]');
});

test('grandchildren end before their parents', () => {
  const table = [
    [2, 1],
    [3, 2],
    [4, 3],
    [5, 2],
    [6, 1],
  ] as const;
  // 2 has the children 3 and 5, and 4 belongs to 3, so 4 comes first. Neither 2 itself nor its
  // sibling 6 is listed.
  expect(descendants(2, table)).toEqual([4, 3, 5]);
});

/** On Windows its own program ends the tree. */
onPosix('a stopped child takes its own children along', async () => {
  const { adopt, killAll, running } = make();
  const idle = 'setInterval(() => {}, 1000)';
  // `detached` gives the grandchild a process group of its own, so it is reached only by following
  // parent ids.
  const script = `const { pid } = require('node:child_process').spawn(process.execPath, ['-e', '${idle}'], { detached: true, stdio: 'inherit' }); console.log(pid); ${idle}`;
  const child = adopt(spawn(process.execPath, ['-e', script]), 'preview');
  // The printed id proves that the grandchild has started before anything is stopped.
  const [output] = await once(child.stdout!, 'data');
  expect(isAlive(Number(String(output)))).toBe(true);
  // Both write to the same pipe, which closes only when neither is left.
  const closed = once(child, 'close');
  // Names only the adopted child, though its descendants are stopped as well.
  expect(killAll()).toEqual([child.pid]);
  await closed;
  expect(running()).toEqual([]);
});

test('after a crash only what this application left is ended, not who has its process id by now', () => {
  const ended: number[] = [];
  // All are recorded at 5. 102 started later, so its id was reused; 103 is another program, 104
  // has no known start and 105 no longer exists. Only 101 may be ended.
  const processes: Record<number, { image: string; startedAt: number | null }> = {
    101: { image: 'node.exe', startedAt: 4 },
    102: { image: 'node.exe', startedAt: 6 },
    103: { image: 'winword.exe', startedAt: 4 },
    104: { image: 'node.exe', startedAt: null },
  };
  const windows = { find: (pid: number) => processes[pid] ?? null, end: (pid: number) => void ended.push(pid) };
  const { track, reap } = createOrphans({ home: mkdtempSync(join(tmpdir(), 'av-orphans-')), now: () => 5, platform: 'win32', windows });
  for (const pid of [101, 102, 103, 104, 105]) track(pid, 'engine');
  expect([reap(() => {}), ended]).toEqual([1, [101]]);
});

// To `process.kill`, 0 and negative numbers mean whole process groups, so they must be refused
// before any signal is sent.
test.each([1, 0, -5, 1.5, '77', process.pid])('%s is never stopped', (pid) => expect(make().kill(pid as number)).toBe(false));
