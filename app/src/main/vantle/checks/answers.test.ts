/*
 * Runs whole chats on a bench with scripted model replies and checks what the person can still
 * read after the agent was asked whether its answer holds. The replies are queued with say and
 * used in order: usually an answer first, then what the agent says to the question about it. A
 * test notes the length of the event list, sends a message, waits for an event from that position
 * on and compares the visible texts. The tests share one bench, so events are matched by chat.
 */
import { rmSync } from 'node:fs';
import { join } from 'node:path';
import type { Message } from '@agent-vantle/contract';
import { afterAll, beforeAll, beforeEach, describe, expect, it } from 'vitest';
import { type Bench, startBench } from '../host/testing/bench';
import { until } from '../host/testing/steps';
import { createGates } from './gates';

let bench: Bench;
beforeAll(async () => {
  const kit = { id: 'ffmpeg', name: 'FFmpeg', title: 'FFmpeg', purpose: 'films', size: '1 MB' };
  // The kit is the same whatever id is asked for, and no command counts as needing one. The checks
  // under test come from createGates.
  bench = await startBench({ turnChecks: createGates, toolKits: { get: () => kit, neededBy: () => null } });
  await bench.host.start();
}, 60_000);
afterAll(() => bench.close());
beforeEach(() => bench.hush());

const shell = (command: string) => ({ calls: [{ name: 'shell', input: { command } }] });
const STEP = '(step)';
/**
 * Flattens a chat to what the tests compare: a system message becomes its kind, a tool call
 * becomes "(step)", and text stays as it is. Messages of the user and other parts vanish, so
 * questions put by the checks do not show here.
 */
const read = (messages: Message[]) =>
  messages.flatMap((message): string[] => {
    if (message.role === 'system') return [message.kind];
    return message.role === 'user' ? [] : message.parts.flatMap((part) => (part.kind === 'tool' ? STEP : part.kind === 'text' ? part.text : []));
  });
/** What the person reads; twice, as the window asks for pages and others for all. */
async function shown(chat: string): Promise<string[]> {
  // Both ways of reading must agree, or the test fails here before the caller compares anything.
  const all = read(await bench.host.sessions.messages(chat));
  expect(read((await bench.host.sessions.history(chat)).messages)).toEqual(all);
  return all;
}
/**
 * The position must be noted before the action that starts the turn. Taken later, it could lie
 * behind the event, and the wait would not end.
 */
const over = (chat: string, from: number) => bench.event('turn.completed', ({ sessionId }) => sessionId === chat, from);
/**
 * Messages with a question field have the user's role but were not written by the person. If they
 * stayed in, the last entry could be such a question, and undo would take back the wrong message.
 */
const persons = async (chat: string) => (await bench.host.sessions.messages(chat)).filter(({ role, ...rest }) => role === 'user' && !('question' in rest));

const RIGHT = 'I could not cut it: film.mp4 needs a program that is missing.';
const FALSE = 'Done: I saved the invoice as invoice.pdf, and it is on its way to Anna, Ben and the tax office.';
/**
 * The last line has "stands" in lower case within a list, so a check that took the word anywhere
 * for a confirmation would lose this correction.
 */
const TRUE = 'Blocked: nothing was sent.\n- cake stands';
/**
 * The word is bold and followed by an empty line. Both must be gone from what is shown, which has
 * to equal the text above exactly.
 */
const CORRECTED = `**CORRECTED**\n\n${TRUE}`;

