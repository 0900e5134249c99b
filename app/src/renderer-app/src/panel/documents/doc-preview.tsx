/** Office documents and PDFs, drawn from what the main process made of them. */
import type { PreviewPayload } from '@agent-vantle/contract';
import { useMemo } from 'react';
import { PdfView } from './pdf-view';
import { sanitizeHtml } from './sanitize';
import { SheetView } from './sheet-view';
import { SlidesView } from './slides-view';

export type DocPayload = Extract<PreviewPayload, { kind: 'pdf' | 'html' | 'slides' | 'sheet' }>;

const KINDS: readonly string[] = ['pdf', 'html', 'slides', 'sheet'] satisfies DocPayload['kind'][];

export const isDocKind = (record: PreviewPayload): record is DocPayload => KINDS.includes(record.kind);

function WordView({ html }: { html: string }) {
  const safe = useMemo(() => sanitizeHtml(html), [html]);
  return <div className="av-document" dangerouslySetInnerHTML={{ __html: safe }} />;
}

export function DocPreview({ record }: { record: DocPayload }) {
  switch (record.kind) {
    case 'pdf':
      return <PdfView data={record.data} />;
    case 'html':
      return <WordView html={record.html} />;
    case 'slides':
      return <SlidesView slides={record.slides} />;
    default:
      return <SheetView sheets={record.sheets} />;
  }
}
