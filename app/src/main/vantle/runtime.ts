/** The one object through which the main process owns the agent side: channels at once, the engine when it is started. */

import { join } from 'node:path';
import type { EngineEvent, Health, ModelRow, Unsubscribe } from '@agent-vantle/contract';
import { messageOf } from '@agent-vantle/contract/reading';
import type { App, BrowserWindow, Dialog, Shell } from 'electron';
import type { Documents } from '../../documents/documents';
import type { ClientIdentity } from '../client-identity';
import type { Config } from '../config';
import type { Reporter } from '../error-reporter';
import type { ModelCatalog } from '../model-catalog';
import type { Notifications } from '../notifications';
import type { Orphans } from '../orphans';
import type { Artifacts } from '../previews/artifacts';
import type { Thumbnail } from '../previews/thumbnails';
import type { Requests } from '../requests';
import { installChatChannels } from './channels/chats';
import { installConnectorChannels } from './channels/connectors';
import { forwardEvents } from './channels/events';
import { installFileChannels } from './channels/files';
import { installTerminalChannels } from './channels/terminals';
import { type AgentOffer, catalogFor, createVantleEngine } from './engine';
import { createChatFiles } from './files/chat-files';
import { createKeptAttachments } from './files/kept-attachments';
import { API_VERSION, type EngineHost, type HostPatch } from './host/options';
import type { SessionIndex } from './session-index';
import { createSettings } from './settings-view';

const CAPTURE_GAP_MS = 4000;
/**
 * The base of the failure event that start sends when there is no host whose health could be
 * shown.
 */
const STOPPED: Health = { state: 'stopped', engineVersion: null, apiVersion: API_VERSION, pid: null, restarts: 0, readyMs: null, lastError: null };

export interface RuntimeOptions {
  documents: Documents;
  app: App;
  dialog: Dialog;
  shell: Shell;
  requests: Requests;
  config: Config;
  notifications: Notifications;
  orphans: Orphans;
  reporter: Reporter;
  identity: ClientIdentity;
  catalog: ModelCatalog;
  index: SessionIndex;
  getWindow: () => BrowserWindow | null;
  resourcesDir: string;
  log: (text: string) => void;
  gatewayOrigin: string;
  expectedEngine: { line: string; tag: string } | undefined;
  mediaUrl: (file: string) => string;
  playable: (file: string) => Promise<string>;
  thumbnail: Thumbnail;
  artifacts: Artifacts;
}

export type Runtime = ReturnType<typeof createVantleRuntime>;

/**
 * Installs the channels right away but makes no engine. The channels are given the function host
 * rather than an engine, so they stay valid when a restart replaces it.
 */
