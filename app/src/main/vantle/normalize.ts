/**
 * Turns what the engine sends and stores into the window's records. Nothing here throws on malformed input:
 * missing or ill-typed fields become defaults and long texts are cut.
 */
import type {
  Approval,
  EngineEvent,
  FileChange,
  Message,
  Part,
  Question,
  QuestionItem,
  QuestionOption,
  Session,
  StepError,
  Todo,
  TodoStatus,
  TokenCounts,
  ToolFile,
  ToolPart,
} from '@agent-vantle/contract';
import { isUntitled } from './titles';

/**
 * Compared by exact name, unlike the plan tool, so a prefixed name doesn't count. A successful
 * call of one of these makes `eventsOf` report changed files.
 */
export const EDIT_TOOLS = ['write', 'edit', 'apply_patch', 'patch', 'multiedit'];
/** The plan tool, bare or with its tool server's prefix. */
export const TODO_TOOL = /(?:^|_)todo_update$/;
/**
 * `normaliseTodos` looks a status up here; one that isn't listed becomes 'pending'.
 */
export const TODO_STATUSES: readonly TodoStatus[] = ['pending', 'in_progress', 'completed', 'cancelled'];
/** The engine's own skills, which the person never sees. */
export const HIDDEN_SKILLS = ['vantle', 'customize-vantle'];

/**
 * Keyed by the action of a permission request. An action without an entry gets the general title
 * in `approvalFrom`.
 */
export const APPROVAL_TITLES: Record<string, string> = {
  shell: 'Run a command',
  bash: 'Run a command',
  edit: 'Edit files',
  write: 'Write a file',
  webfetch: 'Open a web page',
  external_directory: 'Use a folder outside the project',
  read: 'Read a file',
  question: 'Ask you a question',
  skill: 'Use a skill',
  subagent: 'Start a helper agent',
  doom_loop: 'Keep repeating a step',
};

/** Texts of an oversized tool input are cut to this length. */
export const CUT_INPUT_TEXT = 2000;
/**
 * Measured on the input's JSON text, in string characters and not bytes.
 */
const INPUT_JSON = 20_000;
const OUTPUT = 20_000;
/**
 * The default limit of `str`, and the length from which `personText` takes the notes off first.
 */
const TEXT = 200_000;
const PATH = 4096;
const ID = 200;
/**
 * 4,194,304 characters for one unfinished event of the stream.
 */
const STREAM_BUFFER = 4 * 1024 * 1024;

// --- values ----------------------------------------------------------------------------------

type Fields = Record<string, unknown>;

/**
 * Gives a string in every case. Callers rely on the empty result for their defaults, as in `str(x)
 * || 'attachment'`.
 */
const str = (value: unknown, limit = TEXT) => (typeof value === 'string' ? value.slice(0, limit) : '');
/**
 * Null stands for "no number", which keeps a real 0 apart from a missing value. Numeric strings,
 * NaN and Infinity count as missing.
 */
const num = (value: unknown) => (typeof value === 'number' && Number.isFinite(value) ? value : null);
const count = (value: unknown) => num(value) ?? 0;
/**
 * Without a limit, `slice(0, undefined)` copies the whole array.
 */
const list = (value: unknown, limit?: number): unknown[] => (Array.isArray(value) ? value.slice(0, limit) : []);
/**
 * Lets nested lookups such as `fields(fields(x).a).b` run on anything: a wrong type gives an empty
 * object, and the field is then undefined. Arrays pass as objects.
 */
const fields = (value: unknown): Fields => (typeof value === 'object' && value !== null ? (value as Fields) : {});
const textOrNull = (value: unknown) => (typeof value === 'string' ? value : null);
/**
 * Expects an object with an `id`; a bare string gives null.
 */
const modelId = (value: unknown) => textOrNull(fields(value).id);

function boundedInput(input: unknown, tool: string): Fields {
  const whole = fields(input);
  if (JSON.stringify(whole).length <= INPUT_JSON) return whole;
  const flat: Fields = {};
  for (const [key, value] of Object.entries(whole)) {
    if (typeof value === 'string') flat[key] = value.slice(0, CUT_INPUT_TEXT);
    else if (typeof value === 'number' || typeof value === 'boolean') flat[key] = value;
  }
  // A long plan is read again from its call.
  if (TODO_TOOL.test(tool)) flat.todos = normaliseTodos(whole);
  return flat;
}

