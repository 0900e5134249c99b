/** What the words of a command become when the shell expands them: braces, "~", variables, the output of other commands. */
import { type Assignment, forEachChild, type ParameterExpansionPart, type ParsedScript, type SyntaxNode, type Word, type WordPart } from 'unbash';

/** Stands in a value for text that only the running shell knows. */
export const UNKNOWN = '\uE000';
/** Stands for text that can't be known either, but leads nowhere: a number, a date, the name of a branch. */
export const TOKEN = '\uE001';
/** Divides what becomes several words. */
const BREAK = '\uE002';
export const SIGNS = /[\uE000-\uE002]/;

export class Unreadable extends Error {}

/** What a value may be: one text, or each of several. */
export type Values = readonly string[];

export interface Known {
  /** The values that a variable may have here; one empty text where it isn't set. */
  variable(name: string): Values;
  output(script: ParsedScript | undefined): Values;
  /** What "~", "~+", "~-" and "~name" stand for. */
  home(name: string): Values;
  /** Names of files come in here, and may be divided at their blanks. */
  takesNames(isDivided: boolean): void;
  /** Sets a variable, as "${NAME:=value}" does. */
  set(name: string, values: Values): void;
}

/** One character as it is written, or a part that the shell replaces. */
type Atom = { text: string; quoted: boolean } | { part: WordPart; quoted: boolean };

const MOST_WORDS = 256;

export const unique = (values: readonly string[]): string[] => {
  const all = [...new Set(values)];
  return all.length > MOST_WORDS ? [UNKNOWN] : all;
};

const MOST_VALUES = 64;
/** What a variable may be: beside something unknown, no known value counts, and too many are as good as unknown. */
export function possible(values: Values): Values {
  const all = new Set(values);
  return all.has(UNKNOWN) || all.size > MOST_VALUES ? [UNKNOWN] : [...all];
}

/** Every combination. */
export function joined(parts: readonly Values[]): Values {
  let all: Values = [''];
  for (const part of parts) {
    all = [...new Set(all.flatMap((start) => part.map((end) => start + end)))];
    if (all.length > MOST_VALUES) all = [UNKNOWN];
  }
  return all;
}

/** Text outside quotes: a backslash quotes what follows it. */
function* plainAtoms(text: string): Generator<Atom> {
  for (let at = 0; at < text.length; at++) {
    if (text[at] !== '\\') yield { text: text[at]!, quoted: false };
    else if (text[++at] !== '\n') yield { text: text[at] ?? '\\', quoted: true };
  }
}

/** In $'…': a single byte that is no letter by itself. */
const BYTE = /\\(?:x[89a-f][\da-f]|[2-3][0-7]{2})/i;

const quotedAtom = (text: string): Atom => ({ text, quoted: true });

function* atomsOf(parts: readonly WordPart[], quoted = false): Generator<Atom> {
  for (const part of parts) {
    switch (part.type) {
      case 'Literal':
        if (quoted) yield quotedAtom(part.value);
        else yield* plainAtoms(part.text);
        break;
      case 'Glob':
        yield* plainAtoms(part.text);
        break;
      case 'SingleQuoted':
        yield quotedAtom(part.value);
        break;
      case 'AnsiCQuoted':
        yield quotedAtom(BYTE.test(part.text) ? UNKNOWN : part.value);
        break;
      case 'DoubleQuoted':
      case 'LocaleString':
        yield quotedAtom('');
        yield* atomsOf(part.parts, true);
        break;
      case 'BraceExpansion':
        if (part.parts) {
          yield { text: '{', quoted: false };
          yield* atomsOf(part.parts);
          yield { text: '}', quoted: false };
        } else yield* plainAtoms(part.text);
        break;
      default:
        yield { part, quoted };
    }
  }
}

const isSign = (atom: Atom | undefined, sign: string) => atom !== undefined && 'text' in atom && !atom.quoted && atom.text === sign;
const RANGE = /^(?:-?\d+\.\.-?\d+|[A-Za-z]\.\.[A-Za-z])(?:\.\.-?\d+)?$/;

