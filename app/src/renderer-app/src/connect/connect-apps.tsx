/** "Connect your apps": the line above the first message box, and the dialog behind it. */
import { type ConnectApp, ConnectBanner, ConnectorsPopup, invitesToConnect } from '@agent-vantle/ui';
import { type ReactNode, useEffect, useEffectEvent, useState } from 'react';
import { host, SITE } from '../bridge';
import { CONNECTORS } from '../connector-catalog';
import { useHint } from '../hints';
import { hostErrorText } from '../host-errors';
import { msg, t } from '../i18n';
import { setState } from '../store';
import { type Connections, NO_SIGN_IN, readConnections, SIGN_IN_LOOK_MS, serviceName, startSignIn } from './connections';
import { LOGOS } from './logos';

/**
 * `msg` leaves the translating to `t`, which runs when the popup asks for a label. A category that
 * is not listed here appears under its id.
 */
const CATEGORY_LABELS: Readonly<Record<string, string>> = {
  creative: msg('Creative'),
  productivity: msg('Productivity'),
  google: msg('Google'),
  payments: msg('Payments'),
  marketing: msg('Marketing'),
  developer: msg('Developer'),
  hosting: msg('Hosting'),
};

export const openConnectors = (): void => setState({ view: { name: 'settings', page: 'mcp' } });

/** The catalog's apps, then the hosts that only this computer signs in to. `waiting` holds the sign-ins begun here. */
function appsOf({ services, github }: Connections, waiting: ReadonlySet<string>): ConnectApp[] {
  // Authorized wins over a sign-in still marked as running. A service that the host does not list
  // reads as `NO_SIGN_IN`, so it is 'pending' if begun here and 'not-connected' otherwise.
  const stateOf = (id: string, { authorized, signingIn } = services[id] ?? NO_SIGN_IN): ConnectApp['state'] =>
    authorized ? 'connected' : signingIn || waiting.has(id) ? 'pending' : 'not-connected';
  const known = CONNECTORS.map(({ id, name, category, summary, paid = false, kind }): ConnectApp => {
    const app = { id, name, category, summary: t(summary), paid, logo: LOGOS[id] ?? '' };
    // Google's apps cannot be connected from here, so they carry a note naming the site instead of
    // a sign-in state.
    if (kind === 'google') return { ...app, state: 'unavailable', note: t('Connect on {site}', { site: new URL(SITE).host }) };
    // GitHub's state comes from its own field, not from `services`, and is never 'pending' here.
    return { ...app, state: kind === 'github' ? (github?.connected ? 'connected' : 'not-connected') : stateOf(id) };
  });
  // Services that the catalog does not know are appended as hosting entries, so a sign-in reported
  // by the host is not lost from the list.
  const hosts = Object.keys(services).filter((id) => !CONNECTORS.some((app) => app.id === id));
  const summary = t('Publish and manage your sites with your own account.');
  return [...known, ...hosts.map((id) => ({ id, name: serviceName(id), category: 'hosting', summary, paid: false, logo: '', state: stateOf(id) }))];
}

/** Given whether the person has a folder to work in. */
export function useConnectApps(active: boolean): { banner: ReactNode; popup: ReactNode } {
  const [connections, setConnections] = useState<Connections | null>(null);
  const [waiting, setWaiting] = useState<ReadonlySet<string>>(new Set());
  const [error, setError] = useState<string | null>(null);
  /** Null until the account has answered. */
  const [invited, setInvited] = useState<boolean | null>(null);
  const [open, setOpen] = useState(false);
  const apps = connections ? appsOf(connections, waiting) : [];
  const isPending = apps.some(({ state }) => state === 'pending');

  // As an effect event it can be called from both effects without being one of their dependencies,
  // so a new render does not restart them.
  const load = useEffectEvent(() => void readConnections().then(setConnections));
  useEffect(() => {
    if (!active) return;
    load();
    // False only asks whether to invite; true, in `onDismiss`, turns the invitation down. A failed
    // request counts as no invitation.
    host()
      .connectBanner(false)
      .then(
        ({ ok, show }) => setInvited(ok && show),
        () => setInvited(false),
      );
  }, [active]);
  // Looks again at intervals as long as some sign-in is pending. The dependency is a yes or no, so
  // a second sign-in beside the first does not restart the timer, and the last one to end stops
  // it.
  useEffect(() => {
    if (!isPending) return;
    const timer = setInterval(() => load(), SIGN_IN_LOOK_MS);
    return () => clearInterval(timer);
  }, [isPending]);

  // Dropping the old connections puts the popup back into its loading state until the new reading
  // arrives.
  function retry(): void {
    setError(null);
    setConnections(null);
    void readConnections().then(setConnections);
  }
  const manage = () => {
    setOpen(false);
    openConnectors();
  };
  async function connect({ id }: ConnectApp): Promise<void> {
    // GitHub's code is shown in the settings.
    if (CONNECTORS.some((app) => app.id === id && app.kind !== 'mcp')) return manage();
    setWaiting((ids) => new Set([...ids, id]));
    const answer = await startSignIn(id);
    // The connections are read before the id leaves `waiting`. The other way round, an app just
    // signed in to would show as not connected until the reading arrived.
    setConnections(await readConnections());
    setWaiting((ids) => new Set([...ids].filter((other) => other !== id)));
    // A superseded attempt ends silently, as a newer one has taken its place.
    if (!answer.ok && !answer.superseded) setError(answer.error ? hostErrorText(answer.error) : t('That did not work.'));
  }

  // Three answers: true, false, and null for not known yet. With `invited` null, or true while the
  // connections are still loading, it is null; with `invited` false it is false at once, without
  // waiting for them. An error also makes it false.
  const isDue = invited && connections ? !error && invitesToConnect(apps) : invited && null;
  const shown = useHint('apps', active && isDue);
  const banner = shown && (
    <ConnectBanner
      apps={apps}
      t={t}
      onConnect={() => setOpen(true)}
      onDismiss={() => {
        // Hides the banner at once, before the host has answered.
        setInvited(false);
        host()
          .connectBanner(true)
          .catch(() => undefined); // it comes back on the next visit
      }}
    />
  );
  const popup = (
    <ConnectorsPopup
      open={open}
      apps={apps}
      loading={!connections}
      error={error}
      t={t}
      categoryLabel={(id) => t(CATEGORY_LABELS[id] ?? id)}
      onClose={() => setOpen(false)}
      onRetry={retry}
      onManage={manage}
      onConnect={(app) => void connect(app)}
    />
  );
  return { banner, popup };
}
