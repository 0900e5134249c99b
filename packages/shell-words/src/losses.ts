/** Which commands take away what can't be brought back: history that only git has, and what lies on servers and in databases. */
import { UNKNOWN } from './expand';

type Judge = (args: readonly string[]) => boolean;
const names = (list: string) => new Set(list.split(' '));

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
const GIT_SAFE = names(
  'add am annotate apply archive blame bundle cat-file check-attr check-ignore cherry cherry-pick clone commit commit-graph count-objects describe diff ' +
    'diff-files diff-index diff-tree difftool for-each-ref format-patch fsck hash-object help init log ls-files ls-remote ls-tree maintenance merge ' +
    'merge-base merge-tree mergetool mv name-rev range-diff rerere restore rev-list rev-parse revert rm shortlog show show-branch show-ref ' +
    'sparse-checkout status stripspace subtree update-index var verify-commit verify-tag version whatchanged write-tree',
);
const LOSING_SETTING = /^(?:gc\.|remote\..*\.(?:push|mirror|prune))/i;
/** Those that may lose more. All others are unknown: an alias may hide anything. */
const GIT: Record<string, Judge> = {
  // A test that runs git again may do anything.
  bisect: (args) => args[0] === 'run' && args.some((word) => /\bgit\b/.test(word)),
  branch: any('DMCf', 'force', /^-\w*(?:dr|rd)/),
  checkout: any('fB', 'force'),
  clean: (args) => !args.some((word) => /^-\w*n|^--dry-run$/.test(word)) || !args.every((word) => /^(?:-[ndfxXq]+|--dry-run|[^-].*)$/s.test(word)),
  config: any('', '', LOSING_SETTING),
  fetch: any('fP', 'force', /^\+|\*:|^--prune-t/),
  gc: any('', 'prune'),
  grep: any('O', 'open-files-in-pager'),
  lfs: first(/^(?:prune|migrate)$/),
  notes: first(/^(?:remove|prune)$/),
  pull: any('f', 'force', /^\+/),
  push: any('fd', 'force force-with-lease mirror prune delete', new RegExp(`^[+:${UNKNOWN}]`)),
  rebase: any('x', 'exec'),
  reflog: first(/^(?:expire|delete|drop)$/),
  remote: first(/^(?:rm|remove|prune)$/),
  reset: any('', 'hard merge keep'),
  stash: first(/^(?:drop|clear)$/),
  submodule: first(/^(?:foreach|deinit)$/),
  switch: any('fC', 'force force-create discard-changes'),
  'symbolic-ref': (args) => any('d', 'delete')(args) || args.filter((word) => !word.startsWith('-')).length > 1,
  tag: any('df', 'delete force'),
  worktree: any('fB', 'force'),
};

function gitLoses(args: readonly string[]): boolean {
  let at = 0;
  for (; args[at]?.startsWith('-'); at++) {
    const option = args[at]!;
    if (/^(?:-C|--git-dir|--work-tree)$/.test(option)) at++;
    else if (option === '-c') {
      if (LOSING_SETTING.test(args[++at] ?? '')) return true;
    } else if (!/^(?:-[Ppvh]|--(?:no-pager|paginate|version|help|no-optional-locks|literal-pathspecs|(?:git-dir|work-tree)=.*))$/s.test(option)) return true;
  }
  const command = args[at];
  if (command === undefined || GIT_SAFE.has(command)) return false;
  return !Object.hasOwn(GIT, command) || GIT[command]!(args.slice(at + 1));
}

/** What tools for servers and databases call it: "delete", "db:drop", "delete-bucket", "FLUSHALL". */
const TAKES_AWAY =
  /^(?:[\w-]+:)*(?:delete|destroy|drop|wipe|purge|flush(?:all|db)?|reset|fresh|uninstall|terminate|rb|rm|remove)(?:[-:].*)?$|^-(?:X|-method=)DELETE$|^--?(?:destroy|force-reset|accept-data-loss|delete\b.*)$|^migrate:refresh$|\.drop(?:Database)?\(|\.deleteMany\(\{\s*\}/i;
const SERVERS = names(
  'artisan aws az cdk doctl firebase fly flyctl gcloud glab gsutil helm heroku knex kubectl manage.py mongo mongosh mysqladmin netlify oc prisma pulumi ' +
    'rails rake redis-cli sequelize sequelize-cli serverless sls sst supabase terraform terragrunt tofu typeorm vagrant vercel wrangler',
);
const containers: Judge = (args) =>
  (args.includes('volume') && args.some((word) => /^(?:rm|remove|prune)$/.test(word))) ||
  (args.some((word) => /^(?:down|rm|prune)$/.test(word)) && args.some((word) => /^-[a-z]*v|^--vol/.test(word)));
const sql: Judge = (args) => args.some((word) => /\bdrop\s+(?:table|database|schema)\b|\btruncate\s+\w|\bdelete\s+from\s+[\w."`]+\s*(?:;|$)/i.test(word));

const PROGRAMS: Record<string, Judge> = {
  git: gitLoses,
  ...Object.fromEntries(['docker', 'docker-compose', 'podman'].map((program) => [program, containers])),
  ...Object.fromEntries(['mysql', 'psql', 'sqlite3'].map((program) => [program, sql])),
  // At this computer, that is how one tries one's own service.
  curl: (args) => args.some((word) => /^(?:-\w*X|--request=)?DELETE$/.test(word)) && !args.some((word) => /\blocalhost\b|127\.0\.0\.1/.test(word)),
  gh: (args) => args.some((word) => /^(?:-X|--method=)?delete$/i.test(word)),
  npm: first(/^unpublish$/),
  rclone: first(/^(?:sync|purge|delete)/),
  rsync: any('', 'delete delete-before delete-during delete-after delete-excluded remove-source-files'),
};
/** They run the program that stands somewhere among their words, or within one. */
const CARRIERS = names(
  'sudo doas su ssh env cross-env dotenv timeout nice ionice stdbuf setsid strace script watch parallel busybox xargs nohup time exec command npx npm ' +
    'pnpm yarn bun bunx uv uvx poetry pipenv bundle python python3 php ruby docker docker-compose sh bash dash zsh ksh fish',
);

const nameOf = (program = '') =>
  program
    .replace(/^.*[\\/]/s, '')
    .replace(/\.(?:exe|cmd)$/i, '')
    .toLowerCase();

function takesAway([program, ...args]: readonly string[]): boolean {
  const name = nameOf(program);
  if (name.startsWith('git-')) return gitLoses([name.slice(4), ...args]);
  return (Object.hasOwn(PROGRAMS, name) && PROGRAMS[name]!(args)) || (SERVERS.has(name) && args.some((word) => TAKES_AWAY.test(word)));
}

/** `input` is text that the command reads. */
export function losesForGood(words: readonly string[], input: readonly string[] = []): boolean {
  if (takesAway([...words, ...input])) return true;
  const carried = (word: string) => /\s/.test(word) && word.split(/&&|;/).some((part) => losesForGood(part.trim().split(/\s+/)));
  return CARRIERS.has(nameOf(words[0])) && words.some((word, index) => index > 0 && (takesAway([...words.slice(index), ...input]) || carried(word)));
}
