/*
 * Checks how files are labelled and measured, and which of a run's files reach the person. Small
 * builders make files and steps; the steps go through producedFiles, markedDeliverables or
 * capturesOf, and the tests compare names, ids, statuses or times. The cases depend on the order
 * of the rules in isDeliverable, where an earlier rule overrides a later one.
 */
import { describe, expect, it } from 'vitest';
import type { ToolRow, UiFile } from '../rows';
import { EN_STRINGS } from '../strings';
import { capturesOf, markedDeliverables, producedFiles } from './deliverables';
import { fileKindLabel, formatSize, isImageFile, isVideoFile } from './files';

const file = (name: string, more: Partial<UiFile> = {}): UiFile => ({ id: name, name, url: '', ...more });
let count = 0;
/**
 * By default a successful "write" step, the only kind whose texts can be shown without being
 * named. The counter gives each step its own id, which one test compares.
 */
const step = (names: string[], more: Partial<ToolRow> = {}): ToolRow => ({
  kind: 'tool',
  id: `s${++count}`,
  name: 'write',
  status: 'ok',
  summary: 'x',
  files: names.map((name) => file(name)),
  ...more,
});
const namesOf = (rows: ToolRow[]) => rows.flatMap(({ files }) => files.map(({ name }) => name));

// One byte short of a megabyte still reads in KB and rounds up to 1024; gigabytes stay in MB.
it.each([
  [undefined, ''],
  [-1, ''],
  [Number.POSITIVE_INFINITY, ''],
  [0, '0 B'],
  [1023, '1023 B'],
  [1024, '1 KB'],
  [1536, '1.5 KB'],
  [1024 ** 2 - 1, '1024 KB'],
  [1024 ** 2, '1 MB'],
  [5 * 1024 ** 3, '5120 MB'],
])('writes a size of %s bytes as "%s"', (bytes, text) => expect(formatSize(bytes)).toBe(text));

it('knows files by name, kind and media type; only a video may carry a query', () => {
  expect(isVideoFile(file('clip.mp4?token=1'))).toBe(true);
  expect(isImageFile(file('a.png?token=1'))).toBe(false);
  expect(isImageFile(file('shot', { mediaType: 'image/png' }))).toBe(true);
  const labels = ['Makefile', 'report.final.PDF', 'a.csv', 'a.key', 'a.tar', 'a.mov'].map((name) => fileKindLabel(file(name), EN_STRINGS));
  expect(labels).toEqual(['File', 'Document', 'Spreadsheet', 'Presentation', 'Archive file', 'Video']);
});

