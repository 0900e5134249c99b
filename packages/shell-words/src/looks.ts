import { programName, readCommand, type ShellCommand } from './read';
import { plainWindowsName } from './windows';

const names = (list: string) => new Set(list.split(' '));

/** Programs that never write and start nothing, whatever they are given. */
const READERS = names(
  ': b2sum basename bc cat cksum cmp column comm cut df diff dirname du echo egrep expand expr false fgrep fmt fold free grep groups head hexdump ' +
    'id jq locate ls md5sum mdfind nl nproc od paste pdfinfo printenv pwd readlink realpath rev seq sha1sum sha256sum sha512sum shasum sleep ' +
    'stat strings tac tail tr true type uname uptime wc which whoami zipinfo',
);
/** The same for PowerShell, where some of the names above stand for them. */
const WINDOWS_READERS = names(
  'cd chdir dir findstr gc gci get-childitem get-command get-content get-date get-item get-location get-process gi gl hostname measure-object ' +
    'out-string ps select-object select-string set-location sl sls test-path where write-host write-output',
);

type Judge = (args: readonly string[]) => boolean;

const HISTORY =
  /^-(?:\d+|[nU]\d*|[pusziwbRMC]|S.*|G.*|L.+)$|^--(?:stat|shortstat|numstat|summary|name-only|name-status|oneline|graph|all|branches|tags|remotes|decorate|cached|staged|patch|no-patch|no-color|color=never|word-diff|follow|reverse|merges|no-merges|first-parent|check|exit-code|quiet|raw|full-index|abbrev-commit|minimal|patience|histogram|no-ext-diff|no-textconv|no-renames|count|ignore-(?:all-space|space-change|blank-lines|space-at-eol|case)|(?:max-count|skip|since|until|after|before|author|committer|grep|format|pretty|date|decorate|diff-filter|unified|stat|word-diff|find-renames|abbrev|diff-algorithm)=.*|no-index|)$/s;
const NO_OPTION = /^$/;

/** Options that git takes for looking; all others may write a file or start a program. */
const GIT: Record<string, RegExp> = {
  '--version': NO_OPTION,
  blame: /^-(?:[wewlst]|[MCL].*)$|^--(?:date=.*|porcelain|line-porcelain|show-email)$/s,
  branch: /^-(?:[avr]+)$|^--(?:all|remotes|list|verbose|show-current|no-color|(?:sort|format|merged|no-merged|contains)=.*)$/s,
  'cat-file': /^-[pts]$/,
  config: /^-l$|^--(?:list|get|get-all|get-regexp|local|global|system|show-origin|show-scope|name-only)$/,
  describe: /^--(?:tags|always|all|long|exact-match|abbrev=\d+|match=.*)$/s,
  diff: HISTORY,
  grep: /^-(?:[ABC]?\d+|[ABCceEFHhIilLnPqvwWpz]+)$|^--(?:cached|untracked|count|heading|break|name-only|files-with-matches|and|or|not|)$/,
  log: HISTORY,
  'ls-files': /^-(?:[cdmosuz]+)$|^--(?:cached|deleted|modified|others|stage|exclude-standard|full-name|error-unmatch|)$/,
  'ls-tree': /^-(?:[rtdlz]+)$|^--(?:name-only|full-tree|full-name|long)$/,
  'merge-base': /^--(?:all|is-ancestor|fork-point|octopus)$/,
  reflog: HISTORY,
  remote: /^(?:-v|--verbose)$/,
  'rev-list': HISTORY,
  'rev-parse': /^--(?:short(?:=\d+)?|abbrev-ref|verify|quiet|symbolic-full-name|show-toplevel|show-prefix|show-cdup|git-dir|is-inside-work-tree|all)$/,
  shortlog: /^-[snec]+$|^--(?:summary|numbered|email|all|no-merges|(?:since|until)=.*)$/s,
  show: HISTORY,
  'show-ref': /^--(?:heads|tags|head|hash)$/,
  stash: HISTORY,
  status:
    /^-(?:[sbvz]+|u(?:no|normal|all)?)$|^--(?:short|branch|long|verbose|show-stash|ahead-behind|no-ahead-behind|no-renames|(?:porcelain|untracked-files|ignored)(?:=.*)?|)$/s,
  tag: /^(?:-l|-n\d*|--list|--(?:sort|contains|merged|points-at|format)=.*)$/s,
  worktree: /^--porcelain$/,
};

/** What may stand beside the options of those that also change something. */
const GIT_NAMES: Record<string, (names: string[], options: string[]) => boolean> = {
  // A name alone makes a new branch, or a tag.
  branch: (given, options) => !given.length || options.includes('--list'),
  config: (given, options) => options.some((option) => option.startsWith('--get')) || (given.length <= 1 && given.every((name) => name.includes('.'))),
  reflog: ([command]) => !command || command === 'show',
  remote: ([command], options) => !command || (command === 'get-url' && !options.length),
  // Its list may merge anew, with programs that the settings name.
  stash: ([command], options) => command === 'show' || (command === 'list' && !options.length),
  tag: (given, options) => !given.length || options.some((option) => /^(?:-l|--list)$/.test(option)),
  worktree: ([command]) => command === 'list',
};

