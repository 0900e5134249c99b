import { execFileSync } from 'node:child_process';
import { existsSync, mkdtempSync, readFileSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { ToolPart } from '@agent-vantle/contract';
import { afterAll, beforeAll, describe, expect, it } from 'vitest';
import { HELPERS_DONE } from '../child-sessions';
import { ownServers } from '../engine';
import { MODE_TABLE, type ModeId } from '../modes';
import { type Bench, startBench } from './testing/bench';

const shell = (command: string) => ({ calls: [{ name: 'shell', input: { command } }] });
const write = (filePath: string, content: string) => ({ calls: [{ name: 'write', input: { filePath, content } }] });
const lastWords = (asked: { messages: { content: unknown }[] }) => JSON.stringify(asked.messages.at(-1)?.content);

async function until(what: string, met: () => unknown): Promise<void> {
  for (const end = Date.now() + 15_000; Date.now() < end; await sleep(10)) if (await met()) return;
  throw new Error(`in vain: ${what}`);
}

async function toolParts(bench: Bench, chat: string): Promise<ToolPart[]> {
  return (await bench.host.sessions.messages(chat)).flatMap(({ parts }) => parts.filter((part) => part.kind === 'tool'));
}

describe('a chat', () => {
  let bench: Bench;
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
    const titles = () =>
      bench.events.flatMap((event) => (event.type === 'session.updated' && event.sessionId === chat ? (event.data.session.title ?? []) : []));
    await until('a better title', async () => (await host.sessions.get(chat)).title === 'A better title');
    expect(titles()).toContain('Plan a trip to Doha for');

    await host.sessions.rename(chat, 'x'.repeat(300));
    await bench.ask(chat, 'And now the hotels');
    expect((await host.sessions.get(chat)).title).toBe('x'.repeat(120));
  });

  it('queues a message behind the running turn, steers one into it, and stops', async () => {
    const { host } = bench;
    const chat = await bench.chat();
    const from = bench.events.length;
    bench.say(shell('sleep 0.6'), (asked) => ({ text: lastWords(asked).includes('hurry') ? 'Hurrying.' : 'Not told.' }), { text: 'The queued one.' });
    await host.sessions.promptAsync(chat, { text: 'Work slowly' });
    await bench.event('turn.part', ({ data }) => data.part.kind === 'tool' && data.part.status === 'running', from);
    await host.sessions.promptAsync(chat, { text: 'And then this' });
    await host.sessions.promptAsync(chat, { text: 'Please hurry', now: true });
    await until(
      'two finished turns',
      () => bench.events.slice(from).filter(({ type, sessionId }) => type === 'turn.completed' && sessionId === chat).length === 2,
    );
    const said = (await host.sessions.messages(chat)).flatMap(({ parts }) => parts.flatMap((part) => (part.kind === 'text' ? part.text : [])));
    expect(said).toEqual(['Hurrying.', 'The queued one.']);

    bench.say(shell('sleep 30'));
    const stopping = bench.events.length;
    await host.sessions.promptAsync(chat, { text: 'Sleep' });
    await bench.event('turn.part', ({ data }) => data.part.kind === 'tool' && data.part.status === 'running', stopping);
    expect(host.busyCount()).toBe(1);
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
    const sent = host.sessions.promptAsync(chat, { text: 'Work' });
    await Promise.all([host.sessions.abort(chat), sent]);
    await bench.event('turn.interrupted', ({ sessionId }) => sessionId === chat, from);
    bench.hush();

    bench.say(shell('sleep 30'));
    await host.sessions.promptAsync(chat, { text: 'Sleep' });
    await bench.event('turn.part', ({ data }) => data.part.kind === 'tool' && data.part.status === 'running', from);
    await host.sessions.remove(chat);
    await bench.event('session.deleted', ({ sessionId }) => sessionId === chat, from);
    expect(host.busyCount()).toBe(0);
    expect(await host.steps.list(chat)).toEqual([]);
    expect(existsSync(join(project, 'too-late'))).toBe(false);
  });

  it('works in the mode that was chosen, else in that of its first request, with tools that the agent has', async () => {
    const { host, model } = bench;
    const chat = await bench.chat();
    const send = async (text: string, mode?: string) => {
      const from = bench.events.length;
      await host.sessions.promptAsync(chat, { text, mode });
      await bench.event('turn.completed', ({ sessionId }) => sessionId === chat, from);
      const asked = model.asked.findLast(({ tools }) => tools?.length);
      const notes = String(asked?.messages.findLast(({ role }) => role === 'user')?.content).split('<work_mode>')[1] ?? '';
      const offered = asked?.tools?.map(({ function: tool }) => tool.name);
      expect(offered).toEqual(expect.arrayContaining([...notes.matchAll(/`(\w+)`/g)].map(([, name]) => name)));
      return [...notes.matchAll(/(\w+) discipline:/g)].map(([, label]) => label);
    };
    expect(await send('Hello there')).toEqual([]);
    for (const mode of ['development', 'content', 'design', 'research', 'video']) {
      expect(await send('Go on', mode)).toEqual([MODE_TABLE[mode as ModeId].label]);
    }
    expect(await send('Go on')).toEqual([]);
    expect(await send('Rewrite the newsletter')).toEqual(['Content']);
    expect(await send('Now debug the python code', 'general')).toEqual(['Content', 'Development']);
    expect(await send('Thank you')).toEqual(['Content']);
  });

  it('shows the output of its running command', async () => {
    const { host } = bench;
    const chat = await bench.chat();
    const command = "seq -f 'line %04g' 1 2000; sleep 30";
    bench.say(shell(command));
    await host.sessions.promptAsync(chat, { text: 'Count' });
    await until('the output', async () => ((await host.sessions.runOutput(chat, command))?.size ?? 0) >= 20_000);
    const output = await host.sessions.runOutput(chat, command);
    expect(output?.head.startsWith('line 0001\n')).toBe(true);
    expect(output?.head).toHaveLength(4096);
    expect(output?.tail.endsWith('line 2000\n')).toBe(true);
    expect(output?.tail).toHaveLength(6144);
    await host.sessions.abort(chat);
    await until('its end', async () => (await host.sessions.runOutput(chat, command)) === null);
  });

  it('gives back the files when a turn is undone, then moves and goes', async () => {
    const { host, project } = bench;
    const directory = join(project, 'undo');
    await mkdir(directory);
    writeFileSync(join(directory, 'kept.txt'), 'before');
    const chat = await bench.chat({ directory });
    const from = bench.events.length;
    bench.say(write('kept.txt', 'after'), shell('echo new > made.txt'), { text: 'Changed.' });
    await bench.ask(chat, 'Change the files');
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
    expect(await host.sessions.messages(chat)).toEqual([]);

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
    const small = join(home, 'a#b 50%.txt');
    const large = join(home, 'film.bin');
    writeFileSync(small, 'the password is swordfish');
    writeFileSync(large, Buffer.alloc(5 * 1024 * 1024));
    const chat = await bench.chat({ directory });
    bench.say((asked) => ({ text: JSON.stringify(asked.messages).includes('swordfish') ? 'Read.' : 'Nothing there.' }));
    const from = bench.events.length;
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
    bench.say(plan(['Draw', 'in_progress'], ['Print', 'pending']), plan(['Draw', 'completed']), { text: 'Half done.' });
    await bench.ask(chat, 'Make a poster');
    const plans = bench.events
      .slice(from)
      .flatMap((event) => (event.type === 'plan.updated' ? [event.data.todos.map(({ content, status }) => `${content} ${status}`)] : []));
    expect(plans).toEqual([
      ['Draw in_progress', 'Print pending'],
      ['Draw completed', 'Print cancelled'],
    ]);
    bench.say((asked) => ({ text: lastWords(asked).includes('[x] Draw') ? 'I know the plan.' : 'What plan?' }));
    await bench.ask(chat, 'Go on');
    expect((await host.sessions.messages(chat)).at(-1)?.parts).toMatchObject([{ text: 'I know the plan.' }]);

    const [first] = await host.sessions.messages(chat);
    await host.sessions.undo(chat, { messageId: first?.id ?? '' });
    expect(await host.sessions.todos(chat)).toEqual([]);
  });
});

