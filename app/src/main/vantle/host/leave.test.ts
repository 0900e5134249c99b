/*
 * Drives a host from `startBench` with scripted model answers and checks when the person is asked
 * for leave and what happens after the answer. `bench.say` lines up the model's steps, a prompt
 * starts the turn, an `approval.requested` event supplies the id for the reply, and after
 * `turn.completed` the tests look at files, tool states and recorded steps. The tests of a group
 * share one bench, so files, events and the approval mode carry over from one to the next. That is
 * why waits and counts start at an index taken before the prompt.
 */
import { existsSync } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { onPosix } from '@agent-vantle/system/testing';
import { afterAll, beforeAll, describe, expect, it } from 'vitest';
import { HELPERS_DONE } from '../child-sessions';
import { type Bench, startBench } from './testing/bench';
import { shell, toolParts, until, write } from './testing/steps';

describe('what the person allows', () => {
  let bench: Bench;
  beforeAll(async () => {
    // The last test of this group needs the short question wait: it leaves a question open until
    // the host answers it by itself, here after 400 ms.
    bench = await startBench({ settings: { approval: 'ask' }, questionWaitMs: 400 });
    await bench.host.start();
  }, 60_000);
  afterAll(() => bench.close());

  it('runs nothing before the answer, and the agent goes on after a refusal', async () => {
    const { host, project } = bench;
    const chat = await bench.chat();
    const marker = join(project, 'marker');
    bench.say(shell('touch marker'), (asked) => ({ text: JSON.stringify(asked.messages).includes('Use a file tool') ? 'I will.' : 'Hm.' }));
    // Taken before the prompt, so a request that arrives before the wait begins is still found,
    // while events of earlier tests are passed over.
    const from = bench.events.length;
    await host.sessions.promptAsync(chat, { text: 'Leave a mark' });
    const { data } = await bench.event('approval.requested', ({ sessionId }) => sessionId === chat, from);
    expect(data).toMatchObject({ action: 'shell', resources: ['touch marker'], title: 'Run a command' });
    expect(await host.approvals.list(chat)).toHaveLength(1);
    // The request is still open at this point, so a marker file would mean that the command ran
    // ahead of the answer.
    expect(existsSync(marker)).toBe(false);

    await host.approvals.reply(chat, data.requestId, 'reject', 'Use a file tool');
    await bench.event('turn.completed', ({ sessionId }) => sessionId === chat, from);
    expect(existsSync(marker)).toBe(false);
    // A refusal ends the tool call as an error but not the turn, which has completed by now.
    expect(await toolParts(bench, chat)).toMatchObject([{ status: 'error' }]);
    // The refusal is kept as a step, too: `once` because it holds for this call alone, and not
    // automatic because a reply decided it.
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
    // Returns while its approval is still open. Both calls share one `from`, so the session id is
    // what tells their events apart.
    const ask = async (command: string) => {
      const chat = await bench.chat();
      bench.say(shell(command));
      await host.sessions.promptAsync(chat, { text: 'Work' });
      const { data } = await bench.event('approval.requested', ({ sessionId }) => sessionId === chat, from);
      return { chat, ...data };
    };
    const [first, second] = [await ask('touch first'), await ask('touch second')];
    // The precondition of this test: only when both calls carry the same id can a mix-up between
    // the chats show at all.
    expect(first.toolCallId).toBe(second.toolCallId);
    for (const { chat, requestId } of [first, second]) await host.approvals.reply(chat, requestId, 'once');
    for (const { chat, resources } of [first, second]) {
      await bench.event('turn.completed', ({ sessionId }) => sessionId === chat, from);
      expect(await host.steps.list(chat)).toContainEqual(
        expect.objectContaining({ kind: 'approval', input: expect.objectContaining({ command: resources[0] }) }),
      );
      // An empty array drops an event and a tool name stays as one element. The set then folds
      // repeated updates of the same call, so the comparison proves that there was a tool part and
      // that none had another name.
      const names = bench.events.flatMap((event) =>
        event.type === 'turn.part' && event.sessionId === chat && event.data.part.kind === 'tool' ? event.data.part.tool : [],
      );
      expect(new Set(names)).toEqual(new Set(['shell']));
    }
  });

  onPosix('asks once for what is allowed for the whole chat', async () => {
    const { host, project } = bench;
    const chat = await bench.chat();
    const from = bench.events.length;
    bench.say(shell('touch one'), shell('touch two'), { text: 'Both.' });
    await host.sessions.promptAsync(chat, { text: 'Twice' });
    const { data } = await bench.event('approval.requested', ({ sessionId }) => sessionId === chat, from);
    // The fourth argument widens the leave to the whole chat; the third, a note to the agent,
    // stays empty. `touch two` then runs without a request of its own, which the count of one
    // below confirms.
    await host.approvals.reply(chat, data.requestId, 'always', undefined, 'chat');
    await bench.event('turn.completed', ({ sessionId }) => sessionId === chat, from);
    expect(existsSync(join(project, 'two'))).toBe(true);
    expect(bench.events.slice(from).filter(({ type }) => type === 'approval.requested')).toHaveLength(1);
  });

  onPosix('asks once for a file outside the chat, and again for its folder, and before it changes something', async () => {
    const { host } = bench;
    await host.configure({ approval: 'edit' });
    const chat = await bench.chat();
    const from = bench.events.length;
    const commands = ['cat /etc/hostname', 'head -1 /etc/hostname', 'ls /etc', 'cat /etc/hostname > /var/tmp/av-copy', 'cat $(cat list)'];
    bench.say(...commands.map((command) => shell(command)), { text: 'Yes.' });
    const asked = bench.ask(chat, 'What is this machine called?');
    const answered = new Set<string>();
    // What only the running shell knows may lead anywhere.
    for (const folder of ['/etc/*', '/etc/*', '/var/tmp/*', '*']) {
      // The search starts at the same index each time, so requests already answered have to be
      // left out or the first one would be found again.
      const { data } = await bench.event('approval.requested', ({ data }) => !answered.has(data.requestId), from);
      expect(data.resources).toContain(folder);
      // The set is empty only in the first round, so the first request is allowed and the other
      // three are refused. With `head` passing unasked, that gives two completed calls and three
      // errors.
      await host.approvals.reply(chat, data.requestId, answered.size ? 'reject' : 'once');
      answered.add(data.requestId);
    }
    await asked;
    expect((await toolParts(bench, chat)).map(({ status }) => status)).toEqual(['completed', 'completed', 'error', 'error', 'error']);
    expect(bench.events.slice(from).filter(({ type }) => type === 'approval.requested')).toHaveLength(answered.size);
  });

  onPosix('lets the agent read a file that the person names, and asks before a change there', async () => {
    const { host } = bench;
    // No mode is set in this test, so it works with the `edit` that the test before left on the
    // shared host.
    const chat = await bench.chat();
    const from = bench.events.length;
    bench.say(shell('cat /etc/hostname'), shell('touch /etc/hostname'), { text: 'Yes.' });
    const asked = bench.ask(chat, 'What does /etc/hostname say?');
    // Without a condition this takes the first request of the turn. Had the `cat` asked, the
    // refusal below would hit it, and the first state would be an error instead of completed.
    const { data } = await bench.event('approval.requested', undefined, from);
    expect(data).toMatchObject({ action: 'external_directory', metadata: { places: ['/etc/hostname'] } });
    await host.approvals.reply(chat, data.requestId, 'reject');
    await asked;
    expect((await toolParts(bench, chat)).map(({ status }) => status)).toEqual(['completed', 'error']);
  });

  it('holds every chat to a stricter mode at once, also while they work, and lets a looser one pass what waits', async () => {
    const { host } = bench;
    await host.configure({ approval: 'edit' });
    const { pid } = host.health();
    const [working, other] = [await bench.chat(), await bench.chat()];
    const from = bench.events.length;
    const isAsked = (chat: string) => bench.event('approval.requested', ({ sessionId }) => sessionId === chat, from);
    // The `sleep` keeps the chat busy while the mode changes, so the write after it is the first
    // step to meet the stricter mode within a turn that is already running.
    bench.say(shell('sleep 1'), write('later.txt', 'a'));
    await host.sessions.promptAsync(working, { text: 'Work' });
    await bench.event('turn.part', ({ data }) => data.part.kind === 'tool' && data.part.status === 'running', from);
    // The stricter mode must take hold without a restart; the same process id further down
    // confirms it from the outside.
    expect(await host.configure({ approval: 'ask' })).toEqual({ restarted: false });
    await isAsked(working);
    bench.say(write('other.txt', 'a'));
    await host.sessions.promptAsync(other, { text: 'Work, too' });
    await isAsked(other);
    expect(host.health().pid).toBe(pid);

    // Nobody replies to the two waiting requests: the change to a looser mode alone has to release
    // them, or neither turn would complete.
    await host.configure({ approval: 'edit' });
    for (const chat of [working, other]) await bench.event('turn.completed', ({ sessionId }) => sessionId === chat, from);
  });

  // Each row lists the requests in the order they come. 'write' stands for the file tool, the
  // others are shell commands. Even "full" still asks before `git stash clear` and `rm -r made`.
  it.each([
    ['ask', ['write', 'touch b', 'git stash clear', 'rm -r made']],
    ['edit', ['git stash clear', 'rm -r made']],
    ['full', ['git stash clear', 'rm -r made']],
  ] as const)('in mode "%s" is asked for %j', async (approval, expected) => {
    const { host, project } = bench;
    await host.configure({ approval });
    // Every mode gets a folder of its own, so that what one row creates or deletes is not there
    // for the next.
    const directory = join(project, `mode-${approval}`);
    await mkdir(join(directory, 'made'), { recursive: true });
    const chat = await bench.chat({ directory });
    const from = bench.events.length;
    bench.say(write('a.txt', 'a'), shell('touch b'), shell('ls'), shell('xdg-open a.txt'), shell('git init -q; git stash clear'), shell('rm -r made'), {
      text: 'Done.',
    });
    await host.sessions.promptAsync(chat, { text: 'Work' });
    for (const asked of expected) {
      // A file write is known by its action, a command by its text among the resources. `git stash
      // clear` is found this way although it is only the second half of the line that runs.
      const { data } = await bench.event(
        'approval.requested',
        ({ data }) => (asked === 'write' ? data.action === 'edit' : data.resources.includes(asked)),
        from,
      );
      await host.approvals.reply(chat, data.requestId, 'once');
    }
    await bench.event('turn.completed', ({ sessionId }) => sessionId === chat, from);
    expect(bench.events.slice(from).filter(({ type }) => type === 'approval.requested')).toHaveLength(expected.length);
    // The fourth state belongs to `xdg-open`, which fails in all three modes without a request;
    // the turn goes on to the calls after it.
    expect((await toolParts(bench, chat)).map(({ status }) => status)).toEqual(['completed', 'completed', 'completed', 'error', 'completed', 'completed']);
  });

  it('brings questions and answers across, and answers by itself when nobody does', async () => {
    const { host } = bench;
    const chat = await bench.chat();
    const question = (asked: string) => ({
      calls: [
        {
          name: 'question',
          input: { questions: [{ question: asked, header: 'Colour', options: [{ label: 'Red' }, { label: 'Blue', recommended: true, harmless: true }] }] },
        },
      ],
    });
    const from = bench.events.length;
    bench.say(question('Which colour?'), { text: 'Fine.' });
    await host.sessions.promptAsync(chat, { text: 'Paint it' });
    const { data } = await bench.event('question.requested', ({ sessionId }) => sessionId === chat, from);
    expect(data).not.toHaveProperty('keys');
    // The model offered Red first; the recommended option, Blue, is moved ahead of it for the
    // person.
    expect(data.questions[0]?.options.map(({ label }) => label)).toEqual(['Blue', 'Red']);
    // One inner list for each question, holding the labels chosen. A second reply to the same
    // question is rejected, as checked below.
    await host.questions.reply(chat, data.questionId, [['Red']]);
    await bench.event('turn.completed', ({ sessionId }) => sessionId === chat, from);
    await expect(host.questions.reply(chat, data.questionId, [['Red']])).rejects.toThrow('That question was already answered.');

    bench.say(question('And the frame?'), { text: 'Fine.' });
    await bench.ask(chat, 'Frame it');
    const [first, second] = await toolParts(bench, chat);
    expect(first?.output).toContain('Red');
    // No reply was sent this time, so the output says so and names Blue, the option marked as
    // recommended and harmless.
    expect(second?.output).toMatch(/^Nobody answered in time[\s\S]+Blue/);
    await until('its step', async () => (await host.steps.list(chat)).some((step) => step.kind === 'answered' && step.answers[0]?.[0] === 'Blue'));
  });
});

