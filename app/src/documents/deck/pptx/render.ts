/** Writes a planned deck as an editable PowerPoint presentation. */
import JSZip from 'jszip';
import { createSlideOrder, freePart } from '../../edit/slide-order';
import type { Parts } from '../../office/parts';
import { openPptx, PRESENTATION, type Presentation } from '../../office/presentation';
import { escapeXml } from '../../xml-text';
import type { ImageElement, SlideElement } from '../elements';
import type { DeckOutline } from '../outline';
import type { DeckPlan, DrawnSlide } from '../plan';
import { chartWorkbook, chartXml } from './chart';
import { painter } from './colors';
import { contentTypes, layoutsXml, MAIN, masterXml, NOTES_MASTER, notesXml, presentationXml, relations, SPACES, themeXml, tree, XML } from './frame';
import { type Drawing, shapeXml } from './shapes';
import { digest } from './stored-outline';

/**
 * Builds a presentation package in memory and fills it slide by slide. emptyDeck zips the fixed
 * parts and reopens them as a Presentation, so that slides are drawn through the calls that an
 * opened file offers. renderPptx then enters each slide in order, links its layout and hands it to
 * drawSlide, which adds pictures and charts first, since the slide's XML names their relation ids,
 * and notes last. One media map runs through all slides of a deck. Slides are drawn one after the
 * other because new parts take whatever name is free at that moment.
 */
const PROGRAM = 'Agent Vantle';

/**
 * An empty title becomes "Presentation" and an empty author the program's name. Both are escaped,
 * as they land inside XML.
 */
function properties({ author, title }: Pick<DeckOutline, 'title' | 'author'>, now: Date): Record<string, string> {
  // Holds the end of the opening tag together with the text, so the elements below add only their
  // name and closing tag. Milliseconds are cut off: 03:04:05.678Z becomes 03:04:05Z.
  const at = `xsi:type="dcterms:W3CDTF">${now.toISOString().slice(0, 19)}Z`;
  return {
    'docProps/core.xml': `${XML}<cp:coreProperties xmlns:cp="http://schemas.openxmlformats.org/package/2006/metadata/core-properties" xmlns:dc="http://purl.org/dc/elements/1.1/" xmlns:dcterms="http://purl.org/dc/terms/" xmlns:xsi="http://www.w3.org/2001/XMLSchema-instance"><dc:title>${escapeXml(title || 'Presentation')}</dc:title><dc:creator>${escapeXml(author || PROGRAM)}</dc:creator><dcterms:created ${at}</dcterms:created><dcterms:modified ${at}</dcterms:modified></cp:coreProperties>`,
    'docProps/app.xml': `${XML}<Properties xmlns="http://schemas.openxmlformats.org/officeDocument/2006/extended-properties"><Application>${PROGRAM}</Application><Company>${PROGRAM}</Company></Properties>`,
  };
}

/**
 * "image/jpeg" gives "jpg" and "image/png" gives "png".
 */
const extensionOf = (mime: string) => mime.replace('image/', '').replace('jpeg', 'jpg');

/** A full-slide colour becomes the slide's own background, where it isn't in the way of editing. */
function backdrop(els: SlideElement[], bg: string): { fill: string; rest: SlideElement[] } {
  let count = 0;
  let fill = bg;
  for (const el of els) {
    // Stops at the first element that leaves part of the slide uncovered or lets it shine through.
    // A full-slide rectangle further up stays a shape, because it has to go on hiding what lies
    // below it. The limit of 13.333 is slightly under the slide's 13.3333 inches, so a rounded
    // width still counts.
    if (el.t !== 'rect' || el.role !== 'bg' || el.transparency || el.x > 0 || el.y > 0 || el.w < 13.333 || el.h < 7.5) break;
    // Each covering rectangle hides the one before, so the last colour wins; without any, the
    // given background stays.
    fill = el.fill;
    count += 1;
  }
  return { fill, rest: els.slice(count) };
}

const WORKBOOK = `${MAIN}.spreadsheetml.sheet`;

/** The parts that hold a deck's pictures, by the pictures' digests: slides share those that they have in common, such as a logo. */
export type Media = Map<string, string>;

