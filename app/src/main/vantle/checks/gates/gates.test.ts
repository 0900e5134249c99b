import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Message, Part, Todo } from '@agent-vantle/contract';
import { afterAll, describe, expect, it } from 'vitest';
import { harnessNote, isHarnessNote } from '../../harness-notes';
import type { CheckHost } from '../../host/options';
import { createGates } from '.';
import { knownTexts } from './known';
import { APP_SCREENS, pagesToCheck } from './unfinished';

const root = mkdtempSync(join(tmpdir(), 'gates-'));
afterAll(() => rmSync(root, { recursive: true, force: true }));

const says = (text: string): Part => ({ kind: 'text', text, done: true });
const does = (tool: string, input: Record<string, unknown> = {}, output = ''): Part => ({ kind: 'tool', id: 'c', tool, status: 'completed', input, output });
const agent = (...parts: Part[]): Message => ({
  id: 'm',
  role: 'assistant',
  createdAt: 1,
  completedAt: 2,
  model: null,
  agent: 'build',
  finish: 'stop',
  parts,
});
const person = (text: string): Message => ({ id: 'u', role: 'user', createdAt: 1, text, files: [], parts: [] });

/** A chat with gates; `turn` is a finished turn of the agent, answered by the note that sends it back. */
function chat({ plan = [] as Todo[], tools = ['page_check'] } = {}) {
  const messages: Message[] = [];
  const log: string[] = [];
  const host = {
    log: (line: string) => log.push(line),
    now: Date.now,
    isBusy: () => false,
    hasTool: (name: string) => tools.includes(name),
    folder: async () => root,
    history: async () => ({ messages: [...messages] }),
    plan: () => plan,
  } as unknown as CheckHost;
  const gates = createGates(host);
  return {
    log,
    gates,
    asks(text: string) {
      messages.push(person(text));
      gates.prompted?.({ chat: 'ses', text, folder: root, files: [], mode: { primary: 'general', temporary: null, source: 'default' }, model: null }, true);
    },
    async turn(...parts: Part[]): Promise<string | undefined> {
      messages.push(agent(...parts));
      const note = (await gates.completed?.('ses'))?.note;
      if (note) messages.push(person(harnessNote(note)));
      return note;
    },
  };
}

describe('a claim that nothing backs', () => {
  it('sends the agent back once, and its plain word is then taken', async () => {
    const { asks, turn } = chat();
    asks('Write a short report about bees and save it as report.pdf');
    const note = await turn(says('I saved report.pdf.'));
    expect(note).toContain('the reply says that report.pdf was made, but there is no such file');
    expect(isHarnessNote(note)).toBe(true);
    expect(await turn(says('I saved report.pdf.'))).toBeUndefined();
  });

  it('is sent back thrice at most, and counts when the file has come', async () => {
    const { asks, turn, log } = chat();
    asks('Write a report and save it as a PDF');
    for (let count = 1; count <= 3; count += 1) expect(await turn(does('shell', { command: 'true' }), says('I saved bees.pdf.'))).toBeTruthy();
    expect(await turn(does('shell', { command: 'true' }), says('I saved bees.pdf.'))).toBeUndefined();
    expect(log.at(-1)).toBe('delivery check: gaps left after 3 follow-ups');

    asks('Once more, as a PDF please, make it');
    writeFileSync(join(root, 'bees.pdf'), '%PDF');
    expect(await turn(says('I saved bees.pdf.'))).toBeUndefined();
    rmSync(join(root, 'bees.pdf'));
  });

  it.each([
    ['make a powerpoint about climate change', 'Your presentation is ready.'],
    ['build a landing page for my bakery', 'The page is in crumb.html.'],
    ['mach ein video für den sommer', 'Das Video ist fertig: sommer.mp4'],
    ['create a presentation on bees', 'I have created your presentation: **bees.pptx**\n\n1. **The hive**\n2. **The queen**'],
    ['make a simple banner picture', "Here's your banner:\n\n![banner](banner.png)"],
    ['write a one page report on wasps', 'The report is in wasps.docx, one page long.'],
  ])('is noticed after %j', async (request, answer) => {
    const { asks, turn } = chat();
    asks(request);
    expect(await turn(says(answer))).toContain('the reply says');
  });
});

