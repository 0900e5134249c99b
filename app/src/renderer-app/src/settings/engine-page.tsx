/*
 * Shows the state that the store holds for the engine, and lets the person ask the host for a
 * restart; the button changes nothing here itself.
 */
import { SettingsRow } from '@agent-vantle/ui';
import { host } from '../bridge';
import { t } from '../i18n';
import { useStore } from '../store';
import { Card } from './controls';

/** The program that runs the agent. */
export function EnginePage() {
  const { state, engineVersion } = useStore((now) => now.health);
  // The brackets belong to the version: with 1.2 the text has “ (1.2)” before the full stop,
  // without one nothing.
  const running = t('Running{version}.', { version: engineVersion ? ` (${engineVersion})` : '' });
  return (
    <Card>
      <SettingsRow
        name={t('Engine')}
        description={<span role="status">{state === 'ready' ? running : t('State: {state}', { state })}</span>}
        control={
          <button type="button" className="av-btn" onClick={() => void host().engine.restart()}>
            {t('Restart engine')}
          </button>
        }
      />
    </Card>
  );
}
