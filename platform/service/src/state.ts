/** Everything the service remembers, in one file of its data folder. */
import { readFileSync, renameSync } from 'node:fs';
import { saveJson } from './saved';

export interface ModelUse {
  percent: number;
  requests: number;
}

/** What an account has done this month; the fixed facts about it stand in `accounts.ts`. */
export interface AccountState {
  month: string;
  /** Percent of the allowance. */
  used: number;
  models: Record<string, ModelUse>;
  daily: Record<string, number>;
  /** When each threshold was passed, so that its notice keeps one date. */
  reached: Record<string, string>;
  memory: string;
  bannerDismissed: boolean;
  /** Pictures made this month. */
  images?: number;
  /** Fields that replace those of the usage answer. */
  usage: Record<string, unknown>;
}

export interface KeyRecord {
  account: string;
  revoked: boolean;
  issuedAt: string;
}

export interface ServiceState {
  accounts: Record<string, AccountState>;
  /** By the key's SHA-256; the key itself is kept nowhere. */
  keys: Record<string, KeyRecord>;
  announcements: unknown[];
  reports: { at: string; account: string; report: unknown }[];
  ledger: number;
}

export interface Store {
  state: ServiceState;
  save(): void;
}

export function openStore(file: string): Store {
  let state: ServiceState = { accounts: {}, keys: {}, announcements: [], reports: [], ledger: 0 };
  try {
    state = { ...state, ...(JSON.parse(readFileSync(file, 'utf8')) as ServiceState) };
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') {
      renameSync(file, `${file}.damaged-${Date.now()}`);
      console.error(`The service's data could not be read and was set aside: ${(error as Error).message}`);
    }
  }
  return {
    state,
    save: () => saveJson(file, state),
  };
}
