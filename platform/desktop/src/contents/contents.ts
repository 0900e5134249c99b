// A page under the application's control: `webContents`.
import { EventEmitter } from 'node:events';
import { setTimeout as sleep } from 'node:timers/promises';
import { pathToFileURL } from 'node:url';
import type { Parameters, PrintToPDFOptions } from 'electron';
import { app } from '../app';
import type { Page } from '../chromium/browser';
import type { Params, Session as Target } from '../chromium/connection';
import { grantPermissions } from '../chromium/permissions';
import { allowed, cancellable } from '../events';
import { type IpcEvent, ipcMain } from '../ipc-main';
import { isBlank } from '../page/blank';
import type { FromPage, KeyPress } from '../page/notes';
import { fromStandIn, isCustom, toStandIn } from '../schemes';
import { type NativeImage, nativeImage } from '../services/native-image';
import type { Session } from '../session';
import { createAppearance } from './appearance';
import { type Bridge, createBridge } from './bridge';
import { refuseCapture } from './capture';
import { Debugger } from './debugger';
import { crashReason, loadError, PAGE_GONE } from './failures';
import { createFrameTree, WebFrameMain } from './frames';
import { type DocumentRequest, interceptRequests, type NetworkOwner } from './network';
import { printToPDF } from './printing';

export interface WebPreferences {
  preload?: string;
  contextIsolation?: boolean;
  nodeIntegration?: boolean;
  sandbox?: boolean;
  devTools?: boolean;
  partition?: string;
  session?: Session;
  offscreen?: boolean;
  backgroundThrottling?: boolean;
}

export interface Rectangle {
  x: number;
  y: number;
  width: number;
  height: number;
}

type WindowOpenHandler = (details: { url: string; frameName: string; features: string; disposition: string }) => { action: 'allow' | 'deny' };

/**
 * The pages that still exist, by id. The constructor enters a page and `markDestroyed` takes it
 * out, so `fromId` gives undefined for a destroyed one even while someone still holds the object.
 */
const all = new Map<number, WebContents>();
let nextId = 0;

/**
 * `page` is a promise because the object has to exist, with its id and its listeners, before the
 * browser has opened anything.
 */
export interface ContentsSetup {
  page: Promise<Page>;
  session: Session;
  preferences: WebPreferences;
  holdClose: boolean;
}

/**
 * Joins a page's DevTools session to the events and methods of `webContents`. Notes from the
 * page's scripts arrive in `hear`, protocol events in the listeners that `adopt` sets up, and both
 * end as events of this object. Names that begin with "-" are events for the layer itself.
 * Commands wait for `target`, so they may be given as soon as the object is constructed.
 */
export class WebContents extends EventEmitter {
  readonly id = ++nextId;
  readonly session: Session;
  readonly mainFrame = new WebFrameMain(null, 'main');
  readonly preferences: WebPreferences;
  /** The page's DevTools session, once it is set up. */
  readonly target: Promise<Target>;
  private readonly frames = createFrameTree(this.mainFrame);
  private readonly bridge: Bridge;
  private readonly holdClose: boolean;
  /**
   * Empty until `adopt` runs. The id of the page's target serves as the id of its main frame, and
   * each comparison of frames here relies on that.
   */
  private mainFrameId = '';
  private destroyed = false;
  private crashed = false;
  private loading = false;
  private title = '';
  private readonly appearance = createAppearance((method, params) => this.post(method, params));
  readonly debugger: Debugger;
  /** The window that it stands in as one of several pages; see view.ts. */
  host: unknown;
  /**
   * The reject functions of commands that still wait for an answer. `unlessGone` adds and removes
   * them; `die` calls them all when the process ends.
   */
  private readonly pending = new Set<(error: Error) => void>();
  private windowOpenHandler: WindowOpenHandler | null = null;
  /**
   * The `loadURL` that hasn't settled yet, one at most. `committed` turns true when the main frame
   * shows a new document; until then a load event belongs to the document before it and mustn't
   * resolve the promise.
   */
  private load: { url: string; committed: boolean; resolve(): void; reject(error: Error): void } | undefined;
  /** The navigation that the main process itself asked for; page rules don't apply to it. */
  private ownNavigation: string | undefined;
  /** The browser is about to show another document in the main frame. */
  private leaving = false;

