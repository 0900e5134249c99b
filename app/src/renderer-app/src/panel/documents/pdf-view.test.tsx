import { cleanup, render, screen, waitFor } from '@testing-library/react';
import type { ComponentProps } from 'react';
import { afterEach, expect, it } from 'vitest';
import { PdfView } from './pdf-view';

/** Each byte is a page; a 0 can't be read. */
const renderer = {
  openPdf: async (data: Uint8Array) => ({
    document: Promise.resolve({ numPages: data.length, getPage: async (number: number) => data[number - 1] || Promise.reject(new Error('Bad page.')) }),
    close: () => {},
  }),
  pageCanvas: () => ({ canvas: document.createElement('canvas'), drawn: new Promise((resolve) => setTimeout(resolve)) }),
  pageText: async (page: number) => Object.assign(document.createElement('div'), { textContent: `${page}` }),
} as unknown as ComponentProps<typeof PdfView>['renderer'];
afterEach(cleanup);

it('a PDF that is made anew takes its place page by page, so that the reader stays where they are', async () => {
  const view = (...pages: number[]) => <PdfView data={new Uint8Array(pages)} renderer={renderer} />;
  const { rerender } = render(view(1, 2, 3));
  const box = document.querySelector('.av-pages')!;
  const shows = (text: string) => waitFor(() => expect(box.textContent).toBe(text));
  await shows('123');
  const counts = new Set<number>();
  const watch = new MutationObserver(() => counts.add(box.children.length));
  watch.observe(box, { childList: true });
  rerender(view(4, 5, 6));
  await shows('456');
  watch.disconnect();
  expect([...counts]).toEqual([3]);
  rerender(view(7));
  await shows('7');
  rerender(view(8, 9, 10));
  await shows('8910');
  rerender(view(11, 0, 12));
  expect((await screen.findByRole('alert')).textContent).toContain('Bad page.');
  await shows('11');
});
