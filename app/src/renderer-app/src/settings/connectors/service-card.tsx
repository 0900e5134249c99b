/** An app that the person signs in to with their own account. */
import type { ConnectorApproval, SignInState } from '@agent-vantle/contract';
import type { ConnectorDef } from '@agent-vantle/contract/connector-catalog';
import { copyText, useModal } from '@agent-vantle/ui';
import { useId } from 'react';
import { SITE } from '../../bridge';
import { NO_SIGN_IN } from '../../connect/connections';
import { WEB_CONNECTORS_URL } from '../../connector-catalog';
import { msg, t } from '../../i18n';
import { getState, saveSettings, setState, useStore } from '../../store';
import { open } from '../controls';
import { connectorHealth } from './health';
import { Connection, ConnectionTools, ServiceMark, StatusLine, TestOutcome } from './parts';
import type { ConnectorsState } from './use-connectors';

/** A row of the catalog, or a host that the catalog does not list. */
export type Service = Omit<ConnectorDef, 'url' | 'domains'>;

/**
 * Typed over all categories, so a new one in the catalog doesn't compile until it has a label
 * here.
 */
export const CATEGORY_LABELS: Readonly<Record<ConnectorDef['category'], string>> = {
  creative: msg('Creative'),
  productivity: msg('Productivity'),
  google: msg('Google'),
  payments: msg('Payments'),
  marketing: msg('Marketing'),
  developer: msg('Developer tools'),
};

const MODES: readonly { id: ConnectorApproval; label: string }[] = [
  { id: 'ask', label: msg('Always ask') },
  { id: 'allow', label: msg('Allow automatically') },
  { id: 'never', label: msg('Never allow') },
];

/**
 * An app without a stored choice is shown as `ask`.
 */
function ApprovalSelect({ id, name }: { id: string; name: string }) {
  const mode = useStore((state) => state.settings?.connectorApproval[id] ?? 'ask');
  // Sends the whole map with one entry changed. It is read from the store at the moment of
  // choosing, not at render, so choices made for other apps meanwhile are kept.
  const choose = (choice: ConnectorApproval) => void saveSettings({ connectorApproval: { ...getState().settings?.connectorApproval, [id]: choice } });
  return (
    <label className="av-connection__approval">
      <span className="av-muted">{t('Actions')}</span>
      <select
        className="av-input"
        aria-label={t('Actions of {name}', { name })}
        value={mode}
        onChange={(event) => choose(event.target.value as ConnectorApproval)}
      >
        {MODES.map((choice) => (
          <option key={choice.id} value={choice.id}>
            {t(choice.label)}
          </option>
        ))}
      </select>
    </label>
  );
}

interface CardProps {
  service: Service;
  page: ConnectorsState;
  /**
   * Asks for the consent dialog; the sign-in itself doesn't start with it.
   */
  onConsent(): void;
}

/**
 * Brings together what the host reports about the sign-in, what the page is waiting for and how
 * the running connector does, then derives one status and one set of actions. An app that is not
 * in use shows them at the end of its line. One that is in use shows them below, with the code,
 * the test outcome and the approval choice as they apply.
 */
