/*
 * Checks what the Markdown modules make of whole texts: blocks, inline forms, link targets, file
 * paths, writing direction, highlighted code and long texts cut into stretches. Token trees are
 * too large to compare by eye, so `outline` spells blocks and `spelt` spells inline forms as one
 * short string, and most cases are table rows of an input and its expected spelling. Blocks come
 * from `blocksOf`; the words inside them are read only when a speller asks `wordsOf` for them. The
 * stretch tests read each stretch on its own and compare the joined result with the whole.
 */
import type { MarkedToken } from 'marked';
import { describe, expect, test, vi } from 'vitest';
import { textDirection } from './direction';
import { highlightCode } from './highlight';
import { isPathLike, splitPaths } from './paths';
import { blocksOf, isBreak, markdownStretches, plainText, safeHref, wordsOf } from './reader';

/**
 * Inline forms are flattened here, so a `<br>` in a table cell comes out as a line break: `1<br>2`
 * is spelled `1\n2`.
 */
const words = (piece: { text: string }) => plainText(wordsOf(piece));

/** A short spelling of blocks: `h2(a) p(b) ul[p(c)]`. */
function outline(blocks: readonly MarkedToken[]): string {
  const inside = (token: { tokens: unknown[] }) => outline(token.tokens as MarkedToken[]);
  return blocks
    .map((block) => {
      switch (block.type) {
        // The empty string is dropped by `filter(Boolean)` below, so blank lines leave no double
        // spaces in the spelling. A checkbox is told by its item's `task` and `checked` instead.
        case 'space':
        case 'checkbox':
          return '';
        case 'heading':
          return `h${block.depth}(${words(block)})`;
        case 'code':
          return `code:${block.lang}(${block.text})`;
        case 'hr':
          return 'hr';
        case 'blockquote':
          return `quote[${inside(block)}]`;
        case 'list':
          // Only a task item gets a mark, so a mixed list reads `ul[x p(a) | o p(b) | p(c)]`. An
          // ordered list also shows its first number, as in `ol1[...]`.
          return `${block.ordered ? `ol${block.start}` : 'ul'}[${block.items.map((item) => (item.task ? `${item.checked ? 'x' : 'o'} ` : '') + inside(item)).join(' | ')}]`;
        case 'table':
          // The array of alignments is joined with commas and a column without one adds nothing:
          // two such columns give `table:,[`, a centred and a right one `table:center,right[`.
          return `table:${block.align}[${[block.header, ...block.rows].map((row) => row.map(words).join(',')).join(' | ')}]`;
        // The bare text of an item in a tight list is spelled like a paragraph, so tight and loose
        // lists look the same here. So does a text that the reader gave up on.
        default:
          return `p(${words(block as { text: string })})`;
      }
    })
    .filter(Boolean)
    .join(' ');
}

describe('blocks', () => {
  test.each([
    ['a heading loses its closing run of hashes', '# C# ##', 'h1(C#)'],
    ['an unclosed fence makes the rest code', '```js\na\n\nb', 'code:js(a\n\nb)'],
    ['a fence closes only with its own character', '~~~\n```\n~~~~\nx', 'code:(```) p(x)'],
    ['three dashes under a paragraph are a rule', 'a\n---', 'p(a) hr'],
    ['a line that begins with a year is a sentence', 'It was\n2024. A good year', 'p(It was\n2024. A good year)'],
    ['quotes hold blocks', '> # a\n> b\n\nc', 'quote[h1(a) p(b)] p(c)'],
    ['items nest, also after a blank line', '1. a\n\n   - b\n   - c\n\n2. d', 'ol1[p(a) ul[p(b) | p(c)] | p(d)]'],
    ['a list may be one to tick off', '- [x] a\n- [ ] b\n- c', 'ul[x p(a) | o p(b) | p(c)]'],
    ['also with blank lines', '- [x] a\n\n- [ ] b', 'ul[x p(a) | o p(b)]'],
    [
      'code in an item keeps its blank lines and only its own indent',
      '1. a\n   ```py\n   if x:\n\n     y\n   ```\n2. b',
      'ol1[p(a) code:py(if x:\n\n  y) | p(b)]',
    ],
    ['code in a nested item too', '- a\n  - b\n    ```\n    - c\n\n    d\n    ```\n- e', 'ul[p(a) ul[p(b) code:(- c\n\nd)] | p(e)]'],
    ['a pipe after a backslash stays in its cell', 'a|b\n-|-\n`x \\| y`|2 \\|', 'table:,[a,b | x | y,2 |]'],
    ['tables align columns', 'a|b\n:-:|--:\n1|2', 'table:center,right[a,b | 1,2]'],
    ['cells may hold several lines', 'a|b\n-|-\n1<br>2|3<br />4', 'table:,[a,b | 1\n2,3\n4]'],
    ['Windows line ends', 'a\r\n\r\nb\rc', 'p(a) p(b\nc)'],
    ['an address that other texts name stands where it was written', '[1]: https://a.b', 'p([1]: https://a.b)'],
    ['a tag that ends nowhere takes nothing in', '<script> goes last.\n\n## Next', 'p(<script> goes last.) h2(Next)'],
    ['no text', '', ''],
  ])('%s', (_, text, expected) => {
    expect(outline(blocksOf(text))).toBe(expected);
  });

  test('a text that would take minutes to read is shown as it is', () => {
    let now = 0;
    // Each look at the clock takes one millisecond, so the limits of 5,000 and 1,000 are reached
    // by the number of forms read and not by the speed of the machine. The 10,000 items and the
    // 2,000 bold words both go beyond theirs.
    const clock = vi.spyOn(Date, 'now').mockImplementation(() => ++now);
    const [list, paragraph] = ['- **a**\n'.repeat(10_000), '**a** '.repeat(2000)];
    expect([blocksOf(list), wordsOf({ text: paragraph })]).toEqual([list, paragraph].map((text) => [{ type: 'text', raw: text, text }]));
    // Each reading sets its own deadline, so one that was given up does not spoil the next.
    expect(wordsOf({ text: '**a**' })).toMatchObject([{ type: 'strong' }]);
    clock.mockRestore();
  });

  test('text made to exhaust the reader is shown before the test runs out of time', () => {
    const hostile = ['>'.repeat(20_000), '- '.repeat(10_000), '*', '[', '**a ', '_a ', '`a``', '![', '](', '<h', '/*', ' '];
    // Pieces over 100 characters are already repeated and only get an `x` to end on; the short
    // ones are repeated 20,000 times after an `x`. Whether tokens or the plain text come back does
    // not matter, only that something does, and in time.
    for (const piece of hostile) expect(outline(blocksOf(piece.length > 100 ? `${piece}x` : `x${piece.repeat(20_000)}`))).toBeTruthy();
  });
});

