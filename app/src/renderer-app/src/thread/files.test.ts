/*
 * Checks which files a tool step is said to have made, what frame stands in for pictures on their
 * way, and which web page the last turn wrote. Steps and messages come from the recording
 * fixtures, so each case is plain data passed to one function of files.ts. The tables hold the
 * edge cases: failed steps, inputs named beside outputs, repeated addresses and values out of
 * range.
 */
import type { ToolPart } from '@agent-vantle/contract';
import { describe, expect, it } from 'vitest';
import { answer, person, says, step } from '../dev/fixtures/recording';
import { filesOf, imageHint, lastTurnWebFile } from './files';

/**
 * Files on disk have an empty url and their path as name, so one list can show both kinds.
 */
const names = (part: ToolPart) => filesOf(part).map((file) => file.url || file.name);
const command = (text: string, exit = 0, output = '') => step('shell', { command: text }, output, { exit });

// The lists are compared in order, so videos must come before pictures. In the case with inputs,
// in.png follows -i and is left out even though the output names it again.
it.each<[string, ToolPart, string[]]>([
  ['a failed write', step('write', { path: 'a.txt' }, '', { status: 'error' }), []],
  ['a write without a path', step('write', { content: 'x' }), []],
  ['an edit', step('edit', { filePath: 'a.txt' }), ['a.txt']],
  ['a document', step('agent-vantle-documents_document_create', {}, 'Done.\nSaved: out/My report.docx\n'), ['out/My report.docx']],
  ['named results, and nothing else', step('agent-vantle-tasks_deliverables', { files: ['a.pdf', ' ', 'b.pdf'] }, 'see c.mp4'), ['a.pdf', 'b.pdf']],
  ['a render in a folder', command('cd out && ffmpeg -i in.mp4 final.mp4'), ['out/final.mp4']],
  ['a film and pictures of it', command('film render a.json -o deliveries/a.mp4 && film sheet deliveries/a.mp4 -o look.jpg'), ['deliveries/a.mp4', 'look.jpg']],
  ['a render that failed', command('cd out && ffmpeg -i in.mp4 final.mp4', 1), []],
  [
    'pictures, without inputs and patterns',
    command('convert -i in.png a.png; ffmpeg x f%03d.png', 0, 'wrote b/c.jpg, in.png\nصورة.png'),
    ['a.png', 'b/c.jpg', 'صورة.png'],
  ],
  [
    'generated images, each once',
    step('flux_generate_image', {}, 'https://a.example/1.png (https://a.example/1.png) https://a.example/2.webp?s=1'),
    ['https://a.example/1.png', 'https://a.example/2.webp?s=1'],
  ],
  [
    'at most eight images',
    step('agent-vantle-media_media_generate', {}, Array.from({ length: 10 }, (_, n) => `${n + 1}. https://a.example/${n}.png`).join('\n')),
    Array.from({ length: 8 }, (_, n) => `https://a.example/${n}.png`),
  ],
  ['returned files', step('browser_download', {}, '', { files: [{ uri: 'file:///tmp/my%20file.pdf', mime: 'application/pdf', name: null }] }), ['my file.pdf']],
])('the files of a step: %s', (_case, part, files) => {
  expect(names(part)).toEqual(files);
});

// Text counts as a number when it reads as one, 9 is cut to 4, and 2.5 falls back to 1.
// "constructor" exists on every plain object, so it shows that only the table's own shapes are
// accepted.
it.each([
  [
    { count: '3', aspect: 'Wide' },
    { count: 3, aspect: '16:9' },
  ],
  [
    { n: 9, aspectRatio: '21:9' },
    { count: 4, aspect: '21:9' },
  ],
  [
    { num_images: 2.5, aspect: 'constructor' },
    { count: 1, aspect: '1:1' },
  ],
])('the frame of an image step with %j', (input, frame) => {
  expect(imageHint(step('media_generate', input))).toMatchObject({ ...frame, etaMs: 10_000 });
});

describe('the page that a turn wrote', () => {
  const wrote = (...paths: string[]) => answer(...paths.map((path) => step('write', { path })));

  // A page wins over an earlier source file; without a page the first source file is taken, and
  // notes count as neither.
  it.each([
    [['app.tsx', 'index.html', 'package.json'], 'index.html'],
    [['app.tsx'], 'app.tsx'],
    [['notes.md'], undefined],
  ])('of %j is %s', (paths, file) => {
    // The page of the earlier turn must not be picked, even when the last turn wrote none.
    expect(lastTurnWebFile([person('Go'), wrote('old.html'), person('Again'), wrote(...paths)])).toBe(file);
  });

  it('is still the one before a note of the application itself', () => {
    // The note has the role of a user message but starts no new turn, so a.html still belongs to
    // the last one.
    expect(lastTurnWebFile([person('Go'), wrote('a.html'), person('<harness_note>Check a.html.</harness_note>'), answer(says('Checked.'))])).toBe('a.html');
  });
});