/**
 * Splits mixed content into one text and a list of files. A file without a `uri` is left out.
 */
function toolContent(content: unknown): { output: string; files: ToolFile[] } {
  const texts: string[] = [];
  const files: ToolFile[] = [];
  for (const item of list(content).map(fields)) {
    if (item.type === 'text' && typeof item.text === 'string') texts.push(item.text);
    if (item.type === 'file' && typeof item.uri === 'string') files.push({ uri: item.uri, mime: str(item.mime, 200), name: str(item.name, 300) || null });
  }
  // Cut after joining, so the limit holds for the whole output and not for each piece.
  return { output: str(texts.join('\n'), OUTPUT), files };
}

/**
 * The code is kept when it looks like an identifier of at most 64 characters:
 * 'provider.rate-limit' passes, 'rate limit' becomes 'engine_error'. A status of 0 counts as
 * absent.
 */
function errorOf(error: unknown): StepError {
  const { type, message, status } = fields(error);
  return {
    code: typeof type === 'string' && /^[A-Za-z][\w.-]{0,63}$/.test(type) ? type : 'engine_error',
    message: str(message, 2000) || 'The step could not finish.',
    ...(count(status) !== 0 && { status: count(status) }),
  };
}

function tokenCounts(tokens: unknown): TokenCounts {
  const { input, output, reasoning, cache } = fields(tokens);
  return { input: count(input), output: count(output), reasoning: count(reasoning), cacheRead: count(fields(cache).read) };
}

// --- the event stream ------------------------------------------------------------------------

export interface SseParser {
  /** The frames that this text completed. */
  push(text: string): unknown[];
}

/**
 * The buffer belongs to one stream, so a new connection needs a new parser. Text may break off
 * anywhere: after `data: {"a":1}\n\ndata: {"b"` the first push returns the object with `a` and
 * keeps the rest; a second push of `:2}\n\n` then returns the object with `b`.
 */
export function createSseParser(): SseParser {
  let buffer = '';
  return {
    push(text) {
      buffer += text;
      const blocks = buffer.split('\n\n');
      // The last piece is the unfinished event, or an empty string when the text ended exactly on
      // a blank line.
      buffer = blocks.pop() ?? '';
      // Checked after the complete blocks were taken out, so an oversized remainder doesn't cost
      // the events before it. What later arrives of a dropped one-line event has no `data:` in
      // front and yields nothing.
      if (buffer.length > STREAM_BUFFER) buffer = '';
      return blocks.flatMap((block) => {
        // Several `data:` lines of one event form one text, joined by line breaks; other lines,
        // such as comments, are ignored.
        const data = block
          .split('\n')
          .filter((line) => line.startsWith('data:'))
          .map((line) => line.slice(5).trimStart())
          .join('\n');
        if (!data) return [];
        try {
          return [JSON.parse(data)];
        } catch {
          // A broken message says nothing that could be shown; the next one stands on its own.
          return [];
        }
      });
    },
  };
}

/**
 * What must be remembered between events, because the name is read from the start of a call and
 * the input from the call itself, not from the result.
 */
interface RunningCall {
  name: string;
  input: Fields;
  startedAt?: number;
}

/**
 * `eventsOf` changes this map, so the same state has to be passed for all frames of a stream.
 */
export interface MapperState {
  /** Tool calls whose result has not come yet, by chat and call id. */
  tools: Map<string, RunningCall>;
}

export const createMapperState = (): MapperState => ({ tools: new Map() });

/**
 * The id is cut to the same length as in `finishedPart`, so both parts of one call carry the same
 * id.
 */
const runningPart = (id: string, call: RunningCall): ToolPart => ({
  kind: 'tool',
  id: id.slice(0, ID),
  tool: call.name,
  status: 'running',
  input: call.input,
  startedAt: call.startedAt,
});

/**
 * Joins the remembered name, input and start with the content, error and exit code of the result.
 */
function finishedPart(data: Fields, call: RunningCall, at: number, failed: boolean): ToolPart {
  const { output, files } = toolContent(data.content);
  // Exit code 0 must survive, hence the comparison with null further down and not a test for
  // truth.
  const exit = num(fields(data.metadata).exit);
  return {
    kind: 'tool',
    id: str(data.id, ID),
    tool: call.name,
    status: failed ? 'error' : 'completed',
    input: call.input,
    output,
    ...(files.length && { files }),
    ...(failed && { error: errorOf(data.error) }),
    ...(call.startedAt !== undefined && { startedAt: call.startedAt }),
    endedAt: at,
    ...(exit !== null && { exit }),
  };
}

