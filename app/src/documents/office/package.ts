/** The parts of an Office package and what ties them together. */
import { posix } from 'node:path';
import type { Document, Element } from '@xmldom/xmldom';
import type JSZip from 'jszip';
import { DocError } from '../paths';
import { declaredSize, TooLarge, unpack } from '../zip';
import { els, parseXml } from './xml';

export const REL = {
  slide: 'http://schemas.openxmlformats.org/officeDocument/2006/relationships/slide',
  layout: 'http://schemas.openxmlformats.org/officeDocument/2006/relationships/slideLayout',
  notes: 'http://schemas.openxmlformats.org/officeDocument/2006/relationships/notesSlide',
} as const;
export const CONTENT_TYPES = '[Content_Types].xml';

export async function readXml(zip: JSZip, name: string): Promise<Document> {
  const entry = zip.file(name);
  if (!entry) throw new DocError(`The file is missing ${name}.`);
  let bytes: Buffer;
  try {
    // A part that this program put into the package has no stated size.
    bytes = await unpack(entry, declaredSize(entry) || Number.POSITIVE_INFINITY);
  } catch (error) {
    if (error instanceof TooLarge) throw new DocError(`The file's part ${name} is damaged.`);
    throw error;
  }
  return parseXml(bytes.toString('utf8'));
}

export interface Relationship {
  node: Element;
  id: string;
  type: string;
  external: boolean;
  /** The part's path in the package, none for something outside it. */
  target: string | null;
}
export interface Relationships {
  name: string;
  doc: Document | null;
  list: Relationship[];
}

export const relsName = (part: string): string => posix.join(posix.dirname(part), '_rels', `${posix.basename(part)}.rels`);

export async function relationships(zip: JSZip, part: string): Promise<Relationships> {
  const name = relsName(part);
  if (!zip.file(name)) return { name, doc: null, list: [] };
  const doc = await readXml(zip, name);
  return { name, doc, list: readRelationships(doc, part) };
}

export const readRelationships = (doc: Document, part: string): Relationship[] =>
  els(doc, 'rel', 'Relationship').map((node) => {
    const external = node.getAttribute('TargetMode') === 'External';
    const target = node.getAttribute('Target') ?? '';
    // A target that begins with a slash counts from the package's root.
    const path = target.startsWith('/') ? posix.normalize(target.slice(1)) : posix.join(posix.dirname(part), target);
    return { node, id: node.getAttribute('Id') ?? '', type: node.getAttribute('Type') ?? '', external, target: external ? null : path };
  });
