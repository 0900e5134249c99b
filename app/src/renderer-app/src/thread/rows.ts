/**
 * A chat's history and live stream as the rows that the thread draws.
 * The builder remembers what it made of each message: while an answer streams, only its own rows are made again,
 * and a row whose content did not change stays the same object, so its view is not drawn again.
 */
import { type Message, type Part, type TextPart, type ToolPart, toolName } from '@agent-vantle/contract';
import type { AssistantRow, RowStatus, ThreadRow, ToolRow, UiAgent } from '@agent-vantle/ui/rows';
import { creationsIn, foldCreations } from '../creations';
import { videoMentions } from '../run-progress';
import { DECK_TOOLS, deckRow } from './deck';
import { filesOf, imageHint, videoFile } from './files';
import type { LiveMessage } from './live';
import { isHarnessNote, userVisibleText } from './person-text';
import { onePlayerPerVideo } from './players';
import { answerWords, askedOf } from './question';
import { sameContent } from './same-content';
import { maskSecrets } from './secrets';
import { inputText, toolSummary } from './tool-summary';

export interface RowOptions {
  showReasoning: boolean;
  parallelAgents?: boolean;
  /** The latest failure in its own words; shown on the last failed turn only. */
  errorMessage?: string | null;
  labels: { stopped: string; failed: string; resumed: string };
  directory?: string;
  /** A tool's usual wait on this computer, in milliseconds. */
  imageEta?: (tool: string) => number | undefined;
  answers?: Readonly<Record<string, string>>;
}

const RESTART_NOTE = 'The app restarted (an update) while you were working';
const TODO = /(?:^|_)todo_update$/;
const SHOWN_OUTPUT = 8_000;
/** Tools whose card is read from their own, complete and unmasked output. */
const CARD_TOOLS = new Set(['skill_propose', 'skill_import', 'show_images']);

const statusOf = (part: ToolPart): RowStatus => (part.status === 'completed' ? 'ok' : part.status === 'error' ? 'error' : 'running');

function agentOf(part: ToolPart): UiAgent {
  return {
    agentId: part.id,
    title: inputText(part, 'description') || inputText(part, 'prompt').slice(0, 80),
    status: statusOf(part),
    ...(part.startedAt ? { startedAt: part.startedAt } : {}),
    ...(part.endedAt ? { endedAt: part.endedAt } : {}),
  };
}

function questionRows(id: string, part: ToolPart, options: RowOptions): ThreadRow[] {
  // The wait for the person is no work time: the step ends where it began.
  const ended = part.status === 'running' ? undefined : (part.startedAt ?? part.endedAt);
  const row: ToolRow = {
    kind: 'tool',
    id,
    name: 'question',
    status: statusOf(part),
    summary: '',
    files: [],
    ...(part.startedAt ? { startedAt: part.startedAt } : {}),
    ...(ended ? { endedAt: ended } : {}),
  };
  const asked = part.status === 'completed' ? askedOf(part) : [];
  const words = answerWords(part, asked, options.answers);
  if (!words) return [row];
  return [row, { kind: 'user', id: `${id}:answer`, text: words, images: [], answer: { ...asked[0]!, words } }];
}

function toolRows(id: string, part: ToolPart, options: RowOptions): ThreadRow[] {
  const name = toolName(part.tool);
  if (name === 'question') return questionRows(id, part, options);
  const status = statusOf(part);
  const quiet: ToolRow = { kind: 'tool', id, name, status, summary: '', files: [] };
  if (TODO.test(part.tool)) return [{ ...quiet, name: 'todo_update' }];
  if (DECK_TOOLS.has(name)) return [quiet, deckRow(part, `${id}:deck`)];

  const creations = status === 'ok' && part.output?.includes('"identifier"') ? creationsIn(part.output) : [];
  const command = name === 'shell' || name === 'bash' ? inputText(part, 'command') : '';
  const shown = (status === 'error' && part.error?.message) || part.output || '';
  const output = shown ? maskSecrets(shown).slice(-SHOWN_OUTPUT) : '';
  const image = imageHint(part, options.imageEta?.(name));
  return [
    {
      ...quiet,
      summary: toolSummary(part, options.directory),
      files: filesOf(part, creations),
      ...(part.startedAt ? { startedAt: part.startedAt } : {}),
      ...(part.endedAt ? { endedAt: part.endedAt } : {}),
      ...(command ? { command } : {}),
      ...(output ? { output } : {}),
      ...(CARD_TOOLS.has(name) && part.output ? { source: part.output } : {}),
      ...(image ? { image: creations.length > 0 ? { ...image, count: Math.min(4, creations.length) } : image } : {}),
      ...(creations.length > 0 ? { creations: creations.map(({ id, status, webUrl }) => ({ id, status, ...(webUrl ? { webUrl } : {}) })) } : {}),
      ...(options.parallelAgents && (name === 'subagent' || name === 'task') ? { agent: agentOf(part) } : {}),
    },
  ];
}

interface MessageParts {
  id: string;
  parts: Part[];
  streaming: boolean;
  at: number | undefined;
}

/** The options that a message's rows depend on; a change of any other leaves the remembered rows valid. */
const sameOptions = (a: RowOptions, b: RowOptions) =>
  a.showReasoning === b.showReasoning &&
  a.parallelAgents === b.parallelAgents &&
  a.directory === b.directory &&
  a.answers === b.answers &&
  a.labels === b.labels &&
  a.imageEta === b.imageEta;

