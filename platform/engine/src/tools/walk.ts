/** Goes through all files below a folder that somebody may look for. */
import { execFile, spawn } from 'node:child_process';
import { opendir } from 'node:fs/promises';
import { join, relative } from 'node:path';
import { createInterface } from 'node:readline';
import { promisify } from 'node:util';
import { findProgram, pathFolders } from '@agent-vantle/system/programs';
import ignore, { type Ignore } from 'ignore';
import { slashes } from './places';
import { contentOf } from './text-file';

/** Never worth a search unless one asks inside them. */
const SKIPPED = new Set(['.git', '.hg', '.svn', 'node_modules', '.venv', '__pycache__']);

/**
 * A name that is part of `root` itself is taken off the list: for `/a/node_modules/b`,
 * `node_modules` folders further down are entered too, while `.git` is still skipped.
 */
export const skippedIn = (root: string) => [...SKIPPED].filter((name) => !slashes(root).split('/').includes(name));

export type Search = { program: string | null; env: NodeJS.ProcessEnv };

export async function findSearchProgram(env: NodeJS.ProcessEnv): Promise<Search> {
  const program = findProgram('rg', pathFolders(env));
  // Being found is not enough: the program must also start and end well with this environment, or
  // `program` becomes null and `filesBelow` walks by itself.
  const works =
    program !== null &&
    (await promisify(execFile)(program, ['--version'], { env }).then(
      () => true,
      () => false, // made for another system: our own walk does the same, slower
    ));
  return { program: works ? program : null, env };
}

/**
 * Hidden files are listed and .gitignore files count outside a repository too, as in `walk`.
 * Without `--no-config`, a person's own ripgrep settings could change the results.
 */
export const searchArguments = (root: string) => [
  '--hidden',
  '--no-require-git',
  '--no-messages',
  '--no-config',
  ...skippedIn(root).flatMap((name) => ['--glob', `!${name}`]),
];

/** Lines a program prints, ended with the caller's loop or the signal. */
export async function* linesOf(
  search: Search,
  args: string[],
  cwd: string,
  signal: AbortSignal,
): AsyncGenerator<string, { exit: number | null; errors: string }> {
  // The caller must have checked that `program` is not null, as `filesBelow` does.
  const child = spawn(search.program!, args, { cwd, env: search.env, stdio: ['ignore', 'pipe', 'pipe'], windowsHide: true });
  // Set up before the first line is read, so an early end is not missed. A program that fails to
  // start gives null; without the `error` listener Node would throw.
  const ended = new Promise<number | null>((done) => child.once('close', done).once('error', () => done(null)));
  const stop = () => child.kill('SIGKILL');
  signal.addEventListener('abort', stop, { once: true });
  let errors = '';
  child.stderr.on('data', (data) => {
    // Goes on reading after the first 2000 characters, since a full pipe would block the program.
    errors = (errors + data).slice(0, 2000);
  });
  try {
    for await (const line of createInterface({ input: child.stdout })) yield line;
    // A `for await` loop drops this value; only a caller that steps through the generator by hand
    // gets it.
    return { exit: await ended, errors };
  } finally {
    signal.removeEventListener('abort', stop);
    // Reached also when the caller leaves its loop early, where the program would otherwise go on.
    // After a normal end it does nothing.
    stop();
  }
}

/** Paths of files below a folder, relative with forward slashes; what .gitignore files name is left out. */
export async function* filesBelow(root: string, search: Search, signal: AbortSignal): AsyncGenerator<string> {
  if (search.program) {
    for await (const line of linesOf(search, ['--files', ...searchArguments(root)], root, signal)) yield slashes(line);
  } else yield* walk(root, root, [], new Set(skippedIn(root)), signal);
}

type Rules = { folder: string; rules: Ignore };

async function* walk(root: string, folder: string, above: Rules[], skipped: Set<string>, signal: AbortSignal): AsyncGenerator<string> {
  signal.throwIfAborted();
  const text = await contentOf(join(folder, '.gitignore')).then(
    (data) => data?.toString() ?? '',
    () => '',
  ); // no right to read it
  // A new list instead of a push into `above`: sibling folders share that one and must not see
  // these rules.
  const levels = text ? [...above, { folder, rules: ignore().add(text) }] : above;
  const isIgnored = (path: string, isFolder: boolean) => {
    // The nearest folder has the last word. With `*.log` at the root and `!keep.log` in `sub`,
    // `sub/keep.log` is first ignored, then taken back. A level that says nothing changes nothing.
    // The slash at the end lets patterns such as `build/` match folders.
    let ignored = false;
    for (const level of levels) {
      const found = level.rules.test(slashes(relative(level.folder, path)) + (isFolder ? '/' : ''));
      if (found.ignored) ignored = true;
      else if (found.unignored) ignored = false;
    }
    return ignored;
  };
  const entries = await opendir(folder).catch(() => null); // no right to look inside
  if (!entries) return;
  const folders: string[] = [];
  for await (const entry of entries) {
    const path = join(folder, entry.name);
    if (skipped.has(entry.name) || isIgnored(path, entry.isDirectory())) continue;
    // A symbolic link is neither a directory nor a file here, so it is not followed and cannot
    // lead the walk in a circle.
    if (entry.isDirectory()) folders.push(path);
    else if (entry.isFile()) yield slashes(relative(root, path));
  }
  // Going down only after the loop has ended means that one folder is open at a time, however deep
  // the tree.
  for (const each of folders.sort()) yield* walk(root, each, levels, skipped, signal);
}
