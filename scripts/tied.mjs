// Programs that are started here end with this process, however it ends: killed outright it can't see to that itself.
import { spawn } from 'node:child_process';

/**
 * A second, tiny process waits for the pipe to this one to break, then ends the child as a person would.
 * @template {import('node:child_process').ChildProcess} Child
 * @param {Child} child
 * @param {number} [delay] seconds that others need to end first
 * @returns {Child}
 */
export function tie(child, delay = 0) {
  if (process.platform === 'win32' || child.pid === undefined) return child;
  const keeper = spawn('/bin/sh', ['-c', 'read line; sleep "$2"; kill "$1"', 'sh', String(child.pid), String(delay)], {
    stdio: ['pipe', 'ignore', 'ignore'],
    detached: true,
  });
  keeper.on('error', () => undefined);
  keeper.unref();
  keeper.stdin.unref();
  child.once('exit', () => keeper.kill('SIGKILL'));
  return child;
}
