/** The dialog in which a person finds an app and connects it. */
import { useId, useRef, useState } from 'react';
import { Icon } from '../../icon';
import { IconButton } from '../../icon-button';
import { useModal } from '../../modal';
import { AppLogo } from './app-logo';
import { type ConnectApp, formatPlaceholders, POPULAR_APPS, popularFirst, type Wording } from './apps';

/**
 * Shares one string with the apps' category ids, so no app may use it as its category.
 */
const ALL = 'all';
const MOST_POPULAR = 6;

interface PopupProps {
  apps: readonly ConnectApp[];
  loading: boolean;
  /**
   * Goes before `loading` and the list: while it is set, the message and the retry button stand in
   * their place.
   */
  error?: string | null;
  onClose(): void;
  onRetry(): void;
  onConnect(app: ConnectApp): void;
  onManage(app: ConnectApp): void;
  categoryLabel(id: string): string;
  t?: Wording;
}

/** Every word of the query stands in the texts. */
export function matchesWords(query: string, texts: readonly string[]): boolean {
  const all = texts.join(' ').toLowerCase();
  // The words may stand in different texts and in any order, and parts of words count: "hub code"
  // finds "GitHub" with the summary "Host code". An empty query splits into one empty word, which
  // every text includes, so it matches everything.
  return query
    .toLowerCase()
    .split(/\s+/)
    .every((word) => all.includes(word));
}

interface AppRowProps {
  app: ConnectApp;
  expanded: boolean;
  onExpand(): void;
  onConnect(): void;
  onManage(): void;
  t: Wording;
}

/**
 * The state picks the action: connected and unavailable apps lead to `onManage`, a pending one has
 * just a badge, and one not connected first unfolds the consent text. `onConnect` runs from the
 * button inside that text, so nobody connects without having had it on screen.
 */
function AppRow({ app, expanded, onExpand, onConnect, onManage, t }: AppRowProps) {
  const { id, name, state } = app;
  // A note wins over the paid text, and that over the summary. An empty note counts as none.
  const about = app.note || (app.paid ? t('Uses your own {name} account and credits.', { name }) : app.summary);
  return (
    <li className="av-approw" data-app={id}>
      <div className="av-approw__line">
        <AppLogo app={app} />
        <span className="av-grow">
          <b>{name}</b>
          <small>{about}</small>
        </span>
        {state === 'connected' && (
          <>
            <span className="av-badge is-good">
              <Icon name="check" />
              {t('Connected')}
            </span>
            <IconButton icon="settings" label={t('Manage {name}', { name })} title={t('Manage')} className="is-small" onClick={onManage} />
          </>
        )}
        {state === 'pending' && <span className="av-badge is-warn">{t('Waiting for sign-in')}</span>}
        {state === 'unavailable' && (
          <button type="button" className="av-btn is-small" aria-label={t('Open {site}', { site: name })} onClick={onManage}>
            {t('Open')}
          </button>
        )}
        {state === 'not-connected' && (
          <button type="button" className="av-btn is-small" aria-label={t('Connect {name}', { name })} aria-expanded={expanded} onClick={onExpand}>
            {t('Connect')}
          </button>
        )}
      </div>
      {expanded && state === 'not-connected' && (
        <div className="av-approw__consent">
          <p>{t("You sign in on {name}'s own page. Anything that creates, changes, sends or spends credits asks you in chat first.", { name })}</p>
          <button type="button" className="av-btn is-accent" onClick={onConnect}>
            {t('Continue to {name}', { name })}
          </button>
        </div>
      )}
    </li>
  );
}

type ListProps = Pick<PopupProps, 'apps' | 'onConnect' | 'onManage' | 'categoryLabel'> & { query: string; category: string; t: Wording };

