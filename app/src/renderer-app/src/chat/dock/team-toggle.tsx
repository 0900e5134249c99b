/*
 * Switches the team of agents on and off, and offers it in a hint on the new-chat screen. Both the
 * button and the hint go through setTeam, which saves the settings and then reads the store to
 * learn whether the save took. How often the hint was declined, and when, is kept as a saved
 * value, and that decides whether the hint is due again.
 */
import { record } from '@agent-vantle/contract/reading';
import { Icon } from '@agent-vantle/ui';
import { useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react';
import { useHint } from '../../hints';
import { t, useLanguage } from '../../i18n';
import { savedValue } from '../../saved-value';
import { getState, saveSettings, toast, useStore } from '../../store';

/**
 * After the second decline the hint is no longer due, however much time passes.
 */
const MOST_DECLINES = 2;
/**
 * Fourteen days of 86,400,000 ms each, so 1,209,600,000 ms between one decline and the next
 * showing.
 */
const QUIET_MS = 14 * 86_400_000;

/**
 * Whatever is stored is read field by field, and a missing or unreadable number counts as 0. With
 * n and at both 0 the hint is due, as for someone who never declined.
 */
const declines = savedValue('av-team-hint', (stored) => {
  const { n, at } = record(stored);
  return { n: Number(n) || 0, at: Number(at) || 0 };
});

/**
 * Both conditions must hold: one decline ten days ago gives false, one decline fifteen days ago
 * gives true, and two declines give false at any age.
 */
export function teamHintDue(now = Date.now()): boolean {
  const { n, at } = declines.get();
  return n < MOST_DECLINES && now - at > QUIET_MS;
}

/**
 * The time is overwritten with each decline, so the quiet period counts from the latest one.
 */
export function teamHintDeclined(now = Date.now()): void {
  declines.set({ n: declines.get().n + 1, at: now });
}

/**
 * The two settings are saved in one call so that they can't disagree. The toast comes only when
 * the store then holds the mode that was asked for.
 */
async function setTeam(on: boolean): Promise<void> {
  const agentsMode = on ? 'team' : 'single';
  await saveSettings({ agentsMode, parallelAgents: on });
  // A failed save has told its own reason.
  if (getState().settings?.agentsMode !== agentsMode) return;
  toast(on ? t('Team of agents is on. It starts with your next message.') : t('Team of agents is off.'));
}

/** On the new-chat screen, below the message box: what the Team button is for. It points to that button. */
export function TeamHint() {
  const on = useStore((state) => state.settings?.agentsMode === 'team');
  // Worked out once, when the hint mounts. Later only a decline changes it, so the hint doesn't
  // pop up while the screen stays open.
  const [due, setDue] = useState(teamHintDue);
  const shown = useHint('team', due && !on);
  const language = useLanguage();
  const note = useRef<HTMLDivElement>(null);
  // The count is saved for later visits, while setDue hides the hint on this one.
  const decline = () => {
    teamHintDeclined();
    setDue(false);
  };
  // Lets the key listener call the latest decline without being a dependency, so the listener is
  // replaced only when shown changes.
  const onEscape = useEffectEvent(decline);
  useEffect(() => {
    if (!shown) return;
    // A dialog over the hint takes the key for itself.
    const onKey = (event: KeyboardEvent) => event.key === 'Escape' && !event.isComposing && !document.querySelector('dialog[open]') && onEscape();
    document.addEventListener('keydown', onKey);
    return () => document.removeEventListener('keydown', onKey);
  }, [shown]);
  // Another language puts the button elsewhere.
  useLayoutEffect(() => {
    // The ref is empty while the hint is hidden. That is why shown is a dependency: the measuring
    // has to run again once the element exists.
    const hint = note.current;
    if (!hint) return;
    const point = () => {
      // The button is looked for within the hint's parent, so the two must share that ancestor. If
      // it isn't found, the tip stays where it was.
      const button = hint.parentElement?.querySelector('.av-team')?.getBoundingClientRect();
      const { left } = hint.getBoundingClientRect();
      // The middle of the button, counted from the hint's left edge: a button at 300 that is 80
      // wide, over a hint at 100, gives 300 + 40 - 100 = 240px.
      if (button) hint.style.setProperty('--tip', `${button.left + button.width / 2 - left}px`);
    };
    // Measured before the first paint, so the tip isn't seen to jump, and again with each resize
    // of the window.
    point();
    window.addEventListener('resize', point);
    return () => window.removeEventListener('resize', point);
  }, [shown, language]);
  if (!shown) return null;
  return (
    <div ref={note} role="note" className="av-teamhint">
      <span className="av-teamhint__dots" aria-hidden>
        <i />
        <i />
        <i />
      </span>
      <div className="av-grow">
        <strong>{t('Bigger job? Work as a team.')}</strong>
        <p className="av-muted">{t('Researchers gather the facts, a builder makes it, and an independent checker catches mistakes before you see them.')}</p>
      </div>
      <div className="av-row">
        <button type="button" className="av-btn is-ghost is-small" onClick={decline}>
          {t('Not now')}
        </button>
        <button type="button" className="av-btn is-small" onClick={() => void setTeam(true)}>
          {t('Switch on')}
        </button>
      </div>
    </div>
  );
}

/** Whether several agents share the work. */
export function TeamToggle() {
  const on = useStore((state) => state.settings?.agentsMode === 'team');
  return (
    <button
      type="button"
      className="av-chip av-team"
      aria-pressed={on}
      title={t('Team of agents: helpers research, build and check bigger jobs together. Big jobs use more credits.')}
      onClick={() => void setTeam(!on)}
    >
      <Icon name="team" />
      <span className="av-picker__text">{t('Team')}</span>
    </button>
  );
}
