/** Who is signed in, as far as the service has confirmed it. Work that was begun for one identity never counts for the next. */
import { sha256 } from '../../base/digest';
import type { CleanupReason, Guard } from './sync';

export type Identity = ReturnType<typeof createIdentity>;

export function createIdentity(getKey: () => string | null | undefined, ended: (accountId: string | null, reason: CleanupReason) => void) {
  let keyDigest: string | null = null;
  let ending = new AbortController();

  const identity = {
    key: null as string | null,
    accountId: null as string | null,
    /** The host has activated the account in this epoch. */
    verified: false,
    stopped: false,
    /** Raised whenever an identity ends: whatever is under way then no longer counts. */
    epoch: 0,

    end(reason: CleanupReason): void {
      const former = identity.accountId;
      identity.epoch += 1;
      ending.abort(new Error('Catalog account changed'));
      ending = new AbortController();
      identity.accountId = null;
      identity.verified = false;
      ended(former, reason);
    },

    /** Answers whether another account, or none, is signed in now. */
    hasChanged(): boolean {
      const found = getKey() || null;
      const mark = found && sha256(found);
      if (mark === keyDigest) return false;
      identity.end('account-replaced');
      identity.key = found;
      keyDigest = mark;
      return true;
    },

    isCurrent(epoch: number): boolean {
      if (identity.stopped || epoch !== identity.epoch || !identity.key) return false;
      const found = getKey();
      return Boolean(found) && sha256(found!) === keyDigest;
    },

    guard(): Required<Guard> {
      const { epoch } = identity;
      return {
        signal: ending.signal,
        assertCurrent() {
          if (!identity.isCurrent(epoch)) throw new Error('Catalog account changed');
        },
      };
    },
  };
  return identity;
}
