/**
 * Follows a command as the shell would run it, without running it: which programs it starts with which words, and in
 * which folders. Where the text leaves several ways open, all of them are followed.
 */
import {
  type Assignment,
  type CommandNode,
  type Command as CommandSyntax,
  forEachChild,
  type ParsedScript,
  parse,
  type Redirection,
  type SyntaxNode,
  type Word,
} from 'unbash';
import { type Known, possible, runIn, runWithin, SIGNS, TOKEN, textOf, UNKNOWN, Unreadable, unique, type Values, wordsOf } from './expand';
import { foundBy, printed } from './printed';
import { programName } from './read';

export interface World {
  directory: string;
  env: Readonly<Record<string, string | undefined>>;
  /** Where "cd" leads from a folder, by every way that the shell may take it; null where no folder is there. */
  enter(folder: string, target: string): Values | null;
  /** The top of the repository that a folder belongs to; null where it can't be told. */
  repository(folder: string): string | null;
}

/** One command, with each value that its words may have. Words that only the running shell knows hold `UNKNOWN`. */
export interface Step {
  words: Values;
  /** How many of the words may name the program. */
  programs: number;
  /** Each word as it is written became one, with one value: their order is certain. */
  isPlain?: boolean;
  /** Folders in which it may run. */
  folders: Values;
  /** Files that it reads from or writes to by "<" and ">", and places that are named without a program. */
  files: Values;
  /** Those of them that it may write. */
  written: Values;
  /** "NAME=value", as set before the program or exported earlier. */
  settings?: Values;
  /** Text given as input. */
  input: Values;
  /** The file that it reads as its input, where the text names one. */
  source?: string;
  /** Nothing else reads what it prints. */
  isAlone: boolean;
  /** It stands in a variable or a setting, and may be any text. */
  isGuess?: boolean;
  /** Somewhere in the text, names of files that are only found as it runs are divided at their blanks. */
  divides?: boolean;
  /** Somewhere such names become a part of a text that a shell runs. */
  runsNames?: boolean;
}

interface State {
  variables: ReadonlyMap<string, Values>;
  folders: Values;
  /** A file with settings was read: a name that seems free may be set. */
  isSourced: boolean;
  /** Folders that were made, and whether some may be gone. */
  made: Values;
  isMoved: boolean;
}

/** What a command leaves behind, by whether it succeeded; null where that can't be. */
interface Outcome {
  ok: State | null;
  failed: State | null;
  output: Values;
}

interface Frame {
  input: Values;
  isAlone: boolean;
  isGuess?: boolean;
  depth: number;
}

