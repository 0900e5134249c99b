/*
 * Runs the host against a bench with a scripted model and checks what comes out as events,
 * messages, files and model requests. The usual path is to script replies with `bench.say`, send a
 * message, wait for an event or a polled state, and only then assert. The chat tests share one
 * bench and its growing list of events, so they note the list's length first and search from
 * there. The instructions and the terminal start benches of their own, and the skill test needs
 * none: it wires two host parts to a stub state.
 */
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { LATER_TOOLS } from '@agent-vantle/contract/agent-tools';
import { onPosix } from '@agent-vantle/system/testing';
import { afterAll, beforeAll, describe, expect, it } from 'vitest';
import { ownServers } from '../engine';
import type { StepLog } from './chats/step-log';
import { createEvents } from './events';
import { createPrepareSkill } from './skill-needs';
import type { HostState } from './state';
import { type Bench, startBench } from './testing/bench';
import { lastWords, shell, until, write } from './testing/steps';

describe('a chat', () => {
  let bench: Bench;
  // One bench serves all tests of this suite, so a chat left running by one test would still count
  // in another's `busyCount()`.
  beforeAll(async () => {
    bench = await startBench();
    await bench.host.start();
  }, 60_000);
  afterAll(() => bench.close());

  it('is named after its first message, then by the model, and keeps the name that the person gives', async () => {
    const { host } = bench;
    const chat = await bench.chat();
    bench.say({ text: 'Hello.', pace: 100 });
    await bench.ask(chat, 'Plan a trip to Doha for next spring with the family');
    // Collects the titles that the events told for this chat, in order. The first title is soon
    // replaced, so it can be found only in this history and not by asking for the chat.
    const titles = () =>
      bench.events.flatMap((event) => (event.type === 'session.updated' && event.sessionId === chat ? (event.data.session.title ?? []) : []));
    await until('a better title', async () => (await host.sessions.get(chat)).title === 'A better title');
    expect(titles()).toContain('Plan a trip to Doha for');

    // 300 characters go in and 120 stay. The message after it completes another turn, at which the
    // host asks for a title again, and the given name has to outlast that.
    await host.sessions.rename(chat, 'x'.repeat(300));
    await bench.ask(chat, 'And now the hotels');
    expect((await host.sessions.get(chat)).title).toBe('x'.repeat(120));
  });

  it('queues a message behind the running turn, steers one into it, and stops', async () => {
    const { host } = bench;
    const chat = await bench.chat();
    const from = bench.events.length;
    // The replies serve in this order: a command that leaves 0.6 seconds to send two more
    // messages, an answer that depends on whether the model was told to hurry, and the answer to
    // the queued message.
    bench.say(shell('sleep 0.6'), (asked) => ({ text: lastWords(asked).includes('hurry') ? 'Hurrying.' : 'Not told.' }), { text: 'The queued one.' });
    await host.sessions.promptAsync(chat, { text: 'Work slowly' });
    // Both messages must arrive while the command runs; sent after the turn, neither queueing nor
    // steering would be tested.
    await bench.event('turn.part', ({ data }) => data.part.kind === 'tool' && data.part.status === 'running', from);
    await host.sessions.promptAsync(chat, { text: 'And then this' });
    await host.sessions.promptAsync(chat, { text: 'Please hurry', now: true });
    await until(
      'two finished turns',
      () => bench.events.slice(from).filter(({ type, sessionId }) => type === 'turn.completed' && sessionId === chat).length === 2,
    );
    const said = (await host.sessions.messages(chat)).flatMap(({ parts }) => parts.flatMap((part) => (part.kind === 'text' ? part.text : [])));
    // The hurried message was sent last but answered first: it joined the running turn, while the
    // one without `now` waited for a turn of its own. Hence two completed turns for three
    // messages.
    expect(said).toEqual(['Hurrying.', 'The queued one.']);

    bench.say(shell('sleep 30'));
    // A new mark, because a search from `from` would find the running command of the first turn
    // and go on before this one has started.
    const stopping = bench.events.length;
    await host.sessions.promptAsync(chat, { text: 'Sleep' });
    await bench.event('turn.part', ({ data }) => data.part.kind === 'tool' && data.part.status === 'running', stopping);
    expect(host.busyCount()).toBe(1);
    // The refusal is due to the running reply, so an id that was not taken from the chat's
    // messages will do.
    await expect(host.sessions.undo(chat, { messageId: 'msg_1' })).rejects.toThrow('Stop the reply before undoing.');
    await host.sessions.abort(chat);
    await bench.event('turn.interrupted', ({ sessionId }) => sessionId === chat, stopping);
    expect(host.busyCount()).toBe(0);
  });

  it('is stopped also while a message is on its way to it, and when it is deleted', async () => {
    const { host, project } = bench;
    const chat = await bench.chat();
    const from = bench.events.length;
    bench.say({ ...shell('touch too-late'), pace: 300 });
    // Not awaited, so that the stop below overlaps with the sending. Had the turn gone on, its
    // command would have left the file `too-late`, which is looked for at the very end.
    const sent = host.sessions.promptAsync(chat, { text: 'Work' });
    await Promise.all([host.sessions.abort(chat), sent]);
    await bench.event('turn.interrupted', ({ sessionId }) => sessionId === chat, from);
    bench.hush();

    // The stopped turn's request may still be on its way to the model.
    const toSleep = ({ messages }: { messages: unknown[] }) => (JSON.stringify(messages.at(-1)).includes('Sleep') ? shell('sleep 30') : { text: 'Late.' });
    // The same function is given twice because two requests may come, in either order. Each gets
    // its reply by what it asks, so a late one cannot use up the long command.
    bench.say(toSleep, toSleep);
    await host.sessions.promptAsync(chat, { text: 'Sleep' });
    await bench.event('turn.part', ({ data }) => data.part.kind === 'tool' && data.part.status === 'running', from);
    bench.hush();
    await host.sessions.remove(chat);
    await bench.event('session.deleted', ({ sessionId }) => sessionId === chat, from);
    expect(host.busyCount()).toBe(0);
    // A deleted chat has an empty list of steps here, whereas its messages are refused with
    // `not_found`.
    expect(await host.steps.list(chat)).toEqual([]);
    expect(existsSync(join(project, 'too-late'))).toBe(false);
  });

  it('works as the person chose for a message, with tools that the agent has, and never by its words', async () => {
    const { host, model } = bench;
    const chat = await bench.chat();
    // Sends one message, waits for its turn to complete and returns the labels of the disciplines
    // in the notes that went with it. On the way it checks that the tools named in those notes
    // were offered.
    const send = async (text: string, mode?: string) => {
      const from = bench.events.length;
      await host.sessions.promptAsync(chat, { text, mode });
      await bench.event('turn.completed', ({ sessionId }) => sessionId === chat, from);
      // Requests without tools are passed over, so that a side request such as one for a title is
      // not taken for the turn's own.
      const asked = model.asked.findLast(({ tools }) => tools?.length);
      // Without a `<work_mode>` part the split has no second piece and the notes are empty, which
      // gives no labels.
      const notes = String(asked?.messages.findLast(({ role }) => role === 'user')?.content).split('<work_mode>')[1] ?? '';
      const offered = asked?.tools?.map(({ function: tool }) => tool.name);
      // Names in backticks count as tools. The agent may have more tools than the notes name, but
      // not fewer.
      expect(offered).toEqual(expect.arrayContaining([...notes.matchAll(/`(\w+)`/g)].map(([, name]) => name)));
      return [...notes.matchAll(/(\w+) discipline:/g)].map(([, label]) => label);
    };
    for (const mode of ['development', 'content', 'design', 'research', 'video']) {
      // For `design` the notes must hold `Design discipline:` and no other such label, which gives
      // `['Design']`.
      expect(await send('Go on', mode)).toEqual([mode[0]!.toUpperCase() + mode.slice(1)]);
    }
    // The words sound like a repair of code, but no mode was chosen, so no discipline may be
    // added.
    expect(await send('Fix the errors in my cover letter')).toEqual([]);
  });

  onPosix('shows the output of its running command', async () => {
    const { host } = bench;
    const chat = await bench.chat();
    // Each line is 10 bytes with its line break, so 2000 lines make the 20,000 bytes awaited
    // below. The sleep keeps the command running, since the output is `null` once it has ended.
    const command = "seq -f 'line %04g' 1 2000; sleep 30";
    bench.say(shell(command));
    await host.sessions.promptAsync(chat, { text: 'Count' });
    await until('the output', async () => ((await host.sessions.runOutput(chat, command))?.size ?? 0) >= 20_000);
    const output = await host.sessions.runOutput(chat, command);
    expect(output?.head.startsWith('line 0001\n')).toBe(true);
    // The head and the tail hold 4096 and 6144 characters, 10,240 of the 20,000; the middle is
    // left out.
    expect(output?.head).toHaveLength(4096);
    expect(output?.tail.endsWith('line 2000\n')).toBe(true);
    expect(output?.tail).toHaveLength(6144);
    await host.sessions.abort(chat);
    await until('its end', async () => (await host.sessions.runOutput(chat, command)) === null);
  });

  onPosix('shows what its commands left running until it is ended', async () => {
    const { host } = bench;
    const chat = await bench.chat();
    const from = bench.events.length;
    // The first sleep goes to the background, so the command itself returns after 0.1 seconds and
    // the turn can end while its child runs on.
    bench.say(shell('sleep 60 & sleep 0.1'), { text: 'It runs.' });
    await bench.ask(chat, 'Start the server');
    const { data } = await bench.event('programs.running', ({ sessionId }) => sessionId === chat, from);
    expect(data.programs).toMatchObject([{ command: 'sleep 60 & sleep 0.1' }]);
    expect(await host.sessions.programs(chat)).toEqual(data.programs);
    const [program] = data.programs;
    // A program can be ended only through the chat that started it; from another chat its id
    // counts as unknown.
    await expect(host.sessions.endProgram(await bench.chat(), program?.id ?? '')).rejects.toMatchObject({ code: 'not_found' });
    await host.sessions.endProgram(chat, program?.id ?? '');
    await bench.event('programs.running', (event) => event.sessionId === chat && event.data.programs.length === 0, from);
  });

  onPosix('gives back the files when a turn is undone, then moves and goes', async () => {
    const { host, project } = bench;
    const directory = join(project, 'undo');
    await mkdir(directory);
    writeFileSync(join(directory, 'kept.txt'), 'before');
    const chat = await bench.chat({ directory });
    const from = bench.events.length;
    // One file is changed by the writing tool and one is made by a command, so both ways have to
    // be noticed and undone.
    bench.say(write('kept.txt', 'after'), shell('echo new > made.txt'), { text: 'Changed.' });
    await bench.ask(chat, 'Change the files');
    // Waits for the event that lists both files. It gives their paths and status but no `patch`.
    const changed = await bench.event('files.changed', ({ sessionId, data }) => sessionId === chat && data.files.length === 2, from);
    expect(changed.data.files.map(({ path, status, patch }) => [path, status, patch])).toEqual(
      expect.arrayContaining([
        ['kept.txt', 'modified', undefined],
        ['made.txt', 'added', undefined],
      ]),
    );

    const [first] = await host.sessions.messages(chat);
    const { files } = await host.sessions.undo(chat, { messageId: first?.id ?? '' });
    expect(files).toHaveLength(2);
    expect(readFileSync(join(directory, 'kept.txt'), 'utf8')).toBe('before');
    expect(existsSync(join(directory, 'made.txt'))).toBe(false);
    // The undone turn leaves one system entry in its place, which keeps the words of the message.
    expect(await host.sessions.messages(chat)).toMatchObject([{ role: 'system', kind: 'undone', text: 'Change the files' }]);

    await host.sessions.move(chat, project);
    expect((await host.sessions.get(chat)).directory).toBe(project);
    await host.sessions.remove(chat);
    expect((await host.sessions.list()).map(({ id }) => id)).not.toContain(chat);
    await expect(host.sessions.messages(chat)).rejects.toMatchObject({ code: 'not_found', message: 'That item no longer exists.' });
  });

  it('hands attachments over, the large ones by their path', async () => {
    const { host, project, home } = bench;
    const directory = join(project, 'attached');
    await mkdir(directory);
    // The name has `#`, a space and `%`, which would break the path if it went into a URL
    // unescaped.
    const small = join(home, 'a#b 50%.txt');
    const large = join(home, 'film.bin');
    writeFileSync(small, 'the password is swordfish');
    writeFileSync(large, Buffer.alloc(5 * 1024 * 1024));
    const chat = await bench.chat({ directory });
    bench.say((asked) => ({ text: JSON.stringify(asked.messages).includes('swordfish') ? 'Read.' : 'Nothing there.' }));
    const from = bench.events.length;
    // Three kinds at once: a file as an object, a file as a plain path, and a folder. Only the
    // small file is listed in `files`; the 5 MB one and the folder are named by path in the text.
    await host.sessions.promptAsync(chat, { text: 'Look', files: [{ path: small }, large, home] });
    await bench.event('turn.completed', ({ sessionId }) => sessionId === chat, from);
    const [message, answer] = await host.sessions.messages(chat);
    expect(message).toMatchObject({
      text: expect.stringContaining(`saved at: ${join(directory, 'film.bin')}, ${home}. Open them`),
      files: [{ name: 'a#b 50%.txt' }],
    });
    expect(answer?.parts).toMatchObject([{ text: 'Read.' }]);
  });

  it('has its plan told to the window and to the agent', async () => {
    const { host } = bench;
    const chat = await bench.chat();
    const plan = (...todos: [string, string][]) => ({
      calls: [{ name: 'todo_update', input: { todos: todos.map(([content, status]) => ({ content, status })) } }],
    });
    const from = bench.events.length;
    // The second plan no longer mentions `Print`. The host does not drop the item but reports it
    // as `cancelled`.
    bench.say(plan(['Draw', 'in_progress'], ['Print', 'pending']), plan(['Draw', 'completed']), { text: 'Half done.' });
    await bench.ask(chat, 'Make a poster');
    const plans = bench.events
      .slice(from)
      .flatMap((event) => (event.type === 'plan.updated' ? [event.data.todos.map(({ content, status }) => `${content} ${status}`)] : []));
    expect(plans).toEqual([
      ['Draw in_progress', 'Print pending'],
      ['Draw completed', 'Print cancelled'],
    ]);
    // The reply shows whether the next request carried the plan, with the finished item ticked.
    bench.say((asked) => ({ text: lastWords(asked).includes('[x] Draw') ? 'I know the plan.' : 'What plan?' }));
    await bench.ask(chat, 'Go on');
    expect((await host.sessions.messages(chat)).at(-1)?.parts).toMatchObject([{ text: 'I know the plan.' }]);

    const [first] = await host.sessions.messages(chat);
    // Undoing the first message takes the plan away too, since the host reads the plans anew after
    // an undo.
    await host.sessions.undo(chat, { messageId: first?.id ?? '' });
    expect(await host.sessions.todos(chat)).toEqual([]);
  });
});

