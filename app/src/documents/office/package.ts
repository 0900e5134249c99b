/** The parts of an Office package and what ties them together. */
import { posix } from 'node:path';
import type { Document, Element } from '@xmldom/xmldom';
import { els } from './xml';

export const REL = {
  layout: 'http://schemas.openxmlformats.org/officeDocument/2006/relationships/slideLayout',
  notes: 'http://schemas.openxmlformats.org/officeDocument/2006/relationships/notesSlide',
} as const;
export const CONTENT_TYPES = '[Content_Types].xml';

export interface Relationship {
  node: Element;
  id: string;
  type: string;
  external: boolean;
  /** The part's path in the package, none for something outside it. */
  target: string | null;
}
export const relsName = (part: string): string => posix.join(posix.dirname(part), '_rels', `${posix.basename(part)}.rels`);

export const readRelationships = (doc: Document, part: string): Relationship[] =>
  els(doc, 'rel', 'Relationship').map((node) => {
    const external = node.getAttribute('TargetMode') === 'External';
    const target = node.getAttribute('Target') ?? '';
    // A target that begins with a slash counts from the package's root.
    const path = target.startsWith('/') ? posix.normalize(target.slice(1)) : posix.join(posix.dirname(part), target);
    return { node, id: node.getAttribute('Id') ?? '', type: node.getAttribute('Type') ?? '', external, target: external ? null : path };
  });
