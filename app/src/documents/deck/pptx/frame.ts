/** The fixed parts of a presentation: its theme, master, layouts and lists of contents. */
import { escapeXml } from '../../xml-text';
import { chartColors, type DeckTheme } from '../themes';
import { NUMBER_FIELD, PLACES, SLIDE_HEIGHT, SLIDE_WIDTH } from './shapes';

export const XML = '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n';
/**
 * The three prefixes that the shapes' markup uses. A piece of it can only be parsed inside an
 * element that declares them, which is why changeLogos wraps its shapes with these too.
 */
export const SPACES =
  'xmlns:a="http://schemas.openxmlformats.org/drawingml/2006/main" xmlns:r="http://schemas.openxmlformats.org/officeDocument/2006/relationships" xmlns:p="http://schemas.openxmlformats.org/presentationml/2006/main"';
const OFFICE = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships';

/**
 * `type` is either a short word, which `relations` puts after the OFFICE address, so that "slide"
 * ends in "/slide", or a whole address. A colon tells the two apart. `target` goes into the
 * attribute unescaped.
 */
interface Relation {
  type: string;
  target: string;
}

/** The first relation is rId1, and so on. */
export const relations = (list: Relation[]) =>
  `${XML}<Relationships xmlns="http://schemas.openxmlformats.org/package/2006/relationships">${list
    .map(({ type, target }, index) => `<Relationship Id="rId${index + 1}" Type="${type.includes(':') ? type : `${OFFICE}/${type}`}" Target="${target}"/>`)
    .join('')}</Relationships>`;

/**
 * A shape tree has to begin with these group properties. They take id 1, so the shapes on a page
 * start at 2.
 */
const empty =
  '<p:nvGrpSpPr><p:cNvPr id="1" name=""/><p:cNvGrpSpPr/><p:nvPr/></p:nvGrpSpPr><p:grpSpPr><a:xfrm><a:off x="0" y="0"/><a:ext cx="0" cy="0"/><a:chOff x="0" y="0"/><a:chExt cx="0" cy="0"/></a:xfrm></p:grpSpPr>';
export const tree = (shapes: string) => `<p:spTree>${empty}${shapes}</p:spTree>`;

/**
 * The scheme's dark places get the theme's dark colours and its light places the light ones,
 * whichever of them is the ground. With a dark theme bg becomes dk1 and text lt1; with a light one
 * it is the other way round. mapOf makes the same choice in reverse, so bg1 is the ground in both
 * cases. Change the two together, or ground and letters trade colours.
 */
export function themeXml(given: string, t: DeckTheme, rtl: boolean): string {
  const name = escapeXml(given);
  const [dark, light] = t.dark ? [t.bg, t.text] : [t.text, t.bg];
  const [dark2, light2] = t.dark ? [t.surface, t.muted] : [t.muted, t.surface];
  // The order of chartColors decides the accent's number, as it does in painter; slides name
  // colours by these places. The scheme has room for exactly six accents, the ones that mapOf
  // lists.
  const accents = chartColors(t).map((color, index) => [`accent${index + 1}`, color]);
  const colors = [['dk1', dark], ['lt1', light], ['dk2', dark2], ['lt2', light2], ...accents, ['hlink', t.accent], ['folHlink', t.muted]];
  const font = (tag: string, face: string) => `<a:${tag}><a:latin typeface="${escapeXml(face)}"/><a:ea typeface=""/><a:cs typeface=""/></a:${tag}>`;
  // phClr stands for the colour that a shape passes in when it refers to the style. The format
  // wants at least three entries in each of the style lists, hence the repeats and the three line
  // widths.
  const fill = '<a:solidFill><a:schemeClr val="phClr"/></a:solidFill>';
  const effect = '<a:effectStyle><a:effectLst/></a:effectStyle>';
  return `${XML}<a:theme xmlns:a="http://schemas.openxmlformats.org/drawingml/2006/main" name="${name}"><a:themeElements><a:clrScheme name="${name}">${colors
    .map(([place, color]) => `<a:${place}><a:srgbClr val="${color}"/></a:${place}>`)
    .join(
      '',
    )}</a:clrScheme><a:fontScheme name="${name}">${font('majorFont', rtl ? 'Arial' : t.head)}${font('minorFont', rtl ? 'Arial' : t.body)}</a:fontScheme><a:fmtScheme name="${name}"><a:fillStyleLst>${fill.repeat(3)}</a:fillStyleLst><a:lnStyleLst>${[
    6350, 12_700, 19_050,
  ]
    .map((width) => `<a:ln w="${width}">${fill}<a:prstDash val="solid"/></a:ln>`)
    .join(
      '',
    )}</a:lnStyleLst><a:effectStyleLst>${effect.repeat(3)}</a:effectStyleLst><a:bgFillStyleLst>${fill.repeat(3)}</a:bgFillStyleLst></a:fmtScheme></a:themeElements></a:theme>`;
}