  static getAllWebContents = () => [...all.values()];
  static fromId = (id: number) => all.get(id);
  static getFocusedWebContents = () => [...all.values()].find((contents) => contents.focused) ?? null;

  focused = false;

  /**
   * Returns before the page is open. If opening fails, the object is marked destroyed instead of
   * throwing, and the error is printed unless it was destroyed already.
   */
  constructor({ page, session, preferences, holdClose }: ContentsSetup) {
    super();
    this.session = session;
    this.preferences = preferences;
    this.holdClose = holdClose;
    this.bridge = createBridge({ preload: preferences.preload, holdClose, onNote: (note) => this.hear(note) });
    this.debugger = new Debugger(page);
    this.target = page.then((opened) => this.adopt(opened));
    this.target.catch((error) => {
      if (!this.destroyed) console.error(`[desktop] the window could not be opened: ${error.message}`);
      this.markDestroyed();
    });
    all.set(this.id, this);
    app.emit('web-contents-created', cancellable(), this);
  }

  /**
   * Sets up the listeners first, then sends the commands, and releases the page last. In another
   * order the first document could run without its bridge, or its first events would be missed.
   * `target` resolves with the returned session, so everything that waits for it comes after this
   * setup.
   */
  private async adopt({ session: target, targetId, browser, onCrashed }: Page): Promise<Target> {
    this.mainFrameId = targetId;
    this.session.pages.add(target);
    target.onClosed(() => {
      this.session.pages.delete(target);
      this.markDestroyed();
    });
    this.frames.follow(target);
    this.followLoading(target, browser);
    target.on('Runtime.consoleAPICalled', ({ type, args, stackTrace }) => this.report(type, args, stackTrace));
    target.on('Runtime.exceptionThrown', ({ exceptionDetails }) => {
      const { text, exception, url, lineNumber } = exceptionDetails;
      this.emitMessage('error', `${text} ${exception?.description ?? ''}`.trim(), lineNumber, url ?? '');
    });
    target.on('Log.entryAdded', ({ entry }) => this.emitMessage(entry.level, entry.text, entry.lineNumber ?? 0, entry.url ?? ''));
    target.on('Page.javascriptDialogOpening', (dialog) => this.answerDialog(target, dialog));
    onCrashed((status, code) => this.die(crashReason(status), code));
    // Sent without waiting for the answers: the page may still be held at its start, and the
    // command that releases it comes only a few lines further down. The answers are awaited
    // together at the end.
    const enabled = ['Page', 'Runtime', 'Log'].map((domain) => target.send(`${domain}.enable`));
    const installed = this.bridge.install(target);
    this.intercept(target);
    target.post('Runtime.runIfWaitingForDebugger');
    // A busy first page would else be left before it took notice, and the next one would stand there without its bridge.
    await Promise.all([...enabled, installed]);
    return target;
  }

  /** Frames of other sites have sessions of their own, with the same network rules. */
  private intercept(target: Target) {
    // Calls itself for each iframe that gets a session of its own, so frames nested in such frames
    // fall under the same rules.
    target.on('Page.windowOpen', ({ url, windowName, windowFeatures }) => this.requestWindow(url, windowName, windowFeatures.join()));
    const owner: NetworkOwner = {
      session: this.session,
      mainFrameId: this.mainFrameId,
      details: { webContents: this, webContentsId: this.id },
      frame: (id) => this.frames.get(id, this.mainFrameId),
      mayLoad: (request) => this.mayLoad(request),
    };
    interceptRequests(target, owner);
    target.on('Target.attachedToTarget', ({ sessionId, targetInfo }: Params) => {
      // The child's commands travel over the same connection and are told apart by `sessionId`,
      // which is what `flatten` below asks for.
      const child = target.child(sessionId);
      // A worker's requests are reported by the document that started it.
      if (targetInfo.type === 'iframe') {
        this.frames.follow(child);
        child.post('Page.enable');
        this.bridge.guard(child);
        this.intercept(child);
      }
      // Stands outside the condition because `waitForDebuggerOnStart` holds workers too; one that
      // isn't released would never start. For an iframe it has to come after the rules are in
      // place.
      child.post('Runtime.runIfWaitingForDebugger');
    });
    target.post('Target.setAutoAttach', { autoAttach: true, waitForDebuggerOnStart: true, flatten: true });
  }

