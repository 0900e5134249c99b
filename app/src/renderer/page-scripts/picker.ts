/** Runs in a previewed page: outlines the element under the pointer, and tells the window which one the person clicked. */
export {};

const root = document.documentElement;
const outline = document.createElement('div');
// The inline style starts from "all:initial", which drops what the page's rules would give a div.
// With "pointer-events:none" neither mark is found by elementFromPoint or becomes the target of a
// click, so the element beneath is the one picked.
outline.style.cssText =
  'all:initial;position:fixed;z-index:2147483646;pointer-events:none;box-sizing:border-box;border:2px solid #0d7a6f;background:rgba(13,122,111,.12);border-radius:3px;transition:all 60ms';
const tag = document.createElement('div');
tag.style.cssText =
  'all:initial;position:fixed;z-index:2147483647;pointer-events:none;max-width:70vw;padding:3px 7px;border-radius:3px;background:#0d7a6f;color:#fff;font:bold 12px system-ui,sans-serif;white-space:nowrap;overflow:hidden;text-overflow:ellipsis';
root.style.cursor = 'crosshair';

/**
 * Climbs from the element for at most five steps and stops early at an id, which is kept as the
 * first step. The second of three items in a list may give "nav#top > ul.menu >
 * li:nth-of-type(2)".
 */
function selectorOf(element: Element): string {
  const parts: string[] = [];
  for (let node: Element | null = element; node && node !== document.body && node !== root && parts.length < 5; node = node.parentElement) {
    const name = node.tagName.toLowerCase();
    if (node.id) {
      parts.unshift(`${name}#${CSS.escape(node.id)}`);
      break;
    }
    // Two classes at most, each shorter than 40 characters, keep the selector short enough for the
    // label.
    const classes = [...node.classList].filter((entry) => entry.length < 40).slice(0, 2);
    // The position counts siblings of the same tag from 1, as nth-of-type does, and is left out
    // for an only one.
    const alike = [...(node.parentElement?.children ?? [])].filter((sibling) => sibling.tagName === node!.tagName);
    parts.unshift(name + classes.map((entry) => `.${CSS.escape(entry)}`).join('') + (alike.length > 1 ? `:nth-of-type(${alike.indexOf(node) + 1})` : ''));
  }
  // For the body or the root element the loop adds no step, and the empty result becomes "body".
  return parts.join(' > ') || 'body';
}

const at = (x: number, y: number) => document.elementFromPoint(x, y);

document.addEventListener(
  'pointermove',
  ({ clientX, clientY }) => {
    const element = at(clientX, clientY);
    if (!element || element === outline || element === tag) return;
    // Without an element to show, the empty mark would lie on the page.
    if (!tag.isConnected) root.append(outline, tag);
    const { left, top, bottom, width, height } = element.getBoundingClientRect();
    Object.assign(outline.style, { left: `${left}px`, top: `${top}px`, width: `${width}px`, height: `${height}px` });
    tag.textContent = `${selectorOf(element)}  ${Math.round(width)}x${Math.round(height)}`;
    // The label sits above the element if there is room: a top of 100 puts it at 76. With a top of
    // 10 and a bottom of 50 it goes below, at 54.
    Object.assign(tag.style, { left: `${Math.max(4, left)}px`, top: `${top > 26 ? top - 24 : bottom + 4}px` });
  },
  true,
);
document.addEventListener(
  'click',
  (event) => {
    // Listening in the capture phase lets this run before handlers on the clicked element, so a
    // picked link is not followed and a picked button does not act.
    event.preventDefault();
    event.stopPropagation();
    const element = event.target as HTMLElement;
    const { width, height } = element.getBoundingClientRect();
    // biome-ignore lint/performance/useDomNodeTextContent: what the person sees, without hidden parts.
    const text = element.innerText || element.getAttribute('alt') || element.getAttribute('aria-label') || '';
    // SVG elements have no innerText, so their text comes from alt or aria-label, or stays empty.
    // Runs of white space become one space before the cut at 90 characters.
    parent.postMessage(
      {
        type: 'av-pick',
        selector: selectorOf(element),
        tag: element.tagName.toLowerCase(),
        text: text.replace(/\s+/g, ' ').trim().slice(0, 90),
        width: Math.round(width),
        height: Math.round(height),
        viewport: innerWidth,
        dir: getComputedStyle(element).direction,
      },
      '*',
    );
  },
  true,
);
document.addEventListener('keydown', ({ key }) => key === 'Escape' && parent.postMessage({ type: 'av-pick-cancel' }, '*'), true);
