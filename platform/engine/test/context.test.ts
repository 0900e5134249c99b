/*
 * Runs a real engine against a scripted model server and checks what the model is sent: how a full
 * chat is condensed into a summary, what the system message tells about folders, and in which form
 * attached files arrive. A test queues model answers with `bench.model.say`, sends prompts with
 * `bench.ask`, then reads the requests recorded in `bench.model.asked`. The queue is used up in
 * the order of requests, so a summary takes its place in it like a turn. One bench serves the
 * whole file: its folder and `bench.frames` carry over between tests, so a test that reads frames
 * first notes their length.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { onPosix } from '@agent-vantle/system/testing';
import sharp from 'sharp';
import { afterAll, beforeAll, beforeEach, describe, expect, it } from 'vitest';
import { type Bench, startBench } from './harness';
import type { Asked } from './model-server';

let bench: Bench;
beforeAll(async () => {
  // With everything allowed, the tool calls below run at once and no test has to answer a
  // permission question.
  bench = await startBench({ config: { permission: { '*': 'allow' } } });
});
afterAll(() => bench.close());
// Tests pick recorded requests by position, such as `asked[1]`, which holds only when the record
// starts empty.
beforeEach(() => bench.model.reset());

/**
 * A summary request is told from an ordinary turn by this header, not by its text or its place in
 * the queue.
 */
const isSummary = (asked: Asked) => asked.headers['x-agent-vantle-purpose'] === 'summary';
/**
 * Reduces the frames since `from` to compaction and execution events, so that their order can be
 * compared as one list; steps and tool calls between them drop out.
 */
const summaryFrames = (from: number) =>
  bench.frames
    .slice(from)
    .map((frame) => frame.type.replace('session.', ''))
    .filter((type) => /^(compaction|execution)/.test(type));