/**
 * Lets slides drawn into an existing deck reuse the pictures it has. Where two parts hold the same
 * bytes, the later name wins, and either shows the same picture.
 */
export async function mediaOf(parts: Parts): Promise<Media> {
  const names = parts.names().filter((name) => name.startsWith('ppt/media/'));
  return new Map(await Promise.all(names.map(async (name) => [digest(await parts.bytes(name)), name] as const)));
}

/** Answers the id under which the slide knows the picture. */
export function addPicture(parts: Parts, slide: string, { data, mime }: ImageElement['img'], media: Media): string {
  const key = digest(data);
  const known = media.get(key);
  // The map can outlive a part, so a hit counts only while the package still has it. A link is
  // then enough and the bytes aren't stored again.
  if (known && parts.has(known)) return parts.link(slide, known, 'image');
  const name = freePart(parts, 'ppt/media/image', extensionOf(mime));
  // The name may be that of a picture that went with its slide.
  for (const [other, part] of media) if (part === name) media.delete(other);
  // Has to follow the loop above, which would otherwise delete this new entry too.
  media.set(key, name);
  return parts.add(slide, name, data, 'image', mime);
}

/** Writes a planned slide into a part that the presentation knows already, with all that belongs to it. */
export async function drawSlide(parts: Parts, part: string, { els, notes, rtl }: DrawnSlide, deck: Drawing, media: Media): Promise<void> {
  // The slide's own direction goes before the deck's, and an explicit false counts as one.
  const look = { ...deck, rtl: rtl ?? deck.rtl };

  async function addChart(el: SlideElement & { t: 'chart' }): Promise<string> {
    const name = freePart(parts, 'ppt/charts/chart');
    const id = parts.add(part, name, chartXml(el, deck), 'chart', `${MAIN}.drawingml.chart+xml`);
    // The workbook hangs on the chart, not on the slide. Its name is picked before the await but
    // taken only after it, so two charts drawn at once could pick the same one; the loop below
    // therefore waits for each.
    parts.add(name, freePart(parts, 'ppt/embeddings/chart', 'xlsx'), await chartWorkbook(el.chart), 'package', WORKBOOK);
    return id;
  }

  const { fill, rest } = backdrop(els, deck.t.bg);
  const shapes: string[] = [];
  for (const [index, el] of rest.entries()) {
    const relation = el.t === 'chart' ? await addChart(el) : el.t === 'image' ? addPicture(parts, part, el.img, media) : '';
    // Ids must be unique within the slide and start at 2 here, so the third element gets 4. The
    // order of the list is also the stacking order: later shapes cover earlier ones.
    shapes.push(shapeXml(el, index + 2, look, relation));
  }
  parts.put(
    part,
    `${XML}<p:sld ${SPACES}><p:cSld><p:bg><p:bgPr>${deck.paint(fill)}<a:effectLst/></p:bgPr></p:bg>${tree(shapes.join(''))}</p:cSld><p:clrMapOvr><a:masterClrMapping/></p:clrMapOvr></p:sld>`,
  );
  if (notes) addNotes(parts, part, notes, look.rtl);
}

/** Not in a deck that another program left without a master for notes. */
export function addNotes(parts: Parts, slide: string, notes: string, rtl: boolean): boolean {
  const [master] = parts.linked(PRESENTATION, 'notesMaster');
  if (!master) return false;
  const name = freePart(parts, 'ppt/notesSlides/notesSlide');
  parts.add(slide, name, notesXml(notes, rtl), 'notesSlide', `${MAIN}.presentationml.notesSlide+xml`);
  parts.link(name, master, 'notesMaster');
  parts.link(name, slide, 'slide');
  return true;
}

