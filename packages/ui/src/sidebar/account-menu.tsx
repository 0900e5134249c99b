/** Who is signed in and what is left of the plan, with the menu behind it. */
import { Icon, type IconName } from '../icon';
import { usePopover } from '../popover';
import { useUiStrings } from '../strings';

export type ThemeChoice = 'light' | 'dark' | 'system';

/**
 * The ids also pick the label of each button from the interface strings, so a new choice needs a
 * string of the same name.
 */
const THEME_CHOICES: readonly { id: ThemeChoice; icon: IconName }[] = [
  { id: 'light', icon: 'sun' },
  { id: 'dark', icon: 'moon' },
  { id: 'system', icon: 'monitor' },
];

/**
 * Takes the first letters of the first and the last word: "Anna Maria Berg" gives "AB", a single
 * word gives one letter, and a blank name gives "A".
 */
export function initialsOf(name: string): string {
  // A space at either end splits off an empty string, which would otherwise count as a word.
  const words = name.split(/\s+/).filter(Boolean);
  // Takes a list and looks at its first word only; the default covers an empty list. Spreading
  // keeps a character made of two code units whole.
  const first = ([word = '']: string[]) => [...word][0] ?? '';
  return (first(words) + (words.length > 1 ? first(words.slice(-1)) : '')).toUpperCase() || 'A';
}

/**
 * Hidden from screen readers, as the full name is written beside it in both places where the menu
 * uses it.
 */
export function Avatar({ name, size }: { name: string; size: number }) {
  return (
    <span aria-hidden className="av-avatar" style={{ inlineSize: size, blockSize: size }}>
      {initialsOf(name)}
    </span>
  );
}

/**
 * Rounds before the level is chosen, so colour and number agree: 20.4 becomes 20 and already
 * counts as low.
 */
const whole = (percent: number) => Math.min(100, Math.max(0, Math.round(percent)));

/**
 * Expects null or a percentage that has been through the rounding above, because the value goes
 * into the width unchanged.
 */
function Allowance({ percent }: { percent: number | null }) {
  // Null is sorted out first, so an unknown allowance does not warn. From 21 up the meter is
  // plain, 6 to 20 is low, and 5 or less is critical.
  const level = percent === null || percent > 20 ? undefined : percent > 5 ? 'low' : 'critical';
  return (
    <span className={`av-meter ${level === 'low' ? 'is-warn' : level ? 'is-danger' : ''}`} data-level={level}>
      <span style={{ inlineSize: `${percent ?? 0}%` }} />
    </span>
  );
}

export interface AccountLink {
  /**
   * Also the key of the menu item, so no two links may have the same label.
   */
  label: string;
  icon: IconName;
  shortcut?: string;
  onSelect(): void;
}

interface AccountMenuProps {
  name: string;
  email?: string;
  planName: string;
  /** Of the monthly allowance; null while unknown. */
  percentLeft: number | null;
  /** The service does not answer; what it said last is shown. */
  unreachable?: boolean;
  /**
   * Gives way to the notice while the service is unreachable.
   */
  resetsLabel?: string;
  /** Undefined without a top-up. */
  topUpPercentLeft?: number;
  /**
   * Has an effect only together with a top-up share; it then replaces the number with a button
   * that leads to the top-up.
   */
  topUpPaused?: boolean;
  /**
   * Here it only gives the button a spoken name of its own; the text inside is still rendered.
   */
  collapsed: boolean;
  links: AccountLink[];
  theme: ThemeChoice;
  /**
   * Called with the menu left open, so that several themes can be tried in a row.
   */
  onTheme(theme: ThemeChoice): void;
  onTopUp(): void;
  onSignOut(): void;
}

/**
 * The button and the menu's head show the same person and the same rounded allowance. When the
 * service is unreachable, the hint lines say so while the meters keep drawing the last known
 * share.
 */
