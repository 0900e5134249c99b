/** Commands for PowerShell: read word by word, and followed as far as their text tells. */
import { joined, TOKEN, UNKNOWN, Unreadable, unique, type Values } from './expand';
import type { Step, World } from './follow';
import { type Piece, type PowerShellCommand, type PowerShellWord, parsePowerShell } from './powershell';
import type { ShellCommand } from './read';

/**
 * Like the other lists of names here, this is matched against what `nameOf` returns, so entries
 * must be in lower case.
 */
const MOVERS = /^(?:cd|chdir|sl|set-location|push-location|pushd|pop-location|popd)$/;
/**
 * Their output is taken as "*", which stands for entries that the text doesn't name.
 */
const LISTERS = /^(?:get-childitem|gci|ls|dir|get-item|gi|resolve-path|rvpa|select-string|sls|rg|fd)$/;
/** They pass on what they are given. */
const SIEVES = /^(?:where-object|where|\?|select-object|select|sort-object|sort|get-unique|gu|tee-object|tee)$/;
const COUNTERS = /^(?:get-date|get-process|gps|ps|get-random|measure-object|measure|new-guid|get-nettcpconnection)$/;
const NAMES = /^(?:name|basename|fullname|directoryname|directory|path|parent|extension|pschildname)$/;
/**
 * These give `TOKEN` whatever they are asked of, where a property in neither list gives `UNKNOWN`.
 */
const COUNTS = /^(?:count|length|id|owningprocess|exitcode|year|month|day|hour|minute|second)$/;
/** Calls that speak to others, run text or last beyond the command, and that no rule reads. */
const SPEAKING = /\bnet\.(?:http|mail|sockets|webclient)|\boutlook\.application|\[scriptblock\]|::setenvironmentvariable/i;
const REMOVERS = /^(?:remove-item|ri|rm|rmdir|rd|del|erase)$/;

/** Names are the same in any letter case, with ".exe" or a version and without. */
export const nameOf = (word: string) =>
  word
    .toLowerCase()
    .replace(/^.*[\\/]/, '')
    .replace(/\.(?:exe|cmd|bat|com)$|(?<=.)@.*$/, '');

/**
 * One piece that isn't text makes the whole word null; a word without pieces is the empty text.
 */
const textOf = ({ pieces }: PowerShellWord) =>
  pieces.every((piece) => 'text' in piece) ? pieces.map((piece) => ('text' in piece ? piece.text : '')).join('') : null;

/** Null where only the running shell knows it: what a pattern stands for, too. */
const fixed = (word: PowerShellWord) => {
  // Quotes keep pattern signs literal: '*.txt' in quotes is fixed, and bare *.txt is null.
  const text = textOf(word);
  return text !== null && (word.isQuoted || !/[*?[\]~@%]/.test(text)) ? text : null;
};

export function readWindowsCommand(text: string): ShellCommand[] | null {
  try {
    return parsePowerShell(text).map((each): ShellCommand => {
      // A bare value gets one null word, because an empty list would say that something is only
      // set or redirected.
      const words = each.isValue ? [null] : each.words.map(fixed);
      // A word with a variable is written as "$", or as nothing where the program stands. A
      // redirection to "$null" writes no file, but one to "$x" does, even though its name is left
      // empty.
      return {
        text: each.text,
        words,
        written: each.isValue ? [] : each.words.map((word, index) => textOf(word) ?? (index ? '$' : '')),
        sets: each.sets ? [each.sets] : [],
        redirects: each.redirects.map((word) => ({ written: textOf(word) ?? '', writes: textOf(word) !== null || !isNull(word) })),
        input: '',
      };
    });
  } catch (error) {
    // JavaScript also throws a RangeError when recursion runs out of stack, so text nested too
    // deeply counts as unreadable. Other errors are passed on.
    if (error instanceof Unreadable || error instanceof RangeError) return null;
    throw error;
  }
}

const isNull = ({ pieces: [piece, ...rest] }: PowerShellWord) => !rest.length && piece !== undefined && 'variable' in piece && piece.variable === 'null';