/**
 * Goes through the union member by member, so a `type` stays tied to its own `data`. `mapFrame`
 * adds the chat and the time afterwards.
 */
type Unaddressed = EngineEvent extends infer E ? (E extends { at: number; type: infer T; data: infer D } ? { type: T; data: D } : never) : never;

/** The window's events for one frame of the engine's stream; none for frames that concern nobody. */
export function mapFrame(frame: unknown, state: MapperState): EngineEvent[] {
  const { type, created, data: payload } = fields(frame);
  if (typeof type !== 'string') return [];
  const data = fields(payload);
  // A frame without a usable time gets the moment of its arrival.
  const at = num(created) ?? Date.now();
  const isForm = type === 'form.created';
  // A new form carries its chat inside `form`, other frames directly in the data. Without one, the
  // event has no `sessionId` at all.
  const chat = isForm ? str(fields(data.form).sessionID, ID) || undefined : (textOrNull(data.sessionID) ?? undefined);
  return eventsOf(type, data, at, state).map(
    (event) => ({ type: event.type, ...(chat !== undefined && { sessionId: chat }), at, data: event.data }) as EngineEvent,
  );
}

function eventsOf(type: string, data: Fields, at: number, state: MapperState): Unaddressed[] {
  const id = str(data.sessionID, ID);
  // Not checked, so it can be undefined; a failed step therefore adds it conditionally.
  const messageId = data.assistantMessageID as string;
  const ordinal = count(data.ordinal);
  const callId = str(data.id);
  // Many models number their calls anew in each chat.
  const callKey = `${id} ${callId}`;

  // Handles one frame at a time. Tool frames are the ones that depend on earlier frames, through
  // `state.tools`.
  switch (type) {
    case 'session.created': {
      const session = {
        id,
        directory: str(fields(data.location).directory, PATH),
        title: '',
        model: modelId(data.model),
        agent: 'build',
        createdAt: at,
        updatedAt: at,
        busy: false,
      };
      return [{ type, data: { session } }];
    }
    // The updates of a chat hold its id and the changed field alone, so the receiver has to merge
    // them into what it has.
    case 'session.renamed':
      return [{ type: 'session.updated', data: { session: { id, title: str(data.title, 300) } } }];
    case 'session.model.selected':
      return [{ type: 'session.updated', data: { session: { id, model: modelId(data.model) } } }];
    case 'session.agent.selected':
      return [{ type: 'session.updated', data: { session: { id, agent: str(data.agent, 60) } } }];
    case 'session.deleted':
      return [{ type, data: {} }];
    case 'session.execution.started':
      return [{ type: 'turn.started', data: {} }];
    case 'session.execution.succeeded':
      return [{ type: 'turn.completed', data: {} }];
    case 'session.execution.failed':
      return [{ type: 'turn.failed', data: { error: errorOf(data.error) } }];
    case 'session.execution.interrupted':
      return [{ type: 'turn.interrupted', data: { reason: str(data.reason, 40) } }];
    case 'session.step.started':
      return [{ type: 'turn.step', data: { messageId, model: modelId(data.model) } }];
    case 'session.step.failed':
      // The same type as a failed execution; `step: true` tells the two apart.
      return [{ type: 'turn.failed', data: { error: errorOf(data.error), step: true, ...(messageId && { messageId }) } }];
    case 'session.step.ended':
      // The event says that files changed but not which: its list is left empty here and in the
      // other places that send it.
      return list(data.files).length ? [{ type: 'files.changed', data: { files: [] } }] : [];
    case 'session.retry.scheduled': {
      // The engine names a point in time and the window gets a wait. With `at` 1,000 and a retry
      // at 4,000 that is 3,000; a time that has passed or is missing gives 0.
      const delayMs = Math.max(0, (num(data.at) ?? at) - at);
      return [{ type: 'turn.retrying', data: { attempt: num(data.attempt) ?? 1, delayMs, error: errorOf(data.error) } }];
    }
    case 'session.text.delta':
    case 'session.reasoning.delta': {
      const kind = type === 'session.text.delta' ? 'text' : 'reasoning';
      return [{ type: 'turn.delta', data: { messageId, kind, ordinal, delta: str(data.delta, 100_000) } }];
    }
    case 'session.text.ended':
    case 'session.reasoning.ended': {
      const kind = type === 'session.text.ended' ? 'text' : 'reasoning';
      // Carries the full text under the same message, kind and ordinal as the deltas before it.
      return [{ type: 'turn.part', data: { messageId, part: { kind, ordinal, text: str(data.text), done: true } } }];
    }
    case 'session.tool.input.started': {
      // The input is still being written at this point, so it starts empty. The entry is needed
      // for the name, which the next event is not read for.
      const call = { name: str(data.name, 200), input: {}, startedAt: at };
      state.tools.set(callKey, call);
      return [{ type: 'turn.part', data: { messageId, part: runningPart(callId, call) } }];
    }
    case 'session.tool.called': {
      const name = state.tools.get(callKey)?.name ?? '';
      // Replaces the earlier start time, so the duration counts from the call and not from the
      // writing of its input. `toolPart` prefers `time.ran` for stored calls in the same way.
      const call = { name, input: boundedInput(data.input, name), startedAt: at };
      state.tools.set(callKey, call);
      const started: Unaddressed = { type: 'turn.part', data: { messageId, part: runningPart(callId, call) } };
      if (!TODO_TOOL.test(call.name)) return [started];
      // Reads the raw input, not the bounded one, and uses the chat's id as the task id.
      return [started, { type: 'plan.updated', data: { taskId: id, todos: normaliseTodos(data.input) } }];
    }
    case 'session.tool.success':
    case 'session.tool.failed': {
      // A result whose start was not seen still gives a part, with an empty name. That name
      // matches no edit tool, so no file events follow.
      const call = state.tools.get(callKey) ?? { name: '', input: {} };
      // The result is the last use of the entry; without this, finished calls would pile up in the
      // map.
      state.tools.delete(callKey);
      const failed = type === 'session.tool.failed';
      const events: Unaddressed[] = [{ type: 'turn.part', data: { messageId, part: finishedPart(data, call, at, failed) } }];
      if (failed || !EDIT_TOOLS.includes(call.name)) return events;
      events.push({ type: 'files.changed', data: { files: [] } });
      // Tools name the field either way. If neither is a string, a `write` reports changed files
      // but no produced file.
      const path = textOrNull(call.input.path) ?? textOrNull(call.input.filePath);
      if (call.name === 'write' && path !== null) events.push({ type: 'file.produced', data: { path } });
      return events;
    }
    case 'session.compaction.started':
      return [{ type: 'context.compacting', data: { reason: str(data.reason, 20) } }];
    case 'session.compaction.ended':
      return [{ type: 'context.compacted', data: { handoffPath: null } }];
    case 'session.compaction.failed':
      // A failed compaction ends with the same event type as a successful one, so whoever reacted
      // to the start needs to wait for one type alone.
      return [{ type: 'context.compacted', data: { failed: true, error: errorOf(data.error), handoffPath: null } }];
    case 'session.revert.committed':
      return [
        { type: 'files.changed', data: { files: [] } },
        { type: 'session.updated', data: { session: { id } } },
      ];
    case 'session.usage.updated':
      return [{ type: 'usage.updated', data: tokenCounts(data.tokens) }];
    case 'permission.asked':
      return [{ type: 'approval.requested', data: approvalFrom(data) }];
    case 'permission.replied':
      return [{ type: 'approval.resolved', data: { requestId: str(data.requestID, ID), decision: str(data.reply, 20) } }];
    case 'form.created': {
      const question = questionFrom(data.form);
      return question ? [{ type: 'question.requested', data: question }] : [];
    }
    case 'form.replied':
    case 'form.cancelled':
      return [{ type: 'question.resolved', data: { questionId: str(data.id, ID), dismissed: type === 'form.cancelled' } }];
    default:
      // Unknown types are passed over, so a new kind of event doesn't disturb the stream.
      return [];
  }
}

