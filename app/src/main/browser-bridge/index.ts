/** The person's own browser: its extension connects here once they have approved it, and the agent then works in the tabs it is given. */

import { lstatSync, readFileSync } from 'node:fs';
import { mkdir, readdir, readFile, writeFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { type ToolOf, toolsOf } from '@agent-vantle/contract/agent-tools';
import { messageOf } from '@agent-vantle/contract/reading';
import type { Clipboard } from 'electron';
import { sha256 } from '../../base/digest';
import { createToolDoor } from '../page-check/door';
import type { Parts, Subsystem } from '../subsystem';
import { nodeRuntime } from '../vantle/engine';
import { approvalMode, settingsView } from '../vantle/settings-view';
import { createBridge } from './bridge';
import { nameToBrowsers } from './browsers';
import { createDialogs, offerBox } from './dialogs';
import { createGatewayInfer } from './infer';
import { createListener } from './listener';
import { createSites } from './sites';
import { createSteps } from './steps';
import { openChromeStore } from './store-page';

export interface PersonBrowser extends Subsystem {
  /** The tools that the browser tool server has for it, none where it can't be reached, and what they need. */
  forAgent(): { tools: ToolOf<'browser'>[]; env: Record<string, string> };
  offerExtension(): Promise<void>;
  /** Shows the extension's page in the store, once for good. */
  offerOnce(): void;
}

interface Manifest {
  key: string;
  version: string;
  /** The page in the store, as soon as the extension has one. */
  homepage_url?: string;
}

/** Browsers name an extension by its key. */
const idOf = (key: string) =>
  [...sha256(Buffer.from(key, 'base64')).slice(0, 32)].map((digit) => String.fromCharCode(97 + Number.parseInt(digit, 16))).join('');

const STOPPED = 'The person stopped this.';

/** The clock of a file system may be a little behind. */
const CLOCK_MS = 2000;

function mustBeNew(file: string, since: number): void {
  const found = lstatSync(file, { throwIfNoEntry: false });
  if (!found?.isFile() || found.ctimeMs < since - CLOCK_MS) throw new Error('The downloaded file is not where the browser says.');
}

export function createBrowserBridge(parts: Parts & { clipboard: Pick<Clipboard, 'writeText'> }): PersonBrowser {
  const { appRoot, askService, clipboard, config, dialog, gatewayOrigin, getWindow, log, notifications, requests, shell } = parts;
  const shipped = join(appRoot, 'build', 'browser-extension');
  const folder = join(config.HOME, 'browser');
  const unpacked = join(folder, 'extension');
  const manifest = JSON.parse(readFileSync(join(shipped, 'manifest.json'), 'utf8')) as Manifest;
  const [extension, store] = [idOf(manifest.key), manifest.homepage_url ?? ''];

  const dialogs = createDialogs({
    dialog,
    getWindow,
    callPerson(question) {
      const window = getWindow();
      if (!window?.isVisible() || window.isMinimized()) parts.showWindow();
      notifications.needsApproval(question);
    },
  });
  const bridge = createBridge({
    file: join(folder, 'approved.json'),
    latest: manifest.version,
    requestApproval: () => dialogs.promptBrowserApproval(extension),
    onReleased: (tab) => steps.released(tab),
    onClientError: ({ kind, ...failure }) => (kind === 'extension_error' || kind === 'extension_exception') && parts.reporter.report({ kind, ...failure }),
    log,
  });
  const sites = createSites({
    config,
    file: join(folder, 'closed-sites.json'),
    confirmSiteChange: dialogs.promptSiteChange,
    changed: () => requests.push('vantle:event', { type: 'settings.updated', at: Date.now(), data: settingsView(config.read()) }),
  });
  const infer =
    process.env.AV_BROWSER_SEMANTIC === 'off'
      ? null
      : createGatewayInfer({ origin: gatewayOrigin, apiKey: () => config.readKey('agentvantle') ?? '', request: askService });
  const steps = createSteps({
    bridge,
    sites,
    confirmPress: dialogs.promptPress,
    confirmOpen: dialogs.promptOpen,
    isReadOnly: () => approvalMode(config.read()) === 'ask',
    infer,
  });

  const address = join(folder, 'address.json');
  const listener = createListener({ file: address, extension, connected: bridge.connected });
  const door = createToolDoor({ file: join(folder, 'tools.json'), log });
  const calls = new Map<string, AbortController>();
  /** The word to stop may overtake the call that it stops. */
  const stopped = new Set<string>();
  door.handle('browser', async ({ call, tool, chat, asked }) => {
    const controller = new AbortController();
    const begun = Date.now();
    if (stopped.delete(String(call))) throw new Error(STOPPED);
    calls.set(String(call), controller);
    try {
      const answer = await steps.run(String(tool), String(chat), (asked ?? {}) as Record<string, unknown>, controller.signal);
      if (answer.file) mustBeNew(answer.file, begun);
      return answer;
    } finally {
      calls.delete(String(call));
    }
  });
  door.handle('browser-stop', async ({ call }) => {
    const running = calls.get(String(call));
    if (running) running.abort(new Error(STOPPED));
    else stopped.add(String(call));
  });

  const node = nodeRuntime();
  const introduce = () =>
    nameToBrowsers(
      { folder, node, program: join(appRoot, 'build', 'servers', 'browser-line.mjs'), address, extension },
      { platform: process.platform, home: homedir(), configHome: process.env.XDG_CONFIG_HOME },
    );

  /** Browsers load it from a folder that stays, whatever becomes of this version of the application. */
  async function unpack(): Promise<void> {
    await mkdir(unpacked, { recursive: true });
    for (const name of await readdir(shipped)) await writeFile(join(unpacked, name), await readFile(join(shipped, name)));
  }

  let usable = process.env.AV_SMOKE !== '1';
  async function start(): Promise<void> {
    await mkdir(folder, { recursive: true, mode: 0o700 });
    await Promise.all([listener.open(), door.open()]).catch((error) => {
      usable = false;
      throw error;
    });
    await Promise.all([introduce(), unpack()]);
  }
  const failed = (error: unknown) => log(`Browser bridge: ${messageOf(error)}`);
  const started = usable ? start().catch(failed) : Promise.resolve();

  async function offerExtension(): Promise<void> {
    // A browser may have been installed since the start.
    await started.then(introduce).catch(failed);
    const box = offerBox({ connected: bridge.isConnected(), extension: bridge.liveExtension(), store, folder: unpacked });
    const window = getWindow();
    const { response } = await (window ? dialog.showMessageBox(window, box) : dialog.showMessageBox(box));
    clipboard.writeText(store || unpacked);
    if (response !== 0) return;
    if (store) await openChromeStore(store, shell.openExternal);
    else shell.showItemInFolder(join(unpacked, 'manifest.json'));
  }

  async function offerInStore(): Promise<void> {
    if (!store || config.read().browserSetupOffered === true) return;
    if (!bridge.isConnected() && !bridge.isApproved()) await openChromeStore(store, shell.openExternal);
    config.write({ browserSetupOffered: true });
  }

  requests.handle('shell:browserStatus', () => {
    const live = bridge.liveExtension();
    // Without a store there is nothing else to install.
    const shown = live && { ...live, unpacked: live.unpacked && store !== '' };
    return { connected: bridge.isConnected(), approved: bridge.isApproved(), extensionId: extension, extension: shown, store: store !== '' };
  });
  requests.handle('shell:browserForget', () => {
    bridge.forget();
    return { ok: true };
  });
  requests.handleRuntime('vantle:browser:install', async () => {
    await offerExtension();
    return true;
  });

  return {
    forAgent: () => ({
      tools: usable ? toolsOf('browser').filter((tool) => tool.startsWith('browser_')) : [],
      env: { AV_BROWSER_STATE: door.file },
    }),
    offerExtension,
    offerOnce: () => void offerInStore().catch((error) => log(`Browser setup: ${messageOf(error)}`)),
    stop() {
      listener.close();
      door.close();
    },
  };
}
