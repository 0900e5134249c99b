/** How the window looks and speaks, and how conversations run. */
import { LANGUAGES, type LanguageId, type TextSize } from '@agent-vantle/contract';
import { SettingsBlock } from '@agent-vantle/ui';
import { msg, t } from '../i18n';
import { saveSettings, setTextSize, type Theme, useStore } from '../store';
import { chooseTheme } from '../theme';
import { Card, PictureChoices, SelectRow, SwitchRow } from './controls';
import { InsightsRow } from './insights-row';
import { setPreference } from './preferences';

/** A window in little, in the colours of its own theme. */
const Window = ({ theme }: { theme: 'light' | 'dark' }) => (
  <span className="av-themewindow" data-theme={theme}>
    <i />
    <b />
    <b />
  </span>
);

/**
 * The labels go through t() at each render, not here, because this list is built once when the
 * module loads. The windows of one entry must differ, as their kind is also their React key:
 * system draws one light and one dark.
 */
const THEMES: readonly { id: Theme; label: string; windows: readonly ('light' | 'dark')[] }[] = [
  { id: 'light', label: msg('Light'), windows: ['light'] },
  { id: 'dark', label: msg('Dark'), windows: ['dark'] },
  { id: 'system', label: msg('System'), windows: ['light', 'dark'] },
];

/**
 * Each id does double duty: it is the value handed to setTextSize and the data-size mark on its
 * own preview.
 */
const TEXT_SIZES: readonly { id: TextSize; label: string }[] = [
  { id: 'small', label: msg('Small') },
  { id: 'medium', label: msg('Medium') },
  { id: 'large', label: msg('Large') },
];

/**
 * The names are shown as the contract gives them, without t(), so people find their language
 * whatever the window speaks. The id doubles as the lang attribute, which tells the browser and
 * screen readers what language the name is in.
 */
const LANGUAGE_NAMES = LANGUAGES.map(({ id, name }) => ({ id, label: name, lang: id }));

/**
 * The switches save in two ways. Reasoning goes through setPreference, which changes the store at
 * once and takes the change back if it can't be stored; the others go through saveSettings. No
 * switch keeps a state of its own, so each moves only when the store's settings do.
 */
function Conversation() {
  // Settings can be null, and the comparisons below decide what shows then. Tests against false
  // make reasoning and memory appear on; tests against true or 'team' make parallel agents, the
  // team and distinct brand books appear off. Changing a comparison changes the default shown to
  // everyone who never chose. Reasoning is also stored the other way round: switching it on sends
  // hideThinking false and showReasoning true.
  const settings = useStore((state) => state.settings);
  return (
    <SettingsBlock title={t('Conversation')}>
      <Card>
        <SwitchRow
          name={t('Show reasoning')}
          description={t('Show the model’s reasoning above its answer, collapsed.')}
          checked={settings?.showReasoning !== false}
          onChange={(on) => setPreference({ hideThinking: !on }, { showReasoning: on })}
        />
        <SwitchRow
          name={t('Parallel agents')}
          description={t('Let the agent run independent parts of a job at the same time. Each helper may only change the files named in its brief.')}
          checked={settings?.parallelAgents === true}
          onChange={(parallelAgents) => void saveSettings({ parallelAgents })}
        />
        <SwitchRow
          name={t('Team of agents')}
          description={t(
            'Split bigger jobs between helpers: researchers, a builder, an independent checker and a finisher. Quick questions are still answered directly.',
          )}
          checked={settings?.agentsMode === 'team'}
          onChange={(on) => void saveSettings({ agentsMode: on ? 'team' : 'single' })}
        />
        <SwitchRow
          name={t('Remember me across chats')}
          description={t('Use your name, brand and preferences from earlier chats. Only facts you stated yourself are kept, never anything sensitive.')}
          checked={settings?.accountMemory !== false}
          onChange={(accountMemory) => void saveSettings({ accountMemory })}
        />
        <InsightsRow />
        <SwitchRow
          name={t('Distinct brand books')}
          description={t(
            'Before a brand book is delivered, compare its pages with your last 20 brand books and rebuild it when it looks like an earlier one. Only layout fingerprints are kept, never the content.',
          )}
          checked={settings?.brandDistinct === true}
          onChange={(brandDistinct) => void saveSettings({ brandDistinct })}
        />
      </Card>
    </SettingsBlock>
  );
}

export function GeneralPage() {
  // The theme has its own place in the store and is changed through chooseTheme, while size and
  // language are read from the settings.
  const theme = useStore((state) => state.theme);
  // Small stands in until settings exist and whenever they hold no size, so one picture is marked
  // from the start.
  const textSize = useStore((state) => state.settings?.textSize ?? 'small');
  // 'auto' is the list's word for having no language set. Choosing it saves null, and null is read
  // back here as 'auto'; choosing a language saves its id unchanged.
  const language = useStore((state) => state.settings?.language ?? 'auto');
  return (
    <>
      <SettingsBlock title={t('Appearance')} hint={t('Choose a theme, or follow your device setting.')}>
        <PictureChoices
          name={t('Theme')}
          value={theme}
          onChoose={chooseTheme}
          choices={THEMES.map(({ id, label, windows }) => ({ id, label: t(label), preview: windows.map((kind) => <Window key={kind} theme={kind} />) }))}
        />
      </SettingsBlock>
      <SettingsBlock title={t('Text size')} hint={t('Choose how large text appears across the app. Zoom still works on top of it.')}>
        <PictureChoices
          name={t('Text size')}
          value={textSize}
          onChoose={(size) => void setTextSize(size)}
          choices={TEXT_SIZES.map(({ id, label }) => ({
            id,
            label: t(label),
            preview: (
              <span className="av-textpreview" data-size={id}>
                <b>Aa</b>
                {t('Message text')}
              </span>
            ),
          }))}
        />
        <p className="av-textsample">{t('This is how messages read in your conversations at the size you choose.')}</p>
      </SettingsBlock>
      <SettingsBlock title={t('Language')} hint={t('Arabic switches the whole app to right to left. Code, paths and the terminal stay left to right.')}>
        <Card>
          <SelectRow<LanguageId | 'auto'>
            name={t('App language')}
            value={language}
            options={[{ id: 'auto', label: t('Same as the system') }, ...LANGUAGE_NAMES]}
            onChoose={(id) => void saveSettings({ language: id === 'auto' ? null : id })}
          />
        </Card>
      </SettingsBlock>
      <Conversation />
    </>
  );
}
