/*
 * Checks the engine from outside, through HTTP, WebSockets and its process: who is let in, how bad
 * requests are answered, how chats are listed and paged, what commands can see, and how shells,
 * terminals and tool servers start and end. Most tests share one bench, while those that need no
 * listener or a stuck engine start their own. Because frames accumulate, tests note the length of
 * the list before they act and search from there. State that settles later is polled, and state
 * that must hold when a reply arrives is checked directly.
 */
import { execFileSync, spawn } from 'node:child_process';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { WireMcpStatus, WirePty } from '@agent-vantle/contract/wire';
import { onPosix } from '@agent-vantle/system/testing';
import { afterAll, beforeAll, beforeEach, describe, expect, it } from 'vitest';
import WebSocket from 'ws';
import { type Bench, resultOf, startBench, toolParts } from './harness';

let bench: Bench;
beforeAll(async () => {
  // The git helper in GIT_CONFIG_VALUE_0 reads its token from the environment of the command that
  // runs git, so that token has to get through, while the shop key must not. The secrets test
  // below checks both.
  bench = await startBench({
    env: { AV_MCP_SHOP_KEY: 'shop-secret', GIT_CONFIG_VALUE_0: '!f() { echo "password=$AV_MCP_GITHUB_TOKEN"; }; f', AV_MCP_GITHUB_TOKEN: 'git-token' },
  });
});
afterAll(() => bench.close());
beforeEach(() => bench.model.reset());

describe('the door', () => {
  // The unknown path answers 401 as well, not 404, so the credentials are checked before the path
  // is looked up.
  it.each(['/api/health', '/api/event', '/api/session', '/nowhere'])('wants the credentials on %s', async (path) => {
    // No header at all, a Basic header with other credentials, and the bearer value that the
    // engine itself shows to the model service: all three are turned away.
    for (const authorization of ['', 'Basic dmFudGxlOndyb25n', 'Bearer relay-secret']) {
      expect((await fetch(bench.url + path, { headers: authorization ? { authorization } : {} })).status).toBe(401);
    }
  });

  it('answers bad requests plainly and stays up', async () => {
    const chat = await bench.newChat();
    const S = `/api/session/${chat}`;
    // The columns are method, path, body, expected status and a pattern for the message. A string
    // body is sent as it stands, which lets the first two rows carry broken JSON and a bare array.
    const cases: [string, string, unknown, number, RegExp][] = [
      ['POST', '/api/session', '{"location":', 400, /not valid JSON/],
      ['POST', '/api/session', '[]', 400, /JSON object/],
      ['POST', '/api/session', { location: { directory: 'relative' } }, 400, /full path/],
      ['POST', '/api/session', { location: { directory: '/no/such/folder' } }, 400, /does not exist/],
      ['GET', '/api/session/ses_unknown1', undefined, 404, /chat/],
      ['POST', '/api/session/ses_unknown1/prompt', { text: 'x' }, 404, /chat/],
      ['GET', '/api/session/%zz', undefined, 400, /malformed/],
      ['GET', `${S}/nothing`, undefined, 404, /nothing/],
      ['PUT', `${S}/prompt`, {}, 405, /method/],
      ['POST', `${S}/prompt`, { text: 7 }, 400, /"text"/],
      ['POST', `${S}/prompt`, { text: '  ' }, 400, /empty/],
      ['POST', `${S}/prompt`, { text: 'x'.repeat(400_001) }, 400, /too long/],
      ['POST', `${S}/prompt`, { text: 'x', delivery: 'now' }, 400, /queue, steer/],
      ['POST', `${S}/agent`, { agent: 'nobody' }, 400, /no agent/],
      ['PATCH', S, { permissions: [{ action: 'shell' }] }, 400, /rules/],
      ['GET', `${S}/message?limit=0`, undefined, 400, /limit/],
      ['GET', `${S}/message?cursor=desc.msg_gone`, undefined, 400, /cursor/],
      ['POST', `${S}/permission/per_x/reply`, { decision: 'once' }, 404, /request/],
      ['POST', `${S}/form/frm_x/reply`, { answer: {} }, 404, /request/],
      ['POST', `${S}/revert/stage`, { messageID: 'msg_x' }, 404, /message/],
      ['POST', `${S}/revert/commit`, {}, 400, /nothing to undo/],
      ['GET', '/api/shell/sh_x/output', undefined, 404, /command/],
      ['DELETE', '/api/pty/pty_x', undefined, 404, /terminal/],
      ['PUT', '/api/experimental/mcp/x', { config: { type: 'remote', url: 'ftp://x' } }, 400, /http/],
    ];
    for (const [method, path, body, status, message] of cases) {
      const answer = await bench.call<{ error: { message: string } }>(method, path, body);
      // Method and path are compared along with the result, so that a failure shows which row it
      // came from.
      expect([method, path, answer.status, answer.body.error.message]).toEqual([method, path, status, expect.stringMatching(message)]);
      // The application takes this word for a refused file.
      expect(answer.body.error.message).not.toMatch(/attachment/i);
    }
    expect((await bench.call('GET', '/api/health')).body).toEqual({ healthy: true, line: 'v2' });
  });
});

