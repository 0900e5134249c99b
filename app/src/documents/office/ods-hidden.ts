/** Which sheets and rows of an OpenDocument workbook are hidden: the library that reads the cells doesn't tell. */
import { Parser } from 'htmlparser2';
import { openParts } from './parts';

export async function hiddenInOds(bytes: Uint8Array): Promise<{ sheet: boolean; rows: Set<number> }[]> {
  const parts = await openParts(bytes, 'workbook');
  const unseen = new Set<string>();
  const sheets: { sheet: boolean; rows: Set<number> }[] = [];
  let style = '';
  let row = 0;
  const parser = new Parser(
    {
      onopentag(name, attributes) {
        if (name === 'style:style') style = attributes['style:name'] ?? '';
        if (name === 'style:table-properties' && attributes['table:display'] === 'false') unseen.add(style);
        if (name === 'table:table') {
          sheets.push({ sheet: unseen.has(attributes['table:style-name'] ?? ''), rows: new Set() });
          row = 0;
        }
        if (name !== 'table:table-row') return;
        const count = Number(attributes['table:number-rows-repeated'] ?? 1);
        // The last row is often repeated to the end of what a sheet can hold.
        if (attributes['table:visibility']) for (let next = 1; next <= Math.min(count, 100_000); next++) sheets.at(-1)!.rows.add(row + next);
        row += count;
      },
    },
    { xmlMode: true },
  );
  parser.end(parts.text('content.xml'));
  return sheets;
}
