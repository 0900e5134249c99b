/** What some tests need of the computer, and Windows doesn't give: they are skipped where it is missing. */
import { mkdtempSync, readlinkSync, rmSync, symlinkSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { it } from 'vitest';

function canLink(): boolean {
  const folder = mkdtempSync(join(tmpdir(), 'av-links-'));
  try {
    symlinkSync(folder, join(folder, 'link'));
    return readlinkSync(join(folder, 'link')) !== '';
  } catch {
    return false;
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
}

/** Windows lets only administrators and developers make links. */
export const hasLinks = canLink();
/** `sh` and its programs, scripts that start themselves, signals, and rights of files as numbers. */
export const isPosix = process.platform !== 'win32';

export const withLinks = it.runIf(hasLinks);
export const onPosix = it.runIf(isPosix);

/** For what starts git many times: some systems take a second for each program. */
export const GIT_HEAVY = { timeout: 400_000 };
