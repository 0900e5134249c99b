/** An Office package held open: its parts are read and changed as XML, and those that stay the same are written back byte for byte. */
import { posix } from 'node:path';
import type { Document, Element } from '@xmldom/xmldom';
import { DocError } from '../paths';
import { declaredSize, loadZip, unpack, type ZipLimits } from '../zip';
import { CONTENT_TYPES, type Relationship, readRelationships, relsName } from './package';
import { children, NS, parseXml, serialize } from './xml';

/**
 * Parts with these endings are kept as text; others are unpacked once to find damage and stay as
 * bytes in the package.
 */
const READ_AS_TEXT = /\.(?:xml|rels|vml)$/i;
const EMPTY_LINKS = `<?xml version="1.0" encoding="UTF-8" standalone="yes"?><Relationships xmlns="${NS.rel}"/>`;

/** Elements by their name alone: some programs write a namespace of their own for the same thing. */
export const named = (node: Document | Element, name: string): Element[] => Array.from(node.getElementsByTagNameNS('*', name));

/** Removes an element, and the lists that it leaves empty. */
export function removeElement(element: Element): void {
  // Kept before the removal, which takes the element's link to its parent away.
  const parent = element.parentNode as Element;
  parent.removeChild(element);
  const left = children(parent).length;
  // Lists that state their own length must agree with what is left in them.
  for (const count of ['count', 'manualBreakCount']) if (parent.hasAttribute?.(count)) parent.setAttribute(count, String(left));
  // Climbs as long as lists become empty, but never removes the root element, whose parent is the
  // document, nor an empty commentList.
  if (left === 0 && parent.parentNode?.nodeType === 1 && parent.localName !== 'commentList') removeElement(parent);
}

export type Parts = Awaited<ReturnType<typeof openParts>>;

/**
 * The functions returned share four stores: the zip, the texts, the open documents and the names.
 * Edits to a document live in `open` until `settle` writes them to the zip.
 */
