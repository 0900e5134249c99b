/*
 * Drives the boot records against a real file in a temporary folder that is made anew for each
 * test. Every records() call builds a new instance, so what one step knows of an earlier one has
 * gone through the disk, as it would between two runs of the program.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { createBootRecords, EMPTY, normalise, offerSentence } from './boot-record';

let home: string;
const records = (platform: NodeJS.Platform = 'win32') => createBootRecords({ home, downloads: 'https://a.test/downloads', platform });

beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'boot-record-'));
});
afterEach(() => rmSync(home, { recursive: true, force: true }));

it.each([
  [{ failures: 250 }, { failures: 99 }],
  [{ failures: -1, version: '1.2', previousVersion: '1.2.3-beta.1' }, { previousVersion: '1.2.3-beta.1' }],
  [{ lastError: 'Disk Full', pendingUpdate: '1.2.3; rm', failedUpdate: 7 }, {}],
  [null, {}],
])('reads %j as what is valid of it', (stored, valid) => {
  expect(normalise(stored)).toEqual({ ...EMPTY, ...valid });
});

it('tells an update that took from one that did not', () => {
  records().installing('1.9.0', '2.0.0');
  // A start counts as failed until succeeded is called, so even the update that took stands at 1.
  expect(records().started('2.0.0')).toMatchObject({ failures: 1, pendingUpdate: null, failedUpdate: null, previousVersion: '1.9.0' });
  records().installing('1.9.0', '2.0.0');
  // The old version runs while 2.0.0 was pending: the installation is noted as missed, and the
  // count begins at 1 again.
  expect(records().started('1.9.0')).toMatchObject({ failures: 1, version: '1.9.0', failedUpdate: '2.0.0' });
});

it('offers the version that worked after three failed starts, until one succeeds', () => {
  records().installing('1.9.0', '2.0.0');
  // Two starts leave the count at 2, one short of MAX_FAILURES; the third start below tips it.
  for (let start = 0; start < 2; start += 1) records().started('2.0.0');
  expect(records().offer('2.0.0')).toBeNull();
  records().started('2.0.0');
  const url = 'https://a.test/downloads/Agent%20Vantle-Setup-1.9.0.exe';
  expect(records().offer('2.0.0')).toEqual({ version: '1.9.0', url, failures: 3 });
  expect(offerSentence(records().offer('2.0.0'))).toContain(`3 times since it updated. You can reinstall the version that worked, 1.9.0, from ${url}.`);
  // Reads the same file as another system, where the offer gives the downloads page and no
  // installer name.
  expect(records('darwin').offer('2.0.0')?.url).toBe('https://a.test/downloads');
  records().succeeded('2.0.0');
  expect(records().offer('2.0.0')).toBeNull();
});

it('starts anew from a damaged file', () => {
  records().started('1.0.0');
  writeFileSync(join(home, 'logs', 'update-recovery.json'), '{ "failures": ');
  expect(records().read()).toEqual(EMPTY);
  expect(records().started('1.0.0').failures).toBe(1);
});