describe("the agent's instructions", () => {
  it('speak only of tools that it has', async () => {
    const appRoot = join(import.meta.dirname, '../../../..');
    execFileSync(process.execPath, [join(appRoot, '../scripts/build.mjs'), 'app'], { stdio: 'pipe' });
    const servers = ownServers(appRoot, tmpdir());
    const bench = await startBench({ builtinMcp: servers });
    await bench.host.start();
    await until('the tool servers', async () => (await bench.host.mcp.status()).every(({ status }) => status === 'connected'));
    await bench.ask(await bench.chat(), 'Hello');
    const asked = bench.model.asked.findLast(({ tools }) => tools?.length);
    const offered = asked?.tools?.map(({ function: tool }) => tool.name.replace(/^agent-vantle-[a-z]+_/, '')) ?? [];
    expect(offered).toEqual(expect.arrayContaining(servers.flatMap(({ tools }) => tools)));

    const named = [...String(asked?.messages[0]?.content).matchAll(/`([a-z_]+)`/g)].map(([, name]) => name);
    // The folder is no tool.
    expect([...new Set(named)].filter((name) => !offered.includes(name ?? ''))).toEqual(['_to_delete']);
    await bench.close();
  }, 60_000);
});

describe('a terminal', () => {
  it('takes input, shows output from the start, and ends', async () => {
    const bench = await startBench();
    await expect(bench.host.pty.connect('pty_1')).rejects.toMatchObject({ code: 'not_started' });
    await bench.host.start();
    const { id } = await bench.host.pty.create({ directory: bench.project, cols: 0, rows: 1 });
    const terminal = await bench.host.pty.connect(id);
    await expect(bench.host.pty.connect('pty_none')).rejects.toThrow('The terminal could not connect.');
    let output = '';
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
  }, 30_000);
});

