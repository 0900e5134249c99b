/**
 * Reads a shell command closely enough to judge it: its single commands and the words each one names.
 * It doesn't replace the shell: what a program makes of its arguments stays unknown.
 */

export interface Word {
  text: string;
  /** Target or source of a redirection. */
  redirect: boolean;
  /** Target of one that writes a file. */
  writes: boolean;
  quoted: boolean;
}

export interface Part {
  text: string;
  words: Word[];
  /** Text handed to the command with "<<". */
  input: string;
  /** Runs in the same shell as the part after it, so a changed folder stays. */
  keepsFolder: boolean;
}

const KEYWORDS = new Set(['if', 'then', 'elif', 'else', 'while', 'until', 'do', 'time', '!', '{', '}', 'fi', 'done', 'esac']);
const ASSIGNMENT = /^[A-Za-z_]\w*\+?=/;

/** End of a "$(...)" or backquoted command, from the place after its opening. */
function closing(text: string, from: number, close: ')' | '`'): number {
  let depth = 1;
  for (let at = from; at < text.length; at++) {
    const char = text[at]!;
    if (char === '\\') at++;
    else if (char === "'" && close === ')') {
      const end = text.indexOf("'", at + 1);
      if (end < 0) return text.length;
      at = end;
    } else if (char === '"' && close === ')') {
      for (at++; at < text.length && text[at] !== '"'; at++) {
        if (text[at] === '\\') at++;
        else if (text[at] === '$' && text[at + 1] === '(') at = closing(text, at + 2, ')');
      }
    } else if (char === close && --depth === 0) return at;
    else if (char === '(' && close === ')') depth++;
  }
  return text.length;
}

