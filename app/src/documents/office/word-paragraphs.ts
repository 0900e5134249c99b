/** The words of a Word document's paragraphs, with all that stands beside them: comments, tracked changes, notes, links, fields. */

import type { Element } from '@xmldom/xmldom';
import { mark, signed } from './marks';
import { mathText } from './math';
import { named, type Parts } from './parts';
import { lookOfRun, namedSign } from './run-looks';
import { raisedText, symbolText } from './symbols';
import { wordCharts } from './word-charts';
import { childOf, isWord, settingOf } from './word-styles';
import { children, els, NS, textOf } from './xml';

export interface ParagraphText {
  /** What the paragraph itself says, without anything deleted or remarked. */
  plain: string;
  /** The same with its marks. */
  full: string;
  /** It is made by a table of contents, which writes it anew. */
  isContents: boolean;
  /** The contents of text boxes that hang on it. */
  boxes: Element[];
}
/**
 * A paragraph is first collected as pieces and put together at the end, as the plain and the full
 * text differ in which pieces and labels they take.
 */
interface Piece {
  text: string;
  /** Around the text, for what is no text of its own. */
  label?: string;
  /**
   * Whether the text belongs to `plain`. False for what was deleted or moved away, and for
   * remarks, notes, pictures and links.
   */
  isPlain: boolean;
  /** Cut out of a text that may go on in the next piece. */
  isCut?: boolean;
}

const CHANGES: Record<string, string> = { ins: 'inserted', del: 'deleted', moveTo: 'moved here', moveFrom: 'moved away' };
/**
 * Tested against the start of a label, so it must agree with the words in `CHANGES`. Text that is
 * struck through doesn't match and stays in the plain text.
 */
const GONE = /^(?:deleted|moved away)/;
const MOST_OF_ANCHOR = 80;
/**
 * A setting that is there without a value is on; one that is absent is off.
 */
const isOn = (node: Element | undefined): boolean => node !== undefined && !/^(?:0|false|off)$/.test(node.getAttributeNS(NS.w, 'val') ?? '');
const attribute = (node: Element, name: string): string => node.getAttributeNS(NS.w, name) ?? '';

/** What newer versions of Word have added, each under a namespace of its own. */
const newer = (node: Element, name: string): string => Array.from(node.attributes).find(({ localName }) => localName === name)?.value ?? '';