// --- stored records --------------------------------------------------------------------------

export function normaliseSession(session: unknown, busy = false): Session {
  // `busy` comes from the caller, since it is not read from the stored record.
  const record = fields(session);
  const time = fields(record.time);
  const createdAt = count(time.created);
  const parentId = str(record.parentID, ID);
  return {
    id: str(record.id, ID),
    directory: str(fields(record.location).directory, PATH),
    // A chat that nobody has named yet has the engine's own words there.
    title: isUntitled(record.title) ? '' : str(record.title, 300),
    model: modelId(record.model),
    agent: str(record.agent) || 'build',
    createdAt,
    updatedAt: num(time.updated) ?? createdAt,
    busy,
    ...(record.revert ? { reverted: true as const } : {}),
    ...(parentId && { parentId }),
  };
}

/** The engine writes the path as it is behind the scheme, with one more slash before a drive letter. */
const attachedPath = (uri: string): string => (uri.startsWith('file://') ? uri.slice(7).replace(/^\/(?=[A-Za-z]:)/, '') : '');

/**
 * The stored counterpart of `runningPart` and `finishedPart`: one record already holds the call
 * and its result.
 */
export function toolPart(record: unknown): ToolPart {
  const item = fields(record);
  const state = fields(item.state);
  const time = fields(item.time);
  const metadata = fields(state.metadata);
  // Whatever is not finished or failed counts as running, including 'streaming' and unknown
  // states. Output and end time are then left out.
  const status = state.status === 'completed' || state.status === 'error' ? state.status : 'running';
  const running = status === 'running';
  const { output, files } = toolContent(state.content);
  const startedAt = num(time.ran) ?? num(time.created);
  const endedAt = running ? null : num(time.completed);
  const exit = num(metadata.exit);
  return {
    kind: 'tool',
    id: str(item.id, ID),
    tool: str(item.name, 200),
    status,
    input: state.status === 'streaming' ? {} : boundedInput(state.input, str(item.name)),
    ...(!running && { output }),
    ...(files.length && { files }),
    ...(status === 'error' && { error: errorOf(state.error) }),
    ...(startedAt !== null && { startedAt }),
    ...(endedAt !== null && { endedAt }),
    ...(exit !== null && { exit }),
    ...(metadata.truncated === true && { truncated: true }),
  };
}

