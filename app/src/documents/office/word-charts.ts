/** The charts of a Word document. */
import { named, type Parts } from './parts';
import { NS } from './xml';

const MAIN = 'word/document.xml';

/** Their parts, in the order in which they stand in the text. */
export function wordCharts(parts: Parts): string[] {
  const links = new Map(parts.links(MAIN).map(({ id, target }) => [id, target]));
  const found = named(parts.xml(MAIN), 'chart').map((node) => links.get(node.getAttributeNS(NS.r, 'id') ?? ''));
  return [...new Set(found.filter((part) => part !== undefined && part !== null && parts.has(part)))] as string[];
}
