/** What a command is called in permission rules, and what an "always" for it covers. */
import { FOR_GOOD } from '@agent-vantle/contract/wire';
import { lookIn, plainWindowsName, programName, readCommand, type ShellCommand, type Step } from '@agent-vantle/shell-words';
import { usesIn } from './command-uses';
import { isGitsOwn, lossesIn } from './losses';

/** The commands of a text, those that only set a variable or write a file included; null where the text can't be read. */
export const commandsIn = (text: string): ShellCommand[] | null =>
  readCommand(text)?.filter(({ words, sets, redirects }) => words.length || sets.length || redirects.length) ?? null;

const nameOf = ({ written }: Pick<ShellCommand, 'written'>) => programName(written[0] ?? '');

/** The command as rules are written: `/bin/rm  x -f -r` is `rm -rf x`, `git -C sub status` is `git status`. */
export function plainForm(command: Pick<ShellCommand, 'text' | 'written'>, isWindows = process.platform === 'win32'): string {
  if (!command.written.length) return command.text;
  if (isWindows) return [plainWindowsName(command.written), ...command.written.slice(1)].join(' ');
  const name = nameOf(command);
  const words = command.written.slice(1).map((text) => (/[\s'"]|^~|^$/.test(text) ? `'${text}'` : text));
  if (name === 'git') while (/^-[Cc]$/.test(words[0] ?? '')) words.splice(0, 2);
  if (name === 'rm') {
    const isShort = (word: string) => /^-[A-Za-z]+$/.test(word);
    const flags = words.filter(isShort).join('').replaceAll('-', '');
    const telling = [...flags]
      .filter((flag) => /[rf]/i.test(flag))
      .sort()
      .reverse();
    const options = flags ? [`-${telling.join('')}${flags.replace(/[rf]/gi, '')}`] : [];
    words.splice(0, words.length, ...options, ...words.filter((word) => !isShort(word)));
  }
  return [name, ...words].join(' ');
}

/** What is written over, as `> file`: a harmless command with one is harmless no more. */
const overwrites = ({ redirects }: ShellCommand) => redirects.filter(({ writes }) => writes).map(({ written }) => `> ${written}`);

/** Where a command most likely writes: what its output goes to, and what it names last unless it only reads there. */
export const targetsOf = (text: string): string[] =>
  (commandsIn(text) ?? []).flatMap(({ written, redirects }) => {
    const end = written.length - 1;
    const isChanged = end > 0 && usesIn({ words: written, programs: 1, isPlain: true }).of(end) === 'change';
    return [...(isChanged ? [written[end]!.replace(/^of=/, '')] : []), ...redirects.filter(({ writes }) => writes).map((each) => each.written)];
  });

/**
 * Rules let "git diff*" and "ls*" through because those only look. Where the text as a whole may do more, they are named in
 * parentheses, too, where no such rule reaches them.
 */
const isDoubtful = (text: string, command: ShellCommand) => /^(?:git|ls|pwd|wc|which)/.test(nameOf(command)) && lookIn(text) === null;

/** Commands as the shell makes them of braces and variables: "{rm,-r,x}" removes as "rm -r x" does. */
const madeOf = (steps: readonly Step[]) =>
  steps.flatMap(({ words, programs }) => Array.from({ length: programs }, (_, index) => plainForm({ text: '', written: words.slice(index) })));

/** A message to git is for people: it says "rm -r is gone; open the door" and does nothing of the kind. */
function withoutMessage(command: ShellCommand): ShellCommand {
  if (nameOf(command) !== 'git') return command;
  const isMessage = (word: string, index: number) => /\s/.test(word) && /^(?:-\w*m|--message)$/.test(command.written[index - 1] ?? '');
  const text = command.written.filter(isMessage).reduce((rest, message) => rest.replace(message, () => '…'), command.text);
  return { ...command, text, written: command.written.map((word, index) => (isMessage(word, index) ? '…' : word)) };
}

/** A command as it is written, where it can't be followed. */
const stepOf = ({ written, redirects, input }: ShellCommand, directory: string): Step => {
  const files = redirects.map((each) => each.written);
  return { words: written, programs: 1, folders: [directory], files, written: files, input: [input], isAlone: true };
};

/** Everything that the rules must let pass for a text to run. */
export function resourcesOf(whole: string, all: readonly ShellCommand[] | null, followed: readonly Step[] | null = [], directory = '/'): string[] {
  // What can't be read may take away anything.
  if (!all) return [whole, `(${whole})`, ...(followed?.length ? lossesIn(followed, directory) : [FOR_GOOD + whole])];
  const steps = followed ?? all.map((command) => stepOf(command, directory));
  const commands = all.map(withoutMessage);
  // Each command is named by itself, too: what is left out here is left out of messages only.
  const text = all.reduce((rest, command, index) => rest.replace(command.text, () => commands[index]!.text), whole);
  const single = commands.length > 1 ? commands.map((command) => command.text) : [];
  const doubtful = commands.filter((command) => isDoubtful(whole, command)).map((command) => `(${plainForm(command)})`);
  // On Windows other shells carry their commands in a word.
  const isMade = process.platform === 'win32' || commands.some(({ words }) => words.includes(null));
  const made = isMade ? madeOf(steps) : [];
  const written = commands.flatMap(overwrites);
  const emptied = written.filter((each) => isGitsOwn(each.slice(2))).map((each) => FOR_GOOD + each);
  return [
    ...new Set([text, ...single, ...commands.map((each) => plainForm(each)), ...made, ...written, ...doubtful, ...emptied, ...lossesIn(steps, directory)]),
  ];
}

/** Programs that run or destroy whatever they are told to: a yes to one call is no yes to all. */
const EXACT = new Set('sh bash zsh dash fish ksh sudo su doas env xargs eval exec source . nohup timeout ssh rm rmdir dd find deno bun'.split(' '));

/** A yes to one script is no yes to every program that these can be handed. */
const INTERPRETERS = /^(?:node|npx|python[\d.]*|perl|ruby|php|Rscript|osascript)$/;

/** Patterns for "always": all calls of the same program, or of the same script. */
export function patternsToSave(text: string, commands: readonly ShellCommand[] | null): string[] {
  if (!commands) return resourcesOf(text, commands);
  const patterns = commands.flatMap((command) => {
    const [program, ...rest] = command.written;
    const exact = [command.text, plainForm(command)];
    if (!program || command.words[0] === null || EXACT.has(nameOf(command)) || /\s/.test(program)) return exact;
    if (INTERPRETERS.test(nameOf(command))) {
      const script = command.words[1] ?? '';
      return /^[\w./][\w./@-]*$/.test(script) ? [`${program} ${script}`, `${program} ${script} *`] : exact;
    }
    const all = rest.length || command.redirects.length ? [`${program} *`] : [`${program} *`, program];
    return isDoubtful(text, command) ? [...all, `(${nameOf(command)} *`] : all;
  });
  return [...new Set([...patterns, ...commands.flatMap(overwrites)])];
}
