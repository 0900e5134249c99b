/**
 * Which commands are asked for in every mode: they take away what can't be brought back, hand something out, or change the computer
 * itself. Harmless programs pass, those below are judged by what they are told, and all others may only look.
 */
import { containers } from './containers';
import { dropsData, onlyAsks } from './databases';
import { TOKEN, UNKNOWN } from './expand';
import { isHarmless, onlyLooks, PACKAGES, TOOLS } from './harmless';
import { readCommand } from './read';
import { isLed, programIn, SSH } from './runners';
import { isHere, isUnknown, type Judge, plain, runsScript, SENDERS } from './sends';
import { nameOf } from './windows';

/** Several names may share one. */
const judges = (all: Record<string, Judge>) => new Map(Object.entries(all).flatMap(([names, judge]) => names.split(' ').map((name) => [name, judge] as const)));

/** Short options, long ones (which git knows by their beginnings, too), and other words. */
const any =
  (letters: string, options: string, words = /(?!)/) =>
  (args: readonly string[]) =>
    args.some((word) => {
      if (words.test(word)) return true;
      if (!word.startsWith('--')) return letters !== '' && new RegExp(`^-[A-Za-z]*[${letters}]`).test(word);
      const name = word.slice(2).split('=', 1)[0]!;
      return name !== '' && options.split(' ').some((option) => option.startsWith(name));
    });
const first = (words: RegExp) => (args: readonly string[]) => words.test(plain(args)[0] ?? '');
const takesOut = first(/^(?:autoremove|clear|deinit|delete|drop|expire|migrate|prune|purge|remove|rm|uninstall)$/);
/** What stands anywhere among the words, divided by blanks. */
const told = (text: RegExp) => (args: readonly string[]) => text.test(` ${args.join(' ')} `);

/** Commands of git that lose nothing, or only what Undo brings back. */
const GIT_SAFE =
  'add am annotate bisect blame bundle cat-file check-attr check-ignore cherry cherry-pick commit commit-graph count-objects describe diff diff-files ' +
  'diff-index diff-tree for-each-ref format-patch fsck hash-object help init log ls-files ls-tree merge merge-base merge-tree mergetool mv name-rev ' +
  'range-diff rebase rerere restore rev-list rev-parse revert rm shortlog show show-branch show-ref sparse-checkout status stripspace update-index var ' +
  'verify-commit verify-tag version whatchanged write-tree';
/** They lose history, or lead it to somebody else. */
const LOSING_SETTING = /^(?:gc|include\w*|url)\.|^(?:branch|remote)\..*(?:push|mirror|prune|remote|url)|\.\w*proxy\b/i;
/** "git config --global user.name" and "--global --get user.name" only tell it. */
const tellsSetting = (args: readonly string[]) =>
  told(/ (?:--(?:get|list)\S*|-l) |^ (?:-\S+ )*(?:get|list) /)(args) || (plain(args).length === 1 && !told(/ (?:-e|--(?:e|unset|rem|ren)\S*) /)(args));