const SHELLS = new Set(['sh', 'bash', 'zsh', 'dash', 'ksh']);
const DEEPEST = 12;
const MOST_STEPS = 5000;
/** Set by the shell itself, to what only it knows. */
const OWN_VARIABLE = /^(?:BASH\w*|DIRSTACK|FUNCNAME|PS\d|SHELLOPTS|OLDPWD|MAPFILE|REPLY|COPROC|READLINE\w*|COMP_\w+)$/;
const NUMBER = /^(?:[?$#!-]|RANDOM|SRANDOM|SECONDS|LINENO|U?ID|EUID|PPID|EPOCH\w+|SHLVL|OPTIND|COLUMNS|LINES|HOSTNAME|HOSTTYPE|MACHTYPE|OSTYPE|PIPESTATUS)$/;

/** Variables and settings whose value is a command: PAGER, GIT_SSH_COMMAND, core.fsmonitor. */
const NAMES_PROGRAM = /alias|askpass|browser|command|editor|exec|fsmonitor|pager|shell|ssh|tool/i;
const DECLARERS = new Set('declare export local readonly typeset'.split(' '));
/** They run the command that follows them. */
const CARRIERS = new Set('builtin command env exec nice nohup time timeout xargs'.split(' '));
/** Their options that take the next word. */
export const TAKES: Record<string, RegExp> = {
  env: /^-[iv0]*[aCu]$/,
  exec: /^-[cl]*a$/,
  nice: /^-n$/,
  time: /^-[apqvV]*[fo]$/,
  timeout: /^-[fpv]*[ks]$/,
  xargs: /^-[0oprtx]*[adEILnPs]$/,
};

/** "sh -c text", "eval text" */
const runsText = ([program = '', ...rest]: Values) => program === 'eval' || (SHELLS.has(programName(program)) && rest.some((word) => /^-\w*c$/.test(word)));

/** Variables and settings that a command hands to programs: "env X=text", "make X=text", "git -c x=text", "git config x text". */
function valuesIn([program = '', ...rest]: Values): Values {
  const name = programName(program);
  if (name === 'git') {
    const isConfig = rest.find((word, index) => !word.startsWith('-') && !/^-[cC]$/.test(rest[index - 1] ?? '')) === 'config';
    return rest.filter((_, index) => rest[index - 1] === '-c' || (isConfig && index === rest.length - 1));
  }
  return /^(?:declare|env|export|make|typeset)$/.test(name) ? rest.filter((word) => /^\w+=/.test(word)) : [];
}

const holdsNames = (words: Values, sign: string) => runsText(words) && words.some((word) => word !== sign && word.includes(sign));

const MOST_FOLDERS = 12;
const few = (folders: Values): Values => (new Set(folders).size > MOST_FOLDERS || folders.includes(UNKNOWN) ? [UNKNOWN] : [...new Set(folders)]);

/** What isn't known is judged where it is used. */
const isKnown = (value: string) => !value.includes(UNKNOWN);

const sameValues = (a: Values, b: Values) => a.length === b.length && a.every((value) => b.includes(value));

function merged(...states: (State | null)[]): State | null {
  const all = states.filter((state) => state !== null);
  const [first, ...rest] = all;
  if (!first || rest.every((state) => state === first)) return first ?? null;
  const names = new Set(all.flatMap(({ variables }) => [...variables.keys()]));
  const variables = new Map([...names].map((name) => [name, possible(all.flatMap((state) => state.variables.get(name) ?? ['']))]));
  return {
    variables,
    folders: few(all.flatMap(({ folders }) => folders)),
    isSourced: all.some(({ isSourced }) => isSourced),
    made: unique(all.flatMap(({ made }) => made)),
    isMoved: all.some(({ isMoved }) => isMoved),
  };
}

/** Whether `b`, which holds all of `a`, could lead anywhere else. */
const isSame = (a: State, b: State) =>
  a === b ||
  (a.isSourced === b.isSourced &&
    // From further down, nothing leads out that doesn't from above.
    b.folders.every((folder) => a.folders.some((known) => folder === known || folder.startsWith(`${known}/`))) &&
    a.variables.size === b.variables.size &&
    [...a.variables].every(([name, values]) => sameValues(values, b.variables.get(name) ?? [])));

const withVariables = (state: State, entries: readonly (readonly [string, Values])[]): State => ({
  ...state,
  variables: new Map([...state.variables, ...entries]),
});

/** All commands that a text may run; null where it can't be read. */
export function followCommand(text: string, world: World): Step[] | null {
  const steps = new Map<string, Step>();
  const functions = new Map<string, SyntaxNode>();
  const visited = new Set([world.directory]);
  let [divides, runsNames] = [false, false];

  const note = (step: Step) => {
    steps.set(JSON.stringify(step), step);
    if (steps.size > MOST_STEPS) throw new Unreadable();
  };

  /** Reads words where they stand; what they set, as "${NAME:=x}" does, holds afterwards. */
  const reader = (start: State, frame: Frame) => {
    let state = start;
    let hasNames = false;
    const known: Known = {
      variable(name) {
        const found = state.variables.get(name) ?? (name === 'PWD' ? state.folders : undefined);
        if (found) return found;
        if (/^[\d@*]/.test(name)) return [''];
        if (NUMBER.test(name)) return [TOKEN];
        if (name === 'IFS') return [' \t\n'];
        if (world.env[name] !== undefined) return [world.env[name]];
        return OWN_VARIABLE.test(name) || state.isSourced ? [UNKNOWN] : [''];
      },
      home(name) {
        if (name === '') return known.variable('HOME');
        return name === '+' ? state.folders : name === '-' ? [...visited] : [UNKNOWN];
      },
      takesNames(isDivided) {
        hasNames = true;
        divides ||= isDivided;
      },
      set(name, values) {
        state = { ...state, variables: new Map(state.variables).set(name, values) };
      },
      output(script) {
        if (!script) throw new Unreadable();
        const output = visitScript(script, state, { ...frame, isAlone: false, depth: frame.depth + 1 }).output;
        // Line ends are cut off there.
        return output.length ? output.map((value) => value.replace(/\n+$/, '')) : [''];
      },
    };
    return {
      known,
      words: (word: Word | Assignment) => wordsOf(word, known),
      value: (word: Word) => wordsOf(word, known, true),
      state: () => state,
      hasNames: () => hasNames,
    };
  };
  type Reader = ReturnType<typeof reader>;

  const assign = (each: Assignment, { known, value }: Reader): Values => {
    const { name, append } = each;
    if (each.index) wordsOf(each.index, known);
    const values = each.value.type === 'Word' ? value(each.value) : each.value.elements.flatMap((element) => wordsOf(element, known));
    const before = append || each.index ? known.variable(name) : [];
    known.set(name, possible(append && each.value.type === 'Word' ? before.flatMap((start) => values.map((end) => start + end)) : [...before, ...values]));
    return values;
  };

  function visitScript(script: ParsedScript, state: State, frame: Frame): Outcome {
    if (script.errors?.length || frame.depth > DEEPEST) throw new Unreadable();
    return visitAll(script.commands, state, frame);
  }
  const visitText = (given: string, state: State, frame: Frame) => visitScript(parse(given), state, { ...frame, depth: frame.depth + 1 });

  function visitAll(nodes: readonly SyntaxNode[], start: State, frame: Frame): Outcome {
    let outcome: Outcome = { ok: start, failed: null, output: [] };
    let last = start;
    for (const node of nodes) {
      const next = visit(node, merged(outcome.ok, outcome.failed) ?? last, frame);
      const isOver = !outcome.ok && !outcome.failed;
      // Pieces printed one after the other make a text that none of them shows.
      const output = outcome.output.length && next.output.length ? [UNKNOWN] : [...outcome.output, ...next.output];
      outcome = isOver ? { ...outcome, output } : { ...next, output };
      last = merged(outcome.ok, outcome.failed) ?? last;
    }
    return outcome;
  }

  /** Again and again, until nothing new can come of it. */
  function visitLoop(start: State, round: (state: State) => Outcome): Outcome {
    let state = start;
    let output: Values = [];
    for (let times = 0; ; times++) {
      const outcome = round(state);
      output = outcome.output.length ? [UNKNOWN] : output;
      const next = merged(state, outcome.ok, outcome.failed)!;
      if (isSame(state, next)) return { ok: next, failed: next, output };
      if (times > 8) throw new Unreadable();
      // A value that grows with each round could become anything.
      const grown = [...next.variables].map(
        ([name, values]) => [name, times > 1 && !sameValues(values, state.variables.get(name) ?? []) ? [UNKNOWN] : values] as const,
      );
      state = { ...next, variables: new Map(grown) };
    }
  }

  function redirected(redirects: readonly Redirection[], read: Reader): Pick<Step, 'files' | 'written' | 'input' | 'source'> {
    const files: string[] = [];
    const written: string[] = [];
    let input: Values = [];
    let source: string | undefined;
    for (const each of redirects) {
      if (each.type === 'HereDoc') input = textOf(each.body.parts, each.body.text, read.known);
      else if (each.type === 'HereString') input = each.target ? read.value(each.target) : [];
      else if (each.target) {
        const values = read.words(each.target);
        if (each.operator.endsWith('&') && values.every((value) => /^(?:\d+-?|-)$/.test(value))) continue;
        files.push(...values);
        if (each.operator.includes('>')) written.push(...values);
        else {
          input = values.every((value) => value === '/dev/null') ? [''] : [UNKNOWN];
          source = values.length === 1 && !each.descriptor && !SIGNS.test(values[0]!) && !values[0]!.startsWith('/dev/') ? values[0] : undefined;
        }
      }
    }
    return { files, written, input, source };
  }

  function changeFolder(words: Values, state: State): Outcome {
    const named = words.slice(1).filter((word) => !/^-[A-Za-z@]+$/.test(word) && word !== '--');
    const targets = words.includes('-') || /^popd$/.test(words[0]!) ? [...visited] : named.length ? named : [world.env.HOME ?? ''];
    const found: string[] = [];
    let mayFail = state.isMoved;
    for (const folder of state.folders) {
      for (const target of targets) {
        const entered = target.includes(UNKNOWN) || folder.includes(UNKNOWN) ? [UNKNOWN] : world.enter(folder, target);
        // What a pattern stands for is there.
        const isMade = state.made.includes(target) || /[*?[]/.test(target);
        if (!entered && !isMade) mayFail = true;
        found.push(...(entered ?? [`${target.startsWith('/') ? '' : `${folder}/`}${target}`]));
      }
    }
    for (const each of found) visited.add(each);
    return { ok: { ...state, folders: few(found) }, failed: mayFail || targets.includes(UNKNOWN) ? state : null, output: [] };
  }

  function visitCommand(node: CommandSyntax, start: State, frame: Frame): Outcome {
    const read = reader(start, frame);
    const written = node.name ? [node.name, ...node.args] : [];
    const expanded = written.map(read.words);
    const words = expanded.flat();
    const programs = expanded.find((each) => each.length)?.length ?? 0;
    runsNames ||= read.hasNames() && runsText(words);
    const set = node.prefix.filter((each) => each.type === 'Assignment');
    const { files, written: changed, input: given, source } = redirected(node.redirects, read);
    const input = given.length ? given : frame.input;
    // Set for this one command, or for all that follow.
    const before = read.state();
    const assigned = set.flatMap((each) => assign(each, read));
    // What a program finds in its environment it may use as it likes.
    const isHandedOn = words.length > 0 || set.some(({ name }) => world.env[name] !== undefined);
    const exported = [...before.variables].flatMap(([name, values]) => (name.endsWith('=') ? values : []));
    const settings = words.length ? [...exported, ...set.flatMap(({ name }) => read.known.variable(name).map((value) => `${name}=${value}`))] : [];
    note({
      words,
      ...(settings.length && { settings }),
      // A function that the text has defined by then, whatever came before, is no program.
      programs: sameValues(before.variables.get(`${words[0]}()`) ?? [], ['defined']) ? 0 : programs,
      isPlain: expanded.every(({ length }) => length === 1),
      folders: before.folders,
      files: [...files, ...assigned.filter(isKnown)],
      written: [...changed, ...(isHandedOn ? assigned.filter(isKnown) : [])],
      input,
      ...(source !== undefined && { source }),
      isAlone: frame.isAlone,
      ...(frame.isGuess && { isGuess: true }),
    });
    const isGuess = !NAMES_PROGRAM.test([...set.map(({ name }) => name), ...words].join(' '));
    for (const value of [...(isHandedOn ? assigned : []), ...valuesIn(words).map((word) => word.replace(/^[\w.-]+=/, ''))])
      followValue(value, before, { ...frame, isGuess });
    const state = words.length ? before : read.state();
    return carryOut(words, programs, input, { ...state, variables: new Map(state.variables).set('_', [words.at(-1) ?? '']) }, read.state(), frame);
  }

  /** "PAGER='less -F'": what stands in a variable or a setting may be a command, and a path a part of the program. */
  function followValue(value: string, state: State, frame: Frame): void {
    // An address, or a sentence.
    if (!isKnown(value) || /^(?:\w+:\/\/|[A-Z][a-z]* )/.test(value)) return;
    if (!/\s/.test(value)) {
      if (value.includes('/')) note({ words: [value], programs: 0, folders: state.folders, files: [], written: [], input: [], isAlone: false });
      return;
    }
    try {
      visitText(value.replace(/^[!|]/, ''), state, { ...frame, input: [] });
    } catch (error) {
      if (!(error instanceof Unreadable)) throw error; // any other text
    }
  }

  /** A function that the text itself defines, with its words. */
  function callFunction(body: SyntaxNode, rest: Values, input: Values, state: State, frame: Frame): Outcome {
    if (frame.depth > DEEPEST) throw new Unreadable();
    const given = [...rest.map((_, index) => [String(index + 1), rest.slice(index)] as const), ['@', rest] as const, ['*', rest] as const];
    const { ok, failed, output } = visit(body, withVariables(state, given), { ...frame, input, depth: frame.depth + 1 });
    // Its words are gone when it is done.
    const isOwn = ([key]: readonly [string, Values]) => /^[\d@*]/.test(key);
    const back = (after: State | null) =>
      after && { ...after, variables: new Map([...[...after.variables].filter((each) => !isOwn(each)), ...[...state.variables].filter(isOwn)]) };
    return { ok: back(ok), failed: back(failed), output };
  }

  /** Answers what a shell prints that is started for a text. */
  function runShell(rest: Values, input: Values, inner: State, frame: Frame): Values {
    const flag = rest.findIndex((word) => /^-\w*c$/.test(word));
    const texts = flag >= 0 ? rest.slice(flag + 1).filter((word, index) => !index || /\s/.test(word)) : rest.some((word) => !word.startsWith('-')) ? [] : input;
    const given = flag < 0 ? [] : rest.slice(flag + 2).map((word, index) => [String(index), [word]] as const);
    const child = { ...inner, variables: new Map([...inner.variables, ...given, ['@', rest.slice(flag + 3)] as const]) };
    const outputs = texts.filter((each) => each !== UNKNOWN).map((each) => visitText(each, child, { ...frame, isAlone: false }).output);
    return outputs.length === 1 ? outputs[0]! : [UNKNOWN];
  }

  /** The commands that "find" starts for what it finds. */
  function startForFound(rest: Values, state: State, inner: State, frame: Frame): void {
    for (const [index, word] of rest.entries()) {
      if (!/^-(?:exec|ok)/.test(word)) continue;
      const end = rest.findIndex((each, at) => at > index && (each === ';' || each === '+'));
      const started = rest.slice(index + 1, end < 0 ? undefined : end);
      runsNames ||= holdsNames(started, '{}');
      const named = started.flatMap((each) => foundBy(rest).map((found) => each.replaceAll('{}', () => found)));
      note({ words: named, programs: 1, folders: state.folders, files: [], written: [], input: [], isAlone: false });
      carryOut(named, 1, [], state, inner, { ...frame, isAlone: false, depth: frame.depth + 1 });
    }
  }

  function carryOut(words: Values, programs: number, input: Values, state: State, inner: State, frame: Frame): Outcome {
    const both = (next: State, output: Values = []): Outcome => ({ ok: next, failed: next, output });
    const name = programName(words[0] ?? '');
    const rest = words.slice(1);
    const places = { folders: state.folders, repository: (folder: string) => world.repository(folder) };
    // "$(<file)" is what stands in the file.
    if (!words.length) return both(state, input);
    const body = functions.get(name);
    if (body) return callFunction(body, rest, input, state, frame);
    if (programs > 1) {
      // Any of them may be the program; the rest are its words.
      const ways = Array.from({ length: programs }, (_, index) => carryOut(words.slice(index), 1, input, state, inner, frame));
      return { ok: merged(...ways.map(({ ok }) => ok)), failed: merged(...ways.map(({ failed }) => failed)), output: [UNKNOWN] };
    }
    if (name === 'eval' || name === 'trap') {
      const given = rest.join(name === 'eval' ? ' ' : '\n');
      // A script of the project, which may be run as well.
      return given === UNKNOWN ? both({ ...state, isSourced: true }, [UNKNOWN]) : visitText(given, state, frame);
    }
    if (SHELLS.has(name)) return both(state, runShell(rest, input, inner, frame));
    if (name === 'find') startForFound(rest, state, inner, frame);
    if (CARRIERS.has(name) && !(name === 'command' && /^-[vV]/.test(rest[0] ?? ''))) {
      let at = 0;
      while (/^-|^\w+=|^[\d.]+[smhd]?$/.test(rest[at] ?? '')) at += TAKES[name]?.test(rest[at]!) ? 2 : 1;
      const carried = [...rest.slice(at), ...(name === 'xargs' ? (input.length ? input.flatMap((value) => value.split(/\s+/)) : [UNKNOWN]) : [])];
      if (!carried.length) return both(state);
      const isWhole = rest.some((word) => /^-\w*[0Iid]|^--(?:null|delim|replace)/.test(word));
      const sign = rest[rest.indexOf('-I') + 1 || rest.length] ?? '{}';
      divides ||= name === 'xargs' && !isWhole;
      runsNames ||= name === 'xargs' && holdsNames(rest.slice(at), sign);
      note({ words: carried, programs: 1, folders: state.folders, files: [], written: [], input: [], isAlone: frame.isAlone });
      const outcome = carryOut(carried, 1, input, state, inner, { ...frame, depth: frame.depth + 1 });
      return /^(?:builtin|command|time)$/.test(name) ? outcome : both(state, outcome.output);
    }
    if (DECLARERS.has(name)) {
      // One name for another.
      if (name !== 'export' && rest.some((word) => /^-\w*n/.test(word))) throw new Unreadable();
      const entries = rest.flatMap((word) => {
        const found = /^(\w+)\+?=(.*)$/s.exec(word);
        return found ? [[found[1]!, [found[2]!]] as const] : [];
      });
      const after = withVariables(state, entries);
      if (name !== 'export') return both(after);
      const names = rest.map((word) => word.replace(/\+?=.*/s, ''));
      // Under "NAME=" stands what programs find.
      return both(
        withVariables(
          after,
          names.map((each) => [`${each}=`, after.variables.get(each)?.map((value) => `${each}=${value}`) ?? []]),
        ),
      );
    }
    switch (name) {
      case 'cd':
      case 'chdir':
      case 'pushd':
      case 'popd':
        return changeFolder(words, state);
      case 'exit':
      case 'return':
      case 'break':
      case 'continue':
        return { ok: null, failed: null, output: [] };
      case 'mkdir':
        return both({ ...state, made: unique([...state.made, ...rest]) });
      case 'rm':
      case 'rmdir':
      case 'mv':
        return both({ ...state, isMoved: true }, []);
      case 'unset':
        return both(
          withVariables(
            state,
            rest.flatMap((each) => [[each, ['']] as const, [`${each}()`, ['']] as const]),
          ),
        );
      case 'read':
      case 'mapfile':
      case 'readarray':
      case 'getopts': {
        const names = rest.filter((word) => /^[A-Za-z_]\w*$/.test(word));
        return both(
          withVariables(
            state,
            (names.length ? names : ['REPLY']).map((each) => [each, input.length ? input.flatMap((value) => [value, ...value.split(/\s+/)]) : ['']] as const),
          ),
        );
      }
      case 'set': {
        const at = rest.indexOf('--');
        const given = at < 0 ? [] : rest.slice(at + 1);
        return both(given.length ? withVariables(state, [['@', given], ['*', given], ...given.map((_, index) => [String(index + 1), given] as const)]) : state);
      }
      case '.':
      case 'source':
        return both({ ...state, isSourced: true });
      case 'shopt':
        if (rest.includes('expand_aliases')) throw new Unreadable();
        return both(state);
    }
    const to = name === 'printf' && rest[0] === '-v' ? rest[1] : undefined;
    if (to) return both(withVariables(state, [[to, printed(['printf', ...rest.slice(2)], 1, input, places)]]));
    return both(state, printed(words, programs, input, places));
  }

  function visit(node: SyntaxNode, state: State, frame: Frame): Outcome {
    const apart = (child: SyntaxNode, given = frame): Outcome => {
      const { output } = visit(child, state, given);
      return { ok: state, failed: state, output };
    };
    const named = (words: Values): void =>
      note({ words: [], programs: 0, folders: state.folders, files: words.filter(isKnown), written: [], input: [], isAlone: frame.isAlone });
    switch (node.type) {
      case 'Command':
        return visitCommand(node, state, frame);
      case 'Statement':
        return node.background ? apart(node.command) : visit(node.command, state, frame);
      case 'CompoundList':
        return visitAll(node.commands, state, frame);
      case 'BraceGroup':
        return visit(node.body, state, frame);
      case 'Subshell':
        return apart(node.body);
      case 'Coproc':
        return apart(node.body, { ...frame, isAlone: false });
      case 'Pipeline': {
        if (node.commands.length === 1) return visit(node.commands[0] as CommandNode, state, frame);
        let input = frame.input;
        for (const command of node.commands) input = visit(command, state, { ...frame, input, isAlone: false }).output;
        return { ok: state, failed: state, output: input };
      }
      case 'AndOr': {
        let outcome = visit(node.commands[0]!, state, frame);
        for (const [index, operator] of node.operators.entries()) {
          const goesOn = operator === '&&' ? outcome.ok : outcome.failed;
          const next = visit(node.commands[index + 1]!, goesOn ?? merged(outcome.ok, outcome.failed) ?? state, frame);
          const output = outcome.output.length && next.output.length ? [UNKNOWN] : [...outcome.output, ...next.output];
          // What can't be reached is looked at all the same, and changes nothing.
          if (!goesOn) outcome = { ...outcome, output };
          else if (operator === '&&') outcome = { ok: next.ok, failed: merged(outcome.failed, next.failed), output };
          else outcome = { ok: merged(outcome.ok, next.ok), failed: next.failed, output };
        }
        return outcome;
      }
      case 'Redirected': {
        const read = reader(state, frame);
        const { files, written, input } = redirected(node.redirects, read);
        note({ words: [], programs: 0, folders: state.folders, files, written, input, isAlone: frame.isAlone });
        return visit(node.command, read.state(), input.length ? { ...frame, input } : frame);
      }
      case 'If': {
        const ways: Outcome[] = [];
        let clause = visit(node.clause, state, frame);
        ways.push(visit(node.then, clause.ok ?? state, frame));
        for (const each of node.elif) {
          clause = visit(each.clause, clause.failed ?? state, frame);
          ways.push(visit(each.then, clause.ok ?? state, frame));
        }
        if (node.else) ways.push(visit(node.else, clause.failed ?? state, frame));
        else ways.push({ ok: clause.failed, failed: null, output: [] });
        const outputs = ways.flatMap(({ output }) => output);
        return { ok: merged(...ways.map(({ ok }) => ok)), failed: merged(...ways.map(({ failed }) => failed)), output: unique(outputs) };
      }
      case 'While':
        return visitLoop(state, (before) => {
          const clause = visit(node.clause, before, frame);
          return visit(node.body, (node.kind === 'while' ? clause.ok : clause.failed) ?? before, frame);
        });
      case 'For':
      case 'Select': {
        const read = reader(state, frame);
        const values = node.wordlist ? node.wordlist.flatMap(read.words) : read.known.variable('@');
        named(values);
        const name = node.name.value;
        return visitLoop(read.state(), (before) => visit(node.body, { ...before, variables: new Map(before.variables).set(name, unique(values)) }, frame));
      }
      case 'ArithmeticFor': {
        const read = reader(state, frame);
        for (const part of [node.initialize, node.test, node.update]) if (part) runIn(part, read.known);
        return visitLoop(read.state(), (before) => visit(node.body, before, frame));
      }
      case 'Case': {
        const read = reader(state, frame);
        named(read.words(node.word));
        const ways = node.items.map((item) => visit(item.body, read.state(), frame));
        return {
          ok: merged(read.state(), ...ways.map(({ ok }) => ok)),
          failed: merged(...ways.map(({ failed }) => failed)),
          output: unique(ways.flatMap(({ output }) => output)),
        };
      }
      case 'Function':
        functions.set(node.name.value, node.body);
        return { ok: withVariables(state, [[`${node.name.value}()`, ['defined']]]), failed: null, output: [] };
      case 'TestCommand': {
        const read = reader(state, frame);
        const look = (child: SyntaxNode): void => (child.type === 'Word' ? named(read.words(child)) : forEachChild(child, look));
        look(node.expression);
        return { ok: read.state(), failed: read.state(), output: [] };
      }
      case 'ArithmeticCommand': {
        const read = reader(state, frame);
        runWithin(node, read.known);
        return { ok: read.state(), failed: read.state(), output: [] };
      }
    }
    throw new Unreadable();
  }

  if (SIGNS.test(text)) return null;
  try {
    const start: State = { variables: new Map(), folders: [world.directory], isSourced: false, made: [], isMoved: false };
    visitScript(parse(text), start, { input: [], isAlone: true, depth: 0 });
    return [...steps.values()].map((step) => (divides || runsNames ? { ...step, divides, runsNames } : step));
  } catch (error) {
    if (error instanceof Unreadable || error instanceof RangeError) return null;
    throw error;
  }
}
