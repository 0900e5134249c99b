/**
 * Which commands hand the person's files or words to somebody else: nobody can take back what others have. Fetching is not among
 * them, nor is what stays on this computer.
 */
import { UNKNOWN } from './expand';

/** `input`: texts that the command reads. What they get from a file or another program is unknown. */
type Sender = (args: readonly string[], input: readonly string[]) => boolean;

/** Strict, since programs read "http://localhost@elsewhere" and the like each in their own way. */
const HERE = /^(?:\w+:\/\/)?(?:(?:[a-z\d-]+\.)*localhost|127\.\d+\.\d+\.\d+|0\.0\.0\.0|\[::1\])(?::[\d\uE001]*)?(?:[/?#]|$)/i;
export const isHere = (address: string) => HERE.test(address);
const isUnknown = (text: string) => text.includes(UNKNOWN);

/** Of curl, for requests that only fetch: options alone, and those with a value. */
const FLAGS =
  /^(?:[#0-46BfgGiIjJkLlNnOqRsSvVZ]|no-.*|anyauth|basic|compressed|create-dirs|digest|disable|fail.*|get|globoff|head|help|http[\d.]+.*|include|insecure|ipv[46]|junk-session-cookies|list-only|location.*|negotiate|netrc|netrc-optional|ntlm|parallel|parallel-immediate|path-as-is|progress-bar|raw|remote-.*|remove-on-error|retry-(?:all-errors|connrefused)|show-error|silent|ssl.*|styled-output|tcp-.*|tlsv.*|tr-encoding|trace-time|verbose|version|xattr)$/;
const VALUES =
  /^(?:[AbcCDeEHmortuwyYz]|ca(?:cert|path)|cert.*|ciphers|connect-timeout|continue-at|cookie.*|dump-header|etag-.*|header|keepalive-time|key.*|limit-rate|max-.*|netrc-file|oauth2-bearer|output.*|parallel-max|pass|proto.*|range|rate|referer|retry.*|speed-.*|stderr|time-cond|tls-max|trace.*|url|user|user-agent|write-out)$/;
/** They lead a request past the address that it names. */
const WAYS = /^(?:[xU]|connect-to|dns-.*|doh-url|interface|noproxy|proxy.*|preproxy|resolve|socks.*|unix-socket)$/;
const SENDING = /^(?:[dFTX]|data.*|form|form-string|json|request|upload-file)$/;

const curl: Sender = (args) => {
  const addresses: string[] = [];
  const data: string[] = [];
  let [isSending, isGet, isLed, isOdd] = [false, false, false, false];
  const take = (name: string, value: string) => {
    if (SENDING.test(name)) {
      if (/^(?:X|request)$/.test(name)) isSending ||= !/^(?:GET|HEAD|OPTIONS)$/i.test(value);
      else if (/^d/.test(name)) data.push(value);
      else isSending = true;
    } else if (name === 'url') addresses.push(value);
    else if (WAYS.test(name)) isLed = true;
    else if (!VALUES.test(name) || (/^(?:H|header)$/.test(name) && value.startsWith('@'))) isOdd = true;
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
  return isOdd || ((isSending || addresses.some(isUnknown)) && (isLed || !addresses.length || !addresses.every(isHere)));
};

const places = (args: readonly string[]) => args.filter((word) => !word.startsWith('-'));

const wget: Sender = (args) => args.some((word) => /^--(?:bo|conf|exe|met|po|use-a)|^-[bcdFhHkKLmnNpqrSvVx]*e/.test(word)) && !places(args).every(isHere);

/** Of PowerShell, whose options may be cut short. */
const webRequest: Sender = (args) =>
  args.some((word, index) => /^-(?:bo|fo|inf)/i.test(word) || (/^-met/i.test(word) && !/^get$/i.test(args[index + 1] ?? ''))) &&
  !args.filter((word) => /^\w+:\/\//.test(word)).every(isHere);

/** HTTPie and its kin: "POST address name=value file@path". */
const http: Sender = (args, input) => {
  const words = places(args).filter((word) => !/^(?:GET|HEAD|OPTIONS)$/.test(word));
  const isSending = /^[A-Z]+$/.test(words[0] ?? '') || words.slice(1).some((word) => /^[^:/=]*(?::=|=(?!=)|@)/.test(word)) || input.some(isUnknown);
  const isPlain = args.every((word) => !word.startsWith('-') || /^-[jfvbh]+$|^--(?:json|form|verbose|body|headers|ignore-stdin|check-status)$/.test(word));
  const address = words.find((word) => !/^[A-Z]+$/.test(word)) ?? '';
  return isSending && !(isPlain && (isHere(address) || /^:(?:\d|\/)/.test(address)));
};

/** Programs that copy between computers only fetch when all that they take lies elsewhere, and nothing goes there. */
const copies =
  (elsewhere: RegExp, takesNext = /(?!)/): Sender =>
  (args) => {
    const sides = args.filter((word, index) => !word.startsWith('-') && !takesNext.test(args[index - 1] ?? '')).map((word) => elsewhere.test(word));
    const firstHere = sides.indexOf(false);
    return args.some((word) => elsewhere.test(word)) && (firstHere < 1 || sides.lastIndexOf(true) > firstHere);
  };
/** "host:path", and no drive of this computer. */
const HOST = /^(?![A-Za-z]:[\\/])[^/\\]+:/;

/** "-z" only looks whether somebody answers. */
const wires: Sender = (args, input) =>
  !args.some((word) => /^-\w*z/.test(word)) &&
  !(args.includes('-l') && !input.length) &&
  !args.every((word) => /^(?:-[vwnu\d]+|\d+)$/.test(word) || isHere(word));

const ssh: Sender = (args, input) => {
  const host = args.findIndex((word, index) => !word.startsWith('-') && !/^-\w*[BbcDEeFIiJLlmOopQRSWw]$/.test(args[index - 1] ?? ''));
  // Text that is written out is an order to that computer, as the words behind its name are.
  return input.some(isUnknown) || args.slice(0, host < 0 ? undefined : host).some((word) => /^-\w*R|RemoteForward/i.test(word));
};

/** With the person's account, where others can read it. */
const gh: Sender = (args) => {
  const [group = '', step = ''] = places(args);
  if (group === 'api') {
    const at = args.findIndex((word) => /^(?:-X|--method)/.test(word));
    const method = at < 0 ? '' : args[at]!.replace(/^(?:-X|--method)=?/, '') || args[at + 1]!;
    const isQuery = step === 'graphql' && !args.some((word) => /\bmutation\b|=@/.test(word));
    return method ? !/^GET$/i.test(method) : !isQuery && args.some((word) => /^(?:-[fF]|--(?:field|raw-field|input))/.test(word));
  }
  if (/^(?:gist|release|repo|secret|snippet|variable)$/.test(group)) return /^(?:archive|create|edit|new|rename|set|upload)$/.test(step);
  return /^(?:comment|create|edit|new|review)$/.test(step) && args.some((word) => /^(?:-R|--repo)/.test(word));
};

/**
 * What small programs say to send something; one that lies in a file could say anything. Each language has its own words: often
 * a program in one puts code of another into a file.
 */
const code =
  (posts: RegExp): Sender =>
  (args, input) =>
    [...args, ...input].some((text) => posts.test(text) && [...text.matchAll(/\bhttps?:\/\/[^\s'"`]+/gi)].some(([address]) => !isHere(address)));

/** What they say to speak to others, though the text names no address of the web. */
const WIRES =
  /\b(?:requests|httpx)\.(?:patch|post|put)\(|\b(?:chat_postMessage|create_tweet|sendMail|sendmail|send_message|storbinary|upload_file(?:obj)?|put_object|fsockopen|fput)\(|\bmail\(['"]|\b(?:create_connection|createConnection|net\.connect|TCPSocket\.new|WebSocket)\(.{0,2000}(?:\.send(?:all)?|\.write|\.end|\.puts)\(/s;
const program =
  (posts: RegExp): Sender =>
  (args, input) =>
    code(posts)(args, input) || [...args, ...input].some((text) => WIRES.test(text) && !/\blocalhost\b|\b127\.0\.0\.1\b/.test(text));

const always: Sender = () => true;
/** "s3 cp a s3://b" */
const stores =
  (elsewhere: RegExp): Sender =>
  (args, input) => {
    const step = args.findIndex((word) => /^(?:copy|copyto|cp|move|moveto|mv|put|rsync|sync)$/.test(word));
    return step >= 0 && copies(elsewhere)(args.slice(step + 1), input);
  };
const clouds = stores(/^(?:s3|gs):\/\//);
const containers: Sender = (args) => /^(?:(?:compose|image|manifest) )?push /.test(`${places(args).join(' ')} `) || args.includes('--push');

/** Names of few letters are words, too: those count only where a program stands for certain. */
const CERTAIN = new Map(
  Object.entries({
    'http https xh xhs': http,
    'nc ncat netcat': wires,
    telnet: (args, input) => input.some(isUnknown) && !args.every((word) => /^\d+$/.test(word) || isHere(word)),
    socat: always,
    'autossh ssh': ssh,
    openssl: ([command], input) => command === 's_client' && input.some(isUnknown),
    'ftp lftp sftp smbclient tftp': always,
    'mail mailx msmtp mutt neomutt s-nail send-mailmessage sendmail swaks twilio': always,
    // On paper.
    'lp lpr out-printer': always,
    // They open this computer, or a copy of the folder, to everybody.
    'bore cloudflared croc gh-pages localtunnel lt ngrok np release-it semantic-release surge wormhole': always,
    tailscale: ([step]) => /^(?:file|funnel)$/.test(step ?? ''),
    stripe: (args) => args.includes('--live'),
    // Or they run what they fetch.
    'python python3': program(
      /\b(?:client|session|[rs])\.(?:patch|post|put)\(|\brequest\(\s*['"](?:patch|post|put)\b|\burlopen\(.*\bdata\s*=|(?<![.\w])(?:exec|eval)\(/is,
    ),
    'bun deno node': program(/\bmethod['"]?\s*:\s*['"`](?:patch|post|put)\b|\baxios\.(?:patch|post|put)\(|(?<![.\w])eval\b|\bimport\s*\(?['"]https?:/i),
    'perl php ruby': program(/\bHTTP(?:\.|::)(?:patch|post|put)\b|->(?:patch|post|put)\(|\bCURLOPT_POST|(?<![.\w])eval\b/i),
  } satisfies Record<string, Sender>).flatMap(([names, sender]) => names.split(' ').map((name) => [name, sender] as const)),
);
const ANYWHERE = new Map<string, Sender>([
  ['curl', curl],
  ...['invoke-restmethod', 'invoke-webrequest', 'irm', 'iwr'].map((name) => [name, webRequest] as const),
  ['wget', wget],
  ['scp', copies(HOST, /^-\w*[cDFiJloPSX]$/)],
  ['rsync', copies(HOST, /^-\w*[ef]$|^--(?:exclude|include|filter|rsh|port|bwlimit)/)],
  ['rclone', stores(HOST)],
  ['aws', (args, input) => clouds(args, input) || args.some((word) => /^(?:presign|publish|put-object|send-[\w-]+)$/.test(word))],
  ['gcloud', clouds],
  ['gsutil', clouds],
  ['s3cmd', clouds],
  ['gh', gh],
  ['glab', gh],
  ['hub', gh],
  // A stream goes to the address that stands last.
  ['ffmpeg', (args) => /^\w+:\/\//.test(args.at(-1) ?? '') && !isHere(args.at(-1)!)],
  ['docker', containers],
  ['docker-compose', containers],
  ['podman', containers],
  ['azcopy', stores(/^https?:/)],
  ['az', (args) => args.some((word) => /^upload/.test(word))],
]);

/** An address elsewhere that is completed by what only the running shell knows: the start of a file, a line of it. */
const tells = (word: string) => /^https?:\/\/./i.test(word) && isUnknown(word) && !isHere(word);

export const sendsAway = (name: string, args: readonly string[], input: readonly string[], isCertain: boolean): boolean =>
  (isCertain && args.some(tells)) || ((isCertain ? CERTAIN.get(name) : undefined) ?? ANYWHERE.get(name))?.(args, input) === true;
