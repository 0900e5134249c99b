/*
 * Checks the block parser and the helpers beside it: inline forms, link targets, paths, writing
 * direction and code highlighting. Blocks are compared in the short spelling made by outline,
 * inline forms as whole nodes. The last group cuts long texts into stretches, parses each one
 * alone and compares the result with the whole text or with the numbers that went in.
 */
import { describe, expect, test } from 'vitest';
import { textDirection } from './direction';
import { highlightCode } from './highlight';
import { parseInline, plainText, safeHref } from './inline';
import { type MarkdownBlock, markdownStretches, parseMarkdown } from './parse';
import { isPathLike, splitPaths } from './paths';

/** A short spelling of blocks: `h2(a) p(b) ul[p(c)]`. */
function outline(blocks: MarkdownBlock[]): string {
  return blocks
    .map((block) => {
      switch (block.type) {
        case 'heading':
          // plainText drops the inline marks, so a block case says nothing about bold or links;
          // the inline cases below check those.
          return `h${block.level}(${plainText(block.children)})`;
        case 'paragraph':
          return `p(${plainText(block.children)})`;
        case 'code':
          return `code:${block.language}(${block.text})`;
        case 'rule':
          return 'hr';
        case 'quote':
          return `quote[${outline(block.children)}]`;
        case 'list':
          // The start number is spelled only for ordered lists, as the parser gives bullets a
          // start of 1 regardless.
          return `${block.ordered ? `ol${block.start}` : 'ul'}[${block.items.map(outline).join(' | ')}]`;
        default:
          // Only tables are left here. The align array turns into text with commas, as in
          // "table:left,left", and the head is spelled as the first row.
          return `table:${block.align}[${[block.head, ...block.rows].map((row) => row.map(plainText).join(',')).join(' | ')}]`;
      }
    })
    .join(' ');
}

describe('blocks', () => {
  // Code in an item loses its indent in two steps. In "1. a" with a fence three blanks in, the
  // list cuts two blanks from each line and leaves the fence one in; the fence then takes that
  // last blank as its margin, so "     y" ends as "  y". In "- a\n bcd" the cut is limited to the
  // blanks the line has, so the b survives.
  test.each([
    ['a heading loses its closing run of hashes', '# C# ##', 'h1(C#)'],
    ['an unclosed fence makes the rest code', '```Js\na\n\nb', 'code:js(a\n\nb)'],
    ['a fence closes only with its own character', '~~~\n```\n~~~~\nx', 'code:(```) p(x)'],
    ['a fence line with two words is text', '``` js title', 'p(``` js title)'],
    ['three dashes under a paragraph are a rule', 'a\n---', 'p(a) hr'],
    ['a line that begins with a year starts a list', 'It was\n2024. A good year', 'p(It was) ol2024[p(A good year)]'],
    ['quotes hold blocks', '> # a\n> b\nc', 'quote[h1(a) p(b)] p(c)'],
    ['items nest, also after a blank line', '1. a\n\n   - b\n   - c\n\n2. d', 'ol1[p(a) ul[p(b) | p(c)] | p(d)]'],
    ['a continuation line loses only its own blanks', '- a\n bcd', 'ul[p(a\nbcd)]'],
    ['a blank line and an indented text end a list', '- a\n\n  b', 'ul[p(a)] p(  b)'],
    [
      'code in an item keeps its blank lines and only its own indent',
      '1. a\n   ```py\n   if x:\n\n     y\n   ```\n2. b',
      'ol1[p(a) code:py(if x:\n\n  y) | p(b)]',
    ],
    ['code in a nested item too', '- a\n  - b\n    ```\n    - c\n\n    d\n    ```\n- e', 'ul[p(a) ul[p(b) code:(- c\n\nd)] | p(e)]'],
    ['a pipe after a backslash stays in its cell', 'a|b\n-|-\n`x \\| y`|2 \\|', 'table:left,left[a,b | x | y,2 |]'],
    ['tables align columns and take uneven rows', 'a|b\n:-:|--:\n1|2|3', 'table:center,right[a,b | 1,2,3]'],
    ['Windows line ends', 'a\r\n\r\nb\rc', 'p(a) p(b\nc)'],
    ['no text', undefined, ''],
  ])('%s', (_, text, expected) => {
    // undefined is read as an empty text, which gives no blocks and so an empty spelling.
    expect(outline(parseMarkdown(text))).toBe(expected);
  });

  test('text made to exhaust the reader is shown before the test runs out of time', () => {
    // The first two nest thousands of levels deep, which the parser stops at DEEPEST by showing
    // the rest as text. The short ones are repeated 20,000 times as marks that never find their
    // end.
    const hostile = ['>'.repeat(20_000), '- '.repeat(10_000), '*', '[', '**a ', '_a ', '`a``', '![', '](', '<h', '/*', ' '];
    // The x makes sure there is something to show: blanks alone would give no block, and an empty
    // outline would fail. No time is measured; the runner's own limit ends a slow case.
    for (const piece of hostile) expect(outline(parseMarkdown(piece.length > 100 ? `${piece}x` : `x${piece.repeat(20_000)}`))).toBeTruthy();
  });
});