/**
 * For a dark theme this gives bg1="dk1" and tx1="lt1", for a light one bg1="lt1" and tx1="dk1".
 * The second pair follows the first.
 */
const mapOf = ({ dark }: DeckTheme) => {
  const [ground, ink] = dark ? ['dk', 'lt'] : ['lt', 'dk'];
  const accents = [1, 2, 3, 4, 5, 6].map((index) => `accent${index}="accent${index}"`).join(' ');
  return `<p:clrMap bg1="${ground}1" tx1="${ink}1" bg2="${ground}2" tx2="${ink}2" ${accents} hlink="hlink" folHlink="folHlink"/>`;
};

/**
 * Lengths are in EMU, 914,400 to the inch, so the margin is 0.75 inch on each side.
 */
const MARGIN = 685_800;
const WIDTH = SLIDE_WIDTH - 2 * MARGIN;
/**
 * `kind` is raw attributes for p:ph and `text` goes in unescaped, so both must already be valid
 * XML. The name matters as well: "Title" centres the text vertically, and with another name it
 * starts at the top.
 */
const placeholder = (id: number, name: string, kind: string, y: number, height: number, text: string) =>
  `<p:sp><p:nvSpPr><p:cNvPr id="${id}" name="${name}"/><p:cNvSpPr><a:spLocks noGrp="1"/></p:cNvSpPr><p:nvPr><p:ph ${kind}/></p:nvPr></p:nvSpPr><p:spPr><a:xfrm><a:off x="${MARGIN}" y="${y}"/><a:ext cx="${WIDTH}" cy="${height}"/></a:xfrm><a:prstGeom prst="rect"><a:avLst/></a:prstGeom></p:spPr><p:txBody><a:bodyPr lIns="0" tIns="0" rIns="0" bIns="0" anchor="${name === 'Title' ? 'ctr' : 't'}"><a:normAutofit/></a:bodyPr><a:lstStyle/><a:p><a:r><a:rPr lang="en-US"/><a:t>${text}</a:t></a:r></a:p></p:txBody></p:sp>`;
/**
 * It ends at 411,480 + 896,112 = 1,307,592, above the content, which starts at 1,737,360. The
 * content ends at 6,172,200 and the footer line begins at 6,355,080, so the three don't overlap.
 */
const titlePlace = placeholder(2, 'Title', 'type="title"', 411_480, 896_112, 'Click to edit the title');
/** For the deck's title and the page number, as the designed slides have them. */
const footerPlace = (id: number, name: string, role: 'footer' | 'page', x: number, width: number, align: string, text: string) =>
  `<p:sp><p:nvSpPr><p:cNvPr id="${id}" name="${name}"/><p:cNvSpPr><a:spLocks noGrp="1"/></p:cNvSpPr><p:nvPr><p:ph ${PLACES[role]}/></p:nvPr></p:nvSpPr><p:spPr><a:xfrm><a:off x="${x}" y="6355080"/><a:ext cx="${width}" cy="274320"/></a:xfrm><a:prstGeom prst="rect"><a:avLst/></a:prstGeom></p:spPr><p:txBody><a:bodyPr lIns="0" tIns="0" rIns="0" bIns="0"/><a:lstStyle><a:lvl1pPr algn="${align}"><a:defRPr sz="1200"><a:solidFill><a:schemeClr val="tx2"/></a:solidFill></a:defRPr></a:lvl1pPr></a:lstStyle><a:p>${text}<a:endParaRPr lang="en-US"/></a:p></p:txBody></p:sp>`;
