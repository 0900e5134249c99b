/**
 * A chat's history and live stream as the rows that the thread draws.
 * The builder remembers what it made of each message: while an answer streams, only its own rows are made again,
 * and a row whose content did not change stays the same object, so its view is not drawn again.
 */
import { type Message, type Part, type TextPart, type ToolPart, toolName } from '@agent-vantle/contract';
import type { AssistantRow, RowStatus, ThreadRow, ToolRow, UiAgent } from '@agent-vantle/ui/rows';
import { creationsIn } from '../creations';
import { videoMentions } from '../run-progress';
import { DECK_TOOLS, deckRow, hasCard } from './deck';
import { filesOf, imageHint, videoFile } from './files';
import type { LiveMessage } from './live';
import { isHarnessNote, largeFiles, userVisibleText } from './person-text';
import { answerWords, askedOf } from './question';
import { createRowList, type MessageRows } from './row-list';
import { sameContent } from './same-content';
import { maskSecrets } from './secrets';
import { inputText, relativePath, toolSummary } from './tool-summary';

/**
 * What decides how rows look. A new field that rows are made from must also be compared in
 * sameOptions, or remembered rows keep showing the old setting.
 */
export interface RowOptions {
  showReasoning: boolean;
  parallelAgents?: boolean;
  /** The latest failure in its own words; shown on the last failed turn only. */
  errorMessage?: string | null;
  labels: { stopped: string; cutOff: string; failed: string; resumed: string };
  directory?: string;
  /** A tool's usual wait on this computer, in milliseconds. */
  imageEta?: (tool: string) => number | undefined;
  /**
   * Compared by identity, like imageEta: a caller that passes a fresh object on each call makes
   * all tool and message rows anew each time.
   */
  answers?: Readonly<Record<string, string>>;
}

/**
 * Searched for in the text of a stored harness note; only a note with exactly these words becomes
 * a visible row.
 */
const RESTART_NOTE = 'The app restarted (an update) while you were working';
/**
 * Tested against the raw tool name, so a prefix that ends in an underscore is accepted:
 * "x_todo_update" matches, "mytodo_update" does not.
 */
const TODO = /(?:^|_)todo_update$/;
const SHOWN_OUTPUT = 8_000;
/** Tools whose card is read from their own, complete and unmasked output. */
const CARD_TOOLS = new Set(['skill_propose', 'skill_import', 'show_images']);

/**
 * Any status other than completed or error counts as running.
 */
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

/** Why a step never ran. */
const NEVER_RAN = new Map<string, NonNullable<ToolRow['refused']>>([
  ['permission_rejected', 'denied'],
  ['permission_denied', 'denied'],
  ['unanswered', 'skipped'],
]);

/**
 * Gives the step itself and then one user row for each answer that has words. Questions are read
 * only from a completed part.
 */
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
  // The place in the list is part of the id, so an unanswered question leaves a gap and does not
  // rename the others. The first answer ends in ":answer", the second in ":answer1".
  const given = answerWords(part, asked, options.answers).flatMap((words, index): ThreadRow[] => {
    const answer = { ...asked[index]!, words, ...(part.endedAt ? { at: part.endedAt } : {}) };
    return words ? [{ kind: 'user', id: `${id}:answer${index || ''}`, text: words, images: [], answer }] : [];
  });
  return [row, ...given];
}