/** A short spelling of inline forms: `strong(a em(b))`, `link:address(words)`. */
const spelt = (tokens: readonly MarkedToken[]): string =>
  tokens
    .map((token) => {
      // Has to come first: a break written as `<br>` is an `html` token, which would otherwise be
      // spelled as it was typed, unlike the break made by two spaces at a line's end.
      if (isBreak(token)) return '<br>';
      const target = 'href' in token ? `:${token.href}` : '';
      if ('tokens' in token && token.tokens) return `${token.type}${target}(${spelt(token.tokens as MarkedToken[])})`;
      // Code keeps its type in the spelling, since its text alone would look like ordinary words.
      // Images and links show their address too.
      return token.type === 'codespan' || target ? `${token.type}${target}(${(token as { text: string }).text})` : plainText([token]);
    })
    .join('');

describe('inline forms', () => {
  test.each([
    ['**a *b* c** ~~d~~', 'strong(a em(b) c) del(d)'],
    ['***a***', 'em(strong(a))'],
    ['my_final_report.pdf, _so_, C# and a*b', 'my_final_report.pdf, em(so), C# and a*b'],
    ['2 * 3 * 4', '2 * 3 * 4'],
    ['cp ~/a,~/b H~2~O &lt;b&gt; AT&amp;T', 'cp ~/a,~/b H~2~O <b> AT&T'],
    ['これは**「重要」**です', 'これはstrong(「重要」)です'],
    ['``a ` b``', 'codespan(a ` b)'],
    ['a  \nb<br>c<BR/>d', 'a<br>b<br>c<br>d'],
    ['\\*a\\* C:\\Users\\ana', '*a* C:\\Users\\ana'],
    ['[a](x.md "title")', 'link:x.md(a)'],
    ['[https://a.b](https://a.b/c_(d))', 'link:https://a.b/c_(d)(https://a.b)'],
    ['![The harbour](out/har bour.png)', 'image:out/har bour.png(The harbour)'],
    ['at https://a.b/auto. Then', 'at link:https://a.b/auto(https://a.b/auto). Then'],
    ['انظر https://a.b/x، ثم', 'انظر link:https://a.b/x(https://a.b/x)، ثم'],
    ['<img src=x onerror=alert(1)>', '<img src=x onerror=alert(1)>'],
  ])('%s', (text, expected) => {
    expect(spelt(wordsOf({ text }))).toBe(expected);
  });

  test.each([
    ['java\nscript:alert(1)', ''],
    ['\u0001data:text/html,x', ''],
    ['HTTPS://a.b', 'HTTPS://a.b'],
    ['mailto:a@b.c', 'mailto:a@b.c'],
    ['docs/a b.md', 'docs/a b.md'],
    ['#top', '#top'],
  ])('link target %j becomes %j', (target, href) => {
    // Control characters go before the scheme is looked at: `java\nscript:` becomes `javascript:`
    // and is refused. A target without a scheme, such as `docs/a b.md`, stays as it is.
    expect(safeHref(target)).toBe(href);
  });
});