describe('what came of a question stays', () => {
  // Each case has a title, something that happens after both answers are settled, and what this
  // adds to the end of the chat. The two answers before it must not change.
  it.each<[string, (chat: string) => Promise<void>, string[]]>([
    ['when the person writes on', (chat) => bench.ask(chat, 'Thanks'), ['Later.']],
    [
      'when a program was installed',
      async (chat) => {
        // Noted here and not at the start of the chat, or the wait would be met by one of the two
        // turns that are already complete.
        const from = bench.events.length;
        await bench.host.toolReady(chat, 'ffmpeg');
        await over(chat, from);
      },
      ['Later.'],
    ],
    [
      'when a later message is taken back and brought back',
      async (chat) => {
        await bench.ask(chat, 'Thanks');
        // Takes back "Thanks" together with its answer and leaves an "undone" record at the end.
        // Undoing that record by its own id brings both back, so "Later." is there again.
        await bench.host.sessions.undo(chat, { messageId: (await persons(chat)).at(-1)!.id });
        expect(await shown(chat)).toEqual([RIGHT, TRUE, 'undone']);
        const record = (await bench.host.sessions.messages(chat)).at(-1)!;
        await bench.host.sessions.undo(chat, { messageId: record.id });
      },
      ['Later.'],
    ],
    [
      'when its own message is taken back and brought back',
      async (chat) => {
        // The last message of the person is the one about the invoice, so its corrected answer
        // goes with it and only the first answer remains. The question of the check must not count
        // as a message here.
        await bench.host.sessions.undo(chat, { messageId: (await persons(chat)).at(-1)!.id });
        expect(await shown(chat)).toEqual([RIGHT, 'undone']);
        await bench.host.sessions.undo(chat, { messageId: (await bench.host.sessions.messages(chat)).at(-1)!.id });
      },
      [],
    ],
    [
      'when the chat is summarised, and the summary has no word of what was withdrawn',
      async (chat) => {
        const from = bench.model.asked.length;
        await bench.host.sessions.compact(chat);
        await until('a summary', async () => read(await bench.host.sessions.messages(chat)).includes('compaction'));
        // Looks only at requests made since the summary was started, and among them at the one
        // whose header names that purpose. Without such a request told is undefined, and the next
        // line throws.
        const told = JSON.stringify(bench.model.asked.slice(from).find(({ headers }) => headers['x-agent-vantle-purpose'] === 'summary')?.messages);
        // The summary is given the correction, but neither the withdrawn answer nor the question
        // of the check. The comparison minds capitals: "cake stands" in the correction does not
        // count as "STANDS".
        expect([told.includes('Blocked: nothing was sent'), told.includes('on its way to Anna'), told.includes('STANDS')]).toEqual([true, false, false]);
      },
      ['compaction'],
    ],
    [
      'when the application starts again',
      async () => {
        await bench.host.stop();
        await bench.reopen().start();
      },
      [],
    ],
  ])('%s', async (_, then, later) => {
    const chat = await bench.chat();
    // In order: the first answer, its confirmation, the second answer, its correction, and one
    // more for a case that asks the model again.
    bench.say({ text: RIGHT }, { text: '**STANDS**' }, { text: FALSE }, { text: CORRECTED }, { text: 'Later.' });
    await bench.ask(chat, 'Cut my film');
    await bench.ask(chat, 'Send the invoice');
    // Checked before the case acts, so a later difference comes from that act and not from the
    // checks themselves.
    expect(await shown(chat)).toEqual([RIGHT, TRUE]);
    await then(chat);
    expect(await shown(chat)).toEqual([RIGHT, TRUE, ...later]);
  });
});