describe('what the person allows', () => {
  let bench: Bench;
  beforeAll(async () => {
    bench = await startBench({ settings: { approval: 'ask' }, questionWaitMs: 400 });
    await bench.host.start();
  }, 60_000);
  afterAll(() => bench.close());

  it('runs nothing before the answer, and the agent goes on after a refusal', async () => {
    const { host, project } = bench;
    const chat = await bench.chat();
    const marker = join(project, 'marker');
    bench.say(shell('touch marker'), (asked) => ({ text: JSON.stringify(asked.messages).includes('Use a file tool') ? 'I will.' : 'Hm.' }));
    const from = bench.events.length;
    await host.sessions.promptAsync(chat, { text: 'Leave a mark' });
    const { data } = await bench.event('approval.requested', ({ sessionId }) => sessionId === chat, from);
    expect(data).toMatchObject({ action: 'shell', resources: ['touch marker'], title: 'Run a command' });
    expect(await host.approvals.list(chat)).toHaveLength(1);
    expect(existsSync(marker)).toBe(false);

    await host.approvals.reply(chat, data.requestId, 'reject', 'Use a file tool');
    await bench.event('turn.completed', ({ sessionId }) => sessionId === chat, from);
    expect(existsSync(marker)).toBe(false);
    expect(await toolParts(bench, chat)).toMatchObject([{ status: 'error' }]);
    expect(await host.steps.list(chat)).toContainEqual(
      expect.objectContaining({
        kind: 'approval',
        decision: 'denied',
        scope: 'once',
        automatic: false,
        input: expect.objectContaining({ command: 'touch marker' }),
      }),
    );
  });

  it('keeps the steps of two chats apart whose models number their calls alike', async () => {
    const { host } = bench;
    const from = bench.events.length;
    const ask = async (command: string) => {
      const chat = await bench.chat();
      bench.say(shell(command));
      await host.sessions.promptAsync(chat, { text: 'Work' });
      const { data } = await bench.event('approval.requested', ({ sessionId }) => sessionId === chat, from);
      return { chat, ...data };
    };
    const [first, second] = [await ask('touch first'), await ask('touch second')];
    expect(first.toolCallId).toBe(second.toolCallId);
    for (const { chat, requestId } of [first, second]) await host.approvals.reply(chat, requestId, 'once');
    for (const { chat, resources } of [first, second]) {
      await bench.event('turn.completed', ({ sessionId }) => sessionId === chat, from);
      expect(await host.steps.list(chat)).toContainEqual(
        expect.objectContaining({ kind: 'approval', input: expect.objectContaining({ command: resources[0] }) }),
      );
      const names = bench.events.flatMap((event) =>
        event.type === 'turn.part' && event.sessionId === chat && event.data.part.kind === 'tool' ? event.data.part.tool : [],
      );
      expect(new Set(names)).toEqual(new Set(['shell']));
    }
  });

  it('asks once for what is allowed for the whole chat', async () => {
    const { host, project } = bench;
    const chat = await bench.chat();
    const from = bench.events.length;
    bench.say(shell('touch one'), shell('touch two'), { text: 'Both.' });
    await host.sessions.promptAsync(chat, { text: 'Twice' });
    const { data } = await bench.event('approval.requested', ({ sessionId }) => sessionId === chat, from);
    await host.approvals.reply(chat, data.requestId, 'always', undefined, 'chat');
    await bench.event('turn.completed', ({ sessionId }) => sessionId === chat, from);
    expect(existsSync(join(project, 'two'))).toBe(true);
    expect(bench.events.slice(from).filter(({ type }) => type === 'approval.requested')).toHaveLength(1);
  });

  it('refuses paths outside the chat unasked, until a message asks to look there', async () => {
    const { host } = bench;
    await host.configure({ approval: 'edit' });
    const chat = await bench.chat();
    bench.say(shell('cat /etc/hostname'), { text: 'No.' });
    await bench.ask(chat, 'What is this machine called?');
    // Who asked to look has not asked to change anything.
    bench.say(shell('cat /etc/hostname'), shell('cat /etc/hostname > /var/tmp/av-copy'), { text: 'Yes.' });
    const asked = bench.ask(chat, 'Look everywhere on my computer');
    const { data } = await bench.event('approval.requested');
    expect(data).toMatchObject({ action: 'external_directory', resources: expect.arrayContaining(['/var/tmp/*']) });
    await host.approvals.reply(chat, data.requestId, 'reject');
    await asked;
    expect((await toolParts(bench, chat)).map(({ status }) => status)).toEqual(['error', 'completed', 'error']);
    expect(await host.steps.list(chat)).toEqual(
      expect.arrayContaining([
        expect.objectContaining({ kind: 'approval', decision: 'denied', scope: 'outside', automatic: true }),
        expect.objectContaining({ kind: 'approval', decision: 'allowed', scope: 'folder', automatic: true }),
      ]),
    );
  });

  it('holds every chat to a stricter mode at once, also while they work, and lets a looser one pass what waits', async () => {
    const { host } = bench;
    await host.configure({ approval: 'edit' });
    const { pid } = host.health();
    const [working, other] = [await bench.chat(), await bench.chat()];
    const from = bench.events.length;
    const isAsked = (chat: string) => bench.event('approval.requested', ({ sessionId }) => sessionId === chat, from);
    bench.say(shell('sleep 1'), write('later.txt', 'a'), { text: 'Done.' });
    await host.sessions.promptAsync(working, { text: 'Work' });
    await bench.event('turn.part', ({ data }) => data.part.kind === 'tool' && data.part.status === 'running', from);
    expect(await host.configure({ approval: 'ask' })).toMatchObject({ pending: true });
    await isAsked(working);
    bench.say(write('other.txt', 'a'), { text: 'Done.' });
    await host.sessions.promptAsync(other, { text: 'Work, too' });
    await isAsked(other);
    expect(host.health().pid).toBe(pid);

    await host.configure({ approval: 'edit' });
    for (const chat of [working, other]) await bench.event('turn.completed', ({ sessionId }) => sessionId === chat, from);
  });

  it.each([
    ['ask', ['write', 'touch b', 'rm -r made']],
    ['edit', ['rm -r made']],
    ['full', ['rm -r made']],
  ] as const)('in mode "%s" is asked for %j', async (approval, expected) => {
    const { host, project } = bench;
    await host.configure({ approval });
    const directory = join(project, `mode-${approval}`);
    await mkdir(join(directory, 'made'), { recursive: true });
    const chat = await bench.chat({ directory });
    const from = bench.events.length;
    bench.say(write('a.txt', 'a'), shell('touch b'), shell('ls'), shell('xdg-open a.txt'), shell('rm -r made'), { text: 'Done.' });
    await host.sessions.promptAsync(chat, { text: 'Work' });
    for (const asked of expected) {
      const { data } = await bench.event(
        'approval.requested',
        ({ data }) => (asked === 'write' ? data.action === 'edit' : data.resources.includes(asked)),
        from,
      );
      await host.approvals.reply(chat, data.requestId, 'once');
    }
    await bench.event('turn.completed', ({ sessionId }) => sessionId === chat, from);
    expect(bench.events.slice(from).filter(({ type }) => type === 'approval.requested')).toHaveLength(expected.length);
    expect((await toolParts(bench, chat)).map(({ status }) => status)).toEqual(['completed', 'completed', 'completed', 'error', 'completed']);
  });

  it('brings questions and answers across, and answers by itself when nobody does', async () => {
    const { host } = bench;
    const chat = await bench.chat();
    const question = (asked: string) => ({
      calls: [
        { name: 'question', input: { questions: [{ question: asked, header: 'Colour', options: [{ label: 'Red' }, { label: 'Blue', recommended: true }] }] } },
      ],
    });
    const from = bench.events.length;
    bench.say(question('Which colour?'), { text: 'Fine.' });
    await host.sessions.promptAsync(chat, { text: 'Paint it' });
    const { data } = await bench.event('question.requested', ({ sessionId }) => sessionId === chat, from);
    expect(data).not.toHaveProperty('keys');
    expect(data.questions[0]?.options.map(({ label }) => label)).toEqual(['Blue', 'Red']);
    await host.questions.reply(chat, data.questionId, [['Red']]);
    await bench.event('turn.completed', ({ sessionId }) => sessionId === chat, from);
    await expect(host.questions.reply(chat, data.questionId, [['Red']])).rejects.toThrow('That question was already answered.');

    bench.say(question('And the frame?'), { text: 'Fine.' });
    await bench.ask(chat, 'Frame it');
    const [first, second] = await toolParts(bench, chat);
    expect(first?.output).toContain('Red');
    expect(second?.output).toMatch(/^Nobody answered in time[^]+Blue/);
    await until('its step', async () => (await host.steps.list(chat)).some((step) => step.kind === 'answered' && step.answers[0]?.[0] === 'Blue'));
  });
});

