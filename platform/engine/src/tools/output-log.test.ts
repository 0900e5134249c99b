/*
 * Checks that a log whose file refuses each write goes on from memory and counts the rest as lost.
 */
import { mkdtempSync, rmSync, symlinkSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { createOutputLog } from './output-log';

it.runIf(process.platform === 'linux')('keeps the beginning and the end of an output that has no room', () => {
  const folder = mkdtempSync(join(tmpdir(), 'av-output-'));
  // A link, since the log removes the file that it could not fill.
  const file = join(folder, 'log');
  const log = createOutputLog(() => {
    symlinkSync('/dev/full', file);
    return file;
  });
  log.add('begin\n');
  // With the 6 characters before, this passes the 64,000 held in memory, so the log turns to its
  // file.
  log.add('x'.repeat(70_000));
  log.add('\nthe end');
  // 6 + 70,000 + 8 = 70,014.
  expect([log.read(0, 100), log.size + log.lost.size, log.lost.end.slice(-9), log.file()]).toEqual(['begin\n', 70_014, 'x\nthe end', null]);
  log.close(false);
  rmSync(folder, { recursive: true });
});
