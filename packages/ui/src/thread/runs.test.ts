/*
 * Pins down how a thread's rows become what is on screen and how a run of steps is put into words.
 * Small builders make rows, threadItems or stretches arranges them, and the result is reduced to
 * short strings or tuples that can be compared at a glance. The second half sends runs through
 * countedSteps, runState and runLabel in the order the label needs them, then checks the grouping
 * of reads and the writing of times.
 */
import { describe, expect, it } from 'vitest';
import type { RowStatus, ToolRow, UiRow } from '../rows';
import { EN_STRINGS } from '../strings';
import { countedSteps, runLabel, runState } from './activity-card';
import { clock } from './clock';
import { type RunRow, threadItems } from './runs';
import { exploredList, groupReads } from './step-list';
import { stretches } from './stretches';

/**
 * A finished shell step without files unless more says otherwise; more is spread last, so it wins
 * over each default.
 */
const tool = (id: string, name = 'shell', more: Partial<ToolRow> = {}): ToolRow => ({ kind: 'tool', id, name, status: 'ok', summary: '', files: [], ...more });
/**
 * The text defaults to the id, so most cases need only a name for the row.
 */
const says = (id: string, text = id, streaming = false): UiRow => ({ kind: 'assistant', id, text, streaming });
const thinks = (id: string): UiRow => ({ kind: 'reasoning', id, text: id, streaming: false });
const person = (id: string): UiRow => ({ kind: 'user', id, text: id, images: [] });
/**
 * Without stays, this is the kind of line that shows only at the end; cases that need a lasting
 * one add stays: true.
 */
const system = (id: string): UiRow => ({ kind: 'system', id, message: id });

/** Each item in short: a run as its rows' ids in brackets, an answer with the steps whose files it shows. */
const shown = (rows: UiRow[], isEnd = true) =>
  threadItems(rows, isEnd).map((item) => {
    // 'deferred' means the run leaves its files to an answer. A run without it keeps them, as when
    // the turn ends with a step.
    if (item.kind === 'run') return `${item.deferFiles ? 'deferred ' : ''}[${item.rows.map(({ id }) => id).join(' ')}]`;
    // The steps listed after the arrow are rows, not files: the builder gives them an empty files
    // list and they are still expected here.
    return item.kind === 'answer' && item.outputs.length > 0 ? `${item.row.id} <- ${item.outputs.map(({ id }) => id).join(' ')}` : item.row.id;
  });

describe('rows on screen', () => {
  // Each case is a title, the rows in thread order and the expected short forms. 'answer <- a b'
  // says that the answer shows the files of steps a and b.
  it.each<[string, UiRow[], string[]]>([
    ['text before a step belongs to the work once the step arrives', [person('p'), says('n'), tool('a')], ['p', '[n a]']],
    ['it shows while it streams', [person('p'), says('n', 'n', true)], ['p', 'n']],
    [
      'steps, thoughts and narration between them are one run, and its files stand under the answer',
      [person('p'), thinks('r1'), tool('a'), says('n'), thinks('r2'), tool('b'), says('answer')],
      ['p', 'deferred [r1 a n r2 b]', 'answer <- a b'],
    ],
    ['what follows the last step stands alone', [tool('a'), thinks('r'), says('answer', 'answer', true)], ['[a]', 'r', 'answer']],
    [
      'an answer that was cut off stays when the agent goes on',
      [person('p'), tool('a'), says('first half'), system('stopped'), system('restarted'), says('second half')],
      ['p', 'deferred [a]', 'first half', 'stopped', 'restarted', 'second half <- a'],
    ],
    [
      'what is handed over along with the answer adds to its files',
      [person('p'), tool('a'), says('answer'), tool('b', 'deliverables')],
      ['p', 'deferred [a]', 'answer <- a b', 'deferred [b]'],
    ],
    [
      'an answer that stands keeps its place when more is done for it',
      [person('p'), tool('a'), { ...says('answer'), stands: true } as UiRow, tool('b')],
      ['p', 'deferred [a]', 'answer <- a b', 'deferred [b]'],
    ],
    ['a turn that ends with a step keeps its files', [person('p'), says('n'), tool('a')], ['p', '[n a]']],
    ['a line that stays parts the steps', [tool('a'), { ...system('resumed'), stays: true } as UiRow, tool('b')], ['[a]', 'resumed', '[b]']],
    [
      'what was said before a line that stays shows above it',
      [says('n'), { ...system('resumed'), stays: true } as UiRow, tool('a'), says('answer')],
      ['n', 'resumed', 'deferred [a]', 'answer <- a'],
    ],
    ['a line of the application shows only at the end', [tool('a'), system('stopped'), person('p'), tool('b'), system('again')], ['[a]', 'p', '[b]', 'again']],
  ])('%s', (_, rows, expected) => expect(shown(rows)).toEqual(expected));

  it('hides the application’s line also where a stretch ends before the thread does', () => {
    // The same row would show with isEnd left true, as the thread would end with it; false says
    // that more follows.
    expect(shown([tool('a'), system('stopped')], false)).toEqual(['[a]']);
  });

  it('cuts the thread into stretches that neither later nor earlier rows change', () => {
    // Even places are the person's and odd ones are answers, so a stretch of 20 rows holds ten
    // whole turns.
    const rows = Array.from({ length: 45 }, (_, index) => (index % 2 ? says(`a${index}`) : person(`p${index}`)));
    const parts = stretches(rows, 'p0');
    // 45 rows make two stretches of 20 and a rest of 5, and each begins with a person's row, never
    // in the middle of a turn.
    expect(parts.map(({ number, rows }) => [number, rows[0]!.id, rows.length])).toEqual([
      [0, 'p0', 20],
      [1, 'p20', 20],
      [2, 'p40', 5],
    ]);
    // One more row may change only the last stretch, so the first two have to come out equal.
    expect(stretches([...rows, person('new')], 'p0').slice(0, 2)).toEqual(parts.slice(0, 2));
    // What was read first began in the middle of a turn.
    const later = stretches(rows, 'a21');
    // Numbers count from the stretch that holds the given row. a21 lies in the one that starts
    // with p20, so that is 0 and the one before it -1; rows loaded above therefore don't renumber
    // those below.
    expect(later.map(({ number, rows }) => [number, rows[0]!.id])).toEqual([
      [-1, 'p0'],
      [0, 'p20'],
      [1, 'p40'],
    ]);
  });
});

