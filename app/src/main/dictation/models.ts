/** The speech models, and the folder that holds them: a file counts only when it is the published one to the last byte. */

import { createHash } from 'node:crypto';
import { type BigIntStats, statSync } from 'node:fs';
import { mkdir, open, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { putInPlace } from '@agent-vantle/system/files';
import { sha256OfFile } from '../../base/digest';

export interface SpeechModel {
  file: string;
  bytes: number;
  sha256: string;
  /** Where it is downloaded from; without it, the published models' address. */
  url?: string;
}

export type SpeechModels = Readonly<Record<string, SpeechModel>>;

export interface ModelProgress {
  state: 'checking' | 'downloading' | 'ready';
  received: number;
  total: number;
}

/** One revision for good, so that what lies there never changes. */
const SOURCE = 'https://huggingface.co/ggerganov/whisper.cpp/resolve/5359861c739e955e79d9a303bcbc70fb988958b1/';

export const MODELS: SpeechModels = Object.freeze({
  small: {
    file: 'ggml-small-q5_1.bin',
    bytes: 190_085_487,
    sha256: 'ae85e4a935d7a567bd102fe55afc16bb595bdb618e11b2fc7591bc08120411bb',
  },
  turbo: {
    file: 'ggml-large-v3-turbo-q5_0.bin',
    bytes: 574_041_195,
    sha256: '394221709cd5ad1f40c46e6031ca61bce88931e6e088c188294c6d5a55ffa7e2',
  },
  tiny: {
    file: 'ggml-tiny-q5_1.bin',
    bytes: 32_152_673,
    sha256: '818710568da3ca15689e31a743197b520007872ff9576237bda97bd1b469c3d7',
  },
  base: {
    file: 'ggml-base-q5_1.bin',
    bytes: 59_707_625,
    sha256: '422f1ae452ade6f30a004d7e5c6a43195e4433bc370bf23fac9cc591f01a8898',
  },
});

const DOWNLOAD_MS = 600_000;
const TELL_MS = 100;
const REMEMBERED = 8;

/** Files that were read in full and found sound, with what would change if somebody touched them. */
const sound = new Map<string, string>();

const signatureOf = ({ dev, ino, size, mtimeNs, ctimeNs }: BigIntStats, { sha256 }: SpeechModel) => [dev, ino, size, mtimeNs, ctimeNs, sha256].join(':');

export const cancelled = () => new DOMException('Cancelled', 'AbortError');

export function stopIfCancelled(signal?: AbortSignal): void {
  if (signal?.aborted) throw cancelled();
}

/** Whoever has the large model gets it. */
export function defaultModel(folder: string): string {
  const { file, bytes } = MODELS.turbo!;
  return statSync(join(folder, file), { throwIfNoEntry: false })?.size === bytes ? 'turbo' : 'small';
}

async function valid(path: string, model: SpeechModel): Promise<boolean> {
  try {
    const before = await stat(path, { bigint: true });
    const signature = signatureOf(before, model);
    const isWhole = before.isFile() && before.size === BigInt(model.bytes);
    if (isWhole && sound.get(path) === signature) return true;
    sound.delete(path);
    if (!isWhole) return false;
    if ((await sha256OfFile(path)) !== model.sha256) return false;
    // It may have changed while it was read.
    if (signatureOf(await stat(path, { bigint: true }), model) !== signature) return false;
    if (sound.size >= REMEMBERED) sound.delete(sound.keys().next().value as string);
    sound.set(path, signature);
    return true;
  } catch {
    // Missing or unreadable: a download follows.
    sound.delete(path);
    return false;
  }
}

export interface ModelOptions {
  signal?: AbortSignal;
  progress?: (progress: ModelProgress) => void;
  fetcher?: typeof fetch;
  models?: SpeechModels;
}

/** The path of the model's file, which is downloaded when it is not there. */
export async function ensureModel(folder: string, name: string, options: ModelOptions = {}): Promise<string> {
  const { signal, progress = () => {}, models = MODELS } = options;
  const model = Object.hasOwn(models, name) ? models[name] : undefined;
  if (!model) throw new Error('Choose one of the available dictation models.');
  await mkdir(folder, { recursive: true });
  progress({ state: 'checking', received: 0, total: model.bytes });
  const path = join(folder, model.file);
  const isThere = await valid(path, model);
  stopIfCancelled(signal);
  if (!isThere) await download(path, model, options);
  return path;
}

async function download(path: string, model: SpeechModel, { signal, progress = () => {}, fetcher = fetch }: ModelOptions): Promise<void> {
  const limit = AbortSignal.timeout(DOWNLOAD_MS);
  const answer = await fetcher(model.url ?? SOURCE + model.file, { signal: signal ? AbortSignal.any([signal, limit]) : limit });
  if (!answer.ok || !answer.body) {
    await answer.body?.cancel();
    throw new Error('Model download failed. Check your connection and try again.');
  }
  const partial = `${path}.partial`;
  const file = await open(partial, 'w', 0o600);
  try {
    const hash = createHash('sha256');
    let received = 0;
    let toldAt = 0;
    for await (const piece of answer.body as unknown as AsyncIterable<Uint8Array>) {
      stopIfCancelled(signal);
      received += piece.length;
      if (received > model.bytes) throw new Error('Model download size did not match. Please retry.');
      hash.update(piece);
      await file.writeFile(piece);
      if (Date.now() - toldAt <= TELL_MS) continue;
      toldAt = Date.now();
      progress({ state: 'downloading', received, total: model.bytes });
    }
    if (received !== model.bytes || hash.digest('hex') !== model.sha256) throw new Error('Model integrity check failed. Please retry the download.');
    await file.close();
    stopIfCancelled(signal);
    await putInPlace(partial, path);
    progress({ state: 'ready', received, total: model.bytes });
  } finally {
    await file.close().catch(() => undefined); // it is closed already where all went well
    await rm(partial, { force: true });
  }
}