  /**
   * Decides whether a document may load by asking the application's listeners. A link clicked in
   * the main frame asks 'will-navigate', one in a subframe 'will-frame-navigate', and a redirect
   * in either asks 'will-redirect'. A navigation that the main process began passes unasked, but
   * its redirects are still put to the listeners.
   */
  private mayLoad({ url, frameId, redirected }: DocumentRequest): boolean {
    const isMainFrame = frameId === this.mainFrameId;
    const details = { url, isMainFrame, isSameDocument: false, frame: this.frames.get(frameId, this.mainFrameId) ?? null };
    if (isMainFrame) {
      if (this.ownNavigation !== undefined) {
        if (!redirected) return true;
        return allowed(this, 'will-redirect', details, url, false, true);
      }
      // A page may always load itself anew.
      if (!redirected && url === this.mainFrame.url) return true;
      return allowed(this, redirected ? 'will-redirect' : 'will-navigate', details, url, false, true);
    }
    return allowed(this, redirected ? 'will-redirect' : 'will-frame-navigate', details, url, false, false);
  }

  /** Set by the window: may it go away now? */
  mayClose: () => boolean = () => true;

  /** Set by the window: Chromium brings a page that gets a screen to the front, whatever the person does just then. */
  beforeCapture: () => Promise<void> = async () => undefined;

  /**
   * Answers the dialogs that stop a page until someone replies. For 'beforeunload', accepting
   * means that the page may go; other dialogs are turned down when no browser window can show
   * them.
   */
  private answerDialog(target: Target, { type, hasBrowserHandler }: Params) {
    if (type !== 'beforeunload') {
      // Without a visible browser nobody could answer, and the page would stand still for good.
      if (!hasBrowserHandler) target.post('Page.handleJavaScriptDialog', { accept: false });
      return;
    }
    // A command of the browser, such as the mouse's "back" button: leaving a page isn't closing its window.
    if (this.holdClose && this.leaving && this.ownNavigation === undefined) return target.post('Page.handleJavaScriptDialog', { accept: false });
    // A navigation of the main process always goes through. Otherwise the window decides where
    // `holdClose` is set, and elsewhere the listeners of 'will-prevent-unload' do. The negation is
    // needed there: preventing that event overrules the page's wish to stay, so a prevented event
    // lets the page leave.
    const leaving = this.ownNavigation !== undefined || (this.holdClose ? this.mayClose() : !allowed(this, 'will-prevent-unload'));
    target.post('Page.handleJavaScriptDialog', { accept: leaving });
    if (!leaving) this.emit('-stays');
  }

