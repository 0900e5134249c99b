/**
 * Signs the person in to services with remote tools, in their own browser, and keeps them signed in. The procedure is the
 * official library's; what stands here decides where it may go, what is kept, and who may answer.
 */

import type { SignInState } from '@agent-vantle/contract';
import { boundedFetch } from '@agent-vantle/contract/bounded-fetch';
import type { OAuthClientProvider } from '@modelcontextprotocol/sdk/client/auth.js';
import { within } from '../../../base/time-limit';
import { allTools } from '../all-tools';
import { allowedOAuthUrl, isService, SERVICES, scopeFor, serviceName } from '../services';
import { createCallback } from './callback';
import { createCredentials } from './credentials';
import { createFlow, type SignInFlow } from './flow';
import { createLoopback } from './loopback';
import { createProxy, type OAuthProxyRow } from './proxy';
import { createSignInStore, type SafeStorage, type StoredSignIn } from './store';

export type { OAuthProxyRow } from './proxy';

const SIGN_IN_MS = 300_000;
const VERIFY_MS = 20_000;
const REQUEST_MS = 30_000;
const CLOSE_MS = 1000;
/** A token that ends sooner is renewed first. */
const MARGIN_MS = 60_000;

const CLOSED = 'Plugin connection manager has closed.';
const CANCELLED = 'Plugin sign-in cancelled.';
const DISCONNECTED = 'Plugin disconnected.';
const FAILED =
  'Could not authorize this plugin. The provider may require Agent Vantle client registration, or the connection failed. Open its setup guide and try again.';
/** Failures that the person can read as they are. */
const PLAIN = [
  'Secure system credential',
  'Saved plugin credentials',
  'Plugin sign-in timed out',
  'Plugin sign-in cancelled',
  'Plugin connection timed out',
  'Authorization was declined',
];

export interface McpOAuthOptions {
  /** Holds the encrypted sign-ins. */
  home: string;
  /** Looked up at the first use: it exists only once the desktop is ready. */
  safeStorage: () => SafeStorage;
  openExternal: (address: string) => Promise<void>;
  /** This application's, told to the services. */
  version: string;
  /** Host name of the account's web site. */
  site: string;
  fetchImpl?: typeof fetch;
  timeoutMs?: number;
  requestTimeoutMs?: number;
  /** A service has stopped accepting the sign-in. */
  onAuthFailure?: (id: string) => void;
  now?: () => number;
}

export type SignInResult =
  { ok: true; row: OAuthProxyRow; tools: number } | { ok: false; error: string; code?: 'registration-refused'; reason?: string; superseded?: true };

export type McpOAuth = ReturnType<typeof createMcpOAuth>;

const loadSdk = () => import('./sdk');

/** A service may think for minutes, and its event streams may be silent for hours. */
const waitLong: typeof fetch = async (address, init) => (await import('../../patient-client')).waitLong(address, init);

/** No answer came at all, so the failure says nothing about the sign-in. */
const isUnreachable = (error: unknown) => (error as Error)?.name === 'TimeoutError' || (error as { cause?: { code?: unknown } })?.cause?.code !== undefined;

const isRefusal = (error: unknown) => {
  const { code, message } = error as { code?: unknown; message: string };
  return code === 401 || code === 403 || message.startsWith('Sign in');
};

/** What the service itself says of a refusal, when it is fit to be shown. */
function reasonOf(error: unknown): string | undefined {
  const { errorCode, message } = error as { errorCode?: unknown; message?: string };
  const reason = message?.trim() ?? '';
  return errorCode && /^[^<>{}[\]\r\n]{1,200}$/.test(reason) ? reason : undefined;
}

