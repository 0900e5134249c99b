/**
 * A project's own git settings can name programs that even "git status" starts. A repository that came from elsewhere
 * must not run them under a rule that only lets the agent look.
 */
import { execFile } from 'node:child_process';
import { resolve } from 'node:path';
import { promisify } from 'node:util';
import { needProgram, pathFolders } from '@agent-vantle/programs/find';
import { programName, readCommand, type ShellCommand } from '@agent-vantle/shell-words';

const execute = promisify(execFile);
const git = async (args: string[], options: { cwd: string; env: NodeJS.ProcessEnv; timeout: number; maxBuffer?: number }) =>
  (await execute(needProgram('git', pathFolders(options.env)), args, options)).stdout;

const ALWAYS_STARTED = 'core\\.fsmonitor';
const STARTED_FOR_FILES = 'diff\\.external|diff\\..*\\.(command|textconv)|filter\\..*\\.(clean|smudge|process)|gpg\\.(.*\\.)?program';
/** Switches, and the large file storage that many repositories are set up with. */
const HARMLESS = /^(?:|true|false|yes|no|on|off|\d+|git-lfs (?:clean|smudge|filter-process)(?: --skip)?(?: -- %f)?)$/i;

const SWITCHED_OFF = {
  'core.fsmonitor': 'false',
  'core.hooksPath': process.platform === 'win32' ? 'NUL' : '/dev/null',
  'core.sshCommand': 'false',
  'credential.helper': '',
  'log.showSignature': 'false',
};

/** For commands that only look: git and what it starts in nested repositories then run no program of the repository's choice, and fetch nothing. */
export function lookingOnly(env: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  const first = Number(env.GIT_CONFIG_COUNT) || 0;
  const settings = Object.entries(SWITCHED_OFF).flatMap(([key, value], index) => [
    [`GIT_CONFIG_KEY_${first + index}`, key],
    [`GIT_CONFIG_VALUE_${first + index}`, value],
  ]);
  return {
    ...env,
    ...Object.fromEntries(settings),
    GIT_CONFIG_COUNT: String(first + settings.length / 2),
    // Files that a partial copy lacks would come through whatever transport its settings name.
    GIT_ALLOW_PROTOCOL: 'none',
    GIT_NO_LAZY_FETCH: '1',
    GIT_OPTIONAL_LOCKS: '0',
  };
}

const LOOKING = new Set('basename cat cd cut dirname echo file grep head ls pwd sort tail test uniq wc which'.split(' '));
const GIT_LOOKING = new Set('blame branch describe diff grep log ls-files rev-parse shortlog show status'.split(' '));

/** Whether a text has git look and starts nothing else that could need the network or the settings. */
export function isLookingOnly(command: string): boolean {
  const reading = readCommand(command);
  if (!reading.ok) return false;
  return reading.commands.every(({ words: [program, ...rest] }) => {
    if (program === undefined) return true;
    if (program === null) return false;
    return programName(program) === 'git' ? GIT_LOOKING.has(rest.find((word) => !word?.startsWith('-')) ?? '') : LOOKING.has(programName(program));
  });
}

const DEEPEST = 5;

/** The repositories that git enters from this one. */
async function nested(directory: string, env: NodeJS.ProcessEnv): Promise<string[]> {
  const files = await git(['ls-files', '-s', '-z', '--full-name', ':/'], { cwd: directory, env, timeout: 10_000, maxBuffer: 2 ** 28 });
  const links = files.split('\0').filter((entry) => entry.startsWith('160000 '));
  if (!links.length) return [];
  const top = (await git(['rev-parse', '--show-toplevel'], { cwd: directory, env, timeout: 5000 })).replace(/\n$/, '');
  return links.map((entry) => resolve(top, entry.slice(entry.indexOf('\t') + 1)));
}

async function named(directory: string, env: NodeJS.ProcessEnv, pattern: string, depth = 0): Promise<string[]> {
  const args = ['config', '--show-scope', '--includes', '-z', '--get-regexp', `^(${pattern})$`];
  const settings = await git(args, { cwd: directory, env, timeout: 5000 }).catch(() => ''); // nothing is set
  const fields = settings.split('\0');
  const programs = fields.flatMap((setting, index) => {
    const program = setting.slice(setting.indexOf('\n') + 1);
    // What stands in the person's own settings is theirs.
    return index % 2 && /^(?:local|worktree)$/.test(fields[index - 1]!) && !HARMLESS.test(program) ? program : [];
  });
  const inner = depth < DEEPEST ? await nested(directory, env).catch(() => []) : []; // no repository
  for (const each of inner) programs.push(...(await named(each, env, pattern, depth + 1)));
  return programs;
}

/** Programs that the repositories a command works in make git start. */
export async function gitPrograms(command: string, commands: readonly ShellCommand[], directory: string, env: NodeJS.ProcessEnv): Promise<string[]> {
  const nameOf = ({ written }: ShellCommand) => programName(written[0] ?? '');
  if (!commands.some((each) => /(?:^|[\\/])git(?:\.exe)?$/.test(nameOf(each)))) return [];
  const folders = [directory];
  for (const each of commands) if (nameOf(each) === 'cd' && each.words[1]) folders.push(resolve(folders.at(-1)!, each.words[1]));
  const pattern = isLookingOnly(command) ? STARTED_FOR_FILES : `${ALWAYS_STARTED}|${STARTED_FOR_FILES}`;
  const found = await Promise.all(folders.map((folder) => named(folder, lookingOnly(env), pattern)));
  return [...new Set(found.flat())];
}
