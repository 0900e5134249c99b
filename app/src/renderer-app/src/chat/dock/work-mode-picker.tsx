/*
 * Lets the person choose the way of working for the open chat, or for the next one when none is
 * open. The choice is read with workModeFor and written with chooseWorkMode, and a counter in the
 * store causes the new render. The table of modes feeds both the button and the menu.
 */
import { Choice, type IconName, Picker } from '@agent-vantle/ui';
import { msg, t } from '../../i18n';
import { chooseWorkMode, useStore, workModeFor } from '../../store';

/**
 * The texts are only marked here with msg and translated with t at each render, so they follow a
 * change of language. The first entry is also the fallback, so 'auto' has to stay on top.
 */
const WORK_MODES: readonly { id: string; icon: IconName; title: string; summary: string }[] = [
  { id: 'auto', icon: 'sliders', title: msg('Auto'), summary: msg('Picks the right way of working from each request.') },
  { id: 'design', icon: 'image', title: msg('Graphic design'), summary: msg('Posters, social posts, carousels, thumbnails and brand visuals.') },
  { id: 'development', icon: 'code', title: msg('Web development'), summary: msg('Websites, landing pages, animations and code.') },
  { id: 'content', icon: 'pen', title: msg('Content creation'), summary: msg('Posts, articles, video scripts, campaigns and ads.') },
  { id: 'research', icon: 'globe', title: msg('Research'), summary: msg('Sources, comparisons and cited answers.') },
  { id: 'video', icon: 'play', title: msg('Video production'), summary: msg('Scripts, storyboards and rendered videos on this computer.') },
  { id: 'general', icon: 'sliders', title: msg('General'), summary: msg('Everyday questions and tasks.') },
];

export function WorkModePicker() {
  const chatId = useStore((state) => state.activeId);
  // The choice is kept outside the store's record; this changes with it.
  useStore((state) => state.workModeNonce);
  // Read anew at each render and not kept in state. Without the subscription above, the button
  // would go on showing the old mode after a choice.
  const chosen = workModeFor(chatId);
  // An id that is not in the table shows as Auto on the button. The menu compares with the chosen
  // id itself, so in that case no row is checked.
  const current = WORK_MODES.find(({ id }) => id === chosen) ?? WORK_MODES[0]!;
  // The button reads "Work mode" for Auto and the mode's own title otherwise, while its accessible
  // name holds both, as in "Work mode: Research".
  const title = t(current.title);
  return (
    <Picker
      icon={current.icon}
      text={current.id === 'auto' ? t('Work mode') : title}
      name={`${t('Work mode')}${t(': ')}${title}`}
      tooltip={t('Work mode')}
      menuName={t('Work mode')}
    >
      {(close) =>
        WORK_MODES.map((mode) => (
          <Choice
            key={mode.id}
            icon={mode.icon}
            title={t(mode.title)}
            summary={t(mode.summary)}
            checked={mode.id === chosen}
            onPick={() => {
              // The menu closes first, then the choice is stored under the open chat's id, which
              // may be missing on the new-chat screen.
              close();
              chooseWorkMode(chatId, mode.id);
            }}
          />
        ))
      }
    </Picker>
  );
}
