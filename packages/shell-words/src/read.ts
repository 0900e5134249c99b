import { type Assignment, forEachChild, type ParsedScript, parse, type Redirection, type SyntaxNode, type Word, type WordPart } from 'unbash';
import { readWindowsCommand } from './windows';

/** The shell, or one that it starts for "( )", "$( )", a pipe or "&": a folder changed there is not changed outside. */
export interface ShellProcess {
  parent: ShellProcess | null;
}

export interface Redirect {
  /** Null where only the running shell knows the name. */
  target: string | null;
  /** The target as written, without its quotes. */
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
  /** What else may name a place: values that are set, a loop's list, a test's operands. */
  mentions: string[];
  shell: ShellProcess;
}

export type CommandReading =
  | {
      ok: true;
      /** Every command anywhere in the text, in the order in which they start; also those in text for "sh -c", "eval" and the like. */
      commands: ShellCommand[];
      /** It does what its commands do and no more: nothing in it works out a text as code, sets what programs go by, or goes on behind it. */
      plain: boolean;
    }
  | { ok: false };

const SHELLS = new Set(['sh', 'bash', 'zsh', 'dash', 'ksh', 'eval']);
const DEEPEST = 4;
const HARMLESS_TARGET = /^\/dev\/(?:null|tty|stdin|stdout|stderr|fd\/\d+)$/;
const SUBSTITUTIONS = new Set(['CommandExpansion', 'ProcessSubstitution', 'ArithmeticCommandExpansion']);
/** The shell runs the commands that stand in the value of a variable when it calculates with it. */
const CALCULATES = /^-(?:eq|ne|lt|le|gt|ge|v|R)$/;
/** Programs go by names such as PATH. */
const OWN_NAME = /^[a-z_][a-z\d_]*$/;

function doesMore(node: SyntaxNode): boolean {
  switch (node.type) {
    case 'ArithmeticFor':
    case 'ArithmeticCommand':
    case 'Select':
    case 'Coproc':
    case 'ArrayValue':
      return true;
    case 'ArithmeticExpansion':
      return !/^\$\(\([\d\s()+*/%-]*\)\)$/.test(node.text);
    case 'ParameterExpansion':
      return (
        !!node.prefix ||
        !!node.index ||
        !/^(?:Remove|Default|undefined)$/.test(`${node.operation?.type}`) ||
        /^:?=/.test(node.operation?.type === 'Default' ? node.operation.operator : '')
      );
    case 'TestUnary':
    case 'TestBinary':
      return CALCULATES.test(node.operator);
    case 'Assignment':
      return !!node.index || !OWN_NAME.test(node.name);
    case 'For':
      return !OWN_NAME.test(node.name.value);
    case 'Statement':
      return !!node.background;
    default:
      return false;
  }
}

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
  return [{ target: value, written: target?.value ?? '', writes: operator.includes('>') && !(value !== null && HARMLESS_TARGET.test(value)) }];
}

const inputOf = (redirections: readonly Redirection[]) =>
  redirections.map((each) => (each.type === 'HereDoc' ? each.body.text : each.type === 'HereString' ? (each.target?.value ?? '') : '')).join('');

/** The name that rules know a program by: the system's own folders say nothing. */
export const programName = (word: string) => word.replace(/^\/(?:usr\/)?(?:local\/)?s?bin\//, '');

class Unreadable extends Error {}

/** `shell` is the kind that will run the text: by default the one that the engine takes on this system. */
export function readCommand(text: string, shell: 'posix' | 'windows' = process.platform === 'win32' ? 'windows' : 'posix'): CommandReading {
  return shell === 'windows' ? readWindowsCommand(text) : readPosixCommand(text);
}

function readPosixCommand(text: string): CommandReading {
  const commands: ShellCommand[] = [];
  let plain = true;

  const add = (command: Partial<ShellCommand> & Pick<ShellCommand, 'text' | 'shell'>) => {
    const whole: ShellCommand = { words: [], written: [], sets: [], redirects: [], input: '', mentions: [], ...command };
    commands.push(whole);
    return whole;
  };

  const readScript = (script: ParsedScript, source: string, shell: ShellProcess, depth: number) => {
    if (script.errors?.length || depth > DEEPEST) throw new Unreadable();
    visit(script, script.source ?? source, shell, depth);
  };

  const readHandedOver = ({ words, input, shell }: ShellCommand, depth: number) => {
    const [program, ...rest] = words;
    if (!program || !SHELLS.has(programName(program))) return;
    plain = false;
    const flag = rest.findIndex((word) => /^-\w*c$/.test(word ?? ''));
    const given = program === 'eval' ? (rest.includes(null) ? null : rest.join(' ')) : flag < 0 ? input : rest[flag + 1];
    if (given?.trim()) readScript(parse(given), given, { parent: shell }, depth + 1);
  };

  /** The commands inside a word or a redirection. */
  const readWithin = (node: SyntaxNode, source: string, shell: ShellProcess, depth: number): void =>
    forEachChild(node, (child) => {
      if (doesMore(child)) plain = false;
      (SUBSTITUTIONS.has(child.type) ? visit : readWithin)(child, source, shell, depth);
    });

  const visit = (node: SyntaxNode, source: string, shell: ShellProcess, depth: number): void => {
    const inner = (child: SyntaxNode, where = shell) => visit(child, source, where, depth);
    const own = (): ShellProcess => ({ parent: shell });
    if (doesMore(node)) plain = false;
    switch (node.type) {
      case 'Command': {
        for (const word of [...node.prefix, ...(node.name ? [node.name] : []), ...node.suffix]) {
          if (doesMore(word)) plain = false;
          readWithin(word, source, shell, depth);
        }
        const words = node.name ? [node.name, ...node.args] : [];
        const set = node.prefix.filter((each) => each.type === 'Assignment');
        const command = add({
          text: source.slice(node.pos, node.end),
          words: words.map(fixedValue),
          written: words.map(writtenValue),
          sets: set.map(({ name }) => name),
          redirects: node.redirects.flatMap(readRedirect),
          input: inputOf(node.redirects),
          mentions: set.map(({ value }) => (value.type === 'Word' ? value.value : value.elements.map((each) => each.value).join(' '))),
          shell,
        });
        readHandedOver(command, depth);
        return;
      }
      case 'Redirected':
        add({
          text: node.redirects.map((each) => source.slice(each.pos, each.end)).join(' '),
          redirects: node.redirects.flatMap(readRedirect),
          input: inputOf(node.redirects),
          shell,
        });
        inner(node.command);
        for (const each of node.redirects) readWithin(each, source, shell, depth);
        return;
      case 'Word':
        add({ text: node.text, mentions: [node.value], shell });
        readWithin(node, source, shell, depth);
        return;
      case 'CommandExpansion':
      case 'ProcessSubstitution':
      case 'ArithmeticCommandExpansion':
        if (!node.script) throw new Unreadable();
        readScript(node.script, source, own(), depth + 1);
        return;
      case 'Statement':
        inner(node.command, node.background ? own() : shell);
        return;
      case 'Pipeline':
        for (const command of node.commands) inner(command, node.commands.length > 1 ? own() : shell);
        return;
      case 'Subshell':
      case 'Coproc':
        forEachChild(node, (child) => inner(child, own()));
        return;
      case 'Function':
        inner(node.body);
        return;
    }
    forEachChild(node, (child) => inner(child));
  };

  try {
    readScript(parse(text), text, { parent: null }, 0);
  } catch (error) {
    if (error instanceof Unreadable || error instanceof RangeError) return { ok: false };
    throw error;
  }
  return { ok: true, commands, plain };
}
