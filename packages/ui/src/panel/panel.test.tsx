/*
 * Checks the preview panel, the deck card with its slideshow, and the video player as a person
 * meets them: drawn into a document, then worked by clicks, keys, pointer moves and media events.
 * The expectations look at focus, visible texts and sizes, with little regard to how the
 * components are built. Window width, text direction and timers are shared by all tests, so they
 * are set before each one or put back after it.
 */
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { keepFocus } from '../focus';
import { currentSlide, DeckCard } from './deck-card';
import { PreviewPanel } from './preview-panel';
import { VideoCard, videoTime } from './video-card';

// The panel's width is measured against the window, so the pixel values expected below hold only
// for this width.
beforeEach(() => {
  vi.stubGlobal('innerWidth', 1000);
});
afterEach(() => {
  cleanup();
  vi.unstubAllGlobals();
  vi.useRealTimers();
  document.documentElement.dir = '';
});

/**
 * Sent to the element in focus, as a real key would be, so it travels through the document and can
 * be stopped on its way to the window.
 */
const key = (name: string) => fireEvent.keyDown(document.activeElement ?? document.body, { key: name });

describe('the preview panel', () => {
  const panel = (onClose = () => {}) => (
    <PreviewPanel title="a.md" meta="2 KB" onClose={onClose}>
      text
    </PreviewPanel>
  );
  const closeButton = () => screen.getByRole('button', { name: 'Close preview' });

  it('takes the focus from a button and gives it back, but never from somebody who is typing', () => {
    const stop = keepFocus();
    render(
      <>
        <button type="button">Open</button>
        <textarea />
      </>,
    );
    screen.getByText('Open').focus();
    // A second `render` gets a container of its own, so the button stays in the document and can
    // take the focus back when the panel goes.
    const shown = render(panel());
    expect(document.activeElement).toBe(closeButton());
    shown.unmount();
    expect(document.activeElement).toBe(screen.getByText('Open'));

    const box = screen.getByRole('textbox');
    box.focus();
    render(panel()).unmount();
    expect(document.activeElement).toBe(box);
    stop();
  });

  it('closes with Escape, unless the key was taken or a dialog is open; the key goes no further', () => {
    const onClose = vi.fn();
    const stopsTheAgent = vi.fn();
    // Stands for whatever else listens on the window: a key that closed the panel must not reach
    // it as well.
    window.addEventListener('keydown', stopsTheAgent);
    render(panel(onClose));
    const dialog = document.createElement('dialog');
    dialog.setAttribute('open', '');
    document.body.append(dialog);
    key('Escape');
    expect(onClose).not.toHaveBeenCalled();
    dialog.remove();
    // Forgets the first press, made while the dialog was open, so that the count of 0 below speaks
    // of the second press alone.
    stopsTheAgent.mockClear();
    key('Escape');
    expect([onClose.mock.calls.length, stopsTheAgent.mock.calls.length]).toEqual([1, 0]);
    window.removeEventListener('keydown', stopsTheAgent);
  });

  it('is as wide as the person draws it, within its limits, and mirrored from right to left', () => {
    render(panel());
    const edge = screen.getByRole('separator', { name: 'Resize preview' });
    const width = () => screen.getByRole('complementary').style.getPropertyValue('inline-size');
    const drag = (clientX: number) => {
      fireEvent.pointerDown(edge, { button: 0 });
      fireEvent.pointerMove(edge, { clientX });
      fireEvent.pointerUp(edge);
      return width();
    };
    // The panel stands at the right edge: a pointer at 500 of 1,000 leaves 500px. At 10 it would
    // be 990px and is held at 700px; at 990 it would be 10px and is held at 320px.
    expect([drag(500), drag(10), drag(990)]).toEqual(['500px', '700px', '320px']);
    fireEvent.keyDown(edge, { key: 'ArrowLeft' });
    expect(width()).toBe('352px');
    // The first press takes back the 32px, the other two meet the lower limit.
    for (let press = 0; press < 3; press++) fireEvent.keyDown(edge, { key: 'ArrowRight' });
    expect(width()).toBe('320px');
    document.documentElement.dir = 'rtl';
    // From right to left the panel stands at the left edge, so the pointer's position is the width
    // itself, and the arrow that widens it changes sides.
    expect(drag(400)).toBe('400px');
    fireEvent.keyDown(edge, { key: 'ArrowRight' });
    expect(width()).toBe('432px');
  });
});

