/** Another logo on slides that stay as they are: it takes the place of the one that was drawn there. */
import type { Element } from '@xmldom/xmldom';
import { named } from '../../office/parts';
import type { Presentation } from '../../office/presentation';
import { children, els, NS, parseXml } from '../../office/xml';
import { type DeckPicture, logoEls, W } from '../elements';
import { SPACES } from './frame';
import { addPicture, mediaOf } from './render';
import { type Drawing, GROUND_NAME, inchesOf, shapeXml } from './shapes';

/** `alt` is the old logo's. Without another it is taken off. Answers on how many slides it stood. */
export async function changeLogos({ parts, slides }: Presentation, alt: string, logo: DeckPicture | undefined, drawing: Drawing): Promise<number> {
  const media = await mediaOf(parts);
  let count = 0;
  for (const { part } of slides()) {
    const about = (shape: Element, name: string) => named(shape, 'cNvPr')[0]?.getAttribute(name) ?? '';
    const tree = parts.xml(part);
    const old = els(tree, 'p', 'pic').filter((picture) => about(picture, 'descr') === alt);
    if (old.length === 0) continue;
    count += 1;
    for (const ground of els(tree, 'p', 'sp')) if (about(ground, 'name').startsWith(GROUND_NAME)) ground.parentNode!.removeChild(ground);
    for (const picture of old) {
      const place = els(picture, 'a', 'xfrm').flatMap(children);
      const [x = 0, y = 0, w = 0, h = 0] = place.flatMap((node) => Array.from(node.attributes, ({ value }) => inchesOf(Number(value))));
      // A narrower one stays at the slide's edge.
      const drawn = logo ? logoEls(logo, [x, y, w, h], [x < W / 2 ? 0 : 1, 0.5]) : [];
      for (const el of drawn) {
        const id = Math.max(...named(tree, 'cNvPr').map((node) => Number(node.getAttribute('id')))) + 1;
        const xml = shapeXml(el, id, drawing, el.t === 'image' ? addPicture(parts, part, el.img, media) : '');
        const [shape] = children(parseXml(`<p:sld ${SPACES}>${xml}</p:sld>`).documentElement!);
        picture.parentNode!.insertBefore(tree.importNode(shape!, true), picture);
      }
      const shows = (blip: Element) => blip.getAttributeNS(NS.r, 'embed') ?? '';
      const relation = shows(els(picture, 'a', 'blip')[0]!);
      picture.parentNode!.removeChild(picture);
      if (!els(tree, 'a', 'blip').some((blip) => shows(blip) === relation)) parts.unlink(part, relation);
    }
  }
  return count;
}
