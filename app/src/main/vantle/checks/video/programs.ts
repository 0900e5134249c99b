/** Runs the programs that measure a film: never through a shell, always with an end. */
import { type ChildProcess, execFile } from 'node:child_process';

export interface Run {
  code: number;
  stdout: string;
  stderr: string;
  /** Its time was up. */
  timedOut: boolean;
}

export interface RunOptions {
  minutes?: number;
  env?: Record<string, string>;
  cwd?: string;
}

export type RunProgram = (program: string, args: string[], options?: RunOptions) => Promise<Run>;

const MOST_OUTPUT = 8 * 1024 ** 2;

/** Never throws; a run that the signal ends counts as failed. `adopt` hears of every program that is started. */
export function createRunner(signal: AbortSignal, adopt: (child: ChildProcess) => void = () => {}): RunProgram {
  return (program, args, { minutes = 2, env = {}, cwd } = {}) =>
    new Promise((resolve) => {
      const limit = AbortSignal.timeout(minutes * 60_000);
      const options = { cwd, env: { ...process.env, ...env }, maxBuffer: MOST_OUTPUT, windowsHide: true, signal: AbortSignal.any([signal, limit]) };
      const child = execFile(program, args, options, (error, stdout, stderr) => {
        const code = error ? Number(error.code) || 1 : 0;
        resolve({ code, stdout, stderr, timedOut: error !== null && limit.aborted && !signal.aborted });
      });
      adopt(child);
    });
}