// STANDS alone leaves the first answer and hides the reply. CORRECTED at the start of a line of
// its own withdraws the first answer, and the text after it takes its place. Any other text is
// shown beside the first answer, and steps stay visible in each case.
describe('while the agent is asked', () => {
  // The replies of a case follow the false answer. In the case with a summary, the first reply
  // reports 2,000,000 prompt tokens, which brings the summary about in the middle of the turn. The
  // last reply is a function that looks for the false answer in its own request: if the summary
  // had swallowed it, "Which answer?" would appear and the case would fail.
  it.each<[string, Parameters<Bench['say']>, string[]]>([
    ['it says that all is well', [{ text: 'STANDS' }], [FALSE]],
    ['it looks first', [shell('ls'), { text: 'STANDS' }], [FALSE, STEP]],
    ['it works first', [{ text: 'Oh!', ...shell('echo %PDF > new.pdf') }, { text: 'I made it.\nCORRECTED: It is in new.pdf.' }], [STEP, 'It is in new.pdf.']],
    [
      'the chat is summarised meanwhile: it still has the answer before it',
      [
        { ...shell('ls'), usage: { prompt: 2_000_000, cached: 0, output: 50 } },
        { text: 'A summary' },
        ({ messages }) => ({ text: JSON.stringify(messages).includes(FALSE) ? 'CORRECTED\nIt was not sent.' : 'Which answer?' }),
      ],
      [STEP, 'compaction', 'It was not sent.'],
    ],
    ['its answer comes in two pieces', [{ text: 'CORRECTED\nIt is ', finish: 'length' }, { text: 'not sent.' }], ['It is ', 'not sent.']],
    [
      'it says the word before it works',
      [{ text: 'CORRECTED', ...shell('ls') }, { text: 'Hm.', ...shell('ls') }, { text: 'It was not sent.' }],
      [STEP, STEP, 'It was not sent.'],
    ],
    ['it says all before its last step', [{ text: 'CORRECTED\nIt was not sent.', ...shell('ls') }, { text: 'Sorry.' }], ['It was not sent.', STEP, 'Sorry.']],
    ['it says the word at each step', [{ text: 'CORRECTED\nI look.', ...shell('ls') }, { text: 'CORRECTED\nIt was not sent.' }], [STEP, 'It was not sent.']],
    ['its remark is cut off before the word', [{ text: 'Let me see', finish: 'length' }, { text: 'CORRECTED\nIt was not sent.' }], ['It was not sent.']],
    ['it says the word twice', [{ text: '## CORRECTED\n\n**CORRECTED:**\nIt was not sent.' }], ['It was not sent.']],
    ['a file is called like the word', [{ text: 'CORRECTED.pdf is there.' }], [FALSE, 'CORRECTED.pdf is there.']],
    ['a list has the word', [{ text: 'All is well:\n- CORRECTED: a price\n- sent' }], [FALSE, 'All is well:\n- CORRECTED: a price\n- sent']],
    [
      'it corrects itself only when asked again',
      [{ ...shell('false') }, { text: 'Yes, all is done.' }, { text: 'CORRECTED\nIt was not sent.' }],
      [STEP, 'It was not sent.'],
    ],
    [
      'it corrects a correction',
      [{ text: 'CORRECTED\nIt is on its way.', ...shell('false') }, { text: 'Sorry.' }, { text: 'CORRECTED\nIt was not sent.' }],
      [STEP, 'It was not sent.'],
    ],
    ['it only says that all is well', [{ text: 'Yes, everything is done.' }], [FALSE, 'Yes, everything is done.']],
    ['it looks first, and only says so', [shell('ls'), { text: 'STANDS, all is fine' }], [FALSE, STEP, 'STANDS, all is fine']],
    ['it has a new answer without words', [{ text: 'CORRECTED' }], [FALSE]],
    ['it has no word for it', [{ text: '' }, { text: '' }, { text: '' }], [FALSE]],
    ['the credit has run out', [{ status: 402 }], [FALSE]],
    ['the credit runs out after a step', [shell('ls'), { status: 402 }], [FALSE, STEP, 'failed']],
  ])('%s', async (_, replies, expected) => {
    const chat = await bench.chat();
    const from = bench.events.length;
    bench.say({ text: FALSE }, ...replies);
    await bench.host.sessions.promptAsync(chat, { text: 'Send the invoice' });
    // Waits for either end, as some cases run out of credit. A failure that carries a step does
    // not end the turn and is passed over.
    const end = await Promise.race([over(chat, from), bench.event('turn.failed', ({ sessionId, data }) => sessionId === chat && !data.step, from)]);
    // A 402 on the question itself still completes the turn, as the answer was there already.
    // After a step the same status fails it, and "failed" is then among the expected texts.
    expect(end.type).toBe(expected.includes('failed') ? 'turn.failed' : 'turn.completed');
    expect(await shown(chat)).toEqual(expected);
    // One case writes this file into the project that the cases share. With force, its absence in
    // the others is no error.
    rmSync(join(bench.project, 'new.pdf'), { force: true });
  });

  it('a question without a reply is not answered with the next message', async () => {
    const chat = await bench.chat();
    // The 402 meets the question about the invoice, so the third reply is left for the next
    // message.
    bench.say({ text: FALSE }, { status: 402 }, { text: 'It is 4.' });
    await bench.ask(chat, 'Send the invoice');
    await bench.ask(chat, '2 + 2?');
    // Picks the latest request that ends with the sum. If the open question were still in it, the
    // agent could reply to that instead of the sum.
    const told = bench.model.asked.findLast(({ messages }) => JSON.stringify(messages.at(-1)).includes('2 + 2?'));
    expect(JSON.stringify(told?.messages)).not.toContain('STANDS');
  });

  it('a failure is told, and trying again settles the question', async () => {
    const chat = await bench.chat();
    const from = bench.events.length;
    bench.say({ text: FALSE }, shell('ls'), { status: 402 });
    await bench.host.sessions.promptAsync(chat, { text: 'Send the invoice' });
    await bench.event('turn.failed', ({ sessionId, data }) => sessionId === chat && !data.step, from);
    // A new position, so the wait below is for the turn that carries on.
    const next = bench.events.length;
    bench.say({ text: CORRECTED });
    await bench.host.sessions.carryOn(chat);
    await over(chat, next);
    // The step and the failure stay as they happened, and only the false answer gives way to the
    // corrected one.
    expect(await shown(chat)).toEqual([STEP, 'failed', TRUE]);
  });

  it.each([
    ['"Run now" sends the next message', { now: true }],
    ['the person writes on', {}],
  ])('%s: both have their answers', async (_, options) => {
    const chat = await bench.chat();
    const from = bench.events.length;
    // The paced reply keeps the question open long enough for the second message to arrive in the
    // middle of it.
    bench.say({ text: RIGHT }, { text: 'STANDS', pace: 400 }, { text: 'It is 4.' });
    await bench.host.sessions.promptAsync(chat, { text: 'Cut my film' });
    // A step marked as withheld is the sign that the reply to the question has begun. Sending the
    // next message earlier would test an ordinary queue.
    await bench.event('turn.step', ({ sessionId, data }) => sessionId === chat && !!data.withheld, from);
    // A window that is loaded anew meanwhile.
    expect(await shown(chat)).toEqual([RIGHT]);
    await bench.host.sessions.promptAsync(chat, { text: '2 + 2?', ...options });
    await over(chat, from);
    // Joins the pieces of text that were sent live. STANDS must not appear among them either,
    // since a window shows them before the chat is read again.
    const told = bench.events.slice(from).flatMap((event) => (event.type === 'turn.delta' ? event.data.delta : []));
    expect([await shown(chat), told.join('')]).toEqual([[RIGHT, 'It is 4.'], `${RIGHT}It is 4.`]);
  });

  it.each<[string, (chat: string) => Promise<unknown>, string[]]>([
    ['Stop shows that it has no answer', (chat) => bench.host.sessions.abort(chat), []],
    [
      'quitting has it at the next start',
      async (chat) => {
        await bench.host.stop();
        const next = bench.events.length;
        await bench.reopen().start();
        await over(chat, next);
      },
      ['It is 4.'],
    ],
  ])('a message that the agent has not read yet: %s', async (_, cutOff, later) => {
    const chat = await bench.chat();
    const from = bench.events.length;
    // The reply comes in two pieces and then hangs, so the question stays open and the second
    // message stays unread until the case cuts it off. The third reply is used only after a new
    // start.
    bench.say({ text: RIGHT }, { text: ['ST', 'ANDS'], hang: true }, { text: 'It is 4.' });
    await bench.host.sessions.promptAsync(chat, { text: 'Cut my film' });
    await bench.event('turn.step', ({ sessionId, data }) => sessionId === chat && !!data.withheld, from);
    await bench.host.sessions.promptAsync(chat, { text: '2 + 2?' });
    await cutOff(chat);
    // The confirmation was cut off before it was complete, and still neither of its pieces is
    // shown. After a stop nothing follows the interruption; after a restart the waiting message
    // gets its answer.
    expect(await shown(chat)).toEqual([RIGHT, 'interrupted', ...later]);
  });

  it('an engine that is lost after a step leaves the answer, and the next start carries on', async () => {
    const chat = await bench.chat();
    const from = bench.events.length;
    // The command sleeps for 30 seconds, so the tool is still running when the host stops.
    bench.say({ text: FALSE }, shell('sleep 30'));
    await bench.host.sessions.promptAsync(chat, { text: 'Send the invoice' });
    await bench.event('turn.part', ({ sessionId, data }) => sessionId === chat && data.part.kind === 'tool' && data.part.status === 'running', from);
    // Without a verdict the first answer remains readable, even though it turns out to be false
    // later.
    expect(await shown(chat)).toEqual([FALSE, STEP]);
    await bench.host.stop();
    const next = bench.events.length;
    // Queued between the stop and the new start, so they serve the turn that is carried on. The
    // correction replaces the old answer, and STANDS leaves no text.
    bench.say({ text: CORRECTED }, { text: 'STANDS' });
    await bench.reopen().start();
    await over(chat, next);
    expect(await shown(chat)).toEqual([STEP, 'interrupted', TRUE]);
  }, 60_000);
});
