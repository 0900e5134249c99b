/** Which signed-in account made each chat, so that accounts sharing a computer see only their own. */
import { createHash } from 'node:crypto';
import { createStateFile } from './state-file';

export interface Owners {
  /** The key of the account that is signed in now. */
  current(): string;
  ownerOf(chat: string): string | null;
  /** False only for a chat that is recorded for another account. */
  mine(chat: string): boolean;
  set(chat: string, owner?: string): void;
  /** Gives chats from before owners were recorded to the current account; works once ever. */
  claimLegacy(chats: string[]): void;
  reset(): void;
}

interface OwnersFile {
  version: 1;
  legacyClaimed: boolean;
  owners: Record<string, string>;
}

function parse(stored: unknown): OwnersFile | null {
  if (!stored || typeof stored !== 'object' || Array.isArray(stored)) return null;
  const { legacyClaimed, owners = {} } = stored as Partial<OwnersFile>;
  if (!owners || typeof owners !== 'object' || Array.isArray(owners)) return null;
  return { version: 1, legacyClaimed: legacyClaimed === true, owners };
}

export function createOwners(file: string, account: () => { email?: string | null } | null | undefined): Owners {
  const stored = createStateFile<OwnersFile>(file, { parse, empty: () => ({ version: 1, legacyClaimed: false, owners: {} }) });

  function current(): string {
    const email = account()?.email?.trim().toLowerCase();
    return email ? `acct:${createHash('sha256').update(email).digest('hex').slice(0, 16)}` : 'local';
  }

  function ownerOf(chat: string): string | null {
    const { owners } = stored.read();
    return Object.hasOwn(owners, chat) ? (owners[chat] as string) : null;
  }

  return {
    current,
    ownerOf,
    mine(chat) {
      const owner = ownerOf(chat);
      return owner === null || owner === current();
    },
    set(chat, owner = current()) {
      stored.read().owners[chat] = owner;
      stored.save();
    },
    claimLegacy(chats) {
      const record = stored.read();
      if (record.legacyClaimed) return;
      for (const chat of chats) if (ownerOf(chat) === null) record.owners[chat] = current();
      record.legacyClaimed = true;
      stored.save();
    },
    reset: stored.reset,
  };
}