describe('an engine that goes', () => {
  let bench: Bench;
  beforeAll(async () => {
    bench = await startBench();
  });
  afterAll(() => bench.close());

  it('survives being killed in a turn, fails clearly after the fourth time, and can be started again', async () => {
    const { host } = bench;
    await host.start();
    const chat = await bench.chat();
    await bench.ask(chat, 'Remember this');
    bench.say(shell('sleep 30'));
    for (let kill = 1; kill <= 4; kill += 1) {
      const from = bench.events.length;
      if (kill === 1) {
        await host.sessions.promptAsync(chat, { text: 'Work' });
        await bench.event('turn.part', ({ data }) => data.part.kind === 'tool' && data.part.status === 'running', from);
      }
      const { pid } = host.health();
      process.kill(pid as number, 'SIGKILL');
      await bench.event('engine.state', ({ data }) => data.state === (kill < 4 ? 'restarting' : 'failed'), from);
      if (kill === 1) {
        expect((await bench.event('turn.interrupted', undefined, from)).data).toEqual({ reason: 'engine_restart' });
        await expect(host.sessions.messages(chat)).rejects.toMatchObject({ code: 'not_started' });
      }
      if (kill < 4) await bench.event('engine.state', ({ data }) => data.state === 'ready' && data.pid !== pid, from);
      if (kill === 1) {
        bench.say({ text: 'Still here.' });
        await bench.ask(chat, 'Are you there?');
        expect((await host.sessions.messages(chat)).map(({ role }) => role)).toContain('assistant');
      }
    }
    expect(host.health()).toMatchObject({ state: 'failed', pid: null, lastError: 'The engine could not be started.' });
    await host.start();
    expect(host.health()).toMatchObject({ state: 'ready', lastError: null });
    await bench.ask(chat, 'And now?');
  }, 60_000);

  it('carries on after the application was closed in the middle of a turn, by the same leave as before', async () => {
    const named = realpathSync(mkdtempSync('/var/tmp/av-named-'));
    await bench.host.configure({ approval: 'ask' });
    const chat = await bench.chat();
    const from = bench.events.length;
    bench.say(shell('sleep 30'));
    await bench.host.sessions.promptAsync(chat, { text: `Écris-moi une note pour le dossier ${named}`, acceptAll: true });
    await bench.event('turn.part', ({ data }) => data.part.kind === 'tool' && data.part.status === 'running', from);
    await bench.host.stop();

    bench.say(
      (asked) => {
        const notes = lastWords(asked);
        const isNote = notes.includes('The app restarted (an update) while you were working') && notes.includes('Keep writing to the person in French');
        return isNote ? shell(`touch ${named}/carried-on`) : { text: 'Lost.' };
      },
      { text: 'Carried on.' },
    );
    const next = bench.events.length;
    await bench.reopen({ settings: { approval: 'ask' } }).start();
    await bench.event('turn.completed', ({ sessionId }) => sessionId === chat, next);
    expect((await bench.host.sessions.messages(chat)).at(-1)?.parts).toMatchObject([{ text: 'Carried on.' }]);
    expect(existsSync(join(named, 'carried-on'))).toBe(true);
    rmSync(named, { recursive: true });
    await bench.host.configure({ approval: 'edit' });
  }, 60_000);

  it('leaves work alone that ended with the engine', async () => {
    const chat = await bench.chat();
    const from = bench.events.length;
    bench.say(shell('sleep 30'));
    await bench.host.sessions.promptAsync(chat, { text: 'A long task' });
    await bench.event('turn.part', ({ data }) => data.part.kind === 'tool' && data.part.status === 'running', from);
    process.kill(bench.host.health().pid as number, 'SIGKILL');
    await bench.event('engine.state', ({ data }) => data.state === 'restarting', from);
    expect(existsSync(join(bench.home, 'engine/vantle/resume.json'))).toBe(false);
    await bench.event('engine.state', ({ data }) => data.state === 'ready', bench.events.length);
  }, 60_000);

  it('shows nothing of one account to another', async () => {
    const { host } = bench;
    bench.signIn('Ada@Example.org ');
    const chat = await bench.chat();
    bench.say({ text: 'Ada.', pace: 300 });
    await host.sessions.promptAsync(chat, { text: 'Mine' });
    bench.signIn('bob@example.org');
    const from = bench.events.length;
    expect(await host.sessions.list()).toEqual([]);
    await expect(host.sessions.messages(chat)).rejects.toMatchObject({ code: 'forbidden', message: 'This conversation belongs to another account.' });
    await until('the end of the turn', () => host.busyCount() === 0);
    expect(bench.events.slice(from).filter(({ sessionId }) => sessionId === chat)).toEqual([]);
    bench.signIn('ada@example.org');
    expect((await host.sessions.list()).map(({ id }) => id)).toEqual([chat]);
  });

  it('ends the work of an account that signs out: the next one pays for none of it and gets its own settings', async () => {
    const { host, project } = bench;
    bench.signIn('ada@example.org');
    const chat = await bench.chat();
    const from = bench.events.length;
    bench.say(shell('sleep 2; touch after-sign-out'));
    await host.sessions.promptAsync(chat, { text: 'A long task' });
    await bench.event('turn.part', ({ data }) => data.part.kind === 'tool' && data.part.status === 'running', from);
    expect(await host.configure({ approval: 'full' })).toMatchObject({ pending: true });
    bench.signIn('bob@example.org');
    expect(await host.configure({})).toEqual({ restarted: true });
    expect(host.busyCount()).toBe(0);
    await sleep(2000);
    expect(existsSync(join(project, 'after-sign-out'))).toBe(false);
  }, 30_000);

  it('restarts for settings only between turns', async () => {
    const { host } = bench;
    const chat = await bench.chat();
    const { pid } = host.health();
    const from = bench.events.length;
    bench.say(shell('sleep 0.5'), { text: 'Done.' });
    await host.sessions.promptAsync(chat, { text: 'Work' });
    await bench.event('turn.started', undefined, from);
    expect(await host.configure({ model: 'vantle-pro' })).toEqual({ restarted: false });
    expect(await host.configure({ approval: 'edit' })).toEqual({ restarted: false, pending: true });
    await bench.event('turn.completed', undefined, from);
    await bench.event('engine.state', ({ data }) => data.state === 'ready' && data.pid !== pid, from);
  });

  it('comes back from a crash with the settings that were made meanwhile', async () => {
    const { host, project } = bench;
    await host.configure({ approval: 'ask' });
    const from = bench.events.length;
    process.kill(host.health().pid as number, 'SIGKILL');
    await bench.event('engine.state', ({ data }) => data.state === 'restarting', from);
    // The former engine may have reported itself ready once more before it went.
    const gone = bench.events.length;
    expect(await host.configure({ approval: 'edit' })).toEqual({ restarted: false });
    await bench.event('engine.state', ({ data }) => data.state === 'ready', gone);
    bench.say(write('unasked.txt', 'a'));
    await bench.ask(await bench.chat(), 'Write it');
    expect(existsSync(join(project, 'unasked.txt'))).toBe(true);
  }, 30_000);

  it('is stopped while it starts without leaving a process', async () => {
    const host = bench.reopen();
    const started = host.start().catch((error) => error);
    await sleep(60);
    await host.stop();
    expect(await started).toMatchObject({ code: 'engine_unavailable' });
    expect(host.health()).toMatchObject({ state: 'stopped', pid: null });
  });

  it('tells the agent nothing of the person who was signed in before', async () => {
    let key = 'ada';
    const answer = async () => Response.json({ enabled: true, profile: `<user_profile>\nKnown: ${key}\n</user_profile>` });
    const host = bench.reopen({ account: { apiKey: () => key }, fetchImpl: answer as typeof fetch });
    await host.start();
    const told = async () => {
      await bench.ask(await bench.chat(), 'Hello');
      return /Known: \w+/.exec(String(bench.model.asked.findLast(({ tools }) => tools?.length)?.messages[0]?.content))?.[0];
    };
    expect(await told()).toBe('Known: ada');
    key = 'bob';
    expect(await host.configure({})).toEqual({ restarted: true });
    expect(await told()).toBe('Known: bob');
    await host.stop();
  });
});

