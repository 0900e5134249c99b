/** A voice and an ear of this computer's own: Debian's `flite` (English) or `espeak-ng` speak, `pocketsphinx` (English) listens. */
import { execFile } from 'node:child_process';
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';

const run = promisify(execFile);

const RATE = 16_000;
const LONGEST_MS = 60_000;

/** The application's voices that are a man's; the others are spoken by a woman. */
const MEN = new Set(['ahmed', 'josef', 'karim', 'omar', 'yousef', 'tariq', 'adam', 'fadi', 'hadi', 'sami', 'ziad', 'rami']);

/** Other scripts by their letters; English speakers know none of them. */
const SCRIPTS: [RegExp, language: string][] = [
  [/\p{Script=Arabic}/u, 'ar'],
  [/\p{Script=Cyrillic}/u, 'ru'],
  [/\p{Script=Devanagari}/u, 'hi'],
  [/[\p{Script=Hiragana}\p{Script=Katakana}]/u, 'ja'],
  [/\p{Script=Hangul}/u, 'ko'],
];

const isMissing = (error: unknown) => (error as NodeJS.ErrnoException).code === 'ENOENT';

async function inFolder<T>(work: (folder: string) => Promise<T>): Promise<T> {
  const folder = await mkdtemp(join(tmpdir(), 'voice-'));
  try {
    return await work(folder);
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}

/** A WAV file of the words; null where no program here can speak. */
export function speak(text: string, voice: string): Promise<Buffer | null> {
  return inFolder(async (folder) => {
    const words = join(folder, 'words.txt');
    const file = join(folder, 'speech.wav');
    await writeFile(words, text);
    const language = SCRIPTS.find(([letters]) => letters.test(text))?.[1];
    const speakers: [program: string, args: string[]][] = [['espeak-ng', ['-v', language ?? 'en', '-f', words, '-w', file]]];
    if (!language) speakers.unshift(['flite', ['-voice', MEN.has(voice) ? 'rms' : 'slt', '-f', words, '-o', file]]);
    for (const [program, args] of speakers) {
      try {
        await run(program, args, { timeout: LONGEST_MS });
        return await readFile(file);
      } catch (error) {
        if (!isMissing(error)) throw error;
      }
    }
    return null;
  });
}

/** The samples of a WAV file and how many there are a second. */
export function samplesOf(wav: Buffer): { samples: Buffer; rate: number } {
  const start = wav.indexOf('data') + 8;
  return { samples: wav.subarray(start), rate: wav.readUInt32LE(24) };
}

function wavOf(samples: Buffer): Buffer {
  const header = Buffer.alloc(44);
  header.write('RIFF\0\0\0\0WAVEfmt ', 'latin1');
  header.writeUInt32LE(36 + samples.length, 4);
  header.writeUInt32LE(16, 16);
  header.writeUInt16LE(1, 20);
  header.writeUInt16LE(1, 22);
  header.writeUInt32LE(RATE, 24);
  header.writeUInt32LE(RATE * 2, 28);
  header.writeUInt16LE(2, 32);
  header.writeUInt16LE(16, 34);
  header.write('data', 36, 'latin1');
  header.writeUInt32LE(samples.length, 40);
  return Buffer.concat([header, samples]);
}

/** Whether this computer can listen at all. */
export const canHear = (): Promise<boolean> =>
  run('pocketsphinx_continuous').then(
    () => true,
    (error) => !isMissing(error), // without arguments it only complains
  );

/** The words in 16 kHz samples of 16 bits. */
export function hear(samples: Buffer): Promise<string> {
  return inFolder(async (folder) => {
    const file = join(folder, 'heard.wav');
    await writeFile(file, wavOf(samples));
    const { stdout } = await run('pocketsphinx_continuous', ['-infile', file, '-logfn', '/dev/null'], { timeout: LONGEST_MS });
    return stdout.replace(/\s+/g, ' ').trim();
  });
}