  /**
   * Turns protocol events into Electron's loading events. A usual load passes through started
   * navigating, started loading, navigated (`commit`), DOM ready, load event and stopped loading.
   * `leaving`, `loading`, `ownNavigation` and `load` carry the state from one step to the next.
   */
  private followLoading(target: Target, browser: Target) {
    // Whether a real document has been committed yet; the history is reset for the first one only.
    let shown = false;
    /** The main frame shows another document now. */
    const commit = () => {
      this.crashed = false;
      this.leaving = false;
      // There is no way back to the empty document that a window begins with.
      if (!shown) target.post('Page.resetNavigationHistory');
      shown = true;
      this.ownNavigation = undefined;
      if (isCustom(this.mainFrame.url)) grantPermissions(browser, new URL(toStandIn(this.mainFrame.url)).origin);
      if (this.load) this.load.committed = true;
    };
    const main = (frameId: string) => frameId === this.mainFrameId;
    target.on('Page.frameStartedNavigating', ({ frameId, url, navigationType }) => {
      const isSameDocument = /sameDocument/i.test(navigationType);
      // A jump within the document keeps the page, so it must not count as leaving; `answerDialog`
      // would otherwise take a closing window for a browser command.
      if (main(frameId)) this.leaving = !isSameDocument;
      const known = fromStandIn(url);
      this.emit('did-start-navigation', cancellable({ url: known, isSameDocument, isMainFrame: main(frameId) }), known, isSameDocument, main(frameId));
    });
    target.on('Page.frameStartedLoading', ({ frameId }) => {
      // Further starts before the page has stopped are swallowed, so 'did-start-loading' comes
      // once for each 'did-stop-loading' of the main frame.
      if (!main(frameId) || this.loading) return;
      this.loading = true;
      this.emit('did-start-loading');
    });
    target.on('Page.frameNavigated', ({ frame }) => {
      // Subframes and the blank first document are passed over, so neither settles a load nor
      // clears `ownNavigation`.
      if (!main(frame.id) || isBlank(frame.url)) return;
      commit();
      // Chromium commits an error page of its own when an address can't be reached. That is a new
      // document, hence the `commit`, but it is reported as a failure and rejects the waiting
      // `loadURL`.
      if (frame.unreachableUrl) this.failLoad('ERR_FAILED', fromStandIn(frame.unreachableUrl));
      else this.emit('did-navigate', cancellable(), this.mainFrame.url, 200, 'OK');
    });
    // The `born` value of the document that last said it was ready; a second word from the same
    // document is recognised by it.
    let newest = 0;
    this.on('-ready', (url: string, born: number) => {
      // On a busy machine Chromium may say nothing of a new document; its own first word then has to do.
      const told = url === this.mainFrame.url && this.ownNavigation === undefined && this.load?.committed !== false;
      // Compared before `newest` is overwritten on the next line; swapped, each document would
      // look like a repeated one and the fallback below would never run.
      const again = born === newest;
      newest = born;
      if (again || told || url.startsWith('chrome-error:')) return;
      this.mainFrame.url = url;
      commit();
      this.emit('did-navigate', cancellable(), url, 200, 'OK');
    });
    target.on('Page.navigatedWithinDocument', ({ frameId, url }) => {
      // Only the main frame's address is kept here; the event itself goes out for subframes too,
      // with its last argument telling them apart.
      if (main(frameId)) this.mainFrame.url = fromStandIn(url);
      this.emit('did-navigate-in-page', cancellable(), fromStandIn(url), main(frameId));
    });
    target.on('Page.domContentEventFired', () => {
      // Only a document that someone has used is asked before it closes.
      if (this.holdClose) target.post('Runtime.evaluate', { expression: '0', userGesture: true });
      this.emit('dom-ready', cancellable());
    });
    target.on('Page.loadEventFired', () => {
      // With a `loadURL` under way, only the load event of its committed document counts. Without
      // one, an empty address means that nothing but the blank document has loaded, and that isn't
      // reported.
      if (this.load ? !this.load.committed : !this.mainFrame.url) return;
      const { load } = this;
      // Cleared before the event goes out: a listener of 'did-finish-load' may call `loadURL` at
      // once, which would otherwise reject the load that has just succeeded, or have its own entry
      // wiped.
      this.load = undefined;
      this.emit('did-finish-load', cancellable());
      load?.resolve();
    });
    target.on('Page.frameStoppedLoading', ({ frameId }) => {
      if (!main(frameId)) return;
      this.loading = false;
      this.leaving = false;
      this.emit('did-stop-loading');
    });
  }

  /**
   * Ends the current load, if there is one, and reports the failure either way. The state is
   * cleared before the event, so that a listener may start another load, such as a page of its own
   * that explains the error.
   */
  private failLoad(text: string, url: string) {
    const { load } = this;
    this.load = undefined;
    this.ownNavigation = undefined;
    const error = loadError(text, url);
    this.emit('did-fail-load', cancellable(), error.errno, error.code, url, true);
    load?.reject(error);
  }

  private report(type: string, args: Params[], stackTrace: Params | undefined) {
    // Joins the arguments as a console would show them. `console.log(1, NaN, undefined)` becomes
    // "1 NaN undefined": the first has a `value`, the second only an `unserializableValue`, the
    // third neither. Objects that come without a value show their description.
    const text = args
      .map(({ value, unserializableValue, description }) => (value === undefined ? (unserializableValue ?? description ?? 'undefined') : String(value)))
      .join(' ');
    const place = stackTrace?.callFrames[0];
    this.emitMessage(type, text, place?.lineNumber ?? 0, place?.url ?? '');
  }

  private emitMessage(type: string, message: string, line: number, source: string) {
    // Four levels remain of the protocol's many types: 'verbose' counts as debug, and whatever
    // isn't named here, such as 'log' or 'table', as info.
    const level = type === 'error' ? 'error' : type === 'warning' ? 'warning' : type === 'debug' || type === 'verbose' ? 'debug' : 'info';
    const lineNumber = line + 1;
    const sourceId = fromStandIn(source);
    const details = cancellable({ message, level, lineNumber, sourceId, frame: this.mainFrame });
    // The level goes out twice, by name in `details` and as a number in the older argument list:
    // 'debug' is 0 and 'error' is 3.
    this.emit('console-message', details, ['debug', 'info', 'warning', 'error'].indexOf(level), message, lineNumber, sourceId);
  }

