/** Draws one payload into the main area. */
import type { RenderPayload, SlideBlock } from '@agent-vantle/contract';
import { sanitise, setDirections } from './sanitise';

/**
 * A string is appended as a text node, so markup within it shows as plain characters.
 */
type Made = Node | string;

/**
 * The props are assigned as DOM properties and not as attributes, hence className instead of
 * class. A property such as innerHTML is set first, and the children are appended after it.
 */
function make<Tag extends keyof HTMLElementTagNameMap>(
  tag: Tag,
  props: Partial<HTMLElementTagNameMap[Tag]> = {},
  ...inside: Made[]
): HTMLElementTagNameMap[Tag] {
  const element = Object.assign(document.createElement(tag), props);
  element.append(...inside);
  return element;
}

const box = (title: string, text: string) => make('div', { className: 'box' }, make('h2', {}, title), make('p', {}, text));

/**
 * The error listener sits on the media element itself because its error event does not bubble. On
 * failure the hint below the player changes, and the player stays in place.
 */
function player(kind: 'video' | 'audio', url: string): HTMLElement {
  const hint = make('p', { className: 'hint' }, 'Play here, or download a copy to your preferred folder.');
  const media = make(kind, { src: url, controls: true, preload: 'metadata' });
  if (media instanceof HTMLVideoElement) media.playsInline = true;
  media.addEventListener('error', () => {
    hint.textContent = 'This format could not be played. Use Open to play it in your default application.';
  });
  return make('div', { className: 'media' }, media, hint);
}

/**
 * Cleaning comes first: it keeps a valid dir on a block, and setDirections then leaves an explicit
 * ltr or rtl as it is.
 */
function article(html: string, base?: string): HTMLElement {
  const element = make('article', { dir: 'auto', innerHTML: sanitise(html, base) });
  setDirections(element);
  return element;
}

/**
 * A picture is shown only as base64 PNG or JPEG data within the payload. A web address, an SVG or
 * another type of block yields an empty list, which flatMap drops from the slide without leaving a
 * gap.
 */
function block(given: SlideBlock): Made[] {
  if (given.type === 'text') return [make('p', { dir: given.dir === 'rtl' ? 'rtl' : 'auto' }, given.text)];
  const plain = given.type === 'image' && /^data:image\/(?:png|jpeg);base64,[A-Za-z0-9+/=]+$/.test(given.url);
  return plain ? [make('img', { src: given.url, alt: given.alt ?? '' })] : [];
}

/**
 * Slides are numbered by their place in the list, from 1. A payload without slides gives the
 * notice alone.
 */
function slides({ limitation, slides: all = [] }: RenderPayload): HTMLElement {
  const notice = make('p', {}, limitation ?? 'Slide content preview. Open in PowerPoint for the original layout.');
  const cards = all.map(({ blocks }, index) => make('section', { className: 'slide' }, make('h2', {}, `Slide ${index + 1}`), ...blocks.flatMap(block)));
  return make('article', {}, notice, ...cards);
}

/**
 * Returns the nodes without placing them; the caller swaps them in. A web page yields none, since
 * the application lays it over the area. Only the markdown and docx kinds have their content
 * parsed as HTML.
 */
export function draw(payload: RenderPayload): Made[] {
  const { kind, url = '', html = '', baseUrl, text = '', message = '' } = payload;
  switch (kind) {
    case 'web':
      return [];
    case 'error':
      return [box('Cannot preview this file', message)];
    case 'pdf':
      return [make('iframe', { src: url, title: payload.name ?? 'PDF' })];
    case 'image':
      return [make('div', { className: 'media' }, make('img', { src: url, alt: '' }))];
    case 'video':
    case 'audio':
      return [player(kind, url)];
    case 'markdown':
    case 'docx':
      return [article(html, baseUrl)];
    case 'presentation':
      return [slides(payload)];
    case 'text':
      return [make('pre', { dir: 'ltr' }, text)];
    default:
      return [box('No preview for this file type', 'Use Open to view it in your default application.')];
  }
}
