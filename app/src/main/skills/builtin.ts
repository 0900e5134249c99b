/** Verifies the skills that ship with the application against the manifest that its build wrote beside the code. */
import { lstatSync } from 'node:fs';
import { isAbsolute, join, normalize } from 'node:path';
import { record } from '@agent-vantle/contract/reading';
import { sha256 } from '../../base/digest';
import { parse } from '../../base/front-matter';
import { isWindowsTrap } from '../../base/write-into';
import { MAX_FILE_BYTES, readSteady, skillFingerprint } from './fingerprint';
import { SOURCE_RECORD } from './library';
import { validName } from './names';

export const MAX_ITEMS = 160;
export const MANIFEST = join(import.meta.dirname, 'builtin-skills-manifest.json');
const MAX_MANIFEST_BYTES = 131_072;
const MAX_PROVENANCE_BYTES = 8192;

/**
 * These five fields are both what the build records and what the load computes again, so a new
 * field has to be added to inspectBuiltin and isItem together.
 */
export interface BuiltinItem {
  id: string;
  name: string;
  sha256: string;
  source: 'app' | 'upstream';
  /** Of the skill's provenance record; only skills written for the application may do without one. */
  provenanceSha256: string | null;
}

export interface BuiltinSkill {
  readonly directory: string;
  readonly sha256: string;
}

const DIGEST = /^[0-9a-f]{64}$/;

/**
 * One to 64 characters, the first a letter or digit, so neither "..", a hidden name nor a path
 * with a slash can be joined to the skills folder.
 */
export const validId = (id: unknown): id is string => typeof id === 'string' && /^[A-Za-z0-9][\w.-]{0,63}$/.test(id) && !isWindowsTrap(id);

const isText = (value: unknown, most = Number.POSITIVE_INFINITY): value is string => typeof value === 'string' && value.length > 0 && value.length <= most;
const isDate = (value: unknown) => isText(value) && !Number.isNaN(Date.parse(value));
/**
 * Compares the exact set of keys in any order: one too many fails like one missing. It sorts the
 * given array in place, so pass a fresh one.
 */
const hasKeys = (value: Record<string, unknown>, keys: string[]) => Object.keys(value).sort().join() === keys.sort().join();
/**
 * Malformed UTF-8 throws here instead of turning into replacement characters.
 */
const decode = (bytes: Buffer): string => new TextDecoder('utf-8', { fatal: true }).decode(bytes);

/**
 * Accepts relative paths with forward slashes. "/a" and "a//b" fail on an empty part, "a/../b" on
 * the dots, and "C:/a" on the colon.
 */
function isPortable(path: unknown): path is string {
  return isText(path, 512) && path.split('/').every((part) => part !== '' && part !== '.' && part !== '..' && !/[\\:\u0000-\u001F]/.test(part));
}

/**
 * The repository must be exactly two segments, such as "owner/name", and ref must be 40 lowercase
 * hex digits, so a branch or tag name doesn't pass.
 */
function isFromRepository({ repo, ref, path, adapted }: Record<string, unknown>): boolean {
  const owned = isPortable(repo) && /^[\w.-]+\/[\w.-]+$/.test(repo);
  return owned && typeof ref === 'string' && /^[0-9a-f]{40}$/.test(ref) && isPortable(path) && typeof adapted === 'boolean';
}

/** Where a skill says that it comes from; null when the record has none of the accepted shapes. */
function declaredSource(found: Record<string, unknown>): BuiltinItem['source'] | null {
  // The key set picks the shape. Once it matches, a bad value gives null at once and the other
  // shapes are not tried.
  if (hasKeys(found, ['repo', 'ref', 'path', 'fetchedAt', 'adapted'])) return isFromRepository(found) && isDate(found.fetchedAt) ? 'upstream' : null;
  if (hasKeys(found, ['repo', 'ref', 'version', 'path', 'adapted', 'scope', 'sha256'])) {
    const digests = Object.entries(record(found.sha256));
    // An empty list must be refused separately, since every() is true for it.
    const pinned = digests.length > 0 && digests.every(([path, digest]) => isPortable(path) && typeof digest === 'string' && DIGEST.test(digest));
    return isFromRepository(found) && /^\d+\.\d+\.\d+$/.test(String(found.version)) && isText(found.scope, 1024) && pinned ? 'upstream' : null;
  }
  const { author, type, authoredAt, license, research } = found;
  const authored =
    hasKeys(found, ['author', 'type', 'authoredAt', 'license', 'research']) &&
    author === 'Agent Vantle contributors' &&
    type === 'original' &&
    /^\d{4}-\d{2}-\d{2}$/.test(String(authoredAt)) &&
    isDate(authoredAt) &&
    license === 'MIT' &&
    isPortable(research);
  return authored ? 'app' : null;
}

/** A metadata file: one plain file within its limit, steady while it is read. */
function readBounded(file: string, limit: number): Buffer {
  // lstat looks at a link itself, so a symbolic link is no file here. A link count above one means
  // that the same content can be changed under another name.
  const status = lstatSync(file);
  if (!status.isFile() || status.nlink !== 1 || status.size > limit) throw new Error('Unsafe builtin skill metadata');
  return readSteady(file, status, 'Builtin skill metadata changed');
}