describe('helper agents', () => {
  let bench: Bench;
  beforeAll(async () => {
    bench = await startBench({ settings: { approval: 'ask', agentsMode: 'team' } });
    await bench.host.start();
  }, 60_000);
  afterAll(() => bench.close());

  onPosix('ask the person in the chat that started them', async () => {
    const { host, project } = bench;
    const chat = await bench.chat();
    const from = bench.events.length;
    // Leading agent and helper draw on the same row of answers: the leader's call, the helper's
    // command, the helper's closing words, then the leader's.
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
    // Events of the helper's own session may occur, but each has to be marked as a child's, so
    // that none passes for an event of a chat.
    expect(bench.events.slice(from).filter((event) => event.sessionId === data.fromSessionId && !event.child)).toEqual([]);
    expect(JSON.stringify(bench.model.asked)).not.toContain(HELPERS_DONE);
  });

  onPosix('work by what the person allows for the whole chat, also when they ask already', async () => {
    const { host, project } = bench;
    const chat = await bench.chat();
    const from = bench.events.length;
    const brief = { calls: [{ name: 'subagent', input: { agent: 'builder', description: 'Touch it', prompt: 'Touch the file.' } }] };
    // The write is asked for first and left waiting; `touch second` and `rm -r second` follow only
    // once it has passed.
    bench.say(brief, write('first.txt', 'a'), shell('touch second'), shell('rm -r second'), { text: 'Touched.' }, { text: 'All done.' });
    await host.sessions.promptAsync(chat, { text: 'Have it touched' });
    const { data } = await bench.event('approval.requested', undefined, from);
    expect(data).toMatchObject({ sessionId: chat, step: { tool: 'write', input: { filePath: 'first.txt' } } });
    expect(await host.approvals.list(chat)).toMatchObject([{ sessionId: chat, step: { tool: 'write' } }]);
    // This releases the waiting write without a reply and lets `touch second` through. The `rm -r`
    // is still asked for, so accepting everything does not cover a deletion like this one.
    await host.approvals.setAcceptAll(chat, true);
    const risky = await bench.event('approval.requested', ({ data }) => data.resources.includes('rm -r second'), from);
    expect(existsSync(join(project, 'second'))).toBe(true);
    await host.approvals.reply(chat, risky.data.requestId, 'reject');
    await bench.event('turn.completed', (event) => event.sessionId === chat, from);
  });

  it.each([{ description: ' Write it ' }, {}])('keep to the output scope of a brief with %j', async (more) => {
    const { host, project } = bench;
    // Nobody replies to requests in this test, so the mode has to let plain writes pass; what
    // stops `out.txt` is then the scope and not an open request.
    await host.configure({ approval: 'edit', parallelAgents: true });
    // The number of extra fields, 1 or 0, gives each row its own folder: `scope-1` and `scope-0`.
    const directory = join(project, `scope-${Object.keys(more).length}`);
    await mkdir(directory);
    const chat = await bench.chat({ directory });
    // The scope is a line within the brief's text, not a field of the call. It must hold with and
    // without a description.
    const prompt = 'Write the pages.\nOutput scope: site/';
    const input = { agent: 'builder', prompt, ...more };
    bench.say({ calls: [{ name: 'subagent', input }] }, write('site/in.txt', 'a'), write('out.txt', 'b'), { text: 'Written.' }, { text: 'All done.' });
    await bench.ask(chat, 'Have it written');
    expect(['site/in.txt', 'out.txt'].map((name) => existsSync(join(directory, name)))).toEqual([true, false]);
  });
});