/** Those that may lose more. All others are unknown: an alias may hide anything. */
const GIT = judges({
  [GIT_SAFE]: () => false,
  apply: any('', 'unsafe-paths'),
  'archive clone difftool grep ls-remote': any('Oux', 'exec extcmd open upload-pack'),
  branch: any('DMCf', 'force', /^-\w*(?:dr|rd)/),
  checkout: (args) => args[0] === '--' || any('fB', 'force')(args),
  'switch worktree': any('fBC', 'force force-create discard-changes'),
  clean: (args) => !told(/ (?:-\w*n\w*|--dry-run) /)(args) || !args.every((word) => /^(?:-[ndfxXq]+|--dry-run|[^-].*)$/s.test(word)),
  config: (args) => any('', 'global system', LOSING_SETTING)(args) && !tellsSetting(args),
  'fetch pull': any('fP', 'force upload-pack', /^\+|\*:|^--prune-t/),
  'gc reset': any('', 'hard merge keep prune'),
  'lfs notes reflog stash submodule': (args) => takesOut(args) || told(/ push .*:\/\//)(args),
  // Maintenance has the system start git every hour.
  'maintenance remote': first(/^(?:add|register|remove|rm|set-url|start|stop|unregister)$/),
  // An address is none of the project's own places, and from some the web gets it.
  push: (args) =>
    any(
      'fd',
      'force force-with-lease mirror prune delete repo',
      new RegExp(`^[+:${UNKNOWN}]|(?:^|[:/])(?:azure|dokku|gh-pages|heroku|live|prod(?:uction)?)$`),
    )(args) || told(/^ (?:(?:-o|--push-option) \S+ |-(?!o |-push-option )\S+ )*[^- ]\S*:/)(args),
  'symbolic-ref': (args) => any('d', 'delete')(args) || plain(args).length > 1,
  tag: any('df', 'delete force'),
});

/** Options before the command, without those that have a value; any other may lead git elsewhere. */
const git: Judge = (args, _, isCertain) => {
  let at = 0;
  for (; args[at]?.startsWith('-'); at++) {
    if (args[at] === '-c' && LOSING_SETTING.test(args[at + 1] ?? '')) return true;
    if (/^(?:-[cC]|--git-dir|--work-tree)$/.test(args[at]!)) at++;
    else if (!/^(?:-[Ppvh]|--(?:no-pager|paginate|version|help|no-optional-locks|literal-pathspecs|(?:git-dir|work-tree)=.*))$/s.test(args[at]!))
      return isCertain;
  }
  return at < args.length && (GIT.get(args[at]!)?.(args.slice(at + 1), [], true) ?? isCertain);
};

/** How tools call it when others get something, or when something is gone afterwards: "uploadArchives", but no "UploadTest". */
const ENDS =
  /^(?:\S*[:=]|[\w-]*[-.])?(?:delete|deploy|destroy|drop|jib|(?:un)?publish(?!.*local)\w*|purge|push|release:\w+|secrets|sonar|submit|tunnel|upload|yank)(?:[-:].*)?$/i;
const ends = (word: string) => ENDS.test(/^[a-z:]/.test(word) ? word.replace(/[A-Z]/g, '-$&') : word);
/** A database goes back to an earlier form, without what was added since. */
const takesBack = told(
  /\b(?:db|database|ecto|migrat\w*|schema)[\s:._-]+(?:[a-z\d]+[\s:._-]+){0,3}(?:down(?:-to)?|downgrade|drop|fresh|load|loss|redo|refresh|replant|reset|revert|rollback|setup|truncate_all|undo|wipe|zero)(?!\w)|\b(?:downgrade|(?:delete|destroy)_all|flush|(?:drop|reset|wipe)[-_:]?(?:all|db|database)|VERSION=0|update 0)(?!\w)/i,
);
const tool = (args: readonly string[]) => takesBack(args) || ((args[0] === 'release' || args.some(ends)) && !told(/ --dry-run (?!.*dry-run)/)(args));

/** Settings that every later command obeys, also in other projects: all but looking at them asks. */
const setsUp = told(
  /^ (?:-\S+ )*(?:access|c|config|deprecate|dist-tag|hook|org|owner|profile|set|team|token) (?:-\S+ )*(?!-|get(?!.*_auth)|info|list|ls |path|show|version)\S/,
);
/** A package's name tells whose it is; an address may give something else each time. What else gets one looks names up there, or visits a page. */
const isFromAddress = told(
  /^ (?:-\S+ |add |exec |run )*(?:(?:add|i|install) (?:.* )?(?<! -[cfi] | --\S*(?:links|registry|source|url) ))?(?:(?:[\w.-]+@)?(?:gist|git\+\w+|github|https?):|(?<! -[er] | run )[\w-]+\/[\w-]+ )/,
);
/** Takes away programs that every project uses. */
const uninstalls = told(
  / (?:--?g(?:lobal)?|env|global|self|tool|toolchain) (?:\S+ )*(?:remove|rm|uninstall\S*) | (?:remove|rm|uninstall) (?:\S+ )*--?g(?:lobal)? /,
);
const manager = (args: readonly string[]) => tool(args) || setsUp(args) || isFromAddress(args) || uninstalls(args);

/** They run what they read. */
export const INTERPRETERS = /^(?:\.|source|(?:ba|c|da|fi|k|tc|z)?sh|bun|deno|java|lua|node|perl|php|powershell|pwsh|py|python[\d.]*|ruby|tclsh|tsx)$/;
/** "curl address | sh" runs what nobody has seen. The input stands last; a script or a text of its own would only read it. */
const runsUnseen = (args: readonly string[], input: readonly string[]) =>
  args[0] === TOKEN ||
  (isUnknown([...args, ...input].at(-1) ?? '') && (args.includes('-s') || [...args, ...input].slice(0, -1).every((word) => word.startsWith('-'))));

/** Programs from the system's own collection, by their names. */
const INSTALLS = /^(?:-\w+ )*(?:apt|apt-get|dnf|yum|zypper) (?:-\w+ )*(?:install|update)(?: [\w.+-]+)*$/;
/** What commands on another computer may be: no Undo reaches there. */
const READS =
  /^(?:(?:ba)?sh -s|cat|cd|date(?! -s)|df|du|echo|find(?!.* -(?:delete|exec|fprint|ok))|free|grep|head|id|journalctl(?!.* --vac)|ls|nproc|ps|pwd|ss|stat|tail|uname|uptime|wc|which|who|whoami)(?: |$)/s;
const looksThere = (text: string) =>
  readCommand(text, 'posix')?.every(
    ({ written, redirects }) =>
      (READS.test(written.join(' ')) || (written[1] !== 'pull' && onlyLooks(written.slice(1)))) && !redirects.some(({ writes }) => writes),
  );

/** These are judged by what they are told. */
const PROGRAMS = judges({
  ...SENDERS,
  // All of a folder; on Windows every file of a kind, too.
  'del erase rd remove-item ri rm rmdir': any('', '', /^(?:-(?!(?:force|erroraction|filter|literalpath)$)\w*r\w*|--r[a-z]*|\/[sq]|(?:hk\w+|registry:):.*)$/i),
  'copy-item new-item ni set-item': any('', '', /^(?:hk\w+|registry:):/i),
  // What they unpack may lie anywhere, and "host:a.tar" on another computer.
  'bsdtar tar': told(/^ [a-z]*P| -[A-Za-z]*P| --absolute-n| [^-/ ][^/ ]*:/),
  unzip: any('', '', /^-[a-z]*:/i),
  dd: any('', '', /^of=\/dev\//),
  kill: (args) => args.lastIndexOf('-1') > 0,
  'killall pkill': any('uU', 'euid uid user'),
  // As the administrator, everything on the computer.
  'doas sudo': (args, _, isCertain) => isCertain && !INSTALLS.test(args.join(' ')),
  'saps start start-process': told(/ runas /i),
  crontab: (args, _, isCertain) => isCertain && !args.includes('-l'),
  'set-executionpolicy': (args) => !told(/ process /i)(args),
  git,
  'docker docker-compose podman': containers,
  ssh: (args, input, isCertain) =>
    isCertain &&
    (told(/^ (?:-\S+ (?:[^- ]\S* )?)*-\w*R|RemoteForward/)(args) ||
      args.some(isUnknown) ||
      ![` ${args.join(' ')}`.replace(new RegExp(`^${SSH} ?`), ''), ...input].every(looksThere)),
  'clickhouse-client duckdb mariadb mongosh mysql psql redis-cli sqlcmd sqlite3': (args, input) =>
    told(/\b(?:truncate\s+\w|flush(?:all|db)\b|shutdown nosave|drop(?:Database)?\(|(?:deleteMany|remove)\(\{\s*\})/i)([...args, ...input]),
  pg_restore: any('c', 'clean'),
  'dbmate migrate': told(/ (?:down|drop|rollback) /),
  'drizzle-kit prisma': takesBack,
  [TOOLS]: tool,
  [PACKAGES]: (args) => takesOut(args) || uninstalls(args),
  // They run what follows "e" or "|", and speak to others.
  'awk gawk sed': any('', '', /(?:^|;)(?:\d+|\$)?!?e\s|^s(\W).*\1\w*e\w*$|\/inet\d?\/|\bprint[^"]{0,200}\|&?\s*"(?!sort)|"\s*\|&?\s*getline/s),
  // It publishes into a folder.
  dotnet: (args) => tool(args.filter((word) => word !== 'publish')),
  'cargo gem pipx': (args) => manager(args) || /^uninstall/.test(args[0] ?? ''),
  'bunx conda npm npx pip pip3 pnpm poetry uv uvx yarn': manager,
  'bun deno': (args, input) => manager(args) || runsScript(args, input),
  go: told(/^ env .*-[uw] /),
  gpg: told(/ --(?:delete|export-secret|send-k)/),
  // To look into them is to take out the person's passwords.
  'bw keyring lpass op pass security': (_args, _input, isCertain) => isCertain,
});

/** They say or look for what they are given. All others may run the program that stands among their words, or within one. */
const TALKERS = /^(?:\w*grep|awk|cat|command -v|echo|export|gh|git(?! rebase)|jq|printf|rg|sed|tee|type|which|write-\w+) /;
/** An option by which others get something, whatever the program. */
const offers = told(/ --(?:deploy|push|record|share|upload)[ =]/);
/** They run the texts that they are given; what others get is a title, a question or another language, where "pass" is no program. */
const runsTexts = told(
  / (?:\S*[/=])?(?:(?:ba|c|da|fi|k|z)?sh|cmd|concurrently|env|eval|git|hyperfine|parallel|powershell|stdin|su|tmux|watch)(?:\.exe)? |^ (?:npm|npx|script) .*-(?:\w*c|-call) | --?[\w-]*(?:command|exec|pager|program)[= ]/,
);

/** What code in another language hands to the system: "system('git push -f')", "run(['git', 'push', '-f'])", "spawn('git', ['push', '-f'])". */
const CALLS =
  /(?:\b(?:(?:subprocess\.|child_process['"]\)\.|os\.)?(?:call|exec\w*|run)|check_call|check_output|cmd|getoutput|passthru|popen|shell_exec|spawn\w*|system2?)\s*\(|\bsystem\s)((?:\s*(?:(['"`])(?:(?!\2).){0,2000}\2|[,[\]]))+)/gis;
/** In one line, where no sentence begins with it: "sort --compress-program='curl -T - address'", "vim '+!npm publish'". */
const ORDERS = /(?:^|[!"'=`|;&<({%]|\b(?:exec|shell|spawn)\s)\s*((?:curl|docker|git|npm|npx|rm|rsync|scp|ssh|wget)\s[^"'`)}]+)/g;
/** In the languages of databases. */
const ESCAPES = /^\s*(?:[+\\:]!|\\[og]\s*\||\.(?:shell|system)\s|\.o(?:nce|utput)\s+['"]?\|)\s*(.+)$/gm;
/** With each text, whether it is a command for certain: much else can be called or run. */
const callsIn = (text: string) => [
  ...[...text.matchAll(CALLS)].map(([call, given]) => ({
    text: [...given!.matchAll(/(['"`])((?:(?!\1).)*)\1/gs)].map(([, , word]) => word).join(' '),
    isSure: text.includes('child_process') || !/^(?:call|cmd|exec(?:u\w*)?|run)\s*\((?!\[)/i.test(call),
  })),
  ...[...text.matchAll(ESCAPES)].map(([, command]) => ({ text: command!, isSure: true })),
  ...[...(text.includes('\n') ? '' : text).matchAll(ORDERS)].map(([, command]) => ({ text: command!, isSure: false })),
];

/** The commands of a text, and whether each stands where a shell reads one. */
function commandsIn(text: string) {
  const read = readCommand(text, 'posix');
  if (!read) return text.split(/&&|[;|\n]/).map((part) => ({ words: part.trim().split(/\s+/), isSure: false }));
  const own = [...text.matchAll(/([\w-]+)\s*\(\)/g)].map(([, name]) => name);
  return read.map(({ written }) => ({ words: written, isSure: !own.includes(written[0]) }));
}

/** An address elsewhere that is completed by what only the running shell knows: the start of a file, a line of it. */
const tells = (word: string) => /^https?:\/\/./i.test(word) && (isUnknown(word) || word.includes('*')) && !isHere(word);
/** Programs that were installed; all others that are named by a path are the project's own. */
const INSTALLED =
  /^(?:[a-z][\w.+-]*$|(?:[^./\\][^\\]*)?@|[a-z]:.*\.exe$|\/(?:.*\/)?s?bin\/|(?:.*[\\/])?(?:node_modules[\\/]\.|vendor[\\/]|\.?venv[\\/])bin[\\/])/i;
/** "uv run a.py", "start a.pdf" */
const OPENS_FILE = /(?:^| )(?:run|saps|start\S*) (?:.* )?[^ @]+\.(?!(?:bat|cmd|exe|sh)$)[a-z]\w*$/i;

/** `input` is text that the command reads; `isSure`: the words are a command also where no rule knows the program. */
export function losesForGood(words: readonly string[], input: readonly string[] = [], isSure = true): boolean {
  const at = programIn(words);
  const program = /\s/.test(words[at] ?? ' ') ? '' : words[at]!.replace(/^(?:jsr:|nixpkgs#|npm:)/, '');
  const name = nameOf(program);
  const rest = words.slice(at + 1);
  const asks = (word: string, index: number) => {
    const isCertain = index <= at;
    const args = words.slice(index + 1);
    if (/\s/.test(word)) return false;
    return (
      PROGRAMS.get(nameOf(word))?.(args, input, isCertain) || (isCertain && (args.some(tells) || (INTERPRETERS.test(nameOf(word)) && runsUnseen(args, input))))
    );
  };
  if (words.slice(0, at + 1).some(asks)) return true;
  const isStrange =
    INSTALLED.test(program) && !OPENS_FILE.test(words.slice(0, at + 1).join(' ')) && !PROGRAMS.has(name) && !INTERPRETERS.test(name) && !isHarmless(name);
  if (isSure && isStrange && !onlyLooks(rest)) return true;
  // "./deploy.sh", "python3 scripts/reset_db.py"
  const script = INTERPRETERS.test(name) ? rest.find((word) => !word.startsWith('-')) : program;
  if (/^[\w./\\-]*[./\\][\w./\\-]*$/.test(script ?? '') && tool([nameOf(script!).replace(/\.\w+$/, '')])) return true;
  const texts = [...words.slice(1), ...input];
  const runs = (order: string, isCommand: boolean) =>
    commandsIn(order.replace(/^--[\w-]+=/, '')).some((each) => losesForGood(each.words, [], each.isSure && isCommand));
  const calls = () => texts.flatMap(callsIn).some((call) => runs(call.text, call.isSure));
  if (TALKERS.test(`${name} ${rest[0]} `)) return name === 'awk' && calls();
  if (isLed(words) && !onlyLooks(rest) && !onlyAsks([...words.slice(at), ...input].join(' '))) return true;
  if (offers(rest)) return true;
  const areRun = runsTexts(words);
  return (
    words.some((word, index) => index > at && asks(word, index)) ||
    texts.some((text) => dropsData(text) || (areRun && /\s/.test(text) && runs(text, isSure))) ||
    calls()
  );
}