function storedPart(content: unknown): Part[] {
  const item = fields(content);
  if (item.type === 'text') return [{ kind: 'text', text: str(item.text), done: true }];
  if (item.type === 'tool') return [toolPart(item)];
  if (item.type !== 'reasoning') return [];
  const { created, completed } = fields(item.time);
  // A time of 0 counts as missing, so a half-timed record gets no duration instead of a huge one.
  const timed = count(created) !== 0 && count(completed) !== 0;
  return [{ kind: 'reasoning', text: str(item.text), done: true, ...(timed && { durationMs: Math.max(0, count(completed) - count(created)) }) }];
}

/** The agent's notes end a person's message. The window knows them by their end, so of a long message they go first. */
function personText(value: unknown): string {
  const text = typeof value === 'string' ? value : '';
  // Example: 200,500 characters, the last 700 of them notes. A plain cut would take off the
  // closing tag and leave broken notes visible; removing the notes first leaves 199,800 characters
  // of the person's own text. `lastIndexOf` spares an earlier tag that the person quoted.
  const notes = text.length > TEXT && text.endsWith('</work_mode>') ? text.lastIndexOf('\n\n<work_mode>') : -1;
  return str(notes < 0 ? text : text.slice(0, notes));
}

export function normaliseMessages(records: unknown): Message[] {
  return list(records).flatMap((record): Message[] => {
    const message = fields(record);
    // A record without an id is dropped, the others keep their order.
    if (typeof message.id !== 'string') return [];
    const time = fields(message.time);
    const base = { id: message.id, createdAt: count(time.created) };
    if (message.type === 'user') {
      const files = list(message.files)
        .map(fields)
        .map((file) => {
          const path = attachedPath(str(file.uri, PATH));
          return { name: str(file.name, 300) || 'attachment', mime: str(file.mime, 200), ...(path && { path }) };
        });
      return [{ ...base, role: 'user', text: personText(message.text), files, parts: [] }];
    }
    if (message.type === 'assistant') {
      const snapshot = list(fields(message.snapshot).files);
      const changed = snapshot.filter((path): path is string => typeof path === 'string').slice(0, 200);
      return [
        {
          ...base,
          role: 'assistant',
          completedAt: num(time.completed),
          model: modelId(message.model),
          agent: textOrNull(message.agent),
          finish: textOrNull(message.finish),
          parts: list(message.content).flatMap(storedPart),
          ...(message.tokens ? { tokens: tokenCounts(message.tokens) } : {}),
          ...(snapshot.length && { changed }),
        },
      ];
    }
    // An idle record is judged by its outcome, so an idle one with outcome 'failed' becomes a
    // 'failed' notice; outcomes outside the three kinds below leave no message.
    const kind = message.type === 'idle' ? message.outcome : message.type;
    if (kind !== 'compaction' && kind !== 'failed' && kind !== 'interrupted') return [];
    return [{ ...base, role: 'system', kind, text: '', parts: [] }];
  });
}

