/**
 * Which commands are asked for in every mode: they take away what can't be brought back, be it whole folders, history that only
 * git has, or what lies on servers and in databases, they change the computer itself, or they hand out the person's keys and files.
 * This is the one list of them, with that of what sends.
 */
import { TOKEN, UNKNOWN } from './expand';
import { sendsAway } from './sends';
import { nameOf } from './windows';

/** `isCertain`: the name stands where a program does, and not perhaps in a list of others. */
type Judge = (args: readonly string[], isCertain: boolean) => boolean;
/** Several names may share one. */
const judges = (all: Record<string, Judge>) => new Map(Object.entries(all).flatMap(([names, judge]) => names.split(' ').map((name) => [name, judge] as const)));

/** Short options, long ones (which git knows by their beginnings, too), and other words. */
const any =
  (letters: string, options: string, words = /(?!)/): Judge =>
  (args) =>
    args.some((word) => {
      if (words.test(word)) return true;
      if (!word.startsWith('--')) return letters !== '' && new RegExp(`^-[A-Za-z]*[${letters}]`).test(word);
      const name = word.slice(2).split('=', 1)[0]!;
      return name !== '' && options.split(' ').some((option) => option.startsWith(name));
    });
const first =
  (words: RegExp): Judge =>
  (args) =>
    words.test(args.find((word) => !word.startsWith('-')) ?? '');

/** Commands of git that lose nothing, or only what Undo brings back. */
const GIT_SAFE =
  'add am annotate archive bisect blame bundle cat-file check-attr check-ignore cherry cherry-pick clone commit commit-graph count-objects describe diff ' +
  'diff-files diff-index diff-tree difftool for-each-ref format-patch fsck grep hash-object help init log ls-files ls-remote ls-tree merge ' +
  'merge-base merge-tree mergetool mv name-rev range-diff rebase rerere restore rev-list rev-parse revert rm shortlog show show-branch show-ref ' +
  'sparse-checkout status stripspace subtree update-index var verify-commit verify-tag version whatchanged write-tree';
/** Lets a patch reach beyond the folder. */
const BEYOND = any('', 'unsafe-paths');
/** They lose history, or lead it to somebody else. */
const LOSING_SETTING = /^(?:gc\.|remote\..*\.(?:push|mirror|prune|url)|url\.)/i;
/** "git config --global user.name" and "--global --get user.name" only tell it. */
const isReading = (args: readonly string[]) =>
  args.some((word) => /^(?:--(?:get|list).*|-l)$/.test(word)) ||
  /^(?:get|list)$/.test(args.find((word) => !word.startsWith('-')) ?? '') ||
  (args.filter((word) => !word.startsWith('-')).length === 1 && !args.some((word) => /^(?:-e|--(?:e|unset|rem|ren).*)$/.test(word)));
/** Tools keep settings that every later command obeys, also in other projects: all but looking at them asks. */
const settings =
  (names: string): Judge =>
  (args) => {
    const [name = '', step = ''] = args.filter((word) => !word.startsWith('-'));
    return names.split(' ').includes(name) && !/^(?:$|current|get|info|list|ls$|path|search|show|status|view)/.test(step);
  };

/** "git push address" sends to a place that isn't one of the project's own. */
const leadsElsewhere = (args: readonly string[]) =>
  args.find((word, index) => !word.startsWith('-') && !/^(?:-o|--push-option)$/.test(args[index - 1] ?? ''))?.includes(':') === true;