/**
 * The title stands where reading starts and the number at the other end. From right to left the
 * number's x is the margin, and the title's x is counted back from the right margin by its own
 * width of 6,400,800. The alignments change with them, so each text keeps to its outer edge.
 */
const footerPlaces = (rtl: boolean): string => {
  const [number, title] = rtl ? [MARGIN, SLIDE_WIDTH - MARGIN - 6_400_800] : [SLIDE_WIDTH - MARGIN - 914_400, MARGIN];
  const field = `<a:fld id="${NUMBER_FIELD}" type="slidenum"><a:rPr lang="en-US"/><a:t>‹#›</a:t></a:fld>`;
  return (
    footerPlace(4, 'Footer', 'footer', title, 6_400_800, rtl ? 'r' : 'l', '') + footerPlace(5, 'Page number', 'page', number, 914_400, rtl ? 'l' : 'r', field)
  );
};
/**
 * Id 3 lies between the title's 2 and the footer's 4 and 5, so ids stay unique on the master and
 * on both layouts.
 */
const bodyPlace = (kind: string) => placeholder(3, 'Content', kind, 1_737_360, 4_434_840, 'Click to edit the text');
/**
 * Names the place and not a colour, so the ground follows the theme and the map.
 */
const background = '<p:bg><p:bgPr><a:solidFill><a:schemeClr val="bg1"/></a:solidFill><a:effectLst/></p:bgPr></p:bg>';

/**
 * Everything that slides inherit for text: reading side, sizes and bullets. Sizes are hundredths
 * of a point, fonts point to the theme's major (mj) or minor (mn) face, and colours to tx1. The
 * layouts are rId1 and rId2 here, so the master's list of relations must begin with them in the
 * order of layoutsXml.
 */
export function masterXml(t: DeckTheme, rtl: boolean): string {
  const side = rtl ? 'algn="r" rtl="1"' : 'algn="l"';
  const style = (size: number, bold: number, font: string) =>
    `<a:defRPr sz="${size}" b="${bold}" kern="1200"><a:solidFill><a:schemeClr val="tx1"/></a:solidFill><a:latin typeface="+${font}-lt"/><a:ea typeface="+${font}-ea"/><a:cs typeface="+${font}-cs"/></a:defRPr>`;
  // Five levels of bullets. The size is 2600 - 200 * level, which runs from 24 points on level 1
  // to 16 on level 5. The left margin grows by 310,896 a level and the negative indent hangs the
  // bullet one step before its text: on level 2 the text is at 621,792 and the bullet at 310,896.
  const levels = [1, 2, 3, 4, 5].map((level) => {
    const left = 310_896 * level;
    return `<a:lvl${level}pPr marL="${left}" indent="-310896" ${side}><a:spcBef><a:spcPts val="1000"/></a:spcBef><a:buFont typeface="Arial"/><a:buChar char="■"/>${style(2600 - 200 * level, 0, 'mn')}</a:lvl${level}pPr>`;
  });
  // Master and layout ids share one range that starts at 2,147,483,648. presentationXml gives that
  // number to the master, so the layouts go on with the next two.
  return `${XML}<p:sldMaster ${SPACES}><p:cSld>${background}${tree(titlePlace + bodyPlace('type="body" idx="1"') + footerPlaces(rtl))}</p:cSld>${mapOf(t)}<p:sldLayoutIdLst><p:sldLayoutId id="2147483649" r:id="rId1"/><p:sldLayoutId id="2147483650" r:id="rId2"/></p:sldLayoutIdLst><p:txStyles><p:titleStyle><a:lvl1pPr ${side}><a:spcBef><a:spcPct val="0"/></a:spcBef><a:buNone/>${style(3400, 1, 'mj')}</a:lvl1pPr></p:titleStyle><p:bodyStyle>${levels.join('')}</p:bodyStyle><p:otherStyle><a:lvl1pPr ${side}>${style(1800, 0, 'mn')}</a:lvl1pPr></p:otherStyle></p:txStyles></p:sldMaster>`;
}

