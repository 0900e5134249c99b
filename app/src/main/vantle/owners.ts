/** Which signed-in account made each chat, so that accounts sharing a computer see only their own. */

import { isRecord } from '@agent-vantle/contract/reading';
import { sha256 } from '../../base/digest';
import { createStateFile } from './state-file';

export interface Owners {
  /** The key of the account that is signed in now. */
  current(): string;
  /** By its access key an account is known again when the settings that name it are lost. */
  identifyBy(accessKey: () => string): void;
  ownerOf(chat: string): string | null;
  /** False only for a chat that is recorded for another account. */
  mine(chat: string): boolean;
  set(chat: string, owner?: string): void;
  /** Gives chats from before owners were recorded to the current account; works once ever. */
  claimLegacy(chats: string[]): void;
  readonly legacyClaimed: boolean;
  forget(chat: string): void;
  reset(): void;
}

interface OwnersFile {
  version: 1;
  legacyClaimed: boolean;
  owners: Record<string, string>;
  /** Digest of an access key to the account it belongs to. */
  accounts: Record<string, string>;
}

const digest = (text: string) => sha256(text).slice(0, 16);
const isTable = (value: unknown): value is Record<string, string> => isRecord(value);

function parse(stored: unknown): OwnersFile | null {
  if (!isTable(stored)) return null;
  const { legacyClaimed, owners = {}, accounts } = stored as Partial<OwnersFile>;
  if (!isTable(owners)) return null;
  return { version: 1, legacyClaimed: legacyClaimed === true, owners, accounts: isTable(accounts) ? accounts : {} };
}

export function createOwners(file: string, account: () => { email?: string | null } | null | undefined): Owners {
  const stored = createStateFile<OwnersFile>(file, { parse, empty: () => ({ version: 1, legacyClaimed: false, owners: {}, accounts: {} }) });
  let accessKey = () => '';
  let learnt = '';

  /** Once for each account that signs in. */
  function learn(owner: string): void {
    if (learnt === owner) return;
    learnt = owner;
    const key = accessKey();
    const { accounts } = stored.read();
    if (!key || accounts[digest(key)] === owner) return;
    accounts[digest(key)] = owner;
    stored.save();
  }

  function current(): string {
    const email = account()?.email?.trim().toLowerCase();
    if (email) {
      const owner = `acct:${digest(email)}`;
      learn(owner);
      return owner;
    }
    learnt = '';
    const key = accessKey();
    return (key && stored.read().accounts[digest(key)]) || 'local';
  }

  function ownerOf(chat: string): string | null {
    const { owners } = stored.read();
    return Object.hasOwn(owners, chat) ? (owners[chat] as string) : null;
  }

  return {
    current,
    identifyBy(read) {
      accessKey = read;
      learnt = '';
    },
    get legacyClaimed() {
      return stored.read().legacyClaimed;
    },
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
    forget(chat) {
      delete stored.read().owners[chat];
      stored.save();
    },
    reset: stored.reset,
  };
}
