import type { FilmFault, Session, StepLine } from '@agent-vantle/contract';
import { HOST_ERRORS, RELAY_SENTENCES } from '@agent-vantle/contract';
import type { ThreadRow } from '@agent-vantle/ui/rows';
import { describe, expect, it } from 'vitest';
import { answer, ended, person, says, step } from './dev/fixtures/recording';
import { allowance, basename, formatDate, greeting, groupByFolder, groupSessions, versionsBehind } from './format';
import { repeatedDetail, turnFlags } from './health';
import { hostErrorText } from './host-errors';
import { createLookup } from './i18n/lookup';
import { imageEta, recordImageRun } from './images';
import { gatewayErrorText, stepLabel, toolLabel, withStepLines } from './step-words';

describe('translation', () => {
  const root = { lang: '', dir: '' };
  const catalogs = { ar: { Stop: 'قف', Empty: '' }, de: { '{n} of {total}': '{n} von {total}' }, 'pt-BR': {}, fr: {} };
  const { t, setLanguage, detectLanguage, language } = createLookup(catalogs, () => root);

  it('shows what the catalog has, else the English sentence', () => {
    setLanguage('ar');
    expect([t('Stop'), t('Empty'), t('constructor'), root.dir]).toEqual(['قف', 'Empty', 'constructor', 'rtl']);
    setLanguage('de');
    expect([t('{n} of {total}', { n: 2, total: 5 }), t('{x} left', { n: 1 }), root.dir]).toEqual(['2 von 5', '{x} left', 'ltr']);
    setLanguage('xx');
    expect([language(), root.lang]).toEqual(['en', 'en']);
  });

  it.each([
    [null, ['de-AT', 'fr'], 'de'],
    [null, ['en-GB', 'fr'], 'en'],
    [null, ['pt-PT'], 'pt-BR'],
    [null, ['zh-CN'], 'en'],
    ['ar', ['de'], 'ar'],
    ['xx', ['de'], 'de'],
    ['toString', [], 'en'],
  ])('chooses for %j and %j', (saved, system, id) => {
    expect(detectLanguage(saved, system)).toBe(id);
  });
});