describe('a long chat', () => {
  onPosix('is summarised when the window of the model fills, and goes on with the summary', async () => {
    const chat = await bench.newChat();
    // Four requests are expected: two turns with a tool call, the summary, and the turn after it.
    // The usage of 195,000 prompt tokens on the second answer is what makes the engine summarise
    // before it goes on. The third answer would say "wrong call" if an ordinary turn came in its
    // place.
    bench.model.say(
      {
        text: 'Much to read.',
        calls: [{ name: 'shell', input: { command: 'echo deep-in-the-past' } }],
      },
      { calls: [{ name: 'shell', input: { command: 'echo just-found' } }], usage: { prompt: 195_000, cached: 190_000, output: 50 } },
      (asked) => ({ text: isSummary(asked) ? 'SUMMARY OF IT' : 'wrong call' }),
      { text: 'Going on.' },
    );
    const from = bench.frames.length;
    await bench.ask(chat, 'The big task');
    expect(summaryFrames(from)).toEqual(['execution.started', 'compaction.started', 'compaction.ended', 'execution.succeeded']);
    // Skips the two tool turns. `summary` is the request that asks for the summary, `after` the
    // first one that builds on it.
    const [, , summary, after] = bench.model.asked;
    expect(JSON.stringify(summary!.messages)).toContain('deep-in-the-past');
    const text = JSON.stringify(after!.messages);
    expect(text).toContain('SUMMARY OF IT');
    expect(text).toContain('The big task');
    // The output of the first command went into the summary request, so afterwards it must be
    // gone, while the person's request is still there in its own words.
    expect(text).not.toContain('deep-in-the-past');
    // Nobody had read this yet.
    expect(after!.messages.at(-1)).toMatchObject({ role: 'tool', content: 'just-found' });
    // The person still sees everything.
    expect((await bench.messages(chat)).map((message) => message.type)).toEqual(['user', 'assistant', 'assistant', 'compaction', 'assistant']);
  });

  it('never takes half a summary, and keeps a long request whole', async () => {
    const chat = await bench.newChat();
    // About 30,000 characters, with a mark at the very end that would be lost if the request were
    // cut.
    const request = `${'word '.repeat(6000)}THE END`;
    // The answer with `finish: 'length'` broke off at its limit, so the engine has to drop it and
    // ask for the summary once more; the third answer is the one that counts.
    bench.model.say(
      { calls: [{ name: 'shell', input: { command: 'true' } }], usage: { prompt: 195_000, cached: 0, output: 50 } },
      { text: 'HALF A SUMM', finish: 'length' },
      { text: 'ALL OF IT' },
      { text: 'Done.' },
    );
    await bench.ask(chat, request);
    const after = JSON.stringify(bench.model.asked.at(-1)!.messages);
    // `JSON.stringify` turns line breaks into `\n` escapes, so `.*` reaches across messages. The
    // pattern also fixes the order: summary first, then the request.
    expect(after).toMatch(/ALL OF IT.*THE END/);
    expect(after).not.toContain('HALF');
  });

  it("names the latest request only until there is a newer one, and never the application's notes", async () => {
    const chat = await bench.newChat();
    const full = { prompt: 195_000, cached: 0, output: 50 };
    bench.model.say({ calls: [{ name: 'shell', input: { command: 'true' } }], usage: full }, { text: 'SHORT' }, { text: 'Done.' });
    // The `<work_mode>` block stands for text that the application adds to a message. It must be
    // missing from the summary request and from the request repeated after the summary.
    await bench.ask(chat, 'Paint it red\n\n<work_mode>Hidden rules</work_mode>');
    const [, summary, after] = bench.model.asked;
    expect(JSON.stringify(summary!.messages)).not.toContain('Hidden rules');
    // Message 0 is the system message, so message 1 is the one with the summary. The closing tag
    // right after "Paint it red" shows that the block and the blank line before it were cut off.
    expect(after!.messages[1]!.content).toMatch(/<request>\nPaint it red\n<\/request>\n\nCarry on/);
    // From here on the newest request is in the chat itself, so the repeated older one and the
    // call to carry on with it have to go.
    await bench.ask(chat, 'Now something else');
    expect(JSON.stringify(bench.model.asked.at(-1)!.messages)).not.toMatch(/Paint it red|Carry on/);
  });

  it('keeps a new message whole, with its files, when the summary comes before its answer', async () => {
    const chat = await bench.newChat();
    // The high usage comes with the last answer of the first turn. Nothing is left to do in that
    // turn, so the summary "SHORT" is made at the start of the next one, with the new message
    // already waiting.
    bench.model.say({ text: 'Read.', usage: { prompt: 195_000, cached: 0, output: 50 } }, { text: 'SHORT' }, { text: 'Seen.' });
    await bench.ask(chat, 'First');
    const request = `${'word '.repeat(6000)}THE END`;
    // The data URI is percent-encoded: `inline%20words` has to reach the model as "inline words".
    await bench.ask(chat, request, { files: [{ uri: 'data:text/plain,inline%20words', name: 'x.txt' }] });
    const { messages } = bench.model.asked.at(-1)!;
    expect(JSON.stringify(messages[1])).toContain('SHORT');
    // The file comes as a text part of its own before the person's words, and the 30,000
    // characters are compared in full.
    expect(messages.at(-1)!.content).toEqual([
      { type: 'text', text: expect.stringContaining('inline words') },
      { type: 'text', text: request },
    ]);
  });

  it('is summarised on request, while the next message waits', async () => {
    const chat = await bench.newChat();
    await bench.ask(chat, 'First');
    const from = bench.frames.length;
    // Holds the summary back for a second, which leaves time to send the next message while it is
    // being made.
    bench.model.say(async () => {
      await new Promise((resolve) => setTimeout(resolve, 1000));
      return { text: 'SHORT' };
    });
    const asked = Date.now();
    expect((await bench.call('POST', `/api/session/${chat}/compact`, {})).status).toBeLessThan(300);
    // The call has to return before the summary can be there: under 900 ms against a delay of 1000
    // ms.
    expect(Date.now() - asked).toBeLessThan(900);
    await bench.ask(chat, 'Second');
    // `execution.started` after `compaction.ended` shows that "Second" waited. Had it run
    // alongside, the two would be interleaved.
    expect(summaryFrames(from)).toEqual(['compaction.started', 'compaction.ended', 'execution.started', 'execution.succeeded']);
    expect(JSON.stringify(bench.model.asked.at(-1)!.messages)).toMatch(/SHORT.*Second/);
  });

  it('is made to fit when the service finds it too large: by a summary, then by shorter texts', async () => {
    const chat = await bench.newChat();
    await bench.ask(chat, 'First');
    // The service reports this by an error code and not by usage, so the engine learns of it only
    // after the request was refused.
    const tooLarge = { status: 400, body: { error: { code: 'context_length_exceeded', message: 'Too long.' } } };
    bench.model.say(tooLarge, { text: 'SHORT' }, { text: 'Fits now.' });
    // Takes three requests: refused, summary, then the same turn again with the summary in place
    // of the history.
    expect((await bench.ask(chat, 'Second')).type).toBe('session.execution.succeeded');
    const long = 'word '.repeat(10_000);
    // Here the summary alone is not enough, as the new message itself has some 50,000 characters.
    // The second refusal leads to shortened texts, and these pass.
    bench.model.say(tooLarge, { text: 'SHORTER' }, tooLarge, { text: 'Fits at last.' });
    expect((await bench.ask(chat, long)).type).toBe('session.execution.succeeded');
    // Nothing but one long message: there is nothing to summarise.
    const fresh = await bench.newChat();
    // Empties the record so that it holds just the requests of the fresh chat.
    bench.model.reset();
    bench.model.say(tooLarge, { text: 'Fits.' });
    await bench.ask(fresh, long);
    // The first request carries the 50,000 characters whole, the second fewer than 11,000. A
    // summary request in between would make the list longer than two.
    expect(bench.model.asked.map((asked) => String(asked.messages.at(-1)!.content).length < 11_000)).toEqual([false, true]);
    // Refused again after both the summary and the shortening, the turn ends as failed, with the
    // service's own message for the person instead of further attempts.
    bench.model.say(tooLarge, { text: 'SHORTER' }, tooLarge, tooLarge);
    expect(await bench.ask(chat, 'Fourth')).toMatchObject({ type: 'session.execution.failed', data: { error: { message: 'Too long.' } } });
  });

  it('stays as it is when the summary fails', async () => {
    const chat = await bench.newChat();
    await bench.ask(chat, 'First');
    bench.model.say({ status: 403, body: { error: { message: 'No.' } } });
    const from = bench.frames.length;
    await bench.call('POST', `/api/session/${chat}/compact`);
    // Waits for the failure, so that "Second" is sent after the attempt is over and not during it.
    await bench.frame('session.compaction.failed', undefined, from);
    await bench.ask(chat, 'Second');
    // "First" is compared as a whole message content: the history goes out as it was, not inside
    // some summary text.
    expect(bench.model.asked.at(-1)!.messages.map((message) => message.content)).toContain('First');
  });
});

