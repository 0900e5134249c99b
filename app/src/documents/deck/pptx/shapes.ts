/** Draws a planned slide's elements as native, editable shapes. */
import { escapeXml } from '../../xml-text';
import { H, type ImageElement, type SlideElement, type TableElement, W } from '../elements';
import { BULLET_INDENT, type Paragraph, type TextBox } from '../measure';
import { LINE, rightAligned, rowHeights, tableSetting } from '../tables';
import { type DeckTheme, mix } from '../themes';
import { type Paint, typeface } from './colors';

/**
 * Turns each planned element into one piece of XML for a slide. shapeXml picks the writer by the
 * element's kind: plain figures go through shape, text through textBox and paragraph, while
 * tables, pictures and charts have writers of their own. Nothing here touches the package, so a
 * picture or chart must be stored beforehand and arrives as a relation id. The small helpers turn
 * inches and points into the format's whole units, 914,400 to the inch and 12,700 to the point.
 */
export const SLIDE_WIDTH = 12_192_000;
export const SLIDE_HEIGHT = 6_858_000;
/**
 * Scales by the share of the slide's width: half of W gives 6,096,000. The result is rounded
 * because the format takes whole units.
 */
const across = (inches: number) => Math.round((inches / W) * SLIDE_WIDTH);
const down = (inches: number) => Math.round((inches / H) * SLIDE_HEIGHT);
/**
 * Reverses across without rounding: 6,096,000 gives half of W.
 */
export const inchesOf = (emus: number) => (emus / SLIDE_WIDTH) * W;
/**
 * A line of 0.75 points comes to 9,525 units.
 */
const points = (value: number) => Math.round(value * 12_700);

/** What the shapes of one deck share. */
export interface Drawing {
  t: DeckTheme;
  /**
   * Can differ from slide to slide: drawSlide passes a copy with the slide's own direction.
   */
  rtl: boolean;
  /**
   * Answers a colour as fill markup, ready to stand inside shape, text or cell properties.
   */
  paint: Paint;
}

const LANG = { rtl: ' lang="ar-SA"', ltr: '' };
const langOf = (rtl: boolean) => (rtl ? LANG.rtl : LANG.ltr);

export const GROUND_NAME = 'Logo background';
const NAMES: Record<string, string> = {
  title: 'Title',
  subtitle: 'Subtitle',
  footer: 'Footer',
  page: 'Page number',
  credit: 'Picture credit',
  media: 'Content',
  'logo-ground': GROUND_NAME,
};
/**
 * The role decides first, the kind only where the role has no name here. Callers append the id, as
 * in "Title 2".
 */
const nameOf = ({ t, role }: SlideElement) => NAMES[role] ?? (t === 'text' ? 'Text' : 'Shape');

/** Screen readers pass over shapes that only decorate. */
const DECORATIVE =
  '<a:extLst><a:ext uri="{C183D7F6-B498-43B3-948B-1728B52AA6E4}"><adec:decorative xmlns:adec="http://schemas.microsoft.com/office/drawing/2017/decorative" val="1"/></a:ext></a:extLst>';

/**
 * Graphic frames need p:xfrm where shapes and pictures take a:xfrm. `attributes` must bring its
 * own leading blank, as it follows the tag name directly.
 */
const place = ({ x, y, w, h }: Pick<SlideElement, 'x' | 'y' | 'w' | 'h'>, attributes = '', tag = 'a:xfrm') =>
  `<${tag}${attributes}><a:off x="${across(x)}" y="${down(y)}"/><a:ext cx="${across(w)}" cy="${down(h)}"/></${tag}>`;

/**
 * Writes a figure without text and marks it as decoration. `style` must give the fill before the
 * outline, the order that the schema asks for; `adjust` sets the preset's proportions, such as its
 * corners.
 */
function shape(el: SlideElement, id: number, preset: string, style: string, adjust = ''): string {
  return `<p:sp><p:nvSpPr><p:cNvPr id="${id}" name="${nameOf(el)} ${id}">${DECORATIVE}</p:cNvPr><p:cNvSpPr/><p:nvPr/></p:nvSpPr><p:spPr>${place(el)}<a:prstGeom prst="${preset}"><a:avLst>${adjust}</a:avLst></a:prstGeom>${style}</p:spPr></p:sp>`;
}

