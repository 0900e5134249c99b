/*
 * Offers the models of the store in a menu and passes the choice on to `pickModel`. A locked model
 * is not picked; its reason appears as a note in the menu, with a way to the plans. The chosen
 * model is worked out anew on each render, so the component has to render again whenever the
 * choice may have changed.
 */
import { ModelMenu } from '@agent-vantle/ui';
import { useState } from 'react';
import { host, LINKS } from '../../bridge';
import { hostErrorText } from '../../host-errors';
import { msg, t } from '../../i18n';
import { chatModelFor, pickModel, useStore } from '../../store';

/** Stands in place of the choices where the service picks the model. */
export const ROUTED_LINE = msg('Agent Vantle picks the best model for each part of your task. You only pay for what it uses.');

export function ModelPicker({ disabled }: { disabled?: boolean }) {
  const models = useStore((state) => state.models);
  const chatId = useStore((state) => state.activeId);
  // The choice is kept outside the store's record; these two change whenever it may have.
  useStore((state) => state.settings);
  // The value is not used; subscribing to it is what causes the new render.
  useStore((state) => state.workModeNonce);
  const [lockedNote, setLockedNote] = useState('');

  // Null stands for automatic choice, while an id missing from the list shows the general label.
  const chosen = chatModelFor(chatId);
  // An accepted choice clears the note left by a locked one.
  const pick = (id: string | null) => {
    setLockedNote('');
    void pickModel(id);
  };
  return (
    <ModelMenu
      label={models.find(({ id }) => id === chosen)?.label ?? t('Model')}
      auto={chosen === null}
      autoLabel={t('Automatic model choice')}
      autoSummary={t('Picks the right model for each step')}
      disabled={disabled}
      rows={models.map(({ id, label, note, availability }) => ({
        id,
        name: label,
        summary: hostErrorText(note ?? ''),
        locked: !availability.available,
        badge: availability.available ? '' : hostErrorText(availability.reason ?? '') || t('Upgrade'),
        selected: id === chosen,
      }))}
      onAuto={() => pick(null)}
      onPick={(id) => {
        // An id that is no longer in the list has no availability and is treated as locked.
        const availability = models.find((model) => model.id === id)?.availability;
        if (availability?.available) pick(id);
        else setLockedNote(hostErrorText(availability?.reason ?? '') || t('Available on a higher plan'));
        // Tells the menu whether the choice was taken; on false it stays open, so the note can be
        // read.
        return availability?.available ?? false;
      }}
      notes={
        lockedNote && (
          <p className="av-choices__note">
            {lockedNote}{' '}
            <button type="button" role="menuitem" className="av-linkbtn" onClick={() => void host().openExternal(LINKS.plans)}>
              {t('See plans')}
            </button>
          </p>
        )
      }
    />
  );
}
