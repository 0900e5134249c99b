/*
 * Renders a strip that invites to connect apps, or nothing, depending on the states of the apps it
 * is given. It keeps no state: after `onDismiss` it stays until the host stops rendering it.
 */
import { IconButton } from '../../icon-button';
import { AppLogoRotator } from './app-logo';
import { BANNER_MAX_CONNECTED, type ConnectApp, formatPlaceholders, popularFirst, type Wording } from './apps';

/** A few are enough to tell what is meant. */
const LOGOS = 5;

interface BannerProps {
  apps: readonly ConnectApp[];
  onConnect(): void;
  onDismiss(): void;
  t?: Wording;
}

/** Whoever has few apps connected is invited. */
export const invitesToConnect = (apps: readonly ConnectApp[]): boolean =>
  apps.some(({ state }) => state === 'not-connected') && apps.filter(({ state }) => state === 'connected').length < BANNER_MAX_CONNECTED;

export function ConnectBanner({ apps, onConnect, onDismiss, t = formatPlaceholders }: BannerProps) {
  // Two connected apps and one not connected show the banner; a third connected one hides it.
  // Pending and unavailable apps count for neither side, so a list of those alone shows nothing.
  if (!invitesToConnect(apps)) return null;
  return (
    <section className="av-connectbanner" aria-label={t('Connect your apps')}>
      <AppLogoRotator apps={popularFirst(apps.filter(({ state }) => state === 'not-connected')).slice(0, LOGOS)} />
      <span className="av-grow">{t('Work mode is better with your apps connected')}</span>
      <button type="button" className="av-btn is-small" onClick={onConnect}>
        {t('Connect')}
      </button>
      <IconButton icon="x" label={t('Dismiss')} className="is-small" onClick={onDismiss} />
    </section>
  );
}
