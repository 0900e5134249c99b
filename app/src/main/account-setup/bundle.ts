/** A private skill as the service stores it: one JSON document that holds its files. */

import { isText } from '@agent-vantle/contract/reading';
import { sha256 } from '../../base/digest';
import { isWindowsTrap } from '../../base/write-into';
import { hasExactly, must } from './contract';

interface BundleFile {
  path: string;
  bytes: Buffer;
}

export interface SkillBundle {
  /** The document in its one form, whose digest is the bundle's identity. */
  bytes: Buffer;
  sha256: string;
  fileCount: number;
  files: BundleFile[];
}

export const MAX_BUNDLE_BYTES = 524_288;
const MAX_FILES = 50;
const MAX_FILE_BYTES = 131_072;
/**
 * Counts decoded bytes. That many bytes take about 349,528 characters in base64, so a bundle at
 * this limit still fits into MAX_BUNDLE_BYTES.
 */
const MAX_TOTAL_BYTES = 262_144;
const MAX_INSTRUCTIONS = 65_536;
const FORBIDDEN = /[\\:<>"|?*\u0000-\u001F\u007F]/;

/**
 * Malformed bytes throw instead of turning into replacement characters, and a byte order mark is
 * kept as text. JSON.parse then refuses a document that begins with one.
 */
export const decodeText = (bytes: Uint8Array): string => new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(bytes);

const isSegment = (part: string) => part !== '' && part !== '.' && part !== '..' && part.length <= 120 && !isWindowsTrap(part);

/** A path that every computer can hold. */
function isPortable(path: string): boolean {
  const parts = path.split('/');
  // The NFC test refuses a path in decomposed form, as two spellings of one accented name would
  // look alike but compare as different.
  return path.length <= 512 && path === path.normalize('NFC') && !FORBIDDEN.test(path) && parts.length <= 20 && parts.every(isSegment);
}

export function readBundle(document: Uint8Array): SkillBundle {
  must(document instanceof Uint8Array && document.length <= MAX_BUNDLE_BYTES);
  const value: unknown = JSON.parse(decodeText(document));
  must(hasExactly(value, ['schemaVersion', 'files']) && value.schemaVersion === 1);
  must(Array.isArray(value.files) && value.files.length >= 1 && value.files.length <= MAX_FILES);

  const taken: string[] = [];
  let total = 0;
  const files = value.files.map((entry: unknown): BundleFile => {
    must(hasExactly(entry, ['path', 'content']));
    const { path, content } = entry;
    must(isText(path) && isText(content) && isPortable(path));
    const name = path.toLowerCase();
    // Compared in small letters, since some file systems ignore case. With "a" taken, "A" and
    // "a/b" are refused, the latter because "a" can't be both file and folder; "ab" is fine.
    must(taken.every((other) => other !== name && !other.startsWith(`${name}/`) && !name.startsWith(`${other}/`)));
    taken.push(name);
    const bytes = Buffer.from(content, 'base64');
    total += bytes.length;
    // Buffer skips over bad base64 without an error, so the bytes are encoded again: "QR==" comes
    // back as "QQ==" and is refused.
    must(bytes.toString('base64') === content && bytes.length <= MAX_FILE_BYTES && total <= MAX_TOTAL_BYTES);
    return { path, bytes };
  });
  // By code unit and not by language, so each computer gets the same order. Paths are distinct by
  // now, so equality needs no case.
  files.sort((a, b) => (a.path < b.path ? -1 : 1));

  const instructions = files.find(({ path }) => path === 'SKILL.md')?.bytes;
  must(instructions && instructions.length >= 1 && instructions.length <= MAX_INSTRUCTIONS && !decodeText(instructions).includes('\0'));

  // Key order and file order are fixed here, so the digest depends on the content and not on how
  // the given document was laid out.
  const canonical = { schemaVersion: 1, files: files.map(({ path, bytes }) => ({ path, content: bytes.toString('base64') })) };
  const bytes = Buffer.from(JSON.stringify(canonical));
  return { bytes, sha256: sha256(bytes), fileCount: files.length, files };
}
