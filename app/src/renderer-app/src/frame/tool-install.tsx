/** Offers the tools that a task lacks, installs them, and lets the agent go on with them. */
import { Icon } from '@agent-vantle/ui';
import { useEffect } from 'react';
import { host } from '../bridge';
import { t } from '../i18n';
import type { State } from '../store';
import { useToolKit } from '../tool-kit';

const SEEN_MS = 4000;

interface ToolInstallProps {
  need: NonNullable<State['toolNeed']>;
  onClose(): void;
  /** How long an installation that nobody asked for tells that it is done. */
  seenMs?: number;
}

/**
 * The props and the tool kit's state decide everything drawn here: a ready kit shows "Ready" with
 * Close, anything else shows the install button with "Not now". `sessionId` may be missing, and
 * then no session is told that the tool is there.
 */
export function ToolInstall({ need: { id, sessionId, title, purpose, size, background }, onClose, seenMs = SEEN_MS }: ToolInstallProps) {
  const { kit, progress, tried, install } = useToolKit(id);
  const isReady = kit?.ready === true;
  const busy = progress !== null;
  // Either false or a text that is never empty: a failure counts only after an attempt that has
  // ended without a ready kit, and a kit without its own error gets the general sentence.
  const error = tried && !busy && !isReady && (kit?.error || t('Install failed.'));

  // Telling the host comes first, because the next line may already close the banner. A tool that
  // is ready without an attempt closes at once. After an attempt the banner stays until the person
  // closes it, except for a background installation, which closes after `seenMs`. `onClose` is not
  // among the dependencies, so a new function from the parent does not start the wait again.
  useEffect(() => {
    if (!isReady) return;
    if (sessionId) void host().toolReady(sessionId, id);
    if (!tried) return onClose();
    if (!background) return;
    const timer = setTimeout(onClose, seenMs);
    return () => clearTimeout(timer);
  }, [isReady, tried]);

  const action = busy ? t('Installing...') : error ? t('Retry') : t('Install');
  return (
    <section aria-label={t(title)} className={`av-banner av-toolneed${error ? ' is-danger' : ''}`}>
      <Icon name={isReady ? 'check' : 'download'} />
      <div className="av-grow">
        <p>
          <strong>{t(title)}</strong> {t(purpose)} <span className="av-muted">{t(size)}</span>
        </p>
        <p aria-live="polite" className="av-hint">
          {progress}
        </p>
        {error && (
          <p role="alert" className="av-toolneed__error">
            {error}
          </p>
        )}
        {!busy && !isReady && kit?.detail && <p className="av-hint">{kit.detail}</p>}
      </div>
      {isReady ? (
        <>
          <span role="status">{t('Ready')}</span>
          <button type="button" className="av-btn is-small" onClick={onClose}>
            {t('Close')}
          </button>
        </>
      ) : (
        <>
          <button type="button" className="av-btn is-small is-accent" disabled={busy} onClick={() => void install()}>
            {action}
          </button>
          <button type="button" className="av-btn is-small is-ghost" onClick={onClose}>
            {t('Not now')}
          </button>
        </>
      )}
    </section>
  );
}
