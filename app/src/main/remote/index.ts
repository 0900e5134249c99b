/** Remote access: the account's other computers see and, when allowed, use this one; and this one opens windows onto them. */
import { execFile } from 'node:child_process';
import type { RemoteSettings, SignalMessage } from '@agent-vantle/contract';
import { isRecord, isText, record } from '@agent-vantle/contract/reading';
import type { Parts, Subsystem } from '../subsystem';
import { COMPUTER_ID, computerId } from './computer-id';
import { createControl } from './control';
import { createTell, createWakefulness, type Desktop } from './desktop';
import { createHosting } from './hosting';
import { createMailbox } from './mailbox';
import { installPageRequests } from './page-requests';
import { createPermissions } from './permissions';
import { type Presence, startPresence } from './presence';
import { createRemoteService } from './service';
import { createSettingsStore } from './settings';
import { createViewing } from './viewing';
import { wake, wakeAddresses } from './wake';
import { createRemoteWindows } from './windows';

const CONNECTION_ID = /^[\w-]{8,64}$/;

const WELL_FORMED: Record<string, (signal: Record<string, unknown>) => boolean> = {
  offer: ({ sdp }) => isText(sdp),
  answer: ({ sdp }) => isText(sdp),
  ice: ({ candidate }) => isRecord(candidate),
  bye: ({ reason }) => reason === undefined || isText(reason),
};

/** Another computer, or a faulty service, may send anything. */
const isSignal = (signal: Record<string, unknown>): signal is SignalMessage & { sid: string } =>
  isText(signal.kind) && Object.hasOwn(WELL_FORMED, signal.kind) && WELL_FORMED[signal.kind]!(signal) && isText(signal.sid) && CONNECTION_ID.test(signal.sid);

export interface Remote extends Subsystem {
  /** Another account, or none, is signed in now. */
  accountChanged(): void;
}

/** Tells macOS that someone is there, which lights up the display. */
function wakeDisplay(): void {
  if (process.platform === 'darwin') execFile('/usr/bin/caffeinate', ['-u', '-t', '5'], () => {});
}

export function createRemote(parts: Parts & { desktop: Desktop }): Remote {
  const { app, appRoot, askService, config, desktop, identity, log, openOutside, requests, site } = parts;
  const { platform } = process;
  const getKey = () => config.readKey('agentvantle');
  const agentId = computerId(config.HOME);
  const store = createSettingsStore({ config, agentId, platform });
  const settings = store.view;
  const service = createRemoteService({ site, identity, getKey, agentId });
  const permissions = createPermissions({ app, desktop, platform, openOutside });
  const windows = createRemoteWindows({ desktop, appRoot, appearance: () => config.read().appearance });
  const keepAwake = createWakefulness(desktop, 'prevent-app-suspension');
  const tell = createTell(desktop);
  const send = (to: string, message: SignalMessage) => void service.send(to, message);
  const pushSignal = (message: SignalMessage, page: Electron.WebContents) => requests.push('remote:signal', message, page);

  const control = createControl({
    ...desktop,
    platform,
    downloadsDir: app.getPath('downloads'),
    trying: !app.isPackaged && process.env.AV_TEST_CONTROL === '1',
  });
  const hosting = createHosting({
    desktop,
    windows,
    control,
    settings,
    send,
    push: { signal: pushSignal, locked: (locked, page) => requests.push('remote:locked', locked, page) },
    tell,
    wakeScreen: wakeDisplay,
    log,
  });
  const viewing = createViewing({ windows, selfName: () => settings().name, send, push: pushSignal });

  const wakeOthers = (macs: unknown) => wake(macs, log);

  function route(message: unknown): void {
    const { from, data } = record(message);
    const signal = record(data);
    if (from === 'server' && signal.kind === 'wake') {
      wakeOthers(signal.macs);
      return;
    }
    if (!isText(from) || !COMPUTER_ID.test(from) || !isSignal(signal)) return;
    if (!viewing.receive(from, signal.sid, signal)) hosting.receive(from, signal.sid, signal);
  }

  function endAll(): void {
    hosting.end();
    viewing.closeAll();
  }

  const mailbox = createMailbox({
    service,
    settings,
    platform,
    macs: wakeAddresses,
    signedIn: () => Boolean(getKey()),
    connected: () => viewing.any() || hosting.viewer() !== null,
    route,
    log,
    turnedOff() {
      store.change({ host: false });
      hosting.end();
      stayAwake();
      const sentence = 'Remote access was turned off from your account page.';
      tell(sentence);
      log(`Remote: ${sentence}`);
    },
    refused: endAll,
  });

  function stayAwake(): void {
    const { host, awake } = settings();
    keepAwake(host && awake);
  }

  requests.trust('remote', {
    open: () => {
      const bar = hosting.viewer()?.bar;
      return [...(bar && !bar.isDestroyed() ? [bar.webContents] : []), ...viewing.pages()];
    },
    shows: windows.shows,
  });
  installPageRequests({ ...parts, service, settings, permissions, hosting, viewing, control, tell });

  const answer = (): RemoteSettings => ({
    ...settings(),
    agentId,
    viewing: hosting.viewer()?.peerName ?? null,
    controlAvailable: control.available(),
    controlNote: control.unavailableReason(),
    ...(platform === 'darwin' && { screenAccess: permissions.screen() }),
  });
  requests.handle('remote:settings', answer);
  requests.handle('remote:setSettings', (patch) => {
    store.change(patch);
    if (patch.host && permissions.screen() !== 'granted') void permissions.askScreen();
    if (patch.control === false || (patch.webControl === false && hosting.viewer()?.web)) control.stop();
    stayAwake();
    if (patch.host === false) {
      hosting.end();
      void service.leave();
    }
    mailbox.refresh();
    return answer();
  });
  requests.handle('remote:permission', permissions.request);
  requests.handle('remote:devices', service.devices);
  requests.handle('remote:wake', async (other) => {
    const refuse = (message: string) => ({ ok: false as const, message });
    if (!COMPUTER_ID.test(other)) return refuse('Choose a computer.');
    const { status, data } = await service.wake(other);
    if (status === 200) return { ok: true as const, neighbours: Number(data.neighbours) || 0 };
    if (status === 409) return refuse('This computer has not shared what is needed to wake it yet. Open Agent Vantle on it once with viewing allowed.');
    return refuse('The wake request could not be sent. Try again.');
  });
  requests.handle('remote:connect', (other, name) => {
    if (!COMPUTER_ID.test(other)) return null;
    const sid = viewing.open(other, name || 'Computer');
    mailbox.refresh();
    return sid;
  });

  let presence: Presence | null = null;
  if (process.env.AV_SMOKE !== '1') {
    void app.whenReady().then(() => {
      presence = startPresence({ site, ask: askService, getKey, agentId, version: app.getVersion(), onWake: wakeOthers, log });
      hosting.start();
      stayAwake();
      mailbox.start();
    });
  }

  return {
    accountChanged() {
      // Whoever watched did so as the last account, and must not see the next one's work.
      endAll();
      if (getKey()) store.accountChanged();
      stayAwake();
      mailbox.refresh();
    },
    stop() {
      mailbox.stop();
      hosting.end();
      keepAwake(false);
      viewing.closeAll();
      presence?.stop();
    },
  };
}
