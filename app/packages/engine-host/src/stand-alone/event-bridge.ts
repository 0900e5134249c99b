/** Turns the engine's frames into the stand-alone host's events. Missing fields take a default; no frame makes it fail. */
import type { EngineEventType, FileChange, Todo } from '@agent-vantle/contract';

// Frames of every engine version come through here, so nothing about their fields is taken for granted.
// biome-ignore lint/suspicious/noExplicitAny: see above.
type Loose = any;

/**
 * sessionId is null when the frame names no session, and at falls back to the present time when
 * the frame has no numeric created.
 */
export interface BridgeEvent {
  type: EngineEventType;
  sessionId: string | null;
  at: number;
  data: Record<string, unknown>;
}

export interface EventBridge {
  /**
   * Gives an empty list for a frame that means nothing to the host, and more than one event when a
   * tool result also changes a plan or a file.
   */
  map(frame: Loose): BridgeEvent[];
}

/**
 * An event before map adds the session and the time, which are the same for every event of one
 * frame.
 */
type Mapped = [type: EngineEventType, data: Record<string, unknown>];

/**
 * A form field of a type outside this set is left out of the question.
 */
const FIELD_TYPES = new Set(['string', 'number', 'integer', 'boolean', 'multiselect']);
const TODO_STATES = new Set(['pending', 'in_progress', 'completed', 'cancelled']);
const MOST_TODOS = 100;
const FILE_TOOLS = new Set(['edit', 'write', 'patch', 'apply_patch']);

const listOf = (value: unknown): Loose[] => (Array.isArray(value) ? value : []);
/**
 * 0 and false are kept as '0' and 'false'; just null and undefined become ''.
 */
const textOf = (value: unknown): string => (value === undefined || value === null ? '' : String(value));

/**
 * The default covers undefined and the ?? below covers null. Newer and flatter shapes are both
 * read, with the nested location and time winning over plain fields. busy is always false here; a
 * caller that knows better overrides it.
 */
export function sessionFrom(session: Loose = {}) {
  const { sessionID, id, location, directory, title, slug, model, agent, time, created, updated } = session ?? {};
  return {
    id: sessionID ?? id,
    directory: location?.directory ?? directory ?? null,
    title: title ?? slug ?? '',
    model: model?.id ?? null,
    agent: agent ?? 'build',
    createdAt: time?.created ?? created ?? null,
    updatedAt: time?.updated ?? updated ?? null,
    busy: false,
  };
}

/**
 * A message from the engine serves as the title; without one it is put together, so action 'edit'
 * on ['a', 'b'] reads 'edit: a, b'.
 */
export function approvalFrom(request: Loose) {
  const { id, requestID, sessionID, action, message, metadata } = request ?? {};
  const resources = listOf(request?.resources);
  return {
    requestId: id ?? requestID,
    sessionId: sessionID ?? null,
    action: action ?? null,
    resources,
    title: message ?? `${action ?? 'action'}: ${resources.join(', ')}`,
    metadata: metadata ?? {},
  };
}

/** Takes a form, or a record that holds one. */
export function questionFrom(record: Loose) {
  // When the form is nested, its own id and session win, and those of the record around it fill
  // the gaps.
  const form = record?.form ?? record ?? {};
  const fields = listOf(form.fields).filter((field) => FIELD_TYPES.has(field?.type) && !field.hidden);
  return {
    questionId: form.id ?? record?.formID,
    sessionId: form.sessionID ?? record?.sessionID ?? null,
    title: form.title ?? '',
    fields: fields.map(({ key, type, title = '', description = '', required, options, custom }) => ({
      key,
      type,
      title,
      description,
      ...(required === true && { required }),
      options: listOf(options).map((option) => ({ value: option?.value, label: option?.label, description: option?.description ?? '' })),
      ...(type === 'multiselect' && { multiple: true }),
      ...(custom === true && { custom }),
    })),
  };
}

/**
 * The cut to MOST_TODOS comes before the filter, so invalid entries use up places. Ids are given
 * after it and therefore run from '1' without gaps; they mark a position in this list, not a
 * lasting identity.
 */