  /**
   * Hands each note from the page to whoever deals with it. Notes that carry an `id` have
   * something waiting in the page, and their answer goes back through the bridge with the same
   * `id`.
   */
  private hear(note: FromPage) {
    // Makes a fresh event for each message. `reply` sends to this page, whichever page has the
    // focus by then.
    const event = (): IpcEvent => ({
      type: 'frame',
      sender: this,
      senderFrame: this.mainFrame,
      reply: (channel, ...args) => this.send(channel, ...args),
    });
    switch (note.kind) {
      case 'ready':
        this.emit('-ready', note.url, note.born);
        return;
      case 'invoke':
        // Both outcomes post an answer, so a handler that throws rejects the page's call rather
        // than leaving it open.
        ipcMain.answer(note.channel, event(), note.args).then(
          (value) => this.answer(note.id, note.channel, value),
          (error) => this.refuse(note.id, note.channel, error),
        );
        return;
      case 'send':
        ipcMain.emit(note.channel, event(), ...note.args);
        return;
      case 'open':
        this.requestWindow(note.url, note.name, note.features);
        return;
      case 'window':
        this.emit('-window', note.change);
        return;
      case 'drag':
        this.emit('-drag', note.x, note.y);
        return;
      case 'title':
        this.title = note.title;
        this.emit('-title', note.title);
        return;
      case 'key':
        this.emit('-key', note satisfies KeyPress);
        return;
      case 'capture':
        // The value sent back is the name of an error, and an empty one means that the page may go
        // ahead.
        void refuseCapture(this, note.wish).then((value) => this.bridge.post({ kind: 'reply', id: note.id, value }));
        return;
      case 'files':
        // A file that can't be looked up makes the whole answer an empty list, so the page still
        // gets a reply.
        this.bridge.filePaths(note.id, note.count).then(
          (value) => this.bridge.post({ kind: 'reply', id: note.id, value }),
          () => this.bridge.post({ kind: 'reply', id: note.id, value: [] }),
        );
    }
  }

  /**
   * The bridge encodes the value within `post`, so a result that can't be encoded throws here and
   * reaches the page as an error. If no document is listening, the answer is dropped; the bridge
   * queues only pushed messages.
   */
  private answer(id: number, channel: string, value: unknown) {
    try {
      this.bridge.post({ kind: 'answer', id, value });
    } catch (error) {
      this.refuse(id, channel, error);
    }
  }

  private refuse(id: number, channel: string, error: unknown) {
    this.bridge.post({ kind: 'answer', id, error: `Error invoking remote method '${channel}': ${error}` });
  }

  /** A page asks for another window. None is ever opened by the page itself. */
  requestWindow(url: string, frameName: string, features: string): void {
    // The handler is asked so that it can act on the address itself. Only 'deny' keeps the message
    // below from being printed; no handler at all counts the same as 'allow'.
    const answer = this.windowOpenHandler?.({ url, frameName, features, disposition: 'foreground-tab' });
    if (answer?.action !== 'deny') console.error(`[desktop] a page asked for a window of its own for ${url}; this layer opens none.`);
  }

  /**
   * Runs when the page's process has ended. The object lives on, and a later `commit` clears
   * `crashed`, so a page that is loaded again can be reported again. Waiting commands and the
   * current load are rejected before the events go out.
   */
  private die(reason: string, exitCode: number) {
    if (this.crashed || this.destroyed) return;
    this.crashed = true;
    this.loading = false;
    for (const fail of this.pending) fail(new Error(PAGE_GONE));
    if (this.load) this.failLoad('ERR_FAILED', this.load.url);
    this.emit('did-stop-loading');
    this.emit('render-process-gone', cancellable(), { reason, exitCode });
    app.emit('render-process-gone', cancellable(), this, { reason, exitCode });
  }

  /**
   * Reached both when the session closes and when opening or setup fails; the check lets
   * 'destroyed' go out only once. The entry in `all` is gone before listeners run, so they no
   * longer find the page there.
   */
  private markDestroyed() {
    if (this.destroyed) return;
    this.destroyed = true;
    all.delete(this.id);
    this.mainFrame.detached = true;
    this.load?.reject(loadError('ERR_ABORTED', this.load.url));
    this.emit('destroyed');
  }

