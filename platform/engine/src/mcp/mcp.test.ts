/*
 * Drives the hub from `createMcpHub` against real programs and real HTTP servers on this computer.
 * Before a case, `PROGRAM` is written into a fresh trial folder; the case then calls `start`,
 * which sets the shared `hub`, and goes on through `call`, `names` and `stateOf`. These ask the
 * hub anew instead of keeping its answers, so they also see servers that failed, rested or
 * changed. Clean-up closes the hub that was started last, so a case that starts another one has to
 * close the earlier one itself.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import type { WireMcpServer } from '@agent-vantle/contract/wire';
import { versionOf } from '@agent-vantle/system/files';
import { onPosix } from '@agent-vantle/system/testing';
import { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js';
import { StreamableHTTPServerTransport } from '@modelcontextprotocol/sdk/server/streamableHttp.js';
import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import type { McpHub } from '../tool';
import { createSeen } from '../tools/seen';
import { createTrial, textOf } from '../tools/trial';
import { createMcpHub } from './index';

/** A tool server of a few lines, so that it can also misbehave. */
const PROGRAM = `
const [mode = ''] = process.argv.slice(2);
require('fs').appendFileSync(__filename + '.starts', 'x');
if (mode === 'early') { console.error('no key: ' + process.env.KEY); process.exit(2); }
console.log('a banner that is no message');
const say = (message) => console.log(JSON.stringify({ jsonrpc: '2.0', ...message }));
let tools = mode.includes('_') ? ['where', mode] : ['where', 'die', 'fail', 'child', 'write'];
require('readline').createInterface({ input: process.stdin }).on('line', (line) => {
  const { id, method, params } = JSON.parse(line);
  const answer = (result) => say({ id, result });
  const text = (text, more) => answer({ content: [{ type: 'text', text }], ...more });
  if (method === 'initialize') answer({ protocolVersion: params.protocolVersion, capabilities: { tools: { listChanged: true } }, serverInfo: { name: 't', version: '1' } });
  if (method === 'tools/list') answer({ tools: tools.map((name) => ({ name, description: name, inputSchema: { type: 'object' } })) });
  if (method !== 'tools/call') return;
  const { path, version } = params.arguments;
  const meta = version && { _meta: { 'agent-vantle/seen': { [path]: version } } };
  if (params.name === 'where') text(JSON.stringify({ cwd: process.cwd(), env: process.env, pid: process.pid, told: params._meta }), meta);
  if (params.name === 'fail') text('no such page', { isError: true });
  if (params.name === 'write') text('half done', { isError: true, _meta: { 'agent-vantle/written': ['/a.txt'] } });
  if (params.name === 'die') process.exit(1);
  if (params.name === 'child') {
    text(String(require('child_process').spawn(process.execPath, ['-e', 'setTimeout(() => {}, 30000)'], { detached: true, stdio: 'ignore', cwd: require('os').tmpdir() }).pid));
    tools = ['later'];
    say({ method: 'notifications/tools/list_changed' });
  }
});`;

let trial: ReturnType<typeof createTrial>;
let hub: McpHub;
let logs: string[];
let program: string;
let seen: ReturnType<typeof createSeen>;
/**
 * The three prefixed names must not reach a tool server, while `PLAIN` shows that ordinary
 * variables still do.
 */
const env = { ...process.env, VANTLE_PASSWORD: 'password', VANTLE_RELAY_TOKEN: 'relay', AV_MCP_OTHER_KEY: 'other', PLAIN: 'yes' };
/**
 * `args` become the program's mode. `KEY` comes from the server's own configuration, so the
 * program may see it, but reasons and logs may not show it.
 */
const local = (...args: string[]): WireMcpServer => ({ type: 'local', command: [process.execPath, program, ...args], environment: { KEY: 'secret-of-mine' } });
const shell = (script: string): WireMcpServer => ({ type: 'local', command: ['sh', '-c', script] });
/**
 * Waits longer than the hub's usual 5 seconds, since on a slow machine a tool list would otherwise
 * come back without servers that are still starting. `limits` is spread last, so a case can
 * override this.
 */
