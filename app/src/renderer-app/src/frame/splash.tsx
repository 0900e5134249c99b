import { Mark } from '@agent-vantle/ui';
import { t } from '../i18n';

export function Splash() {
  return (
    <main className="av-splash" role="status" aria-live="polite">
      <Mark className="av-splash__mark" />
      <h1 className="av-display">Agent Vantle</h1>
      <p className="av-muted">{t('Starting Agent Vantle')}</p>
    </main>
  );
}