it('the agent hears which Python has the packages of a skill, in its next turn if they come late', async () => {
  const told: string[] = [];
  const state = {
    busy: new Set(['busy']),
    // A logged line fails the test. `events` logs a listener's fault from its `catch`, so the
    // failure thrown here leaves `emit` and is not swallowed.
    log: (line: string) => expect.fail(line),
    options: { owners: { mine: () => true }, skillRequirements: { ensure: async () => ({ ok: true, installed: [], failed: [], python: 'skill-python' }) } },
  } as unknown as HostState;
  const events = createEvents(state);
  const prepare = createPrepareSkill(state, { log: () => {} } as unknown as StepLog, async (chat, note) => void told.push(`${chat}: ${note}`), events);
  for (const chat of ['busy', 'over']) await prepare(chat, 'charts');
  // Only the chat with a running turn is told at once; the note for `over` waits.
  expect(told).toEqual([expect.stringMatching(/^busy: .*charts.*`skill-python`/)]);
  state.busy.add('over');
  events.emit({ type: 'turn.started', sessionId: 'over', at: 1, data: {} });
  // Nothing is awaited after `emit`, so the waiting note has to go out while `turn.started` is
  // being told.
  expect(told).toHaveLength(2);
});

describe("the agent's instructions", () => {
  it('speak only of tools that it has', async () => {
    const appRoot = join(import.meta.dirname, '../../../..');
    const servers = ownServers(appRoot, tmpdir());
    const bench = await startBench({ builtinMcp: servers });
    await bench.host.start();
    // Tools of a server that has not connected yet could be absent from the requests, and the
    // comparison below would fail.
    await until('the tool servers', async () => (await bench.host.mcp.status()).every(({ status }) => status === 'connected'));
    const groups = Object.keys(LATER_TOOLS);
    // The model first asks for all later groups. The first request with tools thus shows the
    // starting set, the second the full one.
    bench.say({ calls: [{ name: 'more_tools', input: { groups } }] }, { text: 'Hello.' });
    await bench.ask(await bench.chat(), 'Hello');
    const [first, asked] = bench.model.asked.filter(({ tools }) => tools?.length);
    // What the agent may need at once, and no more: every request carries it.
    expect(first?.tools?.length).toBeLessThan(16);
    // Strips the server's part of the name, so that the tools compare with the plain names that
    // the servers and the instructions use.
    const offered = asked?.tools?.map(({ function: tool }) => tool.name.replace(/^agent-vantle-[a-z]+_/, '')) ?? [];
    expect(offered).toEqual(expect.arrayContaining(servers.flatMap(({ tools }) => tools)));

    const named = [...String(asked?.messages[0]?.content).matchAll(/`([a-z_]+)`/g)].map(([, name]) => name);
    // A folder, and endings of names.
    const others = ['more_tools', '_edit', '_to_delete'];
    // Compares the leftover names with an empty list, so a failure shows which names have no tool.
    expect([...new Set(named)].filter((name) => !offered.includes(name ?? '') && !others.includes(name ?? ''))).toEqual([]);
    await bench.close();
  }, 60_000);
});

describe('a terminal', () => {
  onPosix(
    'takes input, shows output from the start, and ends',
    async () => {
      const bench = await startBench();
      // Has to come before `start`: afterwards an unknown id gives a different error, as checked
      // below.
      await expect(bench.host.pty.connect('pty_1')).rejects.toMatchObject({ code: 'not_started' });
      await bench.host.start();
      // Sizes too small to use: 0 columns become 80 and 1 row becomes 2. `stty size` prints rows
      // first, hence `2 80`.
      const { id } = await bench.host.pty.create({ directory: bench.project, cols: 0, rows: 1 });
      const terminal = await bench.host.pty.connect(id);
      await expect(bench.host.pty.connect('pty_none')).rejects.toThrow('The terminal could not connect.');
      let output = '';
      // `null` stands for still running, because 0 is a real exit code.
      let exit: number | null = null;
      terminal.onData((text) => {
        output += text;
      });
      terminal.onExit(({ code }) => {
        exit = code;
      });
      terminal.write('pwd; stty size; exit\r');
      await until('the end of the terminal', () => exit !== null);
      expect(exit).toBe(0);
      expect(output).toContain(bench.project);
      expect(output).toContain('2 80');
      await bench.close();
    },
    30_000,
  );
});
