/** Downloads: over https only, and never used before their checksum was right. */
import { mkdirSync, mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, dirname, join } from 'node:path';
import { Readable } from 'node:stream';
import { fillFile, putInPlaceSync } from '@agent-vantle/system/files';
import { sha256OfFile } from '../../base/digest';
import { unpack } from './archive';
import type { Source } from './sources';

/**
 * Fetches a file or an archive and puts it in place only once its SHA-256 was right. Both go
 * through fetchSound, which learns the expected digest, downloads by way of open and hashes the
 * file on disk. Each gathers its result in a .part neighbour of the destination and removes that
 * at the end, after a failure too. Two fetches for one destination would share this neighbour, so
 * they have to run one after the other.
 */
export type Log = (line: string) => void;

interface Progress {
  /** Names the lines of progress; without it there are none. */
  label?: string;
  log?: Log;
}

export const UNREACHED = 'The download could not be reached. Check your internet connection, then try again.';

const MAX_REDIRECTS = 10;
const HEADERS = { 'user-agent': 'agent-vantle' };

const fileNameOf = (url: string) => basename(new URL(url).pathname);

export function createDownloads({ fetch: request = fetch }: { fetch?: typeof fetch } = {}) {
  async function open(address: string): Promise<Response> {
    let url = address;
    // Hops 0 to 10 allow the first request and ten redirects; an eleventh redirect ends in the
    // error below the loop.
    for (let hop = 0; hop <= MAX_REDIRECTS; hop += 1) {
      // Redirects are followed by hand so that this holds for each hop: one that leads to plain
      // http is refused before it is requested.
      if (new URL(url).protocol !== 'https:') throw new Error(`download refused, as it is not https: ${url}`);
      const response = await request(url, { headers: HEADERS, redirect: 'manual' }).catch(() => {
        throw new Error(UNREACHED);
      });
      if (response.status === 200 && response.body) return response;
      // The body of an answer that is not used is cancelled, so that it does not hold its
      // connection.
      await response.body?.cancel();
      const next = response.headers.get('location');
      if (response.status < 300 || response.status >= 400 || !next) throw new Error(`download failed ${response.status}: ${url}`);
      // The location may be relative: /v2/tool.zip is resolved against the address that was just
      // asked.
      url = new URL(next, url).href;
    }
    throw new Error(`download failed, as it is redirected without end: ${address}`);
  }

  /** Tells every ten percent, when the size is known. The content is the caller's to check. */
  async function download(url: string, dest: string, onPercent?: (percent: number) => void): Promise<string> {
    const response = await open(url);
    // A missing header is read as null and becomes 0, which turns the percentages off.
    const total = Number(response.headers.get('content-length'));
    let received = 0;
    let told = -1;
    const body = Readable.fromWeb(response.body as never);
    body.on('data', (chunk: Buffer) => {
      received += chunk.length;
      const percent = Math.floor((received / total) * 100);
      // Several chunks can end in the same percent: of 1000 bytes, 200 and 205 both give 20, which
      // is told once.
      if (!(total > 0) || percent === told || percent % 10 !== 0) return;
      told = percent;
      onPercent?.(percent);
    });
    await fillFile(dest, body);
    return dest;
  }

  async function digestFor(source: Source): Promise<string> {
    if ('sha256' in source) return source.sha256;
    const list = await (await open(source.checksums)).text();
    // A line such as "<digest> *tool.zip" splits into digest and name, with or without the star.
    // The name has to equal the last part of the file's address.
    const line = list.split('\n').find((entry) => entry.trim().split(/\s+\*?/)[1] === fileNameOf(source.url));
    return line?.trim().split(/\s+/)[0]?.toLowerCase() ?? '';
  }

  async function matches(source: Source, file: string, onPercent?: (percent: number) => void): Promise<boolean> {
    const expected = await digestFor(source);
    // Tested before the download, so a list without the file costs no transfer. Digests written
    // into a source must be lower case, as only those from a list are converted.
    if (!/^[0-9a-f]{64}$/.test(expected)) throw new Error(`there is no checksum for ${fileNameOf(source.url)}`);
    await download(source.url, file, onPercent);
    return (await sha256OfFile(file)) === expected;
  }

  async function fetchSound(source: Source, file: string, onPercent?: (percent: number) => void): Promise<void> {
    if (await matches(source, file, onPercent)) return;
    // A release may change between the request for its checksums and that for the file: then both are asked for once more.
    if ('checksums' in source && (await matches(source, file))) return;
    throw new Error('the download did not match its sha256');
  }

  const progress = ({ label, log }: Progress) => (label && log ? (percent: number) => log(`${label} ${percent}%`) : undefined);

  /** The file appears in its place whole and checked, or not at all. */
  async function fetchFile(source: Source, dest: string, told: Progress = {}): Promise<void> {
    mkdirSync(dirname(dest), { recursive: true });
    const part = `${dest}.part`;
    try {
      await fetchSound(source, part, progress(told));
      putInPlaceSync(part, dest);
    } finally {
      // After a success the part has already been moved; force lets its absence pass.
      rmSync(part, { force: true });
    }
  }

  /** So do an archive's entries. It is unpacked from a new and private folder, where nobody can swap it. */
  async function fetchArchive(source: Source, into: string, { strip, ...told }: Progress & { strip?: number } = {}): Promise<void> {
    const folder = mkdtempSync(join(tmpdir(), 'av-download-'));
    const part = `${into}.part`;
    try {
      // The archive keeps the name from its address, because unpack chooses the reader by the
      // ending .zip.
      const archive = join(folder, fileNameOf(source.url));
      await fetchSound(source, archive, progress(told));
      // Remains of an interrupted run have to go first: the ZIP reader creates its files with a
      // flag that refuses existing ones.
      rmSync(part, { recursive: true, force: true });
      await unpack(archive, part, { strip });
      mkdirSync(into, { recursive: true });
      // Replacement goes by top-level entry, so whatever else is in the destination stays.
      for (const entry of readdirSync(part)) {
        rmSync(join(into, entry), { recursive: true, force: true });
        putInPlaceSync(join(part, entry), join(into, entry));
      }
    } finally {
      for (const left of [folder, part]) rmSync(left, { recursive: true, force: true });
    }
  }

  return { download, fetchArchive, fetchFile };
}

export type Downloads = ReturnType<typeof createDownloads>;