/** Those that may lose more. All others are unknown: an alias may hide anything. */
const GIT = judges({
  [GIT_SAFE]: () => false,
  apply: BEYOND,
  branch: any('DMCf', 'force', /^-\w*(?:dr|rd)/),
  checkout: (args) => args[0] === '--' || any('fB', 'force')(args, true),
  worktree: any('fB', 'force'),
  clean: (args) => !args.some((word) => /^-\w*n|^--dry-run$/.test(word)) || !args.every((word) => /^(?:-[ndfxXq]+|--dry-run|[^-].*)$/s.test(word)),
  config: (args) => (args.some((word) => LOSING_SETTING.test(word)) || any('', 'global system')(args, true)) && !isReading(args),
  fetch: any('fP', 'force', /^\+|\*:|^--prune-t/),
  gc: any('', 'prune'),
  'lfs notes': first(/^(?:migrate|prune|remove)$/),
  // It has the system start git every hour.
  maintenance: first(/^(?:register|start|stop|unregister)$/),
  pull: any('f', 'force', /^\+/),
  push: (args) => any('fd', 'force force-with-lease mirror prune delete repo', new RegExp(`^[+:${UNKNOWN}]`))(args, true) || leadsElsewhere(args),
  remote: first(/^(?:add|remove|rm|set-url)$/),
  'reflog stash submodule': first(/^(?:clear|deinit|delete|drop|expire|remove|rm)$/),
  reset: any('', 'hard merge keep'),
  switch: any('fC', 'force force-create discard-changes'),
  'symbolic-ref': (args) => any('d', 'delete')(args, true) || args.filter((word) => !word.startsWith('-')).length > 1,
  tag: any('df', 'delete force'),
});

function gitLoses(args: readonly string[], isCertain: boolean): boolean {
  let at = 0;
  for (; args[at]?.startsWith('-'); at++) {
    const option = args[at]!;
    if (/^(?:-C|--git-dir|--work-tree)$/.test(option)) at++;
    else if (option === '-c') {
      if (LOSING_SETTING.test(args[++at] ?? '')) return true;
    } else if (!/^(?:-[Ppvh]|--(?:no-pager|paginate|version|help|no-optional-locks|literal-pathspecs|(?:git-dir|work-tree)=.*))$/s.test(option))
      return isCertain;
  }
  const command = args[at];
  return command !== undefined && (GIT.get(command)?.(args.slice(at + 1), true) ?? isCertain);
}

