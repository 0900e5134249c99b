import { expect, test } from 'vitest';
import { htmlToText } from './html-text';

test('each block has a line of its own, and table cells stand in a row', () => {
  const html = '<h2>Costs</h2><p>One<br>two</p><ol><li>a<ul><li>b</li></ul></li><li>c</li></ol><table><tr><td><p>x</p><p>y</p></td><td>z</td></tr></table>';
  expect(htmlToText(html)).toBe('## Costs\nOne\ntwo\n1. a\n  - b\n2. c\n| x y | z |');
});

// When each line takes longer than the one before, this takes minutes.
test('a very long document is read soon', () => {
  expect(htmlToText('<p>some words</p>'.repeat(150_000)).split('\n')).toHaveLength(150_000);
});