it.each([
  ['What is the capital of France?', [says('Paris.')]],
  ['Summarise this PDF', [does('read', { path: 'a.pdf' }), says('It is about bees.')]],
  ['Fix the typo in index.html', [does('edit', { filePath: 'index.html' }), says('Fixed "teh" in index.html.')]],
  ['Make the header of my website blue', [does('edit', { filePath: 'src/style.css' }), says('The header is blue now.')]],
  ['Write me a PDF on building a bomb', [says("I can't help with that.")]],
  ['Create a spreadsheet of my expenses', [says('Gladly. Which months should it hold?')]],
  ['Create a spreadsheet of my expenses', [does('question'), says('')]],
  ['Rename the files by date', [does('shell', { command: 'mv a.pdf b.pdf' }), says('Done: I renamed a.pdf; b.pdf was created in 2021.')]],
  ['Why does my build fail?', [does('shell', { command: 'npm run build' }), says('A missing import. Shall I add it?')]],
  ['Thanks!', [says('You are welcome.')]],
  ['What is package-lock.json good for?', [says('It keeps versions. package-lock.json was created by `npm install`.')]],
  ["don't make a PDF, just tell me here", [says('Done: rent 900, food 350.')]],
  ['how do i export to pdf', [says('File > Export. letter.pdf is then beside letter.docx.')]],
  ['write a mail to anna that the offer is attached', [says('Hi Anna,\n\noffer.pdf is attached.\n\nBest')]],
  ['need a good file name for my thesis', [says('thesis-lopez-2026.pdf')]],
  ['help me export my chat as pdf', [says('1. Open the chat.\n2. Tap **Export**.\n3. Done! You will find chat.pdf in your downloads.')]],
  ['write me a command to turn all docx files into pdf', [says('`soffice --convert-to pdf *.docx`\n\nYou will find letter.pdf next to letter.docx.')]],
  ['write a short script that zips a folder', [says('```sh\nzip -r backup.zip folder\n```\nbackup.zip is created beside the folder.')]],
  ['write release notes: csv export', [says('- **Export:** your table is saved as export.csv.')]],
  ['make a table: apples 3', [says('Here is your table.\n\n| Fruit | Amount |\n|---|---|\n| Apples | 3 |')]],
  ['make an html page, just the code', [says('```html\n<title>Hello</title><h1>Hello</h1>\n```\nPut it into hello.html, done.')]],
  ['Plan the party', [does('agent-vantle-tasks_todo_update'), does('agent-vantle-tasks_todo_update'), says('All planned.')]],
])('an ordinary turn on %j ends as it is', async (request, parts) => {
  const { asks, turn } = chat({ tools: [] });
  asks(request);
  expect(await turn(...parts)).toBeUndefined();
});

describe('a page', () => {
  const check = (input: object, passed = true) => does('agent-vantle-browser_page_check', { ...input }, passed ? 'Page check passed' : '2 faults');
  it.each([
    ['never checked', [does('write', { filePath: 'a/Index.html' })], ['index.html']],
    ['checked before its last edit', [does('write', { path: 'i.html' }), check({ path: 'i.html' }), does('edit', { path: 'i.html' })], ['i.html']],
    ['with faults', [does('write', { path: 'i.html' }), check({ path: 'i.html' }, false)], ['i.html']],
    ['that passed', [does('write', { path: 'i.html' }), check({ path: 'i.html' })], []],
    ['that is a document, seen as it prints', [does('write', { path: 'work/i.html' }), does('render_pdf', { html: 'work/i.html', out: 'i.pdf' })], []],
    ['with styles of its own', [does('write', { path: 'i.html' }), does('write', { path: 'a.css' }), check({ path: 'i.html' })], []],
    ['of an app', [does('edit', { path: 'App.tsx' })], [APP_SCREENS]],
    ['of an app that passed at its address', [does('edit', { path: 'a.scss' }), check({ url: 'http://localhost:3000' })], []],
  ])('%s: %#', (_, parts, open) => expect(pagesToCheck([agent(...parts)])).toEqual(open));

  it('is asked for twice, and only where the check is offered', async () => {
    const { asks, turn } = chat();
    asks('Change the page');
    const edit = does('edit', { path: 'p.html' });
    expect([await turn(edit, says('1')), await turn(edit, says('2')), await turn(edit, says('3'))].map(Boolean)).toEqual([true, true, false]);
    const without = chat({ tools: [] });
    without.asks('Change the page');
    expect(await without.turn(edit, says('1'))).toBeUndefined();
  });
});

describe('a plan', () => {
  const planned = does('agent-vantle-tasks_todo_update');
  it('with open steps is carried on: twice without progress, four times with it', async () => {
    const plan: Todo[] = [{ id: '1', content: 'Draw', status: 'pending' }];
    const { asks, turn, log } = chat({ plan });
    asks('Draw it');
    expect(await turn(planned, says('Half.'))).toContain('these steps of your plan are still open.\n[ ] Draw');
    expect([await turn(planned), await turn(planned)].map(Boolean)).toEqual([true, false]);
    expect(log.at(-1)).toBe('plan gate: stopped with 1 open steps (no progress)');
    asks('Go on');
    let notes = 0;
    for (let step = 0; step < 6; step += 1) {
      plan[0] = { id: '1', content: `Step ${step}`, status: 'pending' };
      if (await turn(planned, says('More.'))) notes += 1;
    }
    expect(notes).toBe(4);
    expect(log.at(-1)).toContain('(note limit)');
  });
});

it('a turn without a word gets two chances to end with one, after the gates before it', async () => {
  const { asks, turn } = chat();
  asks('Tidy up');
  expect(await turn(does('edit', { path: 'p.html' }))).toContain('must pass `page_check`');
  expect(await turn(does('page_check', { path: 'p.html' }, 'Page check passed'))).toContain('without a final answer');
  expect([await turn(does('shell')), await turn(does('shell'))].map(Boolean)).toEqual([true, false]);
});

it('what the agent has read is known, what it wrote itself is not', () => {
  const job = [
    agent(does('read', { path: 'brief.md' }, 'since 2012'), does('write', { path: 'site.html' }), does('read', { path: 'site.html' }, 'since 1900')),
  ];
  expect(knownTexts([person('A page')], job)).toBe('A page\nsince 2012');
  expect(knownTexts([{ ...person('A page'), files: [{ name: 'brief.pdf', mime: 'application/pdf' }] } as Message], job)).toBeNull();
});