export function AccountMenu({ name, email, planName, collapsed, links, theme, ...props }: AccountMenuProps) {
  const strings = useUiStrings();
  const menu = usePopover('up');
  // Null is kept apart from 0: as 0 it would show a critical meter before anything is known.
  const left = props.percentLeft === null ? null : whole(props.percentLeft);
  const told = left === null ? strings.checkingAllowance : strings.allowanceLeft(left);
  // Wraps the action of an item that leaves the menu. The menu is closed first, so whatever the
  // action opens does not start out beneath it. The theme buttons do without this wrapper.
  const leaveFor = (act: () => void) => () => {
    menu.close();
    act();
  };
  return (
    <>
      <button
        ref={menu.trigger}
        type="button"
        className="av-account"
        aria-label={collapsed ? strings.account : undefined}
        aria-haspopup="menu"
        aria-expanded={menu.open}
        onClick={menu.toggle}
      >
        <Avatar name={name} size={32} />
        <span className="av-account__text av-grow">
          <span className="av-row">
            <span className="av-cut" dir="auto">
              {name}
            </span>
            {planName && <span className="av-badge is-accent">{planName}</span>}
            <Icon name="chev-down" className="av-account__mark" />
          </span>
          <Allowance percent={left} />
          <span className="av-hint">{props.unreachable ? strings.unreachable : told}</span>
        </span>
      </button>
      {menu.open && (
        <div ref={menu.panel} role="menu" aria-label={strings.account} className="av-menu av-accountmenu">
          <div className="av-accountmenu__head">
            <Avatar name={name} size={40} />
            <span className="av-grow">
              <strong className="av-cut" dir="auto">
                {name}
              </strong>
              {email && (
                <small className="av-cut" dir="auto">
                  {email}
                </small>
              )}
            </span>
          </div>
          <div className="av-accountmenu__usage">
            <p>
              <span>{strings.monthlyAllowance}</span>
              <span className="av-number">{left !== null ? strings.percentLeft(left) : !props.unreachable && strings.checking}</span>
            </p>
            <Allowance percent={left} />
            <p className="av-hint">
              <span>{props.unreachable ? strings.unreachable : props.resetsLabel}</span>
              <button type="button" role="menuitem" className="av-linkbtn" onClick={leaveFor(props.onTopUp)}>
                {strings.topUp}
              </button>
            </p>
            {props.topUpPercentLeft !== undefined && (
              <>
                <p>
                  <span>{strings.topUpBalance}</span>
                  {props.topUpPaused ? (
                    <button type="button" role="menuitem" className="av-linkbtn" onClick={leaveFor(props.onTopUp)}>
                      {strings.topUpPaused}
                    </button>
                  ) : (
                    <span className="av-number">{strings.percentLeft(whole(props.topUpPercentLeft))}</span>
                  )}
                </p>
                <p className="av-hint">{strings.topUpOrder}</p>
              </>
            )}
          </div>
          {links.map(({ label, icon, shortcut, onSelect }) => (
            <button key={label} type="button" role="menuitem" className="av-menu__item" onClick={leaveFor(onSelect)}>
              <Icon name={icon} />
              {label}
              {shortcut && <kbd className="av-kbd">{shortcut}</kbd>}
            </button>
          ))}
          <div role="group" aria-label={strings.theme} className="av-accountmenu__theme">
            <Icon name="sun" />
            <span className="av-grow">{strings.theme}</span>
            <span className="av-segments">
              {THEME_CHOICES.map(({ id, icon }) => (
                <button
                  key={id}
                  type="button"
                  role="menuitemradio"
                  aria-checked={id === theme}
                  aria-label={strings[id]}
                  title={strings[id]}
                  onClick={() => props.onTheme(id)}
                >
                  <Icon name={icon} />
                </button>
              ))}
            </span>
          </div>
          <hr />
          <button type="button" role="menuitem" className="av-menu__item" onClick={leaveFor(props.onSignOut)}>
            <Icon name="logout" />
            {strings.signOut}
          </button>
        </div>
      )}
    </>
  );
}
