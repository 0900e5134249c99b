/** The programs behind a live preview: installing, building and serving, each remembered so that none outlives it. */

import { spawn } from 'node:child_process';
import { existsSync } from 'node:fs';
import { delimiter, dirname, join } from 'node:path';
import { StringDecoder } from 'node:string_decoder';
import { messageOf } from '@agent-vantle/contract/reading';
import { start } from '@agent-vantle/system/start';
import type { Orphans } from '../../orphans';
import type { NodeRuntime } from '../../programs/media';
import { lacksPackages, type Manifest, serverScript } from './detect';

const MAX_LINES = 400;
const MAX_LINE = 400;
const LEAVING_MS = 3000;

export interface PackageTools {
  node: NodeRuntime;
  /** Scripts that ship with the private runtime. */
  npm?: string;
  corepack?: string;
}

export interface Command {
  program: string;
  args: string[];
  /** Read by the system's shell. */
  shell: boolean;
}

const privateScript = ({ node }: PackageTools, script: string | undefined, args: string[]): Command | null =>
  script && node.kind === 'bundled' ? { program: node.bin, args: [script, ...args], shell: false } : null;

export const npmCommand = (tools: PackageTools, args: string[]): Command => privateScript(tools, tools.npm, args) ?? { program: 'npm', args, shell: false };

export function installCommand(dir: string, tools: PackageTools): Command {
  const has = (file: string) => existsSync(join(dir, file));
  const manager = has('pnpm-lock.yaml') ? 'pnpm' : has('yarn.lock') ? 'yarn' : null;
  const own = manager && privateScript(tools, tools.corepack, [manager, 'install']);
  return own || npmCommand(tools, [has('package-lock.json') ? 'ci' : 'install', '--no-audit', '--no-fund']);
}

/** Scripts that a package manager runs by itself around the one it is asked for. */
const HOOKS = {
  install: ['preinstall', 'install', 'postinstall', 'prepublish', 'preprepare', 'prepare', 'postprepare'],
  build: ['prebuild', 'build', 'postbuild'],
};

/** All that showing the app will run from its manifest, as the person is asked about it. */
export function commandsOf(dir: string, pkg: Manifest, tools: PackageTools): string[] {
  const told = ({ program, args }: Command) => [program, ...args].join(' ');
  const hooks = (of: keyof typeof HOOKS) => HOOKS[of].map((name) => pkg.scripts[name]).filter((script) => typeof script === 'string');
  const script = serverScript(pkg);
  return [
    ...(lacksPackages(dir, pkg) ? [told(installCommand(dir, tools)), ...hooks('install')] : []),
    ...(script === undefined ? [told(npmCommand(tools, ['run', 'build'])), ...hooks('build')] : [script]),
  ];
}

export function childEnv(dir: string, { bin, kind }: NodeRuntime, port?: number, given = process.env): NodeJS.ProcessEnv {
  const { Path, NODE_OPTIONS: _options, ELECTRON_RUN_AS_NODE: _plain, ...env } = given;
  const folders = [join(dir, 'node_modules', '.bin'), kind === 'bundled' && dirname(bin), env.PATH ?? Path];
  return {
    ...env,
    PATH: folders.filter(Boolean).join(delimiter),
    BROWSER: 'none',
    FORCE_COLOR: '0',
    NO_COLOR: '1',
    npm_config_update_notifier: 'false',
    npm_config_fund: 'false',
    npm_config_audit: 'false',
    ...(port && { PORT: String(port), HOST: '127.0.0.1', HOSTNAME: '127.0.0.1' }),
  };
}

export interface RunOptions extends Command {
  label: string;
  env: NodeJS.ProcessEnv;
  onLine?: (line: string) => void;
}

export type Programs = ReturnType<typeof createPrograms>;

export function createPrograms({ dir, orphans, onOutput }: { dir: string; orphans: Orphans; onOutput: () => void }) {
  const running = new Set<number>();
  let lines: string[] = [];
  let stopped = false;

  function note(text: string): string[] {
    const added = text
      .replace(/\u001b\[[\d;]*[A-Za-z]/g, '')
      .split(/\r?\n/)
      .filter((line) => line.trim())
      .map((line) => line.slice(0, MAX_LINE));
    lines = [...lines, ...added].slice(-MAX_LINES);
    return added;
  }

  /** Gives the exit code; -1 for a program that never ran or was ended. */
  function run({ program, args, shell, label, env, onLine }: RunOptions): Promise<number> {
    if (stopped) return Promise.resolve(-1);
    return new Promise((resolve) => {
      const fail = (error: unknown) => {
        note(messageOf(error));
        resolve(-1);
      };
      try {
        const child = (shell ? spawn : start)(program, args, { cwd: dir, env, shell, windowsHide: true, stdio: ['ignore', 'pipe', 'pipe'] });
        const { pid } = child;
        if (pid) running.add(pid);
        orphans.track(pid, label);
        orphans.adopt(child, label);
        for (const stream of [child.stdout, child.stderr]) {
          const decoder = new StringDecoder('utf8');
          let begun = '';
          const hear = (text: string) => {
            for (const line of note(text)) onLine?.(line);
            onOutput();
          };
          // A line may arrive in pieces, and half an address leads nowhere.
          stream.on('data', (chunk: Buffer) => {
            const text = begun + decoder.write(chunk);
            const end = text.lastIndexOf('\n') + 1;
            begun = text.slice(end);
            if (end > 0) hear(text.slice(0, end));
          });
          stream.on('end', () => begun && hear(begun));
        }
        child.on('error', fail);
        child.on('exit', () => {
          if (pid) running.delete(pid);
          orphans.untrack(pid);
        });
        child.on('close', (code) => resolve(code ?? -1));
        // What it started itself may keep its output open.
        child.on('exit', (code) => setTimeout(() => resolve(code ?? -1), 200).unref());
      } catch (error) {
        fail(error);
      }
    });
  }

  return {
    run,
    note,
    lines: (count: number) => lines.slice(-count),
    get stopped() {
      return stopped;
    },
    /** Done when nothing of it runs any more: some servers refuse to start beside one that is still ending. */
    async stop(): Promise<void> {
      stopped = true;
      const leaving = [...running].flatMap(orphans.treeOf);
      for (const pid of running) orphans.kill(pid);
      running.clear();
      await orphans.waitGone(leaving, LEAVING_MS);
    },
  };
}
