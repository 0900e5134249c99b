// Rules for the network and the permissions of a group of pages; a partition has its own store and its own rules.
import { EventEmitter } from 'node:events';
import type { Browser } from './chromium/browser';
import type { Session as Target } from './chromium/connection';
import type { WebContents } from './contents/contents';
import { createGate, type Gate } from './gate';
import { isCustom, schemeNames, schemeOf } from './schemes';

type HandleRequest = (request: Request) => Response | Promise<Response>;
type Headers = Record<string, string>;

export interface RequestDetails {
  id: number;
  url: string;
  method: string;
  resourceType: string;
  webContentsId: number | undefined;
  webContents: WebContents | undefined;
  frame: unknown;
  referrer: string;
  timestamp: number;
  requestHeaders: Headers;
}
/**
 * An empty answer lets the request go on as it is.
 */
export interface RequestAnswer {
  cancel?: boolean;
  redirectURL?: string;
  requestHeaders?: Headers;
}
export type RequestListener = (details: RequestDetails, callback: (answer: RequestAnswer) => void) => void;

/**
 * Shared by all sessions, so a number is not used twice in one run. The first is 1.
 */
let lastRequest = 0;
export const nextRequestId = () => ++lastRequest;

/**
 * One rule of the application, with its patterns already compiled into `matches`.
 */
interface Hook {
  urls: string[];
  matches(url: string): boolean;
  listener: RequestListener;
}

/** `<all_urls>` or `scheme://host/path` with `*` standing for anything. */
export function urlMatcher(patterns: string[]): (url: string) => boolean {
  const expressions = patterns.map((pattern) => {
    // Matches every address, whatever its scheme.
    if (pattern === '<all_urls>' || pattern === '*://*/*') return /^/;
    const escaped = pattern.replace(/[.+?^${}()|[\]\\]/g, '\\$&').replaceAll('*', '.*');
    return new RegExp(`^${escaped}$`);
  });
  // An empty list would match nothing; `hook` therefore puts `<all_urls>` in its place.
  return (url) => expressions.some((expression) => expression.test(url));
}

/**
 * Answers through the callback, so the application may take its time, for instance to ask the
 * person.
 */
export type PermissionRequest = (
  contents: WebContents | null,
  permission: string,
  callback: (granted: boolean) => void,
  details: { requestingUrl: string; isMainFrame: boolean; mediaTypes?: ('audio' | 'video')[]; securityOrigin?: string },
) => void;
/**
 * Answers at once with its return value, unlike the request rule above.
 */
export type PermissionCheck = (
  contents: WebContents | null,
  permission: string,
  origin: string,
  details: { requestingUrl?: string; isMainFrame: boolean; mediaType?: 'audio' | 'video' | 'unknown'; securityOrigin?: string },
) => boolean;

/** The application names the screen that a page gets. */
export type DisplayMediaHandler = (
  request: { frame: unknown; securityOrigin: string; videoRequested: boolean; audioRequested: boolean; userGesture: boolean },
  callback: (streams: { video?: { id: string; name: string }; audio?: unknown }) => void,
) => void;

/**
 * Keeps what the application has decided for one partition and answers the rest of the program
 * from it. Rules are stored by the setters and consulted through `permits`, `ask` and `answer`.
 * The gate and the browser's store are made when first needed; the store's traffic goes through
 * the gate, which asks the same request rules.
 */
export class Session extends EventEmitter {
  readonly handlers = new Map<string, HandleRequest>();
  /**
   * At most one rule of each kind; setting another replaces it.
   */
  readonly hooks: { beforeRequest?: Hook; beforeSendHeaders?: Hook } = {};
  /** The pages that are open in it. */
  readonly pages = new Set<Target>();
  private guard: Gate | undefined;
  /**
   * Kept together with its browser, so that `context` notices when another one is running. The id
   * is a promise, which lets callers at the same time share one creation.
   */
  private store: { browser: Browser; id: Promise<string> } | undefined;
  permissionRequest: PermissionRequest | null = null;
  permissionCheck: PermissionCheck | null = null;
  displayMedia: DisplayMediaHandler | null = null;

  constructor(
    /** Empty for the application's own lasting store. */
    readonly partition: string,
  ) {
    super();
  }

  /**
   * Arrow functions, so that `this` stays the session even when a method is taken out and called
   * alone.
   */
  readonly protocol = {
    handle: (scheme: string, handler: HandleRequest) => {
      if (!schemeNames().includes(scheme)) throw new Error(`The scheme "${scheme}" must be registered as privileged before the application is ready.`);
      if (this.handlers.has(scheme)) throw new Error(`The scheme "${scheme}" is already handled.`);
      this.handlers.set(scheme, handler);
    },
    unhandle: (scheme: string) => {
      // Deleting from a Map tells whether the entry was there, so removing a handler twice throws.
      if (!this.handlers.delete(scheme)) throw new Error(`The scheme "${scheme}" is not handled.`);
    },
    isProtocolHandled: (scheme: string) => this.handlers.has(scheme),
  };

  readonly webRequest = {
    // Takes a listener alone or a filter followed by a listener. Null in the listener's place
    // removes the rule.
    onBeforeRequest: (...args: [{ urls: string[] } | RequestListener | null, (RequestListener | null)?]) => this.hook('beforeRequest', args),
    onBeforeSendHeaders: (...args: [{ urls: string[] } | RequestListener | null, (RequestListener | null)?]) => this.hook('beforeSendHeaders', args),
  };

