// `BrowserWindow`: a Chromium window without the browser's own furniture.
import { EventEmitter } from 'node:events';
import { app, type ClosableWindow } from './app';
import { drawsNoWindows } from './browsers';
import type { Page } from './chromium/browser';
import type { NativeWindow, Size } from './chromium/x11-window';
import { type Rectangle, WebContents, type WebPreferences } from './contents/contents';
import { displayScale, displays, readDisplays } from './displays';
import { allowed, cancellable } from './events';
import { openPage } from './pages';
import { createPlacement, type Placement, type Shape } from './placement';
import { type NativeImage, nativeImage } from './services/native-image';
import { session } from './sessions';
import { View } from './view';

export interface BrowserWindowOptions {
  width?: number;
  height?: number;
  x?: number;
  y?: number;
  minWidth?: number;
  minHeight?: number;
  useContentSize?: boolean;
  maxWidth?: number;
  maxHeight?: number;
  resizable?: boolean;
  frame?: boolean;
  alwaysOnTop?: boolean;
  skipTaskbar?: boolean;
  focusable?: boolean;
  show?: boolean;
  paintWhenInitiallyHidden?: boolean;
  backgroundColor?: string;
  title?: string;
  icon?: string | NativeImage;
  webPreferences?: WebPreferences;
}

/**
 * The greatest width, in pixels, at which an icon is handed to the native window.
 */
const ICON_SIZE = 64;
/**
 * How long a window without the focus stays unable to take it once a capture begins.
 */
const CAPTURE_MS = 3000;
/**
 * How long a page may take to answer a request to close before its window is destroyed.
 */
const CLOSING_MS = 3000;
/**
 * Windows by their number, in the order they were made. One enters at the end of its constructor
 * and leaves in finish(), just before its 'closed' event.
 */
const windows = new Map<number, BrowserWindow>();
let nextId = 0;

/** A window that only draws for the program itself: it is never shown, and asks to be painted all the same. */
const drawsForProgram = ({ show, paintWhenInitiallyHidden, webPreferences }: BrowserWindowOptions) =>
  show === false && (paintWhenInitiallyHidden === true || webPreferences?.offscreen === true);

export class BrowserWindow extends EventEmitter implements ClosableWindow {
  readonly id = ++nextId;
  readonly webContents: WebContents;
  /** On a real screen, or at least to be. */
  private readonly drawn: boolean;
  /**
   * What the program asked for, not what the screen shows. Hiding also minimises the window, and
   * this flag lets measure() tell the two apart.
   */
  private visible: boolean;
  private minimized = false;
  private maximized = false;
  private fullScreen = false;
  /** What the window goes back to after it was minimised or hidden. */
  private shape: Shape = 'normal';
  /**
   * Set once the closing is agreed or forced. The page may then go without a further 'close'
   * event.
   */
  private closing = false;
  private destroyed = false;
  private title: string;
  /**
   * The last known place and size: written at once when the program sets them, and replaced by
   * what measure() reads.
   */
  private bounds: Rectangle;
  private readonly page: Promise<Page>;
  private readonly placement: Placement;
  readonly native: Promise<NativeWindow | undefined>;
  /** Made for a later moment: nobody has seen it yet. */
  private held: boolean;
  private onTop = false;
  private resizable = true;
  private focusable = true;
  private smallest = { width: 0, height: 0 };
  private largest = { width: 0, height: 0 };
  /** A window can go without the application's menu. */
  hasMenu = true;
  readonly contentView: View;

  static getAllWindows = () => [...windows.values()];
  static getFocusedWindow = () => [...windows.values()].find((window) => window.isFocused()) ?? null;
  static fromWebContents = (contents: WebContents) => [...windows.values()].find((window) => window.webContents === contents) ?? null;
  /** Also of a page that is one of several in its window. */
  static holding = (contents: WebContents) => [...windows.values()].find((window) => window.webContents === contents || window === contents.host) ?? null;
  static fromId = (id: number) => windows.get(id) ?? null;

