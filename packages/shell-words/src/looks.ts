/** Which commands only look, and may run where all others are asked for. */

/** Names of files, and these options. */
const files = (options: string, names = '(?!-)') => new RegExp(`^${names}|^-(?:${options})$`, 's');
/** Behind ":" git would find files by rules of its own, unless it leaves them out. */
const FOR_GIT = String.raw`(?:(?![-:])|:(?:[!^]|\(exclude\)))`;
const HISTORY = String.raw`-|\d+|[npuswz]|n\d+|[SGU].*|-(?:stat|shortstat|numstat|summary|name-only|name-status|oneline|graph|all|decorate|cached|staged|patch|no-patch|no-color|merges|no-merges|reverse|follow|(?:since|until|after|before|author|grep|format|pretty|date|max-count|unified|diff-filter)=.*)`;

/** What every word after the program's name must be. */
const PROGRAMS: Record<string, RegExp> = {
  cat: files('[AbeEnstTuv]+'),
  date: /^-[uIR]$|^\+/,
  diff: files(String.raw`[abBcdEiNqrstTuwy]+|U\d+|-brief`),
  du: files(String.raw`[abchkmsHLx]+|d\d*|-max-depth=\d+`),
  file: files('[bhiL]+|-mime(?:-type|-encoding)?'),
  grep: files(String.raw`[cEFhHilnoPqrRsvwx]*(?:[ABCm]\d*|e)?|-(?:include|exclude|exclude-dir|color)=.*`),
  head: files(String.raw`\d+|[cnqv]\d*`),
  ls: files('[aAdFhiklLnoprRsStuxX1]+'),
  pwd: /^-[LP]$/,
  stat: files('[cfLtx]|-format=.*'),
  tail: files(String.raw`\d+|[cnqv]\d*`),
  wc: files('[clmwL]+'),
  which: files('a'),
  'git branch': /^-[arv]+$|^--(?:all|remotes|list|show-current|no-color)$/,
  'git diff': files(HISTORY, FOR_GIT),
  'git log': files(HISTORY),
  'git ls-files': files('[cosz]+|-(?:cached|others|stage|exclude-standard)?'),
  'git show': files(HISTORY),
  'git status': files('-|[bs]+|u(?:no|all|normal)|-(?:short|branch|long|porcelain(?:=v?[12])?)'),
};
/** Else git would start programs that the repository's settings name, or enter the repositories in it. */
const SHUT = '--ignore-submodules=dirty';
const SAFE_GIT: Record<string, string[]> = { branch: [], 'ls-files': [], status: [SHUT] };

/** Words that every shell reads alike, and what may stand between them. */
const POSIX = /[ \t]+|(?:[\w./:=@%,+-]|(?<=[\w^~])[\^~]|'[^'\0]*'|"(?:[^"$`\\\0]|\\[^"$`\\\n\0])*")+|&&|;|\|(?!\|)/y;
/** There a quotation mark, a blank after "\" or a ":" can make something else of a word, and a pipe hands over more than text. */
const WINDOWS = /[ \t]+|(?:[\w./\\:=@,+-]|(?<=[\w~])~|'[\w ./\\:=@,+~-]*'|"[\w ./\\:=@,+~-]*")+|;/y;
const quoted = (word: string) => `'${word.replaceAll("'", "'\\''")}'`;

/**
 * The command to run in place of a text that only looks; null for every other text. It is built from the words that were
 * judged, each quoted, so that no shell can read another one.
 */
export function lookIn(text: string, isWindows = process.platform === 'win32'): string | null {
  const token = new RegExp(isWindows ? WINDOWS : POSIX);
  const commands: string[][] = [[]];
  const signs: string[] = [];
  const given = text.trim();
  while (token.lastIndex < given.length) {
    const [found] = token.exec(given) ?? [];
    if (found === undefined) return null;
    if (/^(?:&&|;|\|)$/.test(found)) {
      signs.push(found);
      commands.push([]);
    } else if (found.trim()) commands.at(-1)!.push(found.replace(/'([^']*)'|"([^"]*)"/g, (_, single, double) => single ?? double));
  }
  const built = commands.map(([program = '', ...rest]) => {
    if (program === 'git' && rest[0] === '--no-pager') rest.shift();
    const name = program === 'git' ? `git ${rest.shift()}` : program;
    if (!Object.hasOwn(PROGRAMS, name) || !rest.every((word) => PROGRAMS[name]!.test(word))) return null;
    const words =
      program === 'git'
        ? ['git', '--no-pager', name.slice(4), ...(SAFE_GIT[name.slice(4)] ?? ['--no-ext-diff', '--no-textconv', SHUT]), ...rest]
        : [program, ...rest];
    if (!isWindows) return words.map(quoted).join(' ');
    // There "~" is the home folder also in quotes.
    const isPlain = program === 'git' || (/^(?:cat|ls|pwd)$/.test(program) && !rest.some((word) => /^[-~]|:/.test(word)));
    return isPlain && !rest.some((word) => word.endsWith('\\')) ? [program, ...words.slice(1).map(quoted)].join(' ') : null;
  });
  return built.includes(null) ? null : built.reduce((all, each, index) => `${all} ${signs[index - 1]} ${each}`);
}
