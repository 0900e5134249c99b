/** What the printer asks a document that is laid out in pages; these run in the page. */

export interface Sections {
  count: number;
  /** Of the first one. */
  width: number;
  height: number;
  /** Where each begins on the screen. */
  tops: number[];
  /** Numbers, from 1, of those whose content runs past their edge. */
  overflow: number[];
  /** Sources of pictures that did not load. */
  missing: string[];
}

export const FONTS_READY = 'document.fonts.ready.then(() => true)';

export const SECTIONS = `(() => {
  const sections = [...document.querySelectorAll('.page')];
  const layered = (element, page) => {
    for (let node = element; node && node !== page.parentElement; node = node.parentElement) if (getComputedStyle(node).position === 'absolute') return true;
    return false;
  };
  const overflows = (page) => {
    const edge = page.getBoundingClientRect();
    return [...page.querySelectorAll('*')].some((element) => {
      const box = element.getBoundingClientRect();
      const past = box.right > edge.right + 2 || box.bottom - edge.top > edge.height + 2;
      return box.height > 0 && past && !layered(element, page);
    });
  };
  return {
    count: sections.length,
    width: sections[0]?.offsetWidth ?? 0,
    height: sections[0]?.offsetHeight ?? 0,
    tops: sections.map((page) => page.getBoundingClientRect().top + scrollY),
    overflow: sections.flatMap((page, index) => (overflows(page) ? [index + 1] : [])),
    missing: [...document.images].filter((image) => !image.complete || image.naturalWidth === 0).map((image) => image.getAttribute('src') ?? ''),
  };
})()`;
