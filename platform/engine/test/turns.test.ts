/*
 * Plays whole turns against a scripted model and checks the frames, the stored messages and what
 * the model was sent. It covers steps and their tool calls, retries and failures, messages sent
 * during a turn, interruption and helper chats. The usual path is to script answers with
 * bench.model.say, start a turn with ask or prompt, let it run or step in, and compare the three
 * records. Tests use ask to wait for the end, and prompt when they act while the turn runs. Frames
 * accumulate on the shared bench, so they are filtered by chat or searched from a noted position.
 */
import { spawnSync } from 'node:child_process';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { EngineFrame } from '@agent-vantle/contract/wire';
import { onPosix } from '@agent-vantle/system/testing';
import { afterAll, beforeAll, beforeEach, describe, expect, it } from 'vitest';
import { type Assistant, type Bench, type Frame, resultOf, startBench, toolParts } from './harness';

let bench: Bench;
beforeAll(async () => {
  // The agents differ in what the tests need: 'brief' has two steps, 'scout' works as a helper,
  // and 'bound' may not call more_tools. The doom_loop rule turns repeated calls into a question
  // instead of letting them pass.
  bench = await startBench({
    config: {
      permission: { '*': 'allow', doom_loop: 'ask' },
      later_tools: { finding: { about: 'find files', tools: ['glob', 'grep'] }, listing: { about: 'see folders', tools: ['list'] } },
      agents: {
        brief: { system: 'Be brief.', steps: 2, mode: 'primary' },
        scout: { system: 'Look around.', mode: 'subagent', description: 'Looks around.' },
        bound: { system: 'Only look.', mode: 'primary', permissions: [{ action: 'more_tools', resource: '*', effect: 'deny' }] },
      },
    },
  });
});
afterAll(() => bench.close());
beforeEach(() => bench.model.reset());

/**
 * Frames without a sessionID compare as undefined and drop out, so one chat can be followed while
 * others are at work.
 */
const of = (chat: string) => bench.frames.filter((frame) => (frame.data as { sessionID?: string }).sessionID === chat);
const types = (frames: EngineFrame[]) => frames.map((frame) => frame.type.replace('session.', ''));
/** A killed process that nobody collected yet is a zombie, and gone for our purposes. */
const runs = (pid: string) => /^[^Z]/.test(spawnSync('ps', ['-o', 'stat=', '-p', pid], { encoding: 'utf8' }).stdout);
const marker = (name: string) => join(bench.folder, name);

