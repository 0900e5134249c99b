/** What the agent may do on its own, and where the person's data stays. */
import { SettingsBlock, SettingsRow } from '@agent-vantle/ui';
import { useState } from 'react';
import { host, LINKS } from '../bridge';
import { APPROVAL } from '../chat/dock/approval-picker';
import { t } from '../i18n';
import { savedPlacement, saveSettings, setSavedPlacement, useStore } from '../store';
import { Card, open, SelectRow, SwitchRow } from './controls';
import { InsightsRow } from './insights-row';
import { setPreference, tryIt } from './preferences';

/**
 * The three rows save by three routes: approvals through saveSettings, the place of new chats
 * through setSavedPlacement, and notifications through setPreference, which shows the change at
 * once and takes it back if it can't be stored.
 */
function Safety() {
  // The value must have an entry in APPROVAL, the fallback 'ask' included. The description below
  // looks it up without a check, so an id missing from that list would make the whole page fail to
  // draw.
  const approval = useStore((state) => state.settings?.approval ?? 'ask');
  const notifications = useStore((state) => state.settings?.notifications !== false);
  // Starts from the saved choice, or 'ask' when there is none. The saved value isn't read through
  // the store hook, so this copy is what makes the list redraw.
  const [placement, setPlacement] = useState<'ask' | 'new' | 'same'>(savedPlacement() ?? 'ask');
  return (
    <Card>
      <SelectRow
        name={t('Approvals')}
        description={t(APPROVAL.find(({ id }) => id === approval)!.summary)}
        value={approval}
        options={APPROVAL.map(({ id, title }) => ({ id, label: t(title) }))}
        onChoose={(id) => void saveSettings({ approval: id })}
      />
      <SelectRow<'ask' | 'new' | 'same'>
        name={t('New chats')}
        description={t('Where a new chat keeps its files.')}
        value={placement}
        options={[
          { id: 'ask', label: t('Ask every time') },
          { id: 'new', label: t('New folder in the project') },
          { id: 'same', label: t('The project folder') },
        ]}
        onChoose={(id) => {
          // Both calls are needed: the first updates the list on screen, the second keeps the
          // choice for later. With only the second, the list would spring back to the old value.
          setPlacement(id);
          setSavedPlacement(id);
        }}
      />
      <SwitchRow
        name={t('Notifications')}
        description={t('Tell me when a task finishes, fails or needs my approval while the app is in the background.')}
        checked={notifications}
        onChange={(on) => setPreference({ notifications: on }, { notifications: on })}
      />
    </Card>
  );
}

/**
 * The insights row is the same component as on the general page and reads the same setting, so the
 * two agree. Opening the logs goes through tryIt, which shows a toast if the host refuses.
 */
export const PrivacyPage = () => (
  <>
    <SettingsBlock title={t('Safety')}>
      <Safety />
    </SettingsBlock>
    <SettingsBlock title={t('Your data')}>
      <Card>
        <SettingsRow
          name={t('Conversations')}
          description={t(
            'Conversations and files stay on this computer. Messages go to Agent Vantle to get answers, and the first one of each chat also to learn what people need, unless you switch that off below. Your account key never reaches the engine or its commands.',
          )}
        />
        <InsightsRow />
        <SettingsRow
          name={t('Diagnostic logs')}
          description={t('Logs stay on this computer and have secrets removed. Share them with support only if you choose to.')}
          control={
            <button type="button" className="av-btn" onClick={() => void tryIt(host().openLogs())}>
              {t('Open logs folder')}
            </button>
          }
        />
        <SettingsRow
          name={t('Privacy policy')}
          control={
            <button type="button" className="av-btn" onClick={() => open(LINKS.privacy)}>
              {t('Read the policy')}
            </button>
          }
        />
      </Card>
    </SettingsBlock>
  </>
);