function gitLooks(args: readonly string[]): boolean {
  const [command = '', ...given] = args.slice(args[0] === '--no-pager' ? 1 : 0);
  if (!Object.hasOwn(GIT, command)) return false;
  const paths = given.indexOf('--');
  const said = paths < 0 ? given : given.slice(0, paths);
  const options = said.filter((word) => word.startsWith('-'));
  const rest = said.filter((word) => !word.startsWith('-'));
  if (Object.hasOwn(GIT_NAMES, command) && !GIT_NAMES[command]!(rest, options)) return false;
  // "%G" has a signature checked, by a program that the settings name.
  return options.every((option) => GIT[command]!.test(option) && !option.includes('%G'));
}

const isOption = (word: string) => word.startsWith('-');
/** Only these options, and so many other words at most. */
const only =
  (options: RegExp, most = Number.POSITIVE_INFINITY): Judge =>
  (args) =>
    args.every((word) => !isOption(word) || options.test(word)) && args.filter((word) => !isOption(word)).length <= most;
/** No word like this. */
const without =
  (harmful: RegExp): Judge =>
  (args) =>
    !args.some((word) => harmful.test(word));

const SED_PLACE = String.raw`(?:\d+|\$|/(?:[^/\\\n]|\\[^\n])+/)`;
const SED_STEP = String.raw`(?:${SED_PLACE}(?:,${SED_PLACE})?)?\s*!?\s*(?:[dpq=]|s([/|#,])(?:(?!\1)[^\\\n]|\\[^\n])*\1(?:(?!\1)[^\\\n]|\\[^\n])*\1[gpI\d]*)`;
const SED_STEPS = new RegExp(`^\\s*${SED_STEP}(?:\\s*;\\s*${SED_STEP.replaceAll('\\1', '\\2')})?\\s*;?\\s*$`);

/** Its own programs may write files and start others: by ">" after "print", "|", and a few names. */
function awkLooks(args: readonly string[]): boolean {
  let at = 0;
  while (/^-[Fv]/.test(args[at] ?? '')) at += args[at]!.length > 2 ? 1 : 2;
  const program = args[at] ?? '-';
  return !isOption(program) && !/\bsystem\b|getline|ARG[CV]|@|print[\s\S]*>/.test(program) && !program.replaceAll('||', '').includes('|');
}

const isReader = (program: string | undefined) => program !== undefined && READERS.has(programName(program));

function findLooks(args: readonly string[]): boolean {
  const starts = args.flatMap((word, index) => (word === '-exec' ? [args[index + 1]] : []));
  return starts.every(isReader) && without(/^-(?:execdir|ok|delete|fprint|fls)/)(args);
}

/** Its "e" may also mean what programs were started with, keys of tool servers among it: that depends on all that stands beside it. */
const PROCESSES =
  /^(?:-?[afjluwx]+|-[eA][fFlw]*|(?:-?[afjluwx]*|-[eA]f?)o [\w,%=]+|-[pCuU] [\w,%=]+)?(?: -(?:[opCuU] [\w,%=]+|ww?)| --(?:sort=[\w,%+-]+|no-headers|forest))*$/;