describe('chats', () => {
  it('are listed newest first, changed with their frames, and gone when deleted', async () => {
    const first = await bench.newChat({ model: { id: 'vantle-pro', providerID: 'agentvantle' }, agent: 'plan' });
    const second = await bench.newChat();
    const list = async () =>
      (await bench.call<{ id: string }[]>('GET', `/api/session?limit=200&order=desc&parentID=null&directory=${bench.folder}`)).body.map(({ id }) => id);
    const { body } = await bench.call('GET', `/api/session/${first}`);
    expect(body).toMatchObject({
      title: expect.stringMatching(/^New session - \d{4}-.*Z$/),
      model: { id: 'vantle-pro' },
      agent: 'plan',
      location: { directory: bench.folder },
    });
    expect(first).toMatch(/^ses_[A-Za-z0-9]{4,124}$/);
    // Chats of other tests may be in this folder too, so just the two newest places are compared.
    expect((await list()).slice(0, 2)).toEqual([second, first]);
    type Listed = { id: string; time: { updated: number } }[];
    const all = (await bench.call<Listed>('GET', '/api/session')).body;
    const { updated } = all[0]!.time;
    const earlier = (await bench.call<Listed>('GET', `/api/session?before=${updated}`)).body;
    // The bound is strict: a chat updated at exactly that time is left out, and so is the newest
    // one, whose time was used.
    expect(earlier).toEqual(all.filter(({ time }) => time.updated < updated));
    const from = bench.frames.length;
    await bench.call('PATCH', `/api/session/${first}`, { title: 'My title' });
    await bench.call('POST', `/api/session/${first}/model`, { model: { id: 'vantle-flash', providerID: 'agentvantle' } });
    await bench.call('POST', `/api/session/${first}/agent`, { agent: 'build' });
    expect((await bench.call('POST', `/api/session/${first}/move`, { directory: bench.data })).body).toMatchObject({ location: { directory: bench.data } });
    await bench.call('DELETE', `/api/session/${first}`);
    // Deletion is the last change, so once its frame is here the slice is complete. The move above
    // adds no frame to it.
    await bench.frame('session.deleted', undefined, from);
    expect(bench.frames.slice(from).map((frame) => frame.type)).toEqual([
      'session.renamed',
      'session.model.selected',
      'session.agent.selected',
      'session.deleted',
    ]);
    expect(await list()).not.toContain(first);
  });

  it('pages through messages in the order of the first page, whatever comes in meanwhile', async () => {
    const chat = await bench.newChat();
    for (const text of ['a', 'b', 'c']) await bench.ask(chat, text);
    const page = async (query: string) =>
      (await bench.call<{ data: { id: string }[]; cursor: { next?: string } }>('GET', `/api/session/${chat}/message?${query}`)).body;
    // Three turns make six messages. They are turned round here because the pages below run from
    // the newest to the oldest.
    const all = (await bench.messages(chat)).map(({ id }) => id).reverse();
    const first = await page('order=desc&limit=4');
    // This adds two newer messages between the pages. The cursor still goes on after the fourth
    // message of the first page, whereas skipping four from the new top would repeat two of them.
    await bench.ask(chat, 'd');
    const second = await page(`cursor=${first.cursor.next}&limit=4`);
    expect([...first.data, ...second.data].map(({ id }) => id)).toEqual(all);
    // The second page had room for four but holds the last two, and so it names no next cursor.
    expect(second.cursor.next).toBeUndefined();
  });
});