function toolRows(id: string, part: ToolPart, options: RowOptions): ThreadRow[] {
  const name = toolName(part.tool);
  if (name === 'question') return questionRows(id, part, options);
  // The agent only looks into its own toolbox.
  if (name === 'more_tools') return [];
  // On the image card the person chose another way, which has steps of its own.
  if (name === 'media_generate' && part.error?.code === 'permission_rejected') return [];
  const status = statusOf(part);
  // The bare row that the cases below start from; a step that returns it as it is shows neither
  // summary nor output.
  const quiet: ToolRow = { kind: 'tool', id, name, status, summary: '', files: [] };
  if (TODO.test(part.tool)) return [{ ...quiet, name: 'todo_update' }];
  // The deck gets a row of its own after the step, with a suffix that keeps the two ids apart.
  if (DECK_TOOLS.has(name) && hasCard(part)) return [quiet, deckRow(part, `${id}:deck`)];

  // The plain search for the word spares other outputs the reading in creationsIn.
  const creations = status === 'ok' && part.output?.includes('"identifier"') ? creationsIn(part.output) : [];
  const command = name === 'shell' || name === 'bash' ? inputText(part, 'command') : '';
  // An error without a message falls back to the output, so a failed step still shows what it
  // printed.
  const shown = (status === 'error' && part.error?.message) || part.output || '';
  // Mask first, cut second: a cut through a key could take off the beginning by which the patterns
  // recognise it. Of 10,000 masked characters the last 8,000 stay, as the end of an output is
  // kept.
  const output = shown ? maskSecrets(shown).slice(-SHOWN_OUTPUT) : '';
  const refused = NEVER_RAN.get(part.error?.code ?? '');
  const image = refused ? undefined : imageHint(part, options.imageEta?.(name));
  // Optional fields are left out, not set to undefined. Files with a url keep their name, others
  // are shown relative to the directory. With six creations the image count is 4, its upper limit;
  // with none, the hint stays as imageHint gave it.
  return [
    {
      ...quiet,
      summary: toolSummary(part, options.directory),
      files: filesOf(part, creations).map((file) => (file.url ? file : { ...file, name: relativePath(file.name, options.directory) })),
      ...(part.startedAt ? { startedAt: part.startedAt } : {}),
      ...(part.endedAt ? { endedAt: part.endedAt } : {}),
      ...(command ? { command } : {}),
      ...(refused ? { refused } : {}),
      ...(output ? { output } : {}),
      ...(CARD_TOOLS.has(name) && part.output ? { source: part.output } : {}),
      ...(image ? { image: creations.length > 0 ? { ...image, count: Math.min(4, creations.length) } : image } : {}),
      ...(creations.length > 0 ? { creations: creations.map(({ id, status, webUrl }) => ({ id, status, ...(webUrl ? { webUrl } : {}) })) } : {}),
      ...(options.parallelAgents && (name === 'subagent' || name === 'task') ? { agent: agentOf(part) } : {}),
    },
  ];
}

/** A failure after which the work went on is no news any more; of several versions that were taken back, the newest speaks for all. */
function isOvertaken(history: readonly Message[], index: number): boolean {
  const message = history[index]!;
  const next = history[index + 1];
  if (message.role !== 'system' || !next) return false;
  if (message.kind === 'undone') return next.role === 'system' && next.kind === 'undone';
  // A failure disappears only when something follows the harness note after it. With the failure
  // at index 3 and the note at 4, a history of five messages still shows it; the sixth message
  // hides it.
  return message.kind === 'failed' && next.role === 'user' && isHarnessNote(next.text) && index + 2 < history.length;
}

interface MessageParts {
  id: string;
  parts: Part[];
  streaming: boolean;
  at: number | undefined;
  stands?: true;
  /**
   * Reaches a text row only if nothing but reasoning rows stands before it in the message.
   */
  continues?: true;
}

/** The options that a message's rows depend on; a change of any other leaves the remembered rows valid. */
const sameOptions = (a: RowOptions, b: RowOptions) =>
  a.showReasoning === b.showReasoning &&
  a.parallelAgents === b.parallelAgents &&
  a.directory === b.directory &&
  a.answers === b.answers &&
  a.labels === b.labels &&
  a.imageEta === b.imageEta;

/**
 * Works by identity: a changed history must come as a new array, and a changed message or tool
 * part as a new object. One altered in place keeps its old rows.
 */
export type BuildRows = (history: readonly Message[], live: readonly LiveMessage[], options: RowOptions) => ThreadRow[];

/**
 * The memory lives in the returned function's closure, so a caller has to keep the same builder
 * between calls to gain from it.
 */
