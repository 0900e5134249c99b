/** What kind of job a command is, how far along it is, and which media file it makes. */
import { type ToolPart, toolName } from '@agent-vantle/contract';
import { anyOf, endsIn, PICTURES, VIDEOS } from '@agent-vantle/contract/file-kinds';
import type { LiveMessage } from './thread/live';

export type RunKind = 'render' | 'ffmpeg' | 'install' | 'build' | 'test' | 'download' | 'browser' | 'app' | 'command';

/** Marks a sentence for the catalog check. This module loads without the rest of the page, so it has its own marker. */
const msg = (sentence: string) => sentence;

const FINISHED = msg('Finished in {time}');

export const RUN_LABELS: Record<RunKind, { running: string; finished: string }> = {
  render: { running: msg('Rendering video'), finished: msg('Rendered in {time}') },
  ffmpeg: { running: msg('Running ffmpeg'), finished: FINISHED },
  install: { running: msg('Installing packages'), finished: msg('Installed in {time}') },
  build: { running: msg('Building the project'), finished: msg('Built in {time}') },
  test: { running: msg('Running tests'), finished: FINISHED },
  download: { running: msg('Downloading files'), finished: FINISHED },
  browser: { running: msg('Using the browser'), finished: FINISHED },
  app: { running: msg('Starting the app'), finished: FINISHED },
  command: { running: msg('Running a command'), finished: FINISHED },
};

const MEDIA_NAME = endsIn(VIDEOS, PICTURES);
const MOVING_NAME = endsIn(VIDEOS, ['gif']);

/**
 * The first pattern that matches names the job, so the order counts. "npm install && npm test" is
 * an install because that entry stands before the tests, and a curl followed by "npm run build" is
 * a build because downloads come last. The patterns are in small letters; runKind lowers the
 * command before it tries them.
 */
const JOBS: [RunKind, RegExp][] = [
  ['render', /\b(?:remotion|hyperframes|manim|blender|melt)\b[^|;&]*\brender\b|\bnpx +remotion\b|\brender\b[^|;&]*\.(?:mp4|webm|mov)\b/],
  [
    'install',
    /\b(?:npm|pnpm|yarn|bun) +(?:install|i|ci|add)\b|\bpip3? +install\b|\bpoetry +install\b|\bcomposer +(?:install|require)\b|\bnpx +playwright +install\b/,
  ],
  ['test', /\b(?:npm|pnpm|yarn|bun) +(?:run +)?test\b|\bpytest\b|\bvitest\b|\bjest\b|\bnode +--test\b|\bcargo +test\b|\bgo +test\b/],
  ['build', /\b(?:npm|pnpm|yarn|bun) +(?:run +)?build\b|\b(?:vite|next|astro|nuxt) +build\b|\btsc\b|\bcargo +build\b|\bgradle\b|\bmake\b|\bdotnet +build\b/],
  ['download', /\bcurl\b|\bwget\b|\byt-dlp\b|\byoutube-dl\b|\bgit +clone\b/],
];

/**
 * The tool's name decides first, then ffmpeg, then the JOBS table, and a command that fits none of
 * them is a plain 'command'. ffmpeg counts as a render only when videoTarget finds a moving
 * picture as its output: "ffmpeg -i a.mov out.mp4" is a render, while pulling out a still stays
 * 'ffmpeg'.
 */
export function runKind(tool: string, command = ''): RunKind {
  if (tool.startsWith('browser_')) return 'browser';
  const text = command.toLowerCase();
  // The file name is read from the command as typed, not from the lowered text.
  if (/\bffmpeg\b/.test(text)) return MOVING_NAME.test(videoTarget(command)) ? 'render' : 'ffmpeg';
  return JOBS.find(([, pattern]) => pattern.test(text))?.[0] ?? 'command';
}

/**
 * Whole seconds, rounded down, with hours only once there are some: 65000 ms gives "1:05" and
 * 3725000 ms gives "1:02:05". Negative, NaN and infinite input all give "0:00".
 */
export function formatElapsed(ms: number): string {
  const total = Number.isFinite(ms) ? Math.max(0, Math.floor(ms / 1000)) : 0;
  const two = (value: number) => String(value).padStart(2, '0');
  const hours = Math.floor(total / 3600);
  const minutes = Math.floor(total / 60) % 60;
  return hours > 0 ? `${hours}:${two(minutes)}:${two(total % 60)}` : `${minutes}:${two(total % 60)}`;
}

/**
 * Colour and cursor codes go first, so a line that holds nothing else counts as blank. A lone
 * carriage return ends a line too, because progress meters use it to write over themselves. Blank
 * output gives "", and a long line is cut to 157 characters plus three dots, 160 in all.
 */
