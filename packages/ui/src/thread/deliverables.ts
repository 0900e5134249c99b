/** Which files of the agent's steps are results for the person, and which are only its working material. */
import { kindOfFile } from '@agent-vantle/contract/file-kinds';
import { eachFileOnce, fileKey, maybeSameFile, NEVER_SHOWN_FILE, tellApart } from '../assistant/produced-files';
import type { ToolRow, UiFile, UiRow } from '../rows';
import { baseName, isImageFile, isVideoFile } from './files';

const SCRIPT_FILE = /\.(?:py|js|ts|tsx|jsx|mjs|cjs|json|sh|ps1|bat|cmd|log|ya?ml|toml|ini|lock)$/i;
const SCRATCH_FOLDER = /(?:^|[\\/])(?:qa|tmp|temp|frames?|stills?|cache|node_modules|scratch|\.[\w-]+)[\\/]/i;
const SCRATCH_NAME = /^(?:s_?\d|scene[_-]?\d|frame[_-]?\d|still|proof|contact|sheet|draft|thumb|sources|scene-map)/i;
const WORKING_TEXT = /\.(?:html?|css|md|txt|csv|srt|vtt)$/i;
/** Written for a person, but also on the way to something else. */
const READABLE = /\.(?:html?|md|txt|csv|svg)$/i;
const OUTPUT_FOLDER = /(?:^|[\\/])(?:out|output|final|exports?|deliverables?)[\\/]/i;
const VIDEO_FOLDER = /(?:^|[\\/])(?:out|output|final|exports?|deliverables?|deliveries)[\\/]/i;
const SHORTEST_MENTION = 4;
const MOST_UNNAMED = 3;

export const isDeliverablesStep = ({ name }: Pick<ToolRow, 'name'>): boolean => /(?:^|_)deliverables$/.test(name);

/** Documents, tables, slides and archives; pages and pictures may as well be material. */
const isFinishedWork = (path: string) => {
  const { label, result, view } = kindOfFile(path);
  return Boolean(label) && result === 'always' && view !== 'page';
};

/** The scratch names are those of pictures and clips: "contacts.xlsx" is somebody's finished work. */
const isScratch = (path: string) => SCRATCH_FOLDER.test(path) || (SCRATCH_NAME.test(baseName(path)) && !isFinishedWork(path));

/** What the agent itself handed over as its results. */
export function markedDeliverables(rows: readonly UiRow[]): Set<string> {
  const files = rows.flatMap((row) => (row.kind === 'tool' && isDeliverablesStep(row) ? row.files : []));
  return new Set(files.map(({ name }) => name));
}

export const isMarked = ({ name }: Pick<UiFile, 'name'>, marked: ReadonlySet<string>): boolean => [...marked].some((one) => maybeSameFile(one, name));

type Step = Pick<ToolRow, 'image' | 'creations'>;

export function isDeliverable(file: UiFile, step: Step, answer: string, lastVideo: string, marked: ReadonlySet<string>): boolean {
  const { name } = file;
  const base = baseName(name);
  if (file.onCard || NEVER_SHOWN_FILE.test(base)) return false;
  if (isMarked(file, marked) || (/^index\.html?$/i.test(base) && !isScratch(name))) return true;
  // Whatever was made and named is what the person looks for.
  if (base.length >= SHORTEST_MENTION && answer.includes(base) && !SCRIPT_FILE.test(name) && !/\.css$/i.test(name)) return true;
  if (isImageFile(file)) return Boolean(step.image || step.creations) && !isScratch(name);
  if (marked.size > 0 || SCRIPT_FILE.test(name) || isScratch(name) || WORKING_TEXT.test(name)) return false;
  if (isVideoFile(file)) return name === lastVideo || VIDEO_FOLDER.test(name);
  return OUTPUT_FOLDER.test(name) || isFinishedWork(name);
}

const NOTHING_MARKED: ReadonlySet<string> = new Set();

/** A text that the person asked for may be all that a turn made, without a word of its name in the answer. */
function writtenTexts(steps: readonly ToolRow[]): Set<UiFile> {
  const texts = steps.flatMap(({ name, status, files }) => (name === 'write' && status === 'ok' ? files : []));
  const readable = texts.filter(({ name }) => READABLE.test(name) && !isScratch(name));
  return new Set(new Set(readable.map(fileKey)).size <= MOST_UNNAMED ? readable : []);
}

/** The steps with only the files they leave behind, each file once, where it was finished. `answer` is the finished one. */
export function producedFiles(steps: readonly ToolRow[], answer = '', marked = NOTHING_MARKED): ToolRow[] {
  const found = filesLeft(steps, (file, step, lastVideo) => isDeliverable(file, step, answer, lastVideo, marked));
  if (found.length > 0 || !answer) return found;
  const texts = writtenTexts(steps);
  return filesLeft(steps, (file) => texts.has(file));
}

function filesLeft(steps: readonly ToolRow[], isWanted: (file: UiFile, step: Step, lastVideo: string) => boolean): ToolRow[] {
  const lastVideo = steps.flatMap(({ files }) => files).findLast((file) => isVideoFile(file) && !isScratch(file.name))?.name ?? '';
  const candidates = steps
    .filter(({ image, files }) => image || files.length > 0)
    .map(({ summary: _summary, command: _command, output: _output, ...step }): ToolRow => {
      return { ...step, summary: '', files: step.files.filter((file) => isWanted(file, step, lastVideo)) };
    });
  const isRetried = ({ endedAt = Number.POSITIVE_INFINITY }: ToolRow) =>
    candidates.some(({ image, status, startedAt = 0 }) => image && status !== 'error' && startedAt >= endedAt);
  const left = eachFileOnce(candidates);
  const all = left.flatMap(({ files }) => files);
  return left
    .map((step) => ({ ...step, files: tellApart(step.files, all) }))
    .filter((step) => step.files.length > 0 || (step.image && step.status !== 'ok' && !(step.status === 'error' && isRetried(step))));
}

export interface Capture {
  file: UiFile;
  step: string;
  /** Milliseconds since the run began. */
  at?: number;
}

/** The pictures that steps took, for looking at a run in order. */
export function capturesOf(steps: readonly ToolRow[], labelOf: (step: ToolRow) => string): Capture[] {
  const starts = steps.flatMap(({ startedAt }) => startedAt ?? []);
  const begin = starts.length > 0 ? Math.min(...starts) : undefined;
  const taken = new Set<string>();
  return steps
    .filter((step) => !isDeliverablesStep(step))
    .flatMap((step) =>
      step.files.flatMap((file): Capture[] => {
        if (!isImageFile(file) || taken.has(file.name)) return [];
        taken.add(file.name);
        const time = step.endedAt ?? step.startedAt;
        return [{ file, step: labelOf(step), ...(begin === undefined || time === undefined ? {} : { at: time - begin }) }];
      }),
    );
}