export function createRowBuilder(): BuildRows {
  let options: RowOptions | undefined;
  const list = createRowList();
  // Weak keys let the rows go together with the message they were made for.
  let byMessage = new WeakMap<object, MessageRows>();
  // Lets a streaming message that arrives as a new object reuse the rows of those tool parts that
  // are still the same objects.
  let byPart = new WeakMap<ToolPart, ThreadRow[]>();
  // Keyed by row id, because a growing text has no lasting object. It survives a change of
  // options: each hit is checked against everything the row is made from.
  let texts = new Map<string, AssistantRow>();

  function textRow(id: string, text: string, streaming: boolean, { at, stands, continues }: Pick<MessageParts, 'at' | 'stands' | 'continues'>): AssistantRow {
    const known = texts.get(id);
    if (known && known.text === text && known.streaming === streaming && known.at === at && known.stands === stands && known.continues === continues)
      return known;
    const row: AssistantRow = {
      kind: 'assistant',
      id,
      text,
      streaming,
      ...(at ? { at } : {}),
      ...(stands ? { stands } : {}),
      ...(continues ? { continues } : {}),
    };
    // Videos are looked up only once the text has stopped streaming. That change of the flag also
    // misses the remembered row, so the finished row is made anew with its files.
    const videos = streaming ? [] : videoMentions(text);
    if (videos.length > 0) row.files = videos.map((reference, index) => videoFile(reference, `${id}:video${index}`));
    texts.set(id, row);
    return row;
  }

  // Neighbouring text parts become one row. Text "A", text "B", a tool and text "C" give ":t0"
  // with A and B parted by a blank line, then the tool's rows, then ":t1" with C.
  function partsToRows({ id, parts, streaming, at, stands, continues }: MessageParts, settings: RowOptions): ThreadRow[] {
    const rows: ThreadRow[] = [];
    let pending: TextPart[] = [];
    let count = 0;
    const flush = () => {
      const text = pending
        .map((part) => part.text)
        .filter(Boolean)
        .join('\n\n');
      // Empty text makes no row and uses up no number. Where there is text, pending has a last
      // part, and that part alone decides whether the row still streams.
      if (text)
        rows.push(
          textRow(`${id}:t${count++}`, text, streaming && !pending.at(-1)!.done, {
            at,
            stands,
            ...(rows.every(({ kind }) => kind === 'reasoning') && { continues }),
          }),
        );
      pending = [];
    };
    parts.forEach((part, index) => {
      if (part.kind === 'text') {
        pending.push(part);
        return;
      }
      // Must come before the part's own rows to keep the order. It also runs for reasoning that is
      // not shown, so such a part still separates the texts around it.
      flush();
      if (part.kind === 'tool') {
        const made = byPart.get(part) ?? toolRows(`${id}:${part.id}`, part, settings);
        byPart.set(part, made);
        rows.push(...made);
      } else if (settings.showReasoning) {
        const { text, done, durationMs } = part;
        // The id takes the part's index, which does not shift when other rows are hidden. A
        // duration of 0 is kept; only a missing one is left out.
        rows.push({ kind: 'reasoning', id: `${id}:r${index}`, text, streaming: streaming && !done, ...(durationMs === undefined ? {} : { durationMs }) });
      }
    });
    // Text at the end has no later part to push it out.
    flush();
    return rows;
  }

  function personRows(message: { id: string; text?: string; files?: { name: string }[]; createdAt: number }): ThreadRow[] {
    // Attached files come first, then the large files found within the text.
    const chips = [...(message.files ?? []), ...largeFiles(message.text ?? '')].map((file) => file.name);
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
    // A stored answer no longer streams, and carries its completion time or, without one, its
    // creation time.
    if (message.role === 'assistant') return partsToRows({ ...message, streaming: false, at: message.completedAt || message.createdAt }, settings);
    if (message.role === 'user') {
      if (!isHarnessNote(message.text)) return personRows(message);
      return message.text.includes(RESTART_NOTE) ? [{ kind: 'system', id: message.id, message: settings.labels.resumed, stays: true }] : [];
    }
    // Compaction messages end up here and draw nothing.
    return [];
  }

  function liveRows(message: LiveMessage, settings: RowOptions): ThreadRow[] {
    if (message.role === 'assistant') return partsToRows({ ...message, at: message.createdAt }, settings);
    return isHarnessNote(message.text) ? [] : personRows(message);
  }

  function rowsOf(message: Message, settings: RowOptions, { lastFailed, last }: { lastFailed?: Message; last?: Message }): MessageRows {
    // These rows depend on the message and the options alone. The endings below also depend on
    // their place in the chat.
    if (message.role !== 'system' || message.kind === 'compaction') return remembered(message, storedRows, settings);
    if (message.kind === 'undone')
      return remembered(message, ({ id, text, removed }) => [{ kind: 'undone', id, text: userVisibleText(text), ...(removed && { removed }) }], settings);
    const { labels, errorMessage } = settings;
    const failed = message.kind === 'failed';
    // How to go on is worth saying only where the chat still stands there.
    const words = failed ? (message === lastFailed && errorMessage) || labels.failed : message.cutOff && message === last ? labels.cutOff : labels.stopped;
    // A remembered row counts only while its words still fit. When a cut-off message stops being
    // the last, its words change from labels.cutOff to labels.stopped, and it gets a new row.
    const known = byMessage.get(message);
    const row = known?.[0];
    if (row && 'message' in row && row.message === words) return known!;
    const rows: MessageRows = [{ kind: failed ? 'error' : 'system', id: message.id, message: words }];
    byMessage.set(message, rows);
    return rows;
  }

  function remembered<M extends object>(message: M, make: (message: M, settings: RowOptions) => ThreadRow[], settings: RowOptions): MessageRows {
    // The maker is not part of the key: the first one to see a message object settles its rows. An
    // empty list counts as remembered, too.
    let rows = byMessage.get(message);
    if (!rows) {
      rows = make(message, settings);
      byMessage.set(message, rows);
    }
    return rows;
  }

  /** The history, read again only when it or what its rows depend on has changed. */
  let stored: { history: readonly Message[]; settings: RowOptions; ids: Set<string>; rows: MessageRows[] } | undefined;

  return (history, live, settings) => {
    const sameLabels = options && sameContent(options.labels, settings.labels);
    const isSame = options && sameOptions(options, settings) && sameLabels;
    if (!isSame) {
      byMessage = new WeakMap();
      byPart = new WeakMap();
    }
    options = settings;
    // A new errorMessage alone repeats this pass but keeps the remembered rows; rowsOf then
    // replaces just the failure whose words differ.
    if (!isSame || stored?.history !== history || stored.settings.errorMessage !== settings.errorMessage) {
      const lastFailed = history.findLast((message) => message.role === 'system' && message.kind === 'failed');
      const endings = { lastFailed, last: history.at(-1) };
      // An overtaken message leaves an empty list, not a gap, because rows must stay in step with
      // history: the lookup below goes by index.
      const rows = history.map((message, index) => (isOvertaken(history, index) ? [] : rowsOf(message, settings, endings)));
      stored = { history, settings, ids: new Set(history.map(({ id }) => id)), rows };
    }
    const { ids, rows } = stored;
    const newer = new Map(live.flatMap((message) => (ids.has(message.id) ? [[message.id, message]] : [])));
    // The live copy of a message is newer than the stored one and takes its place.
    const past = newer.size === 0 ? rows : history.map(({ id }, index) => (newer.has(id) ? remembered(newer.get(id)!, liveRows, settings) : rows[index]!));
    // Live messages that the history does not know yet follow at the end, in the order given.
    const shown = list([...past, ...live.flatMap((message) => (ids.has(message.id) ? [] : [remembered(message, liveRows, settings)]))]);
    // Cleans up only now and then, as ids of rows no longer shown pile up. With 50 rows shown, it
    // starts once more than 200 texts are remembered.
    if (texts.size > 2 * shown.length + 100) {
      const kept = new Set(shown.map(({ id }) => id));
      texts = new Map([...texts].filter(([id]) => kept.has(id)));
    }
    return shown;
  };
}

/** One reading without memory, for callers that look at a chat once. */
export const buildRows: BuildRows = (history, live, options) => createRowBuilder()(history, live, options);
