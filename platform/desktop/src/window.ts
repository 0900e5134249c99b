// `BrowserWindow`: a Chromium window without the browser's own furniture.
import { EventEmitter } from 'node:events';
import { setTimeout as sleep } from 'node:timers/promises';
import { app, type ClosableWindow } from './app';
import { drawsNoWindows } from './browsers';
import type { Page } from './chromium/browser';
import { findNativeWindow, type NativeWindow } from './chromium/x11-window';
import { type Rectangle, WebContents, type WebPreferences } from './contents/contents';
import { allowed, cancellable } from './events';
import { type NativeImage, nativeImage } from './services/native-image';
import type { Session } from './session';
import { session } from './sessions';

export interface BrowserWindowOptions {
  width?: number;
  height?: number;
  x?: number;
  y?: number;
  minWidth?: number;
  minHeight?: number;
  useContentSize?: boolean;
  show?: boolean;
  paintWhenInitiallyHidden?: boolean;
  backgroundColor?: string;
  title?: string;
  icon?: string | NativeImage;
  webPreferences?: WebPreferences;
}

const ICON_SIZE = 64;
const CLOSING_MS = 3000;
const CHANGING_MS = 3000;
const LOOK_MS = 50;
const LOOKS = 20;
const windows = new Map<number, BrowserWindow>();
let nextId = 0;

const blankPage = (title: string, color: string) =>
  `data:text/html,${encodeURIComponent(`<title>${title.replace(/[<&]/g, '')}</title><body style="background:${color.replace(/[^#\w(),.% ]/g, '')}">`)}`;

/** A window that only draws for the program itself: it is never shown, and asks to be painted all the same. */
const drawsForProgram = ({ show, paintWhenInitiallyHidden, webPreferences }: BrowserWindowOptions) =>
  show === false && (paintWhenInitiallyHidden === true || webPreferences?.offscreen === true);

export async function findNative({ windowClass }: Page): Promise<NativeWindow | undefined> {
  if (drawsNoWindows(process.env) || process.platform !== 'linux' || !process.env.DISPLAY) return undefined;
  return findNativeWindow(windowClass, process.env.DISPLAY);
}

async function openPage(options: BrowserWindowOptions, owner: Session): Promise<Page> {
  const { width = 800, height = 600, x, y, backgroundColor = '#ffffff', title = app.name } = options;
  const place = { width, height, x, y, blank: blankPage(title, backgroundColor) };
  const alone = drawsForProgram(options) || (owner.partition !== '' && drawsNoWindows(process.env));
  if (!alone && owner.partition !== '') throw new Error('A visible window with a partition of its own is not available in this desktop layer.');
  if (!alone) return app.browsers.main().openPage(place);
  const browser = app.browsers.hidden();
  return browser.openPage({ ...place, contextId: owner.partition === '' ? undefined : await owner.context(browser) });
}

export class BrowserWindow extends EventEmitter implements ClosableWindow {
  readonly id = ++nextId;
  readonly webContents: WebContents;
  /** On a real screen, or at least to be. */
  private readonly drawn: boolean;
  private visible: boolean;
  private minimized = false;
  private maximized = false;
  private fullScreen = false;
  /** What the window goes back to after it was minimised or hidden. */
  private shape: 'normal' | 'maximized' | 'fullscreen' = 'normal';
  private closing = false;
  private changing: Promise<void> = Promise.resolve();
  private destroyed = false;
  private title: string;
  private bounds: Rectangle;
  private readonly page: Promise<Page>;
  /** Absent without a display, and where windows can't be reached from outside. */
  readonly native: Promise<NativeWindow | undefined>;

  static getAllWindows = () => [...windows.values()];
  static getFocusedWindow = () => [...windows.values()].find((window) => window.isFocused()) ?? null;
  static fromWebContents = (contents: WebContents) => [...windows.values()].find((window) => window.webContents === contents) ?? null;
  static fromId = (id: number) => windows.get(id) ?? null;

  constructor(private readonly options: BrowserWindowOptions = {}) {
    super();
    const { webPreferences: preferences = {}, width = 800, height = 600, x = 0, y = 0 } = options;
    if (!app.isReady()) throw new Error('Cannot create BrowserWindow before app is ready');
    const owner = preferences.session ?? session.fromPartition(preferences.partition ?? '');
    this.visible = options.show !== false;
    this.title = options.title ?? app.name;
    this.bounds = { x, y, width, height };
    this.page = openPage(options, owner);
    this.drawn = !drawsForProgram(options) && !drawsNoWindows(process.env);
    this.webContents = new WebContents({ page: this.page, session: owner, preferences, holdClose: this.drawn });
    this.native = this.page.then(findNative).catch(() => undefined);
    if (options.minWidth || options.minHeight) this.reach((native) => native.setMinimumSize(options.minWidth ?? 0, options.minHeight ?? 0));
    if (this.drawn && (options.x === undefined || options.y === undefined)) this.center();
    if (!this.visible && this.drawn) this.withdraw();
    if (options.icon) this.setIcon(options.icon);
    windows.set(this.id, this);
    app.windows.add(this);
    this.followContents();
  }

