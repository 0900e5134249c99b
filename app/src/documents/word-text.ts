/** Opens word-processing documents to read them. */
import { DocError } from './paths';
import { checkZip, type ZipLimits } from './zip';

const STYLES = ["p[style-name='Title'] => h1:fresh", "p[style-name='Subtitle'] => h2:fresh"];

const refuse = (): never => {
  throw new DocError('This Word document is damaged: it cannot be read.');
};

export async function docxToHtml(buffer: Buffer, limits?: ZipLimits): Promise<string> {
  await checkZip(buffer, 'Word document', limits);
  const { default: mammoth } = await import('mammoth');
  return (await mammoth.convertToHtml({ buffer }, { styleMap: STYLES, externalFileAccess: false }).catch(refuse)).value;
}

export async function docxToText(buffer: Buffer): Promise<string> {
  await checkZip(buffer, 'Word document');
  const { default: mammoth } = await import('mammoth');
  return (await mammoth.extractRawText({ buffer }).catch(refuse)).value;
}

export async function docToText(bytes: Buffer): Promise<string> {
  const { default: WordExtractor } = await import('word-extractor');
  return (await new WordExtractor().extract(bytes)).getBody();
}
