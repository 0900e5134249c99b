/*
 * Pins down two readings of a chat thread: which file paths an answer lists and what text is left
 * without them, and which rows count as a turn's final answer. Both are checked as plain functions
 * on small inputs, with no rendering.
 */
import { describe, expect, it } from 'vitest';
import type { UiRow } from '../rows';
import { lastAnswerRows, pathsInText } from './thread-tables';

describe('the files that an answer names', () => {
  // Each case gives the answer, the text left and the paths. A labelled line loses its path only
  // when another line was removed whole; otherwise the text comes back unchanged.
  it.each([
    ['Done.\n\nout/report.pdf', 'Done.', ['out/report.pdf']],
    ['Done.\n- `out/a.png`\n- "C:\\my films\\b.mp4"', 'Done.', ['out/a.png', 'C:\\my films\\b.mp4']],
    ['Done.\n**`out/a.png`**', 'Done.\n**`out/a.png`**', []],
    ['See\nReport: out/a.pdf\nout/b.pdf', 'See\nReport', ['out/a.pdf', 'out/b.pdf']],
    ['See\nReport: out/a.pdf', 'See\nReport: out/a.pdf', ['out/a.pdf']],
    ['Tree:\n```\nsite/index.html\n```\nb.pdf', 'Tree:\n```\nsite/index.html\n```', ['b.pdf']],
    ['- Tree:\n    ```\n    site/index.html\n    ```\nb.pdf', '- Tree:\n    ```\n    site/index.html\n    ```', ['b.pdf']],
    ['https://a.example/b.pdf', 'https://a.example/b.pdf', []],
    ['my file.pdf', 'my file.pdf', []],
    ['One\n\n---\n\na.pdf\na.pdf\n---', 'One', ['a.pdf']],
    ['One\n\n---\n\nTwo\n\n\n\na.pdf', 'One\n\n---\n\nTwo', ['a.pdf']],
  ])('in %j', (answer, text, paths) => {
    const found = pathsInText(answer);
    expect([found.text, found.paths.map(({ path }) => path)]).toEqual([text, paths]);
  });
});

it('takes the last text of a turn as its answer, unless work follows it', () => {
  const text = (id: string, more = {}): UiRow => ({ kind: 'assistant', id, text: id, streaming: false, ...more });
  const tool = (name: string): UiRow => ({ kind: 'tool', id: name, name, status: 'ok', summary: '', files: [] });
  const user: UiRow = { kind: 'user', id: 'u', text: 'x', images: [] };
  // Read from the end: 9 streams, so it counts though empty; "c" has work after it; "b" counts,
  // since app_step and deliverables are not work; "a" comes before a read.
  const rows = [text('a'), tool('read'), text('b'), tool('app_step'), tool('deliverables'), user, text('c'), tool('read'), user, text('', { streaming: true })];
  expect([...lastAnswerRows(rows)].sort()).toEqual([2, 9]);
});