const isMissing = (error: unknown) => (error as NodeJS.ErrnoException).code === 'ENOENT';

/**
 * Without a record the skill counts as written for the application, with a null digest. Only a
 * missing file is read that way; one that is too large, linked or malformed throws.
 */
function provenance(folder: string): Pick<BuiltinItem, 'source' | 'provenanceSha256'> {
  let bytes: Buffer;
  try {
    bytes = readBounded(join(folder, SOURCE_RECORD), MAX_PROVENANCE_BYTES);
  } catch (error) {
    if (isMissing(error)) return { source: 'app', provenanceSha256: null };
    throw error;
  }
  const source = declaredSource(record(JSON.parse(decode(bytes))));
  if (!source) throw new Error('Invalid builtin skill provenance');
  // The digest covers the raw bytes, so even a change of white space in the record shows.
  return { source, provenanceSha256: sha256(bytes) };
}

function mustBeFolder(path: string): void {
  // A link to a directory fails too, because lstat does not follow it.
  if (!lstatSync(path).isDirectory()) throw new Error('Unsafe builtin skill directory');
}

/**
 * Computes a skill's manifest entry from what is on disk. The build calls it to write the list and
 * loadBuiltinSkills to check it, so a change in what it returns makes manifests written earlier
 * fail.
 */
export function inspectBuiltin(root: string, id: string): BuiltinItem {
  if (!validId(id)) throw new Error('Invalid builtin skill id');
  const folder = join(root, 'skills', id);
  // Checked from the outside in, before anything below is read.
  for (const path of [root, join(root, 'skills'), folder]) mustBeFolder(path);
  const digest = skillFingerprint(folder);
  const found = parse(decode(readBounded(join(folder, 'SKILL.md'), MAX_FILE_BYTES)));
  const declared = provenance(folder);
  // The fingerprint is taken again after SKILL.md and the provenance were read. If the two differ,
  // the folder changed in between and the parts may not belong together.
  if (!found?.description || !validName(found.name) || found.name !== id || skillFingerprint(folder) !== digest) {
    throw new Error('Builtin skill identity mismatch');
  }
  return { id, name: found.name, sha256: digest, ...declared };
}

function isItem(value: unknown): value is BuiltinItem {
  const item = record(value);
  const { id, name, sha256: digest, source, provenanceSha256 } = item;
  return (
    hasKeys(item, ['id', 'name', 'sha256', 'source', 'provenanceSha256']) &&
    validId(id) &&
    name === id &&
    typeof digest === 'string' &&
    DIGEST.test(digest) &&
    (source === 'app' || source === 'upstream') &&
    (provenanceSha256 === null ? source === 'app' : typeof provenanceSha256 === 'string' && DIGEST.test(provenanceSha256))
  );
}

/**
 * Every fault ends in the same error, whether in the encoding, the JSON, an item or the list as a
 * whole.
 */
export function parseManifest(bytes: Buffer): { schemaVersion: 1; items: BuiltinItem[] } {
  try {
    const manifest = record(JSON.parse(decode(bytes)));
    const { schemaVersion, items } = manifest;
    if (hasKeys(manifest, ['schemaVersion', 'items']) && schemaVersion === 1 && Array.isArray(items) && items.every(isItem)) {
      // Ids are compared in lower case because "a" and "A" are one folder on file systems that
      // ignore case.
      const ids = new Set(items.map(({ id }) => id.toLowerCase()));
      if (items.length >= 1 && items.length <= MAX_ITEMS && ids.size === items.length) return { schemaVersion, items };
    }
  } catch {
    // Not even JSON: the sentence below says enough.
  }
  throw new Error('Invalid builtin skill manifest');
}

/** All or nothing: one skill that isn't as it shipped fails them all. */
export function loadBuiltinSkills(root: string, { required = false, manifest = MANIFEST } = {}): ReadonlyMap<string, BuiltinSkill> {
  // normalize leaves a clean path as it is, so "/a/../b" and "/a//b" are refused, as is a relative
  // path.
  if (typeof root !== 'string' || !isAbsolute(root) || normalize(root) !== root || typeof required !== 'boolean') {
    throw new Error('Invalid builtin skill resource root');
  }
  try {
    for (const path of [root, join(root, 'skills')]) mustBeFolder(path);
  } catch (error) {
    // Only a missing root or skills folder gives the empty map. Once both exist, a missing
    // manifest throws even when skills are not required.
    if (!required && isMissing(error)) return new Map();
    throw error;
  }
  const verified = new Map<string, BuiltinSkill>();
  for (const item of parseManifest(readBounded(manifest, MAX_MANIFEST_BYTES)).items) {
    const found = inspectBuiltin(root, item.id);
    // The parser has made sure that an item has exactly the five known keys, so this compares them
    // all.
    if ((Object.keys(item) as (keyof BuiltinItem)[]).some((key) => found[key] !== item[key])) throw new Error('Builtin skill verification failed');
    // Callers share this object through the map; freezing keeps the verified path and digest from
    // being changed later.
    verified.set(item.id, Object.freeze({ directory: join(root, 'skills', item.id), sha256: found.sha256 }));
  }
  return verified;
}