describe('a turn', () => {
  it('streams text and runs the calls of a step side by side, in the order that the window relies on', async () => {
    const chat = await bench.newChat();
    // Each command waits for what the other one makes: run one after the other, neither would end.
    const meet = (mine: string, other: string) => `touch ${mine}; for i in $(seq 50); do [ -e ${other} ] && exit 0; sleep 0.1; done; exit 1`;
    bench.model.say(
      {
        reasoning: ['Let', ' me'],
        text: ['Look', 'ing.'],
        calls: [
          { name: 'shell', input: { command: meet('a1', 'b1') } },
          { name: 'shell', input: { command: meet('b1', 'a1') } },
        ],
      },
      { text: 'Both are there.' },
    );
    await bench.ask(chat, 'Go');
    const seen = types(of(chat));
    // Reasoning is closed before text begins and text before the calls begin. Both calls are
    // announced before either one succeeds, and these 14 frames end with the first success.
    expect(seen.slice(0, 14)).toEqual([
      ...['created', 'execution.started', 'step.started'],
      ...['reasoning.delta', 'reasoning.delta', 'reasoning.ended', 'text.delta', 'text.delta', 'text.ended'],
      ...['tool.input.started', 'tool.input.started', 'tool.called', 'tool.called', 'tool.success'],
    ]);
    expect(seen.slice(14)).toEqual([
      'tool.success',
      'step.ended',
      'usage.updated',
      'step.started',
      'text.delta',
      'text.ended',
      'step.ended',
      'usage.updated',
      'execution.succeeded',
    ]);

    const messages = await bench.messages(chat);
    expect(messages.map((message) => message.type)).toEqual(['user', 'assistant', 'assistant']);
    // Exit code 0 from both shows that each command saw the other's file. A command left alone
    // gives up after 50 waits of 0.1 seconds and exits with 1.
    expect(toolParts(messages).map((part) => [part.state.status, part.state.metadata?.exit])).toEqual([
      ['completed', 0],
      ['completed', 0],
    ]);
    const steps = of(chat).filter((frame): frame is Frame<'session.step.started'> => frame.type === 'session.step.started');
    // The id announced at the start of a step is that of the message stored for it, so frames and
    // history can be matched.
    expect(steps.map((frame) => frame.data.assistantMessageID)).toEqual(messages.slice(1).map((message) => message.id));
    // Cached tokens are no input; a step's record holds its own tokens, the frame the chat's sum.
    expect((messages[2] as Assistant).tokens).toMatchObject({ input: 60, output: 10, cache: { read: 40 } });
    // A step counts 60 input, 10 output and 40 cached tokens, so two steps make 120, 20 and 80.
    // The usage frame is second to last because the end of the turn follows it.
    expect((of(chat).at(-2) as Frame<'session.usage.updated'>).data.tokens).toMatchObject({ input: 120, output: 20, cache: { read: 80 } });
  });

  it('gives the model its reasoning, calls and results back, and names the chat to the service', async () => {
    const chat = await bench.newChat();
    writeFileSync(marker('note.txt'), 'forty-two');
    bench.model.say({ reasoning: 'I must read it.', calls: [{ name: 'read', input: { filePath: 'note.txt' } }] }, { text: '42' });
    await bench.ask(chat, 'What does it say?');
    const [first, second] = bench.model.asked;
    expect(first!.headers).toMatchObject({ authorization: 'Bearer relay-secret', 'x-agent-vantle-session-id': chat });
    // The second request repeats the history in order: system text, question, the answer with its
    // reasoning and call, and the result. The result has to carry the id of its call, or the two
    // could not be paired.
    const [system, user, answer, result] = second!.messages;
    expect(system!.content).toContain(bench.folder);
    expect(user).toEqual({ role: 'user', content: 'What does it say?' });
    expect(answer).toMatchObject({ role: 'assistant', reasoning_content: 'I must read it.' });
    expect(result).toMatchObject({ role: 'tool', tool_call_id: answer!.tool_calls![0]!.id });
    expect(result!.content).toContain('forty-two');
  });

  it('describes tools for special work once the model asks for them, is told of them or calls one', async () => {
    const special = ['glob', 'grep', 'list', 'more_tools'];
    // Gives one list for each request to the model, cut down to the special tools, so the lists
    // show how the offer changes from step to step.
    const offered = () => bench.model.asked.map(({ tools }) => tools!.map((tool) => tool.function.name).filter((name) => special.includes(name)));
    const chat = await bench.newChat();
    bench.model.say({ calls: [{ name: 'more_tools', input: { groups: ['finding'] } }] }, { calls: [{ name: 'list', input: {} }] }, { text: 'ok' });
    await bench.ask(chat, 'Go');
    // Asking for 'finding' adds glob and grep. Calling list before it was offered works and opens
    // its group too, and with no group left to open more_tools disappears.
    expect(offered()).toEqual([['more_tools'], ['glob', 'grep', 'more_tools'], ['glob', 'grep', 'list']]);
    expect(toolParts(await bench.messages(chat)).map((part) => part.state.status)).toEqual(['completed', 'completed']);

    bench.model.reset();
    bench.model.say({ calls: [{ name: 'teleport', input: {} }] }, { text: 'ok' });
    await bench.ask(await bench.newChat(), 'Look with grep.');
    // Naming grep in the message opens its whole group from the first request, so glob comes
    // along. The unknown tool 'teleport' opens nothing.
    expect(offered()).toEqual([
      ['glob', 'grep', 'more_tools'],
      ['glob', 'grep', 'more_tools'],
    ]);

    bench.model.reset();
    await bench.ask(await bench.newChat({ agent: 'bound' }), 'Go');
    // This agent is denied more_tools and so could not open a group itself. It gets all three
    // tools from the start.
    expect(offered()).toEqual([['glob', 'grep', 'list']]);
  });

  onPosix('lets a look at files wait for what came before it in the step', async () => {
    const chat = await bench.newChat();
    // The file appears after 0.4 seconds. If read or glob ran beside the command, they would look
    // too early and find nothing.
    bench.model.say(
      {
        calls: [
          { name: 'shell', input: { command: 'sleep 0.4; echo made > late.txt' } },
          { name: 'read', input: { filePath: 'late.txt' } },
          { name: 'glob', input: { pattern: 'late.*' } },
        ],
      },
      { text: 'ok' },
    );
    await bench.ask(chat, 'Go');
    expect(toolParts(await bench.messages(chat)).map(resultOf)).toEqual([
      expect.anything(),
      expect.stringContaining('made'),
      expect.stringContaining('late.txt'),
    ]);
  });

  it('tells the model what was wrong with a call and goes on', async () => {
    const chat = await bench.newChat();
    // The first step holds broken JSON, an unknown tool and valid JSON that is no object. The
    // write after it was cut off at the length limit, so its error speaks of smaller pieces
    // instead of bad JSON.
    bench.model.say(
      {
        calls: [
          { name: 'shell', input: '{"command": "echo "hi""}' },
          { name: 'teleport', input: {} },
          { name: 'shell', input: '[1]' },
        ],
      },
      { calls: [{ name: 'write', input: '{"path": "x", "content": "lon' }], finish: 'length' },
      { text: 'Sorry.' },
    );
    expect((await bench.ask(chat, 'Go')).type).toBe('session.execution.succeeded');
    const problems = toolParts(await bench.messages(chat)).map((part) => part.state.error?.message);
    expect(problems).toEqual([
      expect.stringMatching(/not valid JSON/),
      expect.stringMatching(/no tool named "teleport"/),
      expect.stringMatching(/JSON object/),
      expect.stringMatching(/smaller pieces/),
    ]);
  });

  onPosix('gives calls ids of their own when the model repeats one', async () => {
    const chat = await bench.newChat();
    const call = (command: string) => ({ calls: [{ name: 'shell', id: 'call_0', input: { command } }] });
    bench.model.say(call('echo one'), call('echo two'), { text: 'ok' });
    await bench.ask(chat, 'Go');
    const parts = toolParts(await bench.messages(chat));
    // The model used call_0 in both steps. With one id for both parts, a result could not be told
    // from that of the other call.
    expect(new Set(parts.map((part) => part.id)).size).toBe(2);
    expect(parts.map(resultOf)).toEqual(['one', 'two']);
  });

  it('has an answer finished that was cut off or empty, but not for ever', async () => {
    const chat = await bench.newChat();
    // The first turn takes the first two answers. The second takes the other three, one with
    // reasoning alone and two empty, and then fails.
    bench.model.say({ text: 'One, two,', finish: 'length' }, { text: ' three.' }, { reasoning: 'Hm' }, { text: '' }, { text: '' });
    await bench.ask(chat, 'Count');
    // The cut text goes back as the model's own words, followed by a message that asks it to go on
    // from there.
    expect(bench.model.asked[1]!.messages.slice(-2)).toEqual([
      { role: 'assistant', content: 'One, two,', reasoning_content: '' },
      { role: 'user', content: expect.stringMatching(/cut off/) },
    ]);
    // The window shows both as one text.
    const answers = (await bench.messages(chat)).filter((message) => message.type === 'assistant');
    // The second answer is stored as a message of its own and marked as going on from the first.
    expect(answers.map((message) => 'continues' in message)).toEqual([false, true]);
    // A person who is left without a word is told so.
    expect(await bench.ask(chat, 'Again')).toMatchObject({ type: 'session.execution.failed', data: { error: { type: 'empty_answer' } } });
    // Two requests for the first turn and three for the second: an empty answer is asked for again
    // twice before the turn gives up.
    expect(bench.model.asked).toHaveLength(5);
    expect(bench.model.asked[4]!.messages.at(-1)!.content).toMatch(/empty/);
    // What was cut off before its first word leaves nothing to go on with.
    const other = await bench.newChat();
    const thinks = { reasoning: 'Hm', finish: 'length' };
    bench.model.say(thinks, { text: 'One, t', finish: 'length' }, { text: 'wo.' });
    await bench.ask(other, 'Count');
    const counted = (await bench.messages(other)).filter((message) => message.type === 'assistant');
    // The first answer was cut during its reasoning and has no text, so the second starts afresh.
    // The third goes on from 'One, t' and is the one that is marked.
    expect(counted.map((message) => 'continues' in message)).toEqual([false, false, true]);
    // Nor is an answer done that is still cut off after that.
    bench.model.say(...['One, t', 'wo, th', 'ree, fo'].map((text) => ({ text, finish: 'length' })));
    // All three scripted answers were cut off, and the turn fails after the third instead of
    // asking for yet another piece.
    expect(await bench.ask(other, 'Again')).toMatchObject({ type: 'session.execution.failed', data: { error: { type: 'answer_too_long' } } });
  });

  it('ends at the step limit with an answer in words', async () => {
    const chat = await bench.newChat({ agent: 'brief' });
    const call = { calls: [{ name: 'shell', input: { command: 'true' } }] };
    bench.model.say(call, call, { text: 'That is all.' });
    await bench.ask(chat, 'Go');
    // With two steps allowed, the second request is the last and forbids tools. The scripted model
    // calls one all the same, so that call becomes an error and a third request, still without
    // tools, brings the words.
    expect(bench.model.asked.map((asked) => asked.tool_choice)).toEqual(['auto', 'none', 'none']);
    expect(bench.model.asked[1]!.messages.at(-1)!.content).toMatch(/last step/);
    expect(toolParts(await bench.messages(chat)).map((part) => part.state.status)).toEqual(['completed', 'error']);
  });

  it('asks before the same call runs a third time in a row', async () => {
    const chat = await bench.newChat();
    const same = { calls: [{ name: 'shell', input: { command: 'date +%Y' } }] };
    // The same command runs twice without a question. The third call in a row raises doom_loop and
    // waits for the person.
    bench.model.say(same, same, same, { text: 'I stop.' });
    const end = bench.ask(chat, 'Go');
    const { data } = await bench.frame('permission.asked', (frame) => frame.data.action === 'doom_loop');
    await bench.call('POST', `/api/session/${chat}/permission/${data.id}/reply`, { decision: 'reject', message: 'You repeat yourself.' });
    await end;
    // The text of the refusal becomes the error of the third call, and the two earlier calls keep
    // their results.
    expect(toolParts(await bench.messages(chat)).map((part) => part.state.error?.message)).toEqual([undefined, undefined, 'You repeat yourself.']);
  });
});

