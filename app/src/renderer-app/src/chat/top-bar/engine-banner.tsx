/** Tells what keeps the whole window from working: an engine that is away, or a full disk. A normal start is told beside the message box instead. */
import { HOST_ERRORS } from '@agent-vantle/contract';
import { Icon } from '@agent-vantle/ui';
import { host } from '../../bridge';
import { hostErrorText } from '../../host-errors';
import { t } from '../../i18n';
import { useStore } from '../../store';

export function EngineBanner() {
  const { state: engine, lastError } = useStore((state) => state.health);
  if (engine === 'ready' || engine === 'starting') return null;
  if (engine === 'failed') {
    return (
      <div role="alert" className="av-enginebar av-notice is-danger">
        <Icon name="alert" />
        <span className="av-grow">{lastError === HOST_ERRORS.noSpace ? hostErrorText(lastError) : t('The engine stopped and could not restart.')}</span>
        <button type="button" className="av-btn is-small" onClick={() => void host().engine.restart()}>
          {t('Try again')}
        </button>
      </div>
    );
  }
  return (
    <div role="status" className="av-enginebar av-notice">
      <Icon name="refresh" className="av-turning" />
      {engine === 'restarting' ? t('The engine is restarting.') : t('Starting the engine.')}
    </div>
  );
}

/** Until the copy on disk is there again, the words are in this window only. */
export function UnsavedBanner() {
  const reason = useStore((state) => state.unsaved);
  if (reason === null) return null;
  return (
    <div role="alert" className="av-enginebar av-notice is-danger">
      <Icon name="alert" />
      <span className="av-grow">
        {t('{reason} Keep this window open until then: what you wrote is not saved yet.', { reason: hostErrorText(reason) || t('That did not work.') })}
      </span>
    </div>
  );
}
