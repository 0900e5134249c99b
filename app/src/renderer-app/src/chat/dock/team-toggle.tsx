import { Icon } from '@agent-vantle/ui';
import { useEffect, useState } from 'react';
import { t } from '../../i18n';
import { getState, saveSettings, toast, useStore } from '../../store';

const TEAM_HINT = 'av-team-hint';
const MOST_DECLINES = 2;
const QUIET_MS = 14 * 86_400_000;

function readDeclines(): { n: number; at: number } {
  try {
    const stored: { n?: unknown; at?: unknown } | null = JSON.parse(localStorage.getItem(TEAM_HINT) ?? 'null');
    return { n: Number(stored?.n) || 0, at: Number(stored?.at) || 0 };
  } catch {
    return { n: 0, at: 0 };
  }
}

export function teamHintDue(now = Date.now()): boolean {
  const { n, at } = readDeclines();
  return n < MOST_DECLINES && now - at > QUIET_MS;
}

export function teamHintDeclined(now = Date.now()): void {
  try {
    localStorage.setItem(TEAM_HINT, JSON.stringify({ n: readDeclines().n + 1, at: now }));
  } catch {
    // The hint is due again next time.
  }
}

async function setTeam(on: boolean): Promise<void> {
  const agentsMode = on ? 'team' : 'single';
  await saveSettings({ agentsMode, parallelAgents: on });
  // A failed save has told its own reason.
  if (getState().settings?.agentsMode !== agentsMode) return;
  toast(on ? t('Team of agents is on. It starts with your next message.') : t('Team of agents is off.'));
}

function TeamHint({ onDecline }: { onDecline(): void }) {
  useEffect(() => {
    // A dialog over the hint takes the key for itself.
    const onKey = (event: KeyboardEvent) => event.key === 'Escape' && !event.isComposing && !document.querySelector('dialog[open]') && onDecline();
    document.addEventListener('keydown', onKey);
    return () => document.removeEventListener('keydown', onKey);
  }, [onDecline]);
  return (
    <div role="note" className="av-teamhint">
      <span className="av-teamhint__dots" aria-hidden>
        <i />
        <i />
        <i />
      </span>
      <strong>{t('Bigger job? Work as a team.')}</strong>
      <p className="av-muted">{t('Researchers gather the facts, a builder makes it, and an independent checker catches mistakes before you see them.')}</p>
      <div className="av-row is-end">
        <button type="button" className="av-btn is-ghost is-small" onClick={onDecline}>
          {t('Not now')}
        </button>
        <button type="button" className="av-btn is-small" onClick={() => void setTeam(true)}>
          {t('Switch on')}
        </button>
      </div>
    </div>
  );
}

/** Whether several agents share the work; the new-chat screen also tells what that is. */
export function TeamToggle({ hint }: { hint: boolean }) {
  const on = useStore((state) => state.settings?.agentsMode === 'team');
  const [due, setDue] = useState(teamHintDue);
  const [decline] = useState(() => () => {
    teamHintDeclined();
    setDue(false);
  });
  return (
    <span className="av-team">
      <button
        type="button"
        className="av-chip"
        aria-pressed={on}
        title={t('Team of agents: helpers research, build and check bigger jobs together. Big jobs use more credits.')}
        onClick={() => void setTeam(!on)}
      >
        <Icon name="team" />
        <span className="av-picker__text">{t('Team')}</span>
      </button>
      {hint && due && !on && <TeamHint onDecline={decline} />}
    </span>
  );
}