export function todosFrom(list: unknown): Todo[] {
  return listOf(list)
    .slice(0, MOST_TODOS)
    .filter((todo) => typeof todo?.content === 'string' && TODO_STATES.has(todo.status))
    .map(({ content, status }, index) => ({ id: String(index + 1), content, status }));
}

/**
 * A string passes through whole. The texts of a list are joined with no separator, and items
 * without text add nothing.
 */
export function outputText(content: unknown): string {
  return typeof content === 'string' ? content : listOf(content).reduce((text, item) => text + (item?.text ?? ''), '');
}

/**
 * The code is the first of type, code and _tag that is present, made a string since it may be a
 * number. { _tag: 'Lost' } gives the code 'Lost' with the default message.
 */
function errorFrom({ error, message }: Loose) {
  return {
    code: String(error?.type ?? error?.code ?? error?._tag ?? 'engine_error'),
    message: error?.message ?? message ?? 'The turn failed.',
  };
}

/**
 * Counts may sit under tokens, under usage or in the data itself. A nested cache.read wins over a
 * flat cacheRead: { input: 1, cache: { read: 7 } } gives input 1, cacheRead 7 and 0 for the
 * others.
 */
function usageFrom(data: Loose) {
  const counts = data.tokens ?? data.usage ?? data;
  const { input = 0, output = 0, reasoning = 0, cache, cacheRead } = counts;
  return { input, output, reasoning, cacheRead: cache?.read ?? cacheRead ?? 0 };
}

/**
 * Null unless the tool is one that edits files and its input has a non-empty path under one of
 * three spellings. The status follows from the tool's name alone, and lines are not counted, so
 * both counts stay 0.
 */
function changedFile(tool: string, input: Loose): FileChange | null {
  const path = [input?.path, input?.filePath, input?.file_path].find((value) => typeof value === 'string');
  return FILE_TOOLS.has(tool) && path ? { path, status: tool === 'write' ? 'added' : 'modified', additions: 0, deletions: 0 } : null;
}

export interface EventBridgeOptions {
  /**
   * Gives the task id that a plan.updated event carries; the chat is null when the frame named no
   * session.
   */
  taskIdFor?: (chat: string | null) => string;
}