/**
 * Entries without a file name are left out, and an unknown status is shown as 'modified'.
 */
export function normaliseDiff(changes: unknown): FileChange[] {
  return list(changes)
    .map(fields)
    .filter((change) => str(change.file))
    .map((change) => ({
      path: str(change.file, PATH),
      status: change.status === 'added' || change.status === 'deleted' ? change.status : 'modified',
      additions: count(change.additions),
      deletions: count(change.deletions),
      patch: str(change.patch, 400_000),
    }));
}

export function approvalFrom(request: unknown): Approval {
  const record = fields(request);
  const action = str(record.action, 100);
  const files = list(fields(record.metadata).files, 50).map(fields);
  const toolCallId = str(record.toolCallID, ID);
  const starts = list(fields(record.metadata).starts, 20).map((program) => str(program, 1000));
  // Read without a limit on purpose: the check below has to see the true number. With 51 places
  // the field is left out altogether; a list cut to 50 here would pass that check.
  const places = list(fields(record.metadata).places).map((place) => str(place, PATH));
  return {
    requestId: str(record.id, ID),
    sessionId: str(record.sessionID, ID),
    action,
    resources: list(record.resources, 50).map((resource) => str(resource, 4000)),
    save: list(record.save, 20).map((pattern) => str(pattern, 400)),
    title: Object.hasOwn(APPROVAL_TITLES, action) ? (APPROVAL_TITLES[action] as string) : 'Allow this step',
    metadata: {
      ...(files.length && {
        files: files.map((file) => ({
          path: str(file.path, PATH),
          status: str(file.status, 20),
          additions: count(file.additions),
          deletions: count(file.deletions),
          patch: str(file.patch, 100_000),
        })),
      }),
      // A part of them would speak for folders that the others lie in.
      ...(places.length > 0 && places.length <= 50 && { places }),
      ...(starts.length > 0 && { starts }),
    },
    ...(toolCallId && { toolCallId }),
  };
}

// --- plans -----------------------------------------------------------------------------------

export function normaliseTodos(input: unknown): Todo[] {
  // Missing ids are numbered before empty steps are removed, so three steps with an empty second
  // one get '1' and '3'.
  return list(fields(input).todos, 50)
    .map(fields)
    .map((item, index) => ({
      id: str(item.id, 40) || String(index + 1),
      content: str(item.content, 500).trim(),
      status: TODO_STATUSES.find((status) => status === item.status) ?? 'pending',
    }))
    .filter((item) => item.content);
}

/**
 * Steps are matched by wording, not by id: 'Run  Tests ' and 'run tests' are the same step.
 */
const stepKey = (item: Todo) => item.content.toLowerCase().replace(/\s+/g, ' ').trim();

/** A plan after an update: steps that the agent dropped stay in their place, done or crossed out. */
export function keepSteps(previous: Todo[], next: Todo[]): Todo[] {
  const nextKeys = new Set(next.map(stepKey));
  // Without a single common step it is a new plan, which replaces the old one whole. An empty
  // update therefore clears the plan.
  if (!previous.some((item) => nextKeys.has(stepKey(item)))) return next;
  const result = [...next];
  // The place of the last old step that was found or put back. From -1, a dropped first step lands
  // at index 0.
  let cursor = -1;
  for (const item of previous) {
    // Searches the growing result, so a dropped step that occurs twice in the old plan is put back
    // once.
    const place = result.findIndex((other) => stepKey(other) === stepKey(item));
    if (place >= 0) {
      cursor = place;
      continue;
    }
    let id = item.id;
    // Agents may number anew: if dropped step '2' meets a new step '2', it becomes 'k2', and 'kk2'
    // if that is taken as well.
    while (result.some((other) => other.id === id)) id = `k${id}`;
    cursor += 1;
    // With A, B, C before and A, C after, B goes back between them: A sets the cursor to 0, B is
    // inserted at 1, C is found at 2. B is crossed out unless it was completed.
    result.splice(cursor, 0, { ...item, id, status: item.status === 'completed' ? 'completed' : 'cancelled' });
  }
  return result;
}