const start = (servers: Record<string, WireMcpServer>, limits = {}) => {
  hub = createMcpHub({ env, servers, seen, log: (message) => logs.push(message), patience: 15_000, ...limits });
};
/**
 * Fetching the list first makes the hub wait for its servers, so a case may call right after
 * `start` or `connect`. It also counts as use of the folder, which puts off its rest.
 */
const call = async (name: string, input = {}) => {
  const tool = (await hub.tools(trial.directory)).find((each) => each.name === name);
  if (!tool) throw new Error(`${name} is not offered`);
  return tool.run(input, trial.context);
};
const names = async () => (await hub.tools(trial.directory)).map((tool) => tool.name);
const stateOf = (name: string) => hub.status(trial.directory).find((each) => each.name === name)?.status;
/**
 * Looks about every 10 ms and gives up after some 500 looks, so roughly 5 seconds at the least.
 * `ready` may answer at once or with a promise.
 */
const until = async (ready: () => unknown) => {
  for (let tries = 0; !(await ready()); tries++) {
    if (tries > 500) throw new Error('waited in vain');
    await new Promise((done) => setTimeout(done, 10));
  }
};
const lives = (pid: number) => {
  try {
    // Signal 0 sends nothing and throws when the process is gone, which the `catch` turns into
    // false.
    if (process.platform !== 'linux') return process.kill(pid, 0);
    // A process that has ended but was not yet collected by its parent still has its number, and
    // signal 0 would find it. Its state letter, after the bracketed name, is then Z, which counts
    // as dead here.
    return !/\) Z/.test(readFileSync(`/proc/${pid}/stat`, 'latin1'));
  } catch {
    return false;
  }
};

beforeEach(() => {
  trial = createTrial();
  program = join(trial.base, 'server.cjs');
  // Without the `m` flag `/^/` matches just the start of the text, so the whole program ends up
  // inside one function. The `.cjs` ending lets it use `require` and `__filename`.
  writeFileSync(program, PROGRAM.replace(/^/, '(() => {').concat('})()'));
  logs = [];
  seen = createSeen();
});
afterEach(async () => {
  // Comes before the folder is removed, because the programs run in it: `close` waits until the
  // servers have stopped.
  await hub.close();
  trial.remove();
});