const ALIGN = { left: 'l', center: 'ctr', right: 'r' };
const ANCHOR = { top: 't', middle: 'ctr', bottom: 'b' };

function paragraph(para: Paragraph, box: TextBox, last: boolean, { rtl, paint }: Drawing): string {
  // Hundredths of a point, snapped to half points: 17.3 gives 35 halves and so 1750.
  const size = Math.round(box.size * 2) * 50;
  // A paragraph's own 0 stands against the box's value, since only a missing one falls back.
  const after = last ? 0 : (para.after ?? box.after);
  const indent = points(BULLET_INDENT * 72);
  // The negative indent cancels the margin on the first line, so the bullet sits at the edge and
  // wrapped lines align with the text.
  const hanging = para.bullet ? ` marL="${indent}" indent="-${indent}"` : ' marL="0" indent="0"';
  // a:buClr takes a bare colour, so the fill's wrapper is cut away from what paint answers.
  const bullet = para.bullet
    ? `<a:buClr>${paint(box.color).replace(/<\/?a:solidFill>/g, '')}</a:buClr><a:buSzPct val="60000"/><a:buFont typeface="Arial"/><a:buChar char="■"/>`
    : '<a:buNone/>';
  // The children must keep this order, spacing first and bullet last, because the schema fixes it.
  // The space after is in hundredths of a point: 6 gives 600.
  const settings = `<a:pPr${hanging} algn="${ALIGN[box.align]}"${rtl ? ' rtl="1"' : ''}><a:lnSpc><a:spcPct val="${rtl ? 110_000 : 100_000}"/></a:lnSpc><a:spcBef><a:spcPts val="0"/></a:spcBef><a:spcAft><a:spcPts val="${Math.round(after * 100)}"/></a:spcAft>${bullet}</a:pPr>`;
  const runs = para.runs.map(({ text, bold, color }) => {
    const look = `<a:rPr${langOf(rtl)} sz="${size}" b="${bold || box.bold ? 1 : 0}" i="${box.italic ? 1 : 0}" dirty="0">${paint(color ?? box.color)}${typeface(box.face)}</a:rPr>`;
    // A break is an element of its own between runs. An empty line adds no run but keeps its
    // break, so a blank line between two others gives run, break, break, run.
    return text
      .split('\n')
      .map((line) => line && `<a:r>${look}<a:t>${escapeXml(line)}</a:t></a:r>`)
      .join(`<a:br>${look}</a:br>`);
  });
  return `<a:p>${settings}${runs.join('')}<a:endParaRPr${langOf(rtl)} sz="${size}" dirty="0"/></a:p>`;
}

export const NUMBER_FIELD = '{B6F15528-21DE-4FAA-801E-634DDDAF4B2B}';
/** The places that the deck's layouts have for these texts, too. */
export const PLACES: Record<string, string> = {
  title: 'type="title"',
  footer: 'type="ftr" sz="quarter" idx="10"',
  page: 'type="sldNum" sz="quarter" idx="11"',
};

function textBox(box: TextBox, id: number, drawing: Drawing): string {
  // Only the first run becomes the field, as replace with a string swaps one match. The closing
  // bracket in the pattern keeps it from hitting a:rPr.
  const isNumber = box.role === 'page';
  // Roles with a place become real placeholders. numberedTitle and footOf find the title and the
  // foot of a slide by these types; other text becomes a plain text box.
  const holder = PLACES[box.role];
  const kind = holder ? `<p:cNvSpPr><a:spLocks noGrp="1"/></p:cNvSpPr><p:nvPr><p:ph ${holder}/></p:nvPr>` : '<p:cNvSpPr txBox="1"/><p:nvPr/>';
  let body = box.paras.map((para, index) => paragraph(para, box, index === box.paras.length - 1, drawing)).join('');
  // A page number follows its slide when the person moves it.
  if (isNumber) body = body.replace('<a:r>', `<a:fld id="${NUMBER_FIELD}" type="slidenum">`).replace('</a:r>', '</a:fld>');
  return `<p:sp><p:nvSpPr><p:cNvPr id="${id}" name="${nameOf(box)} ${id}"/>${kind}</p:nvSpPr><p:spPr>${place(box)}<a:prstGeom prst="rect"><a:avLst/></a:prstGeom><a:noFill/></p:spPr><p:txBody><a:bodyPr wrap="square" lIns="0" tIns="0" rIns="0" bIns="0" rtlCol="${drawing.rtl ? 1 : 0}" anchor="${ANCHOR[box.valign]}"><a:normAutofit/></a:bodyPr><a:lstStyle/>${body}</p:txBody></p:sp>`;
}