/**
 * The layout takes over the master's colour map, so replacing the map on the master is enough to
 * change the layouts as well.
 */
const layoutXml = (name: string, type: string, shapes: string) =>
  `${XML}<p:sldLayout ${SPACES} type="${type}" preserve="1"><p:cSld name="${name}">${tree(shapes)}</p:cSld><p:clrMapOvr><a:masterClrMapping/></p:clrMapOvr></p:sldLayout>`;
/** Designed slides use the first; both are there for slides that the person adds. */
export const layoutsXml = (rtl: boolean) => [
  layoutXml('Title only', 'titleOnly', titlePlace + footerPlaces(rtl)),
  layoutXml('Title and content', 'obj', titlePlace + bodyPlace('idx="1"') + footerPlaces(rtl)),
];

/**
 * The slide's image on a notes page may be neither turned nor stretched, so its kind adds two more
 * locks. An empty `box` leaves position and size to the notes' master.
 */
const notesPlace = (id: number, name: string, kind: string, box: string, text: string) =>
  `<p:sp><p:nvSpPr><p:cNvPr id="${id}" name="${name}"/><p:cNvSpPr><a:spLocks noGrp="1"${kind.includes('sldImg') ? ' noRot="1" noChangeAspect="1"' : ''}/></p:cNvSpPr><p:nvPr><p:ph ${kind}/></p:nvPr></p:nvSpPr><p:spPr>${box}</p:spPr>${text}</p:sp>`;
const notesText = (paragraphs: string) => `<p:txBody><a:bodyPr/><a:lstStyle/>${paragraphs}</p:txBody>`;
const box = (x: number, y: number, cx: number, cy: number) =>
  `<a:xfrm><a:off x="${x}" y="${y}"/><a:ext cx="${cx}" cy="${cy}"/></a:xfrm><a:prstGeom prst="rect"><a:avLst/></a:prstGeom>`;
/**
 * Fixed, unlike mapOf: the ground of notes is the light colour even when the theme is dark. With a
 * scheme from themeXml, notes have dark letters on a light page.
 */
const MAP =
  '<p:clrMap bg1="lt1" tx1="dk1" bg2="lt2" tx2="dk2" accent1="accent1" accent2="accent2" accent3="accent3" accent4="accent4" accent5="accent5" accent6="accent6" hlink="hlink" folHlink="folHlink"/>';

/**
 * The boxes suit the notes' page of 6,858,000 by 9,144,000 set in presentationXml: 5,486,400 wide
 * leaves 685,800 on both sides, and a height of 3,086,100 gives the image a ratio of 16 to 9.
 */
export const NOTES_MASTER = `${XML}<p:notesMaster ${SPACES}><p:cSld>${background}${tree(
  notesPlace(2, 'Slide', 'type="sldImg" idx="2"', box(685_800, 1_143_000, 5_486_400, 3_086_100), '') +
    notesPlace(3, 'Notes', 'type="body" idx="3"', box(685_800, 4_400_550, 5_486_400, 3_600_450), notesText('<a:p><a:endParaRPr lang="en-US"/></a:p>')),
)}</p:cSld>${MAP}<p:notesStyle><a:lvl1pPr algn="l"><a:defRPr sz="1200"><a:solidFill><a:schemeClr val="tx1"/></a:solidFill><a:latin typeface="+mn-lt"/></a:defRPr></a:lvl1pPr></p:notesStyle></p:notesMaster>`;