  constructor(private readonly options: BrowserWindowOptions = {}) {
    super();
    // The zeros for x and y serve the bounds kept here. The page is opened with the values from
    // the options, which may be undefined, and a missing one later leads to centring.
    const { webPreferences: preferences = {}, width = 800, height = 600, x = 0, y = 0 } = options;
    if (!app.isReady()) throw new Error('Cannot create BrowserWindow before app is ready');
    // A session given directly wins over a partition name; with neither, the empty name leads to
    // the default session.
    const owner = preferences.session ?? session.fromPartition(preferences.partition ?? '');
    this.visible = options.show !== false;
    this.title = options.title ?? app.name;
    this.bounds = { x, y, width, height };
    const forProgram = drawsForProgram(options);
    this.drawn = !forProgram && !drawsNoWindows(process.env);
    // What sets a window apart from others has to be settled before it is seen.
    this.held = this.drawn && !(this.visible && options.frame !== false && !options.alwaysOnTop && !options.skipTaskbar);
    const { title, backgroundColor = '#ffffff' } = { title: this.title, ...options };
    const opened = openPage({ width, height, x: options.x, y: options.y, title, backgroundColor, session: owner, forProgram, held: this.held });
    this.page = opened.page;
    this.native = opened.native;
    this.webContents = new WebContents({ page: this.page, session: owner, preferences, holdClose: this.drawn });
    this.placement = createPlacement({ ...opened, target: this.webContents.target, isGone: this.isDestroyed });
    this.contentView = new View(this);
    // Comes before the release further down, so that frame, limits and taskbar state are asked for
    // while the window is still held back.
    this.applyManners(options);
    if (this.drawn && (options.x === undefined || options.y === undefined)) this.placement.center();
    else if (this.held) this.setPosition(x, y);
    if (options.icon) this.setIcon(options.icon);
    // A window that was held only for its manners is let go now. One made with show: false stays
    // held until it is first shown.
    if (this.held && this.visible) this.release(true);
    // The displays are read through a page, so the first window to find none known does it. A
    // failure is ignored here.
    this.webContents.target.then((target) => (displays().length ? undefined : readDisplays(target))).catch(() => undefined);
    this.native.then((native) => native?.onState(() => this.measure().catch(() => undefined))).catch(() => undefined);
    windows.set(this.id, this);
    app.windows.add(this);
    this.followContents();
  }

  private applyManners({
    minWidth = 0,
    minHeight = 0,
    maxWidth = 0,
    maxHeight = 0,
    resizable,
    frame,
    alwaysOnTop,
    skipTaskbar,
    focusable,
  }: BrowserWindowOptions) {
    // Both are stored before limitSize(), which reads them from the window and not from these
    // options.
    this.smallest = { width: minWidth, height: minHeight };
    this.largest = { width: maxWidth, height: maxHeight };
    if (minWidth || minHeight || maxWidth || maxHeight) this.limitSize();
    if (resizable === false) this.setResizable(false);
    if (frame === false) this.placement.reach((native) => native.setFrame(false));
    if (alwaysOnTop) this.setAlwaysOnTop(true);
    if (skipTaskbar) this.setSkipTaskbar(true);
    if (focusable === false) this.setFocusable(false);
  }

  private limitSize() {
    const { smallest, largest, bounds } = this;
    // A window that can't be resized gets its present size as both limits: 800 by 600 is then the
    // least and the most. The limits set by the program are kept for when it can be resized again.
    const [least, most] = this.resizable ? [smallest, largest] : [bounds, bounds];
    // Sizes here are independent of the scale, while the native window counts pixels: at 1.5, 800
    // by 600 becomes 1200 by 900.
    const inPixels = ({ width, height }: Size) => ({ width: Math.round(width * displayScale()), height: Math.round(height * displayScale()) });
    this.placement.reach((native) => native.setSizeLimits(inPixels(least), inPixels(most)));
  }

  private release(active: boolean) {
    this.held = false;
    this.placement.release(active);
  }

