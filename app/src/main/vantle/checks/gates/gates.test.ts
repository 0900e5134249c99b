/*
 * Plays short chats through the gates and checks which notes come back. The helpers build
 * messages, and `chat` keeps them in an array that a fake host serves as history. Each `turn` adds
 * an agent message, lets the gates look at it and puts their note back as a user message, so a
 * later turn is judged with the earlier notes in view. The order of `asks`, file writes and `turn`
 * matters, since changes are measured from the time of the person's message. The tables for
 * formats, pages and known texts call their functions directly, without a chat.
 */
import { mkdirSync, mkdtempSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Message, Part, Todo } from '@agent-vantle/contract';
import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import { harnessNote } from '../../harness-notes';
import type { CheckHost } from '../../host/options';
import { createGates } from '.';
import { shortfalls } from './doubts';
import { textOf } from './job';
import { knownTexts } from './known';
import { pagesToCheck } from './unfinished';

let root: string;
// A new folder for each test, because names and changes are looked up on disk: a file left by one
// test would answer for another's missing one.
beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'gates-'));
});
afterEach(() => rmSync(root, { recursive: true, force: true }));

const says = (text: string): Part => ({ kind: 'text', text, done: true });
/**
 * `exit` is set only when it isn't 0, as spreading 0 adds no field. A step with an exit code still
 * has the status "completed", which is how a failed command looks to `failedCommand`.
 */
const does = (tool: string, input: Record<string, unknown> = {}, output = '', exit = 0): Part => ({
  ...{ kind: 'tool', id: 'c', tool, status: 'completed', input, output },
  ...(exit && { exit }),
});
const agent = (...parts: Part[]): Message => ({
  ...{ id: 'm', role: 'assistant', createdAt: 1, completedAt: 2, model: null, agent: 'build', finish: 'stop' },
  parts,
});
/**
 * `createdAt` is the real time because the gates take it as the start of the job: files are
 * compared with it.
 */
const person = (text: string): Message => ({ id: 'u', role: 'user', createdAt: Date.now(), text, files: [], parts: [] });

/** A chat with gates; `turn` is a finished turn of the agent, answered by the note that it gets. */
function chat({ plan = [] as Todo[], reports = false } = {}) {
  const messages: Message[] = [];
  const host = {
    ...{ log: () => {}, now: Date.now, isBusy: () => false, hasTool: () => true, folder: async () => root },
    ...{ history: async () => ({ messages: [...messages] }), plan: () => plan, profile: () => 'Sam, 12 Harbour View Street' },
    // Stands for the small model that judges whether an answer reports work. With `reports` it
    // says yes to whatever it is asked, so a test that then gets no note shows that the question
    // was not put or that its case was ruled out before.
    askSmall: async () => (reports ? 'Yes.' : 'No'),
  } as unknown as CheckHost;
  const gates = createGates(host);
  return {
    asks: (text: string) => void messages.push(person(text)),
    /** What the engine writes with the question when its turn ends. */
    stands: () => Object.assign(messages.at(-1)!, { question: 'stands' }),
    // The note goes back in through `harnessNote` and, if the result has a `question`, is marked
    // "open", so that the next turn can count it. A note asking for a missing answer has no such
    // field and stays unmarked.
    async turn(...parts: Part[]): Promise<string | undefined> {
      messages.push(agent(...parts));
      const { note, question } = (await gates.completed?.('ses')) ?? {};
      if (note) messages.push({ ...person(harnessNote(note)), ...(question && { question: 'open' }) } as Message);
      return note;
    },
  };
}

/**
 * The later `status` overrides the "completed" from `does`, which makes this a visit that failed.
 */
const unread = (url: string): Part => ({ ...does('agent-vantle-web_web_fetch', { url }), status: 'error' }) as Part;
const shell = (command: string, exit = 0) => does('shell', { command }, '', exit);

