/*
 * Copies the fixture skills into a temporary resource root, writes a manifest for them, then
 * damages one thing at a time and expects the load to fail. The manifest comes from the same
 * inspection that the load repeats, so an untouched copy matches by construction. Each test must
 * make its change after the setup, or the change would be recorded as the shipped state. The last
 * test feeds the manifest parser directly, without files.
 */
import { cpSync, linkSync, mkdirSync, mkdtempSync, readdirSync, renameSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { hasLinks } from '@agent-vantle/system/testing';
import { beforeEach, expect, test } from 'vitest';
import { inspectBuiltin, loadBuiltinSkills, parseManifest } from './builtin';

const FIXTURES = join(import.meta.dirname, 'fixtures');
let root: string;
let manifest: string;
const at = (...path: string[]) => join(root, 'skills', ...path);

beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'av-builtin-'));
  cpSync(FIXTURES, join(root, 'skills'), { recursive: true });
  manifest = join(root, 'manifest.json');
  const items = readdirSync(at()).map((id) => inspectBuiltin(root, id));
  writeFileSync(manifest, JSON.stringify({ schemaVersion: 1, items }));
});

const load = () => loadBuiltinSkills(root, { required: true, manifest });

// The load walks the manifest, not the folder, so the extra directory is neither returned nor an
// error.
test('what ships is trusted, whatever lies beside it', () => {
  mkdirSync(at('not-listed'));
  expect([...load().keys()].sort()).toEqual(['plain-notes', 'word-count']);
  expect(load().get('word-count')?.directory).toBe(at('word-count'));
});

const LINKS: [string, () => void, string][] = [
  ['a link in a skill', () => symlinkSync('/etc/hostname', at('word-count', 'more')), 'Skill links are not portable'],
  [
    'a skill that is a link itself',
    () => {
      // The content stays reachable under the old path, so only the check on the folder itself can
      // tell the difference.
      renameSync(at('word-count'), join(root, 'elsewhere'));
      symlinkSync(join(root, 'elsewhere'), at('word-count'));
    },
    'Unsafe builtin skill directory',
  ],
];

// The cases fail at different depths. A renamed folder is missed before anything is read, a hard
// link gives SKILL.md a link count of two, and a deleted provenance record leaves a valid skill
// that no longer equals its manifest entry.
test.each<[string, () => void, string]>([
  ['one changed byte', () => writeFileSync(at('word-count', 'scripts', 'count.py'), 'print(2)\n'), 'Builtin skill verification failed'],
  ['another name', () => renameSync(at('plain-notes'), at('word-count-2')), 'ENOENT'],
  ['a second name of a file', () => linkSync(at('word-count', 'SKILL.md'), join(root, 'again')), 'Unsafe skill file'],
  ...(hasLinks ? LINKS : []),
  ['no provenance', () => rmSync(at('plain-notes', '.agent-vantle-source.json')), 'Builtin skill verification failed'],
  [
    'a provenance of no known shape',
    () => writeFileSync(at('plain-notes', '.agent-vantle-source.json'), JSON.stringify({ author: 'Somebody else' })),
    'Invalid builtin skill provenance',
  ],
])('%s fails the whole load', (_what, change, message) => {
  change();
  expect(load).toThrow(message);
});

test('a source tree without skills is fine until they are required', () => {
  // Removes the whole skills folder but leaves the manifest, so the missing folder alone decides
  // the outcome.
  rmSync(at(), { recursive: true });
  expect(loadBuiltinSkills(root, { manifest }).size).toBe(0);
  expect(load).toThrow('ENOENT');
  expect(() => loadBuiltinSkills('relative')).toThrow('Invalid builtin skill resource root');
});

test('a manifest is taken as a whole or not at all', () => {
  const item = { id: 'a', name: 'a', sha256: 'f'.repeat(64), source: 'app', provenanceSha256: null };
  const parse = (items: unknown[]) => parseManifest(Buffer.from(JSON.stringify({ schemaVersion: 1, items })));
  expect(parse([item]).items).toEqual([item]);
  // In order: no items, ids that differ only in case, a name unlike its id, an upstream skill
  // without a provenance digest, a reserved Windows device name, an unknown key, and 161 items
  // where 160 is the most.
  const faulty = [
    [],
    [item, { ...item, id: 'A', name: 'A' }],
    [{ ...item, name: 'b' }],
    [{ ...item, source: 'upstream' }],
    [{ ...item, id: 'con', name: 'con' }],
    [{ ...item, more: 1 }],
    Array.from({ length: 161 }, (_entry, index) => ({ ...item, id: `a${index}`, name: `a${index}` })),
  ];
  for (const items of faulty) expect(() => parse(items)).toThrow('Invalid builtin skill manifest');
});