  private followContents() {
    const { webContents } = this;
    // Asked when the page is about to go. If the closing was settled already, listeners of 'close'
    // are not asked a second time.
    webContents.mayClose = () => this.closing || this.askClose();
    webContents.beforeCapture = () => this.keepBack();
    // However the page came to its end, the window ends with it. finish() does nothing if
    // destroy() was there first.
    webContents.once('destroyed', () => this.finish());
    webContents.once('did-finish-load', () => this.emit('ready-to-show'));
    webContents.on('-title', (title: string) => {
      webContents.emit('page-title-updated', cancellable(), title, true);
      // Listeners of the window decide. If one prevents the change, the title kept here is written
      // to the native window again.
      if (allowed(this, 'page-title-updated', {}, title, true)) this.title = title;
      else this.setTitle(this.title);
    });
    webContents.on('-drag', (x: number, y: number) => {
      this.setPosition(x, y);
      this.emit('move');
    });
    webContents.on('-window', (change: 'focus' | 'blur' | 'resize') => {
      if (change === 'resize') this.measure().catch(() => undefined);
      // A page that nobody has seen yet believes that it has the keyboard.
      else this.noteFocus(change === 'focus' && this.visible);
    });
  }

  private async keepBack() {
    // A window that has the focus is left alone, and one that the program made unfocusable has
    // nothing to suspend.
    if (this.isFocused() || !this.focusable) return;
    const native = await this.native;
    native?.setFocusable(false);
    // Given back only if the window still exists and the program has not made it unfocusable in
    // the meantime. The field itself is not touched by the capture. The timer does not keep the
    // process alive.
    setTimeout(() => !this.destroyed && this.focusable && native?.setFocusable(true), CAPTURE_MS).unref();
  }

  private noteFocus(focused: boolean) {
    // The same news can come from the page, from focus() and from hide(), so only a real change is
    // passed on as an event.
    if (this.webContents.focused === focused) return;
    this.webContents.focused = focused;
    this.emit(focused ? 'focus' : 'blur');
    app.emit(focused ? 'browser-window-focus' : 'browser-window-blur', {}, this);
  }

  /**
   * Brings the fields in line with what the browser reports. Methods such as maximize() only ask
   * for a state; the matching flags and events follow from here.
   */
  private async measure() {
    const { left: x, top: y, width, height, windowState } = await this.placement.read();
    this.bounds = { x, y, width, height };
    const maximized = windowState === 'maximized';
    // A hidden window is minimised as well, but the program should hear of that as 'hide' and not
    // as 'minimize'.
    const minimized = windowState === 'minimized' && this.visible;
    // The old values are kept so that every field can be updated before the first event goes out.
    // A listener then sees the new state throughout.
    const was = { maximized: this.maximized, minimized: this.minimized };
    // Listeners may change it at once.
    this.maximized = maximized;
    this.minimized = minimized;
    this.fullScreen = windowState === 'fullscreen';
    // Minimised or hidden states are not recorded. A maximised window that is minimised keeps
    // 'maximized' here, and restore() brings it back that way.
    if (this.visible && windowState !== 'minimized') this.shape = windowState;
    if (maximized !== was.maximized) this.emit(maximized ? 'maximize' : 'unmaximize');
    if (minimized !== was.minimized) this.emit(minimized ? 'minimize' : 'restore');
    this.emit('resize');
  }

  /** Minimised, so that the page knows it can't be seen; then taken out of the taskbar too. */
  private withdraw(): void {
    if (drawsForProgram(this.options)) return;
    // Full screen is left before minimising. The shape stays 'fullscreen', as hide() has already
    // marked the window invisible, so showing it returns there.
    if (this.shape === 'fullscreen') this.placement.leaveFullScreen();
    this.placement.arrange({ windowState: 'minimized' });
    this.placement.reach((native) => native.hide());
  }

  private askClose(): boolean {
    this.closing = allowed(this, 'close');
    if (this.closing) this.emptyViews();
    return this.closing;
  }

  /** Pages inside it belong to the application and outlive it. */
  private emptyViews() {
    // The getter hands out a copy of the list, so removing views while going through it skips
    // none.
    for (const view of this.contentView.children) this.contentView.removeChildView(view);
  }

