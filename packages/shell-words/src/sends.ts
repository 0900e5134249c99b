/**
 * Which commands hand the person's files or words to somebody else: nobody can take back what others have. Fetching is not among
 * them, nor is what stays on this computer.
 */
import { onlyLooks } from './only-looks';
import { copiesThere, isHere, isUnknown, names, plain, type Rule, type Test, told } from './rule';

/** Options of curl for a request that only fetches; letters may stand together, and before the value of the last one. */
const FETCHES = names(
  '--compressed --connect-timeout --continue-at --cookie --cookie-jar --create-dirs --fail --fail-with-body --get --head --header --http1.1 --http2 --include ' +
    '--insecure --ipv4 --location --max-time --no-buffer --no-progress-meter --output --output-dir --progress-bar --range --referer --remote-name --request --retry ' +
    '--retry-all-errors --retry-connrefused --retry-delay --show-error --silent --tlsv1.2 --url --user --user-agent --verbose --write-out',
);
const LETTERS = /^-[#fgGIijkLnNOqRsSvZ\d]*(?:[AbcCeHmoruwxXyYz].*)?$/;

const curl: Rule = (args) => {
  // With "-G", data is a part of the address.
  const isGet = told(/ -\w*G| --get /)(args);
  const fetches = (word: string) => !/^[-@]/.test(word) || FETCHES.has(word) || LETTERS.test(word) || (isGet && /^-\w*d|^--data/.test(word));
  return !args.every(fetches) || args.some(isUnknown) || told(/ (?:-\w*X ?|--request )(?!GET|HEAD|OPTIONS)[A-Z]/)(args);
};

/** Requests to this computer pass. */
const elsewhere =
  (sends: Rule | RegExp): Rule =>
  (args, input) =>
    (typeof sends === 'function' ? sends(args, input) : told(sends)(args)) &&
    (!args.some(isHere) || args.some((word) => /^https?:/.test(word) && !isHere(word)));
/** "/items/3" is one thing, and "/items" all of them. */
const deletesAll: Test = (args) => args.includes('DELETE') && args.some((word) => isHere(word) && !/[^:/]\/[^/]+\/[^/]/.test(word));

/** HTTPie and its kin: "POST address name=value file@path". The address alone only fetches. */
const http: Rule = (args, input) => {
  const words = plain(args).filter((word) => !/^(?:GET|HEAD|OPTIONS)$/.test(word));
  return (words.length > 1 || input.some(isUnknown)) && !words.some((word) => isHere(word) || /^:[\d/]/.test(word));
};

/** With the person's account, where others can read it: only the project's own requests pass. */
const gh: Rule = (args) => {
  const [group = '', step = ''] = plain(args);
  if (group === 'api') return told(/ (?:-X|--method)[ =]?(?!GET)\w| (?:-[fF]|--\w*field|--input)/)(args) && !told(/ -X ?GET | graphql (?!.*mutation)/)(args);
  if (/^(?:mr|pr)$/.test(group)) return told(/ (?:-R|--repo)/)(args);
  return !onlyLooks(args) && !/^(?:checkout|clone|download|rerun|watch)$/.test(step);
};

export const SENDERS: Record<string, Rule | RegExp> = {
  curl: (args, input) => elsewhere(curl)(args, input) || deletesAll(args),
  wget: elsewhere(/ --(?:body|method|post)|\uE000/),
  'invoke-restmethod invoke-webrequest irm iwr': elsewhere(/ -(?:body|form|infile|method (?!get))/i),
  'http https xh xhs': http,
  // "-z" only looks whether somebody answers. Others call an address a thousand times.
  'ab autocannon nc ncat netcat wrk': elsewhere(/^(?!.* -\w*z)/),
  scp: copiesThere,
  rsync: (args) => copiesThere(args) || told(/ --(?:del|remove-s)/)(args),
  'gh glab hub': gh,
  openssl: ([command], input) => command === 's_client' && input.some(isUnknown),
  // A stream goes to every address that it doesn't come from.
  ffmpeg: (args) => args.some((word, index) => args[index - 1] !== '-i' && /^\w+:\/\//.test(word) && !isHere(word)),
};
