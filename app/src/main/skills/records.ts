/** What the application remembers about the skills it brought, and about those that are switched off. */
import { existsSync, lstatSync } from 'node:fs';
import { record } from '@agent-vantle/contract/reading';
import { readJson } from '../programs/json-file';
import { type Changes, contentDigest, fingerprint, holdsSkill } from './disk';
import { NAME_RE } from './names';

/** A shipped skill as it was copied into the skills folder. */
export interface ShippedCopy {
  fingerprint: string;
  installedAt: string;
  /** Missing in records of earlier versions. */
  digest?: string;
}

export type Manifest = Map<string, ShippedCopy>;

export interface Leftover {
  name: string;
  path: string;
  at: string;
}

export interface SkillsState {
  disabled: string[];
  disabledClusters: string[];
  forcedClusters: string[];
  gated: string[];
  leftovers: Leftover[];
}

/** The copy is as it was brought here: nobody's work is lost with it. A link leads to something of the person's. */
export function untouched(folder: string, name: string, manifest: Manifest): boolean {
  const entry = manifest.get(name);
  if (!entry || !holdsSkill(folder) || lstatSync(folder).isSymbolicLink()) return false;
  return fingerprint(folder) === entry.fingerprint && (!entry.digest || contentDigest(folder) === entry.digest);
}

const MAX_LEFTOVERS = 32;

const names = (value: unknown): string[] => (Array.isArray(value) ? value.filter((name) => typeof name === 'string' && NAME_RE.test(name)) : []);

const leftovers = (value: unknown): Leftover[] =>
  (Array.isArray(value) ? value : [])
    .map(record)
    .flatMap(({ name, path, at }) => (typeof name === 'string' && typeof path === 'string' ? [{ name, path, at: typeof at === 'string' ? at : '' }] : []))
    .slice(-MAX_LEFTOVERS);

export function createRecords({ changes, stateFile }: { changes: Changes; stateFile: string }) {
  const write = (file: string, value: unknown) => {
    changes.write(file, JSON.stringify(value, null, 2), { keepDamaged: existsSync(file) && readJson(file) === undefined });
  };

  function readManifest(file: string): Manifest {
    const entries = Object.entries(record(readJson(file))).map(([name, value]) => [name, record(value)] as const);
    return new Map(entries.filter(([, { fingerprint }]) => typeof fingerprint === 'string') as unknown as [string, ShippedCopy][]);
  }

  function readState(): SkillsState {
    const stored = record(readJson(stateFile));
    return {
      disabled: names(stored.disabled),
      disabledClusters: names(stored.disabledClusters),
      forcedClusters: names(stored.forcedClusters),
      gated: names(stored.gated),
      leftovers: leftovers(stored.leftovers),
    };
  }

  return {
    readManifest,
    writeManifest: (file: string, manifest: Manifest) => write(file, Object.fromEntries(manifest)),
    readState,
    /** Lays the patch over what is stored now. */
    writeState: (patch: Partial<SkillsState>) => write(stateFile, { ...readState(), ...patch }),
  };
}