/** As `followCommand`, for PowerShell. Folders and variables are the same inside its blocks and after them. */
export function followWindowsCommand(text: string, world: World): Step[] | null {
  const steps: Step[] = [];
  const variables = new Map<string, Values>();
  // Keyed by the command itself, so that pipes and brackets can look up what an earlier one gave.
  // A command that hasn't run yet has no entry and counts as `UNKNOWN`.
  const outputs = new Map<PowerShellCommand, Values>();
  const environment = new Map(Object.entries(world.env).map(([name, value]) => [name.toLowerCase(), value ?? '']));
  const home = environment.get('userprofile') ?? environment.get('home') ?? '';
  // Grows with each move and never shrinks: going back may lead to any of these.
  const visited = new Set([world.directory]);
  let folders: Values = [world.directory];
  // With parameters about, a variable that the text never sets may still get a value from a
  // caller, so it is `UNKNOWN` instead of empty.
  const hasParameters = /\b(?:function|param|filter)\b/i.test(text);

  const variable = (name: string): Values => {
    // An assignment to "$env:x" is kept under its full name and wins over the environment at the
    // start.
    if (name.startsWith('env:')) return variables.get(name) ?? [environment.get(name.slice(4)) ?? ''];
    const plain = name.replace(/^(?:script|global|local|private|using):/, '');
    const known = variables.get(plain);
    if (known) return known;
    if (plain === 'pwd') return folders;
    if (plain === 'home') return [home];
    if (/^(?:true|false|null|lastexitcode|pid|\?)$/.test(plain)) return [TOKEN];
    return hasParameters || /^(?:_|\^|\$|args|input|matches|profile|psitem|pshome|psscriptroot|error|host)$/.test(plain) ? [UNKNOWN] : [''];
  };

  // "(ls).Name" stays "*", "(ls).Count" is `TOKEN`, and other properties are `UNKNOWN`. So is the
  // name of a known value such as "a.txt".
  const member = (values: Values, name: string): Values => {
    if (!name || (NAMES.test(name) && values.every((value) => value === '*' || value === ''))) return values;
    return COUNTS.test(name) ? [TOKEN] : [UNKNOWN];
  };

  // Brackets around one command give its output, around several `UNKNOWN`, and around none the
  // empty text.
  const pieceOf = (piece: Piece): Values => {
    if ('text' in piece) return [piece.text];
    if ('variable' in piece) return member(variable(piece.variable), piece.member);
    const last = piece.commands.at(-1);
    return piece.commands.length === 1 ? (outputs.get(last!) ?? [UNKNOWN]) : piece.commands.length ? [UNKNOWN] : [''];
  };

  const wordsOf = (word: PowerShellWord): Values => {
    let pieces: Values[] = [];
    for (const piece of word.pieces) {
      // A property of what the brackets before it gave.
      if ('variable' in piece && piece.variable === '()') pieces = [member(joined(pieces), piece.member)];
      else pieces.push(pieceOf(piece));
    }
    const values = joined(pieces);
    // The replacement is a function so that a "$" in the home folder's path isn't taken for a
    // replacement pattern.
    return word.isQuoted ? values : values.map((value) => value.replace(/^~(?=$|[\\/])/, () => home));
  };

  // `folders` holds each place where the shell may be by now. From "C:\a", a "cd b" that
  // `world.enter` can't settle leaves both "C:\a" and "C:\a\b", as the move may fail. Inside a
  // block `isSure` is false and the old folders stay as well, since the block may not run.
  const goTo = (words: Values, isSure: boolean) => {
    const targets = words.slice(1).filter((word) => !/^-[A-Za-z]+$/.test(word));
    const isBack = /^pop/.test(nameOf(words[0]!)) || targets.some((word) => /^[-+]$/.test(word));
    const reached = (isBack ? [...visited] : targets).flatMap((target) =>
      folders.flatMap((folder) => (target.includes(UNKNOWN) ? [UNKNOWN] : (world.enter(folder, target) ?? [folder, `${folder}\\${target}`]))),
    );
    folders = unique(isSure && reached.length ? reached : [...folders, ...reached]);
    for (const folder of folders) visited.add(folder);
  };

  const run = (command: PowerShellCommand) => {
    const before = command.from ? (outputs.get(command.from) ?? [UNKNOWN]) : [];
    // "$_" belongs to the nearest pipe outwards: in "ls | % { rm $_ }", "rm" has no source of its
    // own, but the block's owner is fed by "ls", so "$_" is "*".
    for (let each: PowerShellCommand | null = command; each; each = each.owner) {
      if (!each.from) continue;
      for (const name of ['_', 'psitem', 'input']) variables.set(name, outputs.get(each.from) ?? [UNKNOWN]);
      break;
    }
    // A word with several possible values takes several places here, so positions needn't match
    // those in `command.words`.
    const words = command.words.flatMap(wordsOf);
    const files = command.redirects.filter((word) => !isNull(word)).flatMap(wordsOf);
    const name = command.isValue ? '' : nameOf(words[0] ?? '');

    const step = { words, programs: 1, folders, files, written: files, input: before, isAlone: !command.owner };
    // Of a calculation only the texts in it may name a place, unless it calls the system itself.
    const callsSystem = words.some((word) => word.includes('::') || word.includes(']'));
    if (command.isValue) steps.push({ ...step, words: [], programs: 0, files: [...files, ...words.filter((word) => callsSystem || !word.includes(UNKNOWN))] });
    else if (words.length) steps.push(step);
    else if (files.length) steps.push({ ...step, programs: 0 });

    // Stays so for programs that no branch below knows.
    let output: Values = [UNKNOWN];
    if (command.isValue) output = words.length === 1 ? words : command.words.length ? [UNKNOWN] : [''];
    else if (MOVERS.test(name)) goTo(words, !command.owner);
    else if (LISTERS.test(name)) output = ['*'];
    else if (COUNTERS.test(name)) output = [TOKEN];
    else if (SIEVES.test(name)) output = before;
    else if (/^(?:get-location|gl|pwd)$/.test(name)) output = folders;
    else if (/^(?:write-output|echo|write)$/.test(name)) output = words.slice(1);
    else if (name === 'join-path')
      output = [
        words
          .slice(1)
          .filter((word) => !/^-[A-Za-z]+$/.test(word))
          .join('\\'),
      ];
    else if (/^(?:set-alias|sal|new-alias|nal|set-variable|sv|set-item|si|invoke-expression|iex|new-psdrive|ndr)$/.test(name)) throw new Unreadable();
    else if (/^(?:powershell|pwsh|cmd)$/.test(name)) {
      const flag = words.findIndex((word) => /^[-/](?:c|k|command)$/i.test(word));
      // One such word anywhere in the call, whichever option it is, makes the whole text
      // unreadable.
      if (words.some((word) => /^[-/]e/i.test(word))) throw new Unreadable();
      const inner = words.slice(flag + 1).join(' ');
      if (flag > 0 && !inner.includes(UNKNOWN)) {
        // The inner text starts with variables of its own, and its moves don't change the folders
        // out here. Where it holds something unknown it isn't followed, and only the step for the
        // shell itself remains.
        const found = followWindowsCommand(inner, { ...world, directory: folders[0]! });
        if (!found) throw new Unreadable();
        steps.push(...found);
      }
    }
    if (command.sets) {
      // In a block the old values are kept beside the new: after "$d = 'a'", a block with "$d =
      // 'b'" leaves both. A single `UNKNOWN` among them replaces the whole list.
      const old = variables.get(command.sets) ?? [''];
      const added = command.adds ? joined([old, output]) : output;
      const values = command.owner ? [...old, ...added] : added;
      variables.set(command.sets, values.includes(UNKNOWN) ? [UNKNOWN] : unique(values));
    }
    outputs.set(command, output);
  };

  // Looked for in the raw text before parsing, so a match inside a quoted string counts too.
  if (SPEAKING.test(text)) return null;
  try {
    const commands = parsePowerShell(text);
    // What a block sets may hold in its next round: a second look sees it.
    const moves = commands.some(({ owner, words: [first] }) => owner && first && MOVERS.test(nameOf(textOf(first) ?? '')));
    // In a loop with "rm $d; $d = 'x'", the first round sees an empty "$d" and the second sees
    // "x". Variables and outputs carry over, and the steps of both rounds stay in the list.
    for (let round = 0; round < (commands.some(({ owner }) => owner) ? 2 : 1); round++) {
      // The second round starts where the text did, and also where the first one ended if a
      // command in a block changes folders.
      if (round) folders = moves ? unique([world.directory, ...folders]) : [world.directory];
      for (const command of commands) run(command);
    }
    return steps;
  } catch (error) {
    if (error instanceof Unreadable || error instanceof RangeError) return null;
    throw error;
  }
}

/** "RI x -rec" removes as "Remove-Item -Recurse x" does. */
export function plainWindowsName(words: readonly string[]): string {
  const [program = '', ...rest] = words;
  const name = nameOf(program);
  // "rd /s x" becomes "Remove-Item", while "del x" stays "del". Only this one result has capitals,
  // so whoever compares names must spell it the same way.
  const removesAll = REMOVERS.test(name) && rest.some((word) => /^(?:-r[a-z]*|\/s|\/q)$/i.test(word));
  return removesAll ? 'Remove-Item' : name;
}