it("is told of the project around a chat's own new folder, and of other chats inside its own", async () => {
  writeFileSync(join(bench.folder, 'invoice.csv'), 'x');
  const own = join(bench.folder, 'Tax return');
  mkdirSync(own);
  const inside = await bench.newChat({ location: { directory: own, project: bench.folder } });
  const outside = await bench.newChat();
  // Sends a message and gives the system message of the request it caused, so a later call sees
  // folders as they are by then.
  const system = async (chat: string) => {
    await bench.ask(chat, 'Hello');
    return String(bench.model.asked.at(-1)!.messages[0]!.content);
  };
  expect(await system(inside)).toContain(`Working folder (new files go here): ${own}\nProject folder around it (the person's files): ${bench.folder}\n`);
  // This chat was given no location and works in the bench's folder itself. The other chat's
  // folder lies inside that one, which is why it is named here.
  expect(await system(outside)).toContain(
    `Working folder: ${bench.folder}\nFolders of other chats, which stop working when these are moved or renamed: ${own}\n`,
  );
  // The person renamed the project and says where it is now.
  const renamed = join(bench.data, 'Renamed');
  mkdirSync(join(renamed, 'Tax return'), { recursive: true });
  // Just the chat's own folder is given. The folder around it has to follow from `bench.folder` to
  // `Renamed` without being told.
  await bench.call('POST', `/api/session/${inside}/move`, { directory: join(renamed, 'Tax return') });
  expect(await system(inside)).toContain(`Project folder around it (the person's files): ${renamed}\n`);
});

