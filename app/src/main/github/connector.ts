/** The person's GitHub account: connecting it by a code, and letting go of it again. The token never leaves this process but for the engine. */

import type { GithubStatus } from '@agent-vantle/contract';
import { messageOf } from '@agent-vantle/contract/reading';
import type { Config } from '../config';
import { type DeviceFlow, DeviceFlowError } from './device-flow';

const KEY = 'github';

type State = Required<Omit<GithubStatus, 'ok'>>;

export interface GithubOptions {
  config: Pick<Config, 'read' | 'write' | 'readKey' | 'saveKey' | 'deleteKey'>;
  flow: DeviceFlow;
  openExternal: (address: string) => Promise<void>;
  /** Asks the service to end the token at GitHub's; says whether it did. */
  revoke: (token: string) => Promise<boolean>;
  /** The token has changed. */
  onChange: () => Promise<void>;
  log: (text: string) => void;
}

interface Pending extends NonNullable<State['pending']> {
  ending: AbortController;
}

export function createGithubConnector({ config, flow, openExternal, revoke, onChange, log }: GithubOptions) {
  let pending: Pending | null = null;
  let error: string | null = null;

  const token = (): string | null => config.readKey(KEY) || null;

  function status(): State {
    const { userCode, verificationUri, expiresAt } = pending ?? {};
    return {
      connected: token() !== null,
      login: config.read().githubLogin ?? null,
      pending: userCode && verificationUri && expiresAt ? { userCode, verificationUri, expiresAt } : null,
      error,
    };
  }
  const answer = () => ({ ok: true, ...status() });

  /** A browser that doesn't open leaves the person the address and the code. */
  const showPage = (address: string) => openExternal(address).catch(() => {});

  async function finish(mine: Pending, code: Parameters<DeviceFlow['pollToken']>[0]): Promise<void> {
    try {
      const found = await flow.pollToken(code, mine.ending.signal);
      const login = await flow.login(found);
      // Cancelled while GitHub was asked for the name: the token must not come back.
      if (pending !== mine) return;
      config.saveKey(KEY, found);
      config.write({ githubLogin: login });
      error = null;
      log(`GitHub connected as ${login}`);
      await onChange();
    } catch (failure) {
      if (pending !== mine || (failure as { code?: unknown }).code === 'cancelled') return;
      error = failure instanceof DeviceFlowError ? failure.message : 'GitHub sign-in did not complete. Try again.';
    } finally {
      if (pending === mine) pending = null;
    }
  }

  let cancels = 0;
  function cancel(): void {
    cancels += 1;
    pending?.ending.abort();
    pending = null;
  }

  let starting: Promise<{ ok: boolean; error?: string | null }> | null = null;

  async function begin() {
    const before = cancels;
    error = null;
    let code: Awaited<ReturnType<DeviceFlow['requestCode']>>;
    try {
      code = await flow.requestCode();
    } catch (failure) {
      return { ok: false, error: messageOf(failure) };
    }
    if (cancels !== before) return answer();
    const { userCode, verificationUri, expiresAt } = code;
    const mine: Pending = { userCode, verificationUri, expiresAt, ending: new AbortController() };
    pending = mine;
    void finish(mine, code);
    await showPage(verificationUri);
    return answer();
  }

  return {
    token,
    status: answer,

    async start() {
      if (!pending) {
        // Two presses in a row share one code.
        starting ??= begin().finally(() => {
          starting = null;
        });
        return starting;
      }
      await showPage(pending.verificationUri);
      return answer();
    },

    cancel() {
      cancel();
      return answer();
    },

    async disconnect() {
      cancel();
      const former = token();
      config.deleteKey(KEY);
      config.write({ githubLogin: null });
      error = null;
      // The agent loses its way there before the token does.
      await onChange();
      const revoked = former ? await revoke(former).catch(() => false) : true;
      return { ...answer(), revoked };
    },

    stop: cancel,
  };
}