describe('the deck card', () => {
  const pages = (count: number) => Array.from({ length: count }, (_, index) => `data:,${index}`);
  // Nine slides were expected but the test below gives ten pages, so its numbers can only come
  // from the pages.
  const deck = { title: 'Tides', slides: 9, etaMs: 0 };

  it.each([
    [0, 1],
    [2_800, 6],
    [4_400, 9],
    [4_800, 10],
    [60_000, 10],
  ])('after %i ms of an expected 5,000 is at slide %i of 10', (elapsed, slide) => expect(currentSlide(elapsed, 5_000, 10)).toBe(slide));

  it('shows eight slides and how many more there are; the slideshow goes by keys and stops at both ends', async () => {
    render(<DeckCard {...deck} status="ok" pages={pages(10)} />);
    expect(screen.getAllByRole('button', { name: /Open slide/ })).toHaveLength(8);
    expect(screen.getByText('+2 more')).toBeTruthy();
    expect(screen.queryByText('Download PowerPoint')).toBeNull();
    await userEvent.click(screen.getByRole('button', { name: 'Open slide 3' }));
    // Only the large picture has such a name, since the pictures on the tiles have an empty `alt`.
    // `hidden` finds it even where the dialog does not count as visible.
    const position = () => screen.getByRole('img', { hidden: true, name: /Slide \d+ of 10/ }).getAttribute('alt');
    // Starts from slide 3. `PageDown` after `End` and `PageUp` after `Home` try to step past the
    // ends and must stay at 10 and 1.
    const seen = ['ArrowRight', ' ', 'ArrowLeft', 'End', 'PageDown', 'Home', 'PageUp'].map((name) => {
      key(name);
      return position()!.split(' ')[1];
    });
    expect(seen).toEqual(['4', '5', '4', '10', '10', '1', '1']);
    key('Escape');
    expect(screen.queryByRole('dialog', { hidden: true })).toBeNull();
  });
});

describe('a video', () => {
  const texts = { player: 'Video player', expand: 'Expand', close: 'Close', loading: 'Loading', failed: 'Failed', speed: 'Speed' };
  const inline = () => document.querySelector('video')!;

  it('is loaded three times more before it counts as broken, and afresh for another address', () => {
    vi.useFakeTimers();
    const load = vi.spyOn(HTMLMediaElement.prototype, 'load').mockImplementation(() => {});
    const { rerender } = render(<VideoCard src="a" name="out/a.mp4?sig=1" texts={texts} />);
    // Three seconds are enough for each new attempt to begin, so every error here leads to one
    // more `load`. The fourth error, after the loop, finds no attempt left.
    for (let error = 0; error < 3; error++) {
      fireEvent.error(inline());
      act(() => void vi.advanceTimersByTime(3_000));
    }
    expect(load).toHaveBeenCalledTimes(3);
    fireEvent.error(inline());
    expect(screen.getByRole('alert').textContent).toBe('Failed');
    rerender(<VideoCard src="b" name="b.mp4" texts={texts} />);
    expect(inline().getAttribute('aria-label')).toBe('b.mp4');
    load.mockRestore();
  });

  it('goes on in the large player where it was, at normal speed', async () => {
    vi.spyOn(HTMLMediaElement.prototype, 'pause').mockImplementation(() => {});
    render(<VideoCard src="a" name="a.mp4" texts={texts} />);
    await userEvent.selectOptions(screen.getByLabelText('Speed'), '1.5');
    inline().currentTime = 7;
    await userEvent.click(screen.getByRole('button', { name: 'Expand' }));
    const large = document.querySelector<HTMLVideoElement>('dialog video')!;
    // Nothing is really loaded here, so the event is fired by hand; the large player takes over
    // the position once it has come.
    fireEvent.loadedMetadata(large);
    expect([inline().playbackRate, large.playbackRate, large.currentTime]).toEqual([1.5, 1, 7]);
  });

  it.each([
    [9.6, '0:10'],
    [3_723, '1:02:03'],
  ])('of %d seconds lasts %s', (seconds, shown) => expect(videoTime(seconds)).toBe(shown));
});