describe('inline forms', () => {
  const text = (value: string) => ({ type: 'text', text: value });
  const wrap = (type: string, ...children: object[]) => ({ type, children });

  // Marks count by their surroundings: underscores inside a word and stars between blanks stay
  // text. A bare address ends before the full stop, while brackets that belong to a target, as in
  // "c_(d)", are kept. A refused target leaves the words of its link.
  test.each([
    ['**a *b* c**', [wrap('strong', text('a '), wrap('em', text('b')), text(' c'))]],
    ['***a***', [wrap('strong', wrap('em', text('a')))]],
    ['*a **b** c*', [wrap('em', text('a '), wrap('strong', text('b')), text(' c'))]],
    ['my_final_report.pdf, _so_', [text('my_final_report.pdf, '), wrap('em', text('so'))]],
    ['2 * 3 * 4', [text('2 * 3 * 4')]],
    ['``a ` b``', [{ type: 'code', text: 'a ` b' }]],
    ['a  \nb\nc', [text('a'), { type: 'break' }, text('b\nc')]],
    ['\\*a\\* C:\\Users\\ana', [text('*a* C:\\Users\\ana')]],
    ['[a](x.md "title")', [{ type: 'link', href: 'x.md', children: [text('a')] }]],
    ['[https://a.b](https://a.b/c_(d))', [{ type: 'link', href: 'https://a.b/c_(d)', children: [text('https://a.b')] }]],
    ['![](/a.png)', [{ type: 'link', href: '/a.png', children: [text('/a.png')], image: true }]],
    ['at https://a.b/auto. Then', [text('at '), { type: 'link', href: 'https://a.b/auto', children: [text('https://a.b/auto')] }, text('. Then')]],
    ['see<https://a.b/c>.', [text('see'), { type: 'link', href: 'https://a.b/c', children: [text('https://a.b/c')] }, text('.')]],
    ['[run](javascript:alert(1))', [text('run')]],
    ['<img src=x onerror=alert(1)>', [text('<img src=x onerror=alert(1)>')]],
  ])('%s', (source, expected) => {
    expect(parseInline(source)).toEqual(expected);
  });

  // An empty result means the target is refused. A line break or control character must not hide a
  // scheme, and blanks are taken out of targets that are accepted.
  test.each([
    ['java\nscript:alert(1)', ''],
    ['\u0001data:text/html,x', ''],
    ['HTTPS://a.b', 'HTTPS://a.b'],
    ['mailto:a@b.c', 'mailto:a@b.c'],
    ['docs/a b.md', 'docs/ab.md'],
    ['#top', '#top'],
  ])('link target %j becomes %j', (target, href) => {
    expect(safeHref(target)).toBe(href);
  });
});