  isDestroyed = () => this.destroyed;
  isCrashed = () => this.crashed;
  isLoading = () => this.loading;
  isLoadingMainFrame = () => this.loading;
  isFocused = () => this.focused;
  getURL = () => this.mainFrame.url;
  getTitle = () => this.title;

  /**
   * Resolves when the new document has fired its load event, not when Chromium accepts the
   * address. The promise is settled elsewhere: by the load event, by `failLoad`, by
   * `markDestroyed` or by the next `loadURL`, which rejects this one with ERR_ABORTED.
   */
  async loadURL(url: string): Promise<void> {
    this.load?.reject(loadError('ERR_ABORTED', this.load.url));
    const finished = new Promise<void>((resolve, reject) => {
      this.load = { url, committed: false, resolve, reject };
    });
    // Keeps hold of this call's own entry, because `this.load` may belong to a later call after
    // the waiting below.
    const { load } = this;
    // The page may go away before anyone waits for the answer.
    finished.catch(() => undefined);
    const target = await this.target;
    this.ownNavigation = url;
    target
      .send('Page.navigate', { url: toStandIn(url) })
      .then(({ errorText, loaderId }) => {
        // A newer `loadURL` has taken over, and an answer to the older one mustn't fail or finish
        // it.
        if (this.load !== load) return;
        if (errorText) return this.failLoad(errorText, url);
        // A `loaderId` means that a new document is on its way, and its load event will resolve
        // the promise.
        if (loaderId) return;
        // Only the part after the # changed.
        this.load = undefined;
        this.ownNavigation = undefined;
        load?.resolve();
      })
      .catch((error) => load?.reject(error));
    return finished;
  }

  /**
   * `search` replaces `query` as a whole instead of adding to it: `{ query: { a: '1' }, search:
   * 'b=2' }` ends in "?b=2". Going through `pathToFileURL` keeps a "#" or "?" in a file's name
   * from being read as part of the address.
   */
  loadFile(file: string, { query, search, hash }: { query?: Record<string, string>; search?: string; hash?: string } = {}): Promise<void> {
    const url = pathToFileURL(file);
    if (query) url.search = new URLSearchParams(query).toString();
    if (search) url.search = search;
    if (hash) url.hash = hash;
    return this.loadURL(url.href);
  }

  /**
   * Sends without waiting for an answer. Commands given before the page is open are held back and
   * go out in the order they were given; if it never opens, they are dropped without an error.
   */
  private post(method: string, params?: Params): void {
    this.target.then(
      (target) => target.post(method, params),
      () => undefined,
    );
  }

  /**
   * Marks the navigation as the main process's own, so that `mayLoad` doesn't ask page rules and
   * `answerDialog` doesn't let the page refuse. The next `commit` clears the mark.
   */
  reload(): void {
    this.ownNavigation = this.mainFrame.url;
    this.post('Page.reload');
  }

  reloadIgnoringCache(): void {
    this.ownNavigation = this.mainFrame.url;
    this.post('Page.reload', { ignoreCache: true });
  }

  stop(): void {
    this.post('Page.stopLoading');
  }

  /**
   * Messages sent before a document is listening wait in the bridge, up to its limit; after the
   * page is destroyed they are dropped.
   */
  send(channel: string, ...args: unknown[]): void {
    if (!this.destroyed) this.bridge.post({ kind: 'push', channel, args });
  }

  /** Chromium never answers for a page whose process has died. */
  private async unlessGone<T>(work: () => Promise<T>): Promise<T> {
    if (this.crashed) throw new Error(PAGE_GONE);
    let fail: ((error: Error) => void) | undefined;
    const gone = new Promise<never>((_resolve, reject) => {
      fail = reject;
    });
    // The executor above has already run at this point, since a promise calls it at once, so
    // `fail` is set.
    this.pending.add(fail!);
    // The entry is removed whichever side wins, or the set would grow with each command for as
    // long as the page lives.
    return Promise.race([work(), gone]).finally(() => this.pending.delete(fail!));
  }