  private followContents() {
    const { webContents } = this;
    webContents.mayClose = () => this.closing || this.askClose();
    webContents.once('destroyed', () => this.finish());
    webContents.once('did-finish-load', () => this.emit('ready-to-show'));
    webContents.on('-title', (title: string) => {
      webContents.emit('page-title-updated', cancellable(), title, true);
      if (allowed(this, 'page-title-updated', {}, title, true)) this.title = title;
      else this.setTitle(this.title);
    });
    webContents.on('-window', (change: 'focus' | 'blur' | 'resize') => {
      if (change === 'resize') this.measure().catch(this.complain);
      else this.noteFocus(change === 'focus');
    });
  }

  private noteFocus(focused: boolean) {
    if (this.webContents.focused === focused) return;
    this.webContents.focused = focused;
    this.emit(focused ? 'focus' : 'blur');
    app.emit(focused ? 'browser-window-focus' : 'browser-window-blur', {}, this);
  }

  private async readBounds() {
    const { targetId } = await this.page;
    return (await (await this.webContents.target).send('Browser.getWindowForTarget', { targetId })).bounds;
  }

  private async measure() {
    const { left: x, top: y, width, height, windowState } = await this.readBounds();
    this.bounds = { x, y, width, height };
    const maximized = windowState === 'maximized';
    const minimized = windowState === 'minimized' && this.visible;
    if (maximized !== this.maximized) this.emit(maximized ? 'maximize' : 'unmaximize');
    if (minimized !== this.minimized) this.emit(minimized ? 'minimize' : 'restore');
    this.maximized = maximized;
    this.minimized = minimized;
    this.fullScreen = windowState === 'fullscreen';
    if (this.visible && windowState !== 'minimized') this.shape = windowState;
    this.emit('resize');
  }

  private async setBoundsOf(bounds: Record<string, unknown>) {
    const { targetId } = await this.page;
    const target = await this.webContents.target;
    const { windowId } = await target.send('Browser.getWindowForTarget', { targetId });
    await target.send('Browser.setWindowBounds', { windowId, bounds });
  }

  /** Changes reach the window in the order they were asked for. One that a hanging page holds up must not hold the others. */
  private enqueue(change: () => Promise<void>): void {
    const limited = async () => {
      await this.webContents.target;
      await Promise.race([change(), sleep(CHANGING_MS, undefined, { ref: false })]);
    };
    this.changing = this.changing.then(limited).catch(this.complain);
  }

  private arrange(bounds: Record<string, unknown>): void {
    this.enqueue(() => this.setBoundsOf(bounds));
  }

  /** Chromium refuses to go from one of these states to another directly, and a window manager takes its time. */
  private async becomeNormal() {
    await this.setBoundsOf({ windowState: 'normal' });
    for (let look = 0; look < LOOKS && /minimized|fullscreen/.test((await this.readBounds()).windowState); look++) await sleep(LOOK_MS);
  }

  private comeBack(): void {
    const { shape } = this;
    if (shape === 'normal') this.arrange({ windowState: 'normal' });
    else {
      this.enqueue(async () => {
        await this.becomeNormal();
        await this.setBoundsOf({ windowState: shape });
      });
    }
  }

  /** On the screen that it appeared on, between its panels. */
  center(): void {
    this.enqueue(async () => {
      const target = await this.webContents.target;
      const expression = '[screen.availLeft, screen.availTop, screen.availWidth, screen.availHeight]';
      const { result } = await target.send('Runtime.evaluate', { expression, returnByValue: true });
      const [left, top, width, height] = result.value;
      const bounds = await this.readBounds();
      const middle = (start: number, room: number, size: number) => start + Math.max(0, Math.round((room - size) / 2));
      await this.setBoundsOf({ left: middle(left, width, bounds.width), top: middle(top, height, bounds.height) });
    });
  }

  private reach(act: (native: NativeWindow) => void): void {
    this.enqueue(async () => {
      const native = await this.native;
      if (native && !this.destroyed) act(native);
    });
  }

  /** Minimised, so that the page knows it can't be seen; then taken out of the taskbar too. */
  private withdraw(): void {
    if (drawsForProgram(this.options)) return;
    if (this.shape === 'fullscreen') this.enqueue(() => this.becomeNormal());
    this.arrange({ windowState: 'minimized' });
    this.reach((native) => native.hide());
  }

