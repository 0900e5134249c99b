/** The settings store: `config.json`, read anew at every use, written as a patch over what is on disk. */
import { accessSync, constants, copyFileSync, mkdirSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import type { AppConfig, SettingsDamage } from '@agent-vantle/contract';
import { isRecord } from '@agent-vantle/contract/reading';
import { readKept, writeKept } from '../base/atomic-file';
import type { SecureKeys } from './secure-keys';

export const SCHEMA_VERSION = 1;

const DEFAULTS: AppConfig = {
  schemaVersion: SCHEMA_VERSION,
  provider: null,
  model: null,
  updateCheck: 'prompt',
  hideThinking: true,
  notifications: true,
  appearance: 'system',
  usageNoticesSeen: [],
  account: null,
};

/** One step for each stored version: the record of version n becomes that of n + 1. */
const MIGRATIONS: Record<number, (record: Record<string, unknown>) => Record<string, unknown>> = {
  0: (record) => record,
};

export function homeFolder(env: NodeJS.ProcessEnv = process.env): string {
  return env.AV_HOME || join(homedir(), '.agent-vantle');
}

/** One sentence when the application can't keep anything in its folder, so that it can't work at all. */
export function homeProblem(home: string): string | null {
  try {
    mkdirSync(home, { recursive: true, mode: 0o700 });
    accessSync(home, constants.W_OK);
    return null;
  } catch (error) {
    const { code = 'unknown' } = error as NodeJS.ErrnoException;
    return `Agent Vantle can't write to its folder ${home} (${code}). Make room there or make that folder writable, or name another one in the environment variable AV_HOME.`;
  }
}

export function maskKey(key: string | null | undefined): string {
  if (!key) return '';
  return key.length <= 10 ? '****' : `${key.slice(0, 6)}...${key.slice(-4)}`;
}

export type Config = ReturnType<typeof createConfig>;

export function createConfig({ home, keys }: { home: string; keys: SecureKeys }) {
  const file = join(home, 'config.json');
  const keyDir = join(home, 'keys');

  let damage: SettingsDamage | null = null;

  /** What is missing reads as the defaults; a damaged file as its last good copy. */
  function parse() {
    const stored = readKept(file, (given) => (isRecord(given) ? given : null));
    if (stored.isDamaged) damage = stored.value ? 'restored' : 'lost';
    return stored;
  }

  function migrate(record: Record<string, unknown>): Record<string, unknown> {
    const stored = record.schemaVersion;
    const from = Number.isInteger(stored) && (stored as number) >= 0 ? (stored as number) : 0;
    if (from >= SCHEMA_VERSION) return record;
    let next = record;
    for (let version = from; version < SCHEMA_VERSION; version += 1) next = { ...(MIGRATIONS[version]?.(next) ?? next), schemaVersion: version + 1 };
    try {
      copyFileSync(file, `${file}.bak-${from}-${Date.now()}`);
      writeKept(file, JSON.stringify(next, null, 2));
    } catch {
      // The migrated record serves this run; the next start migrates again.
    }
    return next;
  }

  const complete = (record: Record<string, unknown> | null): AppConfig => ({ ...structuredClone(DEFAULTS), ...(record && migrate(record)) });

  function read(): AppConfig {
    mkdirSync(keyDir, { recursive: true, mode: 0o700 });
    return complete(parse().value);
  }

  function write(patch: Partial<AppConfig>): AppConfig {
    mkdirSync(keyDir, { recursive: true, mode: 0o700 });
    // Read once: a file that was busy for a moment must be set aside, not overwritten with the defaults.
    const { value, isDamaged } = parse();
    const current = complete(value);
    const next = { ...current, ...patch, schemaVersion: Math.max(current.schemaVersion, SCHEMA_VERSION) };
    writeKept(file, JSON.stringify(next, null, 2), { keepDamaged: isDamaged });
    return next;
  }

  return {
    HOME: home,
    CONFIG_FILE: file,
    KEY_DIR: keyDir,
    read,
    write,
    /** Once for each time that the settings file was found damaged. */
    takeDamage(): SettingsDamage | null {
      const found = damage;
      damage = null;
      return found;
    },
    saveKey: keys.writeKey,
    readKey: keys.readKey,
    hasKey: (id: string) => keys.readKey(id) !== null,
    deleteKey: keys.deleteKey,
    maskKey,
  };
}
