/** What a designed deck's slides say and show now, after people and programs have worked on the file. */
import type { Element } from '@xmldom/xmldom';
import type JSZip from 'jszip';
import { readXml, relationships } from '../../office/package';
import { type Presentation, slideText } from '../../office/presentation';
import { children, els, NS, textOf } from '../../office/xml';
import { unpack } from '../../zip';
import type { LoadedPicture } from '../build';
import type { Chart } from '../outline';
import { pictureOf } from '../pictures';

const MAX_PICTURE = 50 * 1024 * 1024;
/** Far more than a designed slide has. */
const MAX_TEXTS = 2000;

export interface CurrentSlide {
  id: number;
  /** Every paragraph and table cell in drawing order. */
  texts: string[];
  title: string;
  body: string[];
  notes: string;
  picture?: LoadedPicture;
  chart?: Pick<Chart, 'labels' | 'series'>;
}

function textsOf(node: Element): string[] {
  if (node.localName === 'tc') return [textOf(node, 'a')];
  if (node.localName === 'p' && node.namespaceURI === NS.a) return [textOf(node, 'a')];
  return children(node).flatMap(textsOf);
}

const CHART = 'http://schemas.openxmlformats.org/drawingml/2006/chart';
const inChart = (node: Element, name: string): Element[] => Array.from(node.getElementsByTagNameNS(CHART, name));

/** A chart's numbers as the person left them. */
async function chartIn(zip: JSZip, part: string, slide: Element): Promise<CurrentSlide['chart']> {
  const relation = inChart(slide, 'chart')[0]?.getAttributeNS(NS.r, 'id');
  const target = relation && (await relationships(zip, part)).list.find(({ id }) => id === relation)?.target;
  const chart = target && zip.file(target) ? (await readXml(zip, target)).documentElement : null;
  if (!chart) return undefined;
  const pointsOf = (series: Element, place: string): string[] => {
    const points: string[] = [];
    for (const point of inChart(series, place).flatMap((node) => inChart(node, 'pt'))) {
      points[Number(point.getAttribute('idx'))] = inChart(point, 'v')[0]?.textContent ?? '';
    }
    return Array.from(points, (value) => value ?? '');
  };
  const drawn = inChart(chart, 'ser');
  return {
    labels: drawn[0] ? pointsOf(drawn[0], 'cat') : [],
    series: drawn.map((series) => ({ name: pointsOf(series, 'tx')[0] ?? '', values: pointsOf(series, 'val').map(Number) })),
  };
}

async function pictureIn(zip: JSZip, part: string, slide: Element): Promise<LoadedPicture | undefined> {
  const [pic] = els(slide, 'p', 'pic');
  const relation = pic && els(pic, 'a', 'blip')[0]?.getAttributeNS(NS.r, 'embed');
  const target = relation && (await relationships(zip, part)).list.find(({ id }) => id === relation)?.target;
  const entry = target && zip.file(target);
  if (!entry) return undefined;
  const picture = pictureOf(await unpack(entry, MAX_PICTURE), undefined);
  const turn = Number(els(pic, 'a', 'xfrm')[0]?.getAttribute('rot') ?? 0) / 60_000;
  if (!picture || picture.turn || (turn !== 90 && turn !== 180 && turn !== 270)) return picture;
  const { width, height } = picture;
  return { ...picture, turn, ...(turn === 180 ? {} : { width: height, height: width }) };
}

export async function currentSlides(deck: Presentation): Promise<CurrentSlide[]> {
  const slides: CurrentSlide[] = [];
  for (const reference of deck.slides()) {
    const { documentElement } = await readXml(deck.zip, reference.part);
    if (!documentElement) continue;
    slides.push({
      id: reference.id,
      texts: textsOf(documentElement)
        .filter((text) => text.trim())
        .slice(0, MAX_TEXTS),
      ...(await slideText(deck, reference)),
      picture: await pictureIn(deck.zip, reference.part, documentElement),
      chart: await chartIn(deck.zip, reference.part, documentElement),
    });
  }
  return slides;
}