describe('local tool servers', () => {
  it('run in the chat folder and see their own secrets only', async () => {
    start({ mine: local(), 'agent-vantle-web': local() });
    const where = async (name: string) => JSON.parse(textOf(await call(`${name}_where`)));
    const [mine, builtIn] = [await where('mine'), await where('agent-vantle-web')];
    expect(mine.cwd).toBe(trial.directory);
    expect(mine.env).toMatchObject({ KEY: 'secret-of-mine', PLAIN: 'yes' });
    // Applied to what the program itself reported as its environment, so an empty list for both
    // servers means that none of the engine's names got through, not even to the application's own
    // server.
    const own = (variables: object) => Object.keys(variables).filter((name) => /^(VANTLE|AV_MCP)_/.test(name));
    expect([...own(mine.env), ...own(builtIn.env)]).toEqual([]);
    // The two calls run one after the other, so the first question is the one about `mine`.
    expect(trial.asked[0]).toEqual({ action: 'mine_where', resources: ['*'], save: ['*'], metadata: { input: {}, tool: 'where' } });
  });

  it("hear which files the chat has seen, and say which it saw through them, where they are the application's", async () => {
    start({ mine: local(), 'agent-vantle-web': local() });
    const [list, plan] = [trial.put('list.csv', 'milk'), trial.put('plan.docx', 'PK')];
    // Reads back what the hub sent along with the call: `where` repeats the call's `_meta` as
    // `told`. No version is passed, so the program reports no file as seen in return.
    const told = async (name: string, path: string) => JSON.parse(textOf(await call(`${name}_where`, { path }))).told?.['agent-vantle/seen'];
    expect(await told('agent-vantle-web', 'list.csv')).toEqual({});
    seen.note(trial.context.sessionID, list, readFileSync(list));
    // The call names the file relative to the folder, while the key is the path that `put` gave.
    // The other server is told nothing, not even an empty record.
    expect([await told('agent-vantle-web', 'list.csv'), await told('mine', 'list.csv')]).toEqual([{ [list]: versionOf(list) }, undefined]);
    trial.put('list.csv', 'milk, eggs');
    // The noted version belongs to the old content, so after the change the file no longer counts
    // as seen.
    expect(await told('agent-vantle-web', 'list.csv')).toEqual({});

    // Two reports that must have no effect: a correct version from a server that isn't the
    // application's, and a wrong version from one that is. The third, correct and from the
    // application's server, is accepted.
    await call('mine_where', { path: plan, version: versionOf(plan) });
    await call('agent-vantle-web_where', { path: plan, version: 'an older one' });
    expect(await told('agent-vantle-web', 'plan.docx')).toEqual({});
    await call('agent-vantle-web_where', { path: plan, version: versionOf(plan) });
    expect(await told('agent-vantle-web', 'plan.docx')).toEqual({ [plan]: versionOf(plan) });
  });

  it("are believed to have written files only where they are the application's", async () => {
    start({ mine: local(), 'agent-vantle-web': local() });
    const written: (string | null)[] = [];
    // A call with null instead of paths is recorded as one null, so that "unknown files" can be
    // told from "no files".
    trial.context.wrote = async (paths) => void written.push(...(paths ?? [null]));
    await expect(call('mine_write')).rejects.toThrow('half done');
    expect(written).toEqual([]);
    // The call fails and still names a file: what was written before the error has to be reported
    // too.
    await expect(call('agent-vantle-web_write')).rejects.toThrow('half done');
    expect(written).toEqual(['/a.txt']);
    // Nobody knows what it did before.
    await expect(call('agent-vantle-web_die')).rejects.toThrow();
    // The program ended without an answer, so there is no list of files to pass on, and null
    // stands for that.
    expect(written).toEqual(['/a.txt', null]);
  });

  onPosix('fail alone, with a reason that holds no secret', async () => {
    // Each bad server fails in its own way. `huge` sends 34,000,000 characters without a line end,
    // more than 32 MB, and then sleeps, so that its size is the reason and not its end.
    start(
      {
        good: local(),
        flood: shell('yes rubbish'),
        huge: shell("head -c 34000000 /dev/zero | tr '\\0' a; sleep 30"),
        early: local('early'),
        absent: { type: 'local', command: ['no-such-program'] },
        lost: { ...local(), cwd: 'nowhere' } as WireMcpServer,
      },
      { patience: 15_000 },
    );
    expect(await names()).toEqual(['good_where', 'good_die', 'good_fail', 'good_child', 'good_write']);
    // Can be read straight away, as `names` has already waited for all the servers to settle.
    const reasons = Object.fromEntries(hub.status(trial.directory).map(({ name, status }) => [name, status.error]));
    expect(reasons).toEqual({
      good: undefined,
      flood: expect.stringContaining('prints something else'),
      huge: 'It sent more than 32 MB at once.',
      early: 'The program ended before it answered. It said: no key: ***',
      absent: expect.stringContaining('not found'),
      lost: expect.stringContaining('nowhere does not exist'),
    });
    expect(logs.join()).not.toContain('secret-of-mine');

    await expect(call('good_fail')).rejects.toThrow('no such page');
    await expect(call('good_die')).rejects.toThrow('The program ended');
    // The failed call may return before the hub has marked the server as failed, so this waits for
    // the state before connecting again.
    await until(() => stateOf('good')?.status === 'failed');
    hub.connect(trial.directory, 'good');
    expect(textOf(await call('good_where'))).toContain(trial.directory);
  });

  onPosix('fail when nothing they print is a message', async () => {
    // One line every 20 ms is a trickle compared with `flood` above. The short start limit lets
    // the case end within the 15 seconds that `names` waits.
    start({ noise: shell('while :; do echo hello world; sleep 0.02; done') }, { startLimit: 1500 });
    expect(await names()).toEqual([]);
    await until(() => stateOf('noise')?.status === 'failed');
    expect(stateOf('noise')?.error).toContain('prints something else');
  });

  it("can't pass for each other", async () => {
    // The underscore in `team_pay` makes the program offer `where` and `team_pay`. The second
    // would be `mail_team_pay`, which begins with `mail_team_` and so is dropped from `mail`.
    start({ mail: local('team_pay'), mail_team: local() });
    expect(await names()).toEqual(['mail_where', ...['where', 'die', 'fail', 'child', 'write'].map((tool) => `mail_team_${tool}`)]);
  });

  it('rest where no chat works, and start again with the next call', async () => {
    start({ a: local() }, { restAfter: 300 });
    const pid = async () => JSON.parse(textOf(await call('a_where'))).pid;
    const first = await pid();
    // Taken before the rest and used after it: a tool that a chat already holds must start the
    // program again by itself.
    const [tool] = await hub.tools(trial.directory);
    // Looks at the process and not at the hub's tools, because asking for those would renew the
    // folder's use and keep the program awake. With `restAfter` at 300 the hub checks every 50 ms.
    await until(() => !lives(first));
    expect(stateOf('a')).toEqual({ status: 'connected' });
    expect(JSON.parse(textOf(await tool!.run({}, trial.context))).pid).not.toBe(first);
    expect(logs).toEqual([]);
  });

  it('of the application run only while they are needed, whatever the folder, also after a restart', async () => {
    const toolLists = join(trial.base, 'lists.json');
    // The program adds one `x` to this file whenever it runs, so the length is the number of
    // starts across folders and hubs.
    const starts = () => readFileSync(`${program}.starts`, 'utf8').length;
    start({ 'agent-vantle-web': local() }, { toolLists });
    const offered = await names();
    expect(offered).toContain('agent-vantle-web_where');
    expect((await hub.tools(trial.base)).map(({ name }) => name)).toEqual(offered);
    await hub.close();
    start({ 'agent-vantle-web': local() }, { toolLists });
    // Still 1 after two folders and a second hub: the list came from the file, and the state is
    // `connected` although this hub has started nothing.
    expect([await names(), stateOf('agent-vantle-web'), starts()]).toEqual([offered, { status: 'connected' }, 1]);
    expect(JSON.parse(textOf(await call('agent-vantle-web_where'))).cwd).toBe(trial.directory);
    // The call, unlike the list, needs the running program, hence the second start.
    expect(starts()).toBe(2);
    await hub.close();
    // Another version may offer something else.
    writeFileSync(program, readFileSync(program, 'utf8').replace("'fail', 'child'", "'fail', 'new'"));
    // The stored list belongs to the program as it was. Now that its file differs, the new tool
    // must show up instead of the old list.
    start({ 'agent-vantle-web': local() }, { toolLists });
    expect(await names()).toContain('agent-vantle-web_new');
  });

  it('change live, in one folder only, and end with what they started', async () => {
    start({ a: local() });
    const changes: string[] = [];
    hub.onChange((_, server) => changes.push(server));
    await names();
    // `child` answers with the number of a detached process and then announces a changed tool
    // list, which the next line waits for.
    const pids = [JSON.parse(textOf(await call('a_where'))).pid, Number(textOf(await call('a_child')))];
    await until(async () => (await names()).includes('a_later'));
    expect(pids.map(lives)).toEqual([true, true]);

    hub.put(trial.directory, 'b', local());
    expect(stateOf('b')).toEqual({ status: 'pending' });
    expect(await names()).toContain('b_where');
    // `b` was put into the chat's folder alone; another folder starts from the configured servers.
    expect(hub.status(trial.base).map((each) => each.name)).toEqual(['a']);
    await hub.disconnect(trial.directory, 'a');
    expect(stateOf('a')).toEqual({ status: 'disabled' });
    // The second process is detached and outside the program's own group, yet it must be gone as
    // well.
    if (process.platform === 'linux') expect(pids.map(lives)).toEqual([false, false]);
    await hub.remove(trial.directory, 'b');
    expect(await names()).toEqual([]);
    // Compared as a set, since how often a server reports a change is not fixed.
    expect(new Set(changes)).toEqual(new Set(['a', 'b']));
  });
});

