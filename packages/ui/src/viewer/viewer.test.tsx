/*
 * Checks the viewer at three levels: the zoom arithmetic on plain numbers, the dialog as a person
 * works it, and the names of downloads. The dialog tests render a provider around one button,
 * click it to open a generated set, and then read title, roles and focus from the document. The
 * set is asked to start far past its end, so each of them begins at the last picture.
 */
import { cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { afterEach, describe, expect, test, vi } from 'vitest';
import { EN_STRINGS } from '../strings';
import { useImageViewer, type ViewerHost } from './context';
import { viewerCopy } from './copy';
import { frameOf } from './geometry';
import { ImageViewer } from './image-viewer';
import { imageFileName } from './save-image';

afterEach(() => {
  cleanup();
  // Set on the root element, which unmounting doesn't touch.
  document.documentElement.dir = '';
});

describe('zoom', () => {
  // Width allows 1000 / 2000 = 0.5 and height 800 / 500 = 1.6; the smaller one rules.
  const wide = frameOf({ width: 2000, height: 500 }, { width: 1000, height: 800 });

  test('a large picture is fitted, a small one never enlarged', () => {
    expect(wide.fit).toBe(0.5);
    expect(frameOf({ width: 100, height: 100 }, { width: 1000, height: 800 }).fit).toBe(1);
  });

  test('the place under the pointer stays, within the edges and the largest zoom', () => {
    // From the fitted 0.5 to 1 doubles distances: the point at 200 would land at 400, so the
    // picture shifts by -200.
    expect(wide.zoomTo(null, 1, { x: 200, y: 0 })).toEqual({ zoom: 1, x: -200, y: 0 });
    // At zoom 1 the picture overhangs by 1000, 500 on either side; its height fits, so y returns
    // to 0.
    expect(wide.settle({ zoom: 1, x: 9999, y: 50 })).toEqual({ zoom: 1, x: 500, y: 0 });
    expect(wide.zoomTo(null, 99)?.zoom).toBe(8);
    // Below the fitted 0.5 the answer is null, the same value that stands for the fitted view as a
    // start.
    expect(wide.zoomTo({ zoom: 1, x: 500, y: 0 }, 0.1)).toBeNull();
  });
});

function OpenButton({ count }: { count: number }) {
  const open = useImageViewer()!;
  // Names count from 1 but ids and addresses from 0, so 2.png has the address data:,1.
  const items = Array.from({ length: count }, (_, index) => ({
    file: { id: `${index}`, name: `shots/${index + 1}.png`, url: '' },
    src: `data:,${index}`,
    thumb: 'data:,',
  }));
  return (
    <button type="button" onClick={() => open(items, 99)}>
      Open
    </button>
  );
}

const Pictures = ({ count, host }: { count: number; host?: ViewerHost }) => (
  <ImageViewer copy={viewerCopy(EN_STRINGS)} host={host}>
    <OpenButton count={count} />
  </ImageViewer>
);

const title = () => document.querySelector('.av-viewer__title')?.textContent;

test('keys walk round the pictures, mirrored from right to left, and Escape gives the focus back', async () => {
  render(<Pictures count={3} />);
  await userEvent.click(screen.getByText('Open'));
  // Position "3 / 3" and name "3.png" are read as one run of text.
  expect(title()).toBe('3 / 33.png');
  expect(document.activeElement?.getAttribute('aria-label')).toBe('Close');
  await userEvent.keyboard('{ArrowRight}');
  expect(title()).toBe('1 / 31.png');
  document.documentElement.dir = 'rtl';
  document.documentElement.style.direction = 'rtl';
  await userEvent.keyboard('{ArrowRight}');
  // Mirrored, the right arrow steps back from the first picture and wraps to the last.
  expect(title()).toBe('3 / 33.png');
  // The shared cleanup resets only dir, so the inline style is taken back here.
  document.documentElement.style.direction = '';
  await userEvent.keyboard('{Escape}');
  // The focus returns in a later animation frame, hence the wait.
  await waitFor(() => expect(document.activeElement?.textContent).toBe('Open'));
  expect(document.querySelector('dialog')).toBeNull();
});

test('a single picture has no position, arrows or strip', async () => {
  // The host does offer downloadAll, so its button is missing because of the count alone.
  render(<Pictures count={1} host={{ downloadAll: vi.fn() }} />);
  await userEvent.click(screen.getByText('Open'));
  expect(title()).toBe('1.png');
  for (const name of ['Next image', 'Download all']) expect(screen.queryByRole('button', { name })).toBeNull();
  expect(screen.queryByRole('group', { name: 'All pictures' })).toBeNull();
});

test('the host loads and takes over files; a failed load falls back to the address', async () => {
  // The first load, for the opened 2.png, succeeds; later ones fail, so 1.png shows its own
  // address data:,0.
  const host = {
    load: vi.fn().mockResolvedValueOnce('data:,loaded').mockRejectedValue(new Error('gone')),
    reveal: vi.fn(),
    download: vi.fn(),
    openInPanel: vi.fn(),
  };
  render(<Pictures count={2} host={host} />);
  await userEvent.click(screen.getByText('Open'));
  expect((await screen.findByAltText('2.png')).getAttribute('src')).toBe('data:,loaded');
  await userEvent.click(screen.getByRole('button', { name: 'Next image' }));
  const image = await screen.findByAltText('1.png');
  expect(image.getAttribute('src')).toBe('data:,0');
  await userEvent.click(screen.getByRole('button', { name: 'Download' }));
  expect(host.download).toHaveBeenCalledWith(expect.objectContaining({ id: '0' }), 'data:,0');
  fireEvent.error(image);
  expect(screen.getByRole('alert').textContent).toBe('The image could not be loaded.');
  await userEvent.click(screen.getByRole('button', { name: 'Open in side panel' }));
  expect(host.openInPanel).toHaveBeenCalledTimes(1);
  await waitFor(() => expect(document.querySelector('dialog')).toBeNull());
});

test.each([
  [{ name: 'my new picture', mediaType: 'image/webp' }, '', 'my-new-picture.webp'],
  [{ name: 'a/b\\c:d?.JPG' }, '', 'cd.JPG'],
  [{ name: '' }, 'data:image/svg+xml,x', 'image.svg'],
  [{ name: 'x', url: 'https://a.b/c.jpeg?d=1' }, '', 'x.jpg'],
  [{ name: 'x' }, 'https://a.b/c', 'x.png'],
])('a download of %j is named for its kind', (file, src, expected) => {
  // The empty id and url come first, so that a row's own url replaces the blank.
  expect(imageFileName({ id: '', url: '', ...file }, src)).toBe(expected);
});
