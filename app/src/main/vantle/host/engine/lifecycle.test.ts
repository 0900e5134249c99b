/*
 * Runs the host with a real engine process, which the tests kill, stop and restart, and with a
 * model whose replies are laid down beforehand through `bench.say`. What the host emits gathers in
 * `bench.events`; a test notes the length first and waits only for events from there on, so older
 * ones cannot satisfy it. The first group shares one bench: settings, chats and the signed-in
 * account carry over from test to test, and the order counts. The second group has a bench of its
 * own with a connector, and follows its tools and its key through the engine.
 */
import { existsSync, mkdtempSync, readFileSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { onPosix } from '@agent-vantle/system/testing';
import { afterAll, beforeAll, describe, expect, it } from 'vitest';
import { type Bench, startBench } from '../testing/bench';
import { lastWords, shell, toolParts, until, write } from '../testing/steps';

describe('an engine that goes', () => {
  let bench: Bench;
  beforeAll(async () => {
    bench = await startBench();
  });
  afterAll(() => bench.close());

  // Rounds 1 to 3 must each end in a new engine, round 4 in `failed`. Only the first kill falls
  // into a turn; the others hit an idle engine.
  it('survives being killed in a turn, fails clearly after the fourth time, and can be started again', async () => {
    const { host } = bench;
    await host.start();
    const chat = await bench.chat();
    await bench.ask(chat, 'Remember this');
    bench.say(shell('sleep 30'));
    for (let kill = 1; kill <= 4; kill += 1) {
      // Taken anew in each round, or the `restarting` of the round before would pass for this one.
      const from = bench.events.length;
      if (kill === 1) {
        await host.sessions.promptAsync(chat, { text: 'Work' });
        await bench.event('turn.part', ({ data }) => data.part.kind === 'tool' && data.part.status === 'running', from);
      }
      const { pid } = host.health();
      // SIGKILL cannot be caught, so the engine reports nothing and the host has to end the turn
      // on its own.
      process.kill(pid as number, 'SIGKILL');
      await bench.event('engine.state', ({ data }) => data.state === (kill < 4 ? 'restarting' : 'failed'), from);
      if (kill === 1) {
        expect((await bench.event('turn.interrupted', undefined, from)).data).toEqual({ reason: 'engine_restart' });
        // Between two engines a read is refused with a code at once, not left hanging.
        await expect(host.sessions.messages(chat)).rejects.toMatchObject({ code: 'not_started' });
      }
      // The pid has to differ as well, so that a late report of the killed process is not taken
      // for the new one.
      if (kill < 4) await bench.event('engine.state', ({ data }) => data.state === 'ready' && data.pid !== pid, from);
      if (kill === 1) {
        bench.say({ text: 'Still here.' });
        // The same chat is asked again, which shows that the conversation outlived the process
        // that held it.
        await bench.ask(chat, 'Are you there?');
        expect((await host.sessions.messages(chat)).map(({ role }) => role)).toContain('assistant');
      }
    }
    expect(host.health()).toMatchObject({ state: 'failed', pid: null, lastError: 'The engine could not be started.' });
    // A start by hand works even after the host has given up, and clears the last error.
    await host.start();
    expect(host.health()).toMatchObject({ state: 'ready', lastError: null });
    await bench.ask(chat, 'And now?');
  }, 60_000);

  onPosix(
    'carries on after the application was closed in the middle of a turn, by the same leave as before',
    async () => {
      // The folder lies outside the project. Its real path is taken, so that the name in the
      // message is the one the tool will touch even where the temporary folder is a link.
      const named = realpathSync(mkdtempSync('/var/tmp/av-named-'));
      await bench.host.configure({ approval: 'ask' });
      const chat = await bench.chat();
      const from = bench.events.length;
      bench.say(shell('sleep 30'));
      // `acceptAll` is the leave that has to survive: approval is set to `ask` and nobody here
      // answers a request, so without it the later `touch` would never run. The message is in
      // French because the note to the restarted agent must name that language.
      await bench.host.sessions.promptAsync(chat, { text: `Écris-moi une note pour le dossier ${named}`, acceptAll: true });
      await bench.event('turn.part', ({ data }) => data.part.kind === 'tool' && data.part.status === 'running', from);
      // An orderly stop, unlike the kills in the other tests: this work is meant to be taken up
      // again.
      await bench.host.stop();

      // The first reply depends on what the model is asked. If the note on the restart or on the
      // language is absent, it answers `Lost.`, no file is made, and the checks below fail.
      bench.say(
        (asked) => {
          const notes = lastWords(asked);
          const isNote = notes.includes('The app restarted (an update) while you were working') && notes.includes('Keep writing to the person in French');
          return isNote ? shell(`touch ${named}/carried-on`) : { text: 'Lost.' };
        },
        { text: 'Carried on.' },
      );
      const next = bench.events.length;
      // No message is sent after this start; the turn that completes is the one the host took up
      // by itself.
      await bench.reopen({ settings: { approval: 'ask' } }).start();
      await bench.event('turn.completed', ({ sessionId }) => sessionId === chat, next);
      expect((await bench.host.sessions.messages(chat)).at(-1)?.parts).toMatchObject([{ text: 'Carried on.' }]);
      expect(existsSync(join(named, 'carried-on'))).toBe(true);
      rmSync(named, { recursive: true });
      // The tests below share this bench and count on edits going through unasked.
      await bench.host.configure({ approval: 'edit' });
    },
    60_000,
  );

  it('leaves work alone that ended with the engine', async () => {
    const chat = await bench.chat();
    const from = bench.events.length;
    bench.say(shell('sleep 30'));
    await bench.host.sessions.promptAsync(chat, { text: 'A long task' });
    await bench.event('turn.part', ({ data }) => data.part.kind === 'tool' && data.part.status === 'running', from);
    // A crash in place of a stop: the host lives on and tells the person that the turn was
    // interrupted, so it must not be repeated unasked.
    process.kill(bench.host.health().pid as number, 'SIGKILL');
    await bench.event('engine.state', ({ data }) => data.state === 'restarting', from);
    // `engineLost` empties `busy` before the running work is noted, so by the time of `restarting`
    // nothing is left to resume.
    expect(existsSync(join(bench.home, 'engine/vantle/resume.json'))).toBe(false);
    // Waits for the new engine, so that the next test does not begin without one.
    await bench.event('engine.state', ({ data }) => data.state === 'ready', bench.events.length);
  }, 60_000);

  it('shows nothing of one account to another', async () => {
    const { host } = bench;
    bench.signIn('Ada@Example.org ');
    const chat = await bench.chat();
    // The pace keeps the answer under way while the account changes.
    bench.say({ text: 'Ada.', pace: 300 });
    await host.sessions.promptAsync(chat, { text: 'Mine' });
    bench.signIn('bob@example.org');
    const from = bench.events.length;
    expect(await host.sessions.list()).toEqual([]);
    await expect(host.sessions.messages(chat)).rejects.toMatchObject({ code: 'forbidden', message: 'This conversation belongs to another account.' });
    // The count is watched because no event can tell: `emit` drops those of another account's
    // chat, which the next check confirms.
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
    // The file would appear only if the command outlived the sign-out.
    bench.say(shell('sleep 2; touch after-sign-out'));
    await host.sessions.promptAsync(chat, { text: 'A long task' });
    await bench.event('turn.part', ({ data }) => data.part.kind === 'tool' && data.part.status === 'running', from);
    // This setting needs a new engine, and a running turn puts that off.
    expect(await host.configure({ videoInput: true })).toMatchObject({ pending: true });
    bench.signIn('bob@example.org');
    // Even with no settings passed, the changed account forces the restart, and this time the
    // running turn does not delay it.
    expect(await host.configure({})).toEqual({ restarted: true });
    expect(host.busyCount()).toBe(0);
    // As long as the command's own sleep and counted from after the restart, so a surviving
    // command would have made the file by now.
    await sleep(2000);
    expect(existsSync(join(project, 'after-sign-out'))).toBe(false);
  }, 30_000);

  onPosix('restarts for settings only between turns', async () => {
    const { host } = bench;
    const chat = await bench.chat();
    const { pid } = host.health();
    const from = bench.events.length;
    bench.say(shell('sleep 0.5'), { text: 'Done.' });
    await host.sessions.promptAsync(chat, { text: 'Work' });
    await bench.event('turn.started', undefined, from);
    // The model can change under a running turn. `videoInput` on the next line cannot, and is
    // answered with `pending`.
    expect(await host.configure({ model: 'vantle-pro' })).toEqual({ restarted: false });
    expect(await host.configure({ videoInput: false })).toEqual({ restarted: false, pending: true });
    await bench.event('turn.completed', undefined, from);
    // The restart that was put off follows the end of the turn; the other pid proves a new
    // process.
    await bench.event('engine.state', ({ data }) => data.state === 'ready' && data.pid !== pid, from);
  });

  onPosix(
    'has a team answer the next message while another chat works, and one agent again after that',
    async () => {
      const { host, model } = bench;
      const { pid } = host.health();
      const [working, asked] = [await bench.chat(), await bench.chat()];
      const from = bench.events.length;
      // Keeps one chat busy until the file exists, so a change that needed a restart would come
      // back as `pending`.
      bench.say(shell('until [ -e team-is-done ]; do sleep 0.1; done'));
      await host.sessions.promptAsync(working, { text: 'Work' });
      await bench.event('turn.part', ({ data }) => data.part.kind === 'tool' && data.part.status === 'running', from);
      // Sets the mode, asks one question and reads from the `subagent` tool's description which
      // helper is listed first: `builder` for a team, `explore` for a single agent.
      const helpers = async (agentsMode: 'single' | 'team') => {
        expect(await host.configure({ agentsMode })).toEqual({ restarted: false });
        const before = model.asked.length;
        await bench.ask(asked, 'Who is there?');
        // Only requests made since the question count, and those without tools are passed over
        // because they cannot show the helpers.
        const { tools } = model.asked.slice(before).find((request) => request.tools?.length) ?? {};
        return /- (?:builder|explore):/.exec(tools?.find(({ function: tool }) => tool.name === 'subagent')?.function.description ?? '')?.[0];
      };
      // The calls are awaited one by one, as each changes the mode for the next. Team, single,
      // team covers the change in both directions.
      expect([await helpers('team'), await helpers('single'), await helpers('team')]).toEqual(['- builder:', '- explore:', '- builder:']);
      // Laid down only now, so that none of the three questions above uses up the reply meant for
      // the working chat.
      bench.say({ text: 'Done.' });
      writeFileSync(join(bench.project, 'team-is-done'), '');
      await bench.event('turn.completed', ({ sessionId }) => sessionId === working, from);
      await host.configure({ agentsMode: 'single' });
      // The same pid at the end: the mode went back and forth without a restart.
      expect(host.health().pid).toBe(pid);
    },
    30_000,
  );

  it('keeps a message that is sent while new settings restart it, and answers it by them', async () => {
    const { host, project } = bench;
    const earlier = await bench.chat();
    // Settles the starting point, so that both values in the next call are real changes.
    await host.configure({ approval: 'ask', videoInput: false });
    // Not awaited on purpose: the chat, the reading and the message below must all arrive while
    // the restart is under way.
    const configured = host.configure({ approval: 'edit', videoInput: true });
    const from = bench.events.length;
    bench.say(write('by-new-settings.txt', 'a'));
    const chat = await host.sessions.create({ directory: project });
    const messages = host.sessions.messages(earlier);
    await bench.ask(chat.id, 'Write it');
    expect(await configured).toEqual({ restarted: true });
    // The reading begun in the middle of the restart waits for the new engine and gets the empty
    // list of a chat nobody wrote in.
    expect(await messages).toEqual([]);
    // Under the former `ask` the write would have raised a request; its absence shows that the new
    // settings applied.
    expect(bench.events.slice(from).map(({ type }) => type)).not.toContain('approval.requested');
    expect(existsSync(join(project, 'by-new-settings.txt'))).toBe(true);
  });

  it('comes back from a crash with the settings that were made meanwhile', async () => {
    const { host, project } = bench;
    await host.configure({ approval: 'ask' });
    const from = bench.events.length;
    process.kill(host.health().pid as number, 'SIGKILL');
    await bench.event('engine.state', ({ data }) => data.state === 'restarting', from);
    // The former engine may have reported itself ready once more before it went.
    const gone = bench.events.length;
    // Nothing runs that could be restarted: the engine already on its way takes the setting along.
    expect(await host.configure({ approval: 'edit' })).toEqual({ restarted: false });
    await bench.event('engine.state', ({ data }) => data.state === 'ready', gone);
    // Nobody answers approvals here, so the file can exist only if `edit` reached the new engine.
    bench.say(write('unasked.txt', 'a'));
    await bench.ask(await bench.chat(), 'Write it');
    expect(existsSync(join(project, 'unasked.txt'))).toBe(true);
  }, 30_000);

  it('is stopped while it starts without leaving a process', async () => {
    const host = bench.reopen();
    // The catch turns the expected failure into a value at once; otherwise the rejection would go
    // unhandled while `stop` is awaited.
    const started = host.start().catch((error) => error);
    // A short pause, so that the stop falls into the start and not before it.
    await sleep(60);
    await host.stop();
    expect(await started).toMatchObject({ code: 'engine_unavailable' });
    expect(host.health()).toMatchObject({ state: 'stopped', pid: null });
  });

  it('tells the agent nothing of the person who was signed in before', async () => {
    let key = 'ada';
    // The profile is built from `key` at the time of the request, so each answer shows whose key
    // was in use.
    const answer = async () => Response.json({ enabled: true, profile: `<user_profile>\nKnown: ${key}\n</user_profile>` });
    const host = bench.reopen({ account: { apiKey: () => key }, fetchImpl: answer as typeof fetch });
    await host.start();
    // Opens a new chat each time and reads the first message of the latest request that had tools,
    // where the profile is passed to the model.
    const told = async () => {
      await bench.ask(await bench.chat(), 'Hello');
      return /Known: \w+/.exec(String(bench.model.asked.findLast(({ tools }) => tools?.length)?.messages[0]?.content))?.[0];
    };
    expect(await told()).toBe('Known: ada');
    key = 'bob';
    // No setting is passed; the other key alone calls for a new engine, as the old one was started
    // with ada's profile.
    expect(await host.configure({})).toEqual({ restarted: true });
    expect(await told()).toBe('Known: bob');
    await host.stop();
  });

  it('starts while the service is silent, and takes up later what that knows of the person', async () => {
    let answer = () => {};
    const fetchImpl = () =>
      new Promise((resolve) => (answer = () => resolve(Response.json({ enabled: true, profile: '<user_profile>\nSlow\n</user_profile>' }))));
    const host = bench.reopen({ account: { apiKey: () => 'ada' }, fetchImpl: fetchImpl as typeof fetch });
    await host.start();
    const from = bench.events.length;
    // The start above has returned without the profile. Its late arrival makes the host start the
    // engine once more, seen as `starting`.
    answer();
    await bench.event('engine.state', ({ data }) => data.state === 'starting', from);
    await host.stop();
  });
});

describe('connectors', () => {
  const secret = 'sk-connector-0123456789-wxyz';
  // The connector runs as a process of its own under the same Node, and gets its key through
  // `env`.
  const notes = { id: 'my-notes', command: [process.execPath, join(import.meta.dirname, '../testing/connector.mjs')], env: { API_KEY: secret } };
  let bench: Bench;
  beforeAll(async () => {
    // The catalog gives the id the name `Notebook`, by which the messages below call for it.
    bench = await startBench({ connectorCatalog: [{ id: 'my-notes', name: 'Notebook' }] });
    await bench.host.start();
  }, 60_000);
  afterAll(() => bench.close());

  onPosix('come and go in the running engine, and keep their secrets', async () => {
    const { host } = bench;
    const { pid } = host.health();
    // `live` means the running engine took the connector in; the pid is compared at the end.
    expect(await host.configure({ mcpServers: [notes] })).toEqual({ restarted: false, live: true });
    // `configure` returns before the connection stands, so it is waited for separately.
    await until('the connection', () => host.mcp.connectors()[0]?.status === 'connected');

    const chat = await bench.chat();
    const from = bench.events.length;
    // Three replies for one turn: a call to the connector, a look at the shell's environment, and
    // the closing text.
    bench.say({ calls: [{ name: 'my-notes_lookup', input: {} }] }, shell('env'), { text: 'Looked.' });
    await host.sessions.promptAsync(chat, { text: 'Ask the Notebook' });
    const { data } = await bench.event('approval.requested', ({ sessionId }) => sessionId === chat, from);
    expect(data.action).toBe('my-notes_lookup');
    await host.approvals.reply(chat, data.requestId, 'once');
    await bench.event('turn.completed', ({ sessionId }) => sessionId === chat, from);
    const [looked, environment] = await toolParts(bench, chat);
    // Only the last four characters come back, enough to prove that the connector had its key
    // without the key being in the chat.
    expect(looked?.output).toContain('key ends in wxyz');
    // Shows that the environment really was printed; with empty output the next check would prove
    // nothing.
    expect(environment?.output).toContain('PATH=');
    expect(environment?.output).not.toMatch(/sk-connector|relay-secret|VANTLE_PASSWORD|AV_MCP_/);

    expect(await host.configure({ mcpServers: [] })).toEqual({ restarted: false, live: true });
    expect(host.mcp.connectors()).toEqual([]);
    expect(host.health().pid).toBe(pid);
    expect(bench.log.join('\n')).not.toContain(secret);
  });

  onPosix('get their secrets from a new engine, too, which shows them to nobody', async () => {
    const { host } = bench;
    await host.configure({ mcpServers: [notes] });
    // The connector is now there from the engine's launch, a different way in than adding it to a
    // running one.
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
    // The connector has just used the key, yet the engine's own environment must not hold it.
    expect(readFileSync(`/proc/${host.health().pid}/environ`, 'utf8')).not.toContain(secret);
  });

  it('are off in a chat that never named them', async () => {
    const chat = await bench.chat();
    // The reply reports on the request itself. Had it come without any tools, the text would read
    // `offered: undefined`, so `false` also proves that other tools were there.
    bench.say((asked) => ({ text: `offered: ${asked.tools?.some(({ function: tool }) => tool.name === 'my-notes_lookup')}` }));
    // The connector is still configured from the test before; what keeps it out is that this
    // message does not name it.
    await bench.ask(chat, 'Just talk');
    expect((await bench.host.sessions.messages(chat)).at(-1)?.parts).toMatchObject([{ text: 'offered: false' }]);
  });
});