function table(el: TableElement, id: number, { t, rtl, paint }: Drawing): string {
  const setting = tableSetting(el);
  const { size, space } = setting;
  // Row 0 is the header here, in `right` and in the rows below; the three must keep the same
  // numbering.
  const heights = rowHeights(el, setting);
  // A row is never lower than its lines and margins.
  const margin = points(Math.min(0.16, space) * 36);
  const right = rightAligned(el);
  const line = `w="${points(0.75)}" cap="flat" cmpd="sng" algn="ctr">${paint(mix(t.bg, t.muted, 0.35))}<a:prstDash val="solid"/>`;
  const borders = ['lnL', 'lnR', 'lnT', 'lnB'].map((side) => `<a:${side} ${line}</a:${side}>`).join('');
  // From right to left the first column comes last, also where an office program ignores a table's direction.
  const inOrder = (parts: string[]) => (rtl ? parts.toReversed() : parts);
  const rows = [el.columns, ...el.rows].map((row, index) => {
    const isHeader = index === 0;
    // The first body row has index 1 and takes the surface colour, the second the background, and
    // so on in turn.
    const [color, fill] = isHeader ? [t.onAccent, t.accent] : [t.text, index % 2 ? t.surface : t.bg];
    // Cells are built in their given order and reversed only afterwards, so that `column` still
    // fits `right`.
    const cells = row.map((cell, column) => {
      const look = `${langOf(rtl)} sz="${size * 100}" b="${isHeader ? 1 : 0}" dirty="0">${paint(color)}${typeface(el.face)}`;
      const text = cell
        .split('\n')
        .map((part) => part && `<a:r><a:rPr${look}</a:rPr><a:t>${escapeXml(part)}</a:t></a:r>`)
        .join(`<a:br><a:rPr${look}</a:rPr></a:br>`);
      return `<a:tc><a:txBody><a:bodyPr/><a:lstStyle/><a:p><a:pPr algn="${rtl || right[index][column] ? 'r' : 'l'}"${rtl ? ' rtl="1"' : ''}><a:lnSpc><a:spcPts val="${Math.round(size * LINE * 100)}"/></a:lnSpc></a:pPr>${text}<a:endParaRPr${look}</a:endParaRPr></a:p></a:txBody><a:tcPr marL="${points(7.2)}" marR="${points(7.2)}" marT="${margin}" marB="${margin}" anchor="ctr">${borders}${paint(fill)}</a:tcPr></a:tc>`;
    });
    return `<a:tr h="${down(heights[index])}">${inOrder(cells).join('')}</a:tr>`;
  });
  const grid = inOrder(el.widths.map((width) => `<a:gridCol w="${across(width)}"/>`));
  // The frame takes the sum of its rows, whatever height the element had.
  const frame = { ...el, h: heights.reduce((sum, height) => sum + height, 0) };
  return `<p:graphicFrame><p:nvGraphicFramePr><p:cNvPr id="${id}" name="Table ${id}"/><p:cNvGraphicFramePr><a:graphicFrameLocks noGrp="1"/></p:cNvGraphicFramePr><p:nvPr/></p:nvGraphicFramePr>${place(frame, '', 'p:xfrm')}<a:graphic><a:graphicData uri="http://schemas.openxmlformats.org/drawingml/2006/table"><a:tbl><a:tblPr firstRow="1" bandRow="1"/><a:tblGrid>${grid.join('')}</a:tblGrid>${rows.join('')}</a:tbl></a:graphicData></a:graphic></p:graphicFrame>`;
}

