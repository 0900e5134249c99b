/** Runs the local speech recogniser on one recording. */
import { spawn } from 'node:child_process';
import { existsSync } from 'node:fs';
import { mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { availableParallelism } from 'node:os';
import { dirname, join } from 'node:path';
import type { Orphans } from '../orphans';
import { cancelled, stopIfCancelled } from './models';

export const LANGUAGES: readonly string[] = ['auto', 'en', 'ar', 'fr', 'es', 'de', 'pt', 'hi', 'zh'];

const LONGEST_MS = 180_000;
const MOST_THREADS = 4;
/**
 * Used twice: given to the program as `-nth`, and applied again to its result in `textOf`.
 */
const NO_SPEECH = 0.6;

export interface RecogniserOptions {
  binary: string;
  /** Recordings lie here while they are read. */
  temp: string;
  vadModel?: string;
  adopt: Orphans['adopt'];
  limitMs?: number;
}

export interface Spoken {
  text: string;
  latencyMs: number;
}

export interface SpeechRecogniser {
  /** Without it nobody can tell beforehand that the program is missing. */
  binary?: string;
  transcribe(request: { wav: Uint8Array; model: string; language?: string; signal?: AbortSignal }): Promise<Spoken>;
}

interface Segment {
  text?: unknown;
  no_speech_prob?: unknown;
}

export function textOf(output: { transcription?: Segment[] | null }): string {
  return (output.transcription ?? [])
    .filter(({ no_speech_prob }) => !(typeof no_speech_prob === 'number' && no_speech_prob >= NO_SPEECH))
    .map(({ text }) => (typeof text === 'string' ? text : ''))
    .join('')
    .trim();
}

export function createRecogniser({ binary, temp, vadModel, adopt, limitMs = LONGEST_MS }: RecogniserOptions): SpeechRecogniser {
  function argumentsFor(model: string, wav: string, language: string, output: string): string[] {
    // Leaves one core free but takes at least one thread and at most four: 8 cores give 4, 2 give
    // 1, and 1 gives 1.
    const threads = Math.min(MOST_THREADS, Math.max(1, availableParallelism() - 1));
    const usesGpu = process.platform === 'darwin' && process.arch === 'arm64';
    return [
      ...['-m', model, '-f', wav, '-l', language, '-t', String(threads)],
      ...(usesGpu ? [] : ['-ng']),
      ...['-nt', '-ojf', '-of', output, '-sns', '-nth', String(NO_SPEECH)],
      ...(vadModel ? ['--vad', '-vm', vadModel] : []),
    ];
  }

  function run(args: string[], signal?: AbortSignal): Promise<void> {
    return new Promise((resolve, reject) => {
      const child = adopt(spawn(binary, args, { cwd: dirname(binary), windowsHide: true, stdio: ['ignore', 'ignore', 'pipe'] }), 'dictation');
      // Nobody reads stderr, but it must be drained: a full pipe would block the program, and
      // `close` waits for the stream to end.
      child.stderr.resume();
      let late = false;
      // Only asks the program to end. The promise settles at `close`, so the caller does not
      // remove the folder while the program still uses it.
      const end = () => child.kill();
      const timer = setTimeout(() => {
        late = true;
        end();
      }, limitMs);
      // May run twice, for instance when `close` follows `error`; the first call decides, as a
      // promise settles once.
      const settle = (error?: Error) => {
        clearTimeout(timer);
        signal?.removeEventListener('abort', end);
        if (error) reject(error);
        else resolve();
      };
      child.once('error', () => settle(new Error('Could not start local recognition. Reinstall the app and try again.')));
      // A kill normally leaves `code` null, so the two reasons for a kill are checked before the
      // code; otherwise a cancellation or a passed time limit would read as a failed
      // transcription.
      child.once('close', (code) => {
        if (signal?.aborted) settle(cancelled());
        else if (late) settle(new Error('Transcription took too long. Try a shorter recording or Tiny model.'));
        else settle(code === 0 ? undefined : new Error('Local transcription failed. Try a shorter recording or reinstall the model.'));
      });
      // A signal that is aborted already does not fire again, so a listener alone would let the
      // program run on until the time limit.
      if (signal?.aborted) end();
      else signal?.addEventListener('abort', end, { once: true });
    });
  }

  return {
    binary,
    async transcribe({ wav, model, language = 'auto', signal }) {
      if (!existsSync(binary)) throw new Error('The local speech engine is missing. Reinstall the app to restore dictation.');
      if (!LANGUAGES.includes(language)) throw new Error('Choose Automatic or one of the supported spoken languages.');
      await mkdir(temp, { recursive: true, mode: 0o700 });
      // One folder for each run holds both the audio and the result, so the single removal in
      // `finally` clears them after success, failure and cancellation alike.
      const folder = await mkdtemp(join(temp, 'recording-'));
      try {
        // The latency covers writing the audio and reading the result as well as the run itself.
        const startedAt = performance.now();
        const audio = join(folder, 'audio.wav');
        const output = join(folder, 'result');
        await writeFile(audio, wav, { mode: 0o600 });
        stopIfCancelled(signal);
        await run(argumentsFor(model, audio, language, output), signal);
        stopIfCancelled(signal);
        const text = textOf(JSON.parse(await readFile(`${output}.json`, 'utf8')));
        return { text, latencyMs: Math.round(performance.now() - startedAt) };
      } finally {
        await rm(folder, { recursive: true, force: true });
      }
    },
  };
}
