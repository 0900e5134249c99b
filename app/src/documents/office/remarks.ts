/** What people have noted on slides and cells, and what lies over a sheet. */
import type { Element } from '@xmldom/xmldom';
import { chartLines, readChart } from './charts';
import { mark, signed } from './marks';
import { named, type Parts } from './parts';
import { children, els, textOf } from './xml';

/** The people in the lists that comments name by a number. */
const peopleIn = (parts: Parts, from: string, types: string[]): Map<string, string> =>
  new Map(
    types
      .flatMap((type) => parts.linked(from, type))
      .flatMap((part) => children(parts.xml(part).documentElement!))
      .map((node) => [node.getAttribute('id') ?? '', node.getAttribute('name') ?? node.getAttribute('displayName') ?? '']),
  );
/**
 * One line for each paragraph that has words; empty ones are dropped. The result is an empty
 * string where there are no such paragraphs, and both users of this rely on that: one falls back
 * to other text, the other filters it out.
 */
const linesIn = (node: Element): string =>
  els(node, 'a', 'p')
    .map((line) => textOf(line, 'a'))
    .filter(Boolean)
    .join('\n');

/**
 * Remarks come in the order of the slide's comment parts, with the replies to a comment right
 * behind it. Older files keep their people under `commentAuthors` and newer ones under `authors`,
 * so both lists go into one map.
 */
export function slideRemarks(parts: Parts, presentation: string, slide: string): string[] {
  const people = peopleIn(parts, presentation, ['commentAuthors', 'authors']);
  const remark = (kind: string, node: Element): string => {
    // Looks at direct children alone, so that a comment doesn't take the words of a reply nested
    // in it for its own.
    const words = children(node).find(({ localName }) => localName === 'text' || localName === 'txBody');
    const who = people.get(node.getAttribute('authorId') ?? '');
    const when = node.getAttribute('dt') ?? node.getAttribute('created');
    const state = node.getAttribute('status') === 'resolved' ? ', resolved' : '';
    // Newer comments hold paragraphs, older ones bare text. Where no paragraph is found, the whole
    // content of the element is taken instead.
    return mark(signed(kind, who, when) + state, words && (linesIn(words) || (words.textContent ?? '')));
  };
  return parts
    .linked(slide, 'comments')
    .flatMap((part) => named(parts.xml(part), 'cm'))
    .flatMap((node) => [remark('comment', node), ...named(node, 'reply').map((reply) => remark('reply', reply))]);
}

export interface SheetRemarks {
  /** By the addresses of their cells. */
  cells: Map<string, string>;
  /** Text boxes, pictures and charts. */
  above: string[];
}

/**
 * Threaded comments must be added before the notes, as the cells they fill decide which notes are
 * left out.
 */
export function sheetRemarks(parts: Parts, workbook: string, sheet: string): SheetRemarks {
  const people = peopleIn(parts, workbook, ['person']);
  const cells = new Map<string, string>();
  const add = (node: Element, remark: string) => {
    const at = node.getAttribute('ref') ?? '';
    // Every remark gets a space before it, so a cell with two of them holds " first second", and
    // the value of a cell starts with a space.
    cells.set(at, `${cells.get(at) ?? ''} ${remark}`);
  };
  for (const node of parts.linked(sheet, 'threadedComment').flatMap((part) => named(parts.xml(part), 'threadedComment'))) {
    const kind = node.getAttribute('parentId') ? 'reply' : 'comment';
    const words = named(node, 'text')[0]?.textContent ?? '';
    add(node, mark(signed(kind, people.get(node.getAttribute('personId') ?? ''), node.getAttribute('dT')), words));
  }
  // For older programs each discussion is there once more, as a note.
  const discussed = new Set(cells.keys());
  for (const part of parts.linked(sheet, 'comments')) {
    // Unlike the people of threaded comments, the authors of notes have no id: `authorId` is a
    // position in this part's own list, counted from 0. The list must therefore be read anew for
    // each part.
    const authors = named(parts.xml(part), 'author').map(({ textContent }) => textContent ?? '');
    for (const node of named(parts.xml(part), 'comment')) {
      if (discussed.has(node.getAttribute('ref') ?? '')) continue;
      const words = named(node, 't').map(({ textContent }) => textContent);
      add(node, mark(signed('note', authors[Number(node.getAttribute('authorId'))]), words.join('')));
    }
  }
  const above = parts.linked(sheet, 'drawing').flatMap((drawing) => {
    // A chart in a drawing names its part by a link id, which has a meaning only within that
    // drawing.
    const links = new Map(parts.links(drawing).map(({ id, target }) => [id, target]));
    const texts = named(parts.xml(drawing), 'txBody').map(linesIn).filter(Boolean);
    const charts = named(parts.xml(drawing), 'chart').flatMap((node) => {
      const part = links.get(Array.from(node.attributes).find(({ localName }) => localName === 'id')?.value ?? '');
      // A chart whose part can't be found is left out before the numbers are given, so it leaves
      // no gap in them.
      return part && parts.has(part) ? readChart(parts.xml(part)) : [];
    });
    // Just the first line of a chart is told here, without its closing colon, since none of its
    // other lines follow. The numbers start at 1 in each drawing.
    return [...texts.map((text) => mark('text box', text)), ...charts.map((chart, index) => mark(chartLines(chart, index + 1)[0]!.replace(/:$/, '')))];
  });
  return { cells, above };
}
