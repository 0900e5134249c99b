/** The PDF renderer: a module of its own with its own worker, loaded when the first PDF is shown. */
import { inReadingOrder } from '@agent-vantle/contract/pdf-order';
import type { PDFDocumentProxy, PDFPageProxy } from 'pdfjs-dist';

type Renderer = typeof import('pdfjs-dist');

let loading: Promise<Renderer> | undefined;

export function loadPdfRenderer(): Promise<Renderer> {
  loading ??= Promise.all([import('pdfjs-dist/legacy/build/pdf.mjs'), import('pdfjs-dist/legacy/build/pdf.worker.min.mjs?url')]).then(([renderer, worker]) => {
    renderer.GlobalWorkerOptions.workerSrc = new URL(worker.default, document.baseURI).href;
    return renderer;
  });
  loading.catch(() => {
    loading = undefined; // the next PDF tries again
  });
  return loading;
}

export interface OpenPdf {
  document: Promise<PDFDocumentProxy>;
  close: () => void;
}

/** What documents need that don't bring their own fonts, character tables and picture decoders; the build puts it beside the page. */
const beside = (folder: string) => new URL(`pdf/${folder}/`, document.baseURI).href;

export async function openPdf(data: Uint8Array): Promise<OpenPdf> {
  const renderer = await loadPdfRenderer();
  const task = renderer.getDocument({
    data: data.slice(), // the worker takes the bytes away
    isEvalSupported: false,
    useWasm: false, // the page's policy lets no such code run
    cMapUrl: beside('cmaps'),
    standardFontDataUrl: beside('standard_fonts'),
    wasmUrl: beside('wasm'),
  });
  return { document: task.promise, close: () => void task.destroy() };
}

/** The page's words, unseen above its picture: to select, to search and to hear. */
export async function pageText(page: PDFPageProxy, width: number): Promise<HTMLElement> {
  const { TextLayer } = await loadPdfRenderer();
  const scale = width / page.getViewport({ scale: 1 }).width;
  const container = document.createElement('div');
  container.className = 'av-pages__text';
  container.style.setProperty('--total-scale-factor', `${scale}`);
  const content = await page.getTextContent();
  const items = inReadingOrder(content.items.flatMap((item) => ('str' in item ? [item] : [])));
  await new TextLayer({ textContentSource: { ...content, items }, container, viewport: page.getViewport({ scale }) }).render();
  return container;
}

/** A page at a width in CSS pixels, in as many dots as the screen has for it. */
export function pageCanvas(page: PDFPageProxy, width: number, ratio = 1): { canvas: HTMLCanvasElement; drawn: Promise<void> } {
  const viewport = page.getViewport({ scale: (width / page.getViewport({ scale: 1 }).width) * ratio });
  const canvas = document.createElement('canvas');
  // In a window that reads from the right, every letter would be drawn to the left of its place.
  canvas.dir = 'ltr';
  canvas.width = Math.trunc(viewport.width);
  canvas.height = Math.trunc(viewport.height);
  return { canvas, drawn: page.render({ canvas, viewport }).promise };
}
