/**
 * How a part of the application joins it: a folder (or file) with `createX(parts)` that registers its channels through
 * `parts.requests`, hands the agent what it has for it through `parts.runtime.offer`, and returns what must end with the
 * application. The start-up file then names it in one line.
 */
import type { App, BrowserWindow, Dialog, Shell } from 'electron';
import type { ClientIdentity } from './client-identity';
import type { Config } from './config';
import type { Reporter } from './error-reporter';
import type { Notifications } from './notifications';
import type { Requests } from './requests';
import type { RequestService } from './service-request';
import type { Runtime } from './vantle/runtime';

export interface Parts {
  app: App;
  dialog: Dialog;
  shell: Shell;
  nativeImage: typeof import('electron').nativeImage;
  requests: Requests;
  config: Config;
  notifications: Notifications;
  reporter: Reporter;
  identity: ClientIdentity;
  /** Calls the service's JSON endpoints with this client's identity. */
  askService: RequestService;
  runtime: Runtime;
  getWindow: () => BrowserWindow | null;
  showWindow: () => void;
  /** Opens an address in the person's browser. */
  openOutside: (address: string) => void;
  openSettings: (section: string) => { ok: boolean };
  /** The service's web site and its API, without a trailing slash. */
  site: string;
  gatewayOrigin: string;
  appRoot: string;
  resourcesDir: string;
  log: (text: string) => void;
}

export interface Subsystem {
  /** Called once, when the application quits; nothing waits for it. */
  stop?: () => void;
}