  /**
   * Resolves to true once the window is gone and to false if a listener or the page keeps it open.
   * A window already destroyed counts as gone.
   */
  async requestClose(): Promise<boolean> {
    if (this.destroyed) return true;
    if (!this.askClose()) return false;
    // Three things can end the wait: 'closed', '-stays', or the timer. The timer calls destroy(),
    // which emits 'closed' itself, so that path also resolves to true.
    return new Promise((resolve) => {
      // A page that hangs can't agree to go.
      const impatient = setTimeout(() => this.destroy(), CLOSING_MS);
      // Removes the timer and both listeners, whichever came first, so that a page that stays is
      // not destroyed later by a timer left running.
      const settle = (gone: boolean) => {
        clearTimeout(impatient);
        this.off('closed', onClosed);
        this.webContents.off('-stays', onStays);
        resolve(gone);
      };
      const onClosed = () => settle(true);
      const onStays = () => settle(false);
      // Both listeners are in place before the page is asked, or an immediate answer would be
      // missed.
      this.once('closed', onClosed);
      this.webContents.once('-stays', onStays);
      this.webContents.close();
    });
  }

  close(): void {
    void this.requestClose();
  }

  destroy(): void {
    if (this.destroyed) return;
    // Set without asking, so that the page's end raises no 'close' event.
    this.closing = true;
    this.emptyViews();
    // The page may still be opening; it is then closed as soon as it is there. The window is
    // finished without waiting for that.
    this.page.then(
      ({ session: target, targetId }) => target.post('Target.closeTarget', { targetId }),
      () => undefined,
    );
    this.finish();
  }

  private finish() {
    if (this.destroyed) return;
    // Marked first, so that listeners of 'blur' and 'closed' already find the window destroyed.
    this.destroyed = true;
    this.noteFocus(false);
    windows.delete(this.id);
    this.emit('closed');
    app.forget(this);
  }

  show(): void {
    // Does nothing for a window already visible, which is still given the focus below.
    this.appear(true);
    this.focus();
  }

  showInactive(): void {
    this.appear(false);
  }

  private appear(active: boolean) {
    if (this.visible) return;
    this.visible = true;
    // A window that nobody has seen was never withdrawn, so there is no earlier shape to bring
    // back; releasing it is enough.
    if (this.held) {
      this.release(active);
      this.emit('show');
      return;
    }
    this.placement.reach((native) => native.show());
    // Undoes the minimising done by withdraw() and returns to the shape the window had before.
    this.placement.comeBack(this.shape);
    this.emit('show');
  }

  hide(): void {
    if (!this.visible) return;
    // Changed before withdraw(), because measure() uses it to judge the minimised state that
    // follows.
    this.visible = false;
    this.withdraw();
    this.noteFocus(false);
    this.emit('hide');
  }

  focus(): void {
    if (!this.visible) return;
    // Focus goes to the page and then to its native window. The page's own answer is asked for
    // afterwards, and counts only if the window is still visible when it arrives.
    this.webContents.focus();
    this.placement.reach((native) => native.activate());
    // A page that never lost the focus, as where no window manager takes it away, tells nothing.
    this.webContents.target
      .then((target) => target.send('Runtime.evaluate', { expression: 'document.hasFocus()', returnByValue: true }))
      .then(({ result }) => this.visible && result.value === true && this.noteFocus(true))
      .catch(() => {
        // The page is gone, and the focus with it.
      });
  }

  restore(): void {
    // One step at a time: a window minimised while maximised first comes back maximised, and a
    // second call makes it normal.
    if (this.minimized) this.placement.comeBack(this.shape);
    else if (this.maximized) this.placement.arrange({ windowState: 'normal' });
  }

  minimize(): void {
    this.placement.arrange({ windowState: 'minimized' });
  }

  maximize(): void {
    this.placement.arrange({ windowState: 'maximized' });
  }

  unmaximize(): void {
    this.placement.arrange({ windowState: 'normal' });
  }

  setFullScreen(on: boolean): void {
    this.placement.arrange({ windowState: on ? 'fullscreen' : 'normal' });
  }

