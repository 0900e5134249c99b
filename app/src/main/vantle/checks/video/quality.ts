/** Measures a finished film with the QA script, and takes the pictures by which it is judged. */
import { constants, existsSync, mkdtempSync, readdirSync, rmSync, statSync } from 'node:fs';
import { copyFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import type { FilmFault } from '@agent-vantle/contract';
import { fillInto } from '../../../../base/write-into';
import { deliveries, fileIn, holds, shown } from './evidence';
import { isNumber, rows, type VideoPlan } from './plan';
import type { RunProgram } from './programs';

export interface Film {
  folder: string;
  plan: VideoPlan | null;
  file: string;
  /** Files beside it that were written before belong to an earlier one. */
  since: number;
}

export interface QaRun {
  pass: boolean;
  /** The tools for it are missing: nothing was measured. */
  setup: boolean;
  lines: string[];
  /** What anybody would notice. */
  faults: FilmFault[];
  /** As the script got them, with paths as they lie in the folder. */
  args: string[];
}

export interface CueFrame {
  /** The cue's place in the plan, from 0. */
  index: number;
  cue: Record<string, unknown>;
  /** Null when the film gave no picture there. */
  file: string | null;
}

export interface QaTools {
  python: string | null;
  script: string;
  ffmpeg: string;
  env: Record<string, string>;
}

const QA_MINUTES = 40;
const JOIN_MINUTES = 10;
const LAST_LINES = 60;
const DEEPEST = 4;
const NO_TOOLS =
  'The video tools are not installed on this computer, so qa_check could not run. The app has opened an installer for them (or Settings > Connectors > Video tools).';

const listing = (folder: string) => readdirSync(folder, { withFileTypes: true });

/** Lets ffmpeg make the file, at a place of its own: it would follow a link that lies in the folder. */
async function made(folder: string, file: string, ffmpeg: string, args: string[], run: RunProgram, minutes?: number): Promise<string | null> {
  const own = mkdtempSync(join(tmpdir(), 'av-film-'));
  try {
    const drawn = join(own, basename(file));
    const { code } = await run(ffmpeg, ['-y', '-v', 'error', ...args, drawn], { minutes });
    if (code !== 0 || !existsSync(drawn)) return null;
    return await fillInto(folder, file, (draft) => copyFile(drawn, draft, constants.COPYFILE_EXCL));
  } finally {
    rmSync(own, { recursive: true, force: true });
  }
}

/** The source folder of a film that is built with code. */
export function findRemotionSrc(folder: string, depth = 0): string | null {
  let entries: ReturnType<typeof listing>;
  try {
    entries = listing(folder);
  } catch {
    // Not to be read: its code is not looked at.
    return null;
  }
  if (entries.some((entry) => entry.isFile() && /^Root\.[tj]sx$/.test(entry.name))) return folder;
  if (depth >= DEEPEST) return null;
  for (const entry of entries) {
    if (!entry.isDirectory() || entry.name.startsWith('.') || ['node_modules', 'deliveries'].includes(entry.name)) continue;
    const found = findRemotionSrc(join(folder, entry.name), depth + 1);
    if (found) return found;
  }
  return null;
}

export function qaArgs(folder: string, plan: VideoPlan | null, final: string, original: string | null, since = 0): string[] {
  // An earlier film may have left its own.
  const isOwn = (file: string) => (statSync(file, { throwIfNoEntry: false })?.mtimeMs ?? -1) >= since - 1000;
  const found = (flag: string, ...files: string[]) => {
    const file = files.map((name) => join(folder, name)).find(isOwn);
    return file ? [flag, file] : [];
  };
  const source = findRemotionSrc(folder);
  const numbers = (Array.isArray(plan?.allow_numbers) ? plan.allow_numbers : []).map(String).filter((number) => /^\d+(?:\.\d+)?$/.test(number));
  return [
    ...['--final', final],
    ...(original ? ['--original', original] : []),
    ...found('--scene-map', 'deliveries/scene-map.csv', 'work/scene-map.csv'),
    ...(source ? ['--src', source] : []),
    ...(rows(plan?.inputs).some(({ speech }) => speech === true) ? ['--speech'] : []),
    '--frames',
    ...found('--voice', 'work/voice.wav'),
    ...found('--captions', 'work/captions.json'),
    ...(numbers.length > 0 ? ['--allow-numbers', numbers.join(',')] : []),
  ];
}

/** The sound that the film was made from; several recordings are joined into one. */
async function originalSound(folder: string, plan: VideoPlan | null, ffmpeg: string, run: RunProgram): Promise<string | null> {
  const files = rows(plan?.inputs)
    .filter(({ kind }) => kind === 'video' || kind === 'audio')
    .map(({ path }) => fileIn(folder, path))
    .filter(holds);
  if (files.length < 2) return files[0] ?? null;
  const joined = join(folder, 'work', '.harness', 'original-joined.wav');
  const filter = `${files.map((_file, index) => `[${index}:a]`).join('')}concat=n=${files.length}:v=0:a=1[a]`;
  const inputs = files.flatMap((file) => ['-i', file]);
  return (await made(folder, joined, ffmpeg, [...inputs, '-filter_complex', filter, '-map', '[a]'], run, JOIN_MINUTES)) ?? files[0]!;
}

/** Takes the line out that is meant for programs. */
function faultsIn(lines: string[]): FilmFault[] {
  const at = lines.findIndex((line) => line.startsWith('= '));
  return at < 0 ? [] : JSON.parse(lines.splice(at, 1)[0]!.slice(2));
}

export async function runQaCheck({ folder, plan, file, since }: Film, tools: QaTools, run: RunProgram): Promise<QaRun> {
  const { python, script, ffmpeg, env } = tools;
  if (!python || !existsSync(script)) return { pass: false, setup: true, args: [], lines: [NO_TOOLS], faults: [] };
  const args = qaArgs(folder, plan, file, await originalSound(folder, plan, ffmpeg, run), since);
  const { code, stdout, stderr, timedOut } = await run(python, [script, ...args], { minutes: QA_MINUTES, env });
  const lines = `${stdout}\n${stderr}`
    .split('\n')
    .map((line) => line.trim())
    .filter(Boolean);
  const faults = faultsIn(lines);
  if (timedOut) lines.push(`qa_check stopped after ${QA_MINUTES} minutes`);
  const named = args.map((arg) => (arg.startsWith(folder) ? shown(folder, arg) : arg));
  return { pass: code === 0 && !timedOut, setup: false, lines: lines.slice(-LAST_LINES), args: named, faults };
}

/** For each cue the moment before it and the cue itself, side by side. */
export async function cueFrames(folder: string, plan: VideoPlan | null, final: string, ffmpeg: string, run: RunProgram): Promise<CueFrame[]> {
  const frames: CueFrame[] = [];
  for (const [index, cue] of rows(plan?.cues).entries()) {
    const { t } = cue;
    if (!isNumber(t)) continue;
    const file = deliveries(folder, 'cues', `cue-${String(index + 1).padStart(2, '0')}-${t.toFixed(2)}s.jpg`);
    const at = (second: number) => ['-ss', second.toFixed(3), '-i', final];
    const filter = '[0:v]scale=360:-2,setsar=1[a];[1:v]scale=360:-2,setsar=1[b];[a][b]hstack=inputs=2';
    const args = [...at(Math.max(0, t - 0.5)), ...at(t), '-filter_complex', filter, '-frames:v', '1', '-q:v', '4'];
    frames.push({ index, cue, file: await made(folder, file, ffmpeg, args, run) });
  }
  return frames;
}

export async function probeDuration(ffprobe: string, file: string, run: RunProgram): Promise<number> {
  const { code, stdout } = await run(ffprobe, ['-v', 'error', '-show_entries', 'format=duration', '-of', 'csv=p=0', file]);
  return (code === 0 && Number(stdout.trim())) || 0;
}

/** Twenty pictures from the whole length of the film. */
export function stillsSheet(folder: string, final: string, ffmpeg: string, duration: number, run: RunProgram): Promise<string | null> {
  const rate = duration > 0 ? (20 / duration).toFixed(4) : '1';
  const filter = `fps=${rate},scale=300:-2,tile=5x4:padding=4`;
  return made(folder, deliveries(folder, 'stills-sheet.jpg'), ffmpeg, ['-i', final, '-vf', filter, '-frames:v', '1', '-q:v', '4'], run);
}