describe('connectors', () => {
  const secret = 'sk-connector-0123456789-wxyz';
  const notes = { id: 'my-notes', command: [process.execPath, join(import.meta.dirname, 'testing/connector.mjs')], env: { API_KEY: secret } };
  let bench: Bench;
  beforeAll(async () => {
    bench = await startBench({ connectorCatalog: [{ id: 'my-notes', name: 'Notebook' }] });
    await bench.host.start();
  }, 60_000);
  afterAll(() => bench.close());

  it('come and go in the running engine, and keep their secrets', async () => {
    const { host } = bench;
    const { pid } = host.health();
    expect(await host.configure({ mcpServers: [notes] })).toEqual({ restarted: false, live: true });
    await until('the connection', () => host.mcp.connectors()[0]?.status === 'connected');

    const chat = await bench.chat();
    const from = bench.events.length;
    bench.say({ calls: [{ name: 'my-notes_lookup', input: {} }] }, shell('env'), { text: 'Looked.' });
    await host.sessions.promptAsync(chat, { text: 'Ask the Notebook' });
    const { data } = await bench.event('approval.requested', ({ sessionId }) => sessionId === chat, from);
    expect(data.action).toBe('my-notes_lookup');
    await host.approvals.reply(chat, data.requestId, 'once');
    await bench.event('turn.completed', ({ sessionId }) => sessionId === chat, from);
    const [looked, environment] = await toolParts(bench, chat);
    expect(looked?.output).toContain('key ends in wxyz');
    expect(environment?.output).toContain('PATH=');
    expect(environment?.output).not.toMatch(/sk-connector|relay-secret|VANTLE_PASSWORD|AV_MCP_/);

    expect(await host.configure({ mcpServers: [] })).toEqual({ restarted: false, live: true });
    expect(host.mcp.connectors()).toEqual([]);
    expect(host.health().pid).toBe(pid);
    expect(bench.log.join('\n')).not.toContain(secret);
  });

  it('get their secrets from a new engine, too, which shows them to nobody', async () => {
    const { host } = bench;
    await host.configure({ mcpServers: [notes] });
    await host.stop();
    await host.start();
    const chat = await bench.chat();
    const from = bench.events.length;
    bench.say({ calls: [{ name: 'my-notes_lookup', input: {} }] }, { text: 'Looked.' });
    await host.sessions.promptAsync(chat, { text: 'Ask the Notebook' });
    const { data } = await bench.event('approval.requested', ({ sessionId }) => sessionId === chat, from);
    await host.approvals.reply(chat, data.requestId, 'once');
    await bench.event('turn.completed', ({ sessionId }) => sessionId === chat, from);
    expect((await toolParts(bench, chat))[0]?.output).toContain('key ends in wxyz');
    expect(readFileSync(`/proc/${host.health().pid}/environ`, 'utf8')).not.toContain(secret);
  });

  it('are off in a chat that never named them', async () => {
    const chat = await bench.chat();
    bench.say((asked) => ({ text: `offered: ${asked.tools?.some(({ function: tool }) => tool.name === 'my-notes_lookup')}` }));
    await bench.ask(chat, 'Just talk');
    expect((await bench.host.sessions.messages(chat)).at(-1)?.parts).toMatchObject([{ text: 'offered: false' }]);
  });
});

