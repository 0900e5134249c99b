/** Makes converted documents harmless: only known elements and attributes stay, and addresses that lead somewhere sensible. */

const ALLOWED_TAGS = new Set(
  'A ABBR B BDI BLOCKQUOTE BR CAPTION CODE COL COLGROUP DD DEL DIV DL DT EM FIGCAPTION FIGURE H1 H2 H3 H4 H5 H6 HR I IMG INS KBD LI MARK OL P PRE Q S SAMP SECTION SMALL SPAN STRONG SUB SUP TABLE TBODY TD TFOOT TH THEAD TR U UL VAR'.split(
    ' ',
  ),
);
/**
 * Attributes are allowed per element; a tag without an entry keeps none of these. A valid dir is
 * let through separately, on any allowed element.
 */
const ALLOWED_ATTRS: Record<string, string[]> = {
  A: ['href', 'title'],
  IMG: ['src', 'alt', 'title', 'width', 'height'],
  TD: ['colspan', 'rowspan'],
  TH: ['colspan', 'rowspan', 'scope'],
  OL: ['start'],
};

/** A picture at another computer's share would tell that computer who is signed in here. */
const namesHost = (address: string) => /^file:/i.test(address) && (!URL.canParse(address) || new URL(address).host !== '');

export function safeUrl(given: string, { base, picture = false }: { base?: string; picture?: boolean }): string | null {
  const address = given.trim();
  if (picture && namesHost(address)) return null;
  if (/^(?:https?|mailto|file):/i.test(address) || (picture && /^data:image\//i.test(address))) return address;
  // What reaches this line is relative or has a scheme that was not accepted above, and the latter
  // is refused. Two leading slashes or backslashes would name a host, so they are refused too.
  if (!base || /^[a-z][a-z0-9+.-]*:/i.test(address) || /^[\\/]{2}/.test(address) || !URL.canParse(address, base)) return null;
  const resolved = new URL(address, base).href;
  return picture && namesHost(resolved) ? null : resolved;
}

/**
 * Children are cleaned before their parent, since unwrapping moves them up to a level whose list
 * was already copied. The copies are needed because the live lists change during the loop.
 */
function clean(element: Element, base: string | undefined): void {
  for (const child of [...element.children]) clean(child, base);
  // HTML elements have upper-case tag names here, while SVG and MathML ones keep lower case and so
  // do not match the list.
  if (!ALLOWED_TAGS.has(element.tagName)) {
    element.replaceWith(...element.childNodes);
    return;
  }
  for (const { name, value } of [...element.attributes]) {
    if (name === 'dir' && ['ltr', 'rtl', 'auto'].includes(value)) continue;
    // An attribute stays only if it is listed for this tag; href and src must also yield an
    // address. Event handlers, style and class fall away because they are not listed.
    const known = ALLOWED_ATTRS[element.tagName]?.includes(name);
    const address = known && (name === 'href' || name === 'src') ? safeUrl(value, { base, picture: name === 'src' }) : value;
    if (!known || address === null) element.removeAttribute(name);
    else element.setAttribute(name, address);
  }
  if (element.tagName === 'A' && element.hasAttribute('href')) {
    element.setAttribute('target', '_blank');
    element.setAttribute('rel', 'noreferrer');
  }
}

/**
 * The text is parsed into a separate document, where scripts do not run. Only the body is
 * returned, so what the parser puts into the head is left out.
 */
export function sanitise(html: string, base?: string): string {
  const { body } = new DOMParser().parseFromString(html, 'text/html');
  for (const child of [...body.children]) clean(child, base);
  return body.innerHTML;
}

const BLOCKS = 'p,h1,h2,h3,h4,h5,h6,ul,ol,li,table,td,th,blockquote,caption,figcaption,dt,dd';
const CODE = 'pre,code,kbd,samp';

/** Each block runs the way of its first letter; code always runs to the right. */
export function setDirections(article: Element): void {
  for (const block of article.querySelectorAll<HTMLElement>(BLOCKS)) {
    // A direction given by the document wins; a missing one or "auto" is worked out below.
    if (block.hasAttribute('dir') && block.dir !== 'auto') continue;
    const walker = document.createTreeWalker(block, NodeFilter.SHOW_TEXT, (node) =>
      node.parentElement?.closest(CODE) ? NodeFilter.FILTER_REJECT : NodeFilter.FILTER_ACCEPT,
    );
    let letter: string | undefined;
    // Digits, spaces and punctuation are passed over until the first letter: "12 שלום" runs from
    // right to left. A block without letters outside code gets "auto".
    while (!letter && walker.nextNode()) letter = /\p{L}/u.exec(walker.currentNode.textContent ?? '')?.[0];
    block.dir = letter ? (/[\p{Script=Arabic}\p{Script=Hebrew}]/u.test(letter) ? 'rtl' : 'ltr') : 'auto';
  }
  // Code comes last and overrides even a direction that the document gave it.
  for (const code of article.querySelectorAll<HTMLElement>(CODE)) code.dir = 'ltr';
}
