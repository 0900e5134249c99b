/** GitHub's device sign-in through its official client: a code that the person enters on GitHub's page. */
import { setTimeout as wait } from 'node:timers/promises';
import { createDeviceCode, exchangeDeviceCode } from '@octokit/oauth-methods';
import { request } from '@octokit/request';

export interface DeviceCode {
  userCode: string;
  verificationUri: string;
  /** In ms. */
  expiresAt: number;
  deviceCode: string;
  /** Seconds between two questions. */
  interval: number;
}

/** Its message is meant for the person. */
export class DeviceFlowError extends Error {}

class Cancelled extends Error {
  readonly code = 'cancelled';
}

export interface DeviceFlowOptions {
  /** The application's registration with GitHub. */
  clientId: string;
  /** GitHub's API. */
  api: string;
  fetchImpl: typeof fetch;
  now?: () => number;
}

export type DeviceFlow = ReturnType<typeof createDeviceFlow>;

const SCOPE = 'repo';

interface Refusal {
  status?: number;
  response?: { data?: { error?: string; interval?: number } };
}

export function createDeviceFlow({ clientId, api, fetchImpl, now = Date.now }: DeviceFlowOptions) {
  const ask = request.defaults({ baseUrl: api, request: { fetch: fetchImpl } });
  const app = { clientType: 'oauth-app', clientId, request: ask } as const;

  return {
    async requestCode(): Promise<DeviceCode> {
      if (!clientId) throw new Error('This build of Agent Vantle is not registered with GitHub, so it cannot sign in there.');
      const { data } = await createDeviceCode({ ...app, scopes: [SCOPE] }).catch((error: Refusal) => {
        throw new Error(error.response ? 'GitHub refused the sign-in. Try again later.' : 'GitHub could not be reached. Check your internet connection.');
      });
      return {
        userCode: data.user_code,
        verificationUri: data.verification_uri,
        expiresAt: now() + data.expires_in * 1000,
        deviceCode: data.device_code,
        interval: data.interval,
      };
    },

    /** Settles once the person has decided. */
    async pollToken({ deviceCode, interval, expiresAt }: DeviceCode, signal: AbortSignal): Promise<string> {
      for (let pause = interval; ; ) {
        await wait(pause * 1000, undefined, { signal }).catch(() => {
          throw new Cancelled();
        });
        if (now() >= expiresAt) throw new DeviceFlowError('The GitHub code expired. Start again to get a new one.');
        try {
          const { authentication } = await exchangeDeviceCode({ ...app, code: deviceCode });
          if (signal.aborted) throw new Cancelled();
          return authentication.token;
        } catch (error) {
          if (error instanceof Cancelled) throw error;
          const { response } = error as Refusal;
          const code = response?.data?.error;
          if (code === 'slow_down') pause = response?.data?.interval ?? pause + 5;
          else if (code === 'access_denied') throw new DeviceFlowError('The GitHub sign-in was declined.');
          else if (code === 'expired_token') throw new DeviceFlowError('The GitHub code expired. Start again to get a new one.');
          // A connection that is gone for a moment must not cost the person their code.
          else if (code !== 'authorization_pending' && response) throw error;
        }
      }
    },

    async login(token: string): Promise<string> {
      const { data } = await ask('GET /user', { headers: { authorization: `token ${token}` } });
      return data.login;
    },
  };
}
