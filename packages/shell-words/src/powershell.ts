/**
 * Reads a command by the grammar of PowerShell, the shell of Windows. It knows words, quotes, variables, pipes, brackets
 * and blocks; whatever else stands in a text leaves it unread.
 */
import { Unreadable } from './expand';

/** Text, a variable with the property that is asked of it, or the result of what stands in brackets. */
export type Piece = { text: string } | { variable: string; member: string } | { commands: PowerShellCommand[] };
export interface PowerShellWord {
  /**
   * Plain text comes in one sign at a time, so neighbouring text pieces belong together. A block
   * in braces leaves no pieces at all.
   */
  pieces: Piece[];
  /**
   * Also true after a backtick. It tells an empty pair of quotes from a block, as both have no
   * pieces.
   */
  isQuoted: boolean;
}

export interface PowerShellCommand {
  /**
   * For "$x = a b" this is the whole assignment, though the words are just "a" and "b".
   */
  text: string;
  words: PowerShellWord[];
  /** Files that take what it prints. */
  redirects: PowerShellWord[];
  /** The variable that takes the result. */
  sets: string | null;
  /** A value or a calculation: its first word starts nothing. */
  isValue: boolean;
  /** The result is added to what the variable holds. */
  adds: boolean;
  /** The command whose output it takes. */
  from: PowerShellCommand | null;
  /** The command in whose brackets or block it stands: it may run never, or many times. */
  owner: PowerShellCommand | null;
}