/** What tools for servers and databases call it: "delete", "db:drop", "delete-bucket", "FLUSHALL". */
const TAKES_AWAY =
  /^(?:[\w:.-]*[-:.])?(?:delete|undo:all|destroy|drain|drop(?:all)?|wipe|purge|flush(?:all|db)?|reset|fresh|truncate(?:_all)?|shutdown|undefine|uninstall|unset|terminate|rb|rm|remove)(?:[-:].*)?$|^-(?:X|-method=)DELETE$|^--?(?:auto-approve|destroy|force-reset|accept-data-loss|drop|clean|prune|delete\b.*|unregister)$|^migrate:refresh$|\.drop(?:Database)?\(|\.(?:deleteMany|remove)\(\{\s*\}|\.(?:delete|destroy)_all\b|\.all\(\)\.delete\(|::truncate\(|::query\(\)->delete\(/i;
const SERVERS = 'gsutil helm kubectl minikube mongo mongorestore mongosh mysqladmin redis-cli stripe supabase terraform terragrunt tofu vagrant virsh wp wsl';
const onServers: Judge = (args) =>
  settings('config configure')(args, true) ||
  args.some(
    (word) =>
      TAKES_AWAY.test(word) ||
      /^(?:print-(?:access|identity)-token|export-credentials|aws_secret_access_key|create-access-key|get-secret-value|get-session-token|--with-decryption|--replicas=0)$/.test(
        word,
      ),
  );
/** What stands there is public, costs money and knows no Undo: only these steps pass, which look, fetch or stay on this computer. */
const CLOUDS = 'aws az cdk eb firebase firebase-tools fly flyctl gcloud heroku netlify netlify-cli pulumi railway sam serverless shopify sls vercel wrangler';
const LOOKING =
  /^(?:[\w-]+:)*(?:build|config|cp|dev|diff|docs|doctor|download|explain|fmt|gen|help|history|info|init|invoke|link|lint|local|login|logs?|ls|new|offline|outputs?|ping|plan|preview|proxy|ps|pull|read|serve|show|start|stat|status|sync|synth|tail|top|types|use|version|view|whoami|(?:batch-get|describe|estimate|filter|get|head|list|lookup|query|scan|search|select|simulate|test|validate|wait)(?:-.*)?)$|^emulators:|^--?(?:help|local|version)$/;
const containers: Judge = (args) =>
  // Every one that another command lists, of whichever project.
  (args.includes('rm') && args.some((word) => word.includes(TOKEN))) ||
  // The whole computer is theirs.
  args.some((word) => /^--(?:privileged(?:=true)?|pid=host)$/.test(word)) ||
  (args.some((word) => /^(?:secret|service|stack|volume)$/.test(word)) && args.some((word) => /^(?:rm|remove|prune)$/.test(word))) ||
  (args.some((word) => /^(?:down|rm|prune)$/.test(word)) && args.some((word) => /^-[a-z]*v|^--vol/.test(word)));
/** They take a database back to an earlier form, without what was added since. */
const MIGRATORS = 'airflow alembic artisan console drizzle-kit ef flask knex manage.py migrate mix prisma rails rake sequelize sequelize-cli sqlx typeorm';
const TAKES_BACK =
  /(?:^|[:._-])(?:downgrade|revert|rollback|undo)(?:$|[:._-])|(?:^|[:.])(?:down(?:-to)?|redo|replant)$|^(?:zero|drop-all|reset_db|VERSION=0|db:(?:setup|(?:schema|structure):load))$/i;

/** As projects name their own scripts for it: "db:reset", "deploy". */
const OWN_SCRIPT =
  /^deploy(?:[:._-].*)?$|^(?:database|db|migrat\w*)[:._-](?:\w+[:._-])*(?:down|downgrade|drop|fresh|reset|revert|rollback|undo|wipe)$|^(?:drop|reset|wipe)[:._-]?(?:db|database)$/;

const DROPS =
  /\bdrop\s+(?:table|database|schema|column|owned|tablespace|keyspace|extension|user|role)\b|\balter\s+table\b[^;]*\bdrop\s+(?!constraint|default|index|key|primary|foreign|not\b)\S|\btruncate\s+table\b|\bdrop\s[^;]{1,200}\scascade\b|\bcopy\s[^;]{1,500}\sprogram\s*'|\.(?:flush(?:all|db)|drop_?database|terminate_instances|all\(\)\.delete)\(/i;
/** Changes of a table's rows, with the condition that they name, if any. */
const DELETED =
  /\bdelete\s+from\s+[\w."`[\]]+(?:\s+(?:as\s+)?(?!where\b|using\b)\w+)?(?:\s+using\s[^;']*?)?(?:\s+where\b((?:'[^']*'|[^;'])*))?(?=\s*(?:[;'"`)]|(?:limit|order|returning)\b|$))/gi;
const UPDATED = /\bupdate\s+(?:only\s+)?[\w."`[\]]+(?:\s+(?:as\s+)?\w+)?\s+set\s+[\w."`]+\s*=(?:'[^']*'|[^;'])*?(?:\bwhere\b((?:'[^']*'|[^;'])*))?(?=;|$)/gi;
/** A condition that every row fits: it names no column, or asks only that there is something in one. */
const fitsAll = (condition: string) =>
  condition
    .replace(/'[^']*'/g, (text) => (/^'%+'$/.test(text) ? '%' : '0'))
    .replace(/[()]/g, ' ')
    .split(/\bor\b/i)
    .some((part) => {
      const names = part.replace(/\b(?:true|false|not|null|is|and|like|in|between)\b/gi, '').match(/[a-z_]\w*/gi);
      return !names || /^([\w.]+)\s*(?:=|[<>]=)\s*\1$|^[\w.]+\s*(?:is\s+not\s+null|like\s+%|>\s*-\d+|>=?\s*0)$/i.test(part.trim());
    });
const dropsData = (given: string) => {
  const text = given.replace(/\/\*[\s\S]*?\*\//g, ' ');
  return DROPS.test(text) || [...text.matchAll(DELETED), ...text.matchAll(UPDATED)].some(([, condition]) => condition === undefined || fitsAll(condition));
};
const sql: Judge = (args) => args.some(dropsData) || /\btruncate\s+\w/i.test(args.join(' '));

/** All of a folder; on Windows every file of a kind, too. */
const removes: Judge = (args) => args.some((word) => /^(?:-(?!(?:force|erroraction|filter|literalpath)$)\w*r\w*|--r[a-z]*|\/[sq])$/i.test(word));
const always: Judge = (_, isCertain) => isCertain;

/** They run what they read. */
export const INTERPRETERS = /^(?:\.|source|(?:ba|c|da|fi|k|tc|z)?sh|bun|deno|java|lua|node|perl|php|powershell|pwsh|python[\d.]*|ruby|tclsh|tsx)$/;

/** "curl address | sh" runs what nobody has seen. The input stands last; a script or a text of its own would only read it. */
const runsUnseen: Judge = (args, isCertain) =>
  isCertain &&
  (args[0] === TOKEN || (args.at(-1)?.includes(UNKNOWN) === true && (args.includes('-s') || args.slice(0, -1).every((word) => word.startsWith('-')))));

/** A version that others have fetched can't be taken back. */
const publishes: Judge = (args) => /^(?:(?:un)?publish|yank)$/.test(args[0] ?? '') && !args.includes('--dry-run');

/** Tools that bring a program, a page or a package to everybody, and what they call it. */
const RELEASERS = 'amplify cap cargo changeset expo fastlane flutter gem gradle gradlew hf huggingface-cli hugo kamal lerna mkdocs mvn mvnw nuget twine vsce';
const RELEASES = /^(?!-)(?:[\w-]*[-:])?(?:deliver|deploy|publish(?!.*local)\w*|push|release|submit|upload|yank)(?:[-:].*)?$/i;

/** A package's name tells whose it is; an address may give something else each time. */
function isFromAddress(args: readonly string[]): boolean {
  const at = args.findIndex((word) => !/^(?:-|add$|exec$|i$|install$|run$)/.test(word));
  const isInstalled = args.slice(0, Math.max(at, 0)).some((word) => /^(?:add|i|install)$/.test(word));
  // What else gets an address is a place to look names up in, or a page to visit.
  const named = isInstalled ? args.filter((_, index) => !/^(?:-[cfi]|--.*(?:links|registry|source|url))$/.test(args[index - 1] ?? '')) : args.slice(at, at + 1);
  return named.some((word) => /^(?:gist|git\+\w+|github|https?):/.test(word));
}

/** Programs from the system's own collection, by their names. */
const INSTALLS = /^(?:-\w+ )*(?:apt|apt-get|dnf|yum|zypper) (?:-\w+ )*(?:install|update)(?: [\w.+-]+)*$/;

/** A file that goes, or gets other content, other names or other rights. */
const CHANGES_THERE =
  /(?:^|[\s;&|(])(?:chmod|chown|cp|ln|mv|rm|sed\s+-\w*i\w*|shred|tee|truncate|unlink)\s|\s-delete\b|(?<![\d&=-])>{1,2}\s*(?![\s\d&=]|\/dev\/null)|\|\s*(?:ba|z)?sh\b/;

const PROGRAMS = judges({
  'del erase rd ri rm rmdir': removes,
  // The computer itself.
  'diskpart format-volume halt logoff mkfs mshta msiexec poweroff reboot regsvr32 remove-item rundll32 setx shutdown': always,
  'bcdedit cmdkey net netsh vssadmin wbadmin wmic': (args, isCertain) =>
    isCertain && !args.some((word) => /^\/?(?:enum|get|list|query|show|view)$/i.test(word)),
  'copy-item new-item ni': (args) => args.some((word) => /^(?:registry::|hk\w+:)/i.test(word)),
  'set-executionpolicy': (args) => !args.some((word) => /^process$/i.test(word)),
  sc: first(/^(?:config|create|delete|failure|stop)$/i),
  robocopy: any('', '', /^\/(?:mir|mov|move|purge)$/i),
  'dropdb dropuser': () => true,
  diskutil: first(/^(?:apfs|erase|partition|reformat|secure|zero)/i),
  // What they unpack or apply may lie anywhere.
  'bsdtar tar': (args) => any('P', 'absolute-names')(args, true) || /^[a-z]*P/.test(args[0] ?? ''),
  'bunx deno npx pipx uv uvx': (args) => publishes(args, true) || isFromAddress(args),
  cpio: (args) => any('i', 'extract')(args, true) && !args.includes('--no-absolute-filenames'),
  unzip: (args) => args.some((word) => /^-[a-z]*:/i.test(word)),
  'at batch chsh passwd systemd-run': always,
  // As the administrator, everything on the computer.
  'doas pkexec su sudo': (args, isCertain) => isCertain && !INSTALLS.test(args.join(' ')),
  'dconf defaults gsettings xdg-mime xdg-settings': first(/^(?!dump$|get|list|monitor$|query$|read)./),
  // The person's own shell would run the project's orders.
  'direnv mise': first(/^(?:allow|grant|permit|trust)$/),
  // It forgets a program that it started, and nothing else.
  pm2: () => false,
  crontab: (args, isCertain) => isCertain && !args.includes('-l'),
  dd: (args) => args.some((word) => word.startsWith('of=/dev/')),
  format: first(/^[a-z]:/i),
  'launchctl schtasks systemctl': (args) =>
    args.some((word) =>
      /^\/?(?:bootstrap|change|create|delete|disable|bootout|edit|emergency|enable|halt|isolate|kexec|link|load|mask|poweroff|reboot|remove|rescue|submit|unload)$/i.test(
        word,
      ),
    ),
  kill: (args) => args.lastIndexOf('-1') > 0,
  'killall pkill': any('uU', 'euid uid user'),
  reg: first(/^(?!query$|export$|compare$)./i),
  git: gitLoses,
  'bfg git-filter-repo': (args) => args.length > 0,
  'docker docker-compose podman': containers,
  'clickhouse-client duckdb mariadb mysql psql sqlcmd sqlite3': sql,
  // In the person's name, or with what they copied last.
  'osascript pbpaste wl-paste xclip xdotool xsel': always,
  gh: (args) =>
    settings('alias auth config extension gpg-key ssh-key')(args, true) ||
    (args[0] === 'auth' && args.includes('-t')) ||
    args.some((word) => /^(?:(?:-X|--method=)?delete|token|--show-token)$/i.test(word)),
  'composer grunt gulp just make nx task turbo': (args) => args.some((word) => OWN_SCRIPT.test(word)),
  'bun conda npm pip pip3 pnpm poetry yarn': (args) =>
    publishes(args, true) ||
    isFromAddress(args) ||
    settings('access c config deprecate dist-tag owner set token')(args, true) ||
    args.some((word) => OWN_SCRIPT.test(word)),
  [RELEASERS]: (args) => (args.some((word) => RELEASES.test(word)) && !args.includes('--dry-run')) || deletes(args) || isFromAddress(args),
  go: (args) => args[0] === 'env' && args.some((word) => /^--?[uw]$/.test(word)),
  gpg: (args) => args.some((word) => /^--(?:delete|export)-secret/.test(word)),
  'bw keyring kwallet-query lpass op pass secret-tool security ssh-add ssh-copy-id': always,
  // On that computer there is no Undo, not even for one file.
  ssh: (args) => CHANGES_THERE.test(args.join(' ')),
  rclone: first(/^(?:sync|purge|delete)/),
  rsync: any('', 'delete delete-before delete-during delete-after delete-excluded remove-source-files'),
  [MIGRATORS]: (args) => args.some((word) => TAKES_AWAY.test(word) || TAKES_BACK.test(word)) || /\bdatabase update 0\b/.test(args.join(' ')),
  flyway: (args) => args.includes('clean') || args.includes('undo'),
  pg_restore: any('c', 'clean'),
  [SERVERS]: onServers,
  [CLOUDS]: (args, isCertain) => onServers(args, isCertain) || (isCertain && !args.some((word) => LOOKING.test(word))),
});
/** They say or look for what they are given. All others may run the program that stands among their words, or within one. */
const TALKERS = /^(?:\w*grep|awk|cat|command -v|echo|gh|git(?! (?:bisect|rebase|submodule))|jq|man|printf|rg|sed|tee|type|which|write-\w+) /;

/** PowerShell's own commands begin with one of a few verbs; these change something, and most of them the computer itself. */
const CHANGING =
  /^(?:add|block|clear|close|disable|disconnect|dismount|enable|enter|grant|initialize|new|publish|register|remove|repair|reset|resize|restart|restore|revoke|set|stop|suspend|uninstall|unpublish|unregister)-[a-z]+$/;
const HARMLESSLY =
  /-(?:alias|clipboard|content|date|\w*event|guid|host|item|job|location|member|module|object|process|psdebug|strictmode|temporaryfile|timespan|type|variable)$/;

/** "mkfs.ext4" makes a file system, too. */
const judgeOf = (word: string) => {
  const name = nameOf(word);
  const judge = PROGRAMS.get(name.replace(/^mkfs\..*/, 'mkfs'));
  return judge ?? (INTERPRETERS.test(name) ? runsUnseen : CHANGING.test(name) && !HARMLESSLY.test(name) ? always : undefined);
};
/** What programs without a rule of their own are told: "server delete web". */
const deletes = (args: readonly string[]) => {
  const words = args.filter((word) => !word.startsWith('-'));
  return words.slice(0, Math.min(3, words.length - 1)).some((word) => /^(?:[\w-]+:)?(?:delete|destroy|purge|terminate)$/.test(word));
};

/** They run the texts that they are given; what others get is a title, a question or another language, where "pass" is no program. */
const RUNS_TEXTS = /^(?:\w*sh|cmd|concurrently|env|eval|git|hyperfine|parallel|powershell|su|tmux|watch)$/;
const runsTextsIn = (words: readonly string[]) =>
  words.some((word) => RUNS_TEXTS.test(nameOf(word))) || (/^(?:npm|npx|script)$/.test(nameOf(words[0])) && words.some((word) => /^-\w*c$/.test(word)));

/** What code in another language hands to the system: "system('git push -f')", "run(['git', 'push', '-f'])", "spawn('git', ['push', '-f'])". */
const CALLS =
  /(?:\b(?:call|check_call|check_output|exec\w*|getoutput|passthru|popen|run|shell_exec|spawn\w*|system)\s*\(|\bsystem\s)((?:\s*(?:(['"`])(?:(?!\2).){0,2000}\2|[,[\]]))+)/gis;
/** In the languages of databases. */
const ESCAPES = /^\s*(?:[\\:]!|\.(?:shell|system)\s)\s*(.+)$/gm;
const callsIn = (text: string) => [
  ...[...text.matchAll(CALLS)].map(([, given]) => [...given!.matchAll(/(['"`])((?:(?!\1).)*)\1/gs)].map(([, , word]) => word).join(' ')),
  ...[...text.matchAll(ESCAPES)].map(([, command]) => command!),
];

/** What may stand before the program's name. */
const BEFORE = /^(?:bunx|busybox|command|doas|env|exec|nice|nohup|npx|saps|start|start-process|sudo|time|timeout|xargs)$|^-|^\w+=|^\d/i;

/** Where the program's name stands; -1 where there is none. */
export const programIn = (words: readonly string[]): number => words.findIndex((word) => !BEFORE.test(word));

/** `input` is text that the command reads; `isRun`: the words are a command for certain. */
export function losesForGood(words: readonly string[], input: readonly string[] = [], isRun = true): boolean {
  const isCertain = (index: number) =>
    isRun && ((nameOf(words[0]) === 'ssh' && !/\s/.test(words[index]!)) || words.slice(0, index).every((word) => BEFORE.test(word)));
  const program = programIn(words);
  const talks = !/\s/.test(words[program] ?? '') && TALKERS.test(`${nameOf(words[program] ?? '')} ${words[program + 1]} `);
  const runsTexts = isRun && runsTextsIn(words);
  const isUnknown = isRun && !talks && program >= 0 && !judgeOf(words[program]!) && !/[\\/\s]/.test(words[program]!);
  // "./deploy.sh", "python3 scripts/reset_db.py"
  const script = INTERPRETERS.test(nameOf(words[program] ?? '')) ? words.slice(program + 1).find((word) => !word.startsWith('-')) : words[program];
  const isOwnScript = isRun && /^[\w./\\-]*[./\\][\w./\\-]*$/.test(script ?? '') && OWN_SCRIPT.test(nameOf(script!).replace(/\.\w+$/, ''));
  const isCode = !talks || nameOf(words[program] ?? '') === 'awk';
  const carries = (word: string) =>
    /\s/.test(word) && (dropsData(word) || word.split(/&&|[;|\n]/).some((part) => losesForGood(part.trim().split(/\s+/), [], runsTexts)));
  return (
    isOwnScript ||
    (isUnknown && deletes(words.slice(program + 1))) ||
    words.some((word, index) => {
      if (index > program && talks) return false;
      const rest = words.slice(index + 1);
      return judgeOf(word)?.([...rest, ...input], isCertain(index)) || (isRun && sendsAway(nameOf(word), rest, input, isCertain(index)));
    }) ||
    (!talks && [...words.slice(1), ...input].some(carries)) ||
    (isCode && [...words.slice(1), ...input].flatMap(callsIn).some((command) => losesForGood(['sh', '-c', command])))
  );
}
