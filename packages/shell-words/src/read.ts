import { type Assignment, forEachChild, type ParsedScript, parse, type Redirection, type SyntaxNode, type Word, type WordPart } from 'unbash';
import { readWindowsCommand } from './windows';

export interface Redirect {
  /** As it stands in the text, without its quotes. */
  written: string;
  /** Whether it may create or change a file. */
  writes: boolean;
}

export interface ShellCommand {
  /** The command as it stands in the text. */
  text: string;
  /**
   * The program and its arguments. Null is a word that only the running shell knows: a variable, a substitution, a
   * pattern, "~". It may become an option, several words or none. Empty where something is only set or redirected.
   */
  words: (string | null)[];
  /** The same words as written, without their quotes: "$HOME/x". For showing and for guesses, never for consent. */
  written: string[];
  /** Names of the variables set for the command, or in the shell where `words` is empty. */
  sets: string[];
  redirects: Redirect[];
  /** Text given with "<<" or "<<<". */
  input: string;
}

const SHELLS = new Set(['sh', 'bash', 'zsh', 'dash', 'ksh', 'eval']);
const DEEPEST = 4;
const HARMLESS_TARGET = /^\/dev\/(?:null|tty|stdin|stdout|stderr|fd\/\d+)$/;
const SUBSTITUTIONS = new Set(['CommandExpansion', 'ProcessSubstitution', 'ArithmeticCommandExpansion']);
/** Characters that some shells take for a blank and others don't. */
const ODD_BLANK = /[\0-\x08\x0b-\x1f\x7f-\xa0\u1680\u2000-\u200f\u2028-\u202f\u205f\u3000\ufeff]/;
/** "~" stands for a folder at the start of a word, and after "=" or ":" in what looks like an assignment. */
const HOME_SIGN = /^~|^[A-Za-z_]\w*\+?=(?:.*:)?~/;

const isFixed = (part: WordPart): boolean => {
  switch (part.type) {
    case 'Literal':
      return !ODD_BLANK.test(part.text);
    case 'SingleQuoted':
    case 'AnsiCQuoted':
      return true;
    case 'DoubleQuoted':
      return part.parts.every((inner) => inner.type === 'Literal');
    default:
      return false;
  }
};

/** The word's value where the text alone decides it; "alias a=b" has an assignment for a word. */
function fixedValue(word: Word | Assignment): string | null {
  if (HOME_SIGN.test(word.text)) return null;
  if (word.type === 'Assignment') {
    const value = word.value.type === 'Word' ? fixedValue(word.value) : null;
    return value === null ? null : word.text.slice(0, word.text.indexOf('=') + 1) + value;
  }
  const fixed = word.parts ? word.parts.every(isFixed) : !ODD_BLANK.test(word.text);
  return fixed ? word.value : null;
}

const writtenValue = (word: Word | Assignment) =>
  word.type === 'Word' ? word.value : word.text.slice(0, word.text.indexOf('=') + 1) + (word.value.type === 'Word' ? word.value.value : '');

function readRedirect(redirection: Redirection): Redirect[] {
  if (redirection.type !== 'Redirect') return [];
  const { operator, target } = redirection;
  const value = target ? fixedValue(target) : null;
  const isDescriptor = operator.endsWith('&') && value !== null && /^(?:\d+-?|-)$/.test(value);
  if (isDescriptor) return [];
  return [{ written: target?.value ?? '', writes: operator.includes('>') && !(value !== null && HARMLESS_TARGET.test(value)) }];
}

const inputOf = (redirections: readonly Redirection[]) =>
  redirections.map((each) => (each.type === 'HereDoc' ? each.body.text : each.type === 'HereString' ? (each.target?.value ?? '') : '')).join('');

/** The name that rules know a program by: the system's own folders say nothing. */
export const programName = (word: string) => word.replace(/^\/(?:usr\/)?(?:local\/)?s?bin\//, '');

class Unreadable extends Error {}

/**
 * Every command anywhere in the text, in the order in which they start; also those in text for "sh -c", "eval" and the like.
 * Null where it can't be read. `shell` is the kind that will run it: by default the one that the engine takes on this system.
 */
export function readCommand(text: string, shell: 'posix' | 'windows' = process.platform === 'win32' ? 'windows' : 'posix'): ShellCommand[] | null {
  return shell === 'windows' ? readWindowsCommand(text) : readPosixCommand(text);
}

function readPosixCommand(text: string): ShellCommand[] | null {
  const commands: ShellCommand[] = [];

  const add = (command: Partial<ShellCommand> & Pick<ShellCommand, 'text'>) => {
    const whole: ShellCommand = { words: [], written: [], sets: [], redirects: [], input: '', ...command };
    commands.push(whole);
    return whole;
  };

  const readScript = (script: ParsedScript, source: string, depth: number) => {
    if (script.errors?.length || depth > DEEPEST) throw new Unreadable();
    visit(script, script.source ?? source, depth);
  };

  const readHandedOver = ({ words, input }: ShellCommand, depth: number) => {
    const [program, ...rest] = words;
    if (!program || !SHELLS.has(programName(program))) return;
    const flag = rest.findIndex((word) => /^-\w*c$/.test(word ?? ''));
    const given = program === 'eval' ? (rest.includes(null) ? null : rest.join(' ')) : flag < 0 ? input : rest[flag + 1];
    if (given?.trim()) readScript(parse(given), given, depth + 1);
  };

  /** The commands inside a word or a redirection. */
  const readWithin = (node: SyntaxNode, source: string, depth: number): void =>
    forEachChild(node, (child) => (SUBSTITUTIONS.has(child.type) ? visit : readWithin)(child, source, depth));

  const visit = (node: SyntaxNode, source: string, depth: number): void => {
    const inner = (child: SyntaxNode) => visit(child, source, depth);
    switch (node.type) {
      case 'Command': {
        for (const word of [...node.prefix, ...(node.name ? [node.name] : []), ...node.suffix]) readWithin(word, source, depth);
        const words = node.name ? [node.name, ...node.args] : [];
        const command = add({
          text: source.slice(node.pos, node.end),
          words: words.map(fixedValue),
          written: words.map(writtenValue),
          sets: node.prefix.flatMap((each) => (each.type === 'Assignment' ? each.name : [])),
          redirects: node.redirects.flatMap(readRedirect),
          input: inputOf(node.redirects),
        });
        readHandedOver(command, depth);
        return;
      }
      case 'Redirected':
        add({
          text: node.redirects.map((each) => source.slice(each.pos, each.end)).join(' '),
          redirects: node.redirects.flatMap(readRedirect),
          input: inputOf(node.redirects),
        });
        inner(node.command);
        for (const each of node.redirects) readWithin(each, source, depth);
        return;
      case 'Word':
        readWithin(node, source, depth);
        return;
      case 'CommandExpansion':
      case 'ProcessSubstitution':
      case 'ArithmeticCommandExpansion':
        if (!node.script) throw new Unreadable();
        readScript(node.script, source, depth + 1);
        return;
    }
    forEachChild(node, inner);
  };

  try {
    readScript(parse(text), text, 0);
  } catch (error) {
    if (error instanceof Unreadable || error instanceof RangeError) return null;
    throw error;
  }
  return commands;
}
