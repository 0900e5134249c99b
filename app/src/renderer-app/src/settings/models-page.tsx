/** How the model of new work is picked. */
import { Icon, SettingsBlock } from '@agent-vantle/ui';
import { useEffect, useId } from 'react';
import { LINKS } from '../bridge';
import { ROUTED_LINE } from '../chat/dock/model-picker';
import { hostErrorText } from '../host-errors';
import { t } from '../i18n';
import { refreshModels, saveSettings, useStore, workRouted } from '../store';
import { Card, open, SwitchRow } from './controls';

/**
 * One click on a model saves manual mode and the model together. The automatic switch above then
 * goes off by itself, because both read the same settings. While automatic selection is on no
 * model is marked, even if a chosen one is still stored.
 */
function Lineup({ auto }: { auto: boolean }) {
  const models = useStore((state) => state.models);
  const chosen = useStore((state) => state.settings?.model);
  const group = useId();
  return (
    <SettingsBlock
      title={t('Your model lineup')}
      hint={t('The models available with your plan. With automatic selection off, new conversations use the one you pick here.')}
    >
      <ul className="av-setcard" aria-label={t('Models')}>
        {models.map(({ id, label, note, availability }) => {
          // Shared by both kinds of row. The badge appears only on unavailable models and says
          // “Upgrade” when there is no reason text to show.
          const words = (
            <span className="av-grow">
              <b>{label}</b> {!availability.available && <span className="av-badge">{hostErrorText(availability.reason ?? '') || t('Upgrade')}</span>}
              {note && <small>{hostErrorText(note)}</small>}
            </span>
          );
          // An available model is a label, so a click anywhere on its row picks it. A locked one
          // has no radio button and can't be picked; it offers the plans instead.
          return (
            <li key={id}>
              {availability.available ? (
                <label className="av-setitem is-choice">
                  <Icon name="cube" />
                  {words}
                  {/* This page is about new conversations, whatever chat is open behind it. */}
                  <input type="radio" name={group} checked={!auto && chosen === id} onChange={() => void saveSettings({ mode: 'manual', model: id })} />
                </label>
              ) : (
                <div className="av-setitem">
                  <Icon name="lock" />
                  {words}
                  <button type="button" className="av-btn is-small" onClick={() => open(LINKS.plans)}>
                    {t('See plans')}
                  </button>
                </div>
              )}
            </li>
          );
        })}
      </ul>
    </SettingsBlock>
  );
}

export function ModelsPage() {
  // Whatever isn't 'manual' counts as automatic, including settings that haven't arrived yet.
  const auto = useStore((state) => state.settings?.mode !== 'manual');
  const routed = useStore((state) => workRouted(state.account));
  // Asks for the models once, when the page opens. It stands before the early return because React
  // needs the same hooks in each render, and the account may become routed or stop being so while
  // the page is open.
  useEffect(() => void refreshModels(true), []);
  if (routed)
    return (
      <Card>
        <p className="av-setrow">{t(ROUTED_LINE)}</p>
      </Card>
    );
  return (
    <>
      <Card>
        <SwitchRow
          name={t('Automatic model selection')}
          description={t('Match each task to a model. You can still choose a model inside a conversation.')}
          checked={auto}
          onChange={(on) => void saveSettings({ mode: on ? 'auto' : 'manual' })}
        />
      </Card>
      <Lineup auto={auto} />
    </>
  );
}
