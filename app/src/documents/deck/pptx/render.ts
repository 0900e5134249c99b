/** Writes a planned deck as an editable PowerPoint presentation. */
import JSZip from 'jszip';
import { escapeXml } from '../../xml-text';
import type { SlideElement } from '../elements';
import type { DeckOutline } from '../outline';
import type { DeckPlan, PlannedSlide } from '../plan';
import { chartWorkbook, chartXml } from './chart';
import { painter } from './colors';
import { contentTypes, LAYOUTS, masterXml, NOTES_MASTER, notesXml, presentationXml, type Relation, relations, SPACES, themeXml, tree, XML } from './frame';
import { type Drawing, shapeXml } from './shapes';
import { storeOutline } from './stored-outline';

const PROGRAM = 'Agent Vantle';

function properties({ author, title }: Pick<DeckOutline, 'title' | 'author'>, now: Date): Record<string, string> {
  const at = `xsi:type="dcterms:W3CDTF">${now.toISOString().slice(0, 19)}Z`;
  return {
    'docProps/core.xml': `${XML}<cp:coreProperties xmlns:cp="http://schemas.openxmlformats.org/package/2006/metadata/core-properties" xmlns:dc="http://purl.org/dc/elements/1.1/" xmlns:dcterms="http://purl.org/dc/terms/" xmlns:xsi="http://www.w3.org/2001/XMLSchema-instance"><dc:title>${escapeXml(title || 'Presentation')}</dc:title><dc:creator>${escapeXml(author || PROGRAM)}</dc:creator><dcterms:created ${at}</dcterms:created><dcterms:modified ${at}</dcterms:modified></cp:coreProperties>`,
    'docProps/app.xml': `${XML}<Properties xmlns="http://schemas.openxmlformats.org/officeDocument/2006/extended-properties"><Application>${PROGRAM}</Application><Company>${PROGRAM}</Company></Properties>`,
  };
}

const extensionOf = (mime: string) => mime.replace('image/', '').replace('jpeg', 'jpg');

/** A full-slide colour becomes the slide's own background, where it isn't in the way of editing. */
function backdrop(els: SlideElement[], bg: string): { fill: string; rest: SlideElement[] } {
  let count = 0;
  let fill = bg;
  for (const el of els) {
    if (el.t !== 'rect' || el.role !== 'bg' || el.transparency || el.x > 0 || el.y > 0 || el.w < 13.333 || el.h < 7.5) break;
    fill = el.fill;
    count += 1;
  }
  return { fill, rest: els.slice(count) };
}

