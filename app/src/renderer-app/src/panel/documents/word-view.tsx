/** A Word document, drawn from the page that the main process made of it. */
import { useMemo } from 'react';
import { sanitizeHtml } from './sanitize';

export function WordView({ html }: { html: string }) {
  const safe = useMemo(() => sanitizeHtml(html), [html]);
  return <div className="av-document" dangerouslySetInnerHTML={{ __html: safe }} />;
}
