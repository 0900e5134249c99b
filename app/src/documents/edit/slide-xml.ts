/** The XML of a new slide with a title and text: in the places that the deck's layout has for them, else as plain boxes over its background. */
import { isRtl, plain } from '../inline';
import { NS } from '../office/xml';
import { escapeXml } from '../xml-text';

export interface NewSlide {
  title: string;
  /**
   * If this is given, even as an empty list, the slide's content comes from it and `text` is not
   * written.
   */
  bullets?: string[];
  text: string;
}

const BULLET = '<a:buFont typeface="Arial"/><a:buChar char="•"/>';
const NO_BULLET = '<a:buNone/>';

/** A layout's own places for a title and for text, as a slide names them. */
export interface Places {
  /**
   * This is a finished `p:ph` element that goes into the shape unescaped, as does the one for the
   * text.
   */
  title: string;
  content: string;
  /** The place for text has no bullets of its own. */
  isPlain: boolean;
}

/**
 * The furniture goes in unescaped after the title and the text, so it must be serialized shapes.
 * Their ids must differ from 1, 2 and 3, which the tree and the two shapes use here.
 */
export function slideXml({ title, bullets, text }: NewSlide, cx: number, cy: number, places?: Places, furniture: string[] = []): string {
  const margin = cx * 0.045;
  // One direction is judged from all the words together, so that title and text are aligned alike.
  const rtl = isRtl([title, text, ...(bullets ?? [])].join(' '));

  // Sizes count hundredths of a point, so 2000 is 20 points.
  const paragraph = (words: string, size: number, { bold = false, bullet = false } = {}) => {
    const mark = bullet ? BULLET : '';
    const look = `lang="${rtl ? 'ar-SA' : 'en-US'}" sz="${size}"${bold ? ' b="1"' : ''} dirty="0"`;
    return [
      `<a:p><a:pPr${bullet ? ' marL="342900" indent="-342900"' : ''}${rtl ? ' algn="r" rtl="1"' : ''}>${mark}</a:pPr>`,
      `<a:r><a:rPr ${look}><a:latin typeface="Arial"/><a:cs typeface="Arial"/></a:rPr><a:t>${escapeXml(plain(words))}</a:t></a:r></a:p>`,
    ].join('');
  };
  // The empty `p:spPr` leaves position and size to the layout. An empty `mark` leaves bullets and
  // indent to it as well, `NO_BULLET` sets both to nothing, and `BULLET` brings its own hanging
  // indent.
  const placed = (id: number, name: string, place: string, texts: string[], mark = '') => {
    const indent = mark && (mark === NO_BULLET ? ' marL="0" indent="0"' : ' marL="342900" indent="-342900"');
    const look = `${indent}${rtl ? ' algn="r" rtl="1"' : ''}`;
    const paragraphs = texts.map((words) => `<a:p><a:pPr${look}>${mark}</a:pPr><a:r><a:t>${escapeXml(plain(words))}</a:t></a:r></a:p>`);
    return [
      `<p:sp><p:nvSpPr><p:cNvPr id="${id}" name="${name}"/><p:cNvSpPr><a:spLocks noGrp="1"/></p:cNvSpPr><p:nvPr>${place}</p:nvPr></p:nvSpPr><p:spPr/>`,
      `<p:txBody><a:bodyPr><a:normAutofit/></a:bodyPr><a:lstStyle/>${paragraphs.join('')}</p:txBody></p:sp>`,
    ].join('');
  };
  const box = (id: number, name: string, y: number, height: number, paragraphs: string) => {
    // Coordinates must be whole numbers. A width of 12192000 gives a margin of 548640 and a box
    // 11094720 wide.
    const [left, top, width, tall] = [margin, y, cx - 2 * margin, height].map(Math.round);
    return [
      `<p:sp><p:nvSpPr><p:cNvPr id="${id}" name="${name}"/><p:cNvSpPr txBox="1"/><p:nvPr/></p:nvSpPr>`,
      `<p:spPr><a:xfrm><a:off x="${left}" y="${top}"/><a:ext cx="${width}" cy="${tall}"/></a:xfrm><a:prstGeom prst="rect"><a:avLst/></a:prstGeom><a:noFill/></p:spPr>`,
      `<p:txBody><a:bodyPr wrap="square" rtlCol="0"><a:normAutofit/></a:bodyPr><a:lstStyle/>${paragraphs}</p:txBody></p:sp>`,
    ].join('');
  };

  // Splitting an empty text would give one empty line, so it is caught here and yields no content
  // shape.
  const lines = bullets ?? (text ? text.split('\n') : []);
  const content = lines.map((words) => paragraph(words, 2000, { bullet: Boolean(bullets) }));
  // Without places the title takes 5 to 21 percent of the height and the content 24 to 94. A part
  // without words becomes an empty string, which vanishes in the join.
  const shapes = places
    ? [
        title && placed(2, 'Title', places.title, [title]),
        lines.length > 0 ? placed(3, 'Content', places.content, lines, bullets ? (places.isPlain ? BULLET : '') : NO_BULLET) : '',
      ]
    : [
        title && box(2, 'Title', cy * 0.05, cy * 0.16, paragraph(title, 3000, { bold: true })),
        content.length > 0 ? box(3, 'Content', cy * 0.24, cy * 0.7, content.join('')) : '',
      ];
  return [
    '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>',
    `<p:sld xmlns:a="${NS.a}" xmlns:r="${NS.r}" xmlns:p="${NS.p}"><p:cSld><p:spTree>`,
    '<p:nvGrpSpPr><p:cNvPr id="1" name=""/><p:cNvGrpSpPr/><p:nvPr/></p:nvGrpSpPr><p:grpSpPr/>',
    ...shapes,
    ...furniture,
    '</p:spTree></p:cSld><p:clrMapOvr><a:masterClrMapping/></p:clrMapOvr></p:sld>',
  ].join('');
}
