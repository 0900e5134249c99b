/** What a command prints, as far as it may name places for the commands after it. */
import { SIGNS, TOKEN, UNKNOWN, type Values } from './expand';
import { programName } from './read';

/** What they print names no place: numbers, dates, sums. */
const COUNTERS = new Set('date expr hostname id lsof nproc pgrep seq tty uname uuidgen wc whoami'.split(' '));
/** They print what stands in the folders that they are given. */
const LISTERS = new Set('fd fdfind find ls rg'.split(' '));
/** They pass on some of the lines that they are given. */
const SIEVES = new Set('egrep fgrep grep head sort tail tee uniq'.split(' '));
const SILENT = new Set('. : [ [[ cd export false mkdir read set source sleep test touch true unset wait'.split(' '));
/** Names of commits and branches; git lets none climb. */
const GIT_NAMES = /^(?:branch|describe|merge-base|rev-list|rev-parse|symbolic-ref)$/;
const GIT_LISTS = /^(?:diff|grep|ls-files|ls-tree)$/;

const LISTED: Values = ['*'];
/** Names in one folder, none of them hidden or "..", and no text that a shell could run. */
const ONE_LEVEL = /^(?!\.)[\w.-]*\*[\w.-]*$/;
/** Signs for "tr" to put in place of others that make no way out of a name. */
const PLAIN_SIGNS = /^(?:a-z|A-Z|0-9|\[:(?:lower|upper):\]|[\w ])+-?$/;
/** An order to "sed" that puts plain signs into a name, so that it is neither empty nor ".." afterwards. */
const PLAIN_CHANGE = /^s([^\w\s])(?:(?!\1|\\).)+\1[\w-]+\1[gI\d]*$/;

/** The names that "find" looks for. */
export const soughtNames = (rest: Values): Values =>
  rest.flatMap((name, index) => {
    const option = rest[index - 1] ?? '';
    if (!/^-i?name$/.test(option) || /^(?:!|-not)$/.test(rest[index - 2] ?? '')) return [];
    if (option === '-name') return name;
    return name.includes('[') ? '*' : name.replace(/[a-z]/gi, (letter) => `[${letter.toLowerCase()}${letter.toUpperCase()}]`);
  });

/**
 * What "find" prints, as a pattern: from any folder below, by the name that was looked for. It goes through no link, but names
 * them: "****" stands for the folders below, and "***" for those below where no link is named.
 */
export function foundBy(rest: Values): Values {
  const type = rest.findIndex((word, index) => word === '-type' && !/^(?:!|-not)$/.test(rest[index - 1] ?? ''));
  const kind = type < 0 ? '' : (rest[type + 1] ?? '');
  const names = soughtNames(rest);
  const starts = rest.slice(0, rest.findIndex((word) => word.startsWith('-')) >>> 0);
  const name = (!rest.includes('-o') && names[0]) || '*';
  return (starts.length ? starts : ['.']).map(
    (start) => `${SIGNS.test(start) ? '.' : start}/${kind === 'f' ? '***' : '****'}/${name}${kind === 'd' ? '/' : ''}`,
  );
}

interface Places {
  /** Folders in which the command may run. */
  folders: Values;
  repository(folder: string): string | null;
}