const KEYWORDS = new Set(
  'begin break catch continue do else elseif end exit finally for foreach function if param process return switch throw try until while'.split(' '),
);
const VARIABLE = /\$(?:\{([^}`]+)\}|((?:\w+:)?\w+|[?^$_]))/y;
const MEMBER = /(?:\??\.|::)(\w+)/y;
/**
 * "2>&1" matches as well, but leads into another stream and not into a file.
 */
const REDIRECT = /(?:[1-6*])?>>?(?:&[1-6])?/y;
const HERE = /@(["'])[ \t]*\r?\n([\s\S]*?)\r?\n\1@/y;
/** Quotation marks of every kind count as the plain ones. */
const SINGLE = /['‘’‚‛]/;
const DOUBLE = /["“”„]/;
const ESCAPES: Record<string, string> = { '0': '\0', a: '\x07', b: '\b', e: '\x1b', f: '\f', n: '\n', r: '\r', t: '\t', v: '\v' };
/**
 * Tested on three signs, enough for "??=". "==" compares and is no assignment.
 */
const ASSIGNMENT = /^(?:[-+*/%]|\?\?)?=(?!=)/;
/**
 * The text itself is depth 0, so thirty brackets may stand in one another; the next one throws.
 */
const DEEPEST = 30;

/**
 * The list is flat and in the order in which commands end: "a (b)" gives "b" before "a". `from`
 * and `owner` tell how they belong together. One unreadable spot throws, and nothing is returned
 * for the rest.
 */
export function parsePowerShell(text: string): PowerShellCommand[] {
  // All functions below read from this one position and leave it behind what they took.
  let at = 0;
  const all: PowerShellCommand[] = [];
  let owner: PowerShellCommand | null = null;

  // Patterns need the flag "y", or they could match further on and skip signs. `lastIndex` is set
  // each time because the patterns are shared. Without a match, `at` stays.
  const take = (pattern: RegExp) => {
    pattern.lastIndex = at;
    const found = pattern.exec(text);
    if (found) at = pattern.lastIndex;
    return found;
  };
  const escaped = () => {
    const sign = text[at + 1];
    if (sign === undefined || (sign === 'u' && text[at + 2] === '{')) throw new Unreadable();
    at += 2;
    return ESCAPES[sign] ?? sign;
  };

  /** A variable, or "$( )". */
  function dollar(depth: number, takesMembers: boolean): Piece {
    if (text[at + 1] === '(') {
      at += 2;
      return { commands: block(')', depth + 1) };
    }
    const found = take(VARIABLE);
    if (!found) {
      at++;
      return { text: '$' };
    }
    // Of "$a.b.c" the last property is kept, "c". Within quotes none is taken: in "$a.txt" the
    // ending is text.
    let member = '';
    if (takesMembers) for (let next = take(MEMBER); next; next = take(MEMBER)) member = next[1]!;
    return { variable: (found[1] ?? found[2]!).toLowerCase(), member: member.toLowerCase() };
  }

  function quoted(pieces: Piece[], depth: number): void {
    const isSingle = SINGLE.test(text[at]!);
    const mark = isSingle ? SINGLE : DOUBLE;
    at++;
    while (at < text.length) {
      const sign = text[at]!;
      if (mark.test(sign)) {
        at++;
        // A doubled mark stands for one: 'it''s' gives "it's".
        if (at >= text.length || !mark.test(text[at]!)) return;
        pieces.push({ text: text[at++]! });
      } else if (!isSingle && sign === '`') pieces.push({ text: escaped() });
      else if (!isSingle && sign === '$') pieces.push(dollar(depth, false));
      else {
        pieces.push({ text: sign });
        at++;
      }
    }
    throw new Unreadable();
  }

  function word(depth: number): PowerShellWord {
    const pieces: Piece[] = [];
    let isQuoted = false;
    const start = at;
    while (at < text.length) {
      const sign = text[at]!;
      // Tried before the quotes, or "@" would become text and its mark would open a common string.
      const here = take(HERE);
      if (here) {
        pieces.push({ text: here[2]! });
        // Variables and escapes are not worked out in such a text, so it counts as unreadable.
        if (here[1] === '"' && /[$`]/.test(here[2]!)) throw new Unreadable();
        isQuoted = true;
      } else if (SINGLE.test(sign) || DOUBLE.test(sign)) {
        const isStart = at === start;
        quoted(pieces, depth);
        isQuoted = true;
        // What follows the quotes that a word begins with is a word of its own.
        if (isStart && text[at] !== '.') break;
      } else if (sign === '`') {
        // At the end of a line the backtick joins lines; `fill` steps over it between words.
        if (/[\r\n]/.test(text[at + 1] ?? '')) break;
        pieces.push({ text: escaped() });
        isQuoted = true;
      } else if (sign === '$') {
        const isStart = at === start;
        pieces.push(dollar(depth, true));
        // "$x=1" sets the variable, with blanks and without.
        if (isStart && ASSIGNMENT.test(text.slice(at, at + 3))) break;
      } else if (sign === '(' && KEYWORDS.has(text.slice(start, at).toLowerCase())) break;
      else if (sign === '(' || (sign === '@' && /[({]/.test(text[at + 1] ?? ''))) {
        at += sign === '@' ? 2 : 1;
        // The sign just passed tells which one closes: "@{" needs "}", while "(" and "@(" need
        // ")".
        pieces.push({ commands: block(text[at - 1] === '{' ? '}' : ')', depth + 1) });
        const member = take(MEMBER);
        if (member) pieces.push({ variable: '()', member: member[1]!.toLowerCase() });
      } else if (sign === '{') {
        if (at > start) break;
        at++;
        // The commands of a block are put into `all`, with the command being read as their
        // `owner`; the word itself stays empty.
        block('}', depth + 1);
        return { pieces: [], isQuoted: false };
      } else if (/[\s;|&,)}<>]/.test(sign)) break;
      else {
        pieces.push({ text: sign });
        at++;
      }
    }
    return { pieces, isQuoted };
  }

  function command(depth: number, from: PowerShellCommand | null, sets: string | null = null, adds = false): PowerShellCommand {
    // While a command is read it owns whatever starts in its brackets; afterwards the outer one
    // takes over again.
    const outer = owner;
    const made: PowerShellCommand = { text: '', words: [], redirects: [], sets, adds, isValue: false, from, owner: outer };
    owner = made;
    const done = fill(made, depth);
    owner = outer;
    return done;
  }

  function fill(made: PowerShellCommand, depth: number): PowerShellCommand {
    const start = at;
    let isCalled = false;
    while (at < text.length) {
      // Comments are looked for between words, so "a#b" stays one word. The line break after "#…"
      // is left, as it ends the command.
      if (take(/[ \t]+|`\r?\n/y) || take(/<#[\s\S]*?#>/y) || take(/#[^\n]*/y)) continue;
      // After "&" or a lone "." even a quoted first word is a program: "& 'my tool.exe'" is a
      // call, "'my tool.exe'" a value.
      if (!made.words.length && !isCalled && take(/[&.](?=[\s'"$(])/y)) {
        isCalled = true;
        continue;
      }
      const sign = text[at]!;
      if (/[\r\n;|&)}]/.test(sign)) break;
      if (sign === ',') {
        at++;
        continue;
      }
      const redirect = take(REDIRECT);
      if (redirect) {
        if (redirect[0].includes('&')) continue;
        take(/[ \t]+/y);
        made.redirects.push(word(depth));
        continue;
      }
      if (sign === '<') throw new Unreadable();
      const isFirst = !made.words.length;
      if (isFirst && !isCalled && /[$'"“”„‘’‚‛([@\d!+-]/.test(sign)) made.isValue = true;
      const from = at;
      const next = word(depth);
      // A word that took nothing would hold this loop at the same sign for ever.
      if (at === from) throw new Unreadable();
      const [piece] = next.pieces;
      if (isFirst && made.isValue && piece && 'variable' in piece && next.pieces.length === 1) {
        // "$x = …" and, in "foreach", "$x in …".
        const operator = take(/[ \t]*(?:[-+*/%]|\?\?)?=(?!=)|[ \t]+in[ \t]+/iy);
        if (operator) {
          // `made` is dropped in favour of the value's command. Without this step that command
          // would have an owner that is missing from `all`.
          owner = made.owner;
          // "+=" and "??=" count as adding, since the old value may live on; "=" and "in" replace
          // it.
          const value = command(depth, null, piece.variable, /[-+*/%?]/.test(operator[0]));
          value.text = text.slice(start, at).trim();
          return value;
        }
      }
      const written = text.slice(from, at);
      if (written === '--%') throw new Unreadable();
      // The keyword is not kept: the words of "if ($a) { b }" are the bracket and the block.
      if (isFirst && !isCalled && KEYWORDS.has(written.toLowerCase())) {
        made.isValue = true;
        continue;
      }
      made.words.push(next);
    }
    made.text = text.slice(start, at).trim();
    // A comment alone makes an empty command, which is left out here.
    if (made.words.length || made.redirects.length || made.sets) all.push(made);
    return made;
  }

  // Returns the commands that stand directly in it; deeper ones are reached through `all`. Without
  // an `end` it reads to the end of the text.
  function block(end: string | null, depth: number): PowerShellCommand[] {
    if (depth > DEEPEST) throw new Unreadable();
    const inner: PowerShellCommand[] = [];
    let isPiped = false;
    while (at < text.length) {
      if (text[at] === end) {
        at++;
        return inner;
      }
      // The mark outlasts blanks and line breaks, so in "a |" with "b" on the next line, "b" still
      // takes from "a".
      if (take(/\|(?!\|)/y)) isPiped = true;
      else if (take(/&&|\|\||[;\r\n]|[ \t]+/y)) continue;
      else if (/[)}]/.test(text[at]!)) throw new Unreadable();
      else {
        const from = at;
        inner.push(command(depth, isPiped ? (inner.at(-1) ?? null) : null));
        isPiped = false;
        // After a command there must be its closing sign, a separator or the end of the text. A
        // single "&" behind it, as in "a & b", throws.
        if (at === from || (at < text.length && text[at] !== end && !/^(?:[\r\n;|]|&&)/.test(text.slice(at, at + 2)))) throw new Unreadable();
      }
    }
    if (end) throw new Unreadable();
    return inner;
  }

  block(null, 0);
  return all;
}