describe('paths', () => {
  test.each([
    ['/usr', false],
    ['/usr/bin', true],
    ['report.pdf', true],
    ['My report (2).pdf', true],
    ['npm start', false],
    ['src/a.ts', true],
    ['تقرير المد.pdf', true],
    ['Übersicht/Maße.ts', true],
    ['~/notes', true],
    ['C:\\work', true],
    ['a/b?c', false],
    ['const x = 1;', false],
  ])('code span %j: %j', (text, expected) => {
    // `/usr` fails because a path from the root needs a second slash; it could as well be a
    // command. A name with spaces passes only through its known file ending, which `npm start`
    // lacks.
    expect(isPathLike(text)).toBe(expected);
  });

  test('in text they end before punctuation; addresses and fractions are none', () => {
    const paths = (text: string) => splitPaths(text).flatMap((piece) => (piece.path ? piece.text : []));
    // The comma can't be part of the first path at all, while the Windows form takes in the final
    // full stop, which `splitPaths` then cuts off.
    expect(paths('Saved to /home/ana/a.csv, then C:\\Users\\ana\\b.txt.')).toEqual(['/home/ana/a.csv', 'C:\\Users\\ana\\b.txt']);
    expect(paths('في /home/josé/تقرير.csv')).toEqual(['/home/josé/تقرير.csv']);
    // A slash right after a letter, digit or another slash starts no path, which rules out
    // `and/or`, `1/2` and everything after `https:/`.
    expect(paths('and/or 1/2 https://a.b/c/d كم/ساعة/يوم')).toEqual([]);
  });
});

test('most letters decide the writing direction', () => {
  // Without letters the answer is `ltr`. In the last text 8 Arabic letters stand against the 9 of
  // `index.html`, so the file name tips it.
  expect(['', '123', 'abc', 'افتح a', 'افتح index.html الآن'].map(textDirection)).toEqual(['ltr', 'ltr', 'ltr', 'rtl', 'ltr']);
});

/**
 * One line of 7,000 characters. Its row expects that line to stay plain while the `if` before and
 * after it are still coloured.
 */
const LONG = 'if (a) '.repeat(1000);
test.each([
  ['ts', 'const a = f(1); // x', 'key:const, a = ,fn:f,(,num:1,); ,com:// x'],
  ['Python', "# it's\nx = 'a#b'", "com:# it's,\nx = ,str:'a#b'"],
  ['SQL', 'select 1 -- a', 'key:select, ,num:1, ,com:-- a'],
  ['js', 'Const /* open', 'Const ,com:/* open'],
  ['js', 'f(`open\\`', 'fn:f,(,str:`open\\`'],
  ['js', `if\n${LONG}\nif`, `key:if,\n${LONG}\n,key:if`],
  ['html', '<b>if</b>', '<b>if</b>'],
  ['constructor', 'if', 'if'],
])('highlights %s', (language, code, expected) => {
  const tokens = highlightCode(code, language);
  // Plain pieces stand without a kind. The `constructor` row uses a language name that every plain
  // object inherits as a property: it must count as an unknown language.
  expect(tokens.map(({ kind, text }) => (kind === 'plain' ? text : `${kind}:${text}`)).join(',')).toBe(expected);
  // Colouring may only cut the code up: joined again, the pieces must give every character back.
  expect(tokens.map(({ text }) => text).join('')).toBe(code);
});

describe('a long text in stretches', () => {
  const numbers = Array.from({ length: 400 }, (_, index) => index + 1);
  const drawn = (text: string) => markdownStretches(text).map(blocksOf);

  test('has the same blocks as the whole', () => {
    // Ten lines for each number, about 4,000 in all, so cuts are due every 150 lines or so. The
    // fenced code holds a blank line and what looks like a list and a table: a cut in there would
    // change the blocks.
    const text = numbers.map((number) => `## ${number}\n\nWords\n\n\`\`\`\n- ${number}\n\n| a\n\`\`\`\n`).join('\n');
    expect(drawn(text).length).toBeGreaterThan(5);
    expect(drawn(text).flat()).toEqual(blocksOf(text));
  });

  test('goes on with the numbers of a list, whole items only', () => {
    const parts = drawn(numbers.map((number) => `${number}. item\n    - part`).join('\n')).flat();
    // Numbers are worked out from each part's `start`, as a list is drawn, so an item that is
    // lost, doubled or split shows up as a wrong sequence.
    const items = parts.flatMap((part) => (part.type === 'list' ? part.items.map((_, index) => Number(part.start) + index) : []));
    expect([parts.length > 1, items]).toEqual([true, numbers]);
  });

  test('repeats the head of a table', () => {
    const parts = drawn(`| n |\n|--:|\n${numbers.map((number) => `| ${number} |`).join('\n')}`).map(outline);
    expect(parts.length).toBeGreaterThan(1);
    for (const part of parts) expect(part).toMatch(/^table:right\[n \| \d/);
    // The head `n` holds no digits, so the numbers found are those of the rows alone, each
    // expected once and in order.
    expect(parts.join(' ').match(/\d+/g)!.map(Number)).toEqual(numbers);
  });
});