/** Programs that only look with some of their options or words. */
const LOOKERS: Record<string, Judge> = {
  // "-v" works out what stands in its word.
  '[': without(/^-[vR]$/),
  awk: awkLooks,
  cd: () => true,
  command: ([option]) => option === '-v' || option === '-V',
  date: (args) =>
    args.every((word, index) => /^(?:\+|-(?:[uIR]|d.*|Iseconds)$|--(?:date|iso|utc|rfc))/.test(word) || /^(?:-d|--date)$/.test(args[index - 1] ?? '')),
  env: only(NO_OPTION, 0),
  file: only(/^-(?:[bhiLNrsz0]+|-mime(?:-type|-encoding)?|-brief|-dereference)$/),
  find: findLooks,
  git: gitLooks,
  hostname: only(/^-[AIfis]$/, 0),
  lsof: without(/^-\w*D/),
  pdftotext: (args) => args.length > 1 && args.at(-1) === '-',
  printf: ([format = '-']) => !isOption(format),
  ps: (args) => PROCESSES.test(args.join(' ')) && !args.join().includes('environ'),
  rg: without(/^--(?:pre|hostname-bin)(?:=|$)/),
  sed: (args) => {
    const given = args.filter((_, index) => args[index - 1] === '-e');
    const scripts = given.length ? given : [args.find((word) => !isOption(word)) ?? ''];
    return args.every((word) => !isOption(word) || /^-(?:[nErsuz]+|e)$/.test(word)) && scripts.every((script) => SED_STEPS.test(script));
  },
  sort: only(/^-(?:[bcCdfghiMmnrRsuVz]*(?:[kt].*)?|-(?:reverse|numeric-sort|human-numeric-sort|version-sort|unique|ignore-case|(?:key|field-separator)=.*))$/),
  // A name with ":" would be another computer's.
  tar: (args) => /^-?[jJzv]*t[jJzvf]*$/.test(args[0] ?? '') && !args.slice(1).some((word) => isOption(word) || /[:*?[{]/.test(word)),
  test: without(/^-[vR]$/),
  tree: without(/^-[A-Za-z]*[oR]|^--output/),
  uniq: only(/^-[cdDiuz]+$|^--(?:count|repeated|unique|ignore-case)$/, 1),
  unzip: ([option = '', ...rest]) => /^-(?:[lvtpZ]|Z1|lv)$/.test(option) && !rest.some(isOption),
  xargs: (args) => {
    let at = 0;
    while (isOption(args[at] ?? '')) {
      if (!/^-(?:[0rt]+|[nLPIds].*)$/.test(args[at]!)) return false;
      at += /^-[nLPIds]$/.test(args[at]!) ? 2 : 1;
    }
    return isReader(args[at]);
  },
  xxd: only(/^-(?:[bgiupclse]+\d*)$/, 1),
  ...Object.fromEntries(['node', 'npm'].map((program) => [program, (args: readonly string[]) => /^(?:--version|-v)$/.test(args.join(' '))])),
  ...Object.fromEntries(['python', 'python3'].map((program) => [program, (args: readonly string[]) => /^(?:--version|-V)$/.test(args.join(' '))])),
};

/** A word that becomes names of files and never an option: "src/*.ts", "~/x", "$HOME/x". */
const NAMES_ONLY = /^(?:[\w./]|~(?:\/|$)|\$HOME(?:\/|$))[^$`]*$/;

/**
 * Whether a command only looks at things, as far as its text tells. Git still starts what a repository's settings name:
 * whoever runs it must switch that off.
 */
export function isLook({ words, written, sets, redirects }: ShellCommand, isWindows = process.platform === 'win32'): boolean {
  if (redirects.some(({ writes }) => writes)) return false;
  const [program, ...rest] = words;
  if (program === undefined) return !isWindows || !sets.length;
  if (program === null || sets.length) return false;
  const name = isWindows ? plainWindowsName([program]) : programName(program);
  if (isWindows) {
    // That shell makes no options of a pattern: programs get it as it stands.
    const args = rest.map((word, index) => word ?? (/^[\w .\\/:*?-]+$/.test(written[index + 1]!) ? written[index + 1]! : null));
    if (args.includes(null)) return false;
    return READERS.has(name) || WINDOWS_READERS.has(name) || (/^(?:git|rg|node|python)$/.test(name) && LOOKERS[name]!(args as string[]));
  }
  if (READERS.has(name)) return true;
  if (!Object.hasOwn(LOOKERS, name)) return false;
  const paths = rest.indexOf('--');
  const args = rest.map((word, index) => word ?? (NAMES_ONLY.test(written[index + 1]!) || (paths >= 0 && index > paths) ? written[index + 1]! : null));
  const unknown = args.indexOf(null);
  // After the first word that is no option, these take none.
  if (unknown >= 0 && name !== 'awk' && name !== 'printf') return false;
  return LOOKERS[name]!((unknown < 0 ? args : args.slice(0, unknown)) as string[]);
}

/** Options that take the next word, for programs that look for a pattern. */
const SEARCHERS: Record<string, RegExp> = {
  ...Object.fromEntries(['grep', 'egrep', 'fgrep'].map((program) => [program, /^-\w*[ABCdDm]$/])),
  rg: /^-\w*[ABCdEgjmMrtT]$/,
};

/** Which of a command's words is a pattern or a small program that names no file, however much it looks like a path; -1 for none. */
export function patternIn([program = '', ...args]: readonly string[]): number {
  const name = programName(program);
  if (name === 'sed' || name === 'awk') {
    const at = args.findIndex((word, index) => !isOption(word) && !/^-[Fv]$/.test(args[index - 1] ?? ''));
    return at >= 0 && LOOKERS[name]!(args) ? at + 1 : -1;
  }
  const takes = Object.hasOwn(SEARCHERS, name) ? SEARCHERS[name]! : null;
  // Given by an option, or from a file: then every other word may be a place.
  if (!takes || args.some((word) => /^-\w*[ef]|^--(?:$|reg|file|type-list)/.test(word))) return -1;
  return args.findIndex((word, index) => !isOption(word) && !takes.test(args[index - 1] ?? '')) + 1 || -1;
}

/** Whether a whole text only looks: known programs with known options, and nothing that could make others of them. */
export function onlyLooks(text: string, shell: 'posix' | 'windows' = process.platform === 'win32' ? 'windows' : 'posix'): boolean {
  const reading = readCommand(text, shell);
  return reading.ok && reading.plain && reading.commands.length > 0 && reading.commands.every((command) => isLook(command, shell === 'windows'));
}