/** With its outline in it, the deck can be designed again. */
export async function renderPptx(
  plan: Pick<DeckPlan, 't' | 'rtl' | 'theme' | 'slides'>,
  about: Pick<DeckOutline, 'title' | 'author'>,
  outline?: DeckOutline,
): Promise<Buffer> {
  const { t, rtl, theme } = plan;
  const zip = new JSZip();
  const drawing: Drawing = { t, rtl, paint: painter(t) };
  const layout = { type: 'slideLayout', target: '../slideLayouts/slideLayout1.xml' };
  let charts = 0;
  let pictures = 0;

  const writeChart = async (el: SlideElement & { t: 'chart' }): Promise<Relation> => {
    charts += 1;
    zip.file(`ppt/charts/chart${charts}.xml`, chartXml(el, drawing));
    zip.file(`ppt/charts/_rels/chart${charts}.xml.rels`, relations([{ type: 'package', target: `../embeddings/chart${charts}.xlsx` }]));
    zip.file(`ppt/embeddings/chart${charts}.xlsx`, await chartWorkbook(el.chart), { compression: 'STORE' });
    return { type: 'chart', target: `../charts/chart${charts}.xml` };
  };
  const writePicture = (el: SlideElement & { t: 'image' }): Relation => {
    pictures += 1;
    const name = `image${pictures}.${extensionOf(el.img.mime)}`;
    zip.file(`ppt/media/${name}`, el.img.data, { compression: 'STORE' });
    return { type: 'image', target: `../media/${name}` };
  };

  const writeSlide = async ({ els, notes, rtl: own = rtl }: PlannedSlide, number: number): Promise<void> => {
    const look = { ...drawing, rtl: own };
    const linked = [layout];
    const { fill, rest } = backdrop(els, t.bg);
    const shapes: string[] = [];
    for (const [index, el] of rest.entries()) {
      if (el.t === 'chart') linked.push(await writeChart(el));
      if (el.t === 'image') linked.push(writePicture(el));
      shapes.push(shapeXml(el, index + 2, look, `rId${linked.length}`));
    }
    if (notes) {
      linked.push({ type: 'notesSlide', target: `../notesSlides/notesSlide${number}.xml` });
      zip.file(`ppt/notesSlides/notesSlide${number}.xml`, notesXml(notes, own));
      zip.file(
        `ppt/notesSlides/_rels/notesSlide${number}.xml.rels`,
        relations([
          { type: 'notesMaster', target: '../notesMasters/notesMaster1.xml' },
          { type: 'slide', target: `../slides/slide${number}.xml` },
        ]),
      );
    }
    zip.file(
      `ppt/slides/slide${number}.xml`,
      `${XML}<p:sld ${SPACES}><p:cSld><p:bg><p:bgPr>${drawing.paint(fill)}<a:effectLst/></p:bgPr></p:bg>${tree(shapes.join(''))}</p:cSld><p:clrMapOvr><a:masterClrMapping/></p:clrMapOvr></p:sld>`,
    );
    zip.file(`ppt/slides/_rels/slide${number}.xml.rels`, relations(linked));
  };
  for (const [index, slide] of plan.slides.entries()) await writeSlide(slide, index + 1);

  const theme1 = { type: 'theme', target: '../theme/theme1.xml' };
  const master = { type: 'slideMaster', target: '../slideMasters/slideMaster1.xml' };
  const fixed: Record<string, string> = {
    ...properties(about, new Date()),
    '_rels/.rels': relations([
      { type: 'officeDocument', target: 'ppt/presentation.xml' },
      { type: 'http://schemas.openxmlformats.org/package/2006/relationships/metadata/core-properties', target: 'docProps/core.xml' },
      { type: 'extended-properties', target: 'docProps/app.xml' },
    ]),
    'ppt/presentation.xml': presentationXml(plan.slides.length, rtl),
    'ppt/_rels/presentation.xml.rels': relations([
      { type: 'slideMaster', target: 'slideMasters/slideMaster1.xml' },
      { type: 'notesMaster', target: 'notesMasters/notesMaster1.xml' },
      { type: 'theme', target: 'theme/theme1.xml' },
      { type: 'presProps', target: 'presProps.xml' },
      { type: 'viewProps', target: 'viewProps.xml' },
      { type: 'tableStyles', target: 'tableStyles.xml' },
      ...plan.slides.map((_, index) => ({ type: 'slide', target: `slides/slide${index + 1}.xml` })),
    ]),
    'ppt/presProps.xml': `${XML}<p:presentationPr ${SPACES}/>`,
    'ppt/viewProps.xml': `${XML}<p:viewPr ${SPACES}/>`,
    'ppt/tableStyles.xml': `${XML}<a:tblStyleLst xmlns:a="http://schemas.openxmlformats.org/drawingml/2006/main" def="{5C22544A-7EE6-4342-B048-85BDC9FD1C3A}"/>`,
    'ppt/theme/theme1.xml': themeXml(theme, t, rtl),
    'ppt/theme/theme2.xml': themeXml('notes', { ...t, dark: false, bg: 'FFFFFF', text: '111111', surface: 'EEEEEE', muted: '444444' }, rtl),
    'ppt/slideMasters/slideMaster1.xml': masterXml(t, rtl),
    'ppt/slideMasters/_rels/slideMaster1.xml.rels': relations([
      ...LAYOUTS.map((_, index) => ({ type: 'slideLayout', target: `../slideLayouts/slideLayout${index + 1}.xml` })),
      theme1,
    ]),
    'ppt/notesMasters/notesMaster1.xml': NOTES_MASTER,
    'ppt/notesMasters/_rels/notesMaster1.xml.rels': relations([{ ...theme1, target: '../theme/theme2.xml' }]),
  };
  for (const [index, xml] of LAYOUTS.entries()) {
    fixed[`ppt/slideLayouts/slideLayout${index + 1}.xml`] = xml;
    fixed[`ppt/slideLayouts/_rels/slideLayout${index + 1}.xml.rels`] = relations([master]);
  }
  for (const [part, xml] of Object.entries(fixed)) zip.file(part, xml);
  const parts = Object.keys(zip.files).filter((name) => !zip.files[name].dir);
  zip.file('[Content_Types].xml', contentTypes(parts));
  if (outline) await storeOutline(zip, outline);
  return zip.generateAsync({ type: 'nodebuffer', compression: 'DEFLATE' });
}
