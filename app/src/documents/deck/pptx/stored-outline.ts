/** Every designed deck carries its outline, so that it can be designed again. */
import type JSZip from 'jszip';
import type { Parts } from '../../office/parts';
import { type DeckOutline, normalizeOutline } from '../outline';

export const OUTLINE_NS = 'urn:agentvantle:deck:1';
const ITEM_ID = '{6F1D3B2A-8C4E-4B7A-9E21-5A0C2D7E9B13}';
const XML = '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n';
const CUSTOM = 'http://schemas.openxmlformats.org/officeDocument/2006/customXml';
const OFFICE = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships';
const MAX_ITEM = 2 * 1024 * 1024;

/** Adds an entry to a part that lists others, unless it is listed already. */
async function enlist(zip: JSZip, part: string, { known, entry, before }: { known: string; entry: string; before: string }): Promise<void> {
  const text = await zip.file(part)?.async('string');
  if (text && !text.includes(known))
    zip.file(
      part,
      text.replace(before, () => entry + before),
    );
}

export async function storeOutline(zip: JSZip, outline: DeckOutline): Promise<void> {
  const encoded = Buffer.from(JSON.stringify(outline)).toString('base64');
  zip.file('customXml/item1.xml', `${XML}<deck xmlns="${OUTLINE_NS}">${encoded}</deck>`);
  zip.file(
    'customXml/itemProps1.xml',
    `${XML}<ds:datastoreItem xmlns:ds="${CUSTOM}" ds:itemID="${ITEM_ID}"><ds:schemaRefs><ds:schemaRef ds:uri="${OUTLINE_NS}"/></ds:schemaRefs></ds:datastoreItem>`,
  );
  zip.file(
    'customXml/_rels/item1.xml.rels',
    `${XML}<Relationships xmlns="http://schemas.openxmlformats.org/package/2006/relationships"><Relationship Id="rId1" Type="${OFFICE}/customXmlProps" Target="itemProps1.xml"/></Relationships>`,
  );
  await enlist(zip, '[Content_Types].xml', {
    known: '/customXml/itemProps1.xml',
    entry: '<Override PartName="/customXml/itemProps1.xml" ContentType="application/vnd.openxmlformats-officedocument.customXmlProperties+xml"/>',
    before: '</Types>',
  });
  await enlist(zip, 'ppt/_rels/presentation.xml.rels', {
    known: '../customXml/item1.xml',
    entry: `<Relationship Id="rIdAvDeck1" Type="${OFFICE}/customXml" Target="../customXml/item1.xml"/>`,
    before: '</Relationships>',
  });
}

export function readOutline(parts: Parts): DeckOutline | null {
  for (const name of parts.names().filter((part) => /^customXml\/item\d+\.xml$/.test(part))) {
    const text = parts.text(name);
    if (text.length > MAX_ITEM) continue;
    const [, encoded] = new RegExp(`<deck xmlns="${OUTLINE_NS}">([A-Za-z0-9+/=]+)</deck>`).exec(text) ?? [];
    if (!encoded) continue;
    try {
      return normalizeOutline(JSON.parse(Buffer.from(encoded, 'base64').toString()));
    } catch {
      return null; // damaged, or not an outline: the deck can't be designed again
    }
  }
  return null;
}