/** Good for one event stream: it remembers the calls in flight. */
export function createEventBridge({ taskIdFor = (chat) => `task-${chat}` }: EventBridgeOptions = {}): EventBridge {
  // Keyed by call id. Announcement and call frames write an entry; finish takes it out when the
  // result comes.
  const calls = new Map<string, { tool: string | null; input?: Loose }>();

  // Fixes the kind first and returns a reader, so text and reasoning frames share one body.
  const delta =
    (kind: string) =>
    (data: Loose): Mapped[] => [['turn.delta', { messageId: data.assistantMessageID ?? data.messageID ?? null, kind, delta: textOf(data.delta) }]];
  const part = (data: Loose, fields: object): Mapped => ['turn.part', { messageId: data.assistantMessageID ?? null, part: fields }];
  const ended =
    (kind: string) =>
    (data: Loose): Mapped[] => [part(data, { kind, text: textOf(data.text), done: true })];
  // All frames of one call must yield the same id here, or the result won't find its tool and
  // input.
  const idOf = (data: Loose) => data.callID ?? data.id;
  const failed = (data: Loose): Mapped[] => [['turn.failed', { error: errorFrom(data) }]];
  const compacted = (): Mapped[] => [['context.compacted', { handoffPath: null }]];

  /** The call that a result belongs to; nothing more comes of it. */
  function finish(data: Loose) {
    const id = idOf(data);
    // A result with no remembered call is still reported, with whatever name and input its own
    // frame holds.
    const call = calls.get(id) ?? { tool: data.name ?? data.tool ?? null, input: data.input };
    calls.delete(id);
    return { id, ...call };
  }

  // Maps a frame type to the reader that makes its events. map guarantees that data is not null or
  // undefined, so readers can take it apart directly, but any field in it may be absent.
  const READERS: Record<string, (data: Loose, chat: string | null) => Mapped[]> = {
    'session.created': (data) => [['session.created', { session: sessionFrom(data) }]],
    'session.renamed': ({ title = null }) => [['session.updated', { title }]],
    'session.model.selected': ({ model }) => [['session.updated', { model: model?.id ?? null }]],
    'session.agent.selected': ({ agent = null }) => [['session.updated', { agent }]],
    'session.deleted': () => [['session.deleted', {}]],
    'session.execution.started': () => [['turn.started', {}]],
    'session.execution.succeeded': () => [['turn.completed', {}]],
    'session.execution.interrupted': () => [['turn.interrupted', {}]],
    'session.execution.failed': failed,
    'session.step.failed': failed,
    'session.text.delta': delta('text'),
    'session.reasoning.delta': delta('reasoning'),
    'session.text.ended': ended('text'),
    'session.reasoning.ended': ended('reasoning'),
    'session.tool.input.started'(data) {
      // Keeps the name for later frames that lack one; there is no input to show yet, so no event
      // is sent.
      calls.set(idOf(data), { tool: data.name ?? null });
      return [];
    },
    'session.tool.called'(data) {
      const id = idOf(data);
      // The frame's own name comes first, then the announced one, then the tool field.
      const tool = data.name ?? calls.get(id)?.tool ?? data.tool ?? null;
      // Replaces the announced entry, adding the input that the result needs to report a plan or a
      // file.
      calls.set(id, { tool, input: data.input });
      return [part(data, { kind: 'tool', id, tool, status: 'running', input: data.input ?? null })];
    },
    'session.tool.success'(data, chat) {
      const { id, tool, input } = finish(data);
      // The part goes first, so a listener sees the tool completed before the plan or file that
      // came of it.
      const events = [part(data, { kind: 'tool', id, tool, status: 'completed', output: outputText(data.content) })];
      const file = changedFile(tool ?? '', input);
      // A success frame need not repeat the input: the plan is read from what the call was given.
      if (tool === 'todo_update' && Array.isArray(input?.todos)) events.push(['plan.updated', { taskId: taskIdFor(chat), todos: todosFrom(input.todos) }]);
      if (file) events.push(['files.changed', { files: [file] }]);
      return events;
    },
    'session.tool.failed'(data) {
      // finish also clears a failed call from memory. Its input is not used, as no plan or file is
      // reported for it.
      const { id, tool } = finish(data);
      return [part(data, { kind: 'tool', id, tool, status: 'error', error: errorFrom(data).message })];
    },
    'session.retry.scheduled': ({ attempt = null, delay, delayMs }) => [['turn.retrying', { attempt, delayMs: delay ?? delayMs ?? null }]],
    'session.compaction.started': () => [['context.compacting', {}]],
    'session.compacted': compacted,
    'session.compaction.ended': compacted,
    'session.usage.updated': (data) => [['usage.updated', usageFrom(data)]],
    'permission.asked': (data) => [['approval.requested', approvalFrom(data)]],
    'permission.replied': ({ requestID, id, reply, decision }) => [['approval.resolved', { requestId: requestID ?? id, decision: reply ?? decision ?? null }]],
    'form.created': (data) => [['question.requested', questionFrom(data)]],
    'form.replied': ({ formID, id }) => [['question.resolved', { questionId: formID ?? id, dismissed: false }]],
    'form.cancelled': ({ formID, id }) => [['question.resolved', { questionId: formID ?? id, dismissed: true }]],
  };

  return {
    map(frame) {
      const type = frame?.type;
      // The own-key test keeps inherited names such as 'constructor' from being taken for readers.
      if (typeof type !== 'string' || !Object.hasOwn(READERS, type)) return [];
      const data = frame.data ?? {};
      // Form frames may carry the session inside the form, so that place is tried second.
      const sessionId = data.sessionID ?? data.form?.sessionID ?? null;
      const at = typeof frame.created === 'number' ? frame.created : Date.now();
      return READERS[type]!(data, sessionId).map(([event, fields]) => ({ type: event, sessionId, at, data: fields }));
    },
  };
}
