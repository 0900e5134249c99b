/** Tells when the agent's engine is away. A normal start is told beside the message box instead. */
import { Icon } from '@agent-vantle/ui';
import { host } from '../../bridge';
import { t } from '../../i18n';
import { useStore } from '../../store';

export function EngineBanner() {
  const engine = useStore((state) => state.health.state);
  if (engine === 'ready' || engine === 'starting') return null;
  if (engine === 'failed') {
    return (
      <div role="alert" className="av-enginebar av-notice is-danger">
        <Icon name="alert" />
        <span className="av-grow">{t('The engine stopped and could not restart.')}</span>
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
