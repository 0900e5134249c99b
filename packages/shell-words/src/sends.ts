/**
 * Which commands hand the person's files or words to somebody else: nobody can take back what others have. Fetching is not among
 * them, nor is what stays on this computer.
 */
import { UNKNOWN } from './expand';
import { onlyLooks } from './harmless';

/**
 * Whether a program that is told this is asked for. `input`: texts that it reads; what they get from a file or another program is
 * unknown. `isCertain`: its name stands where a program does, and not perhaps in a list of others.
 */
export type Judge = (args: readonly string[], input: readonly string[], isCertain: boolean) => boolean;

/** All but options. */
export const plain = (args: readonly string[]) => args.filter((word) => !word.startsWith('-'));

/** Strict, since programs read "http://localhost@elsewhere" and the like each in their own way. */
const HERE = /^(?:\w+:\/\/)?(?:(?:[a-z\d-]+\.)*localhost|127\.\d+\.\d+\.\d+|0\.0\.0\.0|\[::1\])(?::[\d\uE001]*)?(?:[/?#]|$)/i;
export const isHere = (address: string) => HERE.test(address);
export const isUnknown = (text: string) => text.includes(UNKNOWN);

/** Of curl, for requests that only fetch: options alone, and those with a value. */
const FLAGS =
  /^(?:[#0-46BfgGiIjJkLlNnOqRsSvVZ]|no-.*|basic|compressed|create-dirs|disable|fail.*|get|globoff|head|help|http[\d.]+.*|include|insecure|ipv[46]|location.*|netrc|netrc-optional|parallel|parallel-immediate|progress-bar|raw|remote-.*|retry-(?:all-errors|connrefused)|show-error|silent|ssl.*|tcp-.*|tlsv.*|verbose|version)$/;
const VALUES =
  /^(?:[AbcCDeEHmortuwyYz]|ca(?:cert|path)|cert.*|connect-timeout|continue-at|cookie.*|dump-header|header|key.*|limit-rate|max-.*|oauth2-bearer|output.*|pass|proto.*|range|rate|referer|retry.*|trace.*|url|user|user-agent|write-out)$/;
/** They lead a request past the address that it names. */
const WAYS = /^(?:[xU]|connect-to|dns-.*|doh-url|interface|noproxy|proxy.*|preproxy|resolve|socks.*|unix-socket)$/;

const curl: Judge = (args) => {
  const addresses: string[] = [];
  const data: string[] = [];
  let [isSending, isGet, isLed, isDeleting] = [false, false, false, false];
  const take = (name: string, value: string) => {
    isLed ||= WAYS.test(name);
    if (name === 'url') addresses.push(value);
    else if (/^d(?:ata.*)?$/.test(name)) data.push(value);
    else if (/^(?:X|request)$/.test(name)) {
      isSending ||= !/^(?:GET|HEAD|OPTIONS)$/i.test(value);
      isDeleting ||= /^DELETE$/i.test(value);
    } else isSending ||= !(VALUES.test(name) || WAYS.test(name)) || (/^(?:H|header)$/.test(name) && value.startsWith('@'));
  };
  for (let at = 0; at < args.length; at++) {
    const word = args[at]!;
    if (!/^-./.test(word)) addresses.push(word);
    else if (word.startsWith('--')) {
      const name = word.slice(2);
      if (FLAGS.test(name)) isGet ||= name === 'get';
      else take(name, args[++at] ?? '');
    } else {
      const letters = [...word.slice(1)];
      const valued = letters.findIndex((letter) => !FLAGS.test(letter));
      isGet ||= letters.slice(0, valued >>> 0).includes('G');
      if (valued >= 0) take(letters[valued]!, word.slice(valued + 2) || (args[++at] ?? ''));
    }
  }
  // Others than these can only be spoken to.
  isSending ||= addresses.some((address) => /^(?!https?:|s?ftps?:|file:)\w+:\/\//i.test(address));
  // With "-G" they are only a part of the address, unless they stand in a file.
  isSending ||= data.some((text) => !isGet || /^[^=]*@/.test(text) || isUnknown(text));
  // "/items/3" is one thing, and "/items" all of them.
  if (isDeleting && !addresses.every((address) => /[^:/]\/[^/]+\/[^/]/.test(address))) return true;
  return (isSending || args.some(isUnknown)) && (isLed || !addresses.length || !addresses.every(isHere));
};

const wget: Judge = (args) =>
  args.some((word) => /^--(?:ba|bo|conf|exe|he.*\uE000|met|po|use-a)|^-[bcdFhHkKLmnNpqrSvVx]*[Be]/.test(word)) && !plain(args).every(isHere);

/** Of PowerShell, whose options may be cut short. */
const webRequest: Judge = (args) =>
  args.some((word, index) => /^-(?:bo|fo|inf)/i.test(word) || (/^-met/i.test(word) && !/^get$/i.test(args[index + 1] ?? ''))) &&
  !args.filter((word) => /^\w+:\/\//.test(word)).every(isHere);

/** HTTPie and its kin: "POST address name=value file@path". The address alone only fetches. */
const http: Judge = (args, input, isCertain) => {
  const words = plain(args).filter((word) => !/^(?:GET|HEAD|OPTIONS)$/.test(word));
  const address = words.find((word) => !/^[A-Z]+$/.test(word)) ?? '';
  const isPlain = args.every((word) => !word.startsWith('-') || /^-[jfvbh]+$|^--(?:json|form|verbose|body|headers|ignore-stdin|check-status)$/.test(word));
  return isCertain && (words.length > 1 || input.some(isUnknown)) && !(isPlain && (isHere(address) || /^:(?:\d|\/)/.test(address)));
};

/** "host:path", and no drive of this computer. */
const ELSEWHERE = /^(?![A-Za-z]:[\\/])[^/\\]+:/;
/** Programs that copy between computers only fetch when all that they take lies elsewhere, and nothing goes there. */
const copies =
  (takesNext = /(?!)/): Judge =>
  (args) => {
    const sides = args.filter((word, index) => !word.startsWith('-') && !takesNext.test(args[index - 1] ?? '')).map((word) => ELSEWHERE.test(word));
    const firstHere = sides.indexOf(false);
    return sides.includes(true) && (firstHere < 1 || sides.lastIndexOf(true) > firstHere);
  };
const synchronizes = copies(/^-\w*[ef]$|^--(?:exclude|include|filter|rsh|port|bwlimit)/);

/** With the person's account, where others can read it: only the project's own requests pass. */
const gh: Judge = (args) => {
  const [group = '', step = ''] = plain(args);
  if (group === 'api') {
    const method = /(?:-X|--method)[ =]?(\w+)/.exec(args.join(' '))?.[1];
    const isQuery = step === 'graphql' && !args.some((word) => /\bmutation\b|=@/.test(word));
    return method ? !/^GET$/i.test(method) : !isQuery && args.some((word) => /^(?:-[fF]|--(?:field|raw-field|input))/.test(word));
  }
  if (/^(?:mr|pr)$/.test(group)) return /^(?:comment|create|edit|new|review)$/.test(step) && args.some((word) => /^(?:-R|--repo)/.test(word));
  // "-t" shows the key.
  return (!onlyLooks(args) || (group === 'auth' && args.includes('-t'))) && !/^(?:checkout|clone|download|rerun|watch)$/.test(step);
};

/** Clients of a service, each with an address of its own, that do more there than ask; and a connection over which something goes. */
const SERVICES =
  /(?:\b(?:import|from|require\(['"])\s*(?:@aws-sdk|anthropic|boto3|docker|dropbox|fabric|github|kubernetes|nodemailer|openai|paramiko|stripe|twilio|yagmail)\b|(?<!Prisma|test_|Test)(?:Api|Bot|[Cc]lient)[.(]).{0,2000}\.\w*(?:create|delete|post|prune|put|run|send|stop|terminate|upload)\w*\(|\b(?:send(?:[Mm]ail|_message)|stor(?:binary|lines)|fsockopen|fput)\(|\bmail\(['"]|\b(?:create_connection|createConnection|\bnet['"]?\)?\.connect|TCPSocket\.new|WebSocket|socket\(\).{0,200}\.connect)\(.{0,2000}(?:\.send(?:all)?|\.write|\.end|\.puts)\(/s;
/** A request that hands over more than its address, or completes that with what a file holds. */
const HANDS_OVER =
  /\b(?:requests|httpx)\.(?:delete|patch|post|put)\(|\brequest\(\s*['"](?:delete|patch|post|put)\b|\b(?:fetch|file_get_contents|(?:axios|https?|httpx|requests)['"]?\)?\.get|urlopen)\((?:[^)\n]|\(['"][\w:]+['"]\)){0,300}\b(?:open|read\w*|file_get_contents)\(/i;
/**
 * What small programs say to send something; one that lies in a file could say anything. Each language has its own words: often
 * a program in one puts code of another into a file.
 */
const code =
  (posts: RegExp) =>
  (args: readonly string[], input: readonly string[]): boolean =>
    [...args, ...input].some((text) => {
      const addresses = text.match(/\bhttps?:\/\/[^\s'"`]+/gi) ?? [];
      const isOutside = addresses.length ? !addresses.every(isHere) : !/\blocalhost\b|\b127\.0\.0\.1\b/.test(text);
      return isOutside && (SERVICES.test(text) || HANDS_OVER.test(text) || (addresses.length > 0 && posts.test(text)));
    });

export const runsScript = code(
  /\bmethod['"]?\s*:\s*['"`](?:delete|patch|post|put)\b|\b(?:axios|got|ky)['"]?\)?\.(?:delete|patch|post|put)\(|(?<![.\w])eval\b|\bimport\s*\(?['"]https?:/i,
);

export const SENDERS: Record<string, Judge> = {
  curl,
  wget,
  'invoke-restmethod invoke-webrequest irm iwr': webRequest,
  'http https xh xhs': http,
  // "-z" only looks whether somebody answers. Others call an address a thousand times.
  'ab autocannon nc ncat netcat wrk': (args, _, isCertain) =>
    isCertain && !args.some((word) => /^-\w*z/.test(word)) && !args.every((word) => /^(?:-[a-km-z]\w*|\d+\w?)$/.test(word) || isHere(word)),
  scp: copies(/^-\w*[cDFiJloPSX]$/),
  rsync: (args) => synchronizes(args, [], true) || args.some((word) => /^--(?:del|remove-s)/.test(word)),
  'gh glab hub': gh,
  openssl: ([command], input) => command === 's_client' && input.some(isUnknown),
  // A stream goes to every address that it doesn't come from.
  ffmpeg: (args) => args.some((word, index) => args[index - 1] !== '-i' && /(?:^|[|\]])(?!file:)\w+:\/\//.test(word) && !isHere(word)),
  // Or they run what they fetch.
  'python python3': code(
    /^(?=.*\b(?:aiohttp|httpx|requests|urllib)\b).*(?:\.(?:delete|patch|post|put)\(|(?<![.\w])post\(|\b(?:Request|urlopen)\(.{0,500}\bdata\s*=)|(?<![.\w])(?:exec|eval)\(/is,
  ),
  node: runsScript,
  'julia perl php rscript ruby': code(/\bhtt[pr](?:\.|::)(?:delete|patch|post|put)|->(?:patch|post|put)\(|\bCURLOPT_POST|(?<![.\w])eval\b/i),
};