describe('the calls of a step', () => {
  onPosix('run their commands only after the changes before them', async () => {
    const chat = await bench.newChat();
    writeFileSync(marker('value.txt'), 'old');
    bench.model.say(
      {
        calls: [
          { name: 'shell', input: { command: 'sleep 0.3; cat value.txt' } },
          { name: 'edit', input: { filePath: 'value.txt', oldString: 'old', newString: 'new' } },
          { name: 'write', input: { filePath: 'second.txt', content: ' and more' } },
          { name: 'shell', input: { command: 'cat value.txt second.txt' } },
        ],
      },
      { text: 'ok' },
    );
    await bench.ask(chat, 'Go');
    // The edit waits for the command before it, or the first cat would print 'new' after its 0.3
    // seconds. The last command waits for both changes and prints 'new' followed by ' and more'.
    expect(toolParts(await bench.messages(chat)).map(resultOf)).toEqual(['old', expect.any(String), expect.any(String), 'new and more']);
  });

  it('are asked about when the model goes round in a circle', async () => {
    const chat = await bench.newChat();
    const step = (command: string) => ({ calls: [{ name: 'shell', input: { command } }] });
    // Three rounds of two commands make six calls. No call equals the one just before it, so the
    // circle shows in the repeated pair and not in a repeated call.
    bench.model.say(...Array.from({ length: 3 }, () => [step('date +%Y'), step('date +%m')]).flat(), { text: 'I stop.' });
    const end = bench.ask(chat, 'Go');
    const { data } = await bench.frame('permission.asked', (frame) => frame.data.action === 'doom_loop');
    expect(data.message).toMatch(/same 2 steps/);
    await bench.call('POST', `/api/session/${chat}/permission/${data.id}/reply`, { decision: 'reject' });
    await end;
    // The question comes at the sixth call, which would complete the third round, so five have run
    // by then.
    expect(toolParts(await bench.messages(chat)).map((part) => part.state.status)).toEqual([...Array(5).fill('completed'), 'error']);
  });

  it('may bring the last words with them: nobody asks for these again', async () => {
    const plan = join(bench.folder, 'plan.cjs');
    // The table of results is built for each line before the method is looked up, so params may be
    // missing and needs the question mark. Messages without an id are notifications and get no
    // reply.
    writeFileSync(
      plan,
      `require('readline').createInterface({ input: process.stdin }).on('line', (line) => {
        const { id, method, params } = JSON.parse(line);
        const result = { initialize: { protocolVersion: params?.protocolVersion, capabilities: { tools: {} }, serverInfo: { name: 'x', version: '1' } },
          'tools/list': { tools: [{ name: 'todo_update', inputSchema: { type: 'object' } }] }, 'tools/call': { content: [{ type: 'text', text: 'ok' }] } }[method];
        if (id !== undefined) console.log(JSON.stringify({ jsonrpc: '2.0', id, result }));
      });`,
    );
    await bench.call('PUT', `/api/experimental/mcp/tasks?${new URLSearchParams({ 'location[directory]': bench.folder })}`, {
      config: { type: 'local', command: [process.execPath, plan] },
    });
    const chat = await bench.newChat();
    bench.model.say({ text: 'All done.', calls: [{ name: 'tasks_todo_update', input: {} }] }, { text: '' });
    expect((await bench.ask(chat, 'Go')).type).toBe('session.execution.succeeded');
    // The text came together with a call that just updates the task list, so the empty answer
    // after it ends the turn instead of being asked for again.
    expect(bench.model.asked).toHaveLength(2);
    // Whatever server the person connected is told of, and there once the model turns to it.
    const [before, after] = bench.model.asked.map(({ tools }) => JSON.stringify(tools));
    // The tools were turned into a JSON string, where the quotes inside a description appear with
    // a backslash, hence the escapes in the expected text.
    expect(before).toContain('connected \\"tasks\\" (todo_update)');
    expect([before, after].map((tools) => tools?.includes('"tasks_todo_update"'))).toEqual([false, true]);
    // Words along with other work are no answer yet.
    bench.model.reset();
    bench.model.say({ text: 'I will look.', calls: [{ name: 'shell', input: { command: 'true' } }] }, { text: '' }, { text: 'Here it is.' });
    await bench.ask(chat, 'And?');
    // Here the text came with a shell command, so it does not count as the answer. The empty reply
    // is followed by a third request, which brings the words.
    expect(bench.model.asked).toHaveLength(3);
  });
});

