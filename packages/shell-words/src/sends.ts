/**
 * Which commands hand the person's files or words to somebody else: nobody can take back what others have. Fetching is not among
 * them, nor is what stays on this computer.
 */
import { onlyLooks } from './only-looks';
import { copiesThere, isHere, isUnknown, plain, type Rule, type Test, told } from './rule';

/** Options of curl for a request that only fetches, by their first word; letters may stand together, and before the value of the last one. */
const FETCHES =
  /^--(?:compressed|connect|continue|cookie|create|fail|get|head|header|http[12]|include|insecure|ipv4|location|max|no|output|progress|range|referer|remote|request|retry|show|silent|tlsv1|url(?!-)|user|verbose|write)\b/;
const LETTERS = /^-[#fgGIijkLnNOqRsSvZ\d]*(?:[AbcCeHmoruwxXyYz].*)?$/;

const curl: Rule = (args) => {
  // With "-G", data is a part of the address.
  const isGet = told(/ -\w*G| --get /)(args);
  const fetches = (word: string) => !/^[-@]|^\w+@[^:]*$/.test(word) || FETCHES.test(word) || LETTERS.test(word) || (isGet && /^-\w*d|^--data/.test(word));
  return !args.every(fetches) || args.some(isUnknown) || told(/ (?:-\w*X ?|--request )(?!GET|HEAD|OPTIONS)[A-Z]/)(args);
};

/** Requests to this computer pass. */
const elsewhere =
  (sends: Rule): Rule =>
  (args, input) =>
    sends(args, input) && (!args.some(isHere) || args.some((word) => /^\w+:\/\//.test(word) && !isHere(word)));
/** "/items/3" is one thing, and "/items" all of them. */
const deletesAll: Test = (args) => told(/DELETE /)(args) && args.some((word) => isHere(word) && !/[^:/]\/[^/]+\/[^/]/.test(word));

/** HTTPie and its kin: "POST address name=value file@path". The address alone only fetches. */
const http: Rule = (args, input) => plain(args).filter((word) => word !== 'GET').length > 1 || input.some(isUnknown);

/** With the person's account, where others can read it: only the project's own requests pass, and what brings something here. */
const OWN_REQUEST = /^ (?:mr|pr) (?!.* (?:-R|--repo))|^ \w+ (?:checkout|clone|download|rerun|watch) /;
const QUERY = /^ api(?: graphql (?!.*mutation)|.* (?:-X|--method) ?GET |(?!.* (?:-X|--method|-[fF]|--\w*field|--input)))/;
const gh: Rule = (args) => !onlyLooks(args) && !told(OWN_REQUEST)(args) && !told(QUERY)(args);

export const SENDERS: Record<string, Rule> = {
  curl: (args, input) => elsewhere(curl)(args, input) || deletesAll(args),
  wget: elsewhere((args) => args.some(isUnknown) || told(/ --(?:body|method|post)/)(args)),
  'invoke-restmethod invoke-webrequest irm iwr': elsewhere(told(/ -(?:body|form|infile|method (?!get))/i)),
  'http https xh xhs': elsewhere(http),
  // "-z" only looks whether somebody answers. Others call an address a thousand times.
  'ab autocannon elasticdump loadtest nc ncat netcat wrk': elsewhere(told(/^(?!.* -\w*z)/)),
  scp: copiesThere,
  rsync: (args) => copiesThere(args) || told(/ --(?:del|remove-s)/)(args),
  'gh glab hub': gh,
  openssl: ([command], input) => command === 's_client' && input.some(isUnknown),
  // A stream goes to every address that it doesn't come from.
  ffmpeg: (args) => args.some((word, index) => args[index - 1] !== '-i' && /^\w+:\/\//.test(word) && !isHere(word)),
};