export type BuildRows = (history: readonly Message[], live: readonly LiveMessage[], options: RowOptions) => ThreadRow[];

export function createRowBuilder(): BuildRows {
  let options: RowOptions | undefined;
  let byMessage = new WeakMap<object, ThreadRow[]>();
  let byPart = new WeakMap<ToolPart, ThreadRow[]>();
  let texts = new Map<string, AssistantRow>();
  let shown = new Map<string, ThreadRow>();

  function textRow(id: string, text: string, streaming: boolean, at: number | undefined): AssistantRow {
    const known = texts.get(id);
    if (known && known.text === text && known.streaming === streaming && known.at === at) return known;
    const row: AssistantRow = { kind: 'assistant', id, text, streaming, ...(at ? { at } : {}) };
    const videos = streaming ? [] : videoMentions(text);
    if (videos.length > 0) row.files = videos.map((reference, index) => videoFile(reference, `${id}:video${index}`));
    texts.set(id, row);
    return row;
  }

  function partsToRows({ id, parts, streaming, at }: MessageParts, settings: RowOptions): ThreadRow[] {
    const rows: ThreadRow[] = [];
    let pending: TextPart[] = [];
    let count = 0;
    const flush = () => {
      const text = pending
        .map((part) => part.text)
        .filter(Boolean)
        .join('\n\n');
      if (text) rows.push(textRow(`${id}:t${count++}`, text, streaming && !pending.at(-1)!.done, at));
      pending = [];
    };
    parts.forEach((part, index) => {
      if (part.kind === 'text') {
        pending.push(part);
        return;
      }
      flush();
      if (part.kind === 'tool') {
        const made = byPart.get(part) ?? toolRows(`${id}:${part.id}`, part, settings);
        byPart.set(part, made);
        rows.push(...made);
      } else if (settings.showReasoning) {
        const { text, done, durationMs } = part;
        rows.push({ kind: 'reasoning', id: `${id}:r${index}`, text, streaming: streaming && !done, ...(durationMs === undefined ? {} : { durationMs }) });
      }
    });
    flush();
    return rows;
  }

  function personRows(message: { id: string; text?: string; files?: { name: string }[]; createdAt: number }): ThreadRow[] {
    const chips = message.files?.map((file) => file.name) ?? [];
    return [
      {
        kind: 'user',
        id: message.id,
        text: userVisibleText(message.text ?? ''),
        images: [],
        ...(chips.length > 0 ? { chips } : {}),
        ...(message.createdAt ? { at: message.createdAt } : {}),
      },
    ];
  }

  function storedRows(message: Message, settings: RowOptions): ThreadRow[] {
    if (message.role === 'assistant') return partsToRows({ ...message, streaming: false, at: message.completedAt || message.createdAt }, settings);
    if (message.role === 'user') {
      if (!isHarnessNote(message.text)) return personRows(message);
      return message.text.includes(RESTART_NOTE) ? [{ kind: 'system', id: message.id, message: settings.labels.resumed }] : [];
    }
    return message.kind === 'interrupted' ? [{ kind: 'system', id: message.id, message: settings.labels.stopped }] : [];
  }

  function liveRows(message: LiveMessage, settings: RowOptions): ThreadRow[] {
    if (message.role === 'assistant') return partsToRows({ ...message, at: message.createdAt }, settings);
    return isHarnessNote(message.text) ? [] : personRows(message);
  }

  /** The row that was shown before, when the new one says the same. */
  const settled = (row: ThreadRow) => {
    const before = shown.get(row.id);
    return before && before !== row && sameContent(before, row) ? before : row;
  };

  return (history, live, settings) => {
    const sameLabels = options && sameContent(options.labels, settings.labels);
    if (!options || !sameOptions(options, settings) || !sameLabels) {
      byMessage = new WeakMap();
      byPart = new WeakMap();
    }
    options = settings;
    const remembered = <M extends object>(message: M, make: (message: M, settings: RowOptions) => ThreadRow[]) => {
      let made = byMessage.get(message);
      if (!made) {
        made = make(message, settings);
        byMessage.set(message, made);
      }
      return made;
    };

    const streamed = new Map(live.map((message) => [message.id, message]));
    const lastFailed = history.findLast((message) => message.role === 'system' && message.kind === 'failed');
    let rows: ThreadRow[] = [];
    const add = (made: ThreadRow[]) => {
      for (const row of made) rows.push(row);
    };
    for (const message of history) {
      // The live copy of a message is newer than the stored one and takes its place.
      const newer = streamed.get(message.id);
      if (newer) {
        streamed.delete(message.id);
        add(remembered(newer, liveRows));
      } else if (message.role === 'system' && message.kind === 'failed') {
        const own = message === lastFailed ? settings.errorMessage : null;
        add([{ kind: 'error', id: message.id, message: own || settings.labels.failed }]);
      } else {
        add(remembered(message, storedRows));
      }
    }
    for (const message of streamed.values()) add(remembered(message, liveRows));
    rows = onePlayerPerVideo(foldCreations(rows)).map(settled);
    shown = new Map(rows.map((row) => [row.id, row]));
    if (texts.size > 2 * rows.length + 100) texts = new Map([...texts].filter(([id]) => shown.has(id)));
    return rows;
  };
}

/** One reading without memory, for callers that look at a chat once. */
export const buildRows: BuildRows = (history, live, options) => createRowBuilder()(history, live, options);