it('holds frames while nobody listens and gives them to the next listener', async () => {
  const quiet = await startBench({ listen: false });
  const chat = await quiet.newChat();
  await quiet.prompt(chat, 'Anybody there?');
  // With no listener there are no frames to wait for, so progress is read from the stored
  // messages: two means that question and answer are both there.
  await expect.poll(async () => (await quiet.messages(chat)).length).toBe(2);
  const leave = await quiet.listen();
  await quiet.frame('session.execution.succeeded', undefined, 0);
  expect(quiet.frames[0]!.type).toBe('session.created');
  leave();
  // Leaves the engine time to notice that the listener has gone, so that the frames of the next
  // turn are held.
  await new Promise((resolve) => setTimeout(resolve, 50));
  await quiet.prompt(chat, 'And now?');
  await expect.poll(async () => (await quiet.messages(chat)).length).toBe(4);
  const from = quiet.frames.length;
  await quiet.listen();
  await quiet.frame('session.execution.succeeded', undefined, from);
  expect(quiet.frames[from]!.type).toBe('session.execution.started');
  await quiet.close();
});

onPosix('keeps its secrets from commands, and the git sign-in for them', async () => {
  const chat = await bench.newChat();
  // Linux also shows what the engine itself was started with.
  const command = "env; [ ! -e /proc/$PPID/environ ] || tr '\\0' '\\n' < /proc/$PPID/environ | sed 's/^/engine: /'";
  bench.model.say({ calls: [{ name: 'shell', input: { command } }] }, { text: 'ok' });
  await bench.ask(chat, 'Go');
  const env = resultOf(toolParts(await bench.messages(chat))[0]);
  // Shows that env ran and printed something. Without this, an empty result would pass the check
  // for missing secrets.
  expect(env).toContain('PATH=');
  expect(env).toContain('AV_MCP_GITHUB_TOKEN=git-token');
  // The anchor belongs to VANTLE_ alone: such names may not start a line of the command's own
  // environment, while lines from the engine's start carry the 'engine: ' prefix. The secret
  // values are looked for anywhere in the text.
  expect(env).not.toMatch(/^VANTLE_|shop-secret|relay-secret|a-test-password/m);
});

onPosix('shows a running command and its output so far', async () => {
  const chat = await bench.newChat();
  // The loop waits for a file that this test does not create, so the command runs until the
  // interruption below.
  const command = `echo begun; until [ -e ${join(bench.folder, 'enough')} ]; do sleep 0.05; done; echo over`;
  bench.model.say({ calls: [{ name: 'shell', input: { command } }] }, { text: 'ok' });
  const from = bench.frames.length;
  await bench.prompt(chat, 'Go');
  const query = new URLSearchParams({ 'location[directory]': bench.folder });
  const running = async () => (await bench.call<{ id: string; command: string; metadata: object }[]>('GET', `/api/shell?${query}`)).body;
  await expect.poll(running).toEqual([expect.objectContaining({ id: expect.stringMatching(/^sh_[A-Za-z0-9]+$/), command, metadata: { sessionID: chat } })]);
  const [shell] = await running();
  const output = async (cursor: number, limit: number) => (await bench.call('GET', `/api/shell/${shell!.id}/output?cursor=${cursor}&limit=${limit}`)).body;
  // The size covers the whole output so far, here five letters and a line break, whatever part was
  // asked for.
  await expect.poll(() => output(0, 4096)).toEqual({ size: 6, output: 'begun\n' });
  // A cursor past the end is no error: it returns no text but still the size, so the length can be
  // learned without fetching the output.
  expect(await output(Number.MAX_SAFE_INTEGER, 1)).toEqual({ size: 6, output: '' });
  await bench.call('POST', `/api/session/${chat}/interrupt`);
  await bench.ended(chat, from);
  expect(await running()).toEqual([]);
});