  isDestroyed = () => this.destroyed;
  isVisible = () => this.visible && !this.destroyed;
  isMinimized = () => this.minimized;
  isMaximized = () => this.maximized;
  isFullScreen = () => this.fullScreen;
  /**
   * Also true while a view inside the window has the focus, as its page names this window as host.
   */
  isFocused = () => WebContents.getAllWebContents().some((contents) => contents.focused && (contents === this.webContents || contents.host === this));

  getTitle = () => this.title;
  setTitle(title: string): void {
    this.title = title;
    this.placement.reach((native) => native.setTitle(title));
  }

  setIcon(icon: string | NativeImage): void {
    // A window that is not drawn has no use for an icon, so the image is not even read.
    if (!this.drawn) return;
    const image = typeof icon === 'string' ? nativeImage.createFromPath(icon) : icon;
    if (image.isEmpty()) return;
    // Only the width is compared: an image 128 wide is brought to 64, one of 48 stays as it is.
    const small = image.getSize().width > ICON_SIZE ? image.resize({ width: ICON_SIZE }) : image;
    this.placement.reach((native) => native.setIcon({ ...small.getSize(), bgra: small.toBitmap() }));
  }

  flashFrame(on: boolean): void {
    this.placement.reach((native) => native.setState('attention', on));
  }

  /**
   * Only on or off counts here; the level is accepted and ignored.
   */
  setAlwaysOnTop(on: boolean, _level?: string): void {
    this.onTop = on;
    this.placement.reach((native) => native.setState('above', on));
  }
  isAlwaysOnTop = () => this.onTop;

  setVisibleOnAllWorkspaces(on: boolean): void {
    this.placement.reach((native) => native.setState('everywhere', on));
  }

  setSkipTaskbar(on: boolean): void {
    this.placement.reach((native) => native.setState('offTaskbar', on));
  }

  setFocusable(on: boolean): void {
    // Remembered as well as applied, since the timer in keepBack() reads it before making the
    // window focusable again.
    this.focusable = on;
    this.placement.reach((native) => native.setFocusable(on));
  }

  setResizable(on: boolean): void {
    this.resizable = on;
    this.limitSize();
  }
  isResizable = () => this.resizable;

  setMinimumSize(width: number, height: number): void {
    this.smallest = { width, height };
    this.limitSize();
  }

  setMaximumSize(width: number, height: number): void {
    this.largest = { width, height };
    this.limitSize();
  }

  removeMenu(): void {
    this.hasMenu = false;
  }

  getBounds = (): Rectangle => ({ ...this.bounds });
  getSize = () => [this.bounds.width, this.bounds.height];
  /**
   * The content is given the same bounds as the window; no frame is subtracted.
   */
  getContentBounds = (): Rectangle => ({ ...this.bounds });
  getContentSize = () => [this.bounds.width, this.bounds.height];

  setBounds({ x, y, width, height }: Partial<Rectangle>): void {
    const { bounds } = this;
    // Missing parts keep their value: from 0, 0, 800, 600, setPosition(10, 20) gives 10, 20, 800,
    // 600. It is stored at once, so getBounds() answers before the browser has moved anything.
    this.bounds = { x: x ?? bounds.x, y: y ?? bounds.y, width: width ?? bounds.width, height: height ?? bounds.height };
    // Only the given parts are passed on with a value; the others stay undefined.
    this.placement.arrange({ left: x, top: y, width, height });
  }

  getPosition = () => [this.bounds.x, this.bounds.y];
  setPosition(x: number, y: number): void {
    this.setBounds({ x, y });
  }

  setSize(width: number, height: number): void {
    this.setBounds({ width, height });
  }

  setContentSize(width: number, height: number): void {
    this.bounds = { ...this.bounds, width, height };
    this.placement.setContentSize(width, height);
  }

  loadURL = (url: string) => this.webContents.loadURL(url);
  loadFile: WebContents['loadFile'] = (file, options) => this.webContents.loadFile(file, options);
  capturePage = (rect?: Rectangle) => this.webContents.capturePage(rect);
  reload = () => this.webContents.reload();
}
