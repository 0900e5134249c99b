/** Asks the service what the account has used. */
import type { AccountImages, AccountWindow } from '@agent-vantle/contract';
import type { Config } from './config';
import { getProvider } from './providers';
import type { RequestService } from './service-request';
import { normalise, normaliseImages, type UsageRecord } from './usage-record';

export { normalise, normaliseImages, type UsageRecord } from './usage-record';

const IDLE_MS = 6000;
const TOTAL_MS = 15_000;
const LIMIT = 65_536;

/** Whether a failure says that the service no longer accepts the key. */
export const isRefusedKey = (error: unknown) => /returned 401\b/.test((error as Error).message);

export interface Usage {
  /**
   * Rejects on each status but 200 and on text that isn't JSON. The two fetch methods turn that
   * rejection into null, so a direct caller has to handle it.
   */
  requestJson(address: string, key: string): Promise<unknown>;
  /** Null while another provider is active, without a key, and on any failure. */
  fetchUsage(): Promise<UsageRecord | null>;
  fetchImageQuota(origin: string, key: string): Promise<AccountImages | null>;
}

export function createUsage({ config, request }: { config: Pick<Config, 'read' | 'readKey'>; request: RequestService }): Usage {
  // One key at most: a second refused key takes the place of the first. Only `fetchImageQuota`
  // reads and sets it, and it lasts as long as this object.
  let refusedKey: string | null = null;

  const requestJson: Usage['requestJson'] = async (address, key) => {
    const { status, text } = await request(address, {
      headers: { authorization: `Bearer ${key}`, accept: 'application/json' },
      idleMs: IDLE_MS,
      totalMs: TOTAL_MS,
      limit: LIMIT,
      timeoutError: 'usage request timed out',
      limitError: 'usage response exceeded the size cap',
    });
    // `isRefusedKey` searches this message for "returned 401", so the wording is part of the
    // logic. With other words a refused key would be asked about again and again.
    if (status !== 200) throw new Error(`usage endpoint returned ${status}`);
    return JSON.parse(text);
  };

  return {
    requestJson,

    async fetchUsage() {
      const provider = getProvider(config.read().provider);
      // The key is read only for a first-party provider that has a usage path; in the other cases
      // no request is made.
      const key = provider?.firstParty && provider.usagePath ? config.readKey(provider.id) : null;
      if (!provider || !key) return null;
      return requestJson(`${provider.upstream}${provider.usagePath}`, key).then(normalise, () => null);
    },

    async fetchImageQuota(origin, key) {
      if (!key || key === refusedKey) return null;
      try {
        return normaliseImages(await requestJson(`${origin}/v1/media/quota`, key));
      } catch (error) {
        // Only a 401 is remembered. After a timeout or a 500 the same key is tried again at the
        // next call.
        if (isRefusedKey(error)) refusedKey = key;
        return null;
      }
    },
  };
}

/** The fullest window at or above the threshold. */
export function pressureWindow(record: Pick<UsageRecord, 'windows'> | null, threshold: number): AccountWindow | null {
  // Starting from -1 lets a window with 0 used win when the threshold is 0. With a threshold of
  // 80, windows at 50, 85 and 92 give the one at 92; of two equal ones the earlier stays.
  return (record?.windows ?? []).reduce<AccountWindow | null>(
    (fullest, window) => (window.used >= threshold && window.used > (fullest?.used ?? -1) ? window : fullest),
    null,
  );
}
