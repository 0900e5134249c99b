/** Connects this browser with Agent Vantle on this computer. Only the program that the application has named to the browser answers here. */
import { createCommands } from './commands';
import { createHeldTabs } from './held-tabs';
import { Ask, askPage } from './pages';
import { BRIDGE_NAME, type Failure, type FromApplication, type FromExtension } from './protocol';

const RETRY = 'retry';

let port: chrome.runtime.Port | null = null;

const tell = (message: FromExtension) => port?.postMessage(message);

/** What it says to the agent in plain sentences is no fault. */
const isFault = (error: unknown): error is Error => error instanceof Error && error.constructor !== Error && !(error instanceof Ask);

function report(kind: Failure['kind'], error: unknown): void {
  const { message = String(error), stack = '' } = error instanceof Error ? error : {};
  tell({ failure: { kind, message: message.slice(0, 300), detail: stack.slice(0, 500) } });
}
self.addEventListener('error', ({ error, message }) => report('extension_exception', error ?? message));
self.addEventListener('unhandledrejection', ({ reason }) => report('extension_exception', reason));

const held = createHeldTabs({
  // A page that can't be reached, such as the browser's own, is marked in the tab strip alone.
  onMark: (tab, shown) => void askPage(tab, { ask: 'mark', shown }).catch(() => {}),
  onRelease: (released) => tell({ released }),
});
const carryOut = createCommands(held);

/** Stays with this installation; whoever has it was approved by the person. */
async function secret(): Promise<string> {
  const { secret: known } = await chrome.storage.local.get<{ secret?: string }>('secret');
  if (known) return known;
  const made = crypto.randomUUID() + crypto.randomUUID();
  await chrome.storage.local.set({ secret: made });
  return made;
}

async function hear(message: FromApplication): Promise<void> {
  if ('refused' in message) {
    // Asking again is up to the person, by the extension's button.
    await chrome.storage.session.set({ refused: true });
    port?.disconnect();
    lost();
  }
  if (!('command' in message)) return;
  const { id, command } = message;
  try {
    tell({ id, value: await carryOut(command) });
  } catch (error) {
    if (isFault(error)) report('extension_error', error);
    tell(error instanceof Ask ? { id, needs: error.needs } : { id, error: (error as Error).message });
  }
}

function lost(): void {
  port = null;
  held.releaseAll();
}

async function connect(pressed = false): Promise<void> {
  const { refused } = await chrome.storage.session.get<{ refused?: boolean }>('refused');
  if (refused && !pressed) return;
  await chrome.storage.session.remove('refused');
  if (port) return;
  const opened = chrome.runtime.connectNative(BRIDGE_NAME);
  port = opened;
  opened.onMessage.addListener((message: FromApplication) => void hear(message));
  opened.onDisconnect.addListener(() => {
    void chrome.runtime.lastError; // read, or the browser reports that the application is not open
    if (port === opened) lost();
  });
  const { installType } = await chrome.management.getSelf();
  const { version } = chrome.runtime.getManifest();
  tell({ hello: { secret: await secret(), version, unpacked: installType === 'development', pressed } });
}

chrome.runtime.onMessage.addListener((message, { tab }) => {
  if (message === 'take-back' && tab?.id !== undefined) held.release(tab.id);
});
chrome.action.onClicked.addListener(({ id }) => {
  if (id !== undefined && held.has(id)) held.release(id);
  else void connect(true);
});
// The application may be opened at any time; asking for it costs next to nothing while it is closed.
chrome.alarms.onAlarm.addListener(() => void connect());
void chrome.alarms.create(RETRY, { periodInMinutes: 0.5 });
void connect();