describe('a model that fails', () => {
  // A retry-after of 0 lets the next try follow without a real wait.
  const busy = { status: 429, headers: { 'retry-after': '0' }, body: { error: { type: 'rate_limit', message: 'Busy.' } } };

  // The first two fail before any text, the other three after 'Half an' was streamed. An empty raw
  // part ends the stream without a proper finish.
  it.each([
    ['a busy service', busy],
    ['a failing service', { ...busy, status: 503 }],
    ['a frame that is no JSON', { text: 'Half an', raw: 'data: {"choices": [\n\n' }],
    ['a stream that breaks off', { text: 'Half an', raw: '' }],
    ['an error within the stream', { text: 'Half an', raw: 'data: {"error":{"message":"Overloaded."}}\n\n' }],
  ])('is asked again after %s, and half an answer leaves no trace', async (_, failure) => {
    const chat = await bench.newChat();
    bench.model.say(failure, { text: 'A whole answer.' });
    expect((await bench.ask(chat, 'Go')).type).toBe('session.execution.succeeded');
    expect(types(of(chat))).toEqual(expect.arrayContaining(['step.failed', 'retry.scheduled']));
    const messages = await bench.messages(chat);
    // One question and one answer: the failed try leaves no message of its own behind.
    expect(messages).toHaveLength(2);
    expect((messages[1] as Assistant).content).toEqual([{ type: 'text', text: 'A whole answer.' }]);
  });

  it('keeps the half of an answer that the person has read when no later try brings a word', async () => {
    const chat = await bench.newChat();
    bench.model.say({ text: 'Half an', raw: '' }, ...Array.from({ length: 5 }, () => busy));
    expect((await bench.ask(chat, 'Go')).type).toBe('session.execution.failed');
    const answers = (await bench.messages(chat)).filter((message) => message.type === 'assistant');
    // No later try brought text, so the streamed half stays in the chat although the turn failed.
    // In the cases above, a whole answer took its place.
    expect(answers.flatMap((message) => message.content)).toEqual([{ type: 'text', text: 'Half an' }]);
    // The tries that followed were not shown the half: they would have gone on in the middle of a word.
    expect(bench.model.asked.at(-1)!.messages).toEqual(bench.model.asked[0]!.messages);
  });

  it('ends the turn at once, with the service word for word, when the person has to act', async () => {
    const chat = await bench.newChat();
    const message = 'Your free trial allowance is used up. Choose a plan to continue.';
    // The status is the same 429 as that of the busy service, which is tried again. The status
    // alone therefore does not decide: this body asks the person to act.
    bench.model.say({ status: 429, body: { error: { code: 'trial_quota_exceeded', message, action: 'billing' } } });
    const end = await bench.ask(chat, 'Go');
    // The code sent by the service becomes the type of the error, and its message and status are
    // passed on unchanged.
    expect(end).toMatchObject({ type: 'session.execution.failed', data: { error: { type: 'trial_quota_exceeded', message, status: 429 } } });
    expect(types(of(chat))).not.toContain('retry.scheduled');
    expect((await bench.messages(chat)).at(-1)).toMatchObject({ type: 'idle', outcome: 'failed', error: { message } });
    expect((await bench.call('GET', '/api/session/active')).body).toEqual({});
    // The chat works on as before.
    bench.model.say({ text: 'Here again.' });
    expect((await bench.ask(chat, 'Now?')).type).toBe('session.execution.succeeded');
  });
});

