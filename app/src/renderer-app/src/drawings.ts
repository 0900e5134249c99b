/** Drawings (SVG) as pictures that stand on their own. */

const PREFIX = 'data:image/svg+xml';
const LONG_SIDE = 800;

function textOf(address: string): string {
  const [kind = '', content = ''] = [address.slice(0, address.indexOf(',')), address.slice(address.indexOf(',') + 1)];
  if (!kind.endsWith(';base64')) return decodeURIComponent(content);
  return new TextDecoder().decode(Uint8Array.from(atob(content), (character) => character.charCodeAt(0)));
}

/**
 * A drawing gets a light ground, because most are made for paper, and the size of its view box where it names none: a browser
 * would draw it tiny. Any other picture stays as it is; "" for a drawing that can't be read.
 */
export function drawnPicture(address: string): string {
  if (!address.startsWith(PREFIX)) return address;
  const { documentElement: drawing } = new DOMParser().parseFromString(textOf(address), 'image/svg+xml');
  if (drawing.localName !== 'svg') return '';
  const [, , width = 0, height = 0] = (drawing.getAttribute('viewBox') ?? '')
    .trim()
    .split(/[\s,]+/)
    .map(Number);
  const hasSize = ['width', 'height'].every((side) => /^\s*[\d.]+(?:px)?\s*$/.test(drawing.getAttribute(side) ?? ''));
  if (!hasSize && width > 0 && height > 0) {
    const scale = Math.max(1, LONG_SIDE / Math.max(width, height));
    drawing.setAttribute('width', `${width * scale}`);
    drawing.setAttribute('height', `${height * scale}`);
  }
  drawing.setAttribute('style', `background:#fff;${drawing.getAttribute('style') ?? ''}`);
  return `${PREFIX},${encodeURIComponent(new XMLSerializer().serializeToString(drawing))}`;
}