onPosix('opens a terminal by password or by a ticket that works once', async () => {
  const { body: pty } = await bench.call<WirePty>('POST', '/api/pty', { cwd: bench.folder, title: 'Terminal', command: '/bin/sh' });
  await bench.call('PUT', `/api/pty/${pty.id}`, { size: { cols: 90, rows: 20 } });
  const address = `${bench.url.replace('http', 'ws')}/api/pty/${pty.id}/connect`;
  // Resolves to the HTTP status when the upgrade is refused, and otherwise to the socket with a
  // text that keeps growing as messages come in.
  const open = (url: string, headers = {}) =>
    new Promise<{ socket: WebSocket; text: string } | number>((resolve) => {
      const opened = { socket: new WebSocket(url, { headers }), text: '' };
      // What was shown before comes at once with the connection.
      opened.socket.on('message', (data) => {
        opened.text += data;
      });
      opened.socket.on('open', () => resolve(opened));
      opened.socket.on('unexpected-response', (_, response) => resolve(response.statusCode!));
      // Node throws an 'error' event that has no listener, which would fail the run instead of the
      // expectation.
      opened.socket.on('error', () => {});
    });
  expect(await open(address)).toBe(401);
  const issue = async () => {
    const response = await fetch(`${bench.url}/api/pty/${pty.id}/connect-token`, {
      method: 'POST',
      headers: { authorization: bench.authorization, 'x-vantle-ticket': '1' },
    });
    return ((await response.json()) as { ticket: string }).ticket;
  };
  const ticket = await issue();
  const first = (await open(`${address}?ticket=${ticket}`)) as { socket: WebSocket; text: string };
  const { socket } = first;
  // The first socket is still open here, so a ticket is used up by connecting and not by closing.
  expect(await open(`${address}?ticket=${ticket}`)).toBe(401);
  socket.send('stty size; echo $((40+2))\n');
  // The terminal was set to 90 columns and 20 rows, and stty prints the rows first. The shell
  // works out 40+2 itself, so 42 comes from its output and not from the echo of the typed line.
  await expect.poll(() => first.text).toMatch(/20 90[\s\S]*42/);
  const second = (await open(address, { authorization: bench.authorization })) as { text: string };
  // This connection was opened after the command had run, so 42 reaches it from the output kept
  // earlier.
  await expect.poll(() => second.text).toContain('42');
  const closed = new Promise((resolve) => socket.on('close', resolve));
  socket.send('exit\n');
  // 1000 is the normal WebSocket close code, so the end of the shell closes the connection in good
  // order.
  expect(await closed).toBe(1000);
});

it('takes in a tool server for one folder while it runs, and survives its death', async () => {
  const program = join(bench.folder, 'server.cjs');
  // A small tool server that reads one JSON-RPC message per line. It writes its process id beside
  // itself for isRunning, 'where' returns its working folder, and 'die' exits without an answer.
  writeFileSync(
    program,
    `require('fs').writeFileSync(__filename + '.pid', String(process.pid));
    require('readline').createInterface({ input: process.stdin }).on('line', (line) => {
      const { id, method, params } = JSON.parse(line);
      const answer = (result) => console.log(JSON.stringify({ jsonrpc: '2.0', id, result }));
      if (method === 'initialize') answer({ protocolVersion: params.protocolVersion, capabilities: { tools: {} }, serverInfo: { name: 't', version: '1' } });
      if (method === 'tools/list') answer({ tools: [{ name: 'where', inputSchema: { type: 'object' } }, { name: 'die', inputSchema: { type: 'object' } }] });
      if (method === 'tools/call' && params.name === 'die') process.exit(1);
      if (method === 'tools/call') answer({ content: [{ type: 'text', text: process.cwd() }] });
    });`,
  );
  const here = new URLSearchParams({ 'location[directory]': bench.folder });
  const states = async () =>
    Object.fromEntries((await bench.call<WireMcpStatus[]>('GET', `/api/mcp?${here}`)).body.map(({ name, status }) => [name, status.status]));
  const from = bench.frames.length;
  await bench.call('PUT', `/api/experimental/mcp/my-app?${here}`, { config: { type: 'local', command: [process.execPath, program] } });
  // The server is listed as soon as the PUT returns, but it may still be connecting, so its state
  // is polled further down.
  expect(Object.keys(await states())).toEqual(['my-app']);
  await bench.frame('mcp.tools.changed', undefined, from);
  await expect.poll(states).toEqual({ 'my-app': 'connected' });

  const chat = await bench.newChat();
  bench.model.say({ calls: [{ name: 'my-app_where', input: {} }] }, { calls: [{ name: 'my-app_die', input: {} }] }, { text: 'It died.' });
  expect((await bench.ask(chat, 'Go')).type).toBe('session.execution.succeeded');
  const [where, die] = toolParts(await bench.messages(chat));
  // The first result shows that the server was started in the chat's folder. The call that killed
  // it becomes an error part, and the turn goes on to its last words.
  expect([resultOf(where), die!.state.status]).toEqual([bench.folder, 'error']);

  await bench.call('POST', `/api/experimental/mcp/my-app/disconnect?${here}`);
  await expect.poll(states).toEqual({ 'my-app': 'disabled' });
  await bench.call('POST', `/api/experimental/mcp/my-app/connect?${here}`);
  await expect.poll(states).toEqual({ 'my-app': 'connected' });

  // It holds the folder no longer when the person or the last chat leaves it, and is still there for the next chat.
  const isRunning = () => {
    try {
      return process.kill(Number(readFileSync(`${program}.pid`, 'utf8')), 0);
    } catch {
      return false;
    }
  };
  expect(isRunning()).toBe(true);
  await bench.call('POST', '/api/folder/leave', { directory: bench.folder });
  // Checked without polling: the process has to be gone by the time the reply to the leave request
  // arrives.
  expect(isRunning()).toBe(false);
  bench.model.say({ calls: [{ name: 'my-app_where', input: {} }] }, { text: 'Still here.' });
  await bench.ask(chat, 'Again');
  // The call to its tool has started the server again, and the new process has written its own id
  // to the file.
  expect(isRunning()).toBe(true);
  for (const { id } of (await bench.call<{ id: string }[]>('GET', '/api/session?limit=200')).body) await bench.call('DELETE', `/api/session/${id}`);
  expect(isRunning()).toBe(false);
  // 'connected' does not mean that a process runs at this moment. The server was stopped with the
  // last chat, yet it stays listed as available.
  expect(await states()).toEqual({ 'my-app': 'connected' });
  await bench.call('DELETE', `/api/experimental/mcp/my-app?${here}`);
  expect(await states()).toEqual({});
});