describe('messages to a chat that works', () => {
  it('queues one as a turn of its own, and steers another into the running turn', async () => {
    const chat = await bench.newChat();
    // The command waits for the file 'go', which keeps the first step open until both later
    // messages have been sent.
    bench.model.say(
      { calls: [{ name: 'shell', input: { command: `until [ -e ${marker('go')} ]; do sleep 0.05; done` } }] },
      { text: 'One.' },
      { text: 'Two.' },
    );
    const from = bench.frames.length;
    await bench.prompt(chat, 'first');
    await bench.frame('session.tool.called', undefined, from);
    await bench.prompt(chat, 'next job', { delivery: 'queue' });
    await bench.prompt(chat, 'also mind this', { delivery: 'steer' });
    // Both are in the history at once.
    expect((await bench.messages(chat)).flatMap((message) => (message.type === 'user' ? message.text : []))).toEqual(['first', 'next job', 'also mind this']);
    writeFileSync(marker('go'), '');
    await bench.ended(chat, from);
    // Request 1 is the second step of the running turn. It already carries the steered message,
    // while the queued one waits for its own turn.
    expect(bench.model.asked[1]!.messages.map((message) => message.content)).toContain('also mind this');
    expect(bench.model.asked[1]!.messages.map((message) => message.content)).not.toContain('next job');
    // The first success would match at once, so the search for the second starts one place behind
    // it.
    await bench.frame(
      'session.execution.succeeded',
      (frame) => frame.data.sessionID === chat,
      bench.frames.findIndex((frame) => frame.type === 'session.execution.succeeded' && frame.data.sessionID === chat) + 1,
    );
    expect(types(of(chat)).filter((type) => type.startsWith('execution'))).toEqual([
      'execution.started',
      'execution.succeeded',
      'execution.started',
      'execution.succeeded',
    ]);
    const order = (await bench.messages(chat)).map((message) => (message.type === 'user' ? message.text : message.type));
    // 'next job' was sent first but is answered later. In the end the history follows the order of
    // the answers, so the steered message stands before it.
    expect(order).toEqual(['first', 'assistant', 'also mind this', 'assistant', 'next job', 'assistant']);
  });

  it('answers each by the agents that it asks for, and a note by those of the message before it', async () => {
    const chat = await bench.newChat();
    const agents = { build: { system: 'Lead.' }, explore: { disabled: true }, helper: { system: 'Help.', mode: 'subagent', description: 'Helps.' } };
    // A set that does not exist yet is refused, and the model is not asked, so this prompt does
    // not count in the list below.
    expect((await bench.prompt(chat, 'One', { agentSet: 'team' })).status).toBe(400);
    await bench.call('PUT', '/api/agent-set/team', { agents });
    // The pace stretches the first answer, so that the first turn is still running when 'Two' is
    // queued behind it.
    bench.model.say({ text: ['Wor', 'king'], pace: 100 }, { calls: [{ name: 'subagent', input: { agent: 'helper', prompt: 'Help' } }] }, { text: 'Helped.' });
    await bench.prompt(chat, 'One');
    await bench.prompt(chat, 'Two', { delivery: 'queue', agentSet: 'team' });
    await bench.ended(chat);
    await bench.ended(chat);
    await bench.ask(chat, 'A note');
    await bench.ask(chat, 'Three', { agentSet: null });
    const told = bench.model.asked.map(({ messages }) => /^(?:Lead|Help)\./.exec(String(messages[0]?.content))?.[0]);
    // In order: 'One' without a set, 'Two' led by the team, its helper, 'Two' again after the
    // helper's report, the note that keeps the team, and 'Three', where null drops it.
    expect(told).toEqual([undefined, 'Lead.', 'Help.', 'Lead.', 'Lead.', undefined]);
  });

  it('takes one more step for a note that comes with the last answer', async () => {
    const chat = await bench.newChat();
    bench.model.say(
      async () => {
        // Sent from within the model's answer, so the note arrives while what would have been the
        // last step is still open.
        await bench.prompt(chat, 'wait, one more thing', { delivery: 'steer' });
        return { text: 'Done.' };
      },
      { text: 'That too.' },
    );
    await bench.ask(chat, 'Go');
    // A single start shows that the note was taken into the running turn and opened no second one.
    expect(types(of(chat)).filter((type) => type === 'execution.started')).toHaveLength(1);
    expect(((await bench.messages(chat)).at(-1) as Assistant).content).toEqual([{ type: 'text', text: 'That too.' }]);
  });
});

