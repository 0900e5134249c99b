/** Lines around the composer that tell how things stand. */
import { DockNotice } from '@agent-vantle/ui';
import { useEffect } from 'react';
import { host, LINKS } from '../../bridge';
import { t } from '../../i18n';
import { cancelQueued, offlineHere, setState, useStore } from '../../store';
import { usageAlertVisible } from '../../usage-alert';

/**
 * Shows the usage alert while usageAlertVisible allows it for the open chat. Dismissing sets
 * usageAlert to null for the whole store, so it is gone from the other chats too.
 */
export function AllowanceNotice() {
  const chatId = useStore((state) => state.activeId);
  const alert = useStore((state) => (usageAlertVisible(state.usageAlert, state.activeId, false) ? state.usageAlert : null));
  const isNew = alert !== null && !alert.seenIn;
  // The first chat to show the alert is stamped into it as seenIn, which turns isNew false, so a
  // chat opened later can't overwrite the stamp. Without an open chat nothing is stamped until an
  // id appears.
  useEffect(() => {
    // The alert may have become null since the render, and the && then leaves it null instead of
    // building a half-filled object.
    if (isNew && chatId) setState(({ usageAlert }) => ({ usageAlert: usageAlert && { ...usageAlert, seenIn: chatId } }));
  }, [isNew, chatId]);
  if (!alert) return null;
  // Only a payment alert may lead to its own url. One without a url, and alerts of other kinds,
  // lead to the billing page.
  const payment = alert.action === 'payment';
  return (
    <DockNotice onDismiss={() => setState({ usageAlert: null })}>
      {payment
        ? t('Your last payment did not go through. Retry it or change your card.')
        : alert.message || t('You have used {n}% of your allowance.', { n: alert.level })}{' '}
      <button type="button" className="av-linkbtn" onClick={() => void host().openExternal((payment && alert.url) || LINKS.billing)}>
        {payment ? t('Fix payment') : t('Top up')}
      </button>
    </DockNotice>
  );
}

/**
 * A starting engine shows the line even when nothing waits. Any other state short of ready shows
 * it only for a waiting message, so a failed engine with nothing queued renders nothing.
 */
export function StartingLine() {
  const engine = useStore((state) => state.health.state);
  const waits = useStore((state) => offlineHere(state) !== null);
  if (engine === 'ready' || (engine !== 'starting' && !waits)) return null;
  // A failed engine starts only when the person asks it to.
  const promise = engine === 'failed' ? t('Your message sends when the engine is back.') : t('Starting… Your message sends in a moment.');
  return (
    <p role="status" className="av-dock__line">
      {waits ? promise : t('Starting…')}{' '}
      {waits && (
        <button type="button" className="av-linkbtn" onClick={cancelQueued}>
          {t('Edit message')}
        </button>
      )}
    </p>
  );
}
