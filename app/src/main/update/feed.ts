/** The service's update feed. What it names is run later, so nothing counts that the release key has not signed. */
import { createHash, createPublicKey, verify } from 'node:crypto';
import { createReadStream, createWriteStream } from 'node:fs';
import { mkdir, rm } from 'node:fs/promises';
import { dirname } from 'node:path';
import { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { putInPlace } from '@agent-vantle/system/files';
import semver from 'semver';

export interface Release {
  version: string;
  /** "linux-x64" and the like. */
  system: string;
  /** The file's name beside the feed. */
  file: string;
  /**
   * The exact length in bytes; download stops reading beyond it and refuses a file that falls
   * short.
   */
  size: number;
  /** Base64. */
  sha512: string;
}

export interface FeedOptions {
  /** Address of the feed's folder. */
  address: string;
  /** Public part of the release key: Base64 of its DER form. */
  key: string;
  running: string;
  fetch: typeof fetch;
  system?: string;
}

export type Feed = ReturnType<typeof createFeed>;

/**
 * Limits the request for the feed document only; the download of the file itself is not given this
 * signal.
 */
const ANSWER_MS = 15_000;

/**
 * Checks the shape before any field is used. The pattern for file admits no slash and no leading
 * dot, so the name stays within the feed's folder when it is joined to the address.
 */
const isRelease = (value: unknown): value is Release => {
  const { version, system, file, size, sha512 } = (value ?? {}) as Partial<Release>;
  return (
    semver.valid(version) !== null && typeof system === 'string' && /^\w[\w.-]*$/.test(file ?? '') && Number.isSafeInteger(size) && typeof sha512 === 'string'
  );
};

/**
 * Streams the file through the hash, so a large installer is not held in memory. A file that can't
 * be read gives null, which equals no checksum.
 */
async function digestOf(file: string): Promise<string | null> {
  const hash = createHash('sha512');
  try {
    await pipeline(createReadStream(file), hash);
    return hash.digest('base64');
  } catch {
    // Not there yet.
    return null;
  }
}

export function createFeed({ address, key, running, fetch: send, system = `${process.platform}-${process.arch}` }: FeedOptions) {
  async function get(name: string, init?: RequestInit): Promise<Response> {
    const response = await send(`${address}/${name}`, init);
    // Looks at the final address as well, because fetch follows redirects: an https feed that
    // leads to plain http is refused before its body is read.
    if (![address, response.url || address].every((url) => url.startsWith('https://'))) throw new Error('Updates come over https only.');
    return response;
  }

  function check(text: unknown, signature: unknown): Release {
    // The signature covers the exact text, so it is verified on the string as received and only
    // then parsed. Parsing and writing it out again could change the bytes.
    const signed =
      typeof text === 'string' &&
      typeof signature === 'string' &&
      key !== '' &&
      verify(null, Buffer.from(text), createPublicKey({ key: Buffer.from(key, 'base64'), format: 'der', type: 'spki' }), Buffer.from(signature, 'base64'));
    const release: unknown = signed ? JSON.parse(text) : null;
    // An unsigned text arrives here as null and fails isRelease. The system is compared too, so a
    // validly signed release for another platform is refused with the same error.
    if (!isRelease(release) || release.system !== system) throw new Error('The signature of the update feed is not valid.');
    return release;
  }

  return {
    /** The newest release, when it is newer than the running program. */
    async newer(): Promise<Release | null> {
      const response = await get(`release-${system}.json`, { signal: AbortSignal.timeout(ANSWER_MS) });
      // No feed for this system means there is nothing to offer, which is not a failure.
      if (response.status === 404) return null;
      if (!response.ok) throw new Error(`The update server answered with an error (network status ${response.status}).`);
      const { release: text, signature } = (await response.json()) as { release?: unknown; signature?: unknown };
      const release = check(text, signature);
      // The same or an older version gives null, so a feed that lags behind never causes a
      // downgrade.
      return semver.gt(release.version, running) ? release : null;
    },

    /** Resolves once the whole file lies there and matches its checksum. */
    async download({ file, size, sha512 }: Release, target: string, onPercent: (percent: number) => void): Promise<void> {
      // Left over from a run that ended before it was installed.
      if ((await digestOf(target)) === sha512) return;
      // Written under a name of its own, so that unchecked bytes don't lie where the installer
      // looks for the finished file.
      const part = `${target}.part`;
      await mkdir(dirname(target), { recursive: true });
      const response = await get(file);
      if (!response.ok || !response.body) throw new Error(`The update server did not give the file (network status ${response.status}).`);
      const hash = createHash('sha512');
      let received = 0;
      try {
        await pipeline(
          Readable.fromWeb(response.body as never),
          async function* (chunks: AsyncIterable<Uint8Array>) {
            for await (const chunk of chunks) {
              received += chunk.length;
              // The chunk that goes over is dropped, but it has been counted: with size 100 and
              // two chunks of 60, 60 bytes are written, received is 120, and the comparison below
              // fails.
              if (received > size) break;
              hash.update(chunk);
              onPercent((received / size) * 100);
              yield chunk;
            }
          },
          createWriteStream(part, { mode: 0o700 }),
        );
        // Must come after the pipeline has ended and before the file is put in place; the digest
        // can be taken only once.
        if (received !== size || hash.digest('base64') !== sha512) throw new Error('The sha512 checksum of the update does not match.');
        await putInPlace(part, target);
      } catch (error) {
        // Also reached when the pipeline breaks off, possibly before the part file exists, hence
        // force. The caller still gets the first error.
        await rm(part, { force: true, maxRetries: 3 });
        throw error;
      }
    },
  };
}
