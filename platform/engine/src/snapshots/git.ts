import { spawn } from 'node:child_process';
import { findProgram } from '@agent-vantle/programs/find';

export interface Git {
  /** `most`: bytes of output after which it is stopped. */
  run(args: string[], options?: { input?: string; timeout?: number; index?: string; most?: number }): Promise<string>;
}

export class GitMissing extends Error {}
export class GitStopped extends Error {}

// Nothing of the person's settings may change what is stored, and nothing may ask or wait.
const SETTINGS = {
  'core.autocrlf': 'false',
  'core.safecrlf': 'false',
  'core.excludesFile': '',
  'core.attributesFile': '',
  'core.fsmonitor': 'false',
  'core.untrackedCache': 'false',
  'core.quotePath': 'false',
  'core.compression': '1',
  'core.longPaths': 'true',
  'gc.auto': '0',
};

/** Git on a repository of our own, with the person's folder as its work tree. */
export function createGit({ gitDir, workTree }: { gitDir: string; workTree: string }): Git {
  const settings = Object.entries(SETTINGS).flatMap(([name, value]) => ['-c', `${name}=${value}`]);
  const inherited = Object.entries(process.env).filter(([name]) => !name.startsWith('GIT_') && !/^(VANTLE_|AV_MCP_)/.test(name));
  const env = {
    ...Object.fromEntries(inherited),
    GIT_DIR: gitDir,
    GIT_WORK_TREE: workTree,
    GIT_CONFIG_NOSYSTEM: '1',
    GIT_CONFIG_GLOBAL: process.platform === 'win32' ? 'NUL' : '/dev/null',
    GIT_TERMINAL_PROMPT: '0',
    GIT_OPTIONAL_LOCKS: '0',
    GIT_LITERAL_PATHSPECS: '1',
    LC_ALL: 'C',
  };

  return {
    run: (args, { input, timeout = 120_000, index, most = Number.POSITIVE_INFINITY } = {}) =>
      new Promise((resolve, reject) => {
        const program = findProgram('git');
        if (!program) throw new GitMissing('git is not installed');
        const child = spawn(program, [...settings, ...args], {
          cwd: workTree,
          env: index ? { ...env, GIT_INDEX_FILE: index } : env,
          stdio: ['pipe', 'pipe', 'pipe'],
          timeout,
          killSignal: 'SIGKILL',
          windowsHide: true,
        });
        const output: Buffer[] = [];
        let errors = '';
        let size = 0;
        child.stdout.on('data', (data) => {
          size += data.length;
          if (size > most) child.kill('SIGKILL');
          else output.push(data);
        });
        child.stderr.on('data', (data) => {
          errors = (errors + data).slice(-2000);
        });
        child.once('error', (error: NodeJS.ErrnoException) => {
          if (error.code !== 'ENOENT') reject(error);
          else reject(Object.assign(new Error(`The folder ${workTree} is no longer there.`), { code: 'ENOENT' }));
        });
        child.once('close', (code, signal) => {
          if (code === 0) resolve(Buffer.concat(output).toString('utf8'));
          else reject(signal ? new GitStopped(`git ${args[0]} was too much`) : new Error(`git ${args[0]}: ${errors.trim()}`));
        });
        child.stdin.on('error', () => undefined); // it ended early; its exit code tells
        child.stdin.end(input);
      }),
  };
}
