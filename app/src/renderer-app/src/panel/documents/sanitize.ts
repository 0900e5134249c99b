/** Leaves of a document's HTML only its structure and the pictures inside it. */

const ALLOWED = new Set('P H1 H2 H3 H4 H5 H6 STRONG B EM I U S SUP SUB UL OL LI TABLE THEAD TBODY TR TD TH BR A IMG BLOCKQUOTE PRE CODE SPAN'.split(' '));
/**
 * These go with everything inside them, text included. A tag in neither list gives way to its
 * children, so a SECTION around a B leaves the B.
 */
const DROP = new Set('SCRIPT STYLE IFRAME OBJECT EMBED LINK META TEMPLATE SVG MATH FORM INPUT BUTTON TEXTAREA SELECT NOSCRIPT VIDEO AUDIO CANVAS'.split(' '));
const KEPT: Record<string, readonly string[]> = { IMG: ['src', 'alt'], TD: ['colspan', 'rowspan'], TH: ['colspan', 'rowspan'] };
const PICTURE = /^data:image\/(?:png|jpe?g|gif|webp);base64,/i;

function clean(parent: Element): void {
  // A copy, because `children` is live and would shift while elements are removed or replaced.
  for (const child of [...parent.children]) {
    const name = child.tagName.toUpperCase();
    if (DROP.has(name)) {
      child.remove();
      continue;
    }
    // Done before the element itself may be unwrapped: the list being walked does not hold the
    // children that are lifted into its place.
    clean(child);
    if (!ALLOWED.has(name)) {
      child.replaceWith(...child.childNodes);
      continue;
    }
    for (const { name: attribute, value } of [...child.attributes]) {
      const stays = KEPT[name]?.includes(attribute) && (attribute !== 'src' || PICTURE.test(value));
      if (!stays) child.removeAttribute(attribute);
    }
    if (name === 'IMG' && !child.hasAttribute('src')) child.remove();
  }
}

export function sanitizeHtml(html: string): string {
  // A document that is never shown: nothing in it runs or loads.
  const { body } = new DOMParser().parseFromString(`<body>${html}</body>`, 'text/html');
  clean(body);
  // Set after the cleaning, which would take `dir` away again.
  for (const block of body.querySelectorAll('p,h1,h2,h3,h4,h5,h6,li,td,th,blockquote')) block.setAttribute('dir', 'auto');
  return body.innerHTML;
}
