/** The frame of the settings: the pages at the side, the open one beside them, made of blocks and rows. */
import type { ReactNode } from 'react';
import { useUiStrings } from '../strings';

/**
 * The frame owns no page state. It gets the side navigation and the open page as ready nodes and
 * places them.
 */
interface ShellProps {
  back: ReactNode;
  nav: ReactNode;
  /**
   * Null and undefined both leave out the footer with the avatar.
   */
  account?: { name: string; detail: string } | null;
  /**
   * Serves as the heading and also as the identity of the main area, so pages need titles that
   * differ from each other.
   */
  title: string;
  description?: string;
  children: ReactNode;
}

/**
 * Spreading splits by code point, so a first character outside the basic plane, such as an emoji,
 * is not cut in half. " sara" gives "S"; an empty or blank name gives "A".
 */
const initial = (name: string) => [...name.trim()][0]?.toUpperCase() ?? 'A';

/**
 * The title is the key of the main element: when it changes, React builds that element anew, which
 * resets its scroll position and drops the state held inside the children. A title that changes
 * while its page is open would therefore lose unsaved input there. The main element has tabIndex
 * -1 so that the skip link can move focus to it without adding a tab stop.
 */
export function SettingsShell({ back, nav, account, title, description, children }: ShellProps) {
  const strings = useUiStrings();
  return (
    <div className="av-settings">
      <a href="#settings-main" className="av-skip">
        {strings.skipToSettings}
      </a>
      <aside className="av-settings__side" aria-label={strings.settings}>
        {back}
        <p className="av-settings__heading">{strings.settings}</p>
        {nav}
        {account && (
          <footer className="av-settings__account">
            <span className="av-avatar" aria-hidden>
              {initial(account.name)}
            </span>
            <span className="av-grow">
              <b className="av-cut" dir="auto">
                {account.name}
              </b>
              <small className="av-cut">{account.detail}</small>
            </span>
          </footer>
        )}
      </aside>
      {/* Each page starts at its top. */}
      <main key={title} id="settings-main" className="av-settings__main" tabIndex={-1}>
        <div className="av-settings__page">
          <header className="av-settings__head">
            <h1 className="av-title">{title}</h1>
            {description && <p className="av-muted">{description}</p>}
          </header>
          {children}
        </div>
      </main>
    </div>
  );
}

interface BlockProps {
  title: string;
  hint?: ReactNode;
  action?: ReactNode;
  id?: string;
  children?: ReactNode;
}

export function SettingsBlock({ title, hint, action, id, children }: BlockProps) {
  // Without an id the heading gets none either, and the section goes without aria-labelledby
  // instead of pointing at a heading that is not there.
  const titleId = id && `${id}-title`;
  return (
    <section id={id} className="av-setblock" aria-labelledby={titleId}>
      <div className="av-setblock__head">
        <div className="av-grow">
          <h2 id={titleId}>{title}</h2>
          {hint && <p>{hint}</p>}
        </div>
        {action}
      </div>
      {children}
    </section>
  );
}

interface RowProps {
  name: ReactNode;
  description?: ReactNode;
  control?: ReactNode;
}

/**
 * The control's wrapper is left out along with the control, so a row of text alone holds no empty
 * box.
 */
export function SettingsRow({ name, description, control }: RowProps) {
  return (
    <div className="av-setrow">
      <div className="av-setrow__text">
        <div className="av-setrow__name">{name}</div>
        {description && <p>{description}</p>}
      </div>
      {control && <div className="av-setrow__control">{control}</div>}
    </div>
  );
}
