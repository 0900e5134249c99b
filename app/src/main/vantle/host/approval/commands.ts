/** Which commands do harm that can't be undone, and which only look. */
import { RISKY_SHELL } from '@agent-vantle/engine-host/shell-patterns';
import { readCommand, type ShellCommand } from '@agent-vantle/shell-words';

/** A rule's pattern: "*" stands for any text, "?" for one character. */
export function wildcard(pattern: string): RegExp {
  const source = pattern
    .replace(/[.+^${}()|[\]\\]/g, '\\$&')
    .replaceAll('*', '[^]*')
    .replaceAll('?', '.');
  return new RegExp(`^${source}$`);
}
const RISKY = RISKY_SHELL.map(wildcard);

export function riskyCommand(command: unknown): boolean {
  const text = typeof command === 'string' ? command.trim() : '';
  return RISKY.some((pattern) => pattern.test(text));
}

type Judge = (args: readonly string[]) => boolean;

const all =
  (fits: RegExp): Judge =>
  (args) =>
    args.every((word) => fits.test(word));
/** Every word but those that begin with one of these options, also shortened ones. */
const without = (...options: string[]): Judge => all(new RegExp(`^(?!${options.join('|')})`));

const OF_ALL_GIT = '--no-pager -P'.split(' ');
/** Options of each sub-command that neither write a file nor start a program. A value follows "=" or a short option. */
const OF_GIT: Record<string, string> = {
  status:
    '-s --short -b --branch --porcelain --long -v --verbose -u --untracked-files --ignored -z --show-stash --column --no-column --ahead-behind --no-renames',
  diff:
    '-p -u --patch --stat --shortstat --numstat --name-only --name-status --summary --cached --staged -U --unified -w -b --ignore-all-space ' +
    '--ignore-space-change --ignore-blank-lines --word-diff --color --no-color --diff-filter --check --minimal -M -C -R --relative --no-ext-diff --no-textconv --',
  log:
    '-n -p -S -G -i --oneline --max-count --stat --shortstat --numstat --name-only --name-status --graph --all --decorate --since --until --after --before ' +
    '--author --grep --format --pretty --abbrev-commit --follow --reverse --date --merges --no-merges --first-parent --branches --tags --color --no-color --',
};

function gitLooks(args: readonly string[]): boolean {
  const at = args.findIndex((word) => !OF_ALL_GIT.includes(word));
  const [command = '', ...rest] = at < 0 ? [] : args.slice(at);
  if (!Object.hasOwn(OF_GIT, command)) return false;
  const known = (OF_GIT[command] as string).split(' ');
  // "%G" has the signature checked, by a program that the project's settings name.
  return rest.every((word) => {
    if (!word.startsWith('-')) return true;
    if (word.includes('%G')) return false;
    return word.startsWith('--') ? known.includes(word.split('=')[0] as string) : /^-\d+$/.test(word) || known.includes(word.slice(0, 2));
  });
}

/** They run unasked in every approval mode. */
const QUIET: Record<string, Judge> = { cd: (args) => args.length === 1 && !args[0]?.startsWith('-'), git: gitLooks, ls: () => true, pwd: () => true };

/** For looking around where the person asked the agent to look. */
const LOOKING: Record<string, Judge> = {
  ...QUIET,
  file: without('-C', '--com'),
  find: without('-exec', '-ok', '-delete', '-fprint', '-fls'),
  rg: without('--pre', '--hostname-bin'),
  sort: all(/^-[bdfghinrRMVuk\d.,]+$/),
  uniq: all(/^-[cdiu]+$/),
  ...Object.fromEntries(
    'basename cat cut df dirname du echo grep head locate mdfind md5sum readlink realpath sha256sum stat strings tail test wc which'
      .split(' ')
      .map((program) => [program, () => true]),
  ),
};

/** The home folder and what lies in it: the shell makes one full path of it, which is never an option. */
const HOME_PATH = /^(?:~|\$HOME)(?:\/[\w./@*-]*)?$/;
/** Other shells than the one whose grammar is read here agree about these. */
const PLAIN_WORD = /^[\w./\\:=@+-]*$/;

function looks({ words, written, sets, redirects }: ShellCommand, programs: Record<string, Judge>, homeCounts: boolean): boolean {
  if (sets.length || redirects.some(({ writes }) => writes)) return false;
  const [program, ...args] = words.map((word, index) => word ?? (homeCounts && HOME_PATH.test(written[index] ?? '') ? (written[index] as string) : null));
  if (program === undefined || program === null || !Object.hasOwn(programs, program) || args.includes(null)) return false;
  if (process.platform === 'win32' && !args.every((word) => PLAIN_WORD.test(word as string))) return false;
  return (programs[program] as Judge)(args as string[]);
}

function every(command: string, programs: Record<string, Judge>, homeCounts: boolean): boolean {
  const reading = readCommand(command);
  return reading.ok && reading.plain && reading.commands.length > 0 && reading.commands.every((each) => looks(each, programs, homeCounts));
}

/** Whether the command may run in "Read only": known commands with known options, every word of them fixed by the text alone. */
export const runsUnasked = (command: string): boolean => every(command, QUIET, false);

/** Whether the command only looks at files, wherever they are. */
export const onlyLooks = (command: string): boolean => every(command, LOOKING, true);
