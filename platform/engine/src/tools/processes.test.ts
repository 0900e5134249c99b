/*
 * Starts two marked `sleep` processes, one naming an ended engine and one this process, and checks
 * that `endOrphans` stops only the first.
 */
import { spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { describe, expect, it } from 'vitest';
import { endOrphans, MARK } from './processes';

describe.runIf(process.platform === 'linux')('commands of an engine that was killed', () => {
  it('are ended, those of a living one are not', async () => {
    const dead = spawnSync('true').pid;
    const sleep = (engine: number) => spawn('sleep', ['60'], { env: { ...process.env, [MARK]: `${engine}/chat/ses_x/sh_x` }, stdio: 'ignore' });
    const [orphan, kept] = [sleep(dead), sleep(process.pid)];
    await Promise.all([once(orphan, 'spawn'), once(kept, 'spawn')]);
    // Listens before `endOrphans` runs: the exit may come before that call returns, and would then
    // be missed.
    const ended = once(orphan, 'exit');
    await endOrphans();
    expect((await ended)[1]).toBe('SIGTERM');
    expect(kept.exitCode ?? kept.signalCode).toBeNull();
    kept.kill();
  });
});
