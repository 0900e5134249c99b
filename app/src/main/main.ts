/** The order of start-up, after start.ts, and of shut-down. What happens in each step stands in the module it calls. */

import { readFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import type { EngineEvent, UsageAlert } from '@agent-vantle/contract';
import { messageOf } from '@agent-vantle/contract/reading';
import { skillsFolder } from '@agent-vantle/system/own-folder';
import {
  app,
  BrowserWindow,
  clipboard,
  desktopCapturer,
  ipcMain,
  Menu,
  Notification,
  nativeImage,
  powerMonitor,
  powerSaveBlocker,
  protocol,
  safeStorage,
  screen,
  session,
  shell,
  dialog as systemDialog,
  systemPreferences,
  Tray,
  type Tray as TrayIcon,
  WebContentsView,
} from 'electron';
import { within } from '../base/time-limit';
import { createDocuments } from '../documents/documents';
import { createAccount } from './account';
import { installAccountChannels } from './account-channels';
import { createAccountTools } from './account-setup';
import { createAnnouncements } from './announcements';
import { installAppearance } from './appearance-sync';
import { createBootLog } from './boot-log';
import { createBrowserBridge } from './browser-bridge';
import { createClientIdentity } from './client-identity';
import { createConfig, homeFolder } from './config';
import { createConnectors } from './connectors';
import { createDeepLinks } from './deep-links';
import { createDeviceLogin } from './device-login';
import { createDictation } from './dictation';
import { createErrorSender, createReporter } from './error-reporter';
import { installFileChannels } from './file-channels';
import { createGithub } from './github';
import { buildMenu, buildTrayMenu, createTray, type MenuActions } from './menus';
import { createModelCatalog } from './model-catalog';
import { createNativeWords, wordedDialog } from './native-words';
import { APP_ID, createNotifications } from './notifications';
import { createOrphans } from './orphans';
import { createPageTools } from './page-check';
import { externalOrigins } from './policies/addresses';
import { type DeepLink, fromArgv, PROTOCOL, parse } from './policies/deep-link';
import { installPreferenceChannels } from './preference-channels';
import { createPreviews } from './previews';
import { createArtifacts } from './previews/artifacts';
import { createPicturePage } from './previews/picture-page';
import { createThumbnails } from './previews/thumbnails';
import { createVideos } from './previews/videos';
import { createTools } from './programs';
import { firstParty, listProviders, SITE } from './providers';
import { redact } from './redact';
import { createRemote } from './remote';
import { createRequests } from './requests';
import { createSecureKeys } from './secure-keys';
import { createRequestService } from './service-request';
import { createSkills } from './skills';
import { createSmoke } from './smoke';
import { createStudy } from './study';
import type { Parts, Subsystem } from './subsystem';
import { createUpdates } from './update';
import { offerMove } from './update/applications-folder';
import { createUsage } from './usage';
import { createUsageAlerts } from './usage-alerts';
import { createUsagePoll } from './usage-poll';
import { createAppProtocol } from './vantle/app-protocol';
import { createChecks } from './vantle/checks';
import { createVantleRuntime } from './vantle/runtime';
import { createSessionIndex } from './vantle/session-index';
import { createWebConversations } from './web-conversations';
import { createMainWindow, type MainWindow } from './window';

/**
 * A smoke run leaves earlier processes and the link registration alone, offers the person nothing,
 * and probes the engine after its start. Only the exact value '1' turns it on.
 */
const SMOKE = process.env.AV_SMOKE === '1';
/**
 * On in an unpackaged program, or on request. When off, developer tools are closed as soon as they
 * open.
 */
const DEVTOOLS = !app.isPackaged || process.env.AV_DEVTOOLS === '1';
/** The one origin besides the service's and the providers' that the window may send a person to. */
const SEARCH_SITE = 'https://www.google.com';
/**
 * Both timers are set at the same moment, so polls come about 10, 30 and 60 seconds after the
 * desktop is ready: the first gap is 20 seconds, the later ones 30.
 */
const FIRST_POLL_MS = 10_000;
const POLL_MS = 30_000;
/** The engine starts at the latest then, whatever becomes of the page. */
const PAGE_PATIENCE_MS = 3000;

// --- at load: nothing here waits for the desktop to be ready
if (!DEVTOOLS) app.on('web-contents-created', (_event, page) => page.on('devtools-opened', () => page.closeDevTools()));
// Windows groups taskbar buttons and notifications by this id, so it is set before there is a
// window or a notification.
if (process.platform === 'win32') app.setAppUserModelId(APP_ID);

const home = homeFolder();

const appRoot = app.getAppPath();
/**
 * A packaged program has its resources where Electron puts them; otherwise they are in the folder
 * beside the application's own.
 */
const resourcesDir = app.isPackaged ? process.resourcesPath : resolve(appRoot, '..', 'resources');
/**
 * Read synchronously at load because the runtime below needs the engine entry. An unreadable
 * manifest ends the start here; a missing entry is allowed.
 */
const manifest = JSON.parse(readFileSync(join(appRoot, 'package.json'), 'utf8')) as { vantleEngine?: { line: string; tag: string } };
const engineTag = manifest.vantleEngine?.tag ?? '';

const log = createBootLog({ home, version: app.getVersion(), smoke: SMOKE });
/**
 * Text passes through `redact` before it reaches the console, so modules should warn through this
 * function and not print by themselves.
 */
const warn = (text: string) => console.error(`[agent-vantle] ${redact(text)}`);
/**
 * The storage is handed over as a function because this line runs before the desktop is ready, and
 * the system's encryption may not be usable until then.
 */
const config = createConfig({ home, keys: createSecureKeys({ dir: join(home, 'keys'), storage: () => safeStorage, warn }) });
const orphans = createOrphans({ home });
const gatewayOrigin = firstParty().upstream;
const identity = createClientIdentity({ version: app.getVersion(), origins: [gatewayOrigin, SITE] });
identity.setLogger(log);
/**
 * Reads the key anew at each call, so the error sender, the web conversations and the usage poll
 * follow a sign-in or sign-out without being built again.
 */
const accountKey = () => config.readKey('agentvantle');
const reporter = createReporter({ send: createErrorSender({ origin: () => gatewayOrigin, key: accountKey, headersFor: identity.headersFor }) });

let mainWindow: MainWindow | null = null;
let tray: TrayIcon | null = null;
/**
 * Set by the menu's quit and by `before-quit`, and never reset. It tells the window, the engine's
 * start and `window-all-closed` that the end has begun.
 */
let quitting = false;
/**
 * Null until the desktop is ready and whenever there is no window, so each user of it has to deal
 * with null.
 */
const getWindow = () => mainWindow?.get() ?? null;

const openOutside = (address: string) => void shell.openExternal(address).catch((error) => log(`The browser did not open: ${messageOf(error)}`));

const requests = createRequests({ ipcMain, getWindow, warn });
const pushEvent = (event: EngineEvent) => requests.push('vantle:event', event);
const words = createNativeWords();
const dialog = wordedDialog(systemDialog, words.sayAny);
requests.handle('app:nativeWords', (given) => {
  words.learn(given);
  return { ok: true };
});
const notifications = createNotifications({ Notification, icon: join(appRoot, 'assets', 'icon.png'), openOutside, say: words.sayAny });
const pages = createAppProtocol({ root: join(appRoot, 'src', 'renderer-app', 'dist'), textSize: () => config.read().textSize, site: SITE });
const askService = createRequestService(identity);
const usage = createUsage({ config, request: askService });

const userData = (name: string) => join(app.getPath('userData'), name);
const artifacts = createArtifacts({ cacheDir: userData('artifact-cache'), ownService: app.isPackaged ? null : gatewayOrigin });
/**
 * `tools` is declared further down, so it may only be touched inside a function that is called
 * later. Reading it here directly would throw while the module loads; the same holds for
 * `thumbnail`.
 */
const playable = createVideos({ programs: () => tools.media.resolveBinaries(), cacheDir: userData('video-previews'), orphans });
/**
 * Electron gives out sessions only once it is ready, hence a function instead of the session
 * itself.
 */
const pictures = createPicturePage({ BrowserWindow, session: () => session.fromPartition('pictures') });
const thumbnail = createThumbnails({ shrink: pictures.shrink, ffmpeg: () => tools.media.resolveBinaries().ffmpeg, orphans });
const documents = createDocuments({ program: join(appRoot, 'build', 'servers', 'documents.mjs') });
const runtime = createVantleRuntime({
  documents,
  app,
  dialog,
  shell,
  requests,
  config,
  notifications,
  orphans,
  reporter,
  identity,
  catalog: createModelCatalog({ config, request: askService }),
  index: createSessionIndex(join(home, 'engine', 'session-index.json')),
  getWindow,
  resourcesDir,
  log,
  gatewayOrigin,
  expectedEngine: manifest.vantleEngine,
  mediaUrl: pages.mediaUrl,
  playable,
  thumbnail,
  artifacts,
});

/**
 * The page does the navigating, so without a window nothing is sent and the answer is false.
 * 'updates' leads to `settings/updates`, an empty section to `settings/account`.
 */
function openSettings(section: string): { ok: boolean } {
  if (!getWindow()) return { ok: false };
  pushEvent({ type: 'app.navigate', at: Date.now(), data: { page: `settings/${section || 'account'}` } });
  return { ok: true };
}

/**
 * The one set of shared objects that the modules below spread into their options, so they work on
 * the same configuration, requests and runtime. What changes over time, such as the window, is
 * passed as a function and not as a value.
 */
const parts: Parts = {
  app,
  dialog,
  shell,
  nativeImage,
  requests,
  config,
  notifications,
  reporter,
  identity,
  askService,
  runtime,
  getWindow,
  showWindow: () => mainWindow?.show(),
  openOutside,
  openSettings,
  site: SITE,
  gatewayOrigin,
  appRoot,
  resourcesDir,
  log,
};

const account = createAccount({ config, usage });
const appearance = installAppearance(parts);
installAccountChannels({
  ...parts,
  account,
  // `accountTools` and `remote` are constants declared below. This works because the method runs
  // only when an account changes, not while the module loads; it must not be called before they
  // exist.
  accountChanged() {
    appearance.accountChanged();
    accountTools.accountChanged();
    remote.accountChanged();
  },
  deviceLogin: createDeviceLogin({ config, request: askService, openExternal: shell.openExternal, version: app.getVersion(), log }),
});
installPreferenceChannels({ ...parts, engineTag });
const origins = externalOrigins([SITE, gatewayOrigin, SEARCH_SITE, ...listProviders().map(({ consoleUrl }) => consoleUrl)]);
installFileChannels({ ...parts, documents, externalOrigins: origins });

const conversations = createWebConversations({ site: SITE, identity, key: accountKey });
/**
 * The order from here follows what each needs: tools take the skills, study takes the tools,
 * connectors take GitHub and study, and the account tools take skills and connectors. Moving one
 * above what it uses throws at load.
 */
const skills = createSkills(parts);
const github = createGithub(parts);
const tools = createTools({ ...parts, orphans, skills });
const updates = createUpdates({ ...parts, orphans, powerMonitor });
const study = createStudy({ ...parts, tools, orphans });
const connectors = createConnectors({ ...parts, orphans, safeStorage, github, study });
const accountTools = createAccountTools({ ...parts, skills, connectors });
const browser = createBrowserBridge({ ...parts, clipboard });
const dictation = createDictation({ ...parts, orphans, systemPreferences });
const remote = createRemote({
  ...parts,
  desktop: { BrowserWindow, Notification, say: words.sayAny, clipboard, desktopCapturer, powerMonitor, powerSaveBlocker, screen, session, systemPreferences },
});
/** Each registers its own channels and says what must end with the application. */
const subsystems: Subsystem[] = [
  skills,
  tools,
  createChecks({ ...parts, tools: tools.media, adopt: (child) => void orphans.adopt(child, 'tool') }),
  github,
  appearance,
  study,
  connectors,
  accountTools,
  browser,
  dictation,
  createPageTools({ ...parts, personBrowser: browser, BrowserWindow, fromPartition: (name) => session.fromPartition(name) }),
  { stop: () => void pictures.close() },
  createPreviews({
    ...parts,
    orphans,
    tools: tools.media,
    artifacts,
    thumbnail,
    documents,
    ipcMain,
    BrowserWindow,
    WebContentsView,
    fromPartition: session.fromPartition,
    // Wrapped in a function because the default session can't be read before Electron is ready.
    windowSession: () => session.defaultSession,
  }),
  updates,
  remote,
  createAnnouncements({ ...parts, accountStatus: account.status, conversations, origins }),
];
// Comes after all the parts above, since creating them is what registers their channels.
requests.expectAll();

const links = createDeepLinks({
  conversations,
  notifications,
  // Tells whether there is a window after showing it; before the desktop is ready there is none,
  // and the answer is false.
  show: () => {
    mainWindow?.show();
    return getWindow() !== null;
  },
  push: pushEvent,
  pageListens: requests.pageListens,
  log,
});
/**
 * Null is allowed, so callers can pass on what they parsed without checking. A failure is logged
 * and never becomes an unhandled rejection.
 */
const follow = (link: DeepLink | null) => void links.open(link).catch((error) => log(`The link could not be followed: ${messageOf(error)}`));

const pollUsage = createUsagePoll({
  key: accountKey,
  fetchUsage: usage.fetchUsage,
  alerts: createUsageAlerts({ readSeen: () => config.read().usageNoticesSeen, writeSeen: (seen) => config.write({ usageNoticesSeen: seen }) }),
  notifications,
  // The answer says whether a window was there to receive the alert, not whether a person saw it.
  push: (alert: UsageAlert) => {
    requests.push('shell:usageAlert', alert);
    return getWindow() !== null;
  },
  dashboard: `${SITE}/dashboard`,
});

/**
 * Everything here is synchronous, because `before-quit` does not wait for promises. The subsystems
 * end first, then the engine, and last `killAll` takes the processes that are still left.
 */
function stopAll(): void {
  // `stop` is optional and is called without its object, so an implementation can't use `this`.
  // One that throws would keep the later ones, the engine and the orphans from being stopped.
  for (const { stop } of subsystems) stop?.();
  runtime.stopSync();
  orphans.killAll();
}
/**
 * `app.exit` ends the program without `before-quit`, so the smoke run gets `stopAll` to call
 * itself.
 */
const smoke = createSmoke({ home, getWindow, runtime, stop: stopAll, exit: (code) => app.exit(code) });

const actions: MenuActions = {
  show: () => mainWindow?.show(),
  openSettings: () => void openSettings('account'),
  // The page is sent to the update settings before the check begins. The check runs even when
  // there is no window to navigate.
  checkForUpdates() {
    openSettings('updates');
    updates.check();
  },
  restartToUpdate: updates.restart,
  restartEngine: () => void runtime.restart(),
  installBrowserExtension: () => void browser.offerExtension(),
  quit: () => {
    quitting = true;
    app.quit();
  },
};

// --- events of the process
// Windows has no signal that asks a program to end: there its starter lets go of it instead.
if (process.platform === 'win32') process.on('disconnect', () => app.quit());
// The arguments are those of the second start. The window is shown even if they contain no link,
// since the person wanted to open the application.
app.on('second-instance', (_event, argv) => {
  mainWindow?.show();
  follow(fromArgv(argv));
});
// macOS delivers links this way, possibly before the desktop is ready; the start therefore asks
// for a pending link once the window exists.
app.on('open-url', (event, address) => {
  event.preventDefault();
  follow(parse(address));
});
app.on('activate', () => mainWindow?.show());
app.on('render-process-gone', (_event, _page, { reason, exitCode }) => {
  if (reason === 'clean-exit') return;
  reporter.report({ kind: 'main_exception', code: 'renderer_gone', message: `A window process stopped: ${reason}.`, detail: `exit ${exitCode}` });
});
app.on('child-process-gone', (_event, { type, reason, name = '', exitCode }) => {
  // A killed helper process is passed over as well, whereas a killed window page is reported
  // above.
  if (reason === 'clean-exit' || reason === 'killed') return;
  reporter.report({ kind: 'main_exception', code: 'child_gone', message: `A ${type} process stopped: ${reason}.`, detail: `${name} exit ${exitCode}` });
});
app.on('window-all-closed', async () => {
  // During a quit `before-quit` has already stopped everything. Otherwise the engine gets time to
  // stop properly, and `app.quit` then leads through `before-quit`, so `stopSync` also runs on a
  // runtime that has stopped.
  if (quitting) return;
  await runtime.stop();
  app.quit();
});
app.on('before-quit', () => {
  quitting = true;
  tray?.destroy();
  // Cleared so that a later change of words doesn't build a menu for a destroyed tray icon.
  tray = null;
  stopAll();
});

/** Registers the running program as the system's handler of the application's links. */
function registerLinks(): void {
  // When Electron is started with a script, its program alone would not find this application, so
  // the script is registered too. It is made absolute because the system may start it from another
  // folder: `.` becomes the full path of the current one.
  const script = process.defaultApp ? process.argv[1] : undefined;
  if (script) app.setAsDefaultProtocolClient(PROTOCOL, process.execPath, [resolve(script)]);
  else app.setAsDefaultProtocolClient(PROTOCOL);
}

async function boot(pageLoaded: Promise<void>): Promise<void> {
  // Setting up the engine reads and copies many files, and this process also hands the page its own.
  await within(PAGE_PATIENCE_MS, pageLoaded, () => undefined);
  // A quit during the wait has already run `stopAll`; an engine started now would be missed by it.
  if (quitting) return;
  try {
    // Comes before the engine starts, so that the processes of this run are not there yet.
    if (!SMOKE) orphans.reap(log);
    await runtime.start();
    if (SMOKE) await smoke.probe();
    else {
      browser.offerOnce();
      void offerMove({ app, dialog, log }).catch(() => undefined); // it asks again at the next start
    }
  } catch (error) {
    const message = messageOf(error);
    // In a smoke run a failure must become exit code 1, so this is decided before the quit check
    // and nothing is reported.
    if (SMOKE) return smoke.end(1, `engine: ${message}`);
    // A start that a quit cuts short is no failure.
    if (quitting) return;
    log(`The engine did not start: ${message}`);
    reporter.report({ kind: 'engine_crash', code: 'engine_start_failed', message: 'The engine did not start.', detail: message });
  }
}

// The order matters: the protocol is registered before the window that loads a page is created,
// and the window exists before dictation is bound and links are followed.
app.whenReady().then(() => {
  notifications.init({ getWindow, enabled: config.read().notifications !== false });
  if (!SMOKE) registerLinks();
  pages.register(protocol);
  log(`Engine: vantle ${engineTag}`);
  mainWindow = createMainWindow({ app, BrowserWindow, openOutside, appRoot, smoke: SMOKE, devtools: DEVTOOLS, isQuitting: () => quitting });
  dictation.bind(mainWindow.get()!);
  tray = createTray({ Tray, nativeImage, appRoot, actions });
  // Menus are built inside the callback so that they can be built again with new words. The tray
  // is created above, so it is there for the first call; after a quit it is null and skipped.
  words.follow(() => {
    buildMenu({ say: words.say, Menu, shell, skillsFolder: skillsFolder(), devtools: DEVTOOLS, actions });
    if (tray) buildTrayMenu(tray, { say: words.say, Menu, actions });
  });
  // Not awaited, so links and usage polls don't wait for the engine. `boot` handles the errors of
  // the engine's start itself.
  void boot(mainWindow.loaded);
  // A link that arrived before this point goes first; otherwise the program's own arguments may
  // hold one.
  follow(links.pending() ?? fromArgv(process.argv));
  // The next round tries again.
  const poll = () => pollUsage().catch((error) => log(`usage: ${messageOf(error)}`));
  setTimeout(poll, FIRST_POLL_MS);
  setInterval(poll, POLL_MS);
});