  private readonly complain = (error: Error) => {
    if (!this.destroyed) console.error(`[desktop] the window could not be arranged: ${error.message}`);
  };

  private askClose(): boolean {
    this.closing = allowed(this, 'close');
    return this.closing;
  }

  async requestClose(): Promise<boolean> {
    if (this.destroyed) return true;
    if (!this.askClose()) return false;
    return new Promise((resolve) => {
      // A page that hangs can't agree to go.
      const impatient = setTimeout(() => this.destroy(), CLOSING_MS);
      const settle = (gone: boolean) => {
        clearTimeout(impatient);
        this.off('closed', onClosed);
        this.webContents.off('-stays', onStays);
        resolve(gone);
      };
      const onClosed = () => settle(true);
      const onStays = () => settle(false);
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
    this.closing = true;
    this.page.then(
      ({ session: target, targetId }) => target.post('Target.closeTarget', { targetId }),
      () => undefined,
    );
    this.finish();
  }

  private finish() {
    if (this.destroyed) return;
    this.destroyed = true;
    this.noteFocus(false);
    windows.delete(this.id);
    this.emit('closed');
    app.forget(this);
  }

  show(): void {
    this.showInactive();
    this.focus();
  }

  showInactive(): void {
    if (this.visible) return;
    this.visible = true;
    this.reach((native) => native.show());
    this.comeBack();
    this.emit('show');
  }

  hide(): void {
    if (!this.visible) return;
    this.visible = false;
    this.withdraw();
    this.noteFocus(false);
    this.emit('hide');
  }

  focus(): void {
    if (!this.visible) return;
    this.webContents.focus();
    this.reach((native) => native.activate());
    // A page that never lost the focus, as where no window manager takes it away, tells nothing.
    this.webContents.target
      .then((target) => target.send('Runtime.evaluate', { expression: 'document.hasFocus()', returnByValue: true }))
      .then(({ result }) => this.visible && result.value === true && this.noteFocus(true))
      .catch(() => {
        // The page is gone, and the focus with it.
      });
  }

  restore(): void {
    if (this.minimized) this.comeBack();
    else if (this.maximized) this.arrange({ windowState: 'normal' });
  }

  minimize(): void {
    this.arrange({ windowState: 'minimized' });
  }

  maximize(): void {
    this.arrange({ windowState: 'maximized' });
  }

  unmaximize(): void {
    this.arrange({ windowState: 'normal' });
  }

  setFullScreen(on: boolean): void {
    this.arrange({ windowState: on ? 'fullscreen' : 'normal' });
  }

  isDestroyed = () => this.destroyed;
  isVisible = () => this.visible && !this.destroyed;
  isMinimized = () => this.minimized;
  isMaximized = () => this.maximized;
  isFullScreen = () => this.fullScreen;
  isFocused = () => this.webContents.focused;

  getTitle = () => this.title;
  setTitle(title: string): void {
    this.title = title;
    this.reach((native) => native.setTitle(title));
  }

  setIcon(icon: string | NativeImage): void {
    if (!this.drawn) return;
    const image = typeof icon === 'string' ? nativeImage.createFromPath(icon) : icon;
    if (image.isEmpty()) return;
    const small = image.getSize().width > ICON_SIZE ? image.resize({ width: ICON_SIZE }) : image;
    this.reach((native) => native.setIcon({ ...small.getSize(), bgra: small.toBitmap() }));
  }

  flashFrame(on: boolean): void {
    this.reach((native) => native.demandAttention(on));
  }

  getBounds = (): Rectangle => ({ ...this.bounds });
  getSize = () => [this.bounds.width, this.bounds.height];
  getContentBounds = (): Rectangle => ({ ...this.bounds });
  getContentSize = () => [this.bounds.width, this.bounds.height];

  setBounds({ x, y, width, height }: Partial<Rectangle>): void {
    this.arrange({ left: x, top: y, width, height });
  }

  setSize(width: number, height: number): void {
    this.setBounds({ width, height });
  }

  setContentSize(width: number, height: number): void {
    this.bounds = { ...this.bounds, width, height };
    this.page
      .then(async ({ session: target, targetId }) => {
        const { windowId } = await target.send('Browser.getWindowForTarget', { targetId });
        await target.send('Browser.setContentsSize', { windowId, width, height });
      })
      .catch((error) => console.error(`[desktop] the window could not be sized: ${error.message}`));
  }

  loadURL = (url: string) => this.webContents.loadURL(url);
  loadFile: WebContents['loadFile'] = (file, options) => this.webContents.loadFile(file, options);
  capturePage = (rect?: Rectangle) => this.webContents.capturePage(rect);
  reload = () => this.webContents.reload();
}
