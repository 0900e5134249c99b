/*
 * Checks the readers of catalog data and bundles from both sides: what they accept comes back in
 * its one form, and what breaks a rule is refused with one fixed message. Small valid records are
 * built first, and most cases change a single thing in one of them, so that a refusal points at
 * the rule under test. Tables pair each case with the reader it goes through. Bundles are built by
 * a helper that encodes them as the service's document, and then read like any download.
 */
import { expect, test } from 'vitest';
import { readBundle } from './bundle';
import { readDescriptor, readEdit, readItem, readMutation, readSnapshot } from './contract';

/**
 * Capitals on purpose: the readers take an id in either case and give it back in small letters,
 * which is the second constant.
 */
const ID = 'AAAAAAAA-0000-4000-8000-00000000000A';
const id = ID.toLowerCase();
const hash = 'a'.repeat(64);
const notes = { kind: 'connection', provider: 'notion', scopes: [] };
const live = { id, deleted: false, enabled: true, descriptor: notes };
const gone = { id, deleted: true, enabled: false, descriptor: null };
const remote = (url: string) => ({ kind: 'mcp', name: 'a', transport: 'http', url, credentialRequired: false });
/**
 * The list stands at revision 3 unless told otherwise, which is why an item at revision 4 is ahead
 * of it further down.
 */
const snapshot = (items: object[], revision = 3) => ({ schemaVersion: 1, accountId: 'sam', revision, items });
/**
 * Gives distinct texts, s0 to s32 for a count of 33, so that the list breaks the limit of 32
 * without also holding a scope twice.
 */
const apps = (count: number) => Array.from({ length: count }, (_, n) => `s${n}`);

// Each row holds a title, a reader, what it is given and what must come back. The private skill is
// given with its keys in another order, and its fileId in capitals, to show that both are put
// right.
test.each<[string, (value: unknown) => unknown, object, object]>([
  ['scopes in order', readDescriptor, { ...notes, scopes: ['write', 'read'] }, { ...notes, scopes: ['read', 'write'] }],
  ['an address in its one form', readDescriptor, remote('HTTPS://Tools.Example.COM:443'), remote('https://tools.example.com/')],
  ['an address with a port', readDescriptor, remote('https://a.example:8443/mcp'), remote('https://a.example:8443/mcp')],
  [
    'a private skill',
    readDescriptor,
    { source: { sha256: hash, fileId: ID, type: 'private-bundle' }, name: 'x', kind: 'skill' },
    { kind: 'skill', name: 'x', source: { type: 'private-bundle', fileId: id, sha256: hash } },
  ],
  ['ids in small letters', readEdit, { ...live, id: ID }, live],
  ['an empty list', readSnapshot, snapshot([], 0), snapshot([], 0)],
  ['a first change', readMutation, { mutationId: ID, expectedRevision: 0, item: gone }, { mutationId: id, expectedRevision: 0, item: gone }],
])('accepts %s', (_what, read, given, expected) => {
  // Compared as text because toEqual would overlook the order of keys, and that order is part of
  // the one form.
  expect(JSON.stringify(read(given))).toBe(JSON.stringify(expected));
});

// The addresses are spread in as rows of their own, each wrong in one respect: scheme, query,
// user, fragment, a host without a dot, a local name, and numeric hosts.
test.each<[string, (value: unknown) => unknown, unknown]>([
  ['a key too many', readDescriptor, { ...notes, name: 'x' }],
  ['a mixed source', readDescriptor, { kind: 'skill', name: 'x', source: { type: 'builtin', id: 'x', sha256: hash } }],
  ['a scope twice', readDescriptor, { ...notes, scopes: ['a', 'a'] }],
  ['33 scopes', readDescriptor, { ...notes, scopes: apps(33) }],
  ...[
    'http://a.example',
    'https://a.example/?q',
    'https://u@a.example',
    'https://a.example/#x',
    'https://host',
    'https://a.local',
    'https://1.2.3.4',
    'https://[::1]',
  ].map((url): [string, typeof readDescriptor, object] => [url, readDescriptor, remote(url === 'https://a.example/?q' ? `${url}=1` : url)]),
  ['a deleted item in use', readEdit, { ...gone, enabled: true }],
  ['a deleted item with a tool', readEdit, { ...gone, descriptor: notes }],
  ['a live item without one', readEdit, { ...live, descriptor: null }],
  ['an item at revision 0', readItem, { ...live, revision: 0 }],
  ['a change with a revision', readMutation, { mutationId: id, expectedRevision: 0, item: { ...live, revision: 1 } }],
  [
    'one id in two spellings',
    readSnapshot,
    snapshot([
      { ...live, revision: 1 },
      { ...live, id: ID, revision: 1 },
    ]),
  ],
  ['an item ahead of its list', readSnapshot, snapshot([{ ...live, revision: 4 }])],
  ['an account that is no key', readSnapshot, { ...snapshot([]), accountId: '__proto__' }],
])('refuses %s', (_what, read, given) => {
  // The message matters: it shows that one of the readers' own conditions refused the value, and
  // not some unrelated error on the way.
  expect(() => read(given)).toThrow('Invalid catalog data');
});

/**
 * Writes the keys in the opposite order to the canonical form, so each bundle read here has to be
 * rebuilt. A list of pairs is taken as well as an object.
 */
const bundle = (files: Record<string, string> | [string, string][]) => {
  const entries = Array.isArray(files) ? files : Object.entries(files);
  return Buffer.from(JSON.stringify({ files: entries.map(([path, content]) => ({ content, path })), schemaVersion: 1 }));
};
const text = Buffer.from('# Notes').toString('base64');

test('a bundle is the same whatever the order of its files', () => {
  const one = readBundle(bundle({ 'SKILL.md': text, 'a/empty.txt': '' }));
  expect(readBundle(bundle({ 'a/empty.txt': '', 'SKILL.md': text }))).toEqual(one);
  // Reading the canonical bytes again must change nothing; otherwise the digest would not be a
  // stable identity.
  expect(readBundle(one.bytes)).toEqual(one);
  // Capitals sort before small letters by code unit, so SKILL.md comes first in either input.
  expect(one.files.map(({ path }) => path)).toEqual(['SKILL.md', 'a/empty.txt']);
});

// All but the cases about instructions have a valid SKILL.md, so the other file is what fails.
// "QR==" and "QQ" both decode to the byte of "QQ==", but neither is how that byte is encoded. The
// large file is one byte over its limit, yet its 174,764 characters fit the document's, so the
// limit for a single file is what refuses it.
test.each<[string, Record<string, string>]>([
  ['two spellings of a name', { 'SKILL.md': text, 'skill.md': text }],
  ['a file where a folder is', { 'SKILL.md': text, a: '', 'A/b': '' }],
  ['no instructions at the top', { 'a/SKILL.md': text }],
  ['empty instructions', { 'SKILL.md': '' }],
  ['bits left over', { 'SKILL.md': text, a: 'QR==' }],
  ['no padding', { 'SKILL.md': text, a: 'QQ' }],
  ['a way out', { 'SKILL.md': text, '../a': '' }],
  ['a device', { 'SKILL.md': text, 'a/com1.txt': '' }],
  ['a name that ends in a dot', { 'SKILL.md': text, 'a.': '' }],
  ['a file too large', { 'SKILL.md': text, a: Buffer.alloc(131_073).toString('base64') }],
])('refuses a bundle with %s', (_what, files) => {
  expect(() => readBundle(bundle(files))).toThrow('Invalid catalog data');
});
