/** Runs beside a previewed web page, out of its reach, and lets the person pick one of its elements. */
import { ipcRenderer } from 'electron';

/** What a person types or marks as private is nobody else's to read. */
const PRIVATE = 'input,textarea,select,option,script,style,noscript,[contenteditable="true"],[data-private]';
/**
 * The least time between two picks: of two clicks 100 ms apart only the first is sent.
 */
const PAUSE_MS = 150;
const MAX_TEXT = 600;
const MAX_NODES = 2000;

/**
 * Empty until the main process has configured this page, and pick sends nothing while it is. Each
 * selection carries it back, which ties the answer to that configuration.
 */
let nonce = '';
let on = false;
let pickedAt = 0;
let outline: HTMLElement | null = null;

function removeOutline(): void {
  outline?.remove();
  outline = null;
}

/**
 * Looks at the ancestors too, so a span inside an editable area counts as private. Null then
 * clears the outline on a move and prevents a pick on a click.
 */
function elementOf({ target }: Event): Element | null {
  return target instanceof Element && !target.closest(PRIVATE) ? target : null;
}

/**
 * The outline is made on first need and reused, so moving the pointer only changes its box. It
 * ignores the pointer, or it would itself become the target of the next event.
 */
function drawOutline(element: Element | null): void {
  if (!element) {
    removeOutline();
    return;
  }
  if (!outline) {
    outline = document.createElement('div');
    outline.setAttribute('aria-hidden', 'true');
    outline.style.cssText =
      'all:initial;position:fixed;z-index:2147483647;pointer-events:none;box-sizing:border-box;border:2px solid #0d7a6f;background:rgba(13,122,111,.1)';
    document.documentElement.append(outline);
  }
  const { left, top, width, height } = element.getBoundingClientRect();
  Object.assign(outline.style, { left: `${left}px`, top: `${top}px`, width: `${width}px`, height: `${height}px` });
}

/**
 * Builds the path from tags and positions alone, without ids or classes. A second paragraph gives
 * "html:nth-of-type(1) > body:nth-of-type(1) > p:nth-of-type(2)". It climbs eight levels at most
 * and stops at a tag name outside the plain pattern.
 */
function selectorOf(element: Element): string {
  const steps: string[] = [];
  for (let node: Element | null = element; node && steps.length < 8; node = node.parentElement) {
    const tag = node.tagName.toLowerCase();
    if (!/^[a-z][a-z0-9-]{0,39}$/.test(tag)) break;
    const alike = [...(node.parentElement?.children ?? [node])].filter((sibling) => sibling.tagName === node!.tagName);
    steps.unshift(`${tag}:nth-of-type(${alike.indexOf(node) + 1})`);
  }
  return steps.join(' > ').slice(0, 1200);
}

/**
 * Skips text within private elements, even if the picked element merely contains them. The walk
 * ends at 600 characters or 2000 text nodes, so picking the body of a huge page stays quick. The
 * space after each node keeps words of neighbouring elements apart.
 */
function textOf(element: Element): string {
  const walker = document.createTreeWalker(element, NodeFilter.SHOW_TEXT);
  let text = '';
  for (let count = 0; text.length < MAX_TEXT && count < MAX_NODES && walker.nextNode(); count += 1) {
    const node = walker.currentNode;
    if (!node.parentElement?.closest(PRIVATE)) text += `${node.textContent?.slice(0, MAX_TEXT - text.length)} `;
  }
  return text.replace(/\s+/g, ' ').trim().slice(0, MAX_TEXT);
}

function pick(element: Element): void {
  if (!nonce || performance.now() - pickedAt < PAUSE_MS) return;
  pickedAt = performance.now();
  const { x, y, width, height } = element.getBoundingClientRect();
  const selection = { tag: element.tagName.toLowerCase(), selector: selectorOf(element), text: textOf(element), rect: { x, y, width, height } };
  ipcRenderer.send('av-preview-content:selection', { nonce, selection });
}

function turnOff(): void {
  on = false;
  removeOutline();
}

// Frames inside the page set up nothing, so only the top document reports and is configured.
if (window === window.top) {
  ipcRenderer.on('av-preview-content:configure', (_event, data: { nonce?: unknown; enabled?: unknown } | null) => {
    // A message without a fitting nonce changes nothing: an earlier nonce and the picking mode
    // stay as they were.
    if (typeof data?.nonce !== 'string' || data.nonce.length > 80) return;
    nonce = data.nonce;
    if (data.enabled === true) on = true;
    else turnOff();
  });
  addEventListener('pointermove', (event) => on && event.isTrusted && drawOutline(elementOf(event)), true);
  // The whole sequence of a press is held back, not just the click, because a page may act on
  // pointerdown or mouseup. Only the click leads to a pick.
  for (const name of ['pointerdown', 'mousedown', 'mouseup', 'pointerup', 'click', 'dblclick', 'contextmenu']) {
    addEventListener(
      name,
      (event) => {
        // Events that a script of the page dispatches are not trusted, so they can't cause a pick.
        if (!on || !event.isTrusted) return;
        event.preventDefault();
        event.stopImmediatePropagation();
        const element = name === 'click' ? elementOf(event) : null;
        if (element) pick(element);
      },
      true,
    );
  }
  addEventListener('keydown', ({ key }) => on && key === 'Escape' && turnOff(), true);
  // The outline is fixed to the window and would stay behind while its element scrolls away. The
  // next move of the pointer draws it again.
  addEventListener('scroll', removeOutline, true);
  // Without a nonce no pick can leave a page that is going away or comes back from the cache,
  // until it is configured anew.
  addEventListener('pagehide', () => {
    nonce = '';
    turnOff();
  });
  // Sent only once the listener for the configuration is in place, so a reply to it finds someone
  // listening.
  const ready = () => ipcRenderer.send('av-preview-content:ready');
  if (document.readyState === 'loading') document.addEventListener('DOMContentLoaded', ready, { once: true });
  else ready();
}