it.each([0, 1500])('ends itself when its parent is gone, %i ms after its start', async (life) => {
  // A process in between starts a second engine with the bench's arguments, prints its id and
  // kills itself with SIGKILL, so it cannot stop its child on the way out. The child is detached
  // and has a database path of its own, apart from the bench's.
  const parent = spawn(process.execPath, [
    '-e',
    `
    const child = require('node:child_process').spawn(process.execPath, ${JSON.stringify([...bench.engine.spawnargs.slice(1)])}, { stdio: ['ignore', 'pipe', 'pipe'], detached: true, cwd: ${JSON.stringify(bench.folder)},
      env: { PATH: process.env.PATH, VANTLE_DB: ${JSON.stringify(join(bench.data, 'other', 'engine.db'))}, VANTLE_PASSWORD: 'x' } });
    console.log(child.pid);
    setTimeout(() => process.kill(process.pid, 'SIGKILL'), ${life});
  `,
  ]);
  const pid = await new Promise<number>((resolve) => parent.stdout.on('data', (text) => resolve(Number(text))));
  // An ended process that nobody has collected still answers to signal 0, so on Linux its state is
  // read and Z counts as ended. If the file is gone, the read throws and gives false.
  const runs = () => {
    try {
      return process.platform === 'linux' ? !/^State:\s+Z/m.test(readFileSync(`/proc/${pid}/status`, 'utf8')) : process.kill(pid, 0);
    } catch {
      return false;
    }
  };
  await expect.poll(runs, { timeout: 10_000 }).toBe(false);
});

it.runIf(process.platform === 'linux')('ends although a file operation never does', async () => {
  const stuck = await startBench({ config: { skills: { paths: ['skills'] } } });
  mkdirSync(join(stuck.folder, 'skills/lost'), { recursive: true });
  // Opening a named pipe for reading blocks until something opens it for writing. Nothing does, so
  // the engine's read of this skill hangs.
  execFileSync('mkfifo', [join(stuck.folder, 'skills/lost/SKILL.md')]);
  void stuck.call('GET', '/api/skill').catch(() => {}); // never answered
  // Gives the engine time to get stuck in that read, so that close() has to end it in this state.
  await new Promise((resolve) => setTimeout(resolve, 300));
  await stuck.close();
});
