import { programName, type ShellCommand } from './read';

const LISTING = new Set(['cd', 'ls', 'pwd', 'wc', 'which']);

const HISTORY =
  /^-(?:\d+|[nU]\d*|[pusziwbRMC]|S.*|G.*|L.+)$|^--(?:stat|shortstat|numstat|summary|name-only|name-status|oneline|graph|all|branches|tags|remotes|decorate|cached|staged|patch|no-patch|no-color|color=never|word-diff|follow|reverse|merges|no-merges|first-parent|check|exit-code|quiet|raw|full-index|abbrev-commit|minimal|patience|histogram|no-ext-diff|no-textconv|no-renames|ignore-(?:all-space|space-change|blank-lines|space-at-eol|case)|(?:max-count|skip|since|until|after|before|author|committer|grep|format|pretty|date|decorate|diff-filter|unified|stat|word-diff|find-renames|abbrev|diff-algorithm)=.*|no-index|)$/s;

/** Options that git takes for looking; all others may write a file or start a program. */
const GIT: Record<string, RegExp> = {
  status:
    /^-(?:[sbvz]+|u(?:no|normal|all)?)$|^--(?:short|branch|long|verbose|show-stash|ahead-behind|no-ahead-behind|no-renames|(?:porcelain|untracked-files|ignored)(?:=.*)?|)$/s,
  diff: HISTORY,
  log: HISTORY,
  show: HISTORY,
  branch: /^-(?:[avr]+)$|^--(?:all|remotes|list|verbose|show-current|no-color|(?:sort|format|merged|no-merged|contains)=.*)$/s,
};

/**
 * Whether a command only looks at things, as far as its text tells. Git still starts what a repository's settings name:
 * whoever runs it must switch that off.
 */
export function isLook({ words, sets, redirects, input }: ShellCommand): boolean {
  const [program, ...rest] = words;
  if (!program || sets.length || input || redirects.some(({ writes }) => writes) || rest.includes(null)) return false;
  const name = programName(program);
  if (LISTING.has(name)) return true;
  if (name !== 'git') return false;
  const [command, ...given] = (rest as string[]).slice(rest[0] === '--no-pager' ? 1 : 0);
  const known = Object.hasOwn(GIT, command ?? '') ? GIT[command as string] : undefined;
  if (!known) return false;
  const paths = given.indexOf('--');
  const options = (paths < 0 ? given : given.slice(0, paths)).filter((word) => word.startsWith('-'));
  // A name alone makes a new branch.
  const makesBranch = command === 'branch' && given.some((word) => !word.startsWith('-')) && !given.includes('--list');
  // "%G" has a signature checked, by a program that the settings name.
  return !makesBranch && options.every((option) => known.test(option) && !option.includes('%G'));
}