/** A presentation with everything but slides. */
async function emptyDeck({ t, rtl, theme }: Pick<DeckPlan, 't' | 'rtl' | 'theme'>, about: Pick<DeckOutline, 'title' | 'author'>): Promise<Presentation> {
  const zip = new JSZip();
  // Targets are relative to the part that refers to them. These two suit parts one folder below
  // ppt, while presentation.xml reaches the same theme as theme/theme1.xml.
  const theme1 = { type: 'theme', target: '../theme/theme1.xml' };
  const master = { type: 'slideMaster', target: '../slideMasters/slideMaster1.xml' };
  const layouts = layoutsXml(rtl);
  const fixed: Record<string, string> = {
    ...properties(about, new Date()),
    '_rels/.rels': relations([
      { type: 'officeDocument', target: 'ppt/presentation.xml' },
      { type: 'http://schemas.openxmlformats.org/package/2006/relationships/metadata/core-properties', target: 'docProps/core.xml' },
      { type: 'extended-properties', target: 'docProps/app.xml' },
    ]),
    'ppt/presentation.xml': presentationXml(rtl),
    'ppt/_rels/presentation.xml.rels': relations([
      { type: 'slideMaster', target: 'slideMasters/slideMaster1.xml' },
      { type: 'notesMaster', target: 'notesMasters/notesMaster1.xml' },
      { type: 'theme', target: 'theme/theme1.xml' },
      { type: 'presProps', target: 'presProps.xml' },
      { type: 'viewProps', target: 'viewProps.xml' },
      { type: 'tableStyles', target: 'tableStyles.xml' },
    ]),
    'ppt/presProps.xml': `${XML}<p:presentationPr ${SPACES}/>`,
    'ppt/viewProps.xml': `${XML}<p:viewPr ${SPACES}/>`,
    'ppt/tableStyles.xml': `${XML}<a:tblStyleLst xmlns:a="http://schemas.openxmlformats.org/drawingml/2006/main" def="{5C22544A-7EE6-4342-B048-85BDC9FD1C3A}"/>`,
    'ppt/theme/theme1.xml': themeXml(theme, t, rtl),
    'ppt/theme/theme2.xml': themeXml('notes', { ...t, dark: false, bg: 'FFFFFF', text: '111111', surface: 'EEEEEE', muted: '444444' }, rtl),
    'ppt/slideMasters/slideMaster1.xml': masterXml(t, rtl),
    'ppt/slideMasters/_rels/slideMaster1.xml.rels': relations([
      ...layouts.map((_, index) => ({ type: 'slideLayout', target: `../slideLayouts/slideLayout${index + 1}.xml` })),
      theme1,
    ]),
    'ppt/notesMasters/notesMaster1.xml': NOTES_MASTER,
    'ppt/notesMasters/_rels/notesMaster1.xml.rels': relations([{ ...theme1, target: '../theme/theme2.xml' }]),
  };
  for (const [index, xml] of layouts.entries()) {
    fixed[`ppt/slideLayouts/slideLayout${index + 1}.xml`] = xml;
    fixed[`ppt/slideLayouts/_rels/slideLayout${index + 1}.xml.rels`] = relations([master]);
  }
  for (const [part, xml] of Object.entries(fixed)) zip.file(part, xml);
  // The zip also has entries for folders, which take no content type. The names are collected
  // after the last part is in, so that none goes undeclared.
  const names = Object.keys(zip.files).filter((name) => !zip.files[name].dir);
  zip.file('[Content_Types].xml', contentTypes(names));
  return openPptx(await zip.generateAsync({ type: 'uint8array' }));
}

/** `finish` may add to the package before it is closed. */
export async function renderPptx(
  plan: Pick<DeckPlan, 't' | 'rtl' | 'theme'> & { slides: DrawnSlide[] },
  about: Pick<DeckOutline, 'title' | 'author'>,
  finish?: (deck: Presentation) => Promise<void>,
): Promise<Buffer> {
  const deck = await emptyDeck(plan, about);
  const { add } = createSlideOrder(deck);
  const drawing: Drawing = { t: plan.t, rtl: plan.rtl, paint: painter(plan.t) };
  // Starts empty and is shared by the slides below: a logo on ten slides is stored once and linked
  // ten times.
  const media: Media = new Map();
  for (const [index, slide] of plan.slides.entries()) {
    const part = `ppt/slides/slide${index + 1}.xml`;
    // Enters the slide with empty content, since drawSlide expects a part that the presentation
    // knows and then replaces what it holds.
    add(part, '', index);
    deck.parts.link(part, 'ppt/slideLayouts/slideLayout1.xml', 'slideLayout');
    await drawSlide(deck.parts, part, slide, drawing, media);
  }
  await finish?.(deck);
  return Buffer.from(await deck.parts.save());
}
