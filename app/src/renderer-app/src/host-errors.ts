/** The host words its failures in fixed sentences; exactly these are translated, anything else is shown as it came. */
import { HOST_ERRORS } from '@agent-vantle/contract';
import { t } from './i18n';

const KNOWN = new Set<string>(Object.values(HOST_ERRORS));

export function hostErrorText(message: string): string {
  const sentence = message.trim();
  return KNOWN.has(sentence) ? t(sentence) : message;
}
