// The application's life: its name and folders, one instance, ready, and the order in which it ends.
import { spawn } from 'node:child_process';
import { EventEmitter } from 'node:events';
import { blankPage } from './blank-page';
import { createBrowsers } from './browsers';
import { allowed, cancellable } from './events';
import { createInstanceLock } from './instance-lock';
import { createPaths } from './paths';
import { protocolClient } from './services/protocol-client';

/** What quitting needs to know of a window. */
export interface ClosableWindow {
  /** Answers whether the window went away. */
  requestClose(): Promise<boolean>;
  destroy(): void;
}

/** Ctrl+C reaches this process from the terminal and again from whoever started it; only a later one is impatience. */
const SAME_WISH_MS = 1000;

export interface AppManifest {
  folder: string;
  /** The program that starts an application folder on this layer. */
  launcher: string;
  name: string;
  version: string;
}

class App extends EventEmitter {
  private manifest: AppManifest = { folder: process.cwd(), launcher: process.argv[1], name: 'Electron', version: '0.0.0' };
  private readonly paths = createPaths(process.env, () => this.manifest.name);
  private readonly lock = createInstanceLock(
    () => this.paths.get('userData'),
    // Before the application is ready it has no window to show for it.
    ({ argv, cwd, data }) => void this.becameReady.then(() => this.emit('second-instance', cancellable(), argv, cwd, data)),
  );
  private ready = false;
  private quitting = false;
  private ending = false;
  private exitCode = 0;
  private readonly becameReady = new Promise<void>((resolve) => this.once('ready', () => resolve()));
  readonly windows = new Set<ClosableWindow>();
  readonly isPackaged = false;

  readonly browsers = createBrowsers({
    env: process.env,
    name: () => this.manifest.name,
    profile: () => this.paths.get('sessionData'),
    downloads: () => this.paths.get('downloads'),
    onLost: (message) => this.loseWindows(message),
  });

  constructor() {
    super();
    process.on('exit', () => {
      this.browsers.kill();
      this.lock.release();
    });
    let asked = 0;
    const endNow = () => {
      if (!this.quitting) {
        asked = Date.now();
        this.quit();
      } else if (Date.now() - asked > SAME_WISH_MS) this.exit(1);
    };
    for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, endNow);
  }

  /** Called by the launcher before and after it loads the application. */
  configure(manifest: AppManifest): void {
    this.manifest = manifest;
  }

  start(): void {
    if (this.ending) return;
    this.browsers.check();
    this.ready = true;
    // A program without windows lives on until it quits.
    setInterval(() => undefined, 0x7fffffff);
    this.emit('will-finish-launching');
    this.emit('ready', cancellable(), {});
  }

  get name(): string {
    return this.manifest.name;
  }

  set name(name: string) {
    this.setName(name);
  }

  getName = () => this.manifest.name;
  setName(name: string): void {
    this.manifest = { ...this.manifest, name };
  }

  getVersion = () => this.manifest.version;
  getAppPath = () => this.manifest.folder;
  getPath = (name: string) => this.paths.get(name);
  setPath = (name: string, path: string) => this.paths.set(name, path);
  getLocale = () => Intl.DateTimeFormat().resolvedOptions().locale;
  isReady = () => this.ready;
  whenReady = () => this.becameReady;

  /** Known to the taskbar of another system only. */
  setAppUserModelId(_id: string): void {}

  requestSingleInstanceLock(data?: unknown): boolean {
    const taken = this.lock.take({ argv: process.argv, cwd: process.cwd(), data });
    // By then the application has said where its data lies. Chromium starts while the rest of the code is read.
    if (taken && !this.ready) queueMicrotask(() => this.ending || this.browsers.begin(blankPage(this.name, '#ffffff')));
    return taken;
  }

  hasSingleInstanceLock = () => this.lock.held();
  releaseSingleInstanceLock = () => this.lock.release();

  setAsDefaultProtocolClient = (scheme: string, program?: string, args?: string[]) => protocolClient.set(this.manifest, scheme, program, args);
  isDefaultProtocolClient = (scheme: string) => protocolClient.is(this.manifest, scheme);
  removeAsDefaultProtocolClient = (scheme: string) => protocolClient.remove(this.manifest, scheme);

  quit(): void {
    void this.tryQuit();
  }

  /** Each attempt asks anew, and a window that stays ends the attempt. */
  private async tryQuit(): Promise<void> {
    if (this.ending || this.quitting || !allowed(this, 'before-quit')) return;
    this.quitting = true;
    for (const window of [...this.windows]) {
      if (await window.requestClose()) continue;
      this.quitting = false;
      return;
    }
    if (this.ending) return;
    if (!allowed(this, 'will-quit')) {
      this.quitting = false;
      return;
    }
    this.end(this.exitCode);
  }

  exit(code = 0): void {
    if (this.ending) return;
    this.ending = true;
    for (const window of [...this.windows]) window.destroy();
    this.end(code);
  }

  private end(code: number): void {
    this.ending = true;
    this.emit('quit', cancellable(), code);
    if (this.browsers.running().length === 0) process.exit(code);
    // Chromium writes the page's storage while it ends.
    this.browsers.close().finally(() => process.exit(code));
  }

  relaunch({ args = process.argv.slice(1) }: { args?: string[] } = {}): void {
    const { launcher } = this.manifest;
    // By then the lock and the browser's store are free.
    process.once('exit', () => spawn(process.execPath, [launcher, ...args], { detached: true, stdio: 'ignore' }).unref());
  }

  /** A window has gone; the last one may end the application. */
  forget(window: ClosableWindow): void {
    this.windows.delete(window);
    if (this.windows.size > 0 || this.quitting || this.ending) return;
    if (this.listenerCount('window-all-closed') > 0) this.emit('window-all-closed');
    else this.quit();
  }

  private loseWindows(message: string): void {
    if (this.ending) return;
    console.error(`[desktop] ${message}`);
    this.exitCode = 1;
    this.emit('child-process-gone', cancellable(), { type: 'Browser', reason: 'crashed', exitCode: 1, name: 'Chromium' });
    // Pages can't come back, but what the application stops on quitting must still stop.
    this.quit();
  }
}

export const app = new App();