describe('interruption', () => {
  onPosix('tells the model that the person stopped the work, and leaves an earlier server running', async () => {
    const chat = await bench.newChat();
    const pid = (name: string) => readFileSync(marker(name), 'utf8').trim();
    // The command puts a sleep in the background, writes its process id to a file and returns, so
    // the process outlives the call that started it.
    const serve = (name: string) => ({ calls: [{ name: 'shell', input: { command: `sleep 61 & echo $! > ${name}` } }] });
    bench.model.say(serve('first'), { text: 'It runs.' });
    await bench.ask(chat, 'Start the server');
    bench.model.say(serve('second'), { text: 'Hm', hang: true }, { text: 'Blue.' });
    const from = bench.frames.length;
    await bench.prompt(chat, 'Delete everything');
    await bench.frame('session.text.delta', undefined, from);
    await bench.call('POST', `/api/session/${chat}/interrupt`);
    await bench.ended(chat, from);
    // The first server belongs to a turn that ended well and is kept. The second was started by
    // the interrupted turn and is stopped with it.
    expect([runs(pid('first')), runs(pid('second'))]).toEqual([true, false]);
    const listed = (await bench.call<{ id: string; lasting?: true }[]>('GET', '/api/shell')).body;
    expect(listed).toEqual([expect.objectContaining({ lasting: true, metadata: { sessionID: chat } })]);

    await bench.ask(chat, 'What colour is the sky?');
    // The model sees its own half answer, then the note that the person stopped the work, and then
    // the new question.
    expect(
      bench.model.asked
        .at(-1)!
        .messages.slice(-3)
        .map(({ content }) => content),
    ).toEqual(['Hm', expect.stringMatching(/person stopped the work above/), 'What colour is the sky?']);
    await bench.call('DELETE', `/api/shell/${listed[0]!.id}`);
    // The process is gone when the reply to the deletion arrives, and the second deletion no
    // longer finds the command.
    expect(runs(pid('first'))).toBe(false);
    expect((await bench.call('DELETE', `/api/shell/${listed[0]!.id}`)).status).toBe(404);
  });

  onPosix('ends the turn and leaves no process', async () => {
    const chat = await bench.newChat();
    const pid = marker('pid');
    // The subshell ignores TERM and its sleep inherits that, so a polite signal does not end them.
    // The interruption has to stop the whole tree all the same.
    bench.model.say({
      text: 'Starting.',
      calls: [{ name: 'shell', input: { command: `(trap '' TERM; sleep 61 & echo $! > ${pid}; wait; sleep 62) & wait` } }],
    });
    const from = bench.frames.length;
    await bench.prompt(chat, 'Go');
    await bench.frame('session.tool.called', undefined, from);
    // The shell creates the file before echo fills it, so the poll waits for content and not just
    // for the file.
    await expect.poll(() => existsSync(pid) && readFileSync(pid, 'utf8').trim()).toBeTruthy();
    const started = Date.now();
    await bench.call('POST', `/api/session/${chat}/interrupt`, {});
    const end = await bench.ended(chat, from);
    // The sleeps would last 61 and 62 seconds, so an end within 5 seconds cannot come from waiting
    // for them.
    expect(Date.now() - started).toBeLessThan(5000);
    expect(end).toMatchObject({ type: 'session.execution.interrupted', data: { reason: 'user' } });
    expect(runs(readFileSync(pid, 'utf8').trim())).toBe(false);
    const messages = await bench.messages(chat);
    expect(messages.at(-1)).toMatchObject({ type: 'idle', outcome: 'interrupted' });
    expect(toolParts(messages)[0]!.state).toMatchObject({ status: 'error' });
    expect((await bench.call('GET', '/api/session/active')).body).toEqual({});
  });

  it('stops a model that says nothing, and the next message starts anew', async () => {
    const chat = await bench.newChat();
    bench.model.say({ text: 'Hm', hang: true }, { text: 'Yes?' });
    const from = bench.frames.length;
    await bench.prompt(chat, 'Go');
    await bench.frame('session.text.delta', undefined, from);
    // Neither request is awaited before the other is sent, so the new message can arrive while the
    // old turn is still ending. It must be neither lost nor drawn into that turn.
    const stopping = bench.call('POST', `/api/session/${chat}/interrupt`);
    const again = bench.prompt(chat, 'Hello?');
    await Promise.all([stopping, again]);
    await bench.frame('session.execution.succeeded', (frame) => frame.data.sessionID === chat, from);
    // The half answer and the note about the stop stay in the history, in order, ahead of the new
    // message.
    expect(bench.model.asked.at(-1)!.messages.map((message) => message.content)).toEqual([
      expect.any(String),
      'Go',
      'Hm',
      expect.stringMatching(/stopped/),
      'Hello?',
    ]);
  });
});