export function ServiceCard({ service, page, onConsent }: CardProps) {
  const { id, name, kind, summary, paid, beta } = service;
  const { github, services } = page.connections;
  const isGithub = kind === 'github';
  // GitHub keeps its state apart from the other services and tells only whether it is connected,
  // so the remaining fields come from `NO_SIGN_IN`.
  const { authorized, expired, signingIn, account }: SignInState = isGithub
    ? { ...NO_SIGN_IN, authorized: github?.connected === true }
    : (services[id] ?? NO_SIGN_IN);
  const code = isGithub ? github?.pending : null;
  // Either sign is enough: the service's own state, or the page's set of sign-ins that it waits
  // for.
  const isWaiting = signingIn || page.waiting.has(id);
  const site = new URL(SITE).host;
  // Found by its app, since the connector's own id may differ from the service's. Tests are
  // therefore looked up by `view?.id ?? id`.
  const view = page.views.find((connector) => connector.app === id);
  // Null for GitHub, Google and apps without a sign-in; the status line then falls back to plain
  // words about the sign-in.
  const health = kind === 'mcp' && (authorized || expired) ? connectorHealth(view, expired) : null;
  const login = isGithub && authorized && github?.login;

  // `spoken` names the app for screen readers, as many cards have a button with the same short
  // label. Without it the label itself is read.
  const button = (label: string, act: () => void, look = '', spoken?: string) => (
    <button type="button" className={`av-btn is-small ${look}`} aria-label={spoken} onClick={act}>
      {label}
    </button>
  );
  const cancel = () => button(t('Cancel'), () => void page.cancel(id));
  const signIn = () => void page.connect(id);
  // The first case that fits wins, so the order matters. A pending code goes before waiting,
  // because its card needs the buttons to copy the code and continue, not a disabled one.
  function actions() {
    if (code)
      return (
        <>
          {button(t('Continue to {name}', { name }), signIn, 'is-accent')}
          {button(t('Copy code'), () => void copyText(code.userCode))}
          {cancel()}
        </>
      );
    if (kind === 'google') return button(t('Open {site}', { site }), () => open(WEB_CONNECTORS_URL));
    if (isWaiting)
      return (
        <>
          <button type="button" className="av-btn is-small" disabled>
            {t('Waiting for the browser')}
          </button>
          {cancel()}
        </>
      );
    // Comes before the tests of `authorized`, so an expired sign-in is renewed directly, without
    // the consent dialog.
    if (health?.expired) return button(t('Reconnect'), signIn, 'is-accent', t('Reconnect {name}', { name }));
    // An app that is known from the account but not signed in on this computer also skips the
    // dialog.
    if (!authorized && account) return button(t('Sign in'), signIn, 'is-accent', `${t('Sign in')}${t(': ')}${name}`);
    // Only this first connection goes through `onConsent`.
    if (!authorized) return button(t('Connect'), onConsent, '', t('Connect {name}', { name }));
    // From here on the app is authorized. One that comes from the account has no Disconnect here
    // but leads to the account page.
    return (
      <>
        {health && <ConnectionTools id={view?.id ?? id} health={health} page={page} />}
        {account
          ? button(t('Account sync'), () => setState({ view: { name: 'settings', page: 'account' } }))
          : button(t('Disconnect'), () => void page.disconnect(id))}
      </>
    );
  }

  // Without `health` the words are chosen in order: connected, waiting, known from the account,
  // not connected. A GitHub sign-in with a pending code thus reads "Waiting for the browser" while
  // its state is still `not-connected`.
  const status = (
    <StatusLine
      {...(health ?? {
        state: authorized ? 'connected' : 'not-connected',
        text: t(authorized ? 'Connected' : code || isWaiting ? 'Waiting for the browser' : account ? 'Not signed in on this computer' : 'Not connected'),
        ...(login && { detail: `${t('Signed in as')} ${login}` }),
      })}
    />
  );
  // An expired or unfinished sign-in counts as in use, since its status and buttons need the room
  // below.
  const isInUse = authorized || expired || isWaiting || Boolean(code);
  return (
    <Connection
      id={id}
      name={name}
      meta={`${t(CATEGORY_LABELS[service.category])}${beta ? ` · ${t('Beta')}` : ''}`}
      about={
        <>
          {summary && <p>{t(summary)}</p>}
          {paid && <p className="av-hint">{t('Uses your own {name} account and credits.', { name })}</p>}
          {kind === 'google' && (
            <p className="av-hint">{t('Connect on {site}. Google connects through your Agent Vantle account on the web, not on this computer.', { site })}</p>
          )}
        </>
      }
      side={
        !isInUse && (
          <>
            {kind !== 'google' && status}
            {actions()}
          </>
        )
      }
    >
      {isInUse && (
        <>
          {status}
          {health && <TestOutcome result={page.tests[view?.id ?? id]} />}
          {code && (
            <p className="av-connection__code">
              {t('Confirm this code in your browser:')} <output dir="ltr">{code.userCode}</output>
            </p>
          )}
          <div className="av-connection__actions">
            {authorized && kind === 'mcp' && <ApprovalSelect id={id} name={name} />}
            {actions()}
          </div>
        </>
      )}
    </Connection>
  );
}

/**
 * The texts serve as keys, so they have to differ within one list.
 */
const Items = ({ title, items }: { title: string; items: readonly string[] }) => (
  <div>
    <h3>{title}</h3>
    <ul>
      {items.map((item) => (
        <li key={item}>{item}</li>
      ))}
    </ul>
  </div>
);

/** Before a sign-in starts: what the app gives the agent, and what it may cost. */
export function ConsentDialog({ service, onConnect, onClose }: { service: Service; onConnect(): void; onClose(): void }) {
  const { id, name, paid, creditNote, reads, does, limits } = service;
  // Ties the dialog to its heading, which gives it its accessible name.
  const titleId = useId();
  const dialog = useModal();
  return (
    <dialog
      ref={dialog}
      className="av-dialog av-consent"
      aria-labelledby={titleId}
      onCancel={(event) => {
        // Keeps the browser from closing the dialog by itself. The parent is told instead and
        // decides whether it is still rendered. The key handler below leaves out an Escape that
        // only ends the composing of a character.
        event.preventDefault();
        onClose();
      }}
      onKeyDown={(event) => event.key === 'Escape' && !event.nativeEvent.isComposing && onClose()}
    >
      <form
        onSubmit={(event) => {
          // Submitting must not load a new page; it only passes the consent on through
          // `onConnect`.
          event.preventDefault();
          onConnect();
        }}
      >
        <header className="av-row">
          <ServiceMark id={id} name={name} />
          <div>
            <h2 id={titleId} className="av-dialog__title">
              {t('Connect {name}', { name })}
            </h2>
            <p className="av-hint">{t('Uses your own account')}</p>
          </div>
        </header>
        {paid && (
          <p className="av-notice is-warn">
            <span>
              <b>{t('Uses your own {name} account and credits.', { name })}</b> {creditNote && t(creditNote)}
            </span>
          </p>
        )}
        {reads.length > 0 && <Items title={t('What Agent Vantle can read')} items={reads.map((item) => t(item))} />}
        <Items
          title={t('What the agent can do')}
          items={does.length > 0 ? does.map((item) => t(item)) : [t('Use the tools {name} offers, with your account and its limits.', { name })]}
        />
        {limits && <p>{t(limits)}</p>}
        <p className="av-muted">{t('The agent asks you before it changes files or runs commands. You can disconnect at any time here.')}</p>
        <p className="av-muted">
          {t('You sign in on the {name} page in your browser. Agent Vantle stores the sign-in securely on this computer and never sees your password.', {
            name,
          })}
        </p>
        <div className="av-dialog__actions">
          <button type="button" className="av-btn" onClick={onClose}>
            {t('Cancel')}
          </button>
          <button type="submit" className="av-btn is-accent">
            {t('Continue to {name}', { name })}
          </button>
        </div>
      </form>
    </dialog>
  );
}
