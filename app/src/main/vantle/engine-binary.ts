/** Finds the engine program that ships for this computer and proves that it is the whole, untouched file of this release. */
import { createHash } from 'node:crypto';
import { closeSync, mkdirSync, openSync, readFileSync, readSync, type Stats, statSync, writeFileSync } from 'node:fs';
import { dirname, join, resolve } from 'node:path';

export interface EngineManifest {
  platform: string;
  arch: string;
  engineLine: string;
  engineTag: string;
  bytes: number;
  sha256: string;
}

export interface EngineLocation {
  binary: string;
  dir: string;
  /** `<platform>-<arch>` */
  target: string;
}

export interface LocateOptions {
  resourcesDir: string;
  /** The application's root folder. */
  repoRoot: string;
  packaged: boolean;
  env?: NodeJS.ProcessEnv;
  platform?: string;
  arch?: string;
}

export interface VerifyOptions {
  binary: string;
  /** Line and tag that this release was built with. */
  expected?: { line: string; tag: string } | null;
  /** Remembers a full check, so that the next start can skip the hash. */
  cacheFile?: string | null;
  platform?: string;
  arch?: string;
}

/**
 * `cached: true` means that the hash was not computed this time, as the stored record matched.
 */
export type Verification = { ok: true; manifest: EngineManifest; cached: boolean } | { ok: false; reason: string };

const CHUNK = 1_048_576;

export const exeName = (platform: string = process.platform) => (platform === 'win32' ? 'vantle-engine.exe' : 'vantle-engine');

/**
 * Works out paths without touching the disk, so the result may name a file that is not there;
 * verify finds that out. With an override, the binary's own folder becomes `dir`, and verify looks
 * for the manifest there too.
 */
export function locate({
  resourcesDir,
  repoRoot,
  packaged,
  env = process.env,
  platform = process.platform,
  arch = process.arch,
}: LocateOptions): EngineLocation {
  const target = `${platform}-${arch}`;
  if (!packaged && env.VANTLE_ENGINE_BIN) {
    const binary = resolve(env.VANTLE_ENGINE_BIN);
    return { binary, dir: dirname(binary), target };
  }
  const dir = resolve(packaged ? resourcesDir : join(repoRoot, 'build'), 'engine-vantle', target);
  return { binary: join(dir, exeName(platform)), dir, target };
}

/**
 * Reads piece by piece, so memory stays at one chunk however large the file is. Throws where the
 * file can't be opened or read, which verify turns into a refusal.
 */
export function sha256File(path: string): string {
  const hash = createHash('sha256');
  const buffer = Buffer.allocUnsafe(CHUNK);
  const file = openSync(path, 'r');
  try {
    // The null position reads on from where the last read stopped, and 0 means the end. The buffer
    // starts with arbitrary memory and may be filled in part: 1,500,000 bytes come as 1,048,576
    // and 451,424, so just the filled part is hashed.
    for (let size = readSync(file, buffer, 0, CHUNK, null); size > 0; size = readSync(file, buffer, 0, CHUNK, null)) hash.update(buffer.subarray(0, size));
  } finally {
    closeSync(file);
  }
  return hash.digest('hex');
}

const refused = (reason: string): Verification => ({ ok: false, reason });

function attempt<T>(work: () => T): T | undefined {
  try {
    return work();
  } catch {
    // Whoever asks treats "unreadable" and "absent" alike.
    return undefined;
  }
}

/**
 * Goes from the cheap checks to the costly one: file, manifest, platform, release and size come
 * before the hash, and the first failure gives the reason. Without `expected`, line and tag are
 * not compared.
 */
export function verify({ binary, expected, cacheFile, platform = process.platform, arch = process.arch }: VerifyOptions): Verification {
  const stats: Stats | undefined = attempt(() => statSync(binary));
  if (!stats) return refused('The new engine is not installed with this copy of the app.');
  if (!stats.isFile()) return refused('The new engine file is damaged.');

  const manifest = attempt(() => JSON.parse(readFileSync(join(dirname(binary), 'manifest.json'), 'utf8')) as EngineManifest | null);
  // Covers an unreadable manifest, which gives undefined, and the valid JSON `null`, whose typeof
  // is `object`.
  if (typeof manifest !== 'object' || manifest === null) return refused('The new engine has no readable manifest.');
  if (manifest.platform !== platform || manifest.arch !== arch) {
    return refused(`The new engine was built for ${manifest.platform}-${manifest.arch}, not this computer.`);
  }
  if (expected && (manifest.engineLine !== expected.line || manifest.engineTag !== expected.tag)) {
    return refused('The new engine does not match this release.');
  }
  if (manifest.bytes !== stats.size) return refused('The new engine file is incomplete.');

  // A change of size, modification time or manifest hash makes the record differ and forces a full
  // check. 1,500,000 bytes dated 1000 seconds give `1500000:1000000:` and then the hash.
  const record = `${stats.size}:${Math.round(stats.mtimeMs)}:${manifest.sha256}`;
  if (cacheFile && attempt(() => readFileSync(cacheFile, 'utf8')) === record) return { ok: true, manifest, cached: true };

  const digest = attempt(() => sha256File(binary));
  if (!digest || digest !== manifest.sha256) return refused('The new engine file does not match its manifest.');
  if (cacheFile) {
    // Reached after the hash has matched, so a refused file leaves no record. A failed write
    // doesn't spoil the result; the next start may just have to hash again.
    attempt(() => {
      mkdirSync(dirname(cacheFile), { recursive: true, mode: 0o700 });
      writeFileSync(cacheFile, record, { mode: 0o600 });
    });
  }
  return { ok: true, manifest, cached: false };
}