export async function openParts(bytes: Uint8Array, label: string, limits?: ZipLimits) {
  const zip = await loadZip(bytes, label, limits);
  const texts = new Map<string, string>();
  // `before` is the document written out right after parsing, not the text of the file, so
  // differences that come from writing alone don't count as changes.
  const open = new Map<string, { document: Document; before: string }>();
  /** Parts are found whatever the case of their names. */
  const names = new Map<string, string>();
  // Unpacks everything at once, so a damaged file fails here and not in the middle of an edit.
  for (const entry of Object.values(zip.files)) {
    if (entry.dir) continue;
    try {
      const content = await unpack(entry, declaredSize(entry));
      if (READ_AS_TEXT.test(entry.name)) texts.set(entry.name, content.toString('utf8'));
    } catch {
      throw new DocError(`This ${label} is damaged or not an Office file.`);
    }
    names.set(entry.name.toLowerCase(), entry.name);
  }
  // Answers the name as the package writes it; an unknown name comes back as given, which lets
  // `put` use it for new parts.
  const own = (name: string): string => names.get(name.toLowerCase()) ?? name;
  const has = (name: string): boolean => names.has(name.toLowerCase());

  // Gives the content as read or last put. Edits to a document got from `xml` don't show here, not
  // even after `settle`.
  function text(name: string): string {
    const found = texts.get(own(name));
    if (found === undefined) throw new DocError(`The file is missing ${name}.`);
    return found;
  }
  // Answers the same document each time, so edits from several callers add up.
  function xml(name: string): Document {
    const known = open.get(own(name));
    if (known) return known.document;
    const document = parseXml(text(name));
    open.set(own(name), { document, before: serialize(document) });
    return document;
  }
  // The part must exist. Edits to open documents show here once `settle` has run.
  const bytesOf = (name: string): Promise<Uint8Array> => zip.file(own(name))!.async('uint8array');
  // Drops the open document of that part: edits made to it are lost, and one fetched earlier is no
  // longer saved. Fetch it anew with `xml` afterwards.
  function put(name: string, content: string | Uint8Array): void {
    names.set(name.toLowerCase(), own(name));
    if (typeof content === 'string') texts.set(own(name), content);
    open.delete(own(name));
    zip.file(own(name), content, { createFolders: false });
  }
  const links = (part: string): Relationship[] => (has(relsName(part)) ? readRelationships(xml(relsName(part)), part) : []);
  // Compares the last piece of the type alone, so that the different families of type names all
  // match. Links to parts that don't exist are left out.
  const linked = (part: string, type: string): string[] =>
    links(part).flatMap((link) => (link.type.endsWith(`/${type}`) && link.target && has(link.target) ? [own(link.target)] : []));

  function reachable(): Set<string> {
    // The empty name stands for the package itself, whose links are in _rels/.rels. The loop also
    // visits names added while it runs, and as a set takes none twice, links in a circle come to
    // an end.
    const found = new Set<string>(['']);
    for (const part of found) for (const { target } of links(part)) if (target && has(target)) found.add(own(target));
    return found;
  }
  /** Removes a link, and every part that nothing else leads to. */
  function unlink(part: string, id: string): void {
    // Taken before the link goes, so that just the parts lost by this step are removed; those that
    // nothing led to before stay. An unknown id changes nothing.
    const before = reachable();
    const link = links(part).find((other) => other.id === id);
    link?.node.parentNode?.removeChild(link.node);
    const after = reachable();
    const types = children(xml(CONTENT_TYPES).documentElement!);
    for (const gone of before) {
      if (after.has(gone)) continue;
      // A part's own links file goes with it, or it would be left behind without its part.
      for (const name of [gone, own(relsName(gone))]) {
        zip.remove(name);
        names.delete(name.toLowerCase());
        texts.delete(name);
        open.delete(name);
      }
      const type = types.find((node) => node.getAttribute('PartName')?.toLowerCase() === `/${gone}`.toLowerCase());
      type?.parentNode?.removeChild(type);
    }
  }
  /** Links one part to another; answers the link's id. */
  function link(from: string, name: string, type: string): string {
    if (!has(relsName(from))) put(relsName(from), EMPTY_LINKS);
    const taken = new Set(links(from).map(({ id }) => id));
    // Starts after the number of links and skips what is taken: with rId1 and rId3 it tries 3,
    // then settles on rId4.
    let number = taken.size + 1;
    while (taken.has(`rId${number}`)) number++;
    const root = xml(relsName(from)).documentElement!;
    const entry = root.ownerDocument!.createElementNS(root.namespaceURI, 'Relationship');
    // The same family of names that the package uses.
    const family = links(from)[0]?.type.replace(/[^/]*$/, '') ?? `${NS.r}/`;
    for (const [key, value] of Object.entries({ Id: `rId${number}`, Type: `${family}${type}`, Target: posix.relative(posix.dirname(from), name) }))
      entry.setAttribute(key, value);
    root.appendChild(entry);
    return `rId${number}`;
  }
  /** Adds a part and the link to it; answers the link's id. */
  function add(from: string, name: string, content: string | Uint8Array, type: string, contentType: string): string {
    put(name, content);
    const extension = posix.extname(name).slice(1).toLowerCase();
    const isUsual = children(xml(CONTENT_TYPES).documentElement!).some(
      (node) => node.getAttribute('Extension')?.toLowerCase() === extension && node.getAttribute('ContentType') === contentType,
    );
    // An entry for the extension with the same content type already covers the part; otherwise it
    // needs one under its own name.
    if (!isUsual) setType(name, contentType);
    return link(from, name, type);
  }
  // Finds just an entry for this very part; undefined may still mean that its extension has one.
  const typeOf = (part: string): Element | undefined =>
    children(xml(CONTENT_TYPES).documentElement!).find((node) => node.getAttribute('PartName')?.toLowerCase() === `/${part}`.toLowerCase());
  function setType(part: string, contentType: string): void {
    const root = xml(CONTENT_TYPES).documentElement!;
    const node = typeOf(part) ?? root.ownerDocument!.createElementNS(root.namespaceURI, 'Override');
    node.setAttribute('PartName', `/${part}`);
    node.setAttribute('ContentType', contentType);
    // A node found by `typeOf` already has its place; just a new one is appended.
    if (!node.parentNode) root.appendChild(node);
  }
  /** Gives the package the changed parts, which `bytes` then answers, too. */
  function settle(): void {
    for (const [name, entry] of open) {
      const after = serialize(entry.document);
      // Unchanged documents are skipped, which leaves their original bytes in the package.
      if (after !== entry.before) zip.file(name, after, { createFolders: false });
      entry.before = after;
    }
  }
  async function save(): Promise<Uint8Array> {
    // Must come first, as the zip doesn't know of edits in open documents.
    settle();
    return zip.generateAsync({ type: 'uint8array', compression: 'DEFLATE' });
  }

  return { names: () => [...names.values()], has, text, xml, bytes: bytesOf, put, links, linked, unlink, link, add, typeOf, setType, settle, save };
}