/** "{a,b}c" is "ac" and "bc". */
function withoutBraces(atoms: readonly Atom[]): Atom[][] {
  for (let start = 0; start < atoms.length; start++) {
    if (!isSign(atoms[start], '{')) continue;
    let depth = 0;
    const cuts = [start];
    let end = start;
    for (; end < atoms.length; end++) {
      if (isSign(atoms[end], '{')) depth++;
      else if (isSign(atoms[end], '}') && --depth === 0) break;
      else if (depth === 1 && isSign(atoms[end], ',')) cuts.push(end);
    }
    if (end === atoms.length) continue;
    const inner = atoms.slice(start + 1, end);
    const isRange = RANGE.test(inner.map((atom) => ('text' in atom && !atom.quoted ? atom.text : ' ')).join(''));
    if (cuts.length === 1 && !isRange) continue;
    const choices = isRange ? [[quotedAtom(TOKEN)]] : cuts.map((cut, index) => atoms.slice(cut + 1, cuts[index + 1] ?? end));
    const all = choices.flatMap((choice) => withoutBraces([...atoms.slice(0, start), ...choice, ...atoms.slice(end + 1)]));
    if (all.length > MOST_WORDS) throw new Unreadable();
    return all;
  }
  return [[...atoms]];
}

/** A pattern of "${NAME#pattern}": what it matches at either end. Null where that can't be told. */
function patternOf(values: Values): RegExp | null {
  const [text] = values;
  if (values.length !== 1 || text === undefined || /[[\]()\\\uE000-\uE002]/.test(text)) return null;
  return new RegExp(
    `^${text
      .replace(/[.+^${}|/]/g, '\\$&')
      .replaceAll('*', '[^]*')
      .replaceAll('?', '[^]')}$`,
  );
}

function cutOff(value: string, operator: string, pattern: RegExp): string {
  const lengths = Array.from({ length: value.length + 1 }, (_, length) => length);
  if (operator.length === 2) lengths.reverse();
  const fromStart = operator.startsWith('#');
  const length = lengths.find((each) => pattern.test(fromStart ? value.slice(0, each) : value.slice(value.length - each)));
  return length === undefined ? value : fromStart ? value.slice(length) : value.slice(0, value.length - length);
}

