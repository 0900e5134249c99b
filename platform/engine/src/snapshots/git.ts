import { spawn } from 'node:child_process';
import { findProgram } from '@agent-vantle/system/programs';

export interface Git {
  /** `encoding`: latin1 gives every byte of a file as one character. */
  run(args: string[], options?: { input?: string; timeout?: number; index?: string; encoding?: 'utf8' | 'latin1' }): Promise<string>;
}

export class GitMissing extends Error {}

/** A full disk, whoever noticed it. */
export const isDiskFull = (error: unknown) =>
  ['ENOSPC', 'EDQUOT'].includes((error as NodeJS.ErrnoException).code ?? '') ||
  /No space left|Disk quota|unable to write|write error/i.test((error as Error).message);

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
  // Names that only other systems forbid.
  'core.protectNTFS': String(process.platform === 'win32'),
  'core.protectHFS': 'false',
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
    run: (args, { input, timeout = 120_000, index, encoding = 'utf8' } = {}) =>
      new Promise((resolve, reject) => {
        const program = findProgram('git');
        if (!program) throw new GitMissing('git is not installed');
        const child = spawn(program, [...settings, ...args], {
          cwd: workTree,
          // The one command that takes plain paths only, and refuses to be told so.
          env: { ...env, ...(args[0] === 'check-ignore' && { GIT_LITERAL_PATHSPECS: '0' }), ...(index && { GIT_INDEX_FILE: index }) },
          stdio: ['pipe', 'pipe', 'pipe'],
          timeout,
          killSignal: 'SIGKILL',
          windowsHide: true,
        });
        const output: Buffer[] = [];
        let errors = '';
        child.stdout.on('data', (data) => output.push(data));
        child.stderr.on('data', (data) => {
          errors = (errors + data).slice(-2000);
        });
        child.once('error', (error: NodeJS.ErrnoException) => {
          if (error.code !== 'ENOENT') reject(error);
          else reject(Object.assign(new Error(`The folder ${workTree} is no longer there.`), { code: 'ENOENT' }));
        });
        child.once('close', (code, signal) => {
          if (code === 0) resolve(Buffer.concat(output).toString(encoding));
          else reject(new Error(`git ${args[0]}: ${signal ? 'took too long' : errors.trim()}`));
        });
        child.stdin.on('error', () => undefined); // it ended early; its exit code tells
        child.stdin.end(input);
      }),
  };
}