describe('a run in words', () => {
  // Joins state and label into one string, so a case checks both. live says whether the run is
  // still going on.
  const words = (rows: RunRow[], live: boolean, waiting: 'approval' | 'input' | null = null) => {
    const steps = countedSteps(rows);
    const run = runState(steps, live);
    const label = runLabel({
      run,
      rows,
      steps,
      waiting,
      strings: EN_STRINGS,
      toolLabel: (name) => (name === 'app_step' ? 'Agent Vantle' : 'Ran a command'),
      activityLabel: () => 'Running a command',
    });
    return `${run.state}: ${label}`;
  };
  const failed = { status: 'error' as RowStatus };
  const runs = { status: 'running' as RowStatus };
  // The expected 'I look at first.' shows that the code in backticks is dropped and only the first
  // sentence is used.
  const note = says('n', 'I look at `src/a.ts` first. Then more.') as RunRow;

  // The words are worked out while the table is built, before any case runs. A step still marked
  // running in a run that isn't live counts as stopped. A failure followed by a success ends as
  // done, a refused step isn't named, and waiting for the person wins over the current activity.
  it.each<[string, string]>([
    [words([tool('a', 'shell', runs)], true), 'running: Running a command'],
    [words([tool('a'), note, tool('b', 'shell', runs)], true), 'running: I look at first.'],
    [words([tool('a', 'shell', runs)], true, 'approval'), 'running: Needs your approval'],
    [words([tool('a', 'shell', runs)], true, 'input'), 'running: Needs your input'],
    [words([tool('a', 'shell', runs)], false), 'error: Stopped: Ran a command'],
    [words([tool('a', 'shell', failed), tool('b', 'shell', failed)], false), 'error: Stopped: Ran a command'],
    [words([tool('a', 'shell', failed), tool('b', 'read')], false), 'done: Ran a command, read files'],
    [words([tool('a', 'shell', { ...failed, refused: 'denied' }), tool('b', 'read')], false), 'done: Read files'],
    [words([tool('a', 'app_step', { summary: 'Notion connected' })], false), 'done: Notion connected'],
    [words([tool('a', 'app_step', failed)], false), 'error: Stopped: Agent Vantle'],
  ])('%s', (words, expected) => expect(words).toBe(expected));

  it('gathers finished reads that follow each other', () => {
    const reads = Array.from({ length: 8 }, (_, index) => tool(`r${index}`, 'read', { summary: `src/file${index}.ts` }));
    const rows = [...reads, tool('f', 'read', failed), tool('g', 'glob'), note, tool('h', 'grep')] as RunRow[];
    // The eight finished reads form one group. The failed read, the glob, the note and the grep
    // each stand alone, and the note keeps glob and grep apart.
    expect(groupReads(rows).map((group) => group.length)).toEqual([8, 1, 1, 1, 1]);
    // Six names are written out and the rest counted: 8 files give six names and +2. The folders
    // are dropped.
    expect(exploredList(reads, () => '')).toBe('file0.ts, file1.ts, file2.ts, file3.ts, file4.ts, file5.ts +2');
  });

  it('writes times', () => {
    // Negative time is held at 0, and parts of a second are cut off: 5,999 ms is 5s. 3,725 s is 1
    // h 2 min 5 s; from an hour on the seconds go and the minutes get two digits.
    expect([-5, 5_999, 185_000, 3_725_000].map(clock)).toEqual(['0s', '5s', '3m 5s', '1h 02m']);
    document.documentElement.lang = 'ru';
    // The language comes from the document. \s accepts whichever kind of space stands between
    // number and unit.
    expect(clock(185_000)).toMatch(/^3\sмин 5\sс$/);
    // Put back, since the document is shared with whatever runs after this in the file.
    document.documentElement.lang = '';
  });
});