function operated(part: ParameterExpansionPart, known: Known): Values {
  const { parameter, prefix, operation } = part;
  if (prefix === '#') return [TOKEN];
  const direct = known.variable(parameter);
  const values = prefix === '!' ? direct.flatMap((name) => (/^\w+$/.test(name) ? known.variable(name) : [UNKNOWN])) : direct;
  if (!operation) return values;
  const word = (given: Word | undefined) => (given ? joined([wordsOf(given, known, true)]) : ['']);
  switch (operation.type) {
    case 'Default': {
      const [sign] = operation.operator.replace(':', '');
      const other = word(operation.operand);
      const isSet = values.filter((value) => value !== '');
      if (sign === '?') return values;
      if (sign === '+') return [...(isSet.length ? other : []), ...(isSet.length < values.length ? [''] : [])];
      if (isSet.length === values.length) return values;
      const all = [...isSet, ...other, ...(operation.operator.startsWith(':') ? [] : [''])];
      if (sign === '=') known.set(parameter, all);
      return all;
    }
    case 'Remove': {
      const pattern = patternOf(word(operation.operand));
      return pattern ? values.map((value) => cutOff(value, operation.operator, pattern)) : [UNKNOWN];
    }
    case 'Slice': {
      const [offset, length] = [operation.offset.value.trim(), operation.length?.value.trim() ?? ''];
      if (!/^\d+$/.test(offset) || !/^\d*$/.test(length)) return [UNKNOWN];
      return values.map((value) =>
        /[*?[\uE000\uE001]/.test(value) ? UNKNOWN : value.slice(Number(offset), length ? Number(offset) + Number(length) : undefined),
      );
    }
    case 'Replace': {
      const [from, to] = [word(operation.pattern), word(operation.replacement)];
      if (from.length !== 1 || to.length !== 1 || /[*?[\\\uE000-\uE002]/.test(from[0]!) || operation.operator.length === 2) {
        // Whatever is replaced, a name stays a name unless a path comes in.
        return to.every((each) => !/[./\uE000]/.test(each)) && from.every((each) => /^[\w\s-]$/.test(each)) ? values : [UNKNOWN];
      }
      return values.map((value) => value.replace(from[0]!, () => to[0]!));
    }
    case 'CaseModification':
      return values.flatMap((value) => [value, value.toLowerCase(), value.toUpperCase()]);
    default:
      return [UNKNOWN];
  }
}

/** The commands inside a part are run wherever they stand. */
export function runIn(node: SyntaxNode, known: Known): void {
  if (node.type === 'ArithmeticCommandExpansion' || node.type === 'CommandExpansion' || node.type === 'ProcessSubstitution') known.output(node.script);
  else runWithin(node, known);
}
export const runWithin = (node: SyntaxNode, known: Known): void => forEachChild(node, (child) => runIn(child, known));

function valuesOf(part: WordPart, known: Known): Values {
  switch (part.type) {
    case 'SimpleExpansion':
      return known.variable(part.text.slice(1));
    case 'ParameterExpansion':
      runWithin(part, known);
      return operated(part, known);
    case 'CommandExpansion':
      return known.output(part.script);
    case 'ArithmeticExpansion':
      runWithin(part, known);
      return [TOKEN];
    case 'ProcessSubstitution':
      known.output(part.script);
      return [TOKEN];
    default:
      runWithin(part, known);
      return [UNKNOWN];
  }
}

const HOME = /^~([\w.+-]*)(?=\/|$)/;

function textsOf(atoms: readonly Atom[], known: Known, isAssigned: boolean): Values {
  const pieces: Values[] = [];
  let isStart = true;
  for (let at = 0; at < atoms.length; at++) {
    const atom = atoms[at]!;
    if ('part' in atom) {
      const values = valuesOf(atom.part, known);
      if (values.some((value) => value.includes('*'))) known.takesNames(!atom.quoted && !isAssigned);
      pieces.push(
        atom.quoted || isAssigned ? values : values.map((value) => value.replace(separators(known), BREAK).replaceAll(UNKNOWN, UNKNOWN + BREAK + UNKNOWN)),
      );
    } else if (isStart && isSign(atom, '~')) {
      const rest = atoms.slice(at).findIndex((each) => !('text' in each) || each.quoted || /[/:]/.test(each.text));
      const end = rest < 0 ? atoms.length : at + rest;
      const name = atoms
        .slice(at, end)
        .map((each) => ('text' in each ? each.text : ''))
        .join('');
      const found = HOME.exec(name);
      const isWhole = end === atoms.length || isSign(atoms[end], '/') || isSign(atoms[end], ':');
      pieces.push(found && isWhole ? known.home(found[1]!) : [name]);
      at = end - 1;
    } else pieces.push([atom.text]);
    // "~" counts after "=" and ":" too, in what is or looks like an assignment.
    isStart = isSign(atom, '=') || isSign(atom, ':');
  }
  return joined(pieces);
}

function separators(known: Known): RegExp {
  const signs = unique([...known.variable('IFS')].flatMap((value) => [...value]));
  if (signs.includes(UNKNOWN)) throw new Unreadable();
  return signs.length ? new RegExp(`[${signs.map((sign) => sign.replace(/[\]\\^-]/, '\\$&')).join('')}]+`, 'g') : /(?!)/g;
}

/** The words that a written one becomes: several, or none, and each with every value that it may have. */
export function wordsOf(word: Word | Assignment, known: Known, isAssigned = false): Values {
  if (word.type === 'Assignment') {
    const values = word.value.type === 'Word' ? wordsOf(word.value, known, true) : word.value.elements.flatMap((each) => wordsOf(each, known));
    return values.map((value) => word.text.slice(0, word.text.indexOf('=') + 1) + value);
  }
  const atoms = [...(word.parts ? atomsOf(word.parts) : plainAtoms(word.text))];
  const hasQuotes = atoms.some(({ quoted }) => quoted);
  return unique(
    (isAssigned ? [atoms] : withoutBraces(atoms)).flatMap((each) =>
      textsOf(each, known, isAssigned).flatMap((value) => (isAssigned ? value : value.split(BREAK).filter((piece) => piece || (hasQuotes && value === '')))),
    ),
  );
}

/** Text that is given as input: only "$" and "`" mean something there. */
export function textOf(parts: readonly WordPart[] | undefined, text: string, known: Known): Values {
  return parts ? textsOf([...atomsOf(parts, true)], known, true) : [text];
}
