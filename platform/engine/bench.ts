/*
 * Measures how quickly the engine starts, streams, lists, stops and works in a huge folder, and
 * returns the figures with their limits without comparing the two. `bench` starts the built
 * program five times for the start time, then takes the other measures from one further instance
 * whose model answers by script. The order matters there: the long chats are written before a
 * restart and listed after it, and memory is read after the 20 streams but before the huge folder.
 */
import { appendFileSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { EngineFrame } from '@agent-vantle/contract/wire';
import { type Bench, resultOf, startBench, toolParts } from './test/harness';

interface Figure {
  name: string;
  value: number;
  unit: string;
  /** The most it may be. */
  limit?: number;
}

/**
 * Sorts a copy and takes the middle; with an even count that is the upper one, so 1, 2, 3, 4 gives
 * 3. The list must not be empty.
 */
const median = (values: number[]) => values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)]!;

/** Time from the model's piece to the client's frame: the piece carries the moment it was sent. */
async function deltaDelay(bench: Bench): Promise<number> {
  const chat = await bench.newChat();
  const sent: number[] = [];
  const seen: number[] = [];
  const stop = bench.onFrame((frame: EngineFrame) => {
    if (frame.type === 'session.text.delta') seen.push(performance.now());
  });
  bench.model.say({ text: Array.from({ length: 200 }, (_, index) => `word ${index} `), pace: 3, onPiece: () => sent.push(performance.now()) });
  await bench.ask(chat, 'Speak');
  stop();
  // Pairs the nth frame with the nth piece, so the figure holds only while each piece gives one
  // frame and no other chat is streaming.
  return median(seen.map((time, index) => time - sent[index]!));
}

async function longChat(bench: Bench): Promise<string> {
  const chat = await bench.newChat();
  // The log is written straight to disk instead of holding 250 turns. Each round adds a question
  // and an answer, which makes the 500 messages that `listMessages` insists on.
  const log = join(bench.data, 'data', 'engine.db', 'chats', `${chat}.jsonl`);
  mkdirSync(dirname(log), { recursive: true });
  const created = Date.now();
  for (let index = 0; index < 250; index++) {
    const tool = {
      type: 'tool',
      id: `call_${index}`,
      name: 'shell',
      state: { status: 'completed', input: { command: 'ls' }, content: [{ type: 'text', text: 'output '.repeat(500) }] },
      time: { created },
    };
    const answer = {
      id: `msg_a${index}`,
      type: 'assistant',
      agent: 'build',
      model: { id: 'vantle-flash' },
      content: [{ type: 'text', text: 'An answer. '.repeat(50) }, tool],
      time: { created, completed: created },
    };
    appendFileSync(
      log,
      `${JSON.stringify({ put: { id: `msg_u${index}`, type: 'user', text: 'A question', time: { created } } })}\n${JSON.stringify({ put: answer })}\n`,
    );
  }
  return chat;
}

async function listMessages(bench: Bench, chat: string): Promise<number> {
  const started = performance.now();
  const messages = await bench.messages(chat);
  // Without this check, a list cut short would pass for a fast one.
  if (messages.length !== 500) throw new Error(`${messages.length} messages came`);
  return performance.now() - started;
}

/** The longest silence on a stream while all chats write at once, with pieces every 10 ms. */
async function manyChats(bench: Bench, count: number): Promise<number> {
  const chats = await Promise.all(Array.from({ length: count }, () => bench.newChat()));
  const last = new Map<string, number>();
  let longest = 0;
  const stop = bench.onFrame((frame) => {
    if (frame.type !== 'session.text.delta') return;
    const { sessionID } = frame.data;
    const now = performance.now();
    // A chat's first piece counts as a gap of 0, so the wait before it is left out; only silence
    // between two pieces of the same chat counts.
    longest = Math.max(longest, now - (last.get(sessionID) ?? now));
    last.set(sessionID, now);
  });
  // This answer stays in force after the function returns, until `bench` sets another.
  bench.model.always(() => ({ text: Array.from({ length: 300 }, () => 'some more words '), pace: 10 }));
  await Promise.all(chats.map((chat) => bench.ask(chat, 'Speak')));
  stop();
  return longest;
}

