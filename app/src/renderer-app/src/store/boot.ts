/** Start-up: subscribes to the main process, then fills the record. */
import type { EngineEvent, UsageAlert } from '@agent-vantle/contract';
import { SITE } from '../bridge';
import { t } from '../i18n';
import type { Account } from './account';
import type { Chats } from './chats';
import type { Drafts } from './drafts';
import { themeOf } from './events';
import type { KeptWords } from './kept-words';
import type { Page } from './page';
import type { Queue } from './queue';
import type { Refreshes } from './refreshes';
import type { SpokenCalls } from './spoken-call';
import type { UsageAlertState } from './state';
import type { TurnEnd } from './turn-end';
import { startUsageRefresh } from './usage-refresh';
import type { WaitingMessages } from './waiting';

/**
 * Brings the window from empty to usable. `createBoot` subscribes to the host first and holds
 * engine events back until the kept words and waiting messages are restored, then replays them in
 * order. It then fills the page from the engine's state, the theme and the known account, and sets
 * `ready` last. `createEngineReady` makes the step that needs a running engine, which boot awaits
 * if the engine is ready and no event has changed its health meanwhile. `usageAlertOf` turns a
 * host alert into what the page keeps.
 */
export function usageAlertOf(alert: UsageAlert): UsageAlertState {
  // The slash after `SITE` matters: without it, a longer address that merely begins with the same
  // characters would pass too. An alert that fails this test is still shown, but without action
  // and address.
  const payment = alert.action === 'payment' && typeof alert.url === 'string' && alert.url.startsWith(`${SITE}/`);
  // A level of "95" becomes 95; a missing, unreadable or zero level becomes 80.
  return {
    level: Number(alert.level) || 80,
    label: String(alert.label ?? ''),
    ...(typeof alert.message === 'string' && alert.message ? { message: alert.message } : {}),
    ...(payment ? { action: 'payment' as const, url: alert.url! } : {}),
  };
}

export function createEngineReady(page: Page, refreshes: Refreshes, chats: Chats, queue: Queue, calls: SpokenCalls) {
  return async function onEngineReady(): Promise<void> {
    refreshes.warmFolder(page.getState().folder);
    await refreshes.refreshSessions();
    void queue.flushQueued();
    void calls.endLastCall();
    void refreshes.loadConnectors();
    // Read after `refreshSessions`, so the loop below goes over the new list. The open chat is
    // left out of it because `loadChat` asks for its pending cards itself.
    const { activeId, sessions } = page.getState();
    // What a chat asks of the person may have been asked before this page listened.
    for (const { id, busy } of sessions) if (busy && id !== activeId) void chats.loadPending(id);
    if (activeId) await chats.loadChat(activeId);
  };
}

export interface BootParts {
  account: Account;
  drafts: Drafts;
  refreshes: Refreshes;
  turnEnd: TurnEnd;
  words: KeptWords;
  waiting: WaitingMessages;
  handleEvent: (event: EngineEvent) => void;
  onEngineReady: () => Promise<void>;
}

export function createBoot(page: Page, { account, drafts, refreshes, turnEnd, words, waiting, handleEvent, onEngineReady }: BootParts) {
  const { getState, setState, ask, host } = page;
  return async function boot(): Promise<void> {
    page.boot();
    // What comes before the waiting messages are back is dealt with after them.
    const early: EngineEvent[] = [];
    // The listener below calls whatever `apply` holds at that moment, so assigning `handleEvent`
    // later redirects it without a second subscription.
    let apply = (event: EngineEvent): void => void early.push(event);
    host().engine.onEvent((event) => apply(event));
    host().engine.onApp((app) => setState({ app }));
    host().onUsageAlert((alert) => setState({ usageAlert: usageAlertOf(alert) }));
    host().onDeviceLogin((update) => void account.onDeviceLogin(update));

    await words.recover();
    waiting.restore();
    // Both are read before the early events are replayed, so a health that one of those events
    // sets counts as heard below.
    const { health: before, underway } = getState();
    apply = handleEvent;
    // Nothing is awaited between the switch and this loop, so no newer event can get in ahead of
    // the early ones.
    for (const event of early) handleEvent(event);
    // The theme is read alongside the engine's state. Its failure becomes undefined, as otherwise
    // it would reject the `Promise.all` and end the start-up.
    const appearance = host()
      .themeGet()
      .catch(() => undefined);
    const [{ health, appVersion, platform, settings, settingsDamage }, theme] = await Promise.all([ask((engine) => engine.state()), appearance]);
    // An event that arrived meanwhile knows the engine's state better than this answer.
    const heard = getState().health !== before;
    setState({ ...(heard ? {} : { health }), appVersion, platform, settings, theme: themeOf(theme?.appearance), folder: settings?.lastFolder ?? null });
    // The service may take its time, and nothing here waits for it.
    refreshes.showAccount(await host().accountKnown());
    // Only an account known to be signed out holds the drafts back; while nothing is known of the
    // account they are restored.
    if (getState().account?.signedIn !== false) drafts.restore(underway);
    turnEnd.startWatching();
    startUsageRefresh(
      () => void refreshes.refreshAccount(),
      () => Object.values(getState().chats).some(({ busy }) => busy),
    );
    void refreshes.refreshFolders();
    void refreshes.refreshModels().then(refreshes.refreshAccount);
    // The folder from the settings was set only just now, so it is warmed here even when an event
    // has already brought the engine's health. `onEngineReady` is then not run from here.
    if (heard) refreshes.warmFolder(getState().folder);
    else if (health.state === 'ready') await onEngineReady();
    setState({ ready: true });
    if (settingsDamage === 'restored') page.toast(t('Your settings file was damaged. The last good copy of it is used now.'));
    if (settingsDamage === 'lost') page.toast(t('Your settings file was damaged, and there was no copy of it. Please look through your settings.'));
  };
}