describe('steps', () => {
  it.each([
    ['media_search', 'Reading the web'],
    ['agent-vantle-web_web_search', 'Reading the web'],
    ['media_generate', 'Generating images'],
    ['browser_page_check', 'Using the browser'],
    ['notion_list', ''],
  ])('%s running reads %j', (tool, label) => {
    expect(stepLabel(tool)).toBe(label);
  });

  it.each([
    [{ status: 'running', command: 'ls' }, 'Running a command'],
    [{ status: 'error', refused: 'denied' }, 'Denied'],
    [{ status: 'error', refused: 'skipped' }, 'Skipped'],
    [{ status: 'error' }, 'Ran a command'],
  ] as const)('labels a command with %j as "%s"', (step, label) => {
    expect(toolLabel('shell', step)).toBe(label);
  });

  it('labels a finished step', () => {
    expect([toolLabel('shell'), toolLabel('notion_create_page'), toolLabel('constructor')]).toEqual([
      'Ran a command',
      'Used notion create page',
      'Used constructor',
    ]);
  });

  const at = (minutes: number) => Date.UTC(2026, 0, 1, 12, minutes);
  const tool = (id: string, startedAt: number): ThreadRow => ({ kind: 'tool', id, name: 'read', status: 'ok', summary: '', files: [], startedAt });
  const approval = (more: Partial<StepLine>) =>
    ({
      at: at(2),
      kind: 'approval',
      action: 'webfetch',
      input: { url: 'https://www.a.example/x' },
      resources: [],
      decision: 'allowed',
      scope: 'site',
      mode: 'ask',
      automatic: false,
      ...more,
    }) as StepLine;

  it('stand among the application’s own lines by time', () => {
    const lines: StepLine[] = [
      approval({ decision: 'denied', scope: 'constructor' }),
      { at: at(1), kind: 'voice', conversationId: null, lines: [{ role: 'user', text: 'Hi' }] },
    ];
    const rows = withStepLines([tool('a', at(1)), tool('b', at(2)), tool('c', at(3))], lines);
    expect(rows.map(({ id }) => id)).toEqual(['a', `voice:${at(1)}:0`, 'b', `app-step:0:${at(2)}`, 'c']);
    expect(rows[3]).toMatchObject({ status: 'error', summary: expect.stringMatching(/^Read a\.example · Denied constructor · \d\d:\d\d/) });
  });

  it('stay with the turn that they were noted in', () => {
    const rows: ThreadRow[] = [tool('a', at(1)), { kind: 'user', id: 'next', text: 'Go on', images: [], at: at(3) }];
    const apps: StepLine = { at: at(2), kind: 'connectors', loaded: [{ id: 'a', name: 'A', tools: 1 }], empty: [], failed: [] };
    expect(withStepLines(rows, [approval({ at: at(2) })]).map(({ id }) => id)).toEqual(['a', `app-step:0:${at(2)}`, 'next']);
    expect(withStepLines(rows, [apps]).map(({ id }) => id)).toEqual(['a', 'next', `app-step:0:${at(2)}`]);
  });

  it.each(['system', 'error'] as const)('leave the last word to the end of the turn, here a row of kind %s', (kind) => {
    const rows: ThreadRow[] = [tool('a', at(1)), { kind, id: 'end', message: 'Stopped.' }];
    expect(withStepLines(rows, [approval({ at: at(2) })]).map(({ id }) => id)).toEqual(['a', `app-step:0:${at(2)}`, 'end']);
  });

  it.each<[StepLine, string]>([
    [{ at: 0, kind: 'connectors', loaded: [], empty: [], failed: [] }, 'No connected apps in this chat.'],
    [
      {
        at: 0,
        kind: 'connectors',
        loaded: [
          { id: 'a', name: 'A', tools: 1 },
          { id: 'b', name: 'B', tools: null },
        ],
        empty: [{ id: 'c', name: 'C' }],
        failed: [{ id: 'd', name: 'D', reason: 'gone' }],
      },
      'Connectors loaded: A (1 tools), B, C (no tools available). Not working: D (gone).',
    ],
  ])('tell of connectors', (line, text) => {
    expect(withStepLines([], [line])).toMatchObject([{ summary: text }]);
  });

  it('tell under an answer what is wrong with its film', () => {
    const faults: FilmFault[] = [['black', 5, 15.2], ['mute'], ['black', 60, 61]];
    const answer: ThreadRow = { kind: 'assistant', id: 'a', text: 'It is perfect.', streaming: false, at: at(1) };
    expect(withStepLines([answer], [{ at: at(2), kind: 'film', file: 'deliveries/film.mp4', faults, more: 2 }]).slice(1)).toMatchObject([
      {
        kind: 'system',
        message: 'Agent Vantle checked film.mp4 and found: black picture (00:05–00:15, 01:00–01:01), no sound, remarks in QA-HARNESS.md: 2.',
        stays: true,
      },
    ]);
  });
});

describe('failures', () => {
  it('of the relay and the host are worded when the whole sentence is known', () => {
    expect(gatewayErrorText(` ${RELAY_SENTENCES.signIn}\n`)).toBe('Your sign-in has expired. Sign in to keep working.');
    expect(gatewayErrorText(` ${RELAY_SENTENCES.signIn} Now.`)).toBe(` ${RELAY_SENTENCES.signIn} Now.`);
    expect(hostErrorText(` ${HOST_ERRORS.gone} `)).toBe(HOST_ERRORS.gone);
    expect(hostErrorText('ENOSPC: no space left on device, write')).toMatch(/^There is no space left on the disk/);
  });

  const failed = (file: string, line: number) =>
    step('shell', {}, '', { status: 'error', error: { code: 'x', message: `cannot read ${file} at line ${line}` } });

  it('of the same kind are counted without names or numbers', () => {
    const history = [person('Go'), answer(failed('/home/sam/a.txt', 4), failed('C:\\b.txt', 17), says('I was unable to read it.'))];
    expect(turnFlags(history)).toEqual(['repeated_failure', 'gave_up']);
    expect(repeatedDetail(history)).toBe('shell: cannot read <path> at line # \u00d72');
  });

  it.each([
    [[person('Go')], []],
    [[person('Go'), answer(says("I couldn't finish")), ended('interrupted')], ['interrupted']],
    [[person('Go'), answer(says(`\`\`\`ts\n${'x'.repeat(4_000)}\`\`\``))], ['pasted_file']],
  ])('flag a turn', (history, flags) => {
    expect(turnFlags(history)).toEqual(flags);
  });
});

