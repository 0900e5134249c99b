/** What the main process and the service say in English, in the person's language as far as its catalog knows the sentence. */
import { HOST_ERRORS } from '@agent-vantle/contract';
import { descriptionText } from '@agent-vantle/contract/reading';
import { isTranslated, language, msg, t } from './i18n';

const KNOWN = new Set<string>(Object.values(HOST_ERRORS));

const UNKNOWN = msg('Something went wrong.');

/** What the person reads of a failed call. */
export function failureText(error: unknown): string {
  // Anything can be thrown: null, or a plain string without a `message`, ends as the general
  // sentence.
  const message = (error as Partial<Error> | undefined)?.message;
  return !message || message === UNKNOWN ? t(UNKNOWN) : hostErrorText(message);
}

/** What the system says of a file, in words that help. */
const SYSTEM: readonly [RegExp, string][] = [
  [/\b(?:ENOSPC|EDQUOT)\b/, HOST_ERRORS.noSpace],
  [/\b(?:EACCES|EPERM|EROFS)\b/, msg('This computer does not allow that here. Choose another folder, or change its permissions.')],
];

/** Sentences with a name or a number in them. */
const NAMING = [
  msg('This version of Agent Vantle ({v}) is no longer supported. Update to {version} or later to keep working.'),
  msg('The server refused the sign-in ({code}). Check its headers.'),
  msg('{name} was not found on this computer.'),
  msg("The server can't be reached: {reason}"),
  msg('MCP server {name} failed to start.'),
  msg('This file could not be previewed: {reason}'),
  msg('That zip is too large for a skill: it holds {size}.'),
  msg('A skill called "{name}" is already installed.'),
  msg('The installed "{name}" folder is in use. Close anything reading it and try again.'),
  msg('Another skill called "{name}" is already in the skills folder. Remove that one first.'),
  msg('{name} is not there any more. Remove it from the message or attach it again.'),
  msg('Too large to preview ({size} MB). Open it externally instead.'),
  msg('{skill}: its tools were not installed (not approved).'),
  msg('{skill}: ready ({list} installed).'),
  msg('{skill}: could not install {list}.'),
  msg('Installing {name} for {skill}...'),
  msg('Installing what {name} needs...'),
  msg('Fetching {name}...'),
  msg('Could not replace ffmpeg ({reason}). Close any video work, then press Retry.'),
  msg('ffmpeg ({path}): does not run.'),
  msg('ffmpeg ({path}): ok.'),
  msg('Agent Vantle will download it again from scratch. If that fails too, download the installer from {site}.'),
  msg('Add Agent Vantle to your antivirus exclusions, then choose Try again, or install from {site}.'),
  msg('Choose Try again and enter the password of an administrator of this Mac, or download the latest version from {site} and drag it into Applications.'),
  msg('Choose Try again. If it keeps failing, download the installer from {site}.'),
  msg('Agent Vantle has failed to start {n} times since it updated. You can reinstall the version that worked, {v}, from {site}.'),
].map((template) => {
  // Braces are left out of the escaping, because the next line still has to find the placeholders.
  const literal = template.replace(/[.*+?^$()|[\]\\]/g, '\\$&');
  // "Fetching {name}..." becomes `^Fetching (?<name>.+?)\.\.\.$`. The groups bear the
  // placeholders' names, so `found.groups` can fill the translated template directly. A template
  // must not use the same placeholder twice, since two groups of one name are a syntax error here.
  // With the `s` flag a value may contain line breaks.
  return { template, pattern: new RegExp(`^${literal.replace(/\{(\w+)\}/g, '(?<$1>.+?)')}$`, 's') };
});

/**
 * Tries the sentence as it stands before the templates. Null means that the catalog has nothing
 * for it; a template that fits but is not translated does not end the search.
 */
function translated(sentence: string): string | null {
  if (isTranslated(sentence)) return t(sentence);
  for (const { template, pattern } of NAMING) {
    const found = pattern.exec(sentence);
    if (found && isTranslated(template)) return t(template, found.groups);
  }
  return null;
}

/**
 * Splits only at a blank between an end mark and a capital letter. Both are merely looked at, not
 * consumed, so joining the parts with a blank restores the text.
 */
const SENTENCE_END = /(?<=[.!?…]) (?=\p{Lu})/u;

/** Several sentences may stand in a row, and only together be a known one. */
const MOST_SENTENCES = 12;

/**
 * Takes the longest run of sentences that is known, then goes on behind it. With A, B and C, where
 * "A B" and "C" are known, it tries "A B C", then "A B", and continues at C. A sentence that
 * begins no known run is kept as it is.
 */
function translatedParts(text: string): string | null {
  // Asks for one more than the limit, so that a longer text can be told from one of exactly
  // twelve. The limit bounds the work: twelve unknown sentences already take 78 lookups.
  const sentences = text.split(SENTENCE_END, MOST_SENTENCES + 1);
  if (sentences.length > MOST_SENTENCES) return null;
  const parts: string[] = [];
  let isKnown = false;
  for (let from = 0; from < sentences.length; ) {
    let to = sentences.length;
    let part: string | null = null;
    // `to--` lowers the end even when the run is found, so the run really ended at `to + 1`, which
    // is where the search goes on.
    while (to > from && part === null) part = translated(sentences.slice(from, to--).join(' '));
    isKnown ||= part !== null;
    parts.push(part ?? sentences[from]!);
    from = part === null ? from + 1 : to + 1;
  }
  // Null when nothing was known, so that the caller can return the message untouched.
  return isKnown ? parts.join(' ') : null;
}

export function hostErrorText(message: string): string {
  const sentence = message.trim();
  if (KNOWN.has(sentence)) return t(sentence);
  // Checked before the language, so English readers too get the helpful sentence in place of a
  // message with a code such as ENOSPC.
  const system = SYSTEM.find(([code]) => code.test(sentence))?.[1];
  if (system) return t(system);
  // The lookup sees each spaced long dash as a colon, as in "could not be downloaded: Agent Vantle
  // lost". If nothing is known, the person reads the original message and not this changed copy.
  return language() === 'en' ? message : (translatedParts(sentence.replace(/ \u2014 /g, ': ')) ?? message);
}

/**
 * A mark ends the sentence only before a blank or the end of the text, so the point in "1.2" does
 * not.
 */
const FIRST_SENTENCE = /^.*?[.!?](?= |$)/;

/** What a skill is for. The rest of a shipped skill's description tells the agent when to use another one. */
export function skillText(description: string): string {
  const [first = ''] = description.match(FIRST_SENTENCE) ?? [];
  return isTranslated(first) ? t(first) : descriptionText(description);
}