export function lastLine(output: string): string {
  const line = output
    .replace(/\u001b\[[\d;?]*[A-Za-z]/g, '')
    .split(/\r\n|\r|\n/)
    .findLast((text) => text.trim() !== '');
  const trimmed = line?.trim() ?? '';
  return trimmed.length > 160 ? `${trimmed.slice(0, 157)}...` : trimmed;
}

/**
 * Both time patterns in parseProgress keep hours, minutes and seconds in groups 1 to 3, in that
 * order: 01:02:03.5 is 3723.5.
 */
const seconds = (match: RegExpMatchArray) => Number(match[1]) * 3600 + Number(match[2]) * 60 + Number(match[3]);

/** How far along a command is, when its output tells. */
export function parseProgress(head: string, tail: string): { percent: number | null; line: string } {
  // ffmpeg prints the length of its input early and its position over and over later, so both ends
  // of the output are searched together.
  const text = `${head}\n${tail}`;
  const line = lastLine(tail || head);
  const duration = text.match(/Duration: *(\d+):(\d\d):(\d\d(?:\.\d+)?)/);
  const time = [...text.matchAll(/time= *(\d+):(\d\d):(\d\d(?:\.\d+)?)/g)].at(-1);
  if (duration && time && seconds(duration) > 0) {
    // A length of 00:02:00 and a last position of 00:00:30 give 30 / 120, so 25. A position at or
    // past the end stays at 99.
    return { percent: Math.min(99, Math.max(0, Math.floor((seconds(time) / seconds(duration)) * 100))), line };
  }
  // The look-behind keeps a match from starting inside a longer number, so "1234%" gives nothing
  // and "12.5%" gives 12. The last share on the line counts.
  const share = [...line.matchAll(/(?<![\d.])(\d{1,3})(?:\.\d+)? ?%/g)].at(-1);
  const percent = share ? Number(share[1]) : Number.NaN;
  // NaN fails this comparison as well, so a line without a share gives null, just like "150%".
  return { percent: percent <= 100 ? percent : null, line };
}

function wordsOf(command: string): string[] {
  // Quoted words lose their quotes. `??` keeps an empty quoted word as "", where `||` would bring
  // the quotes back.
  return [...command.matchAll(/"((?:\\.|[^"\\])*)"|'([^']*)'|\S+/g)].map((match) => match[1] ?? match[2] ?? match[0]);
}

/** The media file that a command writes, or "". */
export function videoTarget(command: string): string {
  let named = '';
  let last = '';
  let before = '';
  // A file after an output flag beats one that merely stands in the command, and within each group
  // the later one wins. In "ffmpeg -i in.mp4 out.mp4" the first name follows -i and is passed
  // over, so out.mp4 is the answer.
  for (const word of wordsOf(command)) {
    if (MEDIA_NAME.test(word)) {
      if (/^(?:-o|--output|--out|--output-file|--outfile)$/.test(before)) named = word;
      else if (!word.startsWith('-') && !/^(?:-i|--input|--props)$/.test(before) && !/^https?:/i.test(word)) last = word;
    }
    before = word;
  }
  return named || last;
}

export const makesMedia = (command: string) => videoTarget(command) !== '';

const VIDEO = anyOf(VIDEOS);
const VIDEO_LINK = new RegExp(
  `https://[^\\s"'\`<>()[\\]]+?\\.(?:${VIDEO})(?:\\?[^\\s"'\`<>()[\\]]*[^\\s"'\`<>()[\\].,;!?])?(?=[\\s"'\`<>()[\\].,;!?]|$)`,
  'gi',
);
const VIDEO_PATH = new RegExp(`(?<=^|[\\s\`"'(])(?:[a-z]:[\\\\/]|[\\\\/~.\\w-])[^\\s\`"'()<>|*?]*?\\.(?:${VIDEO})(?=[\\s\`"')\\].,;:!?]|$)`, 'gim');
/** Marked as code a name may hold blanks, unless it is one of several words of a command. */
const MARKED_PATH = new RegExp(`\`((?:(?!\\.\\w+ | -)[^\`\\r\\n<>|*?$%{}])+\\.(?:${VIDEO}))\``, 'gi');
/**
 * Without the g flag on purpose: test() on a global pattern remembers where it stopped and could
 * miss a match in the next text.
 */
const MENTIONS_VIDEO = new RegExp(`\\.(?:${VIDEO})`, 'i');

/** The video links and paths that a text mentions, at most 8. */
export function videoMentions(text: string): string[] {
  if (!MENTIONS_VIDEO.test(text)) return [];
  const links = text.match(VIDEO_LINK) ?? [];
  const marked = [...text.matchAll(MARKED_PATH)].map((match) => match[1]!).filter((path) => path.includes(' ') && !path.includes('://'));
  // Names with blanks are taken out before the plain search, which would otherwise find "clip.mp4"
  // again inside a marked "my clip.mp4".
  const rest = marked.length > 0 ? text.replace(MARKED_PATH, (whole, path) => (marked.includes(path) ? '' : whole)) : text;
  // VIDEO_PATH matches whole links too, and these are already in `links`. Names with $, % or
  // braces are patterns such as out-%03d.mp4, not files.
  const paths = [...marked, ...(rest.match(VIDEO_PATH) ?? [])].filter((path) => !/^https?:|:\/\/|[{}$%]/i.test(path));
  return [...new Set([...links, ...paths])].slice(0, 8);
}

export interface Run {
  id: string;
  tool: string;
  command: string;
  startedAt: number;
}

const QUIET = /^(?:question|more_tools)$|(?:^|_)todo_update$/;
const SCREENSHOT = /^data:image\/(?:png|jpeg|webp);base64,/;

/** The step that runs now, and the newest picture of the agent's browser. */
export function currentRun(live: readonly LiveMessage[] | undefined): { run: Run | null; shot: string } {
  let run: Run | null = null;
  let shot = '';
  const parts = (live ?? []).flatMap((message) => message.parts).filter((part): part is ToolPart => part.kind === 'tool' && Boolean(part.tool));
  // Goes from oldest to newest, so the last running step wins. A browser step without a screenshot
  // keeps the picture of an earlier one, and finished steps still give pictures.
  for (const part of parts) {
    const tool = toolName(part.tool);
    if (tool.startsWith('browser_')) shot = part.files?.findLast((file) => SCREENSHOT.test(file.uri))?.uri ?? shot;
    if (part.status === 'running' && !QUIET.test(tool)) {
      const command = part.input?.command;
      run = { id: String(part.id ?? ''), tool, command: typeof command === 'string' ? command : '', startedAt: part.startedAt ?? 0 };
    }
  }
  return { run, shot };
}