/** Paragraphs must be given in the order of the document, as fields and comments reach over several. */
export function wordTexts(parts: Parts, main: string) {
  const partOf = (type: string) => parts.linked(main, type).map((part) => parts.xml(part))[0];
  const byId = (type: string, tag: string): Map<string, Element> => {
    const part = partOf(type);
    return new Map((part ? els(part, 'w', tag) : []).map((node) => [attribute(node, 'id'), node]));
  };
  const notes = { footnote: byId('footnotes', 'footnote'), endnote: byId('endnotes', 'endnote') };
  const comments = byId('comments', 'comment');
  const replies = partOf('commentsExtended');
  // Whether a comment is resolved or a reply stands in a part of its own, which names comments by
  // the id of a paragraph in them.
  const states = new Map((replies ? named(replies, 'commentEx') : []).map((node) => [newer(node, 'paraId'), node]));
  const links = new Map(parts.links(main).map((link) => [link.id, link]));
  const charts = wordCharts(parts);
  const isStruck = (look: Element | undefined): boolean => ['strike', 'dstrike'].some((name) => isOn(childOf(look, name)));
  const styles = partOf('styles');
  // The styles that strike letters through by their own settings, for runs that say nothing about
  // it themselves.
  const struck = new Set((styles ? els(styles, 'w', 'style') : []).flatMap((style) => (isStruck(childOf(style, 'rPr')) ? attribute(style, 'styleId') : [])));
  // Counted over all paragraphs that one reader is given, so reading a paragraph twice would shift
  // every number after it.
  const numbers = { footnote: 0, endnote: 0, comment: 0 };
  // The open fields, the innermost last. They outlive a paragraph, since a table of contents
  // begins in one and ends many later. `code` is the instruction, and `shows` turns true where the
  // result begins.
  const fields: { code: string; shows: boolean }[] = [];
  // For each comment whose range has begun, the words it has covered so far.
  const anchors = new Map<string, string>();

  const flat = (node: Element): string =>
    els(node, 'w', 'p')
      .map((paragraph) => textOf(paragraph, 'w'))
      .join('\n');

  // Gives nothing for an id without a comment, and then uses up no number.
  function comment(id: string): Piece[] {
    const found = comments.get(id);
    if (!found) return [];
    // The state is kept under the id of the comment's last paragraph, hence `at(-1)`.
    const state = states.get(newer(els(found, 'w', 'p').at(-1) ?? found, 'paraId'));
    const words = (anchors.get(id) ?? '').trim();
    const on = words && `, on "${words.length > MOST_OF_ANCHOR ? `${words.slice(0, MOST_OF_ANCHOR)}…` : words}"`;
    const kind = `${state && newer(state, 'paraIdParent') ? 'reply' : 'comment'} ${++numbers.comment}`;
    const done = state && /^(?:1|true)$/.test(newer(state, 'done')) ? ', resolved' : '';
    // The reference ends the gathering of words for this comment; otherwise `say` would go on
    // adding to it.
    anchors.delete(id);
    return [{ label: `${signed(kind, attribute(found, 'author'), attribute(found, 'date'))}${on}${done}`, text: flat(found) || ' ', isPlain: false }];
  }
  function picture(node: Element): Piece[] {
    // An empty string stands for a link that isn't there. It is found neither among the charts nor
    // as a diagram, so the search falls through to the picture.
    const linked = (name: string, id: string) => links.get(named(node, name)[0]?.getAttributeNS(NS.r, id) ?? '')?.target ?? '';
    const chart = charts.indexOf(linked('chart', 'id'));
    if (chart >= 0) return [{ label: `chart ${chart + 1}, below`, text: '', isPlain: false }];
    const diagram = linked('relIds', 'dm');
    if (diagram && parts.has(diagram)) {
      const lines = els(parts.xml(diagram), 'a', 'p').map((line) => textOf(line, 'a'));
      return [{ label: 'diagram', text: lines.filter(Boolean).join('\n'), isPlain: false }];
    }
    // A drawing may hold nothing but a shape or a text box, which is no picture and gets no mark.
    if (named(node, 'pic').length + named(node, 'imagedata').length === 0) return [];
    const [about] = named(node, 'docPr');
    return [{ label: 'picture', text: about?.getAttribute('descr') || about?.getAttribute('title') || '', isPlain: false }];
  }
  /** Boxes to tick and lists to choose from, whose choice stands nowhere in the text. */
  function formField(node: Element): Piece[] {
    const box = els(node, 'w', 'checkBox')[0];
    const list = els(node, 'w', 'ddList')[0];
    // What was ticked goes before the default; with neither the box is empty.
    if (box) return [{ text: isOn(childOf(box, 'checked') ?? childOf(box, 'default')) ? '☒' : '☐', isPlain: false }];
    const entries = list ? els(list, 'w', 'listEntry') : [];
    // Places count from 0. Without a choice or a default it is the first entry that Word shows.
    const chosen = entries[Number(settingOf(list, 'result') ?? settingOf(list, 'default') ?? 0)];
    return chosen ? [{ label: 'chosen', text: attribute(chosen, 'val'), isPlain: false }] : [];
  }

  // Pieces and boxes belong to one paragraph, while fields, anchors and numbers live on in the
  // reader around it.
  return function read(paragraph: Element): ParagraphText {
    const pieces: Piece[] = [];
    const boxes: Element[] = [];
    let isContents = false;
    let font = '';
    let isRaised = false;

    // All text of the paragraph itself comes through here, with the look that `run` has set.
    // `around` is the label of what encloses it, or empty.
    function say(given: string, around: string): void {
      const words = symbolText(given, font);
      // A raised digit is judged by the last plain piece, so deletions and remarks in between
      // don't count: "45", a comment and a raised "2" still give "45²".
      const text = isRaised ? raisedText(pieces.findLast(({ isPlain }) => isPlain)?.text ?? '', words) : words;
      // Text is dropped while any open field is still at its instruction, also when it is the
      // result of a field nested in that instruction.
      if (!fields.every(({ shows }) => shows)) return;
      isContents ||= text.trim() !== '' && fields.some(({ code }) => /^\s*TOC\b/.test(code));
      const isPlain = !GONE.test(around);
      // Gathering stops once a text is longer than 80 characters. What is kept is then long enough
      // for `comment` to see that it must cut it and add the dots.
      if (isPlain) for (const [id, words] of anchors) if (words.length <= MOST_OF_ANCHOR) anchors.set(id, words + text);
      pieces.push({ text, isPlain, isCut: true, ...(around && { label: around }) });
    }
    function field(node: Element): void {
      const kind = attribute(node, 'fldCharType');
      if (kind === 'begin') {
        fields.push({ code: '', shows: false });
        // Goes straight to the pieces and not through `say`, which would drop it, as the field
        // just opened doesn't show anything yet.
        pieces.push(...formField(node));
      } else if (kind === 'separate' && fields.length > 0) fields.at(-1)!.shows = true;
      else if (kind === 'end') leadsTo(fields.pop()?.code);
    }
    /** Not for an address that is the text itself. */
    function link(address: string | null | undefined): void {
      // Compared with the last plain piece, so this must be called after the text of the link has
      // been read.
      const last = pieces.findLast(({ isPlain }) => isPlain)?.text ?? '';
      if (address && address.replace(/^mailto:/, '') !== last) pieces.push({ label: 'link', text: address, isPlain: false });
    }
    function leadsTo(code = ''): void {
      // The quoted address must follow the word directly. A jump within the document, written with
      // `\l` before the quotes, gives no link, and neither do other kinds of field.
      link(/^\s*HYPERLINK\s+"([^"]+)"/.exec(code)?.[1]);
    }
    function run(node: Element, around: string): void {
      const look = childOf(node, 'rPr');
      // The run's own strike setting decides where there is one, so a run can switch off what its
      // style strikes through.
      const isGone = childOf(look, 'strike') ? isStruck(look) : isStruck(look) || struck.has(settingOf(look, 'rStyle') ?? '');
      ({ font, isRaised } = lookOfRun(node));
      // A run gets one label: hidden goes first, then what encloses the run, then struck through.
      walk(node, isOn(childOf(look, 'vanish')) ? 'hidden text' : around || (isGone ? 'struck through' : ''));
      // Set back because text can also stand outside a run, such as a formula, and would otherwise
      // be read in the font of the run before it.
      font = '';
      isRaised = false;
    }
    // Goes through the children in their order and passes the label down. An element it doesn't
    // know is entered, so that text in an unusual wrapper isn't lost.
    function walk(parent: Element, around = ''): void {
      for (const node of children(parent)) {
        const name = node.localName!;
        if (name === 'AlternateContent') {
          // Of a thing that is there in several forms, newer programs show the first.
          for (const form of children(node).slice(0, 1)) walk(form, around);
        } else if (name === 't' || name === 'delText') say(node.textContent ?? '', around);
        else if (name === 'tab' || name === 'ptab') say('\t', around);
        else if ((name === 'br' && !['page', 'column'].includes(attribute(node, 'type'))) || name === 'cr') say('\n', around);
        else if (name === 'noBreakHyphen') say('-', around);
        else if (name === 'sym') say(namedSign(node), around);
        else if (name === 'oMath') say(mathText(node), around);
        else if (name === 'fldChar') field(node);
        else if (name === 'instrText' && fields.length > 0) fields.at(-1)!.code += node.textContent;
        else if (name === 'fldSimple') {
          // A simple field has its instruction in an attribute and its result as its children, so
          // it shows from the start. It still has to be on the stack while they are read, for
          // `say` to notice a table of contents.
          fields.push({ code: attribute(node, 'instr'), shows: true });
          walk(node, around);
          leadsTo(fields.pop()!.code);
        } else if (name in CHANGES && node.namespaceURI === NS.w) walk(node, signed(CHANGES[name]!, attribute(node, 'author'), attribute(node, 'date')));
        else if (name === 'commentRangeStart') anchors.set(attribute(node, 'id'), '');
        else if (name === 'commentReference') pieces.push(...comment(attribute(node, 'id')));
        else if (name === 'footnoteReference' || name === 'endnoteReference') {
          const kind = name === 'footnoteReference' ? 'footnote' : 'endnote';
          const note = notes[kind].get(attribute(node, 'id'));
          // Footnotes and endnotes are counted apart, in the order of their references and not by
          // their ids. A reference without a note takes no number.
          if (note) pieces.push({ label: `${kind} ${++numbers[kind]}`, text: flat(note), isPlain: false });
        } else if (['drawing', 'pict', 'object'].includes(name)) {
          // The words of a box are handed back and not walked here, so they don't mix with the
          // paragraph's own. `wordBlocks` makes blocks of them.
          boxes.push(...els(node, 'w', 'txbxContent'));
          pieces.push(...picture(node));
        } else if (name === 'hyperlink') {
          // The text goes first, as `link` leaves out an address that equals it.
          walk(node, around);
          const id = node.getAttributeNS(NS.r, 'id') ?? '';
          // Links to places inside the file are not external and add nothing.
          link(links.get(id)?.external ? links.get(id)!.node.getAttribute('Target') : undefined);
        } else if (name === 'sdt') {
          const isEmpty = isOn(childOf(childOf(node, 'sdtPr'), 'showingPlcHdr'));
          const content = childOf(node, 'sdtContent');
          // The hint in an unfilled control is labelled, so that it isn't taken for an answer.
          if (content) walk(content, isEmpty ? 'still to fill in' : around);
        } else if (isWord(node, 'r')) run(node, around);
        else if (!['pPr', 'rPr', 'rt', 'sdtPr'].includes(name)) walk(node, around);
      }
    }
    walk(paragraph);

    let full = '';
    for (let at = 0; at < pieces.length; at++) {
      const { label, text, isCut } = pieces[at]!;
      let words = text;
      // One change is often cut into many runs.
      while (label !== undefined && isCut && pieces[at + 1]?.isCut && pieces[at + 1]!.label === label) words += pieces[++at]!.text;
      full += label === undefined ? words : mark(label, words);
    }
    // Labels are left out here, so inserted words stand in the plain text as if they had always
    // been there.
    const plain = pieces.flatMap(({ text, isPlain }) => (isPlain ? text : [])).join('');
    return { plain, full, isContents, boxes };
  };
}
