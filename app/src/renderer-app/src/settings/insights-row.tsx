import { t } from '../i18n';
import { saveSettings, useStore } from '../store';
import { SwitchRow } from './controls';

/** Stands with the other choices, and where the person reads what leaves this computer. */
export function InsightsRow() {
  const shared = useStore((state) => state.settings?.shareInsights !== false);
  return (
    <SwitchRow
      name={t('Help improve Agent Vantle')}
      description={t(
        'Share the first message of each new task so we learn what people use Agent Vantle for. Only labels such as the kind of work and the language are kept, never the message or your account.',
      )}
      checked={shared}
      onChange={(shareInsights) => void saveSettings({ shareInsights })}
    />
  );
}
