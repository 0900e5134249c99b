/** Which commands take away what can't be brought back: history that only git has, and what lies on servers and in databases. */
import { UNKNOWN } from './expand';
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
  'add am annotate apply archive bisect blame bundle cat-file check-attr check-ignore cherry cherry-pick clone commit commit-graph count-objects describe diff ' +
  'diff-files diff-index diff-tree difftool for-each-ref format-patch fsck grep hash-object help init log ls-files ls-remote ls-tree maintenance merge ' +
  'merge-base merge-tree mergetool mv name-rev range-diff rebase rerere restore rev-list rev-parse revert rm shortlog show show-branch show-ref ' +
  'sparse-checkout status stripspace subtree update-index var verify-commit verify-tag version whatchanged write-tree';
const LOSING_SETTING = /^(?:gc\.|remote\..*\.(?:push|mirror|prune))/i;
/** Those that may lose more. All others are unknown: an alias may hide anything. */
const GIT = judges({
  [GIT_SAFE]: () => false,
  branch: any('DMCf', 'force', /^-\w*(?:dr|rd)/),
  'checkout worktree': any('fB', 'force'),
  clean: (args) => !args.some((word) => /^-\w*n|^--dry-run$/.test(word)) || !args.every((word) => /^(?:-[ndfxXq]+|--dry-run|[^-].*)$/s.test(word)),
  config: any('', '', LOSING_SETTING),
  fetch: any('fP', 'force', /^\+|\*:|^--prune-t/),
  gc: any('', 'prune'),
  'lfs notes': first(/^(?:migrate|prune|remove)$/),
  pull: any('f', 'force', /^\+/),
  push: any('fd', 'force force-with-lease mirror prune delete', new RegExp(`^[+:${UNKNOWN}]`)),
  'reflog remote stash submodule': first(/^(?:clear|deinit|delete|drop|expire|remove|rm)$/),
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
  /^(?:[\w-]+[:.])*(?:delete|undo:all|destroy|drop|wipe|purge|flush(?:all|db)?|reset|fresh|uninstall|terminate|rb|rm|remove)(?:[-:].*)?$|^-(?:X|-method=)DELETE$|^--?(?:destroy|force-reset|accept-data-loss|drop|clean|delete\b.*)$|^migrate:refresh$|\.drop(?:Database)?\(|\.(?:deleteMany|remove)\(\{\s*\}/i;
const SERVERS =
  'artisan aws az azcopy cdk doctl drizzle-kit eksctl firebase fly flyctl gcloud glab gsutil helm heroku knex kubectl manage.py minikube mongo ' +
  'mongorestore mongosh mysqladmin netlify oc pg_restore prisma pscale pulumi rails railway rake redis-cli s3cmd sequelize sequelize-cli serverless ' +
  'sls sst supabase symfony terraform terragrunt tofu turso typeorm vagrant valkey-cli vercel wp wrangler';
const containers: Judge = (args) =>
  (args.includes('volume') && args.some((word) => /^(?:rm|remove|prune)$/.test(word))) ||
  (args.some((word) => /^(?:down|rm|prune)$/.test(word)) && args.some((word) => /^-[a-z]*v|^--vol/.test(word)));
const sql: Judge = (args) => args.some((word) => /\bdrop\s+(?:table|database|schema)\b|\btruncate\s+\w|\bdelete\s+from\s+[\w."`]+\s*(?:;|$)/i.test(word));

/** At this computer, that is how one tries one's own service. */
const web: Judge = (args) =>
  args.some((word) => /^(?:-\w*X|--(?:request|method)=)?DELETE$/.test(word)) && !args.some((word) => /\blocalhost\b|127\.0\.0\.1/.test(word));

const PROGRAMS = judges({
  git: gitLoses,
  'bfg git-filter-repo': (args) => args.length > 0,
  'docker docker-compose podman': containers,
  'mariadb mysql psql sqlite3': sql,
  'curl http wget': web,
  gh: (args) => args.some((word) => /^(?:-X|--method=)?delete$/i.test(word)),
  npm: first(/^unpublish$/),
  rclone: first(/^(?:sync|purge|delete)/),
  rsync: any('', 'delete delete-before delete-during delete-after delete-excluded remove-source-files'),
  [SERVERS]: (args) => args.some((word) => TAKES_AWAY.test(word)),
});
/** They say or look for what they are given. All others may run the program that stands among their words, or within one. */
const TALKERS = /^(?:\w*grep|awk|cat|echo|gh|git(?! (?:bisect|rebase|submodule))|jq|printf|rg|sed|tee|write-\w+) /;

/** `input` is text that the command reads. */
export function losesForGood(words: readonly string[], input: readonly string[] = []): boolean {
  const talks = TALKERS.test(`${nameOf(words[0])} ${words[1]} `);
  const isLoss = (part: string) => /^\s*(?:sudo\s+)?rm\s+-\w*r/i.test(part) || losesForGood(part.trim().split(/\s+/));
  const carries = (word: string) => /\s/.test(word) && word.split(/&&|[;\n]/).some(isLoss);
  return (
    words.some((word, index) => (!index || !talks) && PROGRAMS.get(nameOf(word))?.([...words.slice(index + 1), ...input], !index)) ||
    (!talks && [...words.slice(1), ...input].some(carries))
  );
}