  private hook(name: keyof Session['hooks'], [first, second]: [{ urls: string[] } | RequestListener | null, (RequestListener | null)?]) {
    // The type of null is also object, so it is ruled out by name; otherwise removing a rule with
    // null would fail on reading its urls.
    const filtered = typeof first === 'object' && first !== null;
    const listener = filtered ? second : first;
    const urls = filtered && first.urls.length ? first.urls : ['<all_urls>'];
    this.hooks[name] = listener ? { urls, matches: urlMatcher(urls), listener: listener as RequestListener } : undefined;
    // Sent after the rule is in place, so that a listener already reads the new state.
    this.emit('-rules');
  }

  setPermissionRequestHandler(handler: PermissionRequest | null): void {
    this.permissionRequest = handler;
  }

  setPermissionCheckHandler(handler: PermissionCheck | null): void {
    this.permissionCheck = handler;
  }

  /**
   * The options are accepted for the sake of callers and have no effect.
   */
  setDisplayMediaRequestHandler(handler: DisplayMediaHandler | null, _options?: { useSystemPicker: boolean }): void {
    this.displayMedia = handler;
  }

  /** Asks the application's two permission rules; without rules everything is granted, as in Electron. */
  async permits(contents: WebContents, permission: string, kinds: ('audio' | 'video')[]): Promise<boolean> {
    const requestingUrl = contents.mainFrame.url;
    const securityOrigin = `${contents.mainFrame.origin}/`;
    // Each kind is checked by itself and the first refusal ends it, before the request rule is
    // called. For audio and video that means up to two checks, but a single request that names
    // both.
    for (const mediaType of kinds) {
      const check = this.permissionCheck;
      if (check && !check(contents, permission, securityOrigin, { requestingUrl, isMainFrame: true, mediaType, securityOrigin })) return false;
    }
    const request = this.permissionRequest;
    if (!request) return true;
    return new Promise((resolve) => {
      // Only true itself grants; undefined, 1 or a text count as a refusal. The promise stays open
      // until the application calls back.
      request(contents, permission, (granted) => resolve(granted === true), { requestingUrl, isMainFrame: true, mediaTypes: kinds, securityOrigin });
    });
  }

  /** What the application's rules say to a request. */
  async ask(name: keyof Session['hooks'], details: RequestDetails): Promise<RequestAnswer> {
    const hook = this.hooks[name];
    if (!hook?.matches(details.url)) return {};
    // The request waits until the listener calls back. A callback without an answer counts as an
    // empty one.
    return new Promise((resolve) => hook.listener(details, (answer) => resolve(answer ?? {})));
  }

  /** The way of a partition's pages to the network. */
  gate(): Gate {
    // A gate that was closed, as `clearStorageData` does, is replaced by a new one at the next
    // call.
    if (this.guard && !this.guard.closed) return this.guard;
    this.guard = createGate(async (url) => {
      // Covers both ws: and wss: addresses. The gate is given nothing but the address, so the page
      // and the frame stay unknown and the method is entered as GET.
      const resourceType = url.startsWith('ws') ? 'webSocket' : 'other';
      const unknown = { webContentsId: undefined, webContents: undefined, frame: null, referrer: '', requestHeaders: {} };
      const { cancel, redirectURL } = await this.ask('beforeRequest', {
        ...unknown,
        id: nextRequestId(),
        url,
        method: 'GET',
        resourceType,
        timestamp: Date.now(),
      });
      // The gate can only let a connection through or refuse it, so an answer that redirects
      // counts as a refusal here.
      return !cancel && !redirectURL;
    });
    return this.guard;
  }

  /** The partition's own store in a running browser; it goes when the browser does. */
  async context(browser: Browser): Promise<string> {
    // True for the first call and for a browser other than the one remembered, since a store can't
    // outlive its browser.
    if (this.store?.browser !== browser) {
      const create = async () => {
        // Chromium leaves out the proxy for loopback addresses unless told otherwise; this entry
        // sends them through the gate as well, so the rules also hold for local servers.
        const proxy = { proxyServer: await this.gate().address, proxyBypassList: '<-loopback>' };
        const { browserContextId } = await browser.root.send('Target.createBrowserContext', proxy);
        browser.root.post('Browser.setDownloadBehavior', { behavior: 'deny', browserContextId });
        return browserContextId as string;
      };
      // Stored before the creation is done, so that a second call meanwhile gets the same promise
      // and no second store is made.
      this.store = { browser, id: create() };
    }
    return this.store.id;
  }

  async clearCache(): Promise<void> {
    // One page is enough, as the pages of a partition share its cache.
    const [page] = this.pages;
    await page?.send('Network.clearBrowserCache');
  }

  async clearStorageData(): Promise<void> {
    // Asks the open pages one after the other until one has cleared the storage and the cookies.
    // The store then stays in use; only when no page answers is it thrown away as a whole below.
    for (const page of this.pages) {
      const cleared = page.send('Storage.clearDataForOrigin', { origin: '*', storageTypes: 'all' }).then(() => page.send('Network.clearBrowserCookies'));
      // One that is just closing answers no more.
      if (await cleared.catch(() => undefined)) return;
    }
    if (!this.store) return;
    const { browser, id } = this.store;
    // Forgotten before the waiting begins, so that a call to `context` in the meantime makes a new
    // store instead of getting the one that is about to go.
    this.store = undefined;
    this.guard?.close();
    await browser.root.send('Target.disposeBrowserContext', { browserContextId: await id });
  }

  /** Answers a request for one of the application's own schemes. */
  async answer(request: Request): Promise<Response | undefined> {
    // Undefined means that the scheme is not one of the application's own or that nobody handles
    // it in this session.
    return isCustom(request.url) ? await this.handlers.get(schemeOf(request.url))?.(request) : undefined;
  }
}