/** From Stop to the turn's end, with a command that does not want to go. */
async function interruption(bench: Bench): Promise<number> {
  const chat = await bench.newChat();
  // The subshell ignores TERM, and its sleeps inherit that, so asking politely does not end the
  // command within the measured time.
  bench.model.say({ calls: [{ name: 'shell', input: { command: "(trap '' TERM; echo up; sleep 61; sleep 62) & wait" } }] });
  // Waiting starts from this position, so frames of earlier chats can't be mistaken for this
  // turn's.
  const from = bench.frames.length;
  await bench.prompt(chat, 'Go');
  await bench.frame('session.tool.called', undefined, from);
  // Gives the shell time to set its trap before the turn is stopped.
  await new Promise((resolve) => setTimeout(resolve, 300));
  const started = performance.now();
  await bench.call('POST', `/api/session/${chat}/interrupt`, {});
  await bench.ended(chat, from);
  return performance.now() - started;
}

/** How long a command waits for the record of a folder of 50,000 files, and how long a whole step takes there. */
async function largeFolder(bench: Bench): Promise<{ first: number; further: number }> {
  const folder = join(bench.folder, 'large');
  for (let index = 0; index < 50_000; index++) {
    const place = join(folder, `${index % 500}`);
    // The first 500 rounds create the 500 folders, and each ends up with 100 files.
    if (index < 500) mkdirSync(place, { recursive: true });
    writeFileSync(join(place, `${index}.txt`), `${index} `.repeat(500));
  }
  const chat = await bench.newChat({ location: { directory: folder } });
  const turn = async () => {
    // The command prints the moment it begins in milliseconds, which can be compared with
    // `Date.now()` on the same machine. It also appends to `new`, so every turn changes the
    // folder.
    bench.model.say({ calls: [{ name: 'shell', input: { command: 'date +%s%3N; echo x >> new' } }] }, { text: 'Done.' });
    const sent = Date.now();
    await bench.ask(chat, 'Go');
    const began = Number(/\d+/.exec(resultOf(toolParts(await bench.messages(chat)).at(-1)))?.[0]);
    return { waited: began - sent, took: Date.now() - sent };
  };
  const first = await turn();
  const further = [await turn(), await turn(), await turn()];
  // The first turn is judged by the wait before its command, the later ones by the whole turn.
  return { first: first.waited, further: median(further.map(({ took }) => took)) };
}

export async function bench(): Promise<Figure[]> {
  const program = join(import.meta.dirname, `../../app/build/engine-vantle/${process.platform}-${process.arch}/vantle-engine`);
  const starts: number[] = [];
  for (let round = 0; round < 5; round++) {
    const trial = await startBench({ program });
    starts.push(trial.readyMs);
    await trial.close();
  }
  const engine = await startBench({ program });
  try {
    const delay = await deltaDelay(engine);
    const listings: number[] = [];
    const chats: string[] = [];
    for (let round = 0; round < 5; round++) chats.push(await longChat(engine));
    // A running engine knows its chats without reading them.
    await engine.restart('SIGTERM');
    for (const chat of chats) listings.push(await listMessages(engine, chat));
    const stopping = await interruption(engine);
    const silence = await manyChats(engine, 20);
    engine.model.always(() => ({ text: 'Done.' }));
    // `VmRSS` is given in kB, so 204800 becomes 200 MB. `/proc` ties this measure to Linux.
    const memory = Number(/VmRSS:\s+(\d+)/.exec(readFileSync(`/proc/${engine.engine.pid}/status`, 'utf8'))?.[1]) / 1024;
    const large = await largeFolder(engine);
    return [
      { name: 'engine: first command in a folder of 50,000 files begins', value: large.first, unit: 'ms', limit: 2000 },
      { name: 'engine: a further turn there', value: large.further, unit: 'ms', limit: 3000 },
      { name: 'engine: ready after start', value: median(starts), unit: 'ms', limit: 500 },
      { name: 'engine: delta from model to client (median)', value: delay, unit: 'ms', limit: 5 },
      { name: 'engine: list a chat of 500 messages (median)', value: median(listings), unit: 'ms', limit: 50 },
      { name: 'engine: stop a turn with a stubborn command', value: stopping, unit: 'ms', limit: 1000 },
      { name: 'engine: longest gap in 20 chats streaming at once', value: silence, unit: 'ms', limit: 250 },
      { name: 'engine: memory after 20 chats', value: memory, unit: 'MB', limit: 250 },
    ];
  } finally {
    await engine.close();
  }
}