/**
 * Replays the stored plan calls in message order through `keepSteps`, starting from an empty plan.
 * Failed calls don't count.
 */
export function todosFromMessages(messages: Message[]): Todo[] {
  return (
    messages
      .flatMap((message) => message.parts)
      .filter((part): part is ToolPart => part.kind === 'tool' && part.status !== 'error' && TODO_TOOL.test(part.tool))
      // An update that is still being written says nothing yet.
      .filter((part) => Array.isArray(part.input.todos))
      .reduce<Todo[]>((plan, part) => keepSteps(plan, normaliseTodos(part.input)), [])
  );
}

// --- questions -------------------------------------------------------------------------------

const RECOMMENDED = /\s*\(\s*recommended\s*\)\s*$/i;

export function questionOptions(options: unknown): QuestionOption[] {
  const rows = list(options, 20)
    .map(fields)
    .map((option) => {
      // The full label stays the fallback value, because the engine knows the option by it:
      // 'Postgres (Recommended)' is shown as 'Postgres' but answered in full. A label that is
      // nothing but the marker is shown unchanged.
      const given = str(option.label, 300);
      const description = str(option.description, 1000);
      return {
        label: given.replace(RECOMMENDED, '') || given,
        value: str(option.value, 300) || given,
        ...(description && { description }),
        recommended: option.recommended === true || RECOMMENDED.test(given),
      };
    });
  // The first recommended option moves to the top and keeps its flag; further ones lose theirs and
  // stay in order.
  const best = rows.findIndex((row) => row.recommended);
  const plain = rows.map(({ recommended: _, ...row }): QuestionOption => row);
  if (best < 0) return plain;
  return [{ ...(plain[best] as QuestionOption), recommended: true }, ...plain.filter((_, index) => index !== best)];
}

/**
 * Null means that there is nothing to ask: the form is of another kind or has no usable field.
 * `eventsOf` then sends no event.
 */
export function questionFrom(form: unknown): Question | null {
  const record = fields(form);
  const kind = fields(record.metadata).kind;
  if (kind !== undefined && kind !== 'question') return null;
  const usable = list(record.fields, 10)
    .map(fields)
    .filter((field) => typeof field.key === 'string' && (field.type === 'string' || field.type === 'multiselect'));
  if (!usable.length) return null;
  const toolCallId = str(record.toolCallID, ID);
  // `questions` and `keys` come from the same filtered list, so their indexes match. `formAnswer`
  // depends on that.
  return {
    questionId: str(record.id, ID),
    sessionId: str(record.sessionID, ID),
    questions: usable.map((field): QuestionItem => {
      // Shown besides the description; without a description the title also serves as the
      // question.
      const header = str(field.title, 300);
      return {
        question: str(field.description, 2000) || str(field.title, 2000),
        ...(header && { header }),
        options: questionOptions(field.options),
        multiple: field.type === 'multiselect',
        custom: field.custom !== false,
      };
    }),
    keys: usable.map((field) => field.key as string),
    ...(toolCallId && { toolCallId }),
  };
}

/** What the engine takes for a form: the chosen labels as their values, typed texts as they are. */
export function formAnswer(question: Question, answers: unknown): Record<string, string | string[]> {
  // One list of texts per question, in the order of the questions. A missing list counts as
  // unanswered.
  const given = list(answers);
  return Object.fromEntries(
    question.questions.map((item, index) => {
      // A text that equals a label becomes that option's value, and one that matches none is kept
      // as typed. With label 'Postgres' and value 'pg', 'Postgres' gives 'pg' and 'SQLite' stays
      // 'SQLite'.
      const chosen = list(given[index])
        .map((text) => String(text).slice(0, CUT_INPUT_TEXT))
        .filter(Boolean)
        .map((text) => item.options.find((option) => option.label === text)?.value ?? text);
      // A multiple choice gives an array, possibly empty; a single one gives its first text, or an
      // empty string without an answer.
      return [question.keys?.[index] ?? '', item.multiple ? chosen : (chosen[0] ?? '')];
    }),
  );
}
