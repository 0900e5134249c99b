/** The way to the account's other computers. */
import type { RemoteDevice } from '@agent-vantle/contract';
import { Icon, IconButton, type IconName, usePopover } from '@agent-vantle/ui';
import { type ReactNode, useEffect, useState } from 'react';
import { host } from '../../bridge';
import { useHint } from '../../hints';
import { t } from '../../i18n';
import { needsScreenAccess } from '../../remote-setup';
import { savedValue } from '../../saved-value';
import { setState, useStore } from '../../store';

/**
 * Anything stored other than the number 1 reads as 0, so a damaged or absent value means that the
 * hint has not been seen.
 */
const hintSeen = savedValue('av.remoteHintSeen', (stored) => (stored === 1 ? 1 : 0));

const openSettings = () => setState({ view: { name: 'settings', page: 'remote' } });

/** Whether this Mac, which may be viewed, can't show its screen yet: the person may have been in the system's settings since the last look. */
function useUnfinishedSetup(menuOpen: boolean): boolean {
  const [unfinished, setUnfinished] = useState(false);
  // Runs on mount and again each time the menu opens or closes, so the button can carry its mark
  // before the menu was ever opened.
  useEffect(() => {
    // Other platforms are never asked, and `unfinished` stays false there.
    if (host().platform !== 'darwin') return;
    void host()
      .remoteSettings()
      .then(
        (settings) => setUnfinished(needsScreenAccess(settings)),
        () => undefined, // what was known before holds
      );
  }, [menuOpen]);
  return unfinished;
}

function Item({ icon, onSelect, children }: { icon: IconName; onSelect(): void; children: ReactNode }) {
  return (
    <button type="button" role="menuitem" className="av-menu__item" onClick={onSelect}>
      <Icon name={icon} />
      {children}
    </button>
  );
}

const isOnline = ({ online }: RemoteDevice) => online;

/**
 * Null means that the list is still being fetched. An empty list and one with only offline
 * computers get the same advice, and so does a failed fetch, which `load` turns into an empty
 * list.
 */
function noteOn(devices: RemoteDevice[] | null): string {
  if (!devices) return t('Looking...');
  return devices.some(isOnline)
    ? t('Each computer opens in its own window, so you can connect to several at once.')
    : t('No other computer allows viewing right now. On the other computer, open Settings, Remote access and turn on viewing.');
}

/**
 * Joins a one-time hint, a mark on the button and the menu itself. Opening the menu counts as
 * having seen the hint and fetches the computers afresh, so the list is never older than the last
 * opening.
 */
function RemoteMenu() {
  const menu = usePopover();
  // Read from storage once, on mount. After that the state decides for this window, and
  // `dismissHint` writes both so that the hint also stays away after a reload.
  const [hinted, setHinted] = useState(() => !hintSeen.get());
  /** In a chat the hint would lie over the person's own messages. */
  const isAtStart = useStore((state) => state.activeId === null);
  // This only asks for the hint; whether it appears is for `useHint` to answer.
  const hintShown = useHint('computers', hinted && isAtStart);
  const [devices, setDevices] = useState<RemoteDevice[] | null>(null);
  const unfinished = useUnfinishedSetup(menu.open);

  function dismissHint(): void {
    setHinted(false);
    hintSeen.set(1);
  }
  // Clearing the list first takes the old rows away and brings back "Looking..." during a refresh.
  // A failure ends as an empty list, since a null left behind would show "Looking..." for good.
  async function load(): Promise<void> {
    setDevices(null);
    setDevices(
      await host()
        .remoteDevices()
        .catch(() => []),
    );
  }
  function toggle(): void {
    // `menu.open` is the value from before this click, so false means that the menu is about to
    // open. A click that closes it fetches nothing.
    if (!menu.open) {
      dismissHint();
      void load();
    }
    menu.toggle();
  }
  // Wraps an action for entries that lead away from the menu, closing it first. "Refresh" is not
  // wrapped, because its result appears in the menu itself.
  const leaveFor = (act: () => void) => () => {
    menu.close();
    act();
  };
  return (
    <span className="av-remote">
      <IconButton
        ref={menu.trigger}
        icon="monitor"
        label={t('Remote access')}
        title={t('Remote access: see and control your other computers')}
        className={hintShown || unfinished ? 'has-news' : undefined}
        aria-haspopup="menu"
        aria-expanded={menu.open}
        onClick={toggle}
      />
      {hintShown && !menu.open && (
        <div role="note" className="av-remote__hint">
          <strong>{t('Your other computers are one click away')}</strong>
          <p>{t('Open any computer signed in to this account. Each one opens in its own window, so you can connect to several at once.')}</p>
          <button type="button" className="av-linkbtn" onClick={dismissHint}>
            {t('Got it')}
          </button>
        </div>
      )}
      {menu.open && (
        <div ref={menu.panel} className="av-menu av-remotemenu">
          <p className="av-menu__label">{t('Your other computers')}</p>
          <p role="status" className="av-remotemenu__note">
            {noteOn(devices)}
          </p>
          <div role="menu" aria-label={t('Remote access')}>
            {devices?.filter(isOnline).map(({ agentId, name }) => (
              <Item key={agentId} icon="monitor" onSelect={leaveFor(() => void host().remoteConnect(agentId, name))}>
                <span className="av-cut" dir="auto">
                  {name}
                </span>
                <span className="av-hint">{t('Open')}</span>
              </Item>
            ))}
            <hr />
            {unfinished && (
              <Item icon="alert" onSelect={leaveFor(openSettings)}>
                {t('Finish setup so your other computers can see this Mac')}
              </Item>
            )}
            <Item icon="refresh" onSelect={() => void load()}>
              {t('Refresh')}
            </Item>
            <Item icon="settings" onSelect={leaveFor(openSettings)}>
              {t('Remote access settings')}
            </Item>
          </div>
        </div>
      )}
    </span>
  );
}

/** Only for accounts that have it. */
export function RemoteButton() {
  // A missing account or feature list counts as not having it. The check sits outside `RemoteMenu`
  // so that, without the feature, none of its hooks run and the host is not asked for remote
  // settings.
  return useStore((state) => state.account?.features?.includes('remote_desktop')) ? <RemoteMenu /> : null;
}