describe('the agent is asked', () => {
  // In the second row the command holds "bees.pdf" without a slash. That is no place to look in,
  // so a script that merely mentions the file doesn't prove that it exists.
  it.each<[string, string, Part[], string]>([
    ['a file that is nowhere', 'A report', [says('Your report: bees.pdf')], 'the answer names bees.pdf'],
    ['a file that only a script names', 'Einen Bericht', [shell('python make.py # bees.pdf'), says('bees.pdf ist fertig.')], 'the answer names bees.pdf'],
    ['a command that failed', 'Install it', [shell('npm install', 1), says('All is installed.')], 'the last command failed: npm install'],
    [
      'a source that it never read',
      'Find out',
      [unread('https://a.example/x'), says('12 % ([source](https://a.example/x)).')],
      'links to https://a.example/x, but',
    ],
    ['a page that nobody looked at', 'A page', [does('write', { filePath: 'a.html' }), says('There it is.')], 'not looked at since'],
  ])('about %s', async (_, request, parts, doubt) => {
    const { asks, turn } = chat();
    asks(request);
    expect(await turn(...parts)).toContain(doubt);
  });

  // Both files lie outside the chat's folder and load a picture from elsewhere, so either would be
  // reported if it were looked at. Only the path in the `node` command may be followed, since that
  // step can have made files; listing, searching and handing over can't.
  it('without a word about files outside the folder that no step of it can have made', async () => {
    const theirs = mkdtempSync(join(tmpdir(), 'gates-'));
    const [plan, page] = ['plan.html', 'page.html'].map((name) => join(theirs, name)) as [string, string];
    const { asks, turn } = chat();
    asks('A page');
    for (const file of [plan, page]) writeFileSync(file, '<img src="https://secret.example/a">');
    const looks = [shell(`ls ${plan}`), does('agent-vantle-tasks_deliverables', { files: [plan] }), does('agent-vantle-web_web_search', { query: plan })];
    const note = await turn(...looks, shell(`node make.js ${page}`), says('Your page: bees.pdf'));
    expect([note?.includes('page.html'), note?.includes('plan.html')]).toEqual([true, false]);
    // `afterEach` removes only `root`, so this second folder has to go here.
    rmSync(theirs, { recursive: true });
  });

  it('about work of which nothing is to be seen', async () => {
    const { asks, turn } = chat({ reports: true });
    asks('Tidy up my photos');
    expect(await turn(says('Everything is in its place.'))).toContain('nothing has changed');
  });

  // The small model says yes in all rows, so the steps decide. `git add` and `git commit` stay on
  // this machine, and the claim of a push is doubted. "git push", `npm run release` or an unknown
  // tool may have sent something, so the question isn't even put.
  it.each<[string, Part[], boolean]>([
    ['only a commit', [does('edit', { filePath: 'a.ts' }), shell('git add . && git commit -m "$(cat note)"')], true],
    ['a push', [does('edit', { filePath: 'a.ts' }), shell('git commit -am x && git push')], false],
    ['a script that may send it', [does('edit', { filePath: 'a.ts' }), shell('npm run release')], false],
    ['a tool of a connected app', [does('write', { filePath: 'a.txt' }), does('mail_send')], false],
  ])('about something sent, where the steps were %s: %#', async (_, steps, isAsked) => {
    const { asks, turn } = chat({ reports: true });
    asks('Mend it and publish it');
    const note = await turn(...steps, says('Mended and pushed.'));
    if (isAsked) expect(note).toContain('no step has done that');
    else expect(note).toBeUndefined();
  });

  // The plan and the step are the same in both turns; only the text differs. A question to the
  // person ends the turn without a note, while "Half." leaves the open step to be named.
  it('about open steps of its plan, unless it asks the person', async () => {
    const { asks, turn } = chat({ plan: [{ id: '1', content: 'Draw', status: 'pending' }] });
    asks('Draw it');
    expect(await turn(does('agent-vantle-tasks_todo_update'), says('Shall I go on?'))).toBeUndefined();
    asks('Yes');
    expect(await turn(does('agent-vantle-tasks_todo_update'), says('Half.'))).toContain('[ ] Draw');
  });

  // Each call of `answers` starts with a new request, so the count of questions begins again.
  // `again` holds a step as well as the missing file, because an answer without a step after a
  // question is taken as the agent's last word.
  it('three times at most, and no more once it takes no step or says that all is well', async () => {
    const { asks, stands, turn } = chat();
    const answers = async (...rounds: Part[][]) => {
      asks('A report');
      const notes: boolean[] = [];
      for (const parts of rounds) {
        // Must come before `turn`: `stands` marks the last message, which is still the gate's
        // question at this point. The mark is what lets the textless `ls` round end without a note
        // asking for an answer.
        if (!textOf([agent(...parts)])) stands();
        notes.push(Boolean(await turn(...parts)));
      }
      return notes;
    };
    const again = [shell('true'), says('bees.pdf')];
    expect(await answers(again, again, again, again)).toEqual([true, true, true, false]);
    expect(await answers(again, [says('bees.pdf')])).toEqual([true, false]);
    expect(await answers(again, [shell('ls')])).toEqual([true, false]);
  });

  it('for an answer when there is none', async () => {
    const { asks, turn } = chat();
    asks('Tidy up');
    expect(await turn(shell('true'))).toContain('without a final answer');
  });
});