describe('grouping', () => {
  const now = new Date(2026, 5, 15, 12).getTime();
  const midnight = new Date(2026, 5, 15).getTime();
  const session = (id: string, more: Partial<Session>): Session => ({
    id,
    directory: '',
    title: id,
    model: null,
    agent: 'build',
    createdAt: 0,
    updatedAt: 0,
    busy: false,
    ...more,
  });

  it('by age puts the borders into the newer group', () => {
    const chats = [
      session('today', { updatedAt: midnight }),
      session('week', { updatedAt: midnight - 7 * 86_400_000 }),
      session('old', { updatedAt: 1 }),
      session('pinned', { updatedAt: 1, pinned: true }),
    ];
    expect(groupSessions(chats, '', now).map(({ name, items }) => [name, items[0]!.id])).toEqual([
      ['Pinned', 'pinned'],
      ['Today', 'today'],
      ['Previous 7 days', 'week'],
      ['Older', 'old'],
    ]);
  });

  it('by folder lists a chat under the deepest folder, and empty folders only without a search', () => {
    const chats = [
      session('deep', { directory: 'c:/home/site/blog/x', updatedAt: 5 }),
      session('none', {}),
      session('own', { directory: 'D:\\else', updatedAt: 3 }),
    ];
    const connected = ['C:\\Home', 'C:\\Home\\Site', 'E:\\first', 'E:\\second'];
    expect(groupByFolder(chats, connected, '', 'win32').map(({ name, items }) => [name, items.length])).toEqual([
      ['Site', 1],
      ['else', 1],
      ['second', 0],
      ['first', 0],
      ['Home', 0],
      ['Other folders', 1],
    ]);
    expect(groupByFolder(chats, connected, ' DEEP ', 'win32').map(({ name }) => name)).toEqual(['Site']);
  });
});

it.each([
  ['1.4.2', '1.4.5', 3],
  ['1.4.9', '1.5.0', 2],
  ['1.5.0', '1.4.9', 0],
  ['1.4', '1.5.0', 0],
  ['1.4.2', '1.4.3-beta', 0],
])('%s is behind %s by %d', (running, offered, behind) => {
  expect(versionsBehind(running, offered)).toBe(behind);
});

it('words times, names and what is left', () => {
  expect([4, 5, 12, 18].map((hour) => greeting(new Date(2026, 0, 1, hour)))).toEqual(['Working late?', 'Good morning', 'Good afternoon', 'Good evening']);
  expect([basename('C:\\a\\b\\'), basename('/'), formatDate(''), formatDate('never')]).toEqual(['b', '/', '', '']);
  const window = (id: string, used: number, availablePercent?: number) => ({
    id,
    label: '',
    kind: '',
    used,
    limit: 100,
    resetsAt: null,
    ...(availablePercent === undefined ? {} : { availablePercent }),
  });
  expect(allowance({ windows: [window('weekly', 90), window('monthly', 10, 120)] }).left).toBe(100);
  expect(allowance({ windows: [window('weekly', 20), window('daily', 130)] }).left).toBe(0);
  expect(allowance({ windows: [] }).left).toBeNull();
});

it('learns how long images take from the last ten runs', () => {
  localStorage.clear();
  recordImageRun('draw', 1_000);
  recordImageRun('draw', 900_000);
  expect(imageEta('draw')).toBeUndefined();
  recordImageRun('draw', 2_000);
  expect(imageEta('draw')).toBe(3_000);
  for (let run = 1; run <= 10; run++) recordImageRun('draw', run * 10_000);
  expect(imageEta('draw')).toBe(80_000);
  expect(imageEta('constructor')).toBeUndefined();
});