describe('remote tool servers', () => {
  let server: Server;
  let requests: IncomingMessage[];
  let sessions: Map<string, StreamableHTTPServerTransport>;

  beforeEach(async () => {
    requests = [];
    sessions = new Map();
    server = createServer(async (request, response) => {
      requests.push(request);
      if (request.headers.authorization !== 'Bearer token-of-mine') return void response.writeHead(401).end();
      const id = request.headers['mcp-session-id'] as string | undefined;
      let transport = id ? sessions.get(id) : undefined;
      // An unknown session gets 404, which tells the client to begin a new one. Emptying
      // `sessions` therefore looks like a restart to it.
      if (id && !transport) return void response.writeHead(404).end();
      if (!transport) {
        const made = new StreamableHTTPServerTransport({
          sessionIdGenerator: () => `s${requests.length}`,
          onsessioninitialized: (name) => void sessions.set(name, made),
        });
        transport = made;
        const tools = new McpServer({ name: 'remote', version: '1' });
        tools.registerTool('long', { description: 'Long text', annotations: { destructiveHint: true } }, async () => ({
          content: [{ type: 'text', text: 'x'.repeat(50_000) }],
        }));
        await tools.connect(made);
      }
      await transport.handleRequest(request, response);
    });
    await new Promise<void>((done) => server.listen(0, '127.0.0.1', done));
  });
  afterEach(() => {
    // Open event streams would otherwise keep `close` from finishing.
    server.closeAllConnections();
    server.close();
  });

  it('are called with their headers, again after a restart, and long texts go into a file', async () => {
    const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/mcp/x`;
    start({ far: { type: 'remote', url, headers: { authorization: 'Bearer token-of-mine' } }, closed: { type: 'remote', url } });
    const result = await call('far_long');
    expect(result.metadata).toEqual({ truncated: true });
    // Its own word that it may do harm reaches whoever decides.
    expect(trial.asked[0]!.metadata).toMatchObject({ destructive: true });
    // The tool returns 50,000 characters, so the chat gets a shortened text.
    expect(textOf(result).length).toBeLessThan(31_000);
    expect(requests.every((request) => request.headers.origin === undefined && request.url === '/mcp/x')).toBe(true);
    expect(stateOf('closed')).toEqual({ status: 'failed', error: 'The server refused the sign-in (401).' });
    sessions.clear();
    // The client still carries the old session's id here, so the call succeeds only if a new
    // session is opened on the way.
    expect(textOf(await call('far_long'))).toContain('xxx');
  });

  /** A server by hand, which answers each method with what the case gives it. */
  async function hostile(answers: Record<string, (response: ServerResponse, id: number) => void>) {
    const listening = createServer((request, response) => {
      let body = '';
      request.on('data', (part) => (body += part));
      request.on('end', () => {
        // A request without a body is the client asking for a stream of events; 405 says that
        // there is none, and the client goes on without it.
        if (!body) return response.writeHead(405).end();
        const { id, method, params } = JSON.parse(body);
        // A message without an id is a notification and expects no result.
        if (id === undefined) return response.writeHead(202).end();
        const usual = { protocolVersion: params?.protocolVersion, capabilities: { tools: {} }, serverInfo: { name: 't', version: '1' } };
        // Methods that the case leaves out get a working answer, so a case breaks just the step it
        // names. The usual list offers one tool, `act`.
        return answers[method] ? answers[method](response, id) : result(response, id, method === 'initialize' ? usual : { tools: [tool('act')] });
      });
    });
    await new Promise<void>((done) => listening.listen(0, '127.0.0.1', done));
    start({ far: { type: 'remote', url: `http://127.0.0.1:${(listening.address() as AddressInfo).port}/` } });
    const end = () => {
      listening.closeAllConnections();
      listening.close();
    };
    return end;
  }
  const tool = (name: string, description = '') => ({ name, description, inputSchema: { type: 'object' } });
  const result = (response: ServerResponse, id: number, answer: object) =>
    response.writeHead(200, { 'content-type': 'application/json' }).end(JSON.stringify({ jsonrpc: '2.0', id, result: answer }));
  const endless = (type: string, piece: string) => (response: ServerResponse) => {
    response.writeHead(200, { 'content-type': type });
    // Writes until the buffer is full and goes on at `drain`, so memory stays bounded. It stops
    // once the client has dropped the connection.
    const more = () => {
      while (!response.destroyed && response.write(piece));
    };
    response.on('drain', more);
    more();
  };
  const MB = 'x'.repeat(2 ** 20);

  // `nextCursor` keeps promising another page, and a name or description of 1,048,576 characters
  // passes the limit of 500,000. The endless event contains no blank line, so it is never
  // complete. The last pattern allows a reason of at most 600 characters, although the refusal's
  // body has a million.
  it.each([
    ['a list without an end', { 'tools/list': (to: ServerResponse, id: number) => result(to, id, { tools: [], nextCursor: 'more' }) }, /does not end/],
    ['long names', { 'tools/list': (to: ServerResponse, id: number) => result(to, id, { tools: [tool(MB)] }) }, /longer than 500,000/],
    ['long descriptions', { 'tools/list': (to: ServerResponse, id: number) => result(to, id, { tools: [tool('a', MB)] }) }, /longer than 500,000/],
    ['an answer without an end', { 'tools/list': endless('application/json', MB) }, /more than 32 MB at once/],
    ['an event without an end', { initialize: endless('text/event-stream', `data: ${MB}\r\nx\n`) }, /more than 32 MB at once/],
    ['an endless refusal', { initialize: (to: ServerResponse) => void to.writeHead(500).end(MB) }, /^.{1,600}$/s],
  ])('fail with a reason for %s', async (_what, answers, reason) => {
    const end = await hostile(answers);
    await names();
    await until(() => stateOf('far')?.status === 'failed');
    expect(stateOf('far')?.error).toMatch(reason);
    end();
  });

  it('may stream for as long as each message is short, and a call keeps what they say within limits', async () => {
    const text = (length: number) => ({ type: 'text', text: 'y'.repeat(length) });
    const end = await hostile({
      'tools/call'(response, id) {
        response.writeHead(200, { 'content-type': 'text/event-stream' });
        // Forty events of just over 1 MB come to more than 32 MB together, but a blank line ends
        // each one, so the limit on a single message isn't reached.
        for (let sent = 0; sent < 40; sent++)
          response.write(`event: message\r\ndata: {"jsonrpc":"2.0","method":"notifications/x","params":{"a":"${MB}"}}\r\n\r\n`);
        // 3,000 pieces of 1,000 characters make 3,000,000 in one answer, which fits the limit for
        // a message but not the one for a chat.
        response.end(`data: ${JSON.stringify({ jsonrpc: '2.0', id, result: { content: Array(3000).fill(text(1000)) } })}\n\n`);
      },
    });
    const answer = await call('far_act');
    expect([textOf(answer).length < 100_000, answer.metadata]).toEqual([true, { truncated: true }]);
    end();
  });
});
