/** The host words its failures in fixed sentences; exactly these are translated, anything else is shown as it came. */
import { HOST_ERRORS } from '@agent-vantle/contract';
import { msg, t } from './i18n';

const KNOWN = new Set<string>(Object.values(HOST_ERRORS));

const UNKNOWN = msg('Something went wrong.');

/** What the person reads of a failed call. */
export function failureText(error: unknown): string {
  const message = (error as Partial<Error> | undefined)?.message;
  return !message || message === UNKNOWN ? t(UNKNOWN) : hostErrorText(message);
}

/** What the system says of a file, in words that help. */
const SYSTEM: readonly [RegExp, string][] = [
  [/\bENOSPC\b/, msg('There is no space left on the disk. Free some, then try again.')],
  [/\b(?:EACCES|EPERM|EROFS)\b/, msg('This computer does not allow that here. Choose another folder, or change its permissions.')],
];

export function hostErrorText(message: string): string {
  const sentence = message.trim();
  if (KNOWN.has(sentence)) return t(sentence);
  const system = SYSTEM.find(([code]) => code.test(sentence))?.[1];
  return system ? t(system) : message;
}