describe('helper agents', () => {
  let bench: Bench;
  beforeAll(async () => {
    bench = await startBench({ settings: { approval: 'ask', agentsMode: 'team' } });
    await bench.host.start();
  }, 60_000);
  afterAll(() => bench.close());

  it('ask the person in the chat that started them', async () => {
    const { host, project } = bench;
    const chat = await bench.chat();
    const from = bench.events.length;
    bench.say(
      { calls: [{ name: 'subagent', input: { agent: 'builder', description: 'Touch it', prompt: 'Touch the file.' } }] },
      shell('touch helped'),
      { text: 'Touched.' },
      { text: 'All done.' },
    );
    await host.sessions.promptAsync(chat, { text: 'Have it touched' });
    const { sessionId, data, child } = await bench.event('approval.requested', undefined, from);
    // Only an event of the chat itself reaches its screen.
    expect([sessionId, child]).toEqual([chat, undefined]);
    expect(data.fromSessionId).toMatch(/^ses_/);
    expect(await host.approvals.list(chat)).toMatchObject([{ requestId: data.requestId }]);
    await host.approvals.reply(chat, data.requestId, 'once');
    await bench.event('turn.completed', (event) => event.sessionId === chat, from);
    expect(existsSync(join(project, 'helped'))).toBe(true);
    expect(bench.events.slice(from).filter((event) => event.sessionId === data.fromSessionId && !event.child)).toEqual([]);
    expect(JSON.stringify(bench.model.asked)).not.toContain(HELPERS_DONE);
  });

  it('work by what the person allows for the whole chat, also when they ask already', async () => {
    const { host, project } = bench;
    const chat = await bench.chat();
    const from = bench.events.length;
    const brief = { calls: [{ name: 'subagent', input: { agent: 'builder', description: 'Touch it', prompt: 'Touch the file.' } }] };
    bench.say(brief, write('first.txt', 'a'), shell('touch second'), shell('rm -r second'), { text: 'Touched.' }, { text: 'All done.' });
    await host.sessions.promptAsync(chat, { text: 'Have it touched' });
    const { data } = await bench.event('approval.requested', undefined, from);
    expect(data).toMatchObject({ sessionId: chat, step: { tool: 'write', input: { filePath: 'first.txt' } } });
    expect(await host.approvals.list(chat)).toMatchObject([{ sessionId: chat, step: { tool: 'write' } }]);
    await host.approvals.setAcceptAll(chat, true);
    const risky = await bench.event('approval.requested', ({ data }) => data.resources.includes('rm -r second'), from);
    expect(existsSync(join(project, 'second'))).toBe(true);
    await host.approvals.reply(chat, risky.data.requestId, 'reject');
    await bench.event('turn.completed', (event) => event.sessionId === chat, from);
  });

  it.each([{ description: ' Write it ' }, {}])('keep to the output scope of a brief with %j', async (more) => {
    const { host, project } = bench;
    await host.configure({ approval: 'edit', parallelAgents: true });
    const directory = join(project, `scope-${Object.keys(more).length}`);
    await mkdir(directory);
    const chat = await bench.chat({ directory });
    const prompt = 'Write the pages.\nOutput scope: site/';
    const input = { agent: 'builder', prompt, ...more };
    bench.say({ calls: [{ name: 'subagent', input }] }, write('site/in.txt', 'a'), write('out.txt', 'b'), { text: 'Written.' }, { text: 'All done.' });
    await bench.ask(chat, 'Have it written');
    expect(['site/in.txt', 'out.txt'].map((name) => existsSync(join(directory, name)))).toEqual([true, false]);
  });
});