/**
 * Each line becomes a paragraph. An empty line gives one without a run, so "a\n\nb" makes three
 * paragraphs and the gap stays; empty notes still give one paragraph.
 */
export function notesXml(notes: string, rtl: boolean): string {
  const paragraphs = notes
    .split('\n')
    .map((line) => `<a:p>${rtl ? '<a:pPr algn="r" rtl="1"/>' : ''}${line && `<a:r><a:rPr dirty="0"/><a:t>${escapeXml(line)}</a:t></a:r>`}</a:p>`);
  const shapes = notesPlace(2, 'Slide', 'type="sldImg"', '', '') + notesPlace(3, 'Notes', 'type="body" idx="1"', '', notesText(paragraphs.join('')));
  return `${XML}<p:notes ${SPACES}><p:cSld>${tree(shapes)}</p:cSld><p:clrMapOvr><a:masterClrMapping/></p:clrMapOvr></p:notes>`;
}

/** Its first relations are the master and the notes' master. */
export const presentationXml = (rtl: boolean) =>
  `${XML}<p:presentation ${SPACES}${rtl ? ' rtl="1"' : ''} saveSubsetFonts="1"><p:sldMasterIdLst><p:sldMasterId id="2147483648" r:id="rId1"/></p:sldMasterIdLst><p:notesMasterIdLst><p:notesMasterId r:id="rId2"/></p:notesMasterIdLst><p:sldIdLst/><p:sldSz cx="${SLIDE_WIDTH}" cy="${SLIDE_HEIGHT}"/><p:notesSz cx="6858000" cy="9144000"/></p:presentation>`;

export const MAIN = 'application/vnd.openxmlformats-officedocument';
/**
 * The first pattern that fits decides. Names have no slash at the front. A part that fits none
 * gets no Override and is read by the default for its extension.
 */
const KINDS: [pattern: RegExp, type: string][] = [
  [/^ppt\/presentation\.xml$/, `${MAIN}.presentationml.presentation.main+xml`],
  [/^ppt\/slideMasters\/slide/, `${MAIN}.presentationml.slideMaster+xml`],
  [/^ppt\/slideLayouts\/slide/, `${MAIN}.presentationml.slideLayout+xml`],
  [/^ppt\/notesMasters\/notes/, `${MAIN}.presentationml.notesMaster+xml`],
  [/^ppt\/theme\//, `${MAIN}.theme+xml`],
  [/^ppt\/presProps/, `${MAIN}.presentationml.presProps+xml`],
  [/^ppt\/viewProps/, `${MAIN}.presentationml.viewProps+xml`],
  [/^ppt\/tableStyles/, `${MAIN}.presentationml.tableStyles+xml`],
  [/^docProps\/core/, 'application/vnd.openxmlformats-package.core-properties+xml'],
  [/^docProps\/app/, `${MAIN}.extended-properties+xml`],
];

/**
 * Expects part names without the leading slash, which is added here. Files that end in .rels are
 * skipped because a pattern such as the one for themes would also fit the relations in its folder;
 * their default covers them.
 */
export function contentTypes(parts: string[]): string {
  const overrides = parts.flatMap((part) => {
    const type = part.endsWith('.rels') ? undefined : KINDS.find(([pattern]) => pattern.test(part))?.[1];
    return type ? `<Override PartName="/${part}" ContentType="${type}"/>` : [];
  });
  const defaults = Object.entries({
    rels: 'application/vnd.openxmlformats-package.relationships+xml',
    xml: 'application/xml',
    png: 'image/png',
    jpg: 'image/jpeg',
    gif: 'image/gif',
    bmp: 'image/bmp',
    xlsx: `${MAIN}.spreadsheetml.sheet`,
  }).map(([extension, type]) => `<Default Extension="${extension}" ContentType="${type}"/>`);
  return `${XML}<Types xmlns="http://schemas.openxmlformats.org/package/2006/content-types">${defaults.join('')}${overrides.join('')}</Types>`;
}
