/** What the cards of all connections share. */
import { AppLogo, Icon } from '@agent-vantle/ui';
import type { ReactNode } from 'react';
import { LOGOS } from '../../connect/logos';
import { hostErrorText } from '../../host-errors';
import { t } from '../../i18n';
import type { Health } from './health';
import type { ConnectorsState, TestResult } from './use-connectors';

/**
 * Hidden from screen readers because the name stands next to it as text wherever it is used here.
 */
export const ServiceMark = ({ id, name }: { id: string; name: string }) => (
  <span className="av-servicemark" aria-hidden>
    <AppLogo app={{ name: name.toUpperCase(), logo: LOGOS[id] ?? '' }} size={24} />
  </span>
);

/**
 * Takes a whole `Health` so that callers can spread one in; `retry` and `expired` are not shown
 * here. The detail may be a host's own text, so its direction follows its content.
 */
export const StatusLine = ({ state, text, detail }: Health) => (
  <div className="av-statusline">
    <p className="av-status" data-state={state}>
      {text}
    </p>
    {detail && (
      <p className="av-hint" dir="auto">
        {detail}
      </p>
    )}
  </div>
);

interface ConnectionProps {
  id: string;
  name: string;
  meta: string;
  about?: ReactNode;
  /** At the line's end: how it stands, or the one thing to do. */
  side?: ReactNode;
  /** Below, for connections that are in use. */
  children?: ReactNode;
}

/**
 * The `bdi` keeps a name written in the other direction from reordering the words around it.
 * Without `side` or `children` their wrappers are left out too.
 */
export const Connection = ({ id, name, meta, about, side, children }: ConnectionProps) => (
  <li className="av-connection">
    <ServiceMark id={id} name={name} />
    <div className="av-connection__text">
      <h3>
        <bdi>{name}</bdi> <small>{meta}</small>
      </h3>
      {about}
    </div>
    {side && <div className="av-connection__side">{side}</div>}
    {children && <div className="av-connection__more">{children}</div>}
  </li>
);

/**
 * `id` has to be the one under which `page.tests` keeps the result, or the button would not notice
 * a running test.
 */
export function ConnectionTools({ id, health, page }: { id: string; health: Health; page: ConnectorsState }) {
  // False as well when no test was ever asked for.
  const busy = page.tests[id]?.busy === true;
  return (
    <>
      {health.retry && (
        <button type="button" className="av-btn is-small" onClick={() => void page.retry(id)}>
          {t('Retry')}
        </button>
      )}
      <button type="button" className="av-btn is-small" disabled={busy} onClick={() => void page.test(id)}>
        {t(busy ? 'Testing' : 'Test connection')}
      </button>
    </>
  );
}

/**
 * Shows nothing before the first test or during one, so an old outcome disappears once a new test
 * is running.
 */
export function TestOutcome({ result }: { result?: TestResult }) {
  if (!result || result.busy) return null;
  if (!result.ok)
    return (
      <p role="alert" className="av-error" dir="auto">
        {result.error ? hostErrorText(result.error) : t('The connection check failed.')}
      </p>
    );
  // A passed test that reports no tools is still a success, but says that there are none.
  const { tools = [] } = result;
  return (
    <details open className="av-testoutcome">
      <summary>
        <Icon name="chev-right" className="av-fold" />
        <span role="status">{tools.length > 0 ? t('Works. The agent sees {n} tools:', { n: tools.length }) : t('Connected, no tools available')}</span>
      </summary>
      <ul>
        {tools.map((tool) => (
          <li key={tool}>
            <code dir="ltr">{tool}</code>
          </li>
        ))}
      </ul>
    </details>
  );
}
