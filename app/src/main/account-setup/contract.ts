/**
 * What crosses the wire to the service or is stored of it, read exactly: one key too many refuses the whole record. What is
 * accepted comes back in its one form, so that two records that mean the same are the same text.
 */

import type { CatalogEdit, CatalogItem, SkillDescriptor, ToolDescriptor } from '@agent-vantle/contract';
import { isRecord, isText } from '@agent-vantle/contract/reading';

/**
 * The account's whole list at one revision. Its items each have the revision of their own last
 * change, which can't be above the list's.
 */
export interface CatalogSnapshot {
  schemaVersion: 1;
  accountId: string;
  revision: number;
  items: CatalogItem[];
}

export interface CatalogMutation {
  mutationId: string;
  /** Of the snapshot that the change was made on. */
  expectedRevision: number;
  item: CatalogEdit;
}

/**
 * The largest signed 32-bit integer, 2^31 - 1.
 */
const MAX_REVISION = 2_147_483_647;
const MAX_ITEMS = 500;
const MAX_URL = 2048;
/**
 * One to 64 characters, the first a letter or digit, so a name can't begin with a dot or a dash.
 */
const NAME = /^[A-Za-z0-9][A-Za-z0-9._-]{0,63}$/;
const SCOPE = /^[A-Za-z0-9:._/-]{1,120}$/;
const UUID = /^[0-9a-f]{8}-[0-9a-f]{4}-[1-5][0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/i;
/**
 * Without the flag i, unlike UUID: ids in capitals are accepted and lowered by the readers, while
 * a digest in capitals is refused.
 */
const HASH = /^[0-9a-f]{64}$/;

type Fields = Record<string, unknown>;

const matches = (pattern: RegExp) => (value: unknown) => isText(value) && pattern.test(value);
export const isUuid = matches(UUID) as (value: unknown) => value is string;
export const isHash = matches(HASH) as (value: unknown) => value is string;
export const isName = matches(NAME) as (value: unknown) => value is string;
/**
 * Zero is allowed, for a list that has had no change yet; readItem asks for more than zero.
 */
export const isRevision = (value: unknown): value is number => Number.isSafeInteger(value) && (value as number) >= 0 && (value as number) <= MAX_REVISION;
/** The excluded names would mean something else as the key of an object. */
export const isAccount = (value: unknown): value is string =>
  isText(value) && value.length >= 1 && value.length <= 256 && !['__proto__', 'constructor', 'prototype'].includes(value);

/**
 * The same number of keys, with each expected one present as an own key, leaves no room for an
 * extra one. Callers rely on this before they take fields out of the value.
 */
export const hasExactly = (value: unknown, keys: readonly string[]): value is Fields =>
  isRecord(value) && Object.keys(value).length === keys.length && keys.every((key) => Object.hasOwn(value, key));

/**
 * The return type tells the compiler that the condition holds afterwards, so the readers need no
 * casts after a check. The message is the same for each refusal and doesn't say which rule failed.
 */
export function must(condition: unknown): asserts condition {
  if (!condition) throw new Error('Invalid catalog data');
}

function readUrl(text: unknown): string {
  must(isText(text) && text.length <= MAX_URL);
  // A text that can't be parsed throws here, with URL's own error. The parts come out normalised,
  // for example the host in small letters and the default port dropped.
  const { protocol, username, password, search, hash, hostname, href } = new URL(text);
  // The length is measured again on href, since normalising can make an address longer, for
  // instance by percent-encoding.
  must(protocol === 'https:' && !username && !password && !search && !hash && href.length <= MAX_URL);
  // Refuses a host without a dot, names under localhost or local, IPv4 addresses, which are digits
  // and dots, and IPv6 addresses, which contain a colon.
  must(hostname.includes('.') && !/\.(localhost|local)$/.test(hostname) && !/^[\d.]+$/.test(hostname) && !hostname.includes(':'));
  return href;
}

function readSkillSource(source: unknown): SkillDescriptor['source'] {
  // The set of keys decides which form is read, and the type must then agree. A source with both
  // an id and a sha256 fits neither form.
  if (hasExactly(source, ['type', 'id'])) {
    must(source.type === 'builtin' && isName(source.id));
    return { type: 'builtin', id: source.id };
  }
  must(hasExactly(source, ['type', 'fileId', 'sha256']));
  must(source.type === 'private-bundle' && isUuid(source.fileId) && isHash(source.sha256));
  return { type: 'private-bundle', fileId: source.fileId.toLowerCase(), sha256: source.sha256 };
}

export function readDescriptor(value: unknown): ToolDescriptor {
  must(isRecord(value));
  const { kind, name } = value;
  if (kind === 'skill') {
    must(hasExactly(value, ['kind', 'name', 'source']) && isName(name));
    return { kind, name, source: readSkillSource(value.source) };
  }
  if (kind === 'plugin') {
    must(hasExactly(value, ['kind', 'catalogId']) && isName(value.catalogId));
    return { kind, catalogId: value.catalogId };
  }
  if (kind === 'connection') {
    const { provider, scopes } = value;
    must(hasExactly(value, ['kind', 'provider', 'scopes']) && isName(provider));
    // A Set that is smaller than the list means that a scope was given twice. 32 scopes pass and
    // 33 don't.
    must(Array.isArray(scopes) && scopes.length <= 32 && scopes.every(matches(SCOPE)) && new Set(scopes).size === scopes.length);
    // Sorted as a copy, so the given record isn't changed. ['write', 'read'] and ['read', 'write']
    // thus give the same text.
    return { kind, provider, scopes: [...(scopes as string[])].sort() };
  }
  // Any kind that is left must be mcp; an unknown or missing one is refused here.
  must(kind === 'mcp' && isName(name));
  const { transport, bindingName, credentialRequired } = value;
  if (transport === 'local') {
    must(hasExactly(value, ['kind', 'name', 'transport', 'bindingName']) && isName(bindingName));
    return { kind, name, transport, bindingName };
  }
  must(transport === 'http' && hasExactly(value, ['kind', 'name', 'transport', 'url', 'credentialRequired']) && typeof credentialRequired === 'boolean');
  return { kind, name, transport, url: readUrl(value.url), credentialRequired };
}

const EDIT_KEYS = ['id', 'deleted', 'enabled', 'descriptor'];

/** An item as somebody wants it to be, without a revision. */
export function readEdit(value: unknown): CatalogEdit {
  must(hasExactly(value, EDIT_KEYS));
  const { id, deleted, enabled, descriptor } = value;
  must(isUuid(id) && typeof deleted === 'boolean' && typeof enabled === 'boolean');
  // The two states exclude each other: a deleted item is off and has no descriptor, and a live one
  // has a descriptor whether it is on or off.
  must(deleted ? !enabled && descriptor === null : descriptor !== null);
  return { id: id.toLowerCase(), deleted, enabled, descriptor: deleted ? null : readDescriptor(descriptor) };
}

/**
 * Takes an item down to its editable fields, leaving out its revision, in the same key order that
 * readEdit gives. An item and an edit can then be compared as text.
 */
export const editOf = ({ id, deleted, enabled, descriptor }: CatalogEdit): CatalogEdit => ({ id, deleted, enabled, descriptor });

export function readItem(value: unknown): CatalogItem {
  must(hasExactly(value, [...EDIT_KEYS, 'revision']));
  // The revision is split off because readEdit refuses a fifth key.
  const { revision, ...edit } = value;
  must(isRevision(revision) && revision > 0);
  const { id, deleted, enabled, descriptor } = readEdit(edit);
  return { id, revision, deleted, enabled, descriptor };
}

export function readSnapshot(value: unknown): CatalogSnapshot {
  must(hasExactly(value, ['schemaVersion', 'accountId', 'revision', 'items']));
  const { schemaVersion, accountId, revision } = value;
  must(schemaVersion === 1 && isAccount(accountId) && isRevision(revision));
  must(Array.isArray(value.items) && value.items.length <= MAX_ITEMS);
  const items = value.items.map(readItem);
  // Ids are compared after readItem has lowered them, so one id in two spellings counts as a
  // duplicate. An empty list passes both tests.
  must(new Set(items.map(({ id }) => id)).size === items.length && items.every((item) => item.revision <= revision));
  return { schemaVersion, accountId, revision, items };
}

export function readMutation(value: unknown): CatalogMutation {
  must(hasExactly(value, ['mutationId', 'expectedRevision', 'item']));
  const { mutationId, expectedRevision } = value;
  must(isUuid(mutationId) && isRevision(expectedRevision));
  // The item is read as an edit, so a change that brings a revision of its own is refused. What it
  // was based on is told by expectedRevision alone.
  return { mutationId: mutationId.toLowerCase(), expectedRevision, item: readEdit(value.item) };
}