/** The picture covers its box: what stands out on two sides is cropped. */
function picture(el: ImageElement, id: number, relation: string): string {
  const { img, x, y } = el;
  const { turn = 0 } = img;
  // A turned picture is placed as it lies before the turn, around the same centre.
  const lying = turn % 180 !== 0;
  const [w, h] = lying ? [el.h, el.w] : [el.w, el.h];
  const [width, height] = lying ? [img.height, img.width] : [img.width, img.height];
  // The larger factor fills the box both ways. A picture of 1600 by 900 in a box of 4 by 4 gets
  // 4/900, which makes it 7.11 wide and 4 high.
  const scale = Math.max(w / width, h / height);
  // Half of the surplus in thousandths of a percent, for each of two opposite sides. In that
  // example 1 - 4/7.11 is 0.4375, so left and right lose 21,875 each and top and bottom 0.
  const cut = (box: number, pixels: number) => Math.round((1 - box / (pixels * scale)) * 50_000);
  const [side, end] = [cut(w, width), cut(h, height)];
  // A box of 4 by 2 at (1, 1) with a quarter turn becomes 2 by 4 at (2, 0); the centre stays at
  // (3, 2).
  const frame = { x: x + (el.w - w) / 2, y: y + (el.h - h) / 2, w, h };
  return `<p:pic><p:nvPicPr><p:cNvPr id="${id}" name="Picture ${id}" descr="${escapeXml(img.alt)}"/><p:cNvPicPr><a:picLocks noChangeAspect="1"/></p:cNvPicPr><p:nvPr/></p:nvPicPr><p:blipFill><a:blip r:embed="${relation}"/><a:srcRect l="${side}" t="${end}" r="${side}" b="${end}"/><a:stretch><a:fillRect/></a:stretch></p:blipFill><p:spPr>${place(frame, turn ? ` rot="${turn * 60_000}"` : '')}<a:prstGeom prst="rect"><a:avLst/></a:prstGeom></p:spPr></p:pic>`;
}

const chart = (el: SlideElement, id: number, relation: string, title: string) =>
  `<p:graphicFrame><p:nvGraphicFramePr><p:cNvPr id="${id}" name="Chart ${id}" descr="${escapeXml(title)}"/><p:cNvGraphicFramePr/><p:nvPr/></p:nvGraphicFramePr>${place(el, '', 'p:xfrm')}<a:graphic><a:graphicData uri="http://schemas.openxmlformats.org/drawingml/2006/chart"><c:chart xmlns:c="http://schemas.openxmlformats.org/drawingml/2006/chart" r:id="${relation}"/></a:graphicData></a:graphic></p:graphicFrame>`;

/** `relation` is the id under which the slide knows its picture or chart. */
export function shapeXml(el: SlideElement, id: number, drawing: Drawing, relation = ''): string {
  const { paint } = drawing;
  switch (el.t) {
    case 'rect': {
      // The corner is given as a share of the shorter side: a radius of 0.1 on 4 by 2 gives 5000.
      const adjust = el.radius ? `<a:gd name="adj" fmla="val ${Math.round((el.radius / Math.min(el.w, el.h)) * 100_000)}"/>` : '';
      return shape(el, id, el.radius ? 'roundRect' : 'rect', `${paint(el.fill, el.transparency)}<a:ln><a:noFill/></a:ln>`, adjust);
    }
    case 'ellipse':
      return shape(el, id, 'ellipse', `${paint(el.fill, el.transparency)}<a:ln><a:noFill/></a:ln>`);
    case 'icon':
      return shape(el, id, el.shape, `${paint(el.fill)}<a:ln><a:noFill/></a:ln>`);
    case 'line':
      return shape(el, id, 'line', `<a:ln w="${points(el.width)}">${paint(el.color)}</a:ln>`);
    case 'text':
      return textBox(el, id, drawing);
    case 'table':
      return table(el, id, drawing);
    case 'image':
      return picture(el, id, relation);
    case 'chart':
      // Serves as the chart's description for screen readers; without a title the names of the
      // series stand in.
      return chart(el, id, relation, el.chart.title || el.chart.series.map(({ name }) => name).join(', '));
  }
}
