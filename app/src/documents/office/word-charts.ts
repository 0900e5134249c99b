/** The parts of a Word document that hold its text and its charts. */
import { named, type Parts } from './parts';
import { NS } from './xml';

/** The part with the document's body, whose name differs by the program that wrote it. */
export const wordMain = (parts: Parts): string | undefined => parts.linked('', 'officeDocument')[0];

/** Its charts, in the order in which they stand in the text. */
export function wordCharts(parts: Parts): string[] {
  const main = wordMain(parts);
  if (!main) return [];
  const links = new Map(parts.links(main).map(({ id, target }) => [id, target]));
  const found = named(parts.xml(main), 'chart').map((node) => links.get(node.getAttributeNS(NS.r, 'id') ?? ''));
  return [...new Set(found.filter((part) => part !== undefined && part !== null && parts.has(part)))] as string[];
}
