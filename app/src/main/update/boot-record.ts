/** Counts the starts that did not get anywhere since the last update, so that a version which can't start is not the last word. */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { writeAtomic } from '../../base/atomic-file';

export interface BootRecord {
  /** The version that last started. */
  version: string | null;
  /** The one that ran when the last update was installed. */
  previousVersion: string | null;
  /** Starts since the last one that got the agent up. */
  failures: number;
  lastError: string | null;
  /** What the last restart was installing. */
  pendingUpdate: string | null;
  /** An installation that did not take, until the person has been told. */
  failedUpdate: string | null;
  /** Taken back because it could not start: nobody gets it again unasked. */
  undoneUpdate: string | null;
}

export interface Offer {
  version: string;
  url: string;
  failures: number;
}

export const MAX_FAILURES = 3;
const MOST_COUNTED = 99;
const VERSION = /^\d+\.\d+\.\d+(?:-[A-Za-z0-9.]+)?$/;
const KIND = /^[a-z-]{1,24}$/;

export const EMPTY: BootRecord = {
  version: null,
  previousVersion: null,
  failures: 0,
  lastError: null,
  pendingUpdate: null,
  failedUpdate: null,
  undoneUpdate: null,
};

const versionOf = (value: unknown): string | null => (typeof value === 'string' && VERSION.test(value) ? value : null);

export function normalise(value: unknown): BootRecord {
  const record = (value ?? {}) as Partial<Record<keyof BootRecord, unknown>>;
  const { failures, lastError } = record;
  return {
    version: versionOf(record.version),
    previousVersion: versionOf(record.previousVersion),
    failures: Number.isInteger(failures) && (failures as number) >= 0 ? Math.min(failures as number, MOST_COUNTED) : 0,
    lastError: typeof lastError === 'string' && KIND.test(lastError) ? lastError : null,
    pendingUpdate: versionOf(record.pendingUpdate),
    failedUpdate: versionOf(record.failedUpdate),
    undoneUpdate: versionOf(record.undoneUpdate),
  };
}

export function afterStart(record: BootRecord, running: string): BootRecord {
  const version = versionOf(running);
  if (!version) return record;
  const { pendingUpdate: pending } = record;
  const missed = pending !== null && pending !== version;
  const failedUpdate = pending === null ? record.failedUpdate : missed ? pending : null;
  const failures = missed || record.version !== version ? 1 : Math.min(record.failures + 1, MOST_COUNTED);
  return { ...record, pendingUpdate: null, failedUpdate, version, failures };
}

export const afterSuccess = (record: BootRecord, running: string): BootRecord => ({
  ...record,
  version: versionOf(running) ?? record.version,
  failures: 0,
  lastError: null,
});

export const afterInstall = (record: BootRecord, from: string, to: string): BootRecord => ({
  ...EMPTY,
  version: versionOf(to) ?? record.version,
  previousVersion: versionOf(from) ?? record.previousVersion,
  pendingUpdate: versionOf(to),
});

/** The version before runs again, and has nothing of its own to go back to. */
const afterUndo = (record: BootRecord): BootRecord => ({
  ...EMPTY,
  version: record.previousVersion,
  failedUpdate: record.version,
  undoneUpdate: record.version,
});

export interface BootRecordOptions {
  home: string;
  /** Address of the service's downloads. */
  downloads: string;
  platform?: NodeJS.Platform;
}

export type BootRecords = ReturnType<typeof createBootRecords>;

export function createBootRecords({ home, downloads, platform = process.platform }: BootRecordOptions) {
  const file = join(home, 'logs', 'update-recovery.json');

  function read(): BootRecord {
    try {
      return normalise(JSON.parse(readFileSync(file, 'utf8')));
    } catch {
      // Missing or damaged: nothing is known of earlier starts.
      return EMPTY;
    }
  }

  function change(step: (record: BootRecord) => BootRecord): BootRecord {
    const next = normalise(step(read()));
    try {
      writeAtomic(file, JSON.stringify(next, null, 2));
    } catch {
      // A full disk must not keep the program from starting.
    }
    return next;
  }

  /** The installers of other systems have names of their own: there the page helps. */
  const installerUrl = (version: string) => (platform === 'win32' ? `${downloads}/${encodeURIComponent(`Agent Vantle-Setup-${version}.exe`)}` : downloads);

  return {
    read,
    started: (running: string) => change((record) => afterStart(record, running)),
    succeeded: (running: string) => change((record) => afterSuccess(record, running)),
    installing: (from: string, to: string) => change((record) => afterInstall(record, from, to)),
    undone: () => change(afterUndo),
    failed: (kind: string) => change((record) => ({ ...record, lastError: kind })),
    clearFailedUpdate: () => change((record) => ({ ...record, failedUpdate: null })),
    /** The version that worked, once this one has failed to start often enough. */
    offer(running: string): Offer | null {
      const { failures, previousVersion, version } = read();
      if (failures < MAX_FAILURES || !previousVersion || previousVersion === (versionOf(running) ?? version)) return null;
      return { version: previousVersion, url: installerUrl(previousVersion), failures };
    },
  };
}

export const offerSentence = (offer: Offer | null): string =>
  offer
    ? `Agent Vantle has failed to start ${offer.failures} times since it updated. You can reinstall the version that worked, ${offer.version}, from ${offer.url}.`
    : '';