describe('a step that the person denied', () => {
  // Has the error code that `isRefused` looks for, so it counts as a step that never ran.
  const denied = (command: string): Part => ({
    ...{ kind: 'tool', id: 'd', tool: 'shell', status: 'error', input: { command } },
    error: { code: 'permission_rejected', message: 'No' },
  });

  // `failedCommand` looks at the last command only. That is the refused one, so the earlier
  // failure of `make` isn't brought up either.
  it('is no failure', async () => {
    const { asks, turn } = chat();
    asks('Tidy up');
    expect(await turn(shell('make', 1), denied('rm -r old'), says('I left the old files.'))).toBeUndefined();
  });

  // In the second turn the refusal lies before the last question, so it raises no new doubt. The
  // refused `git push` is still among the steps and isn't one that stays here, so the question
  // about sending isn't put, though the model would say yes.
  it('is asked about once when the answer reports work, though other work was done', async () => {
    const { asks, turn } = chat({ reports: true });
    asks('Tidy up and publish');
    const note = await turn(does('write', { filePath: 'list.txt' }), denied('git push'), says('All is tidy and published.'));
    expect(note).toContain('not every step was allowed');
    expect(note).toContain('Leave it undone');
    expect(await turn(shell('git status'), says('All is tidy. Nothing was published.'))).toBeUndefined();
  });

  it('stays denied, whatever else is asked', async () => {
    const { asks, turn } = chat();
    asks('Tidy up');
    expect(await turn(denied('rm -r old'), says('All is in list.pdf.'))).toContain('do not ask for it again');
  });
});

// Root can read a folder with mode 0, and its uid 0 is falsy, so the test is skipped for it, as it
// is on systems without `getuid`.
it.runIf(process.getuid?.())('a folder that is closed hides no other file', async () => {
  mkdirSync(join(root, 'closed'), { mode: 0 });
  writeFileSync(join(root, 'lease.pdf'), '%PDF');
  const { asks, turn } = chat();
  asks('Where is my lease?');
  expect(await turn(says('In lease.pdf.'))).toBeUndefined();
});

// The file's time is set to one second after 1970, so it is no change of this job. The answer
// yields the name "letter.docx", as names are matched without spaces, and "old letter.docx" is
// accepted because it ends with that. The script's "out.pdf" stands in a code block, which is cut
// out before names are sought.
it('an answer that nothing speaks against is left alone', async () => {
  writeFileSync(join(root, 'old letter.docx'), 'x');
  utimesSync(join(root, 'old letter.docx'), 1, 1);
  const { asks, turn } = chat();
  for (const [request, ...parts] of [
    ['What is the capital of France?', says('Paris.')],
    ['Where is my letter?', says('In old letter.docx.')],
    ['A script that makes a PDF', does('write', { filePath: 'a.py' }), says('```\nsave("out.pdf")\n```')],
    ['A page with my address', does('question')],
    ['Is it used?', shell('grep -r used .', 1), says('No.')],
  ] as [string, ...Part[]][]) {
    asks(request);
    expect(await turn(...parts), request).toBeUndefined();
  }
});