describe('files that come with a message', () => {
  const png = Buffer.from('iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==', 'base64');
  // The path goes into the URI without percent-encoding, so a name like `a#b 50%.png` has to be
  // taken literally and not as a fragment or an escape.
  const file = (name: string, content: string | Buffer) => {
    writeFileSync(join(bench.folder, name), content);
    return { uri: `file://${join(bench.folder, name)}`, name };
  };

  it('reach the model as pictures, text or a path, and stay when the original goes', async () => {
    const chat = await bench.newChat();
    const files = [
      file('a#b 50%.png', png),
      file('notes.md', '# Remember the milk'),
      file('data.bin', Buffer.from([0, 1, 2])),
      { uri: `data:text/plain;base64,${Buffer.from('inline words').toString('base64')}`, name: 'x.txt' },
    ];
    await bench.ask(chat, 'Look at these', { files });
    // The second turn sends the first message again. It must still hold "Remember the milk", which
    // works only if the text was kept when the message came.
    writeFileSync(join(bench.folder, 'notes.md'), 'changed');
    await bench.ask(chat, 'Again');
    for (const asked of bench.model.asked) {
      const parts = asked.messages[1]!.content as { type: string; text?: string; image_url?: { url: string } }[];
      expect(parts.find((part) => part.image_url)!.image_url!.url).toBe(`data:image/png;base64,${png.toString('base64')}`);
      const text = parts.map((part) => part.text).join('\n');
      // `data.bin` is neither picture nor text, so the model gets its name instead of its content.
      // The pattern also checks that files keep the order in which they were attached.
      expect(text).toMatch(/Remember the milk[\s\S]*data\.bin[\s\S]*inline words/);
      expect(parts.at(-1)).toEqual({ type: 'text', text: 'Look at these' });
    }
    expect((await bench.messages(chat))[0]).toMatchObject({
      text: 'Look at these',
      files: [{ name: 'a#b 50%.png', mime: 'image/png' }, { name: 'notes.md', mime: 'text/markdown' }, { name: 'data.bin' }, { name: 'x.txt' }],
    });
  });

  it('are pictures no larger than a model can see, also when a tool reads them', async () => {
    const chat = await bench.newChat();
    // Orientation 6 means that the stored 3000 × 4000 pixels are shown turned by a quarter, as
    // 4000 × 3000. The long side goes down to 1568, a factor of 0.392, and 3000 × 0.392 gives
    // 1176.
    const photo = await sharp({ create: { width: 3000, height: 4000, channels: 3, background: 'teal' } })
      .withMetadata({ orientation: 6 })
      .png()
      .toBuffer();
    const { uri } = file('photo.png', photo);
    bench.model.say({ calls: [{ name: 'read', input: { path: 'photo.png' } }] });
    await bench.ask(chat, 'Look', { files: [{ uri }] });
    // The second request holds the photo twice, as the attachment and as the result of `read`, so
    // two sizes are expected.
    const urls = bench.model.asked[1]!.messages.flatMap(({ content }) =>
      Array.isArray(content) ? content.flatMap((part) => (part.image_url ? [part.image_url.url as string] : [])) : [],
    );
    const sizes = await Promise.all(urls.map((url) => sharp(Buffer.from(url.split(',')[1]!, 'base64')).metadata()));
    expect(sizes.map(({ width, height }) => [width, height])).toEqual([
      [1568, 1176],
      [1568, 1176],
    ]);
  });

  it('come in parts that can be read when they show a whole long page', async () => {
    const chat = await bench.newChat();
    file(
      'page.png',
      await sharp({ create: { width: 1280, height: 6000, channels: 3, background: 'teal' } })
        .png()
        .toBuffer(),
    );
    bench.model.say({ calls: [{ name: 'read', input: { path: 'page.png' } }] });
    await bench.ask(chat, 'Look');
    const shown = bench.model.asked[1]!.messages.flatMap(({ content }) => (Array.isArray(content) ? content.flatMap((part) => part.image_url?.url ?? []) : []));
    const sizes = await Promise.all(shown.map((url) => sharp(Buffer.from(url.split(',')[1]!, 'base64')).metadata()));
    // Brought to a width of 800, the page is 6000 × 0.625 = 3750 high. The heights add up to 3830,
    // so neighbouring parts overlap, 80 rows over the two seams, and a line of text at a cut is
    // not lost.
    expect(sizes.map(({ width, height }) => [width, height])).toEqual([
      [800, 1290],
      [800, 1290],
      [800, 1250],
    ]);
    expect(JSON.stringify(bench.model.asked[1]!.messages.at(-1))).toContain('part 3 of 3 from the top');
  });

  it('are left out when the service refuses its pictures, so that the chat lives on', async () => {
    const chat = await bench.newChat();
    const seen = (asked: Asked) => JSON.stringify(asked.messages).includes('image_url');
    // Answers by content and not by position: a request with a picture is refused, one without is
    // served, however many are sent.
    bench.model.always((asked) => (seen(asked) ? { status: 400, body: { error: { message: 'Could not process image' } } } : { text: 'Fine.' }));
    expect((await bench.ask(chat, 'Look', { files: [file('x.png', png)] })).type).toBe('session.execution.succeeded');
    // Exactly one refusal and one further attempt without pictures, within the same turn.
    expect(bench.model.asked.map(seen)).toEqual([true, false]);
    bench.model.always(() => ({ text: 'Done.' }));
  });

  it('are refused by a word that the application knows, with nothing sent', async () => {
    const chat = await bench.newChat();
    mkdirSync(join(bench.folder, 'folder'), { recursive: true });
    // In order: a missing file, text under a picture's name, a folder, a web address, and a data
    // URI with a broken percent escape.
    const cases = [
      { uri: 'file:///no/such.png' },
      file('fake.png', 'no picture'),
      { uri: `file://${join(bench.folder, 'folder')}` },
      { uri: 'https://example.test/x.png' },
      { uri: 'data:text/plain,%zz' },
    ];
    for (const uri of cases) {
      const { status, body } = await bench.prompt(chat, 'Look', { files: [uri] });
      expect(status).toBe(422);
      expect(JSON.stringify(body)).toContain('attachment');
    }
    // The refused prompts leave nothing in the history either, so a later turn does not carry them
    // along.
    expect(await bench.messages(chat)).toEqual([]);
  });
});