export function createMcpOAuth(options: McpOAuthOptions) {
  const { fetchImpl = fetch, timeoutMs = SIGN_IN_MS, requestTimeoutMs = VERIFY_MS, onAuthFailure, openExternal, now = Date.now } = options;
  const store = createSignInStore(options);
  const pending = new Map<string, SignInFlow>();
  /** Sign-ins under way, in any of their steps. */
  const running = new Map<string, { cancelled: boolean }>();
  /** Services that refuse the token we have. */
  const expired = new Set<string>();
  const refreshes = new Map<string, Promise<string>>();
  const closing = new AbortController();

  const proxy = createProxy({
    accessToken,
    request: options.fetchImpl ?? waitLong,
    noteAccepted: (id) => void expired.delete(id),
    noteRefused(id) {
      if (expired.has(id) || closing.signal.aborted) return;
      expired.add(id);
      try {
        onAuthFailure?.(id);
      } catch {
        // Whoever is told must not break the engine's request.
      }
    },
  });
  const loopback = createLoopback({ callback: createCallback(pending), forward: proxy.forward });

  const tokenOf = (id: string) => store.load().get(id)?.tokens?.access_token;

  /** The only way out for the procedure: to the service's own addresses. */
  function secureFetch(id: string, { flow, onUnreachable }: { flow?: SignInFlow; onUnreachable?: () => void } = {}) {
    return async (input: string | URL, init: RequestInit = {}): Promise<Response> => {
      if (closing.signal.aborted) throw new Error(CLOSED);
      if (!allowedOAuthUrl(id, input)) throw new Error('The provider returned an unsupported authorization URL.');
      const signal = AbortSignal.any([closing.signal, init.signal ?? AbortSignal.timeout(REQUEST_MS)]);
      try {
        const response = await fetchImpl(input, { ...init, redirect: 'error', signal });
        const registers = init.method === 'POST' && typeof init.body === 'string' && init.body.includes('"redirect_uris"');
        if (flow && registers && !response.ok) flow.registrationRefused = true;
        // The library drops this field of the one document and keeps it of the other.
        if (flow && response.ok && String(input).includes('/.well-known/openid-configuration')) {
          const metadata = (await response.clone().json()) as Record<string, unknown> | null;
          flow.issuerRequired ||= metadata?.authorization_response_iss_parameter_supported === true;
        }
        if (response.status >= 500 || response.status === 429) onUnreachable?.();
        return response;
      } catch (error) {
        if (isUnreachable(error)) onUnreachable?.();
        throw error;
      }
    };
  }

  function credentials(id: string, signIn: StoredSignIn, flow?: SignInFlow): OAuthClientProvider {
    return createCredentials({
      id,
      signIn,
      flow,
      checkCurrent() {
        if (closing.signal.aborted || store.load().get(id) !== signIn) throw new Error(DISCONNECTED);
      },
      save: store.save,
      openExternal,
      now,
    });
  }

  async function refresh(id: string, signIn: StoredSignIn): Promise<string> {
    const { auth } = await loadSdk();
    const isCurrent = () => !closing.signal.aborted && store.load().get(id) === signIn;
    if (!isCurrent()) throw new Error(DISCONNECTED);
    let unreachable = false;
    const fetchFn = secureFetch(id, { onUnreachable: () => (unreachable = true) });
    try {
      const result = await auth(credentials(id, signIn), { serverUrl: SERVICES[id]!, scope: scopeFor(id), fetchFn });
      if (result !== 'AUTHORIZED') throw new Error('Sign in again from Plugins.');
    } catch (error) {
      // Without a network nobody has refused the sign-in, and it must not be thrown away.
      if (unreachable && signIn.tokens) throw new Error('The service could not be reached.');
      throw (error as { errorCode?: unknown }).errorCode ? new Error('Sign in again from Plugins.') : error;
    }
    const token = isCurrent() && signIn.tokens?.access_token;
    if (!token) throw new Error(DISCONNECTED);
    return token;
  }

  async function accessToken(id: string, refused?: string): Promise<string> {
    if (closing.signal.aborted) throw new Error(DISCONNECTED);
    const signIn = store.load().get(id);
    const token = signIn?.tokens?.access_token;
    if (!signIn || !token) throw new Error('Sign in from Plugins to connect this service.');
    const { expiresAt = 0 } = signIn;
    // Of several requests that were refused together, only the first renews the token.
    if (token !== refused && (expiresAt === 0 || expiresAt - now() > MARGIN_MS)) return token;
    const shared = refreshes.get(id) ?? refresh(id, signIn).finally(() => refreshes.delete(id));
    refreshes.set(id, shared);
    return shared;
  }

  function dropTokens(id: string): void {
    const signIn = store.load().get(id);
    delete signIn?.tokens;
    delete signIn?.expiresAt;
  }

  /** Asks the service what it offers, which shows that the sign-in works. */
  async function countTools(id: string): Promise<number> {
    const { Client, StreamableHTTPClientTransport } = await loadSdk();
    const client = new Client({ name: 'Agent Vantle', version: options.version });
    const connect = async () => {
      const headers = { Authorization: `Bearer ${await accessToken(id)}` };
      await client.connect(
        new StreamableHTTPClientTransport(new URL(SERVICES[id]!), { fetch: boundedFetch(undefined, secureFetch(id)), requestInit: { headers } }),
      );
      return (await allTools(client)).length;
    };
    try {
      return await within(requestTimeoutMs, connect(), () => {
        throw new Error('Plugin connection timed out. Try again.');
      });
    } finally {
      await within(CLOSE_MS, client.close(), () => {}).catch(() => {}); // a service that doesn't say goodbye
    }
  }

  /** The part in the browser. */
  async function authorize(id: string, flow: SignInFlow): Promise<void> {
    const { auth } = await loadSdk();
    const signIns = store.load();
    // The registration names the address to come back to, and that has a new port with every run.
    let signIn = signIns.get(id);
    if (signIn?.redirectUrl !== flow.redirectUrl) signIn = { redirectUrl: flow.redirectUrl };
    signIns.set(id, signIn!);
    const provider = credentials(id, signIn!, flow);
    const step = { serverUrl: SERVICES[id]!, scope: scopeFor(id), fetchFn: secureFetch(id, { flow }) };
    if ((await auth(provider, step)) === 'AUTHORIZED') return;
    const authorizationCode = await flow.code;
    if ((await auth(provider, { ...step, authorizationCode })) !== 'AUTHORIZED') throw new Error('Authorization did not complete.');
  }

  function failed(id: string, error: unknown, flow: SignInFlow | null): SignInResult {
    const message = (error as Error)?.message ?? '';
    if (flow?.registrationRefused || message.includes('does not support dynamic client registration')) {
      const reason = reasonOf(error);
      const sentences = [
        `${serviceName(id)} refused to register the Agent Vantle desktop app for sign-in.`,
        reason && `It said: ${reason}`,
        `You can connect it on ${options.site} instead.`,
      ];
      return { ok: false, error: sentences.filter(Boolean).join(' '), code: 'registration-refused', ...(reason && { reason }) };
    }
    if (flow?.superseded) return { ok: false, superseded: true, error: '' };
    return { ok: false, error: PLAIN.some((start) => message.startsWith(start)) ? message : FAILED };
  }

  async function signIn(id: string): Promise<SignInResult> {
    const mark = { cancelled: false };
    running.set(id, mark);
    let flow: SignInFlow | null = null;
    let timer: NodeJS.Timeout | undefined;
    const goOn = () => {
      if (mark.cancelled) throw new Error(CANCELLED);
    };
    try {
      store.begin();
      const base = await loopback.listen();
      await loadSdk();
      goOn();
      if (expired.has(id)) dropTokens(id);
      for (;;) {
        if (!tokenOf(id)) {
          const made = createFlow(`${base}/oauth/callback`);
          flow = made;
          pending.set(id, made);
          timer = setTimeout(() => made.fail(new Error('Plugin sign-in timed out. Try again.')), timeoutMs);
          await authorize(id, made);
        }
        goOn();
        const signedIn = store.load().get(id);
        try {
          const tools = await countTools(id);
          goOn();
          if (store.load().get(id) !== signedIn || !tokenOf(id)) throw new Error(DISCONNECTED);
          expired.delete(id);
          return { ok: true, row: proxy.row(base, id), tools };
        } catch (error) {
          if (!isRefusal(error)) throw error;
          expired.add(id);
          if (flow) throw error;
          // What was kept is no longer accepted: the person asked to connect, so they get to sign in.
          dropTokens(id);
        }
      }
    } catch (error) {
      return failed(id, error, flow);
    } finally {
      clearTimeout(timer);
      if (flow && pending.get(id) === flow) pending.delete(id);
      if (running.get(id) === mark) running.delete(id);
    }
  }

  let starts = 0;
  let last: Promise<unknown> = Promise.resolve();

  /** The newest wins: whoever still waits for the browser gives way. */
  async function start(id: string): Promise<SignInResult> {
    if (!isService(id)) return { ok: false, error: 'This plugin does not support account sign-in yet.' };
    starts += 1;
    const mine = starts;
    for (const flow of pending.values()) {
      if (flow.used) continue;
      flow.superseded = true;
      flow.fail(new Error(CANCELLED));
    }
    const run = last.then((): SignInResult | Promise<SignInResult> => (mine === starts ? signIn(id) : { ok: false, superseded: true, error: '' }));
    last = run;
    return run;
  }

  function cancel(id: string): { ok: true } {
    const mark = running.get(id);
    if (mark) mark.cancelled = true;
    pending.get(id)?.fail(new Error('Authorization was declined.'));
    return { ok: true };
  }

  return {
    start,
    cancel,

    /** The live address of every service that the person is signed in to, also where it wants them to sign in again. */
    async restore(): Promise<Record<string, OAuthProxyRow>> {
      if (closing.signal.aborted) throw new Error(CLOSED);
      const ids = Object.keys(SERVICES).filter((id) => tokenOf(id) || expired.has(id));
      if (ids.length === 0) return {};
      const base = await loopback.listen();
      return Object.fromEntries(ids.map((id) => [id, proxy.row(base, id)]));
    },

    status(): Record<string, SignInState> {
      let signIns = new Map<string, StoredSignIn>();
      try {
        signIns = store.load();
      } catch {
        // Nobody is signed in where secrets can't be read, and everybody may sign in anew.
      }
      const entry = (id: string): SignInState => ({
        authorized: Boolean(signIns.get(id)?.tokens?.access_token),
        signingIn: pending.has(id),
        expired: expired.has(id),
      });
      return Object.fromEntries(Object.keys(SERVICES).map((id) => [id, entry(id)]));
    },

    disconnect(id: string): { ok: true } | { ok: false; error: string } {
      if (!isService(id)) return { ok: false, error: 'Unknown plugin.' };
      store.load();
      cancel(id);
      store.load().delete(id);
      expired.delete(id);
      proxy.abort(id);
      store.save();
      return { ok: true };
    },

    close(): void {
      closing.abort(new Error(CLOSED));
      for (const id of running.keys()) cancel(id);
      proxy.abort();
      loopback.close();
    },
  };
}
