/** What a designed deck's slides say and show now, after people and programs have worked on the file. */
import type { Element } from '@xmldom/xmldom';
import type { Parts } from '../../office/parts';
import { type Presentation, type SlideContent, slideText } from '../../office/presentation';
import { children, els, NS, textOf } from '../../office/xml';
import type { LoadedPicture } from '../build';
import type { Chart } from '../outline';
import { pictureOf } from '../pictures';

/**
 * 50 MiB, or 52,428,800 bytes. pictureIn compares it after the bytes are loaded, so it limits what
 * is decoded and not what is read.
 */
const MAX_PICTURE = 50 * 1024 * 1024;
/** Far more than a designed slide has. */
const MAX_TEXTS = 2000;

export interface CurrentSlide {
  id: number;
  /** Every paragraph and table cell in drawing order. */
  texts: string[];
  title: string;
  /**
   * Lines of text and table rows in the order of the contents. A row's cells are joined as "a |
   * b"; a chart adds nothing here because its numbers go into `chart`.
   */
  body: string[];
  notes: string;
  picture?: LoadedPicture;
  chart?: Pick<Chart, 'labels' | 'series'>;
}

/**
 * Goes down the tree and stops at the first table cell or paragraph. The cell is tested first, so
 * one that holds three paragraphs gives a single entry and its paragraphs aren't counted again.
 */
function textsOf(node: Element): string[] {
  if (node.localName === 'tc') return [textOf(node, 'a')];
  if (node.localName === 'p' && node.namespaceURI === NS.a) return [textOf(node, 'a')];
  return children(node).flatMap(textsOf);
}

/**
 * Only the first picture on the slide counts. Its blip names a relation, and the slide's links
 * lead from that id to the stored part; if a step finds nothing, the slide has no picture.
 */
async function pictureIn(parts: Parts, part: string, slide: Element): Promise<LoadedPicture | undefined> {
  const [pic] = els(slide, 'p', 'pic');
  const relation = pic && els(pic, 'a', 'blip')[0]?.getAttributeNS(NS.r, 'embed');
  const target = relation && parts.links(part).find(({ id }) => id === relation)?.target;
  const bytes = target && parts.has(target) ? await parts.bytes(target) : undefined;
  if (!bytes || bytes.length > MAX_PICTURE) return undefined;
  const picture = pictureOf(Buffer.from(bytes), undefined);
  // Drawings store turns in 60,000ths of a degree, so rot="5400000" gives 90. Other angles than
  // 90, 180 and 270 leave the picture as it was read, and so does a turn that the picture already
  // carries. At 90 and 270 width and height change places.
  const turn = Number(els(pic, 'a', 'xfrm')[0]?.getAttribute('rot') ?? 0) / 60_000;
  if (!picture || picture.turn || (turn !== 90 && turn !== 180 && turn !== 270)) return picture;
  const { width, height } = picture;
  return { ...picture, turn, ...(turn === 180 ? {} : { width: height, height: width }) };
}

/** A chart's numbers as the person left them. */
function chartIn(contents: SlideContent[]): CurrentSlide['chart'] {
  // The labels are taken from the first series, so they stand for the others too.
  const chart = contents.find((content) => content.kind === 'chart')?.chart;
  return chart && { labels: chart.data[0]?.labels ?? [], series: chart.data.map(({ name, values }) => ({ name, values: values.map(Number) })) };
}

export async function currentSlides(deck: Presentation): Promise<CurrentSlide[]> {
  const slides: CurrentSlide[] = [];
  for (const reference of deck.slides()) {
    const { documentElement } = deck.parts.xml(reference.part);
    // A slide without a root element is left out, so the result can be shorter than the deck's
    // list. Match slides by `id`, not by index.
    if (!documentElement) continue;
    const { title, contents, notes } = slideText(deck, reference);
    slides.push({
      id: reference.id,
      texts: textsOf(documentElement)
        .filter((text) => text.trim())
        .slice(0, MAX_TEXTS),
      title,
      body: contents.flatMap((content) =>
        content.kind === 'text' ? content.lines : content.kind === 'table' ? content.rows.map((row) => row.join(' | ')) : [],
      ),
      notes,
      picture: await pictureIn(deck.parts, reference.part, documentElement),
      chart: chartIn(contents),
    });
  }
  return slides;
}
