/** The texts of a page as they are drawn: each with its lines and what of them can be seen. */
import { areaOf, type Box, type Clip, floats, opacityOf, shared, styleOf, textClipsOf, toDocument } from './boxes';

export interface Text {
  node: globalThis.Text;
  element: HTMLElement;
  text: string;
  /** One box a line. */
  lines: Box[];
  clips: Clip[];
  size: number;
  floats: boolean;
}

const SKIPPED = 'script,style,noscript,template,option,svg title,svg desc';
const MAX_TEXTS = 3000;

/** Letters fill about this much of the height that a line's box has, whatever its line spacing. */
const LETTERS = 0.36;

/** Where the letters are, without the empty room that fonts keep above and below. */
export function letters(line: Box, size: number): Box {
  const middle = (line.top + line.bottom) / 2;
  return { ...line, top: middle - size * LETTERS, bottom: middle + size * LETTERS };
}

export const visiblePart = (box: Box, clips: Clip[]): Box => clips.reduce((part, clip) => shared(part, clip.box), box);

export function readTexts(): Text[] {
  const walker = document.createTreeWalker(document.body, NodeFilter.SHOW_TEXT);
  const found: Text[] = [];
  const clips = new Map<HTMLElement, Clip[]>();
  const range = document.createRange();
  while (walker.nextNode() && found.length < MAX_TEXTS) {
    const node = walker.currentNode as globalThis.Text;
    const element = node.parentElement;
    if (!element || !node.data.trim() || element.closest(SKIPPED)) continue;
    if (!element.checkVisibility({ checkOpacity: true, checkVisibilityCSS: true }) || opacityOf(element) < 0.05) continue;
    const around = clips.get(element) ?? textClipsOf(element);
    clips.set(element, around);
    range.selectNodeContents(node);
    const lines = [...range.getClientRects()].filter(({ width, height }) => width > 1 && height > 1).map(toDocument);
    // Texts for screen readers are drawn on one pixel.
    if (!lines.some((line) => areaOf(visiblePart(line, around)) > 4)) continue;
    found.push({ node, element, text: node.data, lines, clips: around, size: Number.parseFloat(styleOf(element).fontSize) || 16, floats: floats(element) });
  }
  return found;
}
