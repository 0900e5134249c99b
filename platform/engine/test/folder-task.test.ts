/*
 * Runs whole agent tasks in a real folder and checks that taking turns back undoes the agent's
 * work and keeps the person's. The scripted model calls tools and commands while the tests write
 * files as the person, as another chat or as a helper, then compare the disk with what the engine
 * reports. An undo has up to three calls: `preview` tells what would change, `stage` changes the
 * files, and `commit` settles the history with an `undone` record, which can itself be gone back
 * to. Several tests kill the engine in the middle and expect the folder to be whole afterwards.
 */
import { execFileSync } from 'node:child_process';
import { appendFileSync, existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { open } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import type { WireDiff } from '@agent-vantle/contract/wire';
import { GIT_HEAVY, onPosix } from '@agent-vantle/system/testing';
import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import { type Bench, resultOf, startBench, toolParts } from './harness';

let bench: Bench;
// A bench for each test, as many of them list the whole folder, and some kill the engine or rename
// its folder.
beforeEach(async () => {
  bench = await startBench();
});
afterEach(() => bench.close());

const at = (name: string) => join(bench.folder, name);
const read = (name: string) => readFileSync(at(name), 'utf8');

onPosix('carries a task of ten steps through: search, read, edit, test, ask, fix', async () => {
  // Two edits are needed. For price 2 and count 3 the sum is first 1 + 2 = 3, with the start value
  // mended 0 + 2 = 2, and with the count 2 × 3 = 6. The same test command therefore exits with 1,
  // 1 and 0.
  writeFileSync(at('price.js'), 'exports.total = (items) => items.reduce((sum, item) => sum + item.price, 1);\n');
  writeFileSync(
    at('price.test.js'),
    "const { total } = require('./price');\nrequire('node:assert').equal(total([{ price: 2, count: 3 }]), 6);\nconsole.log('passed');\n",
  );
  const chat = await bench.newChat();
  const test = { name: 'shell', input: { command: 'node price.test.js' } };
  const question = {
    question: 'Should the count matter?',
    header: 'Count',
    options: [
      { label: 'Yes, multiply', description: '' },
      { label: 'No', description: '' },
    ],
  };
  // One entry for each request of the turn. The second edit is a function, as its text depends on
  // the person's reply, which is the last message of that request.
  bench.model.say(
    {
      calls: [
        { name: 'glob', input: { pattern: '*.js' } },
        { name: 'grep', input: { pattern: 'reduce' } },
      ],
    },
    { calls: [{ name: 'read', input: { path: 'price.js' } }] },
    { calls: [test] },
    { calls: [{ name: 'edit', input: { path: 'price.js', oldString: ', 1)', newString: ', 0)' } }] },
    { calls: [test] },
    { calls: [{ name: 'question', input: { questions: [question] } }] },
    (asked) => ({
      calls: [
        {
          name: 'edit',
          input: {
            path: 'price.js',
            oldString: 'item.price',
            newString: String(asked.messages.at(-1)!.content).includes('Yes, multiply') ? 'item.price * item.count' : '0',
          },
        },
      ],
    }),
    { calls: [test] },
    { calls: [{ name: 'write', input: { path: 'docs/NOTES.md', content: 'Totals count every piece.\n' } }] },
    { text: 'The total is right now.' },
  );
  // Not awaited yet: the turn stands still at the question until the form is answered below.
  const end = bench.ask(chat, 'The totals are wrong. Mend them.');
  const { data } = await bench.frame('form.created');
  await bench.call('POST', `/api/session/${chat}/form/${data.form.id}/reply`, { answer: { [data.form.fields[0]!.key]: 'Yes, multiply' } });
  expect((await end).type).toBe('session.execution.succeeded');

  const tests = toolParts(await bench.messages(chat)).filter((part) => part.name === 'shell');
  expect(tests.map((part) => part.state.metadata?.exit)).toEqual([1, 1, 0]);
  expect(resultOf(tests[2])).toBe('passed');
  expect(read('docs/NOTES.md')).toContain('every piece');
  // Compares start and end of the chat, not the single edits: `price.js` was edited twice on the
  // same line and counts as one line added and one removed.
  const { body: diff } = await bench.call<WireDiff[]>('GET', `/api/session/${chat}/diff`);
  expect(diff.map(({ file, status, additions, deletions }) => [file, status, additions, deletions]).sort()).toEqual([
    ['docs/NOTES.md', 'added', 1, 0],
    ['price.js', 'modified', 1, 1],
  ]);
});

onPosix("takes back what tools and commands changed, and leaves the person's work and repository alone", async () => {
  writeFileSync(at('kept.txt'), 'original');
  writeFileSync(at('mine.txt'), 'mine');
  writeFileSync(at('.gitignore'), 'private/\n');
  // Name and address go in by `-c`, so that the commit works on a machine without any git
  // settings.
  const git = (...args: string[]) => execFileSync('git', ['-c', 'user.name=x', '-c', 'user.email=x@x', ...args], { cwd: bench.folder, encoding: 'utf8' });
  git('init', '-q');
  git('add', '.');
  git('commit', '-qm', 'start');
  const chat = await bench.newChat();
  // A turn before the one to be undone, to see that it stays in the history.
  await bench.ask(chat, 'Hello');
  bench.model.say(
    {
      calls: [
        { name: 'write', input: { path: 'kept.txt', content: 'by tool' } },
        { name: 'write', input: { path: 'private/list.txt', content: 'ignored by git, yet written by the agent' } },
      ],
    },
    { calls: [{ name: 'shell', input: { command: 'echo by command > new.txt; echo more >> kept.txt' } }] },
    { text: 'Changed.' },
  );
  const before = bench.frames.length;
  // `prompt` gives the message, whose id the undo needs.
  const { body: message } = await bench.prompt(chat, 'Change it');
  await bench.frame('session.execution.succeeded', undefined, before);
  // Each step names the files it changed. `private/list.txt` is among them although git ignores
  // it, and the closing text step has none.
  const listed = bench.frames.flatMap((frame) => (frame.type === 'session.step.ended' && frame.data.files ? [frame.data.files.toSorted()] : []));
  expect(listed).toEqual([
    ['kept.txt', 'private/list.txt'],
    ['kept.txt', 'new.txt'],
  ]);
  // The agent did not touch this file, so the undo has to leave the new words alone.
  writeFileSync(at('mine.txt'), 'changed by the person meanwhile');

  const { body } = await bench.call<{ files: WireDiff[] }>('POST', `/api/session/${chat}/revert/stage`, { messageID: message.id, files: true });
  expect(body.files.map(({ file }) => file).sort()).toEqual(['kept.txt', 'new.txt', 'private/list.txt']);
  // `meanwhile` holds the files that a command changed. What a command did is found by comparing
  // the folder, so a write by somebody else could be among it. `private/list.txt` came from the
  // write tool alone and is not listed.
  expect(body).toMatchObject({ commands: true, meanwhile: ['kept.txt', 'new.txt'] });
  // The folder `private` was made for the agent's file and has to go with it.
  expect([read('kept.txt'), existsSync(at('new.txt')) || existsSync(at('private')), read('mine.txt')]).toEqual([
    'original',
    false,
    'changed by the person meanwhile',
  ]);
  // Between `stage` and `commit` the session carries the pending undo.
  expect((await bench.call('GET', `/api/session/${chat}`)).body).toMatchObject({ revert: { messageID: message.id } });
  await bench.call('POST', `/api/session/${chat}/revert/commit`, {});
  expect((await bench.messages(chat)).map((each) => each.type)).toEqual(['user', 'assistant', 'undone']);
  expect((await bench.messages(chat)).at(-1)).toMatchObject({ removed: 2 });
  // The undo left the repository as the person had it: one commit, nothing staged, and their own
  // change as the one difference.
  expect(git('status', '--short').trim()).toBe('M mine.txt');
  expect(git('log', '--oneline').trim().split('\n')).toHaveLength(1);

  bench.model.say({ calls: [{ name: 'shell', input: { command: 'rm mine.txt; echo half > kept.txt; sleep 20' } }] });
  const { body: killed } = await bench.prompt(chat, 'Tidy up');
  // `rm mine.txt` stands first in the command, so once "half" can be read the file is gone too,
  // and `sleep` keeps the command running for the kill.
  await expect.poll(() => read('kept.txt')).toBe('half\n');
  await bench.restart('SIGKILL');
  await bench.call('POST', `/api/session/${chat}/revert/stage`, { messageID: killed.id, files: true });
  // Whose work is in a file is not known after that: nothing of it is thrown away.
  expect([read('kept.txt'), read('kept (before undo).txt'), read('mine.txt')]).toEqual(['original', 'half\n', 'changed by the person meanwhile']);

  bench.model.say({ calls: [{ name: 'shell', input: { command: 'sleep 5' } }] });
  const from = bench.frames.length;
  const { body: running } = await bench.prompt(chat, 'Work');
  // Waits until the tool was called, so that the turn is surely running when the undo is tried and
  // refused with 409.
  await bench.frame('session.tool.called', undefined, from);
  expect((await bench.call('POST', `/api/session/${chat}/revert/stage`, { messageID: running.id })).status).toBe(409);
});

describe('turns that were taken back', GIT_HEAVY, () => {
  // The two answers of a turn that writes one file: the call, then the text that ends the turn.
  const writes = (name: string, content: string) => [{ calls: [{ name: 'write', input: { path: name, content } }] }, { text: 'Done.' }];

  /** Goes back to a message, or to a record of turns taken back; what would change is told before. */
  async function back(chat: string, messageID: string, files = true) {
    // The preview comes first, as after `stage` there would be nothing left to tell. It speaks of
    // files even when `files` is false and they are going to stay.
    const { body } = await bench.call<{ files: WireDiff[] }>('POST', `/api/session/${chat}/revert/preview`, { messageID });
    expect((await bench.call('POST', `/api/session/${chat}/revert/stage`, { messageID, files })).status).toBe(200);
    await bench.call('POST', `/api/session/${chat}/revert/commit`, {});
    return body.files.map(({ file, status }) => `${status} ${file}`).sort();
  }
  // Shortens the history to what the person wrote and the records of turns taken back, such as
  // "undone First" or "user Edited".
  const history = async (chat: string) =>
    (await bench.messages(chat)).flatMap((each) => (each.type === 'user' || each.type === 'undone' ? `${each.type} ${each.text}` : []));
  const present = () => ['one.txt', 'two.txt', 'new.txt'].filter((name) => existsSync(at(name)));

  // Makes a chat with two versions: "First" and "Second", taken back into one record, and "Edited"
  // in their place. With `keep` the files of the first version stay on disk, while the history
  // goes back all the same.
  async function twoVersions(keep = false) {
    const chat = await bench.newChat();
    bench.model.say(...writes('one.txt', '1'), ...writes('two.txt', '2'));
    await bench.ask(chat, 'First');
    await bench.ask(chat, 'Second');
    const [first] = await bench.messages(chat);
    expect(await back(chat, first!.id, !keep)).toEqual(['deleted one.txt', 'deleted two.txt']);
    expect(present()).toEqual(keep ? ['one.txt', 'two.txt'] : []);
    bench.model.say(...writes('new.txt', 'n'));
    await bench.ask(chat, 'Edited');
    return chat;
  }

  it('come back with their files, however often, also after a restart', async () => {
    const chat = await twoVersions();
    expect(await history(chat)).toEqual(['undone First', 'user Edited']);
    // Killed without a chance to save, the engine has to find the record and the files of the
    // turns on disk.
    await bench.restart('SIGKILL');
    for (let round = 0; round < 2; round++) {
      // The oldest entry is the `undone` record. Going back to it swaps the versions: "First" and
      // "Second" return, and "Edited" becomes the record.
      const [old] = await bench.messages(chat);
      expect(await back(chat, old!.id)).toEqual(['added one.txt', 'added two.txt', 'deleted new.txt']);
      expect([present(), await history(chat)]).toEqual([
        ['one.txt', 'two.txt'],
        ['undone Edited', 'user First', 'user Second'],
      ]);
      // Now the record holds "Edited", so the same step leads back to where the round began.
      const [edited] = await bench.messages(chat);
      expect(await back(chat, edited!.id)).toEqual(['added new.txt', 'deleted one.txt', 'deleted two.txt']);
      expect([present(), await history(chat)]).toEqual([['new.txt'], ['undone First', 'user Edited']]);
    }
  });

  onPosix('come back as they were left, whatever the person wrote between them', async () => {
    const chat = await bench.newChat();
    const ask = async (command: string) => {
      bench.model.say({ calls: [{ name: 'shell', input: { command } }] }, { text: 'Done.' });
      await bench.ask(chat, command);
    };
    // Names and contents of the whole folder, so that a leftover file shows as well as a wrong
    // text.
    const look = () => readdirSync(bench.folder).map((name) => [name, read(name)]);
    writeFileSync(at('plan.txt'), 'plan\n');
    await ask('echo first >> plan.txt; echo first > new.txt');
    await back(chat, (await bench.messages(chat))[0]!.id);
    // The person writes after the first version was undone and before the second is made, so these
    // lines belong to the state on which the second one builds.
    appendFileSync(at('plan.txt'), 'person\n');
    writeFileSync(at('new.txt'), 'person\n');
    // Moves the person's own `new.txt`. Going back must return it to its name, although the first
    // version had a file of that name too.
    await ask('echo second >> plan.txt; mv new.txt old.txt');
    const versions = [look()];
    // Every round goes to the record at the top and thereby changes sides, so `versions` holds
    // second, first, second, first, second.
    for (let round = 0; round < 4; round++) {
      await back(chat, (await bench.messages(chat))[0]!.id);
      versions.push(look());
    }
    expect(versions[0]).toEqual([
      ['old.txt', 'person\n'],
      ['plan.txt', 'plan\nperson\nsecond\n'],
    ]);
    // The first entry is the second version and the next one the first. The three after them must
    // repeat both exactly, so going back and forth wears nothing away.
    expect(versions.slice(2)).toEqual([versions[0], versions[1], versions[0]]);
  });

  onPosix('count as never taken when the engine was killed in the middle', async () => {
    const chat = await bench.newChat();
    // So many files that the undo takes long enough to be caught in the middle.
    const count = 4000;
    writeFileSync(at('kept.txt'), 'original');
    bench.model.say(
      { calls: [{ name: 'shell', input: { command: `mkdir many; cd many; seq ${count} | xargs touch; echo changed > ../kept.txt` } }] },
      { text: 'Done.' },
    );
    await bench.ask(chat, 'Make many');
    const many = () => (existsSync(at('many')) ? readdirSync(at('many')).length : 0);
    expect(many()).toBe(count);
    const [first] = await bench.messages(chat);
    // The request dies with the engine, so its failure is turned into null, and the line after the
    // restart checks that it really was cut off.
    const undoing = bench.call('POST', `/api/session/${chat}/revert/stage`, { messageID: first!.id }).catch(() => null);
    // Looks again on every turn of the event loop and stops at the first missing file, when the
    // undo has begun but is far from done.
    while (many() === count) await new Promise((resolve) => setImmediate(resolve));
    await bench.restart('SIGKILL');
    expect(await undoing).toBeNull();
    // The restarted engine puts back what the broken undo had removed: 4000 files and the changed
    // text. That takes a while, hence the polling.
    await expect.poll(() => [many(), read('kept.txt')], { timeout: 10_000 }).toEqual([count, 'changed\n']);
    expect(await history(chat)).toEqual(['user Make many']);
    // The 4000 files and `kept.txt`. The undo that was cut off must not hinder a complete one.
    expect(await back(chat, first!.id)).toHaveLength(count + 1);
    expect([many(), read('kept.txt')]).toEqual([0, 'original']);
  });

  onPosix('leave nothing half put back when the engine was killed in the middle', async () => {
    const count = 1500;
    mkdirSync(at('many'));
    for (let index = 0; index < count; index++) writeFileSync(at(`many/${index}`), `original ${index}`);
    // Mixes three kinds of change in one folder: all 1500 files get new text, the 150 names ending
    // in 1 are removed, and the 150 ending in 2 are moved, which leaves 1350.
    const command = 'cd many; for file in *; do echo changed > $file; done; rm *1; mkdir moved; mv *2 moved';
    bench.model.say({ calls: [{ name: 'shell', input: { command } }] }, { text: 'Done.' });
    const chat = await bench.newChat();
    await bench.ask(chat, 'Sort them');
    // Leaves out the folder `moved` itself, as it cannot be read like a file, but keeps the files
    // in it under their path.
    const look = () => {
      const names = readdirSync(at('many'), { recursive: true, encoding: 'utf8' }).filter((name) => name !== 'moved');
      return { names: names.sort(), changed: names.filter((name) => read(`many/${name}`) === 'changed\n').length };
    };
    const before = look();
    const [first] = await bench.messages(chat);
    const undoing = bench.call('POST', `/api/session/${chat}/revert/stage`, { messageID: first!.id }).catch(() => null);
    // `1001` ends in 1 and was removed by the command, so its return shows that the undo has begun
    // to write.
    while (!existsSync(at('many/1001'))) await new Promise((resolve) => setImmediate(resolve));
    await bench.restart('SIGKILL');
    expect(await undoing).toBeNull();
    // A request that touches the chat after the restart. Once it is answered, the half-done undo
    // must have been rolled back, so the folder is compared right away without polling.
    await bench.call('POST', `/api/session/${chat}/revert/preview`, { messageID: first!.id });
    expect(look()).toEqual(before);
    await back(chat, first!.id);
    // Back to 1500 names, with no text of the command left in any of them.
    expect([look().names.length, look().changed]).toEqual([count, 0]);
  });

  it('leave their files when the person wants to keep them, and these stay among the chat’s changes', async () => {
    const chat = await twoVersions(true);
    expect(present()).toEqual(['one.txt', 'two.txt', 'new.txt']);
    // The turns are gone from the history, but their files are still the chat's doing and stay in
    // its list of changes.
    const { body } = await bench.call<WireDiff[]>('GET', `/api/session/${chat}/diff`);
    expect(body.map(({ file }) => file).sort()).toEqual(['new.txt', 'one.txt', 'two.txt']);
    const [old] = await bench.messages(chat);
    // `one.txt` and `two.txt` were left on disk, so bringing their turns back has nothing to add
    // and just removes `new.txt`.
    expect(await back(chat, old!.id)).toEqual(['deleted new.txt']);
    expect(present()).toEqual(['one.txt', 'two.txt']);
  });
});

onPosix('takes what the person does while a step waits for them, or runs, as theirs', async () => {
  // Commands ask first, except those that begin with `cat`. So the first call waits for the
  // person, while the write and the last command run by themselves.
  const careful = await startBench({ config: { permission: { '*': 'allow', shell: { '*': 'ask', 'cat *': 'allow' } } } });
  const file = (name: string) => join(careful.folder, name);
  const chat = await careful.newChat();
  const calls = [
    { name: 'shell', input: { command: 'echo agent > a.txt' } },
    { name: 'write', input: { path: 'b.txt', content: 'agent' } },
    { name: 'shell', input: { command: 'cat pipe' } },
  ];
  // One call in each answer, which makes three steps, each with its own look at the folder.
  careful.model.say(...calls.map((call) => ({ calls: [call] })), { text: 'Done.' });
  careful.onFrame((frame) => {
    // Between a call and its result.
    if (frame.type !== 'session.tool.called') return;
    if (frame.data.name === 'write') writeFileSync(file('meanwhile.txt'), 'mine');
  });
  const end = careful.ask(chat, 'Go');
  const { data } = await careful.frame('permission.asked');
  // Written while the first command waits for permission: the step has begun, but the agent has
  // done nothing yet.
  writeFileSync(file('waiting.txt'), 'mine');
  // A named pipe makes `cat` wait for as long as the test wants, with no guess about time.
  execFileSync('mkfifo', [file('pipe')]);
  await careful.call('POST', `/api/session/${chat}/permission/${data.id}/reply`, { decision: 'once' });
  // Reads until somebody writes.
  const pipe = await open(file('pipe'), 'w');
  // Opening the pipe for writing succeeds once `cat` has opened it for reading, so the command is
  // surely running here. Closing it lets `cat` end.
  writeFileSync(file('looked.txt'), 'mine');
  await pipe.close();
  await end;
  const changed = (await careful.call<WireDiff[]>('GET', `/api/session/${chat}/diff`)).body.map((row) => row.file);
  // `waiting.txt`, `meanwhile.txt` and `looked.txt` are absent although they came to be during the
  // steps, and so is the pipe.
  expect(changed.sort()).toEqual(['a.txt', 'b.txt']);
  await careful.close();
});

// A row gives the name of the case, what the agent asks for in one answer ("shell" stands for a
// command), and what happens at each question in turn. "end" restarts the engine in place of a
// reply.
onPosix.each<[string, string[], string[]]>([
  ['refused', ['a.txt'], ['reject']],
  ['refused, a command among them,', ['a.txt', 'shell'], ['reject', 'reject']],
  ['allowed one after the other', ['a.txt', 'b.txt'], ['once', 'once']],
  ['allowed before a command', ['a.txt', 'shell'], ['once', 'once']],
  ['cut off with the engine', ['a.txt'], ['end']],
])('keeps what the person writes while the agent asks for edits that are %s', async (_, names, decisions) => {
  const careful = await startBench({ config: { permission: { '*': 'allow', edit: 'ask', shell: 'ask' } } });
  const file = (name: string) => join(careful.folder, name);
  const old = 'one\ntwo\nthree\n';
  // The agent edits at most the first two. `c.txt` is the person's alone.
  const mine = ['a.txt', 'b.txt', 'c.txt'];
  for (const name of mine) writeFileSync(file(name), old);
  const chat = await careful.newChat();
  // The agent changes the first line and the person appends at the end, so both can be told apart
  // in the same file.
  const edit = (filePath: string) => ({ name: 'edit', input: { filePath, oldString: 'one', newString: 'agent' } });
  careful.model.say({ calls: names.map((name) => (name === 'shell' ? { name, input: { command: 'echo x > x.txt' } } : edit(name))) }, { text: 'Done.' });
  const from = careful.frames.length;
  const { body: message } = await careful.prompt(chat, 'Go');
  // Each search goes over the frames since `from` again, so questions already answered have to be
  // skipped.
  const asked = new Set<string>();
  for (const decision of decisions) {
    const { data } = await careful.frame('permission.asked', (frame) => !asked.has(frame.data.id), from);
    asked.add(data.id);
    // What was allowed before is done by the time the person writes.
    await new Promise((done) => setTimeout(done, 300));
    // An edit of a file that the person went on with is refused: they come to it when it is done.
    const written = decision === 'once' && asked.size === 1 ? ['c.txt'] : mine;
    for (const name of written) appendFileSync(file(name), `person ${asked.size}\n`);
    if (decision === 'end') await careful.restart();
    else await careful.call('POST', `/api/session/${chat}/permission/${data.id}/reply`, { decision });
  }
  // After a restart nothing is left to wait for; otherwise the turn has to be over before it can
  // be undone.
  if (!decisions.includes('end')) await careful.ended(chat, from);
  // What the undo should leave: the files as they are now, with just the agent's word turned back
  // into "one". It is read before `stage`, as the files change there.
  const written = mine.map((name) => readFileSync(file(name), 'utf8').replace('agent', 'one'));
  const { body } = await careful.call('POST', `/api/session/${chat}/revert/stage`, { messageID: message.id, files: true });
  expect([mine.map((name) => readFileSync(file(name), 'utf8')), existsSync(file('x.txt')), body]).toMatchObject([written, false, { lost: [], asides: [] }]);
  // The expectation above comes from the disk and would not notice a line lost earlier. Here
  // `c.txt` is checked against what was written: after two questions the three old lines, "person
  // 1" and "person 2".
  expect(written[2]).toBe(old + decisions.map((__, index) => `person ${index + 1}\n`).join(''));
  await careful.close();
});

// Taking back a copy or a move normally removes the file here. When the source elsewhere is gone,
// that file may be the last one left, so it must stay and be named in `stayed`.
onPosix('leaves what commands made of files elsewhere that are gone by now', async () => {
  const downloads = join(bench.data, 'Downloads');
  mkdirSync(downloads);
  for (const name of ['one.jpg', 'two.jpg', 'letter.docx', 'data.csv', 'list.csv', 'scan.pdf']) writeFileSync(join(downloads, name), name);
  writeFileSync(at('page.html'), 'old');
  // Two folders to copy from. Later the first loses its photo, and the second is replaced by one
  // of the same name with another photo in it.
  const cards = ['emptied', 'other'].map((name) => join(downloads, name));
  const fill = (card: string, photo: string) => {
    mkdirSync(join(card, 'photos'), { recursive: true });
    writeFileSync(join(card, 'photos', photo), photo);
  };
  for (const card of cards) fill(card, basename(card));
  // Each command is a step of its own. They cover plain copies, a move followed by a change,
  // content passed on by `cat`, and a file that was moved in and then removed again.
  const commands = [
    `cp -r ${cards.join(' ')} .`,
    `cp ${downloads}/scan.pdf .`,
    `mv ${downloads}/*.jpg . && for photo in *.jpg; do echo "small $photo" > small && mv small $photo; done; echo new > new && mv new page.html`,
    `cat ${downloads}/letter.docx > letter.txt`,
    `cp ${downloads}/data.csv .`,
    `mv ${downloads}/list.csv . && wc list.csv > count`,
    'rm one.jpg',
  ];
  bench.model.say(...commands.map((command) => ({ calls: [{ name: 'shell', input: { command } }] })), { text: 'Done.' });
  const chat = await bench.newChat();
  await bench.ask(chat, 'Use my files');
  rmSync(join(downloads, 'letter.docx'));
  rmSync(join(cards[0]!, 'photos/emptied'));
  rmSync(cards[1]!, { recursive: true });
  // The folder `other` exists again but holds `new`, so finding the folder is not enough: the
  // photo itself has to be looked for.
  fill(cards[1]!, 'new');
  // The original takes the place of its copy.
  renameSync(join(downloads, 'scan.pdf'), at('scan.pdf'));
  const [first] = await bench.messages(chat);
  const { body } = await bench.call<{ stayed: string[] }>('POST', `/api/session/${chat}/revert/stage`, { messageID: first!.id, files: true });
  expect(body).toMatchObject({ asides: [], lost: [] });
  // `data.csv` is not among them, as its source is still there and the copy can go. `one.jpg` is,
  // although the last command removed it: it comes back as it was before that.
  expect(body.stayed.sort()).toEqual(['emptied/photos/emptied', 'letter.txt', 'list.csv', 'one.jpg', 'other/photos/other', 'scan.pdf', 'two.jpg']);
  // Leaves out the two folders, which `read` could not open. `page.html` was here before and gets
  // its old text, while `new` and `count` were made here and are gone.
  expect(readdirSync(bench.folder).flatMap((name) => (body.stayed.some((file) => file.startsWith(`${name}/`)) ? [] : [[name, read(name)]]))).toEqual([
    ['letter.txt', 'letter.docx'],
    ['list.csv', 'list.csv'],
    ['one.jpg', 'small one.jpg\n'],
    ['page.html', 'old'],
    ['scan.pdf', 'scan.pdf'],
    ['two.jpg', 'small two.jpg\n'],
  ]);
});

onPosix('takes back what a helper had done when the engine was killed', async () => {
  const chat = await bench.newChat();
  const run = (command: string) => ({ calls: [{ name: 'shell', input: { command } }] });
  // The helper draws on the same queue: the first answer starts it, and the next two are its own
  // commands.
  bench.model.say(
    { calls: [{ name: 'subagent', input: { agent: 'general', description: 'Help', prompt: 'Help' } }] },
    run('echo helper > done.txt'),
    run('echo helper > begun.txt; sleep 60'),
  );
  const { body: message } = await bench.prompt(chat, 'Go');
  // `begun.txt` appears in the helper's second command, so its first one is complete and recorded
  // by then, and `sleep` holds the helper in the middle of its work.
  await expect.poll(() => existsSync(at('begun.txt')), { timeout: 10_000 }).toBe(true);
  await bench.restart();
  // The id is that of the person's message. Going back to it has to include what the helper did on
  // its behalf.
  await bench.call('POST', `/api/session/${chat}/revert/stage`, { messageID: message.id, files: true });
  expect(existsSync(at('done.txt'))).toBe(false);
});

// The names are calls of a single answer, in order. "asked" is no call: it makes the tool wait for
// permission.
it.each([
  ['alone', ['make']],
  ['before an edit', ['make', 'edit']],
  ['after an edit', ['edit', 'make']],
  ['after a command', ['shell', 'make']],
  ['when it is allowed', ['asked', 'make']],
])("takes back the files that one of the application's tools says it wrote, %s, and nothing of the person's", async (_, names) => {
  const program = join(bench.data, 'server.cjs');
  // A small tool server that speaks JSON-RPC line by line. Its tool appends to two files but names
  // just `made.txt` under `agent-vantle/written`. The engine must go by that: `made.txt` is the
  // agent's, and `mine.txt`, changed at the same moment, is the person's.
  writeFileSync(
    program,
    `require('readline').createInterface({ input: process.stdin }).on('line', (line) => {
      const { id, method, params } = JSON.parse(line);
      const answer = (result) => console.log(JSON.stringify({ jsonrpc: '2.0', id, result }));
      if (method === 'initialize') answer({ protocolVersion: params.protocolVersion, capabilities: { tools: {} }, serverInfo: { name: 't', version: '1' } });
      if (method === 'tools/list') answer({ tools: [{ name: 'make', inputSchema: { type: 'object' } }] });
      if (method !== 'tools/call') return;
      const [made, mine] = ['made.txt', 'mine.txt'].map((name) => require('path').join(process.cwd(), name));
      require('fs').appendFileSync(made, 'agent');
      // The person writes while it works.
      require('fs').appendFileSync(mine, 'person\\n');
      answer({ content: [], _meta: { 'agent-vantle/written': [made] } });
    });`,
  );
  writeFileSync(at('mine.txt'), 'one\ntwo\nthree\n');
  const here = new URLSearchParams({ 'location[directory]': bench.folder });
  const from = bench.frames.length;
  await bench.call('PUT', `/api/experimental/mcp/agent-vantle-x?${here}`, { config: { type: 'local', command: [process.execPath, program] } });
  // The tool has to be known before the chat starts, or the model's call would find nothing.
  await bench.frame('mcp.tools.changed', undefined, from);
  const isAsked = names.includes('asked');
  const chat = await bench.newChat();
  if (isAsked) await bench.call('PATCH', `/api/session/${chat}`, { permissions: [{ action: 'agent-vantle-x_make', resource: '*', effect: 'ask' }] });
  const calls: Record<string, { name: string; input: object }> = {
    make: { name: 'agent-vantle-x_make', input: {} },
    edit: { name: 'edit', input: { filePath: 'mine.txt', oldString: 'one', newString: 'agent' } },
    shell: { name: 'shell', input: { command: 'echo agent > new.txt' } },
  };
  // "asked" has no entry in `calls`, so it adds nothing to the answer.
  bench.model.say({ calls: names.flatMap((name) => calls[name] ?? []) }, { text: 'Done.' });
  const end = bench.ask(chat, 'Go');
  if (isAsked) {
    const { data } = await bench.frame('permission.asked');
    // The folder was looked at by the time the person writes.
    await new Promise((done) => setTimeout(done, 300));
    // The file exists before the tool appends to it, so the undo has to go back to "person, " and
    // not remove it.
    writeFileSync(at('made.txt'), 'person, ');
    await bench.call('POST', `/api/session/${chat}/permission/${data.id}/reply`, { decision: 'once' });
  }
  await end;
  // The edit turns "one" into "agent" in the very file that the person appends to while the tool
  // runs.
  const first = names.includes('edit') ? 'agent' : 'one';
  expect([read('made.txt'), read('mine.txt')]).toEqual([isAsked ? 'person, agent' : 'agent', `${first}\ntwo\nthree\nperson\n`]);
  const { body } = await bench.call('POST', `/api/session/${chat}/revert/stage`, { messageID: (await bench.messages(chat))[0]!.id, files: true });
  // The undo takes the edit out of `mine.txt` and keeps the line "person". Only the case with a
  // command has something in `meanwhile`, as the other calls tell by themselves which files they
  // wrote.
  expect([readdirSync(bench.folder), read('mine.txt'), body]).toMatchObject([
    isAsked ? ['made.txt', 'mine.txt'] : ['mine.txt'],
    'one\ntwo\nthree\nperson\n',
    { meanwhile: names.includes('shell') ? ['new.txt'] : [], asides: [] },
  ]);
  if (isAsked) expect(read('made.txt')).toBe('person, ');
});

onPosix('brings back a large file and an ignored one that a command removed', async () => {
  writeFileSync(at('.gitignore'), '*.db\n');
  writeFileSync(at('data.db'), 'rows');
  // 25 MiB of one repeated byte, which is compared in full at the end. `data.db` is the other hard
  // case, a file that git ignores.
  writeFileSync(at('film.mov'), Buffer.alloc(25 * 1024 * 1024, 7));
  const chat = await bench.newChat();
  bench.model.say({ calls: [{ name: 'shell', input: { command: 'rm film.mov data.db' } }] }, { text: 'Done.' });
  const { body: message } = await bench.prompt(chat, 'Make room');
  await bench.frame('session.execution.succeeded');
  expect(existsSync(at('film.mov'))).toBe(false);
  const going = { messageID: message.id, files: true };
  const { body: preview } = await bench.call('POST', `/api/session/${chat}/revert/preview`, going);
  // The preview puts nothing back, and its empty `lost` promises that both files can be restored.
  expect([existsSync(at('film.mov')), preview]).toMatchObject([false, { lost: [], unrecorded: false }]);
  const { body } = await bench.call<{ files: WireDiff[] }>('POST', `/api/session/${chat}/revert/stage`, going);
  expect(body.files.map(({ file }) => file)).toEqual(['data.db', 'film.mov']);
  expect([read('data.db'), readFileSync(at('film.mov')).equals(Buffer.alloc(25 * 1024 * 1024, 7))]).toEqual(['rows', true]);
});

onPosix('takes back what a chat in a folder of its own did to the project around it, and leaves other chats’ work there', async () => {
  for (const name of ['README.md', 'list.txt', 'a.log', 'b.log', 'kept.txt']) writeFileSync(at(name), 'mine');
  writeFileSync(at('.gitignore'), '*.log\n');
  mkdirSync(at('letter'));
  // The chat works in `letter`, while its project is the folder around it, so paths that begin
  // with `../` are still within what the engine has to watch.
  const chat = await bench.newChat({ location: { directory: at('letter'), project: bench.folder } });
  const call = (name: string, input: object) => ({ calls: [{ name, input }] });
  // The answers belong to the chat, then to the helper from the write to "Helped.", then to the
  // chat again. The commands copy, move, rename and delete in the folder above, with files that
  // git ignores among them.
  bench.model.say(
    call('edit', { filePath: '../README.md', oldString: 'mine', newString: 'agent' }),
    call('subagent', { agent: 'general', description: 'Help', prompt: 'Help' }),
    call('write', { filePath: '../helped.md', content: 'helper' }),
    { text: 'Helped.' },
    call('shell', { command: 'cp ../helped.md ../copied.md' }),
    call('shell', {
      command: 'echo draft > own.txt; mv ../list.txt ../old.txt; cd ..; rm *.log; echo other > others.md; mkdir old; mv kept.txt old/; mv helped.md moved.md',
    }),
    { text: 'Done.' },
  );
  await bench.ask(chat, 'Go');
  const [message] = await bench.messages(chat);
  // Written after the turn, outside any step of this chat, so the undo must not touch it.
  writeFileSync(at('neighbour.txt'), 'of another chat');
  expect(existsSync(at('a.log'))).toBe(false);
  const diff = (await bench.call<WireDiff[]>('GET', `/api/session/${chat}/diff`)).body.map(({ file }) => file);
  // Paths are told from the chat's own folder, hence the leading `../`.
  expect(diff).toEqual(expect.arrayContaining(['own.txt', '../README.md', '../old.txt']));
  const going = { messageID: message!.id, files: true };
  const { body } = await bench.call<{ files: WireDiff[] }>('POST', `/api/session/${chat}/revert/stage`, going);
  expect(body).toMatchObject({ lost: [], stayed: [], asides: [], unrecorded: false });
  // A moved file of the person appears once, under the name it returns to: `../list.txt` and not
  // also `../old.txt`. `helped.md` was made and renamed within the turn, so just `../moved.md`
  // remains of it.
  expect(body.files.map(({ file }) => file).sort()).toEqual([
    '../README.md',
    '../a.log',
    '../b.log',
    '../copied.md',
    '../kept.txt',
    '../list.txt',
    '../moved.md',
    '../others.md',
    'own.txt',
  ]);
  expect(['README.md', 'list.txt', 'a.log', 'b.log'].map(read)).toEqual(['mine', 'mine', 'mine', 'mine']);
  // The folder `old` went with its content, while `letter` stays, as it was there before the chat.
  expect(readdirSync(bench.folder).sort()).toEqual(['.gitignore', 'README.md', 'a.log', 'b.log', 'kept.txt', 'letter', 'list.txt', 'neighbour.txt']);
});

onPosix('brings back what a command of a chat in a folder of its own removed around it, whether it named the files or not', async () => {
  writeFileSync(at('README.md'), 'mine');
  mkdirSync(at('letter'));
  const chat = await bench.newChat({ location: { directory: at('letter'), project: bench.folder } });
  // The first command names files around the chat but only reads them, the second deletes by a
  // pattern, and the third hides the path in a variable. So the text of a command cannot tell what
  // it will remove.
  for (const command of ['ls -la ../*; wc -l ../x/*', 'find .. -name "*.txt" -delete', 'P=..; rm -rf $P/x']) {
    // Made anew in each round, before the prompt, so that the file is there for the command to
    // find.
    mkdirSync(at('x/deep'), { recursive: true });
    writeFileSync(at('x/deep/a.txt'), 'mine');
    bench.model.say({ calls: [{ name: 'shell', input: { command } }] }, { text: 'Done.' });
    await bench.ask(chat, command);
    const { id } = (await bench.messages(chat)).findLast(({ type }) => type === 'user')!;
    const { body } = await bench.call('POST', `/api/session/${chat}/revert/stage`, { messageID: id, files: true });
    expect([command, read('x/deep/a.txt'), read('README.md'), body]).toMatchObject([command, 'mine', 'mine', { lost: [], stayed: [], unrecorded: false }]);
    // Settles the undo, so that the next round starts from a chat with nothing pending.
    await bench.call('POST', `/api/session/${chat}/revert/commit`, {});
  }
});

onPosix('keeps a file that a command moved here and an edit changed at once', async () => {
  const outside = join(bench.data, 'letter.txt');
  writeFileSync(outside, 'from the person\ntwo\n');
  await new Promise((done) => setTimeout(done, 100));
  const chat = await bench.newChat();
  const edit = { name: 'edit', input: { filePath: 'letter.txt', oldString: 'two', newString: 'agent' } };
  // Both calls come in one answer, so the edit follows right after the move. The engine has to
  // know the text that the file arrived with, between the two.
  bench.model.say({ calls: [{ name: 'shell', input: { command: `mv '${outside}' .` } }, edit] }, { text: 'Done.' });
  await bench.ask(chat, 'Go');
  expect(read('letter.txt')).toContain('agent');
  await bench.call('POST', `/api/session/${chat}/revert/stage`, { messageID: (await bench.messages(chat))[0]!.id, files: true });
  // The edit is taken back but not the move: the file is gone from its old place, and this is the
  // only one left.
  expect(read('letter.txt')).toBe('from the person\ntwo\n');
});

onPosix('leaves what another chat wrote while a command ran', async () => {
  writeFileSync(at('README.md'), 'mine');
  const [long, other] = [await bench.newChat(), await bench.newChat()];
  // Runs until a file named `go` appears, so the command spans everything that the other chat
  // does.
  bench.model.say({ calls: [{ name: 'shell', input: { command: 'echo a > a.txt; until [ -e go ]; do sleep 0.1; done' } }] });
  const end = bench.ask(long, 'Work long');
  await expect.poll(() => existsSync(at('a.txt')), { timeout: 10_000 }).toBe(true);
  const write = (filePath: string) => ({ name: 'write', input: { filePath, content: 'other' } });
  // Both chats draw on one queue. The long one waits in its command, so the first three answers go
  // to the other chat, and "Done." is left for the long one.
  bench.model.say({ calls: [write('b.txt')] }, { calls: [write('README.md')] }, { text: 'Written.' }, { text: 'Done.' });
  await bench.ask(other, 'Write');
  writeFileSync(at('go'), '');
  await end;
  const [message] = await bench.messages(long);
  await bench.call('POST', `/api/session/${long}/revert/stage`, { messageID: message!.id, files: true });
  // Both writes fell within the time of the long command. One made a new file and the other
  // changed an old one, and neither may be counted as its doing.
  expect([existsSync(at('a.txt')), read('b.txt'), read('README.md')]).toEqual([false, 'other', 'other']);
});

it('takes back what it did in a folder that the person has renamed since, once they say where it is', async () => {
  writeFileSync(at('photo.jpg'), 'mine');
  const [chat, other] = [await bench.newChat(), await bench.newChat()];
  const call = (name: string, input: object) => ({ calls: [{ name, input }] });
  for (const [id, name] of [
    [chat, 'a.txt'],
    [other, 'b.txt'],
  ] as const) {
    // Both chats try to remove the photo, but it is there for the first one alone. The second must
    // not claim it, whatever the order of the undos.
    bench.model.say(call('write', { filePath: name, content: name }), call('shell', { command: 'rm photo.jpg' }), { text: 'Done.' });
    await bench.ask(id, 'Go');
  }
  // Goes to the first entry of the chat: the person's message at first, and the `undone` record
  // after a commit.
  const undo = async (id: string, what: string) => {
    const [first] = await bench.messages(id);
    return (await bench.call('POST', `/api/session/${id}/revert/${what}`, { messageID: first!.id, files: true })).body;
  };
  const renamed = `${bench.folder}-renamed`;
  renameSync(bench.folder, renamed);
  // The folder is not found under its old name, so there is nothing to list, and `unrecorded` says
  // that the answer is incomplete.
  expect(await undo(chat, 'preview')).toMatchObject({ files: [], unrecorded: true });
  // An undo that finds nothing makes no folder anew, and can be taken back.
  await undo(chat, 'stage');
  await bench.call('POST', `/api/session/${chat}/revert/commit`, {});
  expect(existsSync(bench.folder)).toBe(false);
  await bench.call('POST', '/api/folder/open', { directory: renamed });
  // Both chats have to be told, as each keeps its own location.
  for (const id of [chat, other]) await bench.call('POST', `/api/session/${id}/move`, { directory: renamed });
  // The first entry is now the record of the empty undo. Going back to it brings the turn back, so
  // that it can be undone properly in the new place.
  await undo(chat, 'stage');
  await bench.call('POST', `/api/session/${chat}/revert/commit`, {});
  for (const id of [other, chat]) expect(await undo(id, 'stage')).toMatchObject({ lost: [], stayed: [], unrecorded: false });
  // Both written files are gone and the photo is back, though two chats had tried to remove it.
  expect(readdirSync(renamed).map((name) => [name, readFileSync(join(renamed, name), 'utf8')])).toEqual([['photo.jpg', 'mine']]);
  // Gives the folder its old name again before the bench is closed.
  renameSync(renamed, bench.folder);
});

it('says so when the agent wrote a file outside the folder', async () => {
  const outside = mkdtempSync(join(tmpdir(), 'av-outside-'));
  const chat = await bench.newChat();
  // The first write, within the folder, shows that `unrecorded` is false when nothing lies
  // outside, so the true of the second comes from the place of the file.
  for (const [folder, unrecorded] of [
    [bench.folder, false],
    [outside, true],
  ] as const) {
    bench.model.say({ calls: [{ name: 'write', input: { filePath: join(folder, 'b.txt'), content: 'agent' } }] }, { text: 'Done.' });
    await bench.ask(chat, 'Write');
    const { id } = (await bench.messages(chat)).findLast(({ type }) => type === 'user')!;
    expect((await bench.call('POST', `/api/session/${chat}/revert/preview`, { messageID: id })).body).toMatchObject({ unrecorded });
  }
  rmSync(outside, { recursive: true });
});

it('names what an earlier version changed, which nobody can take back', async () => {
  const chat = await bench.newChat();
  bench.model.say({ text: 'Hi.' });
  await bench.ask(chat, 'Hello');
  // The second step matters: it has a record that shows no change, and this must not be taken to
  // cover the step before it.
  bench.model.say(
    { calls: [{ name: 'write', input: { filePath: 'old.txt', content: 'agent' } }] },
    { calls: [{ name: 'shell', input: { command: 'true' } }] }, // a step that changed nothing hides nothing
    { text: 'Done.' },
  );
  await bench.ask(chat, 'Write');
  // Changes the chat's log during the restart: the numbers in `from` and `to` become strings,
  // which the engine can read as a sign of a change but not use to restore it.
  await bench.restart('SIGTERM', () => {
    const log = join(bench.data, 'data', 'engine.db', 'chats', `${chat}.jsonl`);
    writeFileSync(log, readFileSync(log, 'utf8').replace(/"from":\d+,"to":\d+/g, '"from":"a1","to":"b2"'));
  });
  const [first, ...later] = await bench.messages(chat);
  const asked = later.find(({ type }) => type === 'user')!.id;
  const { body } = await bench.call('POST', `/api/session/${chat}/revert/preview`, { messageID: asked });
  // The file is named in `older` instead of `files`, so the person learns what will stay.
  // `unrecorded` remains false, as the change is known by name.
  expect(body).toMatchObject({ files: [], stayed: [], older: ['old.txt'], unrecorded: false });

  // They also count when that turn was taken back without its files, and the person goes back further.
  const undo = (what: string, more?: object) => bench.call('POST', `/api/session/${chat}/revert/${what}`, more);
  expect((await undo('stage', { messageID: asked, files: false })).status).toBe(200);
  await undo('commit');
  // Goes back past the record of the turn that was taken back. `old.txt` is still on disk because
  // of `files: false`, so it has to be named again.
  expect((await undo('preview', { messageID: first!.id })).body).toMatchObject({ older: ['old.txt'], unrecorded: false });
});
