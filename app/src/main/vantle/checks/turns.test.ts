/*
 * Plays scripted agent replies through a started host that has version keeping and the gates
 * joined, and checks what the person gets to see of it. One bench serves the whole group, so its
 * event list and project folder carry over from test to test. Each test therefore notes the length
 * of the list first and counts starts and ends from there. Replies are lined up with `bench.say`
 * before the person's message is sent, and are used in that order.
 */
import { existsSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { afterAll, beforeAll, describe, expect, it } from 'vitest';
import { type Bench, startBench } from '../host/testing/bench';
import { createGates } from './gates';
import { joinChecks } from './join';
import { createVersions } from './versions';

const shell = (command: string) => ({ calls: [{ name: 'shell', input: { command } }] });

describe('a task with checks', () => {
  let bench: Bench;
  beforeAll(async () => {
    // The engine's name for this tool is the id, an underscore and the tool's own name.
    // `readTools` below and the scripted call in the page test both spell it that way, so a change
    // of the id has to reach all three.
    const pageCheck = { id: 'agent-vantle-browser', tools: ['page_check'], command: [process.execPath, join(import.meta.dirname, 'testing/page-check.mjs')] };
    bench = await startBench({
      turnChecks: joinChecks([createVersions, createGates]),
      builtinMcp: [pageCheck],
      readTools: ['agent-vantle-browser_page_check'],
    });
    await bench.host.start();
  }, 60_000);
  afterAll(() => bench.close());

  // Collects both kinds of ending, so a turn that ended twice, or was interrupted as well as
  // completed, would show up as a longer list.
  const ends = (from: number) => bench.events.slice(from).flatMap(({ type }) => (type === 'turn.completed' || type === 'turn.interrupted' ? type : []));
  const started = (from: number) => bench.events.slice(from).filter(({ type }) => type === 'turn.started').length;

  it('goes on for the person while the agent is sent back, and ends once', async () => {
    const chat = await bench.chat();
    const from = bench.events.length;
    // The first reply claims a file that does not exist, which gets the agent sent back. The
    // second makes the file, and the third opens with the word that replaces the old answer.
    bench.say({ text: 'I saved report.pdf.' }, shell('echo %PDF > report.pdf'), { text: 'CORRECTED\nNow report.pdf is there.' });
    await bench.ask(chat, 'Write a report on bees and save it as report.pdf');
    // Being sent back counts as a second start, but the first turn reports no end of its own: two
    // starts, one completion.
    expect([started(from), ends(from)]).toEqual([2, ['turn.completed']]);
    const said = (await bench.host.sessions.messages(chat)).flatMap(({ parts }) => parts.flatMap((part) => (part.kind === 'text' ? part.text : [])));
    // The false claim is gone from the history, and so is the marker word CORRECTED.
    expect(said).toEqual(['Now report.pdf is there.']);

    // The file is made by the shell and then overwritten within the same turn, so "one" is never a
    // delivered state and must not get a copy.
    bench.say(
      shell('mkdir -p output; echo one > output/a.html'),
      { calls: [{ name: 'write', input: { filePath: 'output/a.html', content: 'two' } }] },
      { text: 'Done.' },
    );
    await bench.ask(chat, 'Save the notes there');
    // No copy exists when the turn ends. It appears with the person's next message, before the
    // agent could change the file again.
    expect(readdirSync(join(bench.project, 'output'))).toEqual(['a.html']);
    await bench.ask(chat, 'Thanks');
    expect(readdirSync(join(bench.project, 'output'))).toEqual(['a.html', 'a_v1.html']);
  });

  it('has its pages looked at before it ends', async () => {
    const chat = await bench.chat();
    const from = bench.events.length;
    const page = { filePath: 'page.html', content: '<h1>Bread</h1>' };
    bench.say(
      { calls: [{ name: 'write', input: page }] },
      { text: 'Written.' },
      { calls: [{ name: 'agent-vantle-browser_page_check', input: { path: 'page.html' } }] },
      { text: 'Checked.' },
    );
    await bench.ask(chat, 'Write a heading into page.html');
    expect([started(from), ends(from)]).toEqual([2, ['turn.completed']]);
    expect(bench.log).toContain('result check: the agent is asked about 1 doubts');
  });

  it('keeps an answer that the agent stands by, and shows nothing of the question', async () => {
    const chat = await bench.chat();
    const from = bench.events.length;
    // STANDS keeps the first answer. Unlike a correction, it leaves a single start, and the text
    // sent to the person holds neither the question nor the word.
    bench.say({ text: 'lease.pdf is with your landlord.' }, { text: 'STANDS' });
    await bench.ask(chat, 'Where is my lease?');
    const told = bench.events.slice(from).flatMap((event) => (event.type === 'turn.delta' ? event.data.delta : []));
    expect([started(from), ends(from), told.join('')]).toEqual([1, ['turn.completed'], 'lease.pdf is with your landlord.']);
  });

  it('is answered like any other when the person writes on during the question', async () => {
    const chat = await bench.chat();
    const from = bench.events.length;
    // The pace delays STANDS, so that the question is still open when the person writes on.
    bench.say({ text: 'lease.pdf is with your landlord.' }, { text: 'STANDS', pace: 300 }, { text: 'It is 4.' });
    await bench.host.sessions.promptAsync(chat, { text: 'Where is my lease?' });
    // The first step belongs to the answer and the second to the question, so two steps mean that
    // the question is under way.
    await bench.event(
      'turn.step',
      ({ sessionId }) => sessionId === chat && bench.events.slice(from).filter(({ type }) => type === 'turn.step').length === 2,
      from,
    );
    // The wait is set up before the history is read, so that an event sent during the read is not
    // missed.
    const reloaded = bench.event('turn.checking', ({ sessionId }) => sessionId === chat);
    const { messages } = await bench.host.sessions.history(chat);
    expect(messages.find(({ role }) => role === 'assistant')).toMatchObject({ stands: true });
    await reloaded;
    await bench.ask(chat, '2 + 2?');
    const told = bench.events.slice(from).flatMap((event) => (event.type === 'turn.delta' ? event.data.delta : []));
    // The two answers follow each other directly because the deltas are joined without a space.
    // Two starts share one completion, since the person's new message came before the first turn
    // had ended.
    expect([started(from), ends(from), told.join('')]).toEqual([2, ['turn.completed'], 'lease.pdf is with your landlord.It is 4.']);
  });

  it('ends well when the agent has no word for the question', async () => {
    const chat = await bench.chat();
    const from = bench.events.length;
    bench.say({ text: 'lease.pdf is with your landlord.' }, { text: '' }, { text: '' }, { text: '' });
    await bench.ask(chat, 'Where is my lease?');
    expect([started(from), ends(from)]).toEqual([1, ['turn.completed']]);
  });

  it('is over when the person stops it, also between two turns', async () => {
    const chat = await bench.chat();
    const from = bench.events.length;
    bench.say({ text: 'I saved gone.pdf.' }, { ...shell('touch after-stop'), pace: 300 });
    await bench.host.sessions.promptAsync(chat, { text: 'Save it as gone.pdf' });
    // The second start marks the moment at which the agent has been sent back but its delayed
    // command has not run yet.
    await bench.event('turn.started', ({ sessionId }) => sessionId === chat && started(from) === 2, from);
    await bench.host.sessions.abort(chat);
    await bench.event('turn.interrupted', ({ sessionId }) => sessionId === chat, from);
    // Longer than the 300 of the pace: a command that outlived the stop would have made its file
    // by now.
    await sleep(400);
    expect(existsSync(join(bench.project, 'after-stop'))).toBe(false);
    expect(ends(from)).toEqual(['turn.interrupted']);
    bench.hush();
  });

  it('ends with an engine that is lost in the middle, books and all', async () => {
    const chat = await bench.chat();
    const from = bench.events.length;
    // The long sleep keeps a tool running, so that the kill below hits the engine in the middle of
    // a turn.
    bench.say({ text: 'I saved gone.pdf.' }, shell('sleep 30'));
    await bench.host.sessions.promptAsync(chat, { text: 'Save it as gone.pdf' });
    await bench.event('turn.part', ({ data }) => data.part.kind === 'tool' && data.part.status === 'running', from);
    process.kill(bench.host.health().pid as number, 'SIGKILL');
    await bench.event('engine.state', ({ data }) => data.state === 'restarting', from);
    // Looks from the present end of the list, because the engine's first start may have left an
    // earlier "ready" in it.
    await bench.event('engine.state', ({ data }) => data.state === 'ready', bench.events.length);
    expect(ends(from)).toEqual(['turn.interrupted']);
    const next = bench.events.length;
    bench.say({ text: 'You are welcome.' });
    await bench.ask(chat, 'Thanks anyway');
    expect([started(next), ends(next)]).toEqual([1, ['turn.completed']]);
  }, 30_000);
});
