/*
 * Pins down which deep links, web addresses and local paths the application accepts, mostly as
 * tables of an input and its expected verdict. The near misses matter most: they differ from an
 * accepted input in one detail, so loosening a single condition makes a row fail. Rules that
 * depend on the system are reached by passing a platform name, whatever machine runs the tests.
 * Two tests need real files, since permission bits and links are read from the disk; each makes a
 * fresh temporary folder and removes it as its last step.
 */
import { mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { onPosix, withLinks } from '@agent-vantle/system/testing';
import { expect, test } from 'vitest';
import { externalOrigins, mayOpenExternally, sameOrigin, windowOpenDecision } from './addresses';
import { fromArgv, parse } from './deep-link';
import { isSafeToOpenExternally } from './safe-open';

/**
 * Kept in lower case because the results are compared with it: the first row below sends it in
 * upper case and expects it back lowered.
 */
const ID = '0a1b2c3d-0a1b-2c3d-4e5f-0a1b2c3d4e5f';

// The first two rows are the accepted shapes, and the later links each break one condition of
// `parse`: host, port, user name, path, fragment, a foreign key, the id, a line break, the scheme.
test.each([
  [`agentvantle://open?conversation=${ID.toUpperCase()}`, true],
  [`agentvantle://open/?conversation=${ID}`, true],
  [`agentvantle://other?conversation=${ID}`, false],
  [`agentvantle://open:80?conversation=${ID}`, false],
  [`agentvantle://me@open?conversation=${ID}`, false],
  [`agentvantle://open/x?conversation=${ID}`, false],
  [`agentvantle://open?conversation=${ID}#x`, false],
  [`agentvantle://open?conversation=${ID}&run=1`, false],
  ['agentvantle://open?conversation=abc', false],
  [`agentvantle://open?conversation=${ID}\nx`, false],
  [`https://open?conversation=${ID}`, false],
  [null, false],
])('deep link %s is accepted: %s', (link, accepted) => {
  expect(parse(link)).toEqual(accepted ? { action: 'open', conversation: ID } : null);
});

test('the first valid link of a command line counts', () => {
  // The first link has the right scheme but an unknown key, so the search has to go on to the
  // second, whose scheme is in mixed case.
  expect(fromArgv(['app', '--x', 'agentvantle://open?nothing=1', `AgentVantle://open?conversation=${ID}`])?.conversation).toBe(ID);
  // A string can be looped over too, so only the array test keeps it out.
  expect(fromArgv('agentvantle://open')).toBeNull();
});

// Only the last dot of the last path segment counts: `archive.sh.txt` is a txt, and the folder
// `b.exe` says nothing about `c`. A dot in first place, as in `.bashrc`, starts a name and not an
// extension.
test.each([
  ['report.PDF', true],
  ['setup.EXE', false],
  ['notes', true],
  ['.bashrc', true],
  ['archive.sh.txt', true],
  ['run.sh', false],
  ['/a/b.exe/c', true],
  ['', false],
  ['  ', false],
])('%s may be opened: %s', (path, safe) => expect(isSafeToOpenExternally(path, 'linux')).toBe(safe));

test('Windows ignores dots and blanks at the end of a name, so the check does too', () => {
  // `tool.exe. ` is stripped to `tool.exe` and refused for its extension. `notes.` becomes
  // `notes`, which has none and so passes on Windows.
  expect(isSafeToOpenExternally('tool.exe. ', 'win32')).toBe(false);
  expect(isSafeToOpenExternally('notes.', 'win32')).toBe(true);
});

onPosix('what one system would run and another shows is judged by the system', () => {
  // `py` stands only in the list for Windows, so the same name gets two verdicts.
  expect(['win32', 'linux'].map((platform) => isSafeToOpenExternally('main.py', platform as NodeJS.Platform))).toEqual([false, true]);
  const folder = mkdtempSync(join(tmpdir(), 'av-programs-'));
  // Any execute bit makes a file without an extension a program, and 0o755 has all three. LICENSE
  // is written with the default mode, which has none. Only the platform 'darwin' leads to this
  // look at the disk.
  writeFileSync(join(folder, 'README'), '#!/bin/sh', { mode: 0o755 });
  writeFileSync(join(folder, 'LICENSE'), 'text');
  expect(['README', 'LICENSE'].map((name) => isSafeToOpenExternally(join(folder, name), 'darwin'))).toEqual([false, true]);
  rmSync(folder, { recursive: true });
});

withLinks('a link named like a document is judged by what it leads to', () => {
  const folder = mkdtempSync(join(tmpdir(), 'av-links-'));
  for (const name of ['run.command', 'real.txt']) writeFileSync(join(folder, name), '');
  // The link's own name would pass as a pdf; the refusal comes from its target, `run.command`. The
  // second link leads to a txt and shows that links as such are not refused.
  symlinkSync(join(folder, 'run.command'), join(folder, 'report.pdf'));
  symlinkSync(join(folder, 'real.txt'), join(folder, 'notes.pdf'));
  expect(['report.pdf', 'notes.pdf'].map((name) => isSafeToOpenExternally(join(folder, name)))).toEqual([false, true]);
  rmSync(folder, { recursive: true });
});

// No current page is passed, so 'navigate' can't occur here. `nonsense` is denied because it
// doesn't parse without a base address.
test.each([
  ['https://example.org/x', 'external'],
  ['http://localhost:3000', 'deny'],
  ['http://[::1]/', 'deny'],
  ['mailto:a@b.example', 'deny'],
  ['file:///etc/passwd', 'deny'],
  ['nonsense', 'deny'],
])('a link to %s: %s', (address, decision) => expect(windowOpenDecision(address)).toBe(decision));

test('origins are compared whole, and only listed https origins open outside', () => {
  expect(sameOrigin('agentvantle-app://app/index.html', 'agentvantle-app://app/x')).toBe(true);
  // A comparison by prefix would let this host through, as it begins with `app`.
  expect(sameOrigin('agentvantle-app://app', 'agentvantle-app://app.evil.example')).toBe(false);
  expect(sameOrigin('http://a:1', 'http://a:2')).toBe(false);
  const origins = externalOrigins(['https://site.example/path', 'broken']);
  expect(mayOpenExternally('https://site.example/other?x=1', origins)).toBe(true);
  expect(mayOpenExternally('https://site.example.evil.example/', origins)).toBe(false);
  expect(mayOpenExternally('http://site.example/', origins)).toBe(false);
  // Its text would be a listed origin, so this fails as soon as the type test gives way to a
  // conversion.
  expect(mayOpenExternally({ toString: () => 'https://site.example' }, origins)).toBe(false);
});
