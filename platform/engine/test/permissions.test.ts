/*
 * Drives an engine over HTTP with a scripted model and checks what an agent may do: commands that
 * ask, pass or are banned, rules that reach helper chats, the planning agent's narrow right to
 * write, and questions put to the person. A typical test scripts the model's steps, starts a turn
 * without awaiting it, answers the request that holds the turn up, then awaits the end and reads
 * the stored tool parts. One bench serves all the tests here, so frames of earlier tests are still
 * in its list.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { WireForm, WirePermissionRequest } from '@agent-vantle/contract/wire';
import { afterAll, beforeAll, beforeEach, expect, it } from 'vitest';
import { type Bench, resultOf, startBench, toolParts } from './harness';

let bench: Bench;
beforeAll(async () => {
  // The shell rules overlap. 'git status --short' passes by its own pattern, 'mkdir one' falls to
  // the general 'ask', and 'mkdir four; ls' is caught by '*;*'.
  bench = await startBench({
    config: {
      permission: { '*': 'allow', shell: { '*': 'ask', 'git status*': 'allow', '*;*': 'deny' }, webfetch: 'deny' },
      agents: { scout: { system: 'Look.', mode: 'subagent', description: 'Looks around.' } },
    },
  });
});
afterAll(() => bench.close());
beforeEach(() => bench.model.reset());

/**
 * Several commands become several calls of one model step, so shell('mkdir one', 'mkdir two') can
 * leave two requests waiting together.
 */
const shell = (...commands: string[]) => ({ calls: commands.map((command) => ({ name: 'shell', input: { command } })) });
const reply = (chat: string, id: string, body: object) => bench.call('POST', `/api/session/${chat}/permission/${id}/reply`, body);
const pending = async (chat: string) => (await bench.call<WirePermissionRequest[]>('GET', `/api/session/${chat}/permission`)).body;

it('runs nothing before the answer, and a refusal is the result that the agent works on with', async () => {
  const chat = await bench.newChat();
  bench.model.say(shell('touch made'), { text: 'Then not.' });
  // Frames pile up over the tests, so the searches below skip what came before this point.
  const from = bench.frames.length;
  // Not awaited, because the turn cannot end before the reply further down; awaiting it here would
  // hang the test.
  const end = bench.ask(chat, 'Go');
  const { data } = await bench.frame('permission.asked');
  const called = bench.frames.findIndex((frame, index) => index >= from && frame.type === 'session.tool.called');
  expect(called).toBeLessThan(bench.frames.findIndex((frame, index) => index >= from && frame.type === 'permission.asked'));
  expect(data).toMatchObject({ action: 'shell', resources: ['touch made'], toolCallID: 'call_0' });
  // A window that opens only now still finds the request.
  expect(await pending(chat)).toEqual([expect.objectContaining({ id: data.id })]);
  expect(existsSync(join(bench.folder, 'made'))).toBe(false);
  await reply(chat, data.id, { decision: 'reject', message: 'Use the other folder.' });
  expect((await end).type).toBe('session.execution.succeeded');
  expect(toolParts(await bench.messages(chat))[0]!.state.error).toEqual({ type: 'permission_rejected', message: 'Use the other folder.' });
  expect(bench.model.asked.at(-1)!.messages.at(-1)!.content).toContain('Use the other folder.');
  // The refusal has used the request up, so a second answer finds nothing under its id.
  expect((await reply(chat, data.id, { decision: 'once' })).status).toBe(404);
});

it('remembers "always" for the chat, answers what waits with it, and lets it lift no ban', async () => {
  const chat = await bench.newChat();
  // In the second step 'mkdir three' is covered by the remembered 'mkdir *', 'mkdir four; ls'
  // meets the ban although it fits that pattern too, and git status is allowed by the
  // configuration. The whole turn therefore asks twice, both times in its first step.
  bench.model.say(shell('mkdir one', 'mkdir two'), shell('mkdir three', 'mkdir four; ls', 'git status --short'), { text: 'ok' });
  const from = bench.frames.length;
  const end = bench.ask(chat, 'Go');
  await expect.poll(async () => (await pending(chat)).length).toBe(2);
  const [first] = await pending(chat);
  expect(first!.save).toEqual(['mkdir *']);
  // One reply settles both waiting requests, since 'mkdir two' fits the saved 'mkdir *'. Without
  // that, end would never resolve.
  await reply(chat, first!.id, { decision: 'always' });
  await end;
  expect(bench.frames.slice(from).filter((frame) => frame.type === 'permission.asked')).toHaveLength(2);
  expect(toolParts(await bench.messages(chat)).map((part) => part.state.error?.type ?? part.state.status)).toEqual([
    'completed',
    'completed',
    'completed',
    'permission_denied',
    'completed',
  ]);
  // Another chat asks again.
  const other = await bench.newChat();
  bench.model.say(shell('mkdir five'), { text: 'ok' });
  const second = bench.ask(other, 'Go');
  await expect.poll(async () => (await pending(other)).length).toBe(1);
  // An interruption settles an open request too: the list empties and a permission.replied frame
  // goes out for it.
  await bench.call('POST', `/api/session/${other}/interrupt`);
  await second;
  expect(await pending(other)).toEqual([]);
  expect(bench.frames.at(-1)!.type).toBe('session.execution.interrupted');
  expect(bench.frames.some((frame) => frame.type === 'permission.replied' && frame.data.sessionID === other)).toBe(true);
});

