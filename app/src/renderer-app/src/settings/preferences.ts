/** Choices that the shell keeps, not the runtime: the window shows them at once, and takes back what could not be stored. */
import type { HostApi, Outcome, VantleSettings } from '@agent-vantle/contract';
import { host } from '../bridge';
import { failureText } from '../host-errors';
import { t } from '../i18n';
import { setState, toast } from '../store';

type Shown = Partial<Pick<VantleSettings, 'showReasoning' | 'updateCheck' | 'notifications'>>;

export function setPreference(stored: Parameters<HostApi['prefsSet']>[0], shown: Shown): void {
  let before: VantleSettings | null = null;
  setState(({ settings }) => {
    before = settings;
    return settings ? { settings: { ...settings, ...shown } } : {};
  });
  const takeBack = () => {
    const old = Object.fromEntries(Object.keys(shown).map((key) => [key, before?.[key as keyof Shown]]));
    setState(({ settings }) => (settings && before ? { settings: { ...settings, ...old } } : {}));
    toast(t('That did not work.'));
  };
  host()
    .prefsSet(stored)
    .then(({ ok }) => ok || takeBack(), takeBack);
}

/** Waits for an answer and says why when it is a refusal; whether it worked. */
export async function tryIt(answer: Promise<Outcome>, done?: string): Promise<boolean> {
  const result = await answer.catch((error) => ({ ok: false as const, error: failureText(error) }));
  // A dialog that the person closed is no failure.
  if (!result.ok && (('cancelled' in result && result.cancelled) || ('canceled' in result && result.canceled))) return false;
  if (!result.ok) toast(result.error || t('That did not work.'));
  else {
    const kept = 'kept' in result && typeof result.kept === 'string' ? t('A copy is kept in {folder}.', { folder: result.kept }) : '';
    if (done || kept) toast([done, kept].filter(Boolean).join(' '));
  }
  return result.ok;
}
