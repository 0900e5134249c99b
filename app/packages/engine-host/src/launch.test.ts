/*
 * Runs `launchEngine` against small Node programs that play the engine: one that works, one that
 * crashes, one that never becomes healthy. They are written to a temporary folder that is made
 * before the tests and removed after them. The programs print process ids and arguments, which the
 * tests catch through `log` and use to check that stopping or failing leaves no process behind.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { isPosix } from '@agent-vantle/system/testing';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { basicAuth, launchEngine } from './launch';

let folder: string;
beforeAll(() => {
  folder = mkdtempSync(join(tmpdir(), 'engine-launch-'));
});
afterAll(() => rmSync(folder, { recursive: true, force: true }));

/**
 * The first line names the running Node binary and the mode makes the file executable, so on POSIX
 * systems it can be started directly like a real engine.
 */
function program(name: string, source: string) {
  const path = join(folder, name);
  writeFileSync(path, `#!${process.execPath}\n${source}`, { mode: 0o755 });
  return path;
}

/**
 * Common head of the fake engines: it takes the port from the argument after `--port` and works
 * out the `Authorization` header that a correct caller must send.
 */
const SERVE = `
const http = require('node:http');
const { spawn } = require('node:child_process');
const port = Number(process.argv[process.argv.indexOf('--port') + 1]);
const expected = 'Basic ' + Buffer.from('vantle:' + process.env.SECRET).toString('base64');
`;
/**
 * `launchEngine` passes its password to this function; handing it on as `SECRET` lets the fake
 * engine compare credentials.
 */
const env = ({ password }: { password: string }) => ({ PATH: process.env.PATH ?? '', SECRET: password });
/**
 * Signal 0 delivers nothing and only asks whether the process exists; a throw counts as gone.
 */
const alive = (pid: number) => {
  try {
    process.kill(pid, 0);
    // A zombie still answers signals; in a container nobody may collect it.
    return process.platform !== 'linux' || !/^State:\s+Z/m.test(readFileSync(`/proc/${pid}/status`, 'utf8'));
  } catch {
    return false;
  }
};
/**
 * Waits up to 100 × 20 ms, about two seconds, because a child can take a moment to disappear after
 * its parent.
 */
const gone = async (pid: number) => {
  for (let tries = 0; tries < 100 && alive(pid); tries += 1) await new Promise((done) => setTimeout(done, 20));
  return !alive(pid);
};

test('a ready engine answers with its credentials, and stopping it ends its children', async () => {
  // The child ignores SIGTERM and prints only once its handler is set, and the server starts
  // listening after that. The engine is therefore never ready before the stubborn child is, and a
  // plain SIGTERM to the group would not end it.
  const binary = program(
    'good.cjs',
    `${SERVE}
    const child = spawn(process.execPath, ['-e', "process.on('SIGTERM', () => {}); console.log('on'); setInterval(() => {}, 1000)"], { stdio: ['ignore', 'pipe', 'ignore'] });
    child.stdout.once('data', () => {
      console.log('child=' + child.pid + ' args=' + process.argv.slice(2).join(' '));
      http.createServer((request, answer) => {
        answer.statusCode = request.headers.authorization === expected ? 200 : 401;
        answer.end(JSON.stringify({ healthy: true }));
      }).listen(port, '127.0.0.1');
    });`,
  );
  let output = '';
  const engine = await launchEngine({ binary, line: 'v2', env, cwd: folder, extraArgs: ['--extra'], log: (chunk) => (output += chunk) });
  expect(engine.authorization).toBe(basicAuth('vantle', engine.password));
  expect(output).toContain(`args=serve --hostname 127.0.0.1 --port ${engine.port} --extra`);
  // A request without credentials is refused, so the successful launch shows that the readiness
  // check sent them.
  expect((await fetch(engine.url)).status).toBe(401);

  await engine.stop();
  expect(await engine.exited).toMatchObject(isPosix ? { signal: 'SIGTERM' } : { code: 1 });
  expect(await gone(Number(/child=(\d+)/.exec(output)?.[1]))).toBe(true);
  // A second stop of an engine that has ended must settle without an error.
  await engine.stop();
});

test('a command prefix runs the engine as its arguments', async () => {
  const binary = program('wrapped.cjs', '');
  // The wrapper prints its arguments and ends without starting anything, so the launch has to fail
  // with code 0; what counts is the printed command line.
  const wrap = program('wrap.cjs', 'console.log(JSON.stringify(process.argv.slice(2)))');
  let output = '';
  const launch = launchEngine({ binary, line: 'v2', env, cwd: folder, wrap: [process.execPath, wrap, 'B'], log: (chunk) => (output += chunk) });
  await expect(launch).rejects.toThrow('engine exited before ready: {"code":0,"signal":null}');
  expect(JSON.parse(output).slice(0, 4)).toEqual(['B', process.execPath, binary, 'serve']);
});

test('failed launches say why and leave nothing running', async () => {
  const launch = (binary: string, more = {}) => launchEngine({ binary, line: 'v2', env, cwd: folder, ...more });
  // The binary `x` does not matter here: the error names the unknown line, not a missing file.
  await expect(launch('x', { line: 'v9' })).rejects.toThrow('unknown engine line v9');
  await expect(launch(join(folder, 'absent'))).rejects.toThrow(/^engine exited before ready: {"code":null,"signal":null,"error":".*ENOENT/);
  await expect(launch(program('crash.cjs', 'process.exit(3)'))).rejects.toThrow('engine exited before ready: {"code":3,"signal":null}');

  // Answers with status 200 but `healthy` false, so the launcher must read the body and not just
  // the status.
  const unready = program(
    'unready.cjs',
    `${SERVE} console.log(process.pid); http.createServer((request, answer) => answer.end('{"healthy":false}')).listen(port, '127.0.0.1');`,
  );
  let pid = 0;
  // Keeps the first number printed, the process id, and ignores later output.
  const log = (chunk: string) => (pid ||= Number(chunk));
  await expect(launch(unready, { timeoutMs: 800, log })).rejects.toThrow('engine not ready after 800ms: status 200');
  expect(alive(pid)).toBe(false);

  // Without this reset `||=` would keep the id of the previous process and the last check would
  // look at the wrong one.
  pid = 0;
  const stopping = new AbortController();
  // Cancels while the launcher is still waiting for health, so the process is already running and
  // has to be ended.
  setTimeout(() => stopping.abort(), 400);
  await expect(launch(unready, { log, signal: stopping.signal })).rejects.toThrow('cancelled');
  expect(alive(pid)).toBe(false);
});