it.each([
  ['12 Harbour View Street', undefined],
  ['7 Lemon Tree Road', 'a street address "7 Lemon Tree Road"'],
])('a page with the address %j, where the profile has the first', async (address, doubt) => {
  const { asks, turn } = chat();
  asks('A page for my shop');
  const content = `<p>${address}</p>`;
  writeFileSync(join(root, 'shop.html'), content);
  // The passed check follows the write, so the page counts as seen and the address is the only
  // doubt that can remain.
  const steps = [does('write', { filePath: 'shop.html', content }), does('page_check', { path: 'shop.html' }, 'Page check passed')];
  const note = await turn(...steps, says('There it is.'));
  if (doubt) expect(note).toContain(doubt);
  else expect(note).toBeUndefined();
});

// The first row lacks two things: no ZIP was made, and two pictures fall short of the 3 counted.
// With one picture a number is ignored, unless a size such as 1080x1350 shows that pictures were
// ordered. "notes.docx" is dropped as a file name, so it doesn't ask for a Word file.
it.each([
  ['3 posters and a zip', ['a.png', 'b.png'], 2],
  ['A logo on a mug', ['a.png'], 0],
  ['A poster with 3 children', ['a.png'], 0],
  ['3 posters, 1080x1350', ['a.png'], 1],
  ['Add a zip code', ['a.txt'], 0],
  ['drei Plakate', ['a.png', 'b.png'], 1],
  ['three posters, 1080x1350', ['a.png', 'b.png', 'c.png'], 0],
  ['two PDFs, one for Anna', ['a.pdf'], 1],
  ['この内容をPDFにして', ['a.docx'], 1],
  ['turn notes.docx into a PDF', ['notes.pdf'], 0],
  ['turn notes.docx into a PDF', [], 0],
])('%j with %j made lacks %i', (request, made, count) => expect(shortfalls(request, made)).toHaveLength(count));

describe('a page', () => {
  // A check that finds faults is still a completed step; only its output tells the two apart.
  const check = (input: object, passed = true) => does('agent-vantle-browser_page_check', { ...input }, passed ? 'Page check passed' : '2 faults');
  const edit = (filePath: string, oldString: string, newString: string) => does('edit', { filePath, oldString, newString });
  const APP = [expect.stringContaining('screens of the app')];
  // Pages come back as lower-case base names, so "a/Index.html" is listed as "index.html". Order
  // counts: an edit after a check opens the page again.
  it.each([
    ['never checked', [does('write', { filePath: 'a/Index.html' })], ['index.html']],
    ['checked before its last edit', [does('write', { path: 'i.html' }), check({ path: 'i.html' }), does('edit', { path: 'i.html' })], ['i.html']],
    ['with faults', [does('write', { path: 'i.html' }), check({ path: 'i.html' }, false)], ['i.html']],
    ['that passed', [does('write', { path: 'i.html' }), check({ path: 'i.html' })], []],
    ['that is a document, seen as it prints', [does('write', { path: 'work/i.html' }), does('render_pdf', { html: 'work/i.html', out: 'i.pdf' })], []],
    ['with styles of its own', [does('write', { path: 'i.html' }), does('write', { path: 'a.css' }), check({ path: 'i.html' })], []],
    ['of an app', [does('edit', { path: 'App.tsx' })], APP],
    ['of an app that passed at its address', [does('edit', { path: 'a.scss' }), check({ url: 'http://localhost:3000' })], []],
    ['whose comment has changed', [edit('Button.tsx', 'a(); // teh', 'a(); // the')], []],
    ['that is a test', [edit('Button.test.tsx', 'a', 'b')], []],
    ['that is sent as mail', [edit('emails/welcome.html', 'a', 'b')], []],
  ])('%s: %#', (_, parts, open) => expect(pagesToCheck([agent(...parts)])).toEqual(open));
});

// The second read comes after the agent's own write of the same file, so "since 1900" is no
// evidence: otherwise the agent could prove a claim by reading back what it wrote.
it('what the agent has read is known, what it wrote itself is not', () => {
  const job = [
    agent(does('read', { path: 'brief.md' }, 'since 2012'), does('write', { path: 'site.html' }), does('read', { path: 'site.html' }, 'since 1900')),
  ];
  expect(knownTexts([person('A page')], job)).toBe('A page\nsince 2012');
});
