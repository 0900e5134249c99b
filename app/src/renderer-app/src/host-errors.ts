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

export function hostErrorText(message: string): string {
  const sentence = message.trim();
  return KNOWN.has(sentence) ? t(sentence) : message;
}