it("holds helpers to their parents' rules, and shows their requests in the parent's list", async () => {
  const chat = await bench.newChat();
  await bench.call('PATCH', `/api/session/${chat}`, { permissions: [{ action: 'edit', resource: '*', effect: 'deny' }] });
  // Both chats draw from this one script. The parent starts the helper, the helper runs mkdir and
  // reports 'Tried.', and the parent closes with 'ok'.
  bench.model.say(
    { calls: [{ name: 'subagent', input: { agent: 'scout', description: 'Try', prompt: 'Try it' } }] },
    shell('mkdir helper'),
    { text: 'Tried.' },
    { text: 'ok' },
  );
  const end = bench.ask(chat, 'Go');
  await expect.poll(async () => (await pending(chat)).length).toBe(1);
  const [request] = await pending(chat);
  expect(request!.sessionID).not.toBe(chat);
  // The request is listed under the parent but belongs to the helper's chat, so the reply goes to
  // the id in the request.
  await reply(request!.sessionID, request!.id, { decision: 'once' });
  await end;
  for (const asked of bench.model.asked.slice(-4)) {
    const names = asked.tools!.map((tool) => tool.function.name);
    expect(names).toContain('shell');
    // One check for each name: a single negated arrayContaining(['write', 'edit']) would already
    // pass with one of the two missing.
    expect(names).not.toEqual(expect.arrayContaining(['write']));
    expect(names).not.toEqual(expect.arrayContaining(['edit']));
  }
  // An empty list gives the tools back.
  await bench.call('PATCH', `/api/session/${chat}`, { permissions: [] });
  await bench.ask(chat, 'Again');
  expect(bench.model.asked.at(-1)!.tools!.map((tool) => tool.function.name)).toContain('write');
});

it('lets the planning agent write its plan and nothing else', async () => {
  const chat = await bench.newChat({ agent: 'plan' });
  const write = (path: string) => ({ name: 'write', input: { path, content: 'x' } });
  // The same tool is called twice, so the path alone decides: the plan file passes and src/a.ts is
  // denied.
  bench.model.say({ calls: [write('.agentvantle/tasks/t1/plan.md'), write('src/a.ts')] }, { text: 'ok' });
  await bench.ask(chat, 'Plan');
  expect(bench.model.asked.at(-1)!.tools!.map((tool) => tool.function.name)).not.toContain('shell');
  expect(toolParts(await bench.messages(chat)).map((part) => part.state.error?.type)).toEqual([undefined, 'permission_denied']);

  // Nor can it have others do it.
  bench.model.say({ calls: [{ name: 'subagent', input: { agent: 'general', prompt: 'Change it' } }] }, { text: 'I cannot.' }, { text: 'ok' });
  await bench.ask(chat, 'Do it');
  // This turn makes three requests, by the planner, its helper and the planner again, so at(-2) is
  // the helper's.
  const names = bench.model.asked.at(-2)!.tools!.map((tool) => tool.function.name);
  expect(names).toContain('read');
  for (const name of ['shell', 'write', 'edit']) expect(names).not.toContain(name);
});

it('says what a refused command must not hold', async () => {
  const chat = await bench.newChat();
  bench.model.say(shell('cd src; npm test'), { text: 'ok' });
  await bench.ask(chat, 'Go');
  expect(toolParts(await bench.messages(chat))[0]!.state.error!.message).toMatch(/^Commands with ";" are not allowed here: give one plain command/);
});

it('asks the person and gives the agent the answer', async () => {
  const chat = await bench.newChat();
  const question = {
    question: 'Which colour?',
    header: 'Colour',
    options: [
      { label: 'Red', description: 'Warm' },
      { label: 'Blue', description: 'Cold' },
    ],
  };
  const ask = { calls: [{ name: 'question', input: { questions: [question] } }] };
  bench.model.say(ask, ask, { text: 'ok' });
  const end = bench.ask(chat, 'Go');
  const { data } = await bench.frame('form.created');
  expect(data.form).toMatchObject({ sessionID: chat, toolCallID: 'call_0', metadata: { kind: 'question' } });
  const open = async () => (await bench.call<WireForm[]>('GET', `/api/session/${chat}/form`)).body;
  expect(await open()).toEqual([data.form]);
  const [field] = data.form.fields;
  // A number is no valid answer to this field. The 400 leaves the form open, and the next reply
  // still counts.
  expect((await bench.call('POST', `/api/session/${chat}/form/${data.form.id}/reply`, { answer: { [field!.key]: 7 } })).status).toBe(400);
  await bench.call('POST', `/api/session/${chat}/form/${data.form.id}/reply`, { answer: { [field!.key]: 'Blue' }, automatic: true });
  // While no form is open the fallback yields the old id, so the poll goes on until the second
  // question has a form of its own.
  await expect.poll(async () => (await open())[0]?.id ?? data.form.id).not.toBe(data.form.id);
  await bench.call('DELETE', `/api/session/${chat}/form/${(await open())[0]!.id}`);
  expect((await end).type).toBe('session.execution.succeeded');
  const [answered, dismissed] = toolParts(await bench.messages(chat));
  expect(resultOf(answered)).toMatch(/^Nobody answered in time[\s\S]*Which colour\?[\s\S]*Blue/);
  expect(answered!.state.metadata).toEqual({ automatic: true });
  expect(dismissed!.state.error!.type).toBe('dismissed');
});
