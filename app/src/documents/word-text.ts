/** Opens word-processing documents to read them. */
import type { Element } from '@xmldom/xmldom';
import { mark } from './office/marks';
import { mathText } from './office/math';
import { named, openParts } from './office/parts';
import { symbolText } from './office/symbols';
import { wordLines } from './office/word-blocks';
import { wordMain } from './office/word-charts';
import { NS } from './office/xml';
import { DocError } from './paths';
import { checkProtection, checkZip, type ZipLimits } from './zip';

const STYLES = ["p[style-name='Title'] => h1:fresh", "p[style-name='Subtitle'] => h2:fresh"];

const refuse = (): never => {
  throw new DocError('This Word document is damaged: it cannot be read.');
};

/** The library that makes the page leaves equations out, which become words in one line, and shows hidden text. */
async function asSeen(buffer: Buffer): Promise<Buffer> {
  const parts = await openParts(buffer, 'Word document');
  const main = wordMain(parts);
  if (!main || !/oMath|:vanish\b/.test(parts.text(main))) return buffer;
  const document = parts.xml(main);
  for (const setting of named(document, 'vanish')) {
    const run = setting.parentNode?.parentNode as Element | null;
    if (run?.localName === 'r' && !/^(?:0|false|off)$/.test(setting.getAttributeNS(NS.w, 'val') ?? '')) run.parentNode?.removeChild(run);
  }
  for (const equation of named(document, 'oMath')) {
    const [run, text] = ['r', 't'].map((name) => document.createElementNS(NS.w, `w:${name}`));
    text!.textContent = mathText(equation);
    run!.appendChild(text!);
    // One that stands on a line of its own has a frame around it.
    const around = equation.parentNode as Element;
    const place = around.localName === 'oMathPara' ? around : equation;
    place.parentNode!.insertBefore(run!, place);
    around.removeChild(equation);
  }
  return Buffer.from(await parts.save());
}

export async function docxToHtml(given: Buffer, limits?: ZipLimits): Promise<string> {
  await checkZip(given, 'Word document', limits);
  const buffer = await asSeen(given);
  const { default: mammoth } = await import('mammoth');
  return symbolText((await mammoth.convertToHtml({ buffer }, { styleMap: STYLES, externalFileAccess: false }).catch(refuse)).value);
}

/** What a document says; with `addresses`, each block with the one that the edits take. */
export async function docxToText(buffer: Buffer, { addresses = false } = {}): Promise<string> {
  const parts = await openParts(buffer, 'Word document');
  // The strict kind of the format differs only in how it names things.
  for (const name of parts.names().filter((part) => /\.(?:xml|rels)$/i.test(part) && parts.text(part).includes('//purl.oclc.org/ooxml/')))
    parts.put(name, parts.text(name).replace(/http:\/\/purl\.oclc\.org\/ooxml\/(\w+)\//g, 'http://schemas.openxmlformats.org/$1/2006/'));
  return wordLines(parts, addresses).join('\n');
}

/** Older documents say so themselves, near the beginning of their main part. */
async function isEncrypted(bytes: Buffer): Promise<boolean> {
  const { CFB } = await import('@e965/xlsx');
  try {
    const main = CFB.find(CFB.read(bytes, { type: 'buffer' }), 'WordDocument')?.content;
    return main !== undefined && (Buffer.from(main).readUInt16LE(10) & 0x100) !== 0;
  } catch {
    return false; // damaged, which the reader says
  }
}

/** With `marks`, what stands beside the text is told as well. */
export async function docToText(bytes: Buffer, { marks = true } = {}): Promise<string> {
  checkProtection(bytes, 'Word document');
  if (await isEncrypted(bytes)) throw new DocError('This Word document is protected by a password. Ask for a copy without one.');
  const { default: WordExtractor } = await import('word-extractor');
  const document = await new WordExtractor().extract(bytes).catch(refuse);
  const beside = {
    Footnotes: document.getFootnotes(),
    Endnotes: document.getEndnotes(),
    Comments: document.getAnnotations(),
    'Text boxes': document.getTextboxes({ includeHeadersAndFooters: false }),
    'Headers and footers': document.getHeaders(),
  };
  const told = Object.entries(beside).flatMap(([kind, text]) => (marks && text.trim() ? mark(kind, text.trim()) : []));
  return symbolText([document.getBody().trim(), ...told].join('\n'));
}
