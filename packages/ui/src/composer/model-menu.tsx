/*
 * Draws the menu in which a model is chosen, or the choice is left to the automatic mode. It holds
 * no state of its own: the host passes in the rows and the current choice and hears of a pick
 * through onAuto or onPick. Picker opens the menu and hands down the close function, which the
 * automatic row calls at once and a model row only if onPick answers true.
 */
import type { ReactNode } from 'react';
import { Icon } from '../icon';
import { useUiStrings } from '../strings';
import { Choice, Picker } from './picker';

export interface ModelChoice {
  id: string;
  name: string;
  summary: string;
  /**
   * Adds a lock and aria-disabled but does not stop the click: onPick is still called with the id,
   * and the host decides what follows.
   */
  locked: boolean;
  badge: string;
  /**
   * Counts only while auto is false, so that the automatic row and a model are not both checked.
   */
  selected: boolean;
}

interface ModelMenuProps {
  /** Text of the closed pill. */
  label: string;
  autoLabel?: string;
  auto: boolean;
  autoSummary: string;
  rows: ModelChoice[];
  disabled?: boolean;
  onAuto(): void;
  /** Answers whether the menu may close. */
  onPick(id: string): boolean;
  /**
   * Drawn below the rows in the open menu, so it can be seen after onPick has answered false.
   */
  confirmation?: ReactNode;
  notes?: ReactNode;
  footer?: ReactNode;
}

export function ModelMenu({ label, autoLabel = 'Automatic model choice', auto, autoSummary, rows, disabled, onAuto, onPick, ...slots }: ModelMenuProps) {
  const strings = useUiStrings();
  return (
    <Picker {...(auto ? { icon: 'auto-route', name: autoLabel, tooltip: autoLabel } : { text: label })} menuName={strings.chooseModel} disabled={disabled}>
      {(close) => (
        <>
          <p className="av-menu__label">{strings.model}</p>
          <Choice
            icon="auto-route"
            title={strings.automatic}
            badge={<span className="av-badge is-accent">{strings.recommended}</span>}
            summary={autoSummary}
            checked={auto}
            onPick={() => {
              onAuto();
              close();
            }}
          />
          <hr />
          {rows.map(({ id, name, summary, locked, badge, selected }) => (
            <Choice
              key={id}
              icon="cube"
              title={name}
              summary={summary}
              locked={locked}
              checked={!auto && selected}
              badge={
                badge && (
                  <span className="av-badge">
                    {locked && <Icon name="lock" />}
                    {badge}
                  </span>
                )
              }
              onPick={() => onPick(id) && close()}
            />
          ))}
          {slots.confirmation}
          {slots.notes}
          {slots.footer}
        </>
      )}
    </Picker>
  );
}