function Apps({ apps, query, category, categoryLabel, onConnect, onManage, t }: ListProps) {
  // One id for the whole list, so opening a row closes the one that was open. It is lost when an
  // error or loading takes the list's place, because this component is then unmounted.
  const [expanded, setExpanded] = useState<string | null>(null);
  const list = useRef<HTMLUListElement>(null);
  // Trimmed so that a query of blanks still counts as none and keeps the popular tiles in view.
  const words = query.trim();
  const shown = apps.filter(
    (app) => (category === ALL || app.category === category) && matchesWords(words, [app.name, app.summary, categoryLabel(app.category)]),
  );
  // Tiles appear only without a query and a category. The filter is needed because `popularFirst`
  // merely sorts unlisted apps to the end. The cut comes after sorting: if all eight listed apps
  // are there, the first six by rank remain.
  const popular = words || category !== ALL ? [] : popularFirst(apps.filter(({ id }) => POPULAR_APPS.includes(id))).slice(0, MOST_POPULAR);
  // Tiles stand only above the unfiltered list, so the row to open is in it. Any state other than
  // not connected goes to `onManage`, pending included.
  const onTile = (app: ConnectApp) => {
    if (app.state !== 'not-connected') return onManage(app);
    // Sets the id instead of toggling it, so a second click on the tile leaves the row open and
    // brings the focus back to it.
    setExpanded(app.id);
    // The row grows first.
    requestAnimationFrame(() => {
      // The consent button exists only after the new state is rendered, hence the wait for a
      // frame. The id is escaped because it may hold characters that mean something in a selector.
      // If the list is gone by then, the optional calls do nothing.
      const row = list.current?.querySelector<HTMLElement>(`[data-app="${CSS.escape(app.id)}"]`);
      row?.scrollIntoView?.({ block: 'nearest' });
      // The line before has already scrolled as far as needed; a second scroll by the focus would
      // undo that placing.
      row?.querySelector<HTMLElement>('.av-approw__consent button')?.focus({ preventScroll: true });
    });
  };
  if (shown.length === 0) return <p className="av-muted">{t('No app matches "{query}".', { query })}</p>;
  return (
    <>
      {popular.length > 0 && (
        <>
          <h3 className="av-label">{t('Popular')}</h3>
          <div className="av-apptiles">
            {popular.map((app) => (
              <button key={app.id} type="button" onClick={() => onTile(app)}>
                <AppLogo app={app} />
                <span className="av-cut">{app.name}</span>
                {app.state === 'connected' && <Icon name="check" label={t('Connected')} />}
              </button>
            ))}
          </div>
          <h3 className="av-label">{t('All apps')}</h3>
        </>
      )}
      <ul ref={list} className="av-approws">
        {shown.map((app) => (
          <AppRow
            key={app.id}
            app={app}
            expanded={expanded === app.id}
            onExpand={() => setExpanded((now) => (now === app.id ? null : app.id))}
            onConnect={() => {
              // Folds the consent text before the host is told, so the row doesn't stay open if
              // its state remains the same.
              setExpanded(null);
              onConnect(app);
            }}
            onManage={() => onManage(app)}
            t={t}
          />
        ))}
      </ul>
    </>
  );
}

const Loading = () => (
  <ul className="av-approws" aria-busy>
    {[1, 2, 3, 4, 5].map((row) => (
      <li key={row} className="av-approw is-loading" aria-hidden />
    ))}
  </ul>
);

type OpenProps = PopupProps & { category: string; onCategory(id: string): void };

/**
 * Lives for one opening, so the query starts empty each time. What is left in `props`, such as the
 * apps and the connect and manage callbacks, goes on to the list untouched.
 */
function OpenPopup({ category, onCategory, loading, error, onClose, onRetry, t = formatPlaceholders, ...props }: OpenProps) {
  const titleId = useId();
  const [query, setQuery] = useState('');
  const search = useRef<HTMLInputElement>(null);
  const dialog = useModal(search);
  // The set drops repeats and keeps the order of first appearance: categories b, a, b give the
  // chips all, b, a.
  const categories = [ALL, ...new Set(props.apps.map((app) => app.category))];
  return (
    <dialog
      ref={dialog}
      className="av-dialog av-connectdialog"
      aria-labelledby={titleId}
      onCancel={(event) => {
        // Without this the browser would close the dialog by itself while the host still holds
        // `open` on.
        event.preventDefault();
        onClose();
      }}
      onKeyDown={(event) => event.key === 'Escape' && !event.nativeEvent.isComposing && onClose()}
      // What lies beside the dialog is its backdrop.
      onClick={(event) => event.target === event.currentTarget && onClose()}
    >
      <div className="av-connectdialog__inside">
        <header className="av-row">
          <div className="av-grow">
            <h2 id={titleId} className="av-dialog__title">
              {t('Connect your apps')}
            </h2>
            <p className="av-muted">{t('Use your own accounts in chat. Changes always ask you first.')}</p>
          </div>
          <IconButton icon="x" label={t('Close')} onClick={onClose} />
        </header>
        <input
          ref={search}
          type="search"
          className="av-input"
          aria-label={t('Search apps')}
          placeholder={t('Search apps')}
          value={query}
          onChange={(event) => setQuery(event.target.value)}
        />
        <div role="group" aria-label={t('Categories')} className="av-categories">
          {categories.map((id) => (
            <button key={id} type="button" className="av-chip is-boxed" aria-pressed={id === category} onClick={() => onCategory(id)}>
              {id === ALL ? t('All') : props.categoryLabel(id)}
            </button>
          ))}
        </div>
        <div className="av-connectdialog__list">
          {error ? (
            <p role="alert">
              {error}{' '}
              <button type="button" className="av-btn is-small" onClick={onRetry}>
                {t('Retry')}
              </button>
            </p>
          ) : loading ? (
            <Loading />
          ) : (
            <Apps {...props} query={query} category={category} t={t} />
          )}
        </div>
      </div>
    </dialog>
  );
}

/** Opens and closes as it is told; only the chosen category outlasts a closing. */
export function ConnectorsPopup({ open, ...props }: PopupProps & { open: boolean }) {
  // Held here because this component stays mounted while the dialog comes and goes.
  const [category, setCategory] = useState(ALL);
  return open ? <OpenPopup {...props} category={category} onCategory={setCategory} /> : null;
}