describe('paths', () => {
  // One name after a slash is not enough, two are. Blanks are fine in a name with an ending, as in
  // "My report (2).pdf", but "npm start" is no path.
  test.each([
    ['/usr', false],
    ['/usr/bin', true],
    ['report.pdf', true],
    ['My report (2).pdf', true],
    ['npm start', false],
    ['src/a.ts', true],
    ['~/notes', true],
    ['C:\\work', true],
    ['a/b?c', false],
    ['const x = 1;', false],
  ])('code span %j: %j', (text, expected) => {
    expect(isPathLike(text)).toBe(expected);
  });

  test('in text they end before punctuation; addresses and fractions are none', () => {
    const paths = (text: string) => splitPaths(text).flatMap((piece) => (piece.path ? piece.text : []));
    expect(paths('Saved to /home/ana/a.csv, then C:\\Users\\ana\\b.txt.')).toEqual(['/home/ana/a.csv', 'C:\\Users\\ana\\b.txt']);
    // Running text is judged more strictly than a code span: a slash between two words does not
    // make a path.
    expect(paths('and/or 1/2 https://a.b/c/d')).toEqual([]);
  });
});

test('most letters decide the writing direction', () => {
  // Without letters the answer is ltr. The last text has eight Arabic letters against the nine of
  // "index.html", so it is ltr although it begins in Arabic.
  expect(['', '123', 'abc', 'افتح a', 'افتح index.html الآن'].map(textDirection)).toEqual(['ltr', 'ltr', 'ltr', 'rtl', 'ltr']);
});

// Whichever opens first wins: the apostrophe in a comment starts no string, and the hash in a
// string no comment. An unclosed comment runs to the end. "constructor" is a name that plain
// objects inherit, so it must not be found as a language.
test.each([
  ['ts', 'const a = f(1); // x', 'key:const, a = ,fn:f,(,num:1,); ,com:// x'],
  ['Python', "# it's\nx = 'a#b'", "com:# it's,\nx = ,str:'a#b'"],
  ['SQL', 'select 1 -- a', 'key:select, ,num:1, ,com:-- a'],
  ['js', 'Const /* open', 'Const ,com:/* open'],
  ['html', '<b>if</b>', '<b>if</b>'],
  ['constructor', 'if', 'if'],
])('highlights %s', (language, code, expected) => {
  const tokens = highlightCode(code, language);
  expect(tokens.map(({ kind, text }) => (kind === 'plain' ? text : `${kind}:${text}`)).join(',')).toBe(expected);
  // The pieces joined must give the code back, so that highlighting loses or adds no character.
  expect(tokens.map(({ text }) => text).join('')).toBe(code);
});

describe('a long text in stretches', () => {
  const numbers = Array.from({ length: 400 }, (_, index) => index + 1);
  // Each stretch gets a parser of its own, so it has to make sense without the ones before it.
  const drawn = (text: string) => markdownStretches(text).map(parseMarkdown);

  test('has the same blocks as the whole', () => {
    // Every section is ten lines, far more in all than one stretch holds. The fenced lines look
    // like a list and a table, so a cut inside a fence would change the blocks.
    const text = numbers.map((number) => `## ${number}\n\nWords\n\n\`\`\`\n- ${number}\n\n| a\n\`\`\`\n`).join('\n');
    expect(drawn(text).length).toBeGreaterThan(5);
    expect(drawn(text).flat()).toEqual(parseMarkdown(text));
  });

  test('goes on with the numbers of a list, whole items only', () => {
    const parts = drawn(numbers.map((number) => `${number}. item\n   - part`).join('\n')).flat();
    // Items take two lines, so the first stretch closes after 75 of them and the next list starts
    // at 76. The nested "- part" lines have a wider margin and are no place to cut.
    const items = parts.flatMap((part) => (part.type === 'list' ? part.items.map((_, index) => part.start + index) : []));
    expect([parts.length > 1, items]).toEqual([true, numbers]);
  });

  test('repeats the head of a table', () => {
    const parts = drawn(`| n |\n|--:|\n${numbers.map((number) => `| ${number} |`).join('\n')}`).map(outline);
    expect(parts.length).toBeGreaterThan(1);
    // A stretch of 150 lines holds the two head lines and 148 rows; the next one begins with the
    // same head and goes on with row 149.
    for (const part of parts) expect(part).toMatch(/^table:right\[n \| \d/);
    // The head has no digits, so the numbers found are the rows, each once and in order.
    expect(parts.join(' ').match(/\d+/g)!.map(Number)).toEqual(numbers);
  });
});
