// `printToPDF`: Electron's options in the words of the DevTools protocol.
import type { PrintToPDFOptions } from 'electron';
import type { Params, Session as Target } from '../chromium/connection';

/** Width and height in inches. */
const PAPERS: Record<string, [number, number]> = {
  A0: [33.1, 46.8],
  A1: [23.4, 33.1],
  A2: [16.54, 23.4],
  A3: [11.7, 16.54],
  A4: [8.27, 11.7],
  A5: [5.83, 8.27],
  A6: [4.13, 5.83],
  Legal: [8.5, 14],
  Letter: [8.5, 11],
  Tabloid: [11, 17],
  Ledger: [17, 11],
};

function marginsOf(margins: PrintToPDFOptions['margins'] & { marginType?: string } = {}): Params {
  // The zeros have to be spelled out, because a missing margin would get the browser's default
  // instead.
  if (margins.marginType === 'none') return { marginTop: 0, marginBottom: 0, marginLeft: 0, marginRight: 0 };
  // What is left out has the browser's own margin.
  const { top: marginTop, bottom: marginBottom, left: marginLeft, right: marginRight } = margins;
  return { marginTop, marginBottom, marginLeft, marginRight };
}

export async function printToPDF(target: Target, options: PrintToPDFOptions = {}): Promise<Buffer> {
  const { pageSize = 'Letter', margins, ...rest } = options;
  // 'A4' gives 8.27 by 11.7. A size given as an object is passed on unchanged, so it has to be in
  // inches as well. A name that is not in the table gives undefined and is refused below.
  const paper = typeof pageSize === 'string' ? PAPERS[pageSize] : ([pageSize.width, pageSize.height] as const);
  if (!paper) throw new Error(`Invalid pageSize ${pageSize}`);
  // `rest` comes first so that the paper size and margins worked out here win over entries of the
  // same name. The other options go to the protocol under the names they came with.
  const { data } = await target.send('Page.printToPDF', { ...rest, paperWidth: paper[0], paperHeight: paper[1], ...marginsOf(margins) });
  return Buffer.from(data, 'base64');
}
