/*
 * Checks what is left on disk when the engine is killed, stopped, out of room or faced with
 * damaged files. A chat has a JSONL log of its own, and chats.jsonl is the index of the chats. The
 * tests alter these files directly, restart the engine and read the chats back over HTTP. They
 * share one data folder, so a restart also meets what earlier tests left there.
 */
import { appendFileSync, mkdirSync, readdirSync, readFileSync, renameSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { type Assistant, type Bench, startBench, toolParts } from './harness';

let bench: Bench;
beforeAll(async () => {
  bench = await startBench();
});
afterAll(() => bench.close());

/**
 * Despite its name, engine.db is a folder here, with the index and the chats folder inside.
 */
const logFile = (chat: string) => join(bench.data, 'data', 'engine.db', 'chats', `${chat}.jsonl`);

it('keeps a chat whole when the engine is killed in the middle of a turn', async () => {
  const chat = await bench.newChat();
  await bench.ask(chat, 'Before');
  bench.model.say({ text: 'Working on it.', calls: [{ name: 'shell', input: { command: 'sleep 30' } }] });
  const from = bench.frames.length;
  await bench.prompt(chat, 'Go');
  // The kill has to hit a running command, so the test waits until the call has been announced.
  await bench.frame('session.tool.called', undefined, from);
  await bench.prompt(chat, 'And then this', { delivery: 'queue' });
  await bench.restart('SIGKILL');

  const messages = await bench.messages(chat);
  // A killed process cannot write its own ending, so the 'idle' entry is added on the next start.
  // It closes the cut turn ahead of the queued message, which stays unanswered.
  expect(messages.map((message) => (message.type === 'user' ? message.text : message.type))).toEqual([
    'Before',
    'assistant',
    'Go',
    'assistant',
    'idle',
    'And then this',
  ]);
  const cut = messages[3] as Assistant;
  expect(cut.content[0]).toEqual({ type: 'text', text: 'Working on it.' });
  expect(cut.time.completed).toBeGreaterThan(0);
  expect(toolParts(messages)[0]!.state).toMatchObject({ status: 'error', input: { command: 'sleep 30' } });
  expect(messages[4]).toMatchObject({ outcome: 'interrupted' });
  expect((await bench.call('GET', '/api/session/active')).body).toEqual({});

  // An undo takes the waiting message along; brought back, it is there again.
  await bench.call('POST', `/api/session/${chat}/revert/stage`, { messageID: messages[2]!.id });
  await bench.call('POST', `/api/session/${chat}/revert/commit`);
  bench.model.say({ text: 'Alone.' });
  const asked = bench.model.asked.length;
  await bench.ask(chat, 'Instead');
  // One request more, not two: the queued message went with the undo and starts no turn of its
  // own.
  expect(bench.model.asked).toHaveLength(asked + 1);
  expect(JSON.stringify(bench.model.asked.at(-1)!.messages)).not.toContain('And then this');
  const undone = (await bench.messages(chat)).find((message) => message.type === 'undone')!;
  // The undo left an 'undone' message in the chat. Staging and committing that one brings the
  // removed messages back.
  await bench.call('POST', `/api/session/${chat}/revert/stage`, { messageID: undone.id });
  await bench.call('POST', `/api/session/${chat}/revert/commit`);

  bench.model.say({ text: 'Carrying on.' });
  const end = await bench.ask(chat, 'Continue');
  expect(end.type).toBe('session.execution.succeeded');
  const seen = bench.model.asked.at(-1)!.messages.map((message) => message.content);
  expect(seen).toEqual(expect.arrayContaining(['Before', 'Go', 'And then this', 'Continue']));
  await bench.restart('SIGKILL');
  // No turn was running at this second kill, so the restart adds no further 'idle' beside the one
  // from the first.
  expect((await bench.messages(chat)).filter((message) => message.type === 'idle')).toHaveLength(1);
});

it('saves an answer while it is still being written', async () => {
  const chat = await bench.newChat();
  bench.model.say({ text: ['A first half, ', 'and more'], hang: true });
  const from = bench.frames.length;
  await bench.prompt(chat, 'Go');
  await bench.frame('session.text.delta', undefined, from);
  // The frame shows that text was sent out, not that it was saved, so the log itself is polled
  // before the kill.
  await expect.poll(() => readFileSync(logFile(chat), 'utf8')).toContain('first half');
  await bench.restart('SIGKILL');
  expect(((await bench.messages(chat))[1] as Assistant).content).toEqual([{ type: 'text', text: 'A first half, and more' }]);
});

it('marks a turn that an orderly stop ended', async () => {
  const chat = await bench.newChat();
  bench.model.say({ calls: [{ name: 'shell', input: { command: 'sleep 30' } }] });
  const from = bench.frames.length;
  await bench.prompt(chat, 'Go');
  await bench.frame('session.tool.called', undefined, from);
  await bench.prompt(chat, 'And then this', { delivery: 'queue' });
  await bench.restart('SIGTERM');
  const messages = await bench.messages(chat);
  expect(messages.map((message) => message.type)).toEqual(['user', 'assistant', 'idle', 'user']);
  await bench.call('POST', `/api/session/${chat}/revert/stage`, { messageID: messages[0]!.id });
  await bench.call('POST', `/api/session/${chat}/revert/commit`);
  // The undo starts at the first message, so all four go, the queued one included, and a single
  // 'undone' takes their place.
  expect((await bench.messages(chat)).map((message) => message.type)).toEqual(['undone']);
});

it('reads past half a line and damaged ones', async () => {
  const chat = await bench.newChat();
  await bench.ask(chat, 'One');
  // The last line has no line break, as after a write cut short. 'Two' is saved after it and read
  // back after another restart, which shows that the new records were not glued to the broken one.
  appendFileSync(logFile(chat), 'rubbish\nnull\n{"put":{"id":"msg_half","type":"us');
  appendFileSync(join(bench.data, 'data', 'engine.db', 'chats.jsonl'), 'null\n[]\n{"put":null}\n{"put":{"id":"ses_ha');
  await bench.restart('SIGKILL');
  await bench.ask(chat, 'Two');
  await bench.restart('SIGKILL');
  expect((await bench.messages(chat)).map((message) => message.type)).toEqual(['user', 'assistant', 'user', 'assistant']);
});

it.skipIf(process.platform !== 'linux')('says when the disk is full, disturbs no other chat, and catches up when there is room', async () => {
  const [chat, other] = [await bench.newChat(), await bench.newChat()];
  await bench.ask(chat, 'One');
  const file = logFile(chat);
  // Writing to /dev/full fails for want of space. The real log is moved aside and both names are
  // linked to that device, so a write to either of them fails.
  const fill = () => {
    renameSync(file, `${file}.aside`);
    for (const name of [file, `${file}.next`]) symlinkSync('/dev/full', name);
  };
  const free = () => {
    for (const name of [file, `${file}.next`]) rmSync(name, { force: true });
    renameSync(`${file}.aside`, file);
  };
  fill();
  const refused = await bench.prompt(chat, 'Two');
  expect([refused.status, refused.body]).toEqual([507, { error: { type: 'disk_full', message: expect.stringMatching(/no space/) } }]);
  expect((await bench.ask(other, 'Hello')).type).toBe('session.execution.succeeded');
  free();

  // The function runs when the model is asked, so the disk fills after 'Three' was stored and
  // before its answer can be.
  bench.model.say(() => {
    fill();
    return { text: 'Too late.' };
  });
  expect(await bench.ask(chat, 'Three')).toMatchObject({ type: 'session.execution.failed', data: { error: { type: 'disk_full' } } });
  free();
  await bench.ask(chat, 'Four');
  await bench.restart('SIGKILL');
  const texts = (await bench.messages(chat)).flatMap((message) => (message.type === 'user' ? message.text : message.type === 'idle' ? message.outcome : []));
  // 'Two' was refused and left no trace. The failed end of 'Three' could not be written at the
  // time, yet it is here, so it was saved once there was room.
  expect(texts).toEqual(['One', 'Three', 'failed', 'Four']);
});

it('leaves nothing of a deleted chat', async () => {
  const chat = await bench.newChat();
  await bench.ask(chat, 'Secret plans');
  await bench.call('DELETE', `/api/session/${chat}`);
  expect(readdirSync(join(bench.data, 'data', 'engine.db', 'chats'))).not.toContain(`${chat}.jsonl`);
});

it('opens the other chats when one cannot be read', async () => {
  const [lost, unknown, fine] = [await bench.newChat(), await bench.newChat(), await bench.newChat()];
  bench.model.say({ text: 'Working', hang: true });
  const from = bench.frames.length;
  await bench.prompt(lost, 'Go');
  await bench.frame('session.text.delta', undefined, from);
  await bench.restart('SIGKILL', () => {
    for (const chat of [lost, unknown]) {
      rmSync(logFile(chat), { force: true });
      // A folder in the log's place cannot be read as a file. One of the two chats keeps its index
      // entry and an unfinished turn, the other also loses its lines in the index below.
      mkdirSync(logFile(chat));
    }
    const index = join(bench.data, 'data', 'engine.db', 'chats.jsonl');
    writeFileSync(index, readFileSync(index, 'utf8').replace(new RegExp(`.*${unknown}.*\\n`, 'g'), ''));
  });
  expect((await bench.ask(fine, 'Hello')).type).toBe('session.execution.succeeded');
  for (const chat of [lost, unknown]) rmSync(logFile(chat), { recursive: true });
});
