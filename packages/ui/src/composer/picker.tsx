/** A pill in the composer's bar that opens a menu of choices. */
import type { ReactNode } from 'react';
import { Icon, type IconName } from '../icon';
import { usePopover } from '../popover';

interface PickerProps {
  icon?: IconName;
  /** What is chosen now; without it the pill shows only its icon. */
  text?: string;
  /** Accessible name, where it says more than the text. */
  name?: string;
  tooltip?: string;
  menuName: string;
  warning?: boolean;
  disabled?: boolean;
  children(close: () => void): ReactNode;
}

export function Picker({ icon, text, name, tooltip, menuName, warning, disabled, children }: PickerProps) {
  const menu = usePopover<HTMLButtonElement>('auto');
  return (
    <>
      <button
        ref={menu.trigger}
        type="button"
        className={warning ? 'av-chip av-picker is-warn' : 'av-chip av-picker'}
        aria-haspopup="menu"
        aria-expanded={menu.open}
        aria-label={name}
        title={tooltip}
        disabled={disabled}
        onClick={menu.toggle}
      >
        {icon && <Icon name={icon} />}
        {text && <span className="av-picker__text av-cut">{text}</span>}
        <Icon name="chev-down" className="av-picker__mark" />
      </button>
      {menu.open && (
        <div ref={menu.panel} role="menu" aria-label={menuName} className="av-menu av-choices">
          {children(menu.close)}
        </div>
      )}
    </>
  );
}

interface ChoiceProps {
  icon: IconName;
  title: string;
  summary?: string;
  badge?: ReactNode;
  checked: boolean;
  /** Explained, not picked, when pressed. */
  locked?: boolean;
  /** One of several that may be on together. */
  toggles?: boolean;
  onPick(): void;
}

export function Choice({ icon, title, summary, badge, checked, locked, toggles, onPick }: ChoiceProps) {
  return (
    // biome-ignore lint/a11y/useAriaPropsSupportedByRole: both roles know a checked state
    <button
      type="button"
      role={toggles ? 'menuitemcheckbox' : 'menuitemradio'}
      aria-checked={checked}
      aria-disabled={locked || undefined}
      className="av-menu__item av-choice"
      onClick={onPick}
    >
      <Icon name={icon} />
      <span className="av-grow">
        <span className="av-choice__title">
          <strong>{title}</strong>
          {badge}
        </span>
        {summary && <small>{summary}</small>}
      </span>
      {locked ? <Icon name="lock" /> : checked && <Icon name="check" className="av-choice__check" />}
    </button>
  );
}