  async executeJavaScript(code: string, userGesture = false): Promise<unknown> {
    const target = await this.target;
    // While a document is loading, the code waits until it has stopped, so that it doesn't run in
    // one that is about to be replaced. A crash also emits 'did-stop-loading', so the wait ends
    // then too and `unlessGone` throws.
    if (this.loading && this.mainFrame.url) await new Promise((resolve) => this.once('did-stop-loading', () => resolve(undefined)));
    const evaluate = () => target.send('Runtime.evaluate', { expression: code, awaitPromise: true, returnByValue: true, userGesture });
    const { result, exceptionDetails } = await this.unlessGone(evaluate);
    // An Error has a description with its stack; a thrown string or number has only a `value`. The
    // protocol's general text is the last resort.
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? String(exceptionDetails.exception?.value ?? exceptionDetails.text));
    // Some values don't survive JSON and come as text: "NaN", "-0" and "Infinity" go through
    // `Number`, while a bigint such as "12n" loses its last letter and becomes `BigInt("12")`.
    return result.unserializableValue === undefined
      ? result.value
      : result.type === 'bigint'
        ? BigInt(result.unserializableValue.slice(0, -1))
        : Number(result.unserializableValue);
  }

  /** An editing command of the page, such as `copy`, as if its keys were pressed. */
  edit(command: string): void {
    // Only the key press carries the command. With it on the release as well, a `paste` would
    // happen twice.
    for (const type of ['rawKeyDown', 'keyUp']) this.post('Input.dispatchKeyEvent', { type, commands: type === 'keyUp' ? undefined : [command] });
  }

  getZoomFactor = () => this.appearance.zoom();
  setZoomFactor = (factor: number) => this.appearance.setZoom(factor);
  enableDeviceEmulation = (device: Parameters) => this.appearance.emulate(device);
  disableDeviceEmulation = () => this.appearance.emulate(undefined);
  setBackgroundColor = (color: string) => this.appearance.setBackground(color);

  /** Chromium paints whenever something changes, at most this often. */
  setFrameRate(_framesPerSecond: number): void {}

  async printToPDF(options?: PrintToPDFOptions): Promise<Buffer> {
    const target = await this.target;
    return this.unlessGone(() => printToPDF(target, options));
  }

  async insertCSS(css: string): Promise<string> {
    // `JSON.stringify` turns the CSS into a string literal, so quotes and line breaks in it can't
    // end the script early. The braces keep `style` local; as a global `const`, it would make the
    // second call fail because the name is taken.
    const code = `{ const style = document.createElement('style'); style.textContent = ${JSON.stringify(css)}; document.documentElement.append(style); }`;
    await this.executeJavaScript(code);
    return '';
  }

  async capturePage(rect?: Rectangle): Promise<NativeImage> {
    const target = await this.target;
    // Without `rect` the clip stays undefined and the picture shows the whole view.
    const clip = rect && { ...rect, scale: 1 };
    const capture = () => target.send('Page.captureScreenshot', { format: 'png', clip });
    // Chromium leaves the first request for a page that has just been hidden unanswered; a second one brings a picture.
    const again = new AbortController();
    // An answer to the first request, good or bad, cancels the timer below, so usually only one
    // picture is taken.
    const first = capture().finally(() => again.abort());
    // After a second without an answer, another request goes out and whichever answers first wins.
    // When the timer is cancelled, `sleep` rejects and this falls back to `first`, so cancelling
    // never shows up as an error of its own.
    const second = sleep(1000, undefined, { signal: again.signal }).then(capture, () => first);
    const { data } = await Promise.race([first, second]);
    return nativeImage.createFromBuffer(Buffer.from(data, 'base64'));
  }

  setWindowOpenHandler(handler: WindowOpenHandler | null): void {
    this.windowOpenHandler = handler;
  }

  focus(): void {
    this.post('Page.bringToFront');
  }

  close(): void {
    // `Page.close` lets the page's 'beforeunload' run, which brings `answerDialog` into play.
    // Closing the target is tried only when that command fails. Nothing is reported here; a page
    // that did close shows it through 'destroyed'.
    this.target
      .then((target) => target.send('Page.close').catch(() => target.post('Target.closeTarget', { targetId: this.mainFrameId })))
      .catch(() => undefined);
  }

  openDevTools(): void {
    console.error('[desktop] Chromium shows no developer tools for this window; start with AV_REMOTE_DEBUGGING_PORT and open them from another browser.');
  }

  closeDevTools(): void {
    // None can be open.
  }

  isDevToolsOpened = () => false;
}