describe('what a run produced', () => {
  // The failed step ends at 5. One that began at 2 ran beside it and replaces nothing, while one
  // that began at 5 counts as a retry and removes the failure.
  it('keeps a failed picture until a later try', () => {
    const image = { count: 1, aspect: '1:1', etaMs: 1000 };
    const failed = step([], { image, status: 'error', startedAt: 1, endedAt: 5 });
    const beside = step(['a.png'], { image, startedAt: 2, endedAt: 6 });
    const again = step(['b.png'], { image, startedAt: 5, endedAt: 9 });
    expect([producedFiles([failed, beside]), producedFiles([failed, again])].map((steps) => steps.map(({ status }) => status))).toEqual([
      ['error', 'ok'],
      ['ok'],
    ]);
  });

  // No answer is passed, so the fallback for written texts is not tried and notes.md stays hidden.
  // "contacts.xlsx" begins like a scratch name but is spared as finished work, whereas a scratch
  // folder hides even a PDF or an index page.
  it.each([
    ['out/report.pdf', true],
    ['report.pdf', true],
    ['contacts.xlsx', true],
    ['site/index.html', true],
    ['out/film.mp4', true],
    ['tmp/report.pdf', false],
    ['tmp/index.html', false],
    ['frames/f001.png', false],
    ['.cache/x.mp4', false],
    ['scene_03.mp4', false],
    ['notes.md', false],
    ['out/build.js', false],
    ['data.json', false],
    ['song.mp3', false],
  ])('%s: %s', (name, shown) => expect(namesOf(producedFiles([step([name])]))).toEqual(shown ? [name] : []));

  // The mark "out/notes.md" also matches plain "notes.md". Once anything is marked, report.pdf
  // needs a mention in the answer, but index.html passes by an earlier rule. config.json stays out
  // although it is both marked and named, because the check for files that never show comes first.
  it('follows what the agent named as its results, except files that never show', () => {
    const steps = [step(['notes.md', 'report.pdf', 'index.html', 'config.json'])];
    const marked = markedDeliverables([step(['out/notes.md', 'config.json'], { name: 'deliverables' })]);
    expect(namesOf(producedFiles(steps, 'All done.', marked))).toEqual(['notes.md', 'index.html']);
    expect(namesOf(producedFiles(steps, 'See report.pdf and config.json', marked))).toEqual(['notes.md', 'report.pdf', 'index.html']);
  });

  it('shows a file that the answer names', () => {
    expect(namesOf(producedFiles([step(['song.mp3', 'other.mp3'])], 'The tune is in song.mp3.'))).toEqual(['song.mp3']);
  });

  // Unnamed texts are tried only when nothing else was found, and up to three of them: four give
  // none. A mention brings notes.md in beside the report, but does not help a script such as
  // plot.py.
  it('shows a text that is all the turn made, but none of many, and none beside other results', () => {
    const shown = (names: string[], answer = 'Here it is.') => namesOf(producedFiles([step(names)], answer));
    expect(shown(['poem.txt'])).toEqual(['poem.txt']);
    expect(shown(['a.md', 'b.md', 'c.md', 'd.md'])).toEqual([]);
    expect(shown(['report.pdf', 'notes.md'])).toEqual(['report.pdf']);
    expect(shown(['report.pdf', 'notes.md'], 'The sources are in notes.md.')).toEqual(['report.pdf', 'notes.md']);
    expect(shown(['chart.svg', 'plot.py'], 'Drawn by plot.py: `chart.svg`.')).toEqual(['chart.svg']);
  });

  // The first step loses its only file to the later one and, having no picture pending, disappears
  // with it.
  it('shows a file once, where it was finished', () => {
    const steps = [step(['out/report.pdf']), step(['out/report.pdf', 'out/sheet.xlsx'])];
    expect(producedFiles(steps).map(({ files }) => files.map(({ name }) => name))).toEqual([['out/report.pdf', 'out/sheet.xlsx']]);
  });

  // a.png comes from a step that generated no image, so it is left out. The failure has no later
  // retry and keeps its place; the last step succeeded without files and is dropped.
  it('keeps the place of pictures that failed, and of generated pictures only', () => {
    const image = { count: 1, aspect: '1:1', etaMs: 1 };
    const steps = [step(['a.png']), step(['b.png'], { image }), step([], { image, status: 'error' }), step([], { image })];
    expect(producedFiles(steps).map(({ id }) => id)).toEqual([steps[1]!.id, steps[2]!.id]);
  });
});

// The run begins at 1000. a.png counts from its step's end, 3000 - 1000 = 2000, and its second
// appearance is skipped. b.png has no end time, so its start is used: 4000 - 1000 = 3000. The PDF
// and the step that hands over results add nothing.
it('lists the pictures of a run once each, with their time since it began', () => {
  const steps = [
    step(['a.png'], { startedAt: 1_000, endedAt: 3_000 }),
    step(['a.png', 'b.png', 'c.pdf'], { startedAt: 4_000 }),
    step(['d.png'], { name: 'deliverables' }),
  ];
  expect(capturesOf(steps, ({ name }) => name).map(({ file: { name }, at }) => [name, at])).toEqual([
    ['a.png', 2_000],
    ['b.png', 3_000],
  ]);
});