export function createVantleRuntime(options: RuntimeOptions) {
  const { app, config, requests, orphans, reporter, catalog, index, getWindow, log } = options;
  const { handleRuntime, push } = requests;
  /** The host that answered ready; requests reach only this one. */
  let running: EngineHost | null = null;
  /** The host made last, ready or not: its health is what the window shows. */
  let latest: EngineHost | null = null;
  // Set only when a launch fails before it has a host; a host made before the failure reports its
  // own health.
  let failure: string | null = null;
  // The launch under way, shared by all who ask for a start meanwhile.
  let starting: Promise<EngineHost> | null = null;
  // The process that is recorded with the orphans now; trackEngine alone changes it.
  let enginePid: number | null = null;
  /** How often the runtime was stopped: a start that began before the last stop must not go on. */
  let stops = 0;
  const offers: AgentOffer[] = [];
  let forwarding: Unsubscribe = () => {};

  const pushEvent = (event: EngineEvent) => push('vantle:event', event);
  /** A host that is still starting takes a change too, and applies it once it is up. */
  function configure(patch: HostPatch): void {
    // A failed change is logged and not passed on to the caller. With no host at all nothing is
    // done.
    (running ?? latest)?.configure(patch).catch((error) => log(`Engine settings: ${messageOf(error)}`));
  }
  const settings = createSettings({ config, configure, log, push: pushEvent });
  const files = createChatFiles({ connectedFolders: index.connectedFolders, lastFolder: () => config.read().vantleLastFolder });

  // Refuses instead of waiting: a host that is made but not yet ready does not count, and the
  // caller gets the code not_started.
  function host(): EngineHost {
    if (running) return running;
    throw Object.assign(new Error('The engine is starting. Try again in a moment.'), { code: 'not_started' });
  }

  // Keeps one engine process on record: the old one is taken off before the new one is added, and
  // null means that none is left. A repeated pid changes nothing, so it can be called on each
  // state event.
  function trackEngine(pid: number | null): void {
    if (pid === enginePid) return;
    orphans.untrack(enginePid);
    orphans.track(pid, 'engine');
    enginePid = pid;
  }

  // Must be called before the host starts, so that the state events of the start itself are seen
  // and the process is on record from its first pid.
  function watchEngine(created: EngineHost): void {
    created.on('engine.state', ({ data }) => {
      // Only these two states are reported as crashes. Empty details drop out: without an error
      // and a version the text is just "restarts 2".
      if (data.state === 'restarting' || data.state === 'failed') {
        reporter.report({
          kind: 'engine_crash',
          code: `engine_${data.state}`,
          message: data.state === 'failed' ? 'The engine stopped and could not restart.' : 'The engine stopped and is restarting.',
          detail: [data.lastError, data.engineVersion && `engine ${data.engineVersion}`, `restarts ${data.restarts}`].filter(Boolean).join('; '),
        });
      }
      trackEngine(data.pid);
    });
  }

  // After a stop the last host is still asked, so its own state is shown. Without a host or a
  // failure the answer is "starting", even before the first start.
  function health(): Partial<Health> & Pick<Health, 'state'> {
    if (latest) return latest.health();
    return failure ? { state: 'failed', lastError: failure } : { state: 'starting' };
  }

  // Makes a host, joins its events and starts it. A stop can come during either wait, so goOn
  // follows both: begun with 0 stops, a launch that finds 1 throws and never becomes the running
  // host.
  async function launch(begun: number): Promise<EngineHost> {
    const goOn = () => {
      if (begun !== stops) throw new Error('The engine was stopped while it started.');
    };
    // The host of an earlier launch must go first: start tells by this variable whether the new
    // launch got as far as making one.
    latest = null;
    failure = null;
    const created = await createVantleEngine({ ...options, expected: options.expectedEngine, onGrant: settings.saveGrant, offers });
    // A stop up to here found no new host to end, so the launch has to give up by itself before it
    // starts anything.
    goOn();
    watchEngine(created);
    // Ends the forwarding from the host before; otherwise the window could hear two hosts at once.
    forwarding();
    forwarding = forwardEvents(created, { push, notifications: options.notifications, report: reporter.report });
    // Set before the start, so that the window can follow it and a stop can reach a host that is
    // not ready yet.
    latest = created;
    await created.start();
    goOn();
    running = created;
    log(`Vantle engine ready in ${created.health().readyMs ?? '?'} ms`);
    return created;
  }

  // Gives the running host, joins the launch under way or begins a new one. All who share a launch
  // also share its failure.
  function start(): Promise<EngineHost> {
    if (running) return Promise.resolve(running);
    const begun = stops;
    starting ??= launch(begun)
      .catch((error) => {
        // A program that doesn't verify never gets a host that could tell the window.
        if (!latest && begun === stops) {
          // A launch that was stopped on purpose is not a failure and leaves no message here.
          failure = messageOf(error);
          pushEvent({ type: 'engine.state', at: Date.now(), data: { ...STOPPED, state: 'failed', lastError: failure } });
        }
        throw error;
      })
      .finally(() => {
        // Cleared after a failure too, so that the next start tries again instead of getting the
        // old error.
        starting = null;
      });
    return starting;
  }

  const { closeTerminals } = installTerminalChannels({ requests, host });

  async function stop(): Promise<void> {
    // Counted before anything is waited for, so a launch under way sees it at its next check.
    stops += 1;
    closeTerminals();
    // Falls back to a host that is still starting. Once the running one is cleared, requests are
    // refused while the engine shuts down.
    const stopping = running ?? latest;
    running = null;
    // Stopping ends a launch under way; whatever it says, the engine is gone afterwards.
    await stopping?.stop().catch(() => {});
    // Waits until the launch has settled and cleared itself. A start right after this stop, as in
    // restart, then begins a new launch instead of joining the ended one.
    await starting?.catch(() => {});
    // Comes last because state events during the shutdown can still put a pid on record.
    trackEngine(null);
  }

  /** For quitting: nothing is waited for. */
  function stopSync(): void {
    stops += 1;
    closeTerminals();
    const stopping = running ?? latest;
    running = null;
    const pid = stopping?.health().pid;
    // Killed, the engine would leave behind what the agent started in the background; asked to end, it takes that along.
    trackEngine(null);
    // Windows has no signal that asks a process to end: SIGTERM would end it at once there, so the
    // orphans' own way is used.
    if (pid && process.platform === 'win32') orphans.kill(pid);
    else if (pid) {
      try {
        process.kill(pid, 'SIGTERM');
      } catch {
        // It has ended already.
      }
    }
    // Not waited for, but a failure is still caught, so it can't surface as an unhandled rejection
    // while quitting.
    stopping?.stop().catch(() => {});
  }

  let restarting: Promise<void> | null = null;
  // Calls during a restart join it. A failed start is logged and the promise still resolves, so
  // callers must look at the health or the host for the outcome.
  function restart(): Promise<void> {
    restarting ??= stop()
      .then(start)
      .then(
        () => {},
        (error) => log(`Vantle engine restart failed: ${messageOf(error)}`),
      )
      .finally(() => {
        restarting = null;
      });
    return restarting;
  }

  // Refreshes the catalog, falling back to the known models when that fails. The engine is given
  // all entries; the window gets only the visible ones.
  async function models(force: boolean): Promise<ModelRow[]> {
    const refreshed = await catalog.refresh('agentvantle', { force });
    const entries = refreshed.ok ? refreshed.models : catalog.modelsFor('agentvantle');
    configure({ catalog: catalogFor(entries) });
    const chosen = config.read().model;
    // The chosen model stays listed even when it is hidden or legacy, or the window could not show
    // the current choice.
    return entries
      .filter(({ id, hidden, legacy }) => id === chosen || !(hidden || legacy))
      .map(({ id, label, note = '', tier = 0, supportsImages, contextWindow, availability }) => ({
        id,
        label: label || id,
        note,
        tier,
        supportsImages: supportsImages !== false,
        ...(contextWindow && { contextWindow }),
        availability: availability ?? { available: true },
      }));
  }

  // Holds the promise and not the finished picture, so requests that come while a capture is
  // running share it.
  let captured: { at: number; picture: Promise<string | null> } | null = null;
  // Null without a window or with an empty image. Only the width is given, so the height follows
  // in proportion.
  async function capture(rect: Electron.Rectangle): Promise<string | null> {
    const image = await getWindow()?.webContents.capturePage(rect);
    return !image || image.isEmpty() ? null : image.resize({ width: 320, quality: 'good' }).toDataURL();
  }

  handleRuntime('vantle:state', () => ({
    health: health(),
    appVersion: app.getVersion(),
    platform: process.platform,
    settings: settings.view(),
    settingsDamage: config.takeDamage(),
  }));
  // Answers at once. The restart handles its own failure, and the window learns of its progress
  // through the state events.
  handleRuntime('vantle:engine:restart', () => {
    void restart();
    return true;
  });
  const attachments = createKeptAttachments(join(config.HOME, 'attachments'));
  /** With all that is kept of it on this computer. */
  async function deleteChat(chat: string, unsent: string[] = []): Promise<void> {
    // The engine goes first: if it is not running or the removal fails, the index and the
    // attachments stay untouched and the chat can be deleted again.
    await host().sessions.remove(chat);
    index.remove(chat);
    attachments.forget(chat, unsent);
  }
  installChatChannels({ requests, host, index, files, attachments, deleteChat });
  // Asks for the running host directly, since host would throw: without an engine a folder can
  // still be opened or left.
  installFileChannels({ ...options, files, onFolder: (folder) => running?.openFolder(folder), onFolderLeft: (folder) => running?.leaveFolder(folder) });
  installConnectorChannels({ requests, host, report: reporter.report });
  handleRuntime('vantle:errors:report', ({ code = '', sessionId, ...report }) => {
    // Only "turn_health:" with 1 to 40 lower-case letters or underscores keeps its code. Any other
    // report is filed as a renderer exception, and both fields are set after the spread so that
    // the sender's own can't replace them.
    const health = /^turn_health:[a-z_]{1,40}$/.test(code);
    return reporter.report({
      ...report,
      sessionId: sessionId || undefined,
      kind: health ? 'other' : 'renderer_exception',
      code: health ? code : 'renderer_exception',
    });
  });
  handleRuntime('vantle:settings:get', settings.view);
  handleRuntime('vantle:settings:set', settings.set);
  handleRuntime('vantle:models', (force) => models(force === true));
  handleRuntime('vantle:run:capture', async (rect) => {
    if (!getWindow() || rect.width < 40 || rect.height < 40) return null;
    // The gap counts from the start of a capture: after one at 0 ms, a request at 3000 ms gets the
    // same picture and one at 4000 ms a new one. A failed capture counts as null and is kept just
    // as long.
    if (!captured || Date.now() - captured.at >= CAPTURE_GAP_MS) captured = { at: Date.now(), picture: capture(rect).catch(() => null) };
    const dataUrl = await captured.picture;
    return dataUrl ? { dataUrl, file: null } : null;
  });

  return {
    start,
    stop,
    stopSync,
    restart,
    configure,
    /** Parts of the application join the agent here, before the first start. */
    offer: (offer: AgentOffer) => void offers.push(offer),
    index,
    deleteChat,
    // A getter, because the host changes with each start and stop; a plain property would stay at
    // the null it had when the runtime was made.
    get host() {
      return running;
    },
  };
}
