/** Which commands do harm that can't be undone, and which only look. */
import { RISKY_SHELL } from '@agent-vantle/engine-host/shell-patterns';
import { isLook, readCommand, type ShellCommand } from '@agent-vantle/shell-words';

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

/** Programs that read and never write, by the options that they may be given. */
const READERS: Record<string, Judge> = {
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
function reads(command: ShellCommand): boolean {
  if (isLook(command)) return true;
  const { words, written, sets, redirects } = command;
  if (sets.length || redirects.some(({ writes }) => writes)) return false;
  const [program, ...args] = words.map((word, index) => word ?? (HOME_PATH.test(written[index] ?? '') ? (written[index] as string) : null));
  if (program === undefined || program === null || args.includes(null)) return false;
  // The home folder is a place like any other.
  if (isLook({ ...command, words: [program, ...args] })) return true;
  return Object.hasOwn(READERS, program) && (READERS[program] as Judge)(args as string[]);
}

function every(command: string, fits: (command: ShellCommand) => boolean): boolean {
  const reading = readCommand(command);
  return reading.ok && reading.plain && reading.commands.length > 0 && reading.commands.every(fits);
}

/** Whether the command may run in "Read only": known commands with known options, every word of them fixed by the text alone. */
export const runsUnasked = (command: string): boolean => every(command, isLook);

/** Whether the command only looks at files, wherever they are. */
export const onlyLooks = (command: string): boolean => every(command, reads);
