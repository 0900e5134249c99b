/** Which commands of git lose what neither it nor Undo brings back, or hand it to somebody else. */
import { names, type Rule, rulesFor, told } from './rule';

const SAFE = names(
  'add am annotate archive bisect blame bundle cat-file check-attr check-ignore cherry cherry-pick clone commit commit-graph count-objects describe diff diff-files ' +
    'diff-index diff-tree difftool for-each-ref format-patch fsck grep hash-object help init log ls-files ls-remote ls-tree merge merge-base merge-tree mergetool mv ' +
    'name-rev range-diff rebase rerere restore rev-list rev-parse revert rm shortlog show show-branch show-ref sparse-checkout status stripspace ' +
    'update-index var verify-commit verify-tag version whatchanged write-tree',
);

/** Settings of a project that lead nothing elsewhere and start nothing. */
const OWN_SETTINGS = names('advice branch color commit core diff fetch init log merge pull push rebase rerere safe user');
const isOwnSetting = (name = '') => OWN_SETTINGS.has(name.replace(/\..*/s, '')) && !/remote|proxy/i.test(name);
/** What may stand before a setting of the project, or of a file in it. */
const KEPT_HERE = /^(?:--(?:add|local|replace-all|unset) |(?:-f|--file) \S+ )*/;
/** "config --global --get user.name", "config --global user.name" */
const TELLS_SETTING = /^ (?:--\w+ )*(?:get|list|-l|--list|--get\S*) |^ (?:--\w+ )?[a-z]\S* $/;

const COMMANDS = rulesFor({
  apply: / --unsafe-paths/,
  branch: / -\w*[DMCf]| --force/,
  checkout: /^ -- | -\w*[fB]| --force/,
  'switch worktree': / -\w*[fBC]| --(?:force|discard)/,
  // With "-n" it only tells what it would remove.
  clean: /^(?!.* (?:-[dfxX]*n[dfxX]*|--dry-run) )/,
  config: (args) => !told(TELLS_SETTING)(args) && !isOwnSetting(args.join(' ').replace(KEPT_HERE, '')),
  'fetch pull': / -f| --force| \+/,
  'gc reset': / --(?:hard|keep|merge|prune)/,
  'lfs notes reflog stash submodule': /^ (?:clear|deinit|delete|drop|expire|migrate|prune|remove) /,
  // Maintenance has the system start git every hour.
  'maintenance remote': /^ (?:add|register|remove|rm|set-url|start) /,
  // Also to an address, or to places from which the web gets it.
  push: / -\w*[df]| --(?:delete|force|mirror|prune|repo)| [+:]|:\/\/|@[\w.-]+:|[ :/](?:dokku|gh-pages|heroku|live|prod|production) /,
  'symbolic-ref': / -d|^ [^-]\S* \S/,
  tag: / -\w*[df]| --(?:delete|force)/,
});
const OPTIONS = names('-P -p -h -v --help --no-pager --paginate --version --no-optional-locks');

/** All others are unknown: an alias may hide anything, and other options before the command may lead git elsewhere. */
export const git: Rule = ([command, ...args], input) => {
  if (command === '-C' || (command === '-c' && isOwnSetting(args[0]))) return git(args.slice(1), input);
  if (command === undefined || OPTIONS.has(command)) return command !== undefined && git(args, input);
  return !SAFE.has(command) && (COMMANDS.get(command)?.(args, input) ?? true);
};
