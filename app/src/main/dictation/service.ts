/** Turns recordings into text on this computer, one operation at a time. */
import { existsSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import type { Orphans } from '../orphans';
import { ensureModel, type ModelProgress, type SpeechModels, stopIfCancelled } from './models';
import { createRecogniser, type SpeechRecogniser, type Spoken } from './recogniser';
import { validateAudio } from './recording';

type Progress = (progress: ModelProgress) => void;

export interface DictationOptions {
  home: string;
  /** The recogniser's program lies in its `whisper` folder. */
  resources: string;
  adopt: Orphans['adopt'];
  models?: SpeechModels;
  recogniser?: SpeechRecogniser;
  modelInstaller?: typeof ensureModel;
}

export type Dictation = ReturnType<typeof createDictationService>;

export const programFolder = (resources: string) => join(resources, 'whisper', `${process.platform}-${process.arch}`);
export const modelsFolder = (home: string) => join(home, 'dictation', 'models');

export function createDictationService({ home, resources, adopt, models, modelInstaller = ensureModel, ...given }: DictationOptions) {
  const temp = join(home, 'dictation', 'recordings');
  const program = programFolder(resources);
  const recogniser =
    given.recogniser ??
    createRecogniser({
      binary: join(program, process.platform === 'win32' ? 'whisper-cli.exe' : 'whisper-cli'),
      vadModel: join(program, 'ggml-silero-v6.2.0.bin'),
      temp,
      adopt,
    });
  let running: AbortController | null = null;
  let settled: Promise<unknown> = Promise.resolve();

  // What a run that ended abruptly has left.
  rmSync(temp, { recursive: true, force: true });

  function run<T>(name: string, progress: Progress, work: (model: string, signal: AbortSignal) => T | Promise<T>): Promise<T> {
    if (running) return Promise.reject(new Error('Dictation is busy. Cancel or wait for the current operation.'));
    const handle = new AbortController();
    const { signal } = handle;
    running = handle;
    const operation = (async () => {
      try {
        const model = await modelInstaller(modelsFolder(home), name, { signal, progress, models });
        stopIfCancelled(signal);
        return await work(model, signal);
      } finally {
        running = null;
      }
    })();
    settled = operation.catch(() => undefined); // the caller hears of it
    return operation;
  }

  return {
    async prepare(model: string, progress: Progress): Promise<{ ok: true }> {
      if (recogniser.binary && !existsSync(recogniser.binary)) {
        throw new Error('Dictation is not available in this installation: the local speech engine is missing. Reinstall the app to restore it.');
      }
      return run(model, progress, () => ({ ok: true }));
    },

    async transcribe(audio: unknown, model: string, language: string, progress: Progress): Promise<Spoken | { text: ''; silence: true }> {
      const { bytes, speech } = validateAudio(audio);
      if (!speech) return { text: '', silence: true };
      return run(model, progress, (path, signal) => recogniser.transcribe({ wav: bytes, model: path, language, signal }));
    },

    /** Settles when the operation has cleaned up behind itself. */
    cancel(): Promise<unknown> {
      running?.abort();
      return settled;
    },
  };
}
