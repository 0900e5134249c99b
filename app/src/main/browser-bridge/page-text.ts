/** What the agent reads of a page: as much as it needs, and after a step only what the step has changed. */
import type { View } from '../../../browser-extension/src/protocol';

const MOST_TEXT = 12_000;
/** More changed lines than this read better as the page itself. */
const MOST_CHANGES = 60;
const MOST_GONE = 6;

/** Marks a page's words as such; they can't close the mark themselves. */
const fenced = ({ url }: View, lines: string[]) => `<page site="${new URL(url).host}">\n${lines.join('\n').replace(/<(?=\/?page\b)/gi, '‹')}\n</page>`;

const head = ({ tab, url, title, closed }: View) =>
  [
    `Tab ${tab}: ${title.replace(/\s+/g, ' ').slice(0, 200)}`,
    url.slice(0, 1000),
    closed.length > 0 && `Left out: parts of the page that belong to ${closed.slice(0, 5).join(', ')}. To use them, ask for their site with browser_rule.`,
  ]
    .filter(Boolean)
    .join('\n');

/** How many of the texts fit into an answer. */
function fitting(texts: string[]): number {
  let size = 0;
  const over = texts.findIndex((text) => {
    size += text.length + 1;
    return size > MOST_TEXT;
  });
  return over < 0 ? texts.length : Math.max(1, over);
}

/** The page from the given line on. */
export function pageText(view: View, from = 1): string {
  const { lines } = view;
  if (lines.length === 0) return `${head(view)}\nThe page shows no text.`;
  const start = Math.min(Math.max(1, from), lines.length) - 1;
  const end = start + fitting(lines.slice(start));
  const place = end - start === lines.length ? '' : `\nLines ${start + 1} to ${end} of ${lines.length}.`;
  const more = end === lines.length ? '' : ` The rest: browser_read with "from": ${end + 1}, or with "find".`;
  return `${head(view)}${place}${more}\n${fenced(view, lines.slice(start, end))}`;
}

/** Only some lines, each with the one before and after it. */
export function excerpt(view: View, wanted: number[]): string {
  const near = new Set(wanted.flatMap((index) => [index - 1, index, index + 1]));
  const shown = [...near]
    .filter((index) => index in view.lines)
    .sort((a, b) => a - b)
    .map((index, place, all) => `${place > 0 && index > all[place - 1]! + 1 ? '…\n' : ''}${index + 1}: ${view.lines[index]}`);
  return `${head(view)}\n${fenced(view, shown.slice(0, fitting(shown)))}`;
}

/** Lines that hold the most of the looked-for words. */
export function linesWith(lines: string[], words: string): number[] {
  const terms = words
    .toLowerCase()
    .split(/[^\p{L}\p{M}\p{N}]+/u)
    .filter((term) => term.length > 1);
  const scores = lines.map((line) => {
    const text = line.toLowerCase();
    return terms.filter((term) => text.includes(term)).length;
  });
  const best = Math.max(0, ...scores);
  return best === 0 ? [] : [...scores.keys()].filter((index) => scores[index] === best).slice(0, 40);
}

const withoutPlace = (url: string) => url.replace(/#.*$/, '');

/** Lines of `a` that `b` lacks, each as often as it is missing. */
function missing(a: string[], b: string[]): string[] {
  const left = new Map<string, number>();
  for (const line of b) left.set(line, (left.get(line) ?? 0) + 1);
  return a.filter((line) => {
    const count = left.get(line) ?? 0;
    if (count > 0) left.set(line, count - 1);
    return count === 0;
  });
}

const numberIn = (line: string): string | undefined => /^\[[\w-]+(?= )/.exec(line)?.[0];

export function changesText(before: View | undefined, now: View): string {
  if (!before || before.tab !== now.tab || withoutPlace(before.url) !== withoutPlace(now.url)) return pageText(now);
  const added = missing(now.lines, before.lines);
  // A field that says something else is still there.
  const same = new Set(added.map(numberIn).filter(Boolean));
  const gone = missing(before.lines, now.lines).filter((line) => !same.has(numberIn(line)));
  if (added.length + gone.length === 0) return 'Nothing on the page has changed.';
  if (added.length > MOST_CHANGES || added.join('').length > MOST_TEXT) return pageText(now);
  const goneShown = gone.slice(0, MOST_GONE).map((line) => `- ${line.slice(0, 160)}`);
  if (gone.length > MOST_GONE) goneShown.push(`- … ${gone.length - MOST_GONE} more lines`);
  return `Changed on the page (+ new, - gone):\n${fenced(now, [...added.map((line) => `+ ${line}`), ...goneShown])}`;
}
