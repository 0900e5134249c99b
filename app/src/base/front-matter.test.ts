/*
 * Runs `parse` on whole texts and compares all that it returns. Each row holds a title, the text
 * and the expected result. Null means that no block was recognised at the top, while empty strings
 * mean that there was a block but no value for the key.
 */
import { expect, test } from 'vitest';
import { parse } from './front-matter';

const block = (...lines: string[]) => `---\n${lines.join('\n')}\n---\n`;

// In the literal text the smallest indent, two, is cut from every line, so "    two" keeps two of
// its four spaces.
test.each<[string, string, ReturnType<typeof parse>]>([
  ['a colon in a plain description', block('name: a', 'description: Use it: now # please'), { name: 'a', description: 'Use it: now # please' }],
  ['only the outer quotes go', block(`name: 'a' and 'b'`, 'description: "say \\"hi\\""'), { name: "a' and 'b", description: 'say \\"hi\\"' }],
  ['Windows line ends and a byte-order mark', '\uFEFF--- \r\nname: a\r\ndescription: b\r\n---', { name: 'a', description: 'b' }],
  ['a folded text', block('description: >-', '  one', '    two', '', '  three', 'name: a'), { name: 'a', description: 'one two\nthree' }],
  ['a literal text', block('description: |2', '  one', '    two', '', '  three', '', 'name: a'), { name: 'a', description: 'one\n  two\n\nthree' }],
  ['an empty block text', block('description: |', 'name: a'), { name: 'a', description: '' }],
  ['the first name counts, in the first column', block('  name: x', 'Name: y', 'name:', 'name: z'), { name: '', description: '' }],
  ['one empty line', '---\n\n---', { name: '', description: '' }],
  ['no line between the fences', '---\n---\n', null],
  ['a blank line first', `\n${block('name: a')}`, null],
  ['a fence of four', '----\nname: a\n----\n', null],
])('%s', (_what, text, found) => {
  expect(parse(text)).toEqual(found);
});