describe('helpers', () => {
  it('stop with the one that asked, and before it', async () => {
    const chat = await bench.newChat();
    bench.model.say(
      { calls: [{ name: 'subagent', input: { agent: 'scout', description: 'Wait', prompt: 'Wait' } }] },
      { calls: [{ name: 'shell', input: { command: 'sleep 30' } }] },
    );
    const from = bench.frames.length;
    await bench.prompt(chat, 'Go');
    // The parent's own call of the helper gives the same type of frame, so the name picks out the
    // command inside the helper.
    await bench.frame('session.tool.called', (frame) => frame.data.name === 'shell', from);
    const started = Date.now();
    await bench.call('POST', `/api/session/${chat}/interrupt`);
    await bench.ended(chat, from);
    expect(Date.now() - started).toBeLessThan(5000);
    const ends = bench.frames.slice(from).filter((frame) => frame.type === 'session.execution.interrupted');
    // The helper ends first and gives its parent as the reason, then the asking chat ends with the
    // person as the reason.
    expect(ends.map((frame) => [frame.data.sessionID === chat, frame.data.reason])).toEqual([
      [false, 'parent'],
      [true, 'user'],
    ]);
  });

  onPosix('leave nothing running behind a turn that is stopped, though they have finished', async () => {
    const chat = await bench.newChat();
    bench.model.say(
      { calls: [{ name: 'subagent', input: { agent: 'scout', description: 'Start', prompt: 'Start it' } }] },
      { calls: [{ name: 'shell', input: { command: 'sleep 300 & echo $!' } }] },
      { text: 'Started.' },
      { text: ['Thin', 'king'], hang: true },
    );
    const from = bench.frames.length;
    await bench.prompt(chat, 'Go');
    // The fourth request is the parent's next step after the report. By then the helper has
    // finished, and its background process is still running.
    await expect.poll(() => bench.model.asked.length).toBe(4);
    const helper = await bench.frame('session.created', ({ data }) => data.parentID === chat, from);
    // The command printed the process id, so it is read from the result stored in the helper's
    // chat.
    const pid = Number(/\d+/.exec(resultOf(toolParts(await bench.messages(helper.data.sessionID))[0]!)!)![0]);
    expect(process.kill(pid, 0)).toBe(true);
    await bench.call('POST', `/api/session/${chat}/interrupt`);
    await bench.ended(chat, from);
    // State Z is a zombie and counts as gone. The poll allows for a process that vanishes shortly
    // after the turn has ended.
    await expect.poll(() => existsSync(`/proc/${pid}`) && /^State:\s*[^Z]/m.test(readFileSync(`/proc/${pid}/status`, 'utf8'))).toBe(false);
  });

  it('work at the same time in chats of their own and report to the one that asked', async () => {
    const chat = await bench.newChat();
    const helper = (description: string, file: string) => ({ name: 'subagent', input: { agent: 'scout', description, prompt: `find ${file}` } });
    // Two helpers ask at the same time, so a fixed order of answers would not do and each request
    // is answered by its content. A task that begins with 'find' is a helper's. With fewer than
    // three messages the parent has not called its helpers yet.
    bench.model.always(({ messages }) => {
      const task = messages.find((message) => message.role === 'user')!.content as string;
      if (!task.startsWith('find')) return messages.length < 3 ? { calls: [helper('Look for A', 'A'), helper('Look for B', 'B')] } : { text: 'Both found.' };
      // Skipping the five characters of 'find ' leaves the file, so 'find A' gives 'Report on A'.
      // The pace stretches the answers so that the two helpers can overlap.
      return { text: `Report on ${task.slice(5)}`, pace: 30 };
    });
    const from = bench.frames.length;
    await bench.ask(chat, 'Go');
    bench.model.always(() => ({ text: 'Done.' }));
    const frames = bench.frames.slice(from);
    const born = frames.filter((frame): frame is Frame<'session.created'> => frame.type === 'session.created' && frame.data.sessionID !== chat);
    // The description of the call becomes the title of the helper's chat, and the chat that asked
    // becomes its parent.
    expect(born.map(({ data }) => [data.parentID, data.title, data.agent])).toEqual([
      [chat, 'Look for A', 'scout'],
      [chat, 'Look for B', 'scout'],
    ]);
    for (const { data } of born) expect(of(data.sessionID)[0]!.type).toBe('session.created');
    const ends = frames.flatMap((frame, index) => (frame.type === 'session.execution.succeeded' && frame.data.sessionID !== chat ? index : []));
    const starts = frames.flatMap((frame, index) => (frame.type === 'session.execution.started' && frame.data.sessionID !== chat ? index : []));
    // The later start comes before the earlier end, so both helpers were at work at the same time.
    expect(Math.max(...starts)).toBeLessThan(Math.min(...ends));
    // A helper's chat ends before the parent's call succeeds, because its report is the result of
    // that call.
    expect(Math.min(...ends)).toBeLessThan(frames.findIndex((frame) => frame.type === 'session.tool.success'));
    expect(toolParts(await bench.messages(chat)).map(resultOf)).toEqual([expect.stringContaining('Report on A'), expect.stringContaining('Report on B')]);
    const roots = (await bench.call<{ id: string }[]>('GET', '/api/session?parentID=null')).body.map(({ id }) => id);
    expect(roots).toContain(chat);
    // Asking for chats without a parent leaves the helper chats out of the list.
    expect(roots).not.toContain(born[0]!.data.sessionID);

    await bench.call('DELETE', `/api/session/${chat}`);
    // Deleting the parent has taken its helpers along, so the helper's id is unknown afterwards.
    expect((await bench.call('GET', `/api/session/${born[0]!.data.sessionID}`)).status).toBe(404);
  });
});