/** A variable alone, with nothing in its braces that the shell would work on. */
const PLAIN_VARIABLE = /^\$\{#?\w+\}/;

/**
 * The single commands of a text. Where the shell may see other borders than this reader does, the whole text in
 * parentheses is one of them, so that a rule for its beginning alone never lets the rest through.
 */
export function readCommand(source: string, depth = 0): Part[] {
  const parts: Part[] = [];
  const nested: Part[] = [];
  const heredocs: { end: string; tabs: boolean; live: boolean; part: Part }[] = [];
  const escapes = process.platform !== 'win32';
  let part: Part = { text: '', words: [], input: '', keepsFolder: true };
  let start = 0;
  let word = '';
  let inWord = false;
  let quoted = false;
  let redirect = false;
  let writes = false;
  let heredoc: { tabs: boolean } | null = null;
  let isUnsure = false;

  const inner = (text: string, close: ')' | '`' = ')') => {
    // Comments, the patterns of "case" and texts with "<<" may hold a parenthesis that closes nothing.
    if (depth >= 4 || (close === '`' ? text.includes('\\') : /(^|\s)#|\bcase\b|<</.test(text))) isUnsure = true;
    if (depth < 4) nested.push(...readCommand(text, depth + 1).map((each) => ({ ...each, keepsFolder: false })));
  };
  const endWord = () => {
    if (!inWord) return;
    if (heredoc) heredocs.push({ end: word, tabs: heredoc.tabs, live: !quoted, part });
    else part.words.push({ text: word, redirect, writes: redirect && writes && !/^(?:\d|-|\/dev\/(?:null|tty|stdout|stderr|fd\/\d+))$/.test(word), quoted });
    word = '';
    inWord = quoted = redirect = false;
    heredoc = null;
  };
  const endPart = (at: number, keepsFolder: boolean) => {
    endWord();
    part.text = source.slice(start, at).trim();
    part.keepsFolder = keepsFolder;
    if (part.words.length) parts.push(part);
    part = { text: '', words: [], input: '', keepsFolder: true };
  };
  const add = (text: string) => {
    word += text;
    inWord = true;
  };

  for (let at = 0; at < source.length; at++) {
    const char = source[at]!;
    const next = source[at + 1];
    if (char === '\\' && escapes) {
      if (next !== '\n') add(next ?? '');
      at++;
    } else if (char === "'") {
      const end = source.indexOf("'", at + 1);
      add(source.slice(at + 1, end < 0 ? undefined : end));
      quoted = true;
      if (end < 0) isUnsure = true;
      at = end < 0 ? source.length : end;
    } else if (char === '"') {
      add('');
      quoted = true;
      for (at++; at < source.length && source[at] !== '"'; at++) {
        if (source[at] === '\\' && escapes) {
          at++;
          if (!'"\\$`\n'.includes(source[at] ?? '')) word += '\\';
          if (source[at] !== '\n') word += source[at] ?? '';
        } else if ((source[at] === '$' && source[at + 1] === '(') || source[at] === '`') {
          const close = source[at] === '`' ? '`' : ')';
          const from = at + (close === ')' ? 2 : 1);
          at = closing(source, from, close);
          inner(source.slice(from, at), close);
        } else {
          if (source[at] === '$' && /^\$[{[]/.test(source.slice(at, at + 2)) && !PLAIN_VARIABLE.test(source.slice(at, at + 100))) isUnsure = true;
          word += source[at];
        }
      }
      if (at >= source.length) isUnsure = true;
    } else if ((char === '$' && next === '(') || char === '`') {
      const close = char === '`' ? '`' : ')';
      const from = at + (close === ')' ? 2 : 1);
      at = closing(source, from, close);
      inner(source.slice(from, at), close);
      add('');
    } else if (char === '#' && !inWord) {
      const end = source.indexOf('\n', at);
      at = (end < 0 ? source.length : end) - 1;
    } else if (char === '>' || char === '<' || (char === '&' && next === '>')) {
      if (/^\d+$/.test(word)) {
        word = '';
        inWord = false;
      }
      endWord();
      const sign = /^(&>>?|<<<|<<-?|<>|<&|>>|>&|>\||[<>])/.exec(source.slice(at, at + 3))![0];
      at += sign.length - 1;
      if (sign === '<<' || sign === '<<-') {
        heredoc = { tabs: sign === '<<-' };
        // In an index it moves bits.
        if (source.slice(start, at).includes('[')) isUnsure = true;
      } else {
        redirect = true;
        writes = sign.includes('>');
      }
    } else if (char === '\n' || char === ';' || char === '|' || char === '&' || char === '(' || char === ')') {
      const isAnd = char === '&' && next === '&';
      const isOr = char === '|' && next === '|';
      if (char === '(' && next === '(') isUnsure = true;
      endPart(at, char === '\n' || char === ';' || isAnd);
      if (isAnd || isOr) at++;
      start = at + 1;
      while (char === '\n' && heredocs.length) {
        const { end, tabs, live, part: owner } = heredocs.shift()!;
        const from = at + 1;
        let line = from;
        for (; line < source.length; line = source.indexOf('\n', line) + 1 || source.length) {
          const text = source.slice(line, source.indexOf('\n', line) < 0 ? undefined : source.indexOf('\n', line));
          if ((tabs ? text.replace(/^\t+/, '') : text) === end) break;
        }
        owner.input += source.slice(from, line);
        if (live && /`|\\[\\\n]|\$\{/.test(owner.input)) isUnsure = true;
        if (live)
          for (const match of owner.input.matchAll(/(?<!\\)\$\(/g)) inner(owner.input.slice(match.index + 2, closing(owner.input, match.index + 2, ')')));
        const after = source.indexOf('\n', line);
        at = after < 0 ? source.length : after;
        start = at + 1;
      }
    } else if (/\s/.test(char)) endWord();
    else {
      // "{a,b}" makes several words of one.
      if (char === '{' && /^\{[^{}\n]*(?:,|\.\.)/.test(source.slice(at, at + 1000))) isUnsure = true;
      if (char === '$' && (next === "'" || next === '[' || (next === '{' && !PLAIN_VARIABLE.test(source.slice(at, at + 100))))) isUnsure = true;
      add(char);
    }
  }
  endPart(source.length, true);
  if (isUnsure) parts.push({ text: `(${source})`, words: [], input: '', keepsFolder: false });
  return [...parts, ...nested];
}

/** The words from the program's name on, without keywords and variables set for it. */
export function invocation(part: Part): Word[] {
  const words = part.words.filter((each) => !each.redirect);
  const first = words.findIndex((each) => !KEYWORDS.has(each.text) && !ASSIGNMENT.test(each.text));
  return first < 0 ? [] : words.slice(first);
}

/** Programs in the system's own folders go by their name alone. */
const nameOf = (program: Word) => program.text.replace(/^\/(?:usr\/)?(?:local\/)?s?bin\//, '');

const SHELLS = new Set(['sh', 'bash', 'zsh', 'dash', 'fish', 'ksh', 'eval']);

/** The single commands, with those that are handed to another shell as text. */
export function withHandedOver(parts: readonly Part[], depth = 0): Part[] {
  return parts.flatMap((part) => {
    const [program, ...rest] = invocation(part);
    if (!program || !SHELLS.has(nameOf(program)) || depth > 2) return [part];
    const texts = [...rest.map((word) => word.text).filter((text) => /\s/.test(text)), part.input];
    return [part, ...texts.flatMap((text) => withHandedOver(readCommand(text), depth + 1))];
  });
}

/** The command as rules are written: `/bin/rm  x -f -r` is `rm -rf x`, `git -C sub clean -xdf` is `git clean -fxd`. */
export function plainForm(part: Part): string {
  const [program, ...rest] = invocation(part);
  if (!program) return part.text;
  const name = nameOf(program);
  const words = rest.map(({ text }) => (/[\s'"]|^$/.test(text) ? `'${text}'` : text));
  if (name === 'git') while (/^-[Cc]$/.test(words[0] ?? '')) words.splice(0, 2);
  const start = name === 'rm' ? 0 : name === 'git' && words[0] === 'clean' ? 1 : null;
  if (start !== null) {
    const isShort = (word: string) => /^-[A-Za-z]+$/.test(word);
    const flags = words.filter(isShort).join('').replaceAll('-', '');
    const telling = [...flags]
      .filter((flag) => /[rf]/i.test(flag))
      .sort()
      .reverse();
    const options = flags ? [`-${telling.join('')}${flags.replace(/[rf]/gi, '')}`] : [];
    words.splice(start, words.length, ...options, ...words.slice(start).filter((word) => !isShort(word)));
  }
  return [name, ...words].join(' ');
}

/** What is written over, as `> file`: a harmless command with one is harmless no more. */
export const overwrites = (parts: readonly Part[]): string[] =>
  parts.flatMap((part) => {
    const [program, ...rest] = invocation(part);
    // "git log --output=file" only looks like reading; git takes a beginning of the option, too.
    const output = program && nameOf(program) === 'git' ? rest.filter((word) => word.text.startsWith('--ou')) : [];
    return [...part.words.filter((word) => word.writes), ...output].map((word) => `> ${word.text}`);
  });

/** Programs that run or destroy whatever they are told to: a yes to one call is no yes to all. */
const EXACT = new Set('sh bash zsh dash fish ksh sudo su doas env xargs eval exec source . nohup timeout ssh rm rmdir dd find deno bun'.split(' '));

/** A yes to one script is no yes to every program that these can be handed. */
const INTERPRETERS = /^(?:node|npx|python[\d.]*|perl|ruby|php|Rscript|osascript)$/;

/** Patterns for "always": all calls of the same program, or of the same script. */
export function patternsToSave(parts: readonly Part[]): string[] {
  const patterns = parts.flatMap((part) => {
    const [program, ...rest] = invocation(part);
    if (!program) return [part.text];
    const exact = [part.text, plainForm(part)];
    if (EXACT.has(nameOf(program)) || /\s|^$/.test(program.text)) return exact;
    if (INTERPRETERS.test(nameOf(program))) {
      const script = rest[0]?.text ?? '';
      return /^[\w./][\w./@-]*$/.test(script) ? [`${program.text} ${script}`, `${program.text} ${script} *`] : exact;
    }
    return rest.length || part.words.some((each) => each.redirect) ? [`${program.text} *`] : [`${program.text} *`, program.text];
  });
  return [...new Set([...patterns, ...overwrites(parts)])];
}
