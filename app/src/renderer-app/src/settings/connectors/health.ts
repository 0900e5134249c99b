/** In words: whether a connection works. */
import type { ConnectorView, McpServerConfig } from '@agent-vantle/contract';
import { hostErrorText } from '../../host-errors';
import { t } from '../../i18n';

export type CardState = 'connected' | 'not-connected' | 'error' | 'starting' | 'off';

/**
 * Made by the two functions below and spread into `StatusLine`. `retry` makes `ConnectionTools`
 * offer its Retry button.
 */
export interface Health {
  state: CardState;
  text: string;
  detail?: string;
  retry?: boolean;
  /** Only a new sign-in helps. */
  expired?: boolean;
}

/**
 * Expiry is tested first, so it wins even when there is no view yet. It is the one error without
 * `retry`, since trying again cannot renew a sign-in. A missing view counts as starting.
 */
export function connectorHealth(view: ConnectorView | undefined, expired: boolean): Health {
  if (expired || view?.status === 'expired')
    return { state: 'error', text: t('Sign-in expired'), detail: t('Reconnect to keep using your own account.'), expired: true };
  if (!view || view.status === 'starting') return { state: 'starting', text: t('Starting') };
  switch (view.status) {
    case 'connected':
      return { state: 'connected', text: t('Connected'), ...(view.tools && { detail: t('{n} tools available to the agent', { n: view.tools.length }) }) };
    case 'no-tools':
      return { state: 'error', text: t('Connected, no tools available'), retry: true };
    default: {
      // Either part may be missing. With neither, the joined text is empty and `detail` is left
      // out altogether.
      const detail = [view.error && hostErrorText(view.error), view.retrying && t('Retrying in the background.')].filter(Boolean).join(' ');
      return { state: 'error', text: t('Not working'), ...(detail && { detail }), retry: true };
    }
  }
}

export type EngineStatus = Readonly<Record<string, { status: string; error?: string }>>;

/** Of a server that the person added. */
export function serverState(name: string, { disabled }: McpServerConfig, views: readonly ConnectorView[], engine: EngineStatus): Health {
  const view = views.find(({ id }) => id === name);
  // The engine lists what it runs in the current folder; elsewhere the server may be up already.
  const { status = view?.status, error = view?.error } = engine[name] ?? {};
  // Prepared for both failing cases below, which differ only in their text.
  const failed = { state: 'error' as const, retry: true, ...(error && { detail: hostErrorText(error) }) };
  if (disabled) return { state: 'off', text: t('Off') };
  // Goes before the test for `connected`: a server that the engine reports as connected but whose
  // view has `no-tools` is shown as an error.
  if (view?.status === 'no-tools') return { ...failed, text: t('Connected, no tools available') };
  if (status === 'connected') return { state: 'connected', text: t('Connected') };
  // A status that is neither `connected` nor `failed`, or none at all, reads as starting.
  return status === 'failed' ? { ...failed, text: t('Failed') } : { state: 'starting', text: t('Starting') };
}