/** What the command prints, as far as that can lead anywhere. */
export function printed(words: Values, programs: number, input: Values, { folders, repository }: Places): Values {
  const name = programName(words[0] ?? '');
  const rest = words.slice(1);
  const options = rest.filter((word) => word.startsWith('-'));
  const others = rest.filter((word) => !word.startsWith('-'));
  if (programs !== 1) return [UNKNOWN];
  if (SILENT.has(name)) return [];
  // Some print the name of what they were given, too.
  if (COUNTERS.has(name)) return name === 'wc' ? [TOKEN, ...others] : [TOKEN];
  if (LISTERS.has(name))
    return rest.some((word) => /^-(?:printf|exec)|^--?(?:format|replace|r$)/.test(word))
      ? [UNKNOWN]
      : name === 'ls' && options.some((word) => /^-\w*[af]/.test(word))
        ? [UNKNOWN]
        : name === 'find'
          ? foundBy(rest)
          : [...LISTED, ...others];
  if (SIEVES.has(name)) {
    const lists = /grep$/.test(name) && options.some((word) => /^-\w*[lLc]|^--(?:files|count)/.test(word));
    const places = options.some((word) => /^-\w*[ef]|^--(?:reg|file)/.test(word)) ? others : others.slice(1);
    // It goes through everything below, and names no links there.
    if (lists && options.some((word) => /^-\w*r|^--recursive/.test(word)) && !options.some((word) => /^--exclude-dir=\.(?:git|\*)/.test(word))) {
      const included = options.flatMap((word) => /^--include=(.+)$/s.exec(word)?.[1] ?? []);
      return (places.length ? places : ['.']).flatMap((place) => [place, ...(included.length ? included : ['*']).map((each) => `${place}/***/${each}`)]);
    }
    return lists ? [...LISTED, ...places] : input.length && others.length <= (/grep$/.test(name) ? 1 : 0) ? input : [UNKNOWN];
  }
  switch (name) {
    case 'pwd':
      return folders;
    case 'echo':
      return rest.some((word) => /^-\w*e/.test(word)) ? [UNKNOWN] : [rest.filter((word) => !/^-[neE]+$/.test(word)).join(' ')];
    case 'printf': {
      const [format = '', ...values] = rest;
      if (/^(?:%s(?:\\n)?|[^%\\]*)$/.test(format)) return format.startsWith('%s') ? [values.join(format.endsWith('n') ? '\n' : '')] : [format];
      return /^(?!\.)(?:%0?\d*d|[\w.-])+$/.test(format) ? [format.replace(/%\d*d/g, '*')] : [UNKNOWN];
    }
    case 'stat':
      return /^-c %[sWwXxYyZz] /.test(rest.join(' ')) ? [TOKEN] : [UNKNOWN];
    case 'cut':
      return input.length && input.every((value) => value === TOKEN) && rest.every((word) => /^-[cdf]/.test(word)) ? input : [UNKNOWN];
    case 'cat':
      return others.length ? [UNKNOWN] : input;
    case 'tr':
      return rest.length === 2 && !options.length && PLAIN_SIGNS.test(rest[1]!) && input.length && input.every((name) => ONE_LEVEL.test(name))
        ? LISTED
        : [UNKNOWN];
    case 'sed':
      return rest.length === 1 && PLAIN_CHANGE.test(rest[0]!) && input.length && input.every((name) => ONE_LEVEL.test(name)) ? LISTED : [UNKNOWN];
    case 'docker':
      return /^(?:compose )?ps -[aq]*q(?:$|f? )/.test(rest.join(' ')) && !rest.some((word) => word.startsWith('--format')) ? [TOKEN] : [UNKNOWN];
    case 'dirname':
      return others.map((word) => word.replace(/(?!^)\/+$/, '')).map((word) => (word.includes('/') ? word.replace(/\/+[^/]*$/, '') || '/' : '.'));
    case 'basename':
      return others.slice(0, 1).map((word) => word.replace(/\/+$/, '').replace(/^.*\//s, ''));
    case 'which':
    case 'command':
      return others;
    case 'mktemp':
      return others.length || options.length > 1 ? [UNKNOWN] : [TOKEN];
    case 'git': {
      const command = others[0] ?? '';
      if (rest.join(' ') === 'rev-parse --show-toplevel') return folders.map((folder) => repository(folder) ?? UNKNOWN);
      if (GIT_LISTS.test(command))
        return rest.some((word) => /^--(?:name-only|others|modified|cached)|^-l$/.test(word)) || command === 'ls-files' ? LISTED : [UNKNOWN];
      return GIT_NAMES.test(command) && !rest.some((word) => /^--(?!short|abbrev|show-current|count|tags|always|verify|contains|all|list)/.test(word))
        ? [TOKEN]
        : [UNKNOWN];
    }
    default:
      return [UNKNOWN];
  }
}
