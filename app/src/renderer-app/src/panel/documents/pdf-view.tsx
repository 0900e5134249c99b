import { useEffect, useRef, useState } from 'react';
import { t } from '../../i18n';
import { type OpenPdf, openPdf, pageCanvas, pageText } from './pdf';

export const PDF_PAGES = 30;
const NARROWEST = 240;

interface Opened {
  count: number;
  error?: string;
}

const RENDERER = { openPdf, pageCanvas, pageText };

export function PdfView({ data, renderer = RENDERER }: { data: Uint8Array; renderer?: typeof RENDERER }) {
  const box = useRef<HTMLDivElement>(null);
  const [opened, setOpened] = useState<Opened | null>(null);
  useEffect(() => {
    const pages = box.current!;
    let wanted = true;
    let pdf: OpenPdf | undefined;
    let shown = 0;
    const draw = async () => {
      pdf = await renderer.openPdf(data);
      if (!wanted) return pdf.close();
      const document = await pdf.document;
      const count = document.numPages;
      if (!wanted) return;
      setOpened({ count });
      const width = Math.max(NARROWEST, pages.clientWidth - 2);
      const ratio = devicePixelRatio || 1;
      for (let number = 1; number <= Math.min(count, PDF_PAGES) && wanted; number++) {
        const page = await document.getPage(number);
        if (!wanted) return;
        const { canvas, drawn } = renderer.pageCanvas(page, width, ratio);
        canvas.style.inlineSize = `${Math.trunc(canvas.width / ratio)}px`;
        const sheet = globalThis.document.createElement('div');
        sheet.setAttribute('role', 'group');
        sheet.setAttribute('aria-label', t('Page {n}', { n: number }));
        sheet.append(canvas);
        await drawn;
        if (!wanted) return;
        // A file that was made anew takes its place page by page: whoever reads on page 4 stays there.
        const former = pages.children[number - 1];
        if (former) former.replaceWith(sheet);
        else pages.append(sheet);
        shown = number;
        sheet.append(await renderer.pageText(page, width));
      }
    };
    draw()
      .catch((error: unknown) => {
        if (wanted) setOpened((now) => ({ count: now?.count ?? 0, error: error instanceof Error ? error.message : String(error) }));
      })
      .finally(() => {
        while (wanted && pages.children.length > shown) pages.lastElementChild!.remove();
      });
    return () => {
      wanted = false;
      pdf?.close();
    };
  }, [data, renderer]);
  return (
    <>
      {!opened && (
        <p role="status" className="av-preview__state">
          {t('Loading')}
        </p>
      )}
      {opened?.error !== undefined && (
        <p role="alert" className="av-preview__state">
          {`${t('This PDF could not be shown.')} ${opened.error}`}
        </p>
      )}
      <div ref={box} className="av-pages" />
      {opened && opened.count > PDF_PAGES && <p className="av-hint">{t('Showing the first {n} pages. Open the file to see the rest.', { n: PDF_PAGES })}</p>}
    </>
  );
}
