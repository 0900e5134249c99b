/** Chats, and what the agent asks the person in them. */
import { basename, isAbsolute } from 'node:path';
import type { ApprovalDecision, FileChange } from '@agent-vantle/contract';
import { PROVIDER_ID } from '@agent-vantle/contract/wire';
import { EngineHostError } from '../errors';
import { type Call, sessionPath } from './engine-calls';
import { approvalFrom, outputText, questionFrom, sessionFrom } from './event-bridge';
import type { HostState } from './options';
import type { TaskRecords } from './task-records';

// The engine's records, read as loosely as its frames.
// biome-ignore lint/suspicious/noExplicitAny: see above.
type Loose = any;

/**
 * Used here for arguments that fail a check before any request is sent, so a bad call costs the
 * engine nothing.
 */
const refuse = (message: string) => new EngineHostError('invalid_argument', message);
const DECISIONS: readonly string[] = ['once', 'always', 'reject'];

/**
 * Flattens one engine message into a list of parts. Content that is not a list counts as empty,
 * and a tool item without a state gets null for status and input. An item of another type keeps
 * that type as its kind, with '' when it has no text.
 */
function messageFrom({ id, type, agent, model, time, content, text }: Loose) {
  const parts = (Array.isArray(content) ? content : []).map((item: Loose) =>
    item.type === 'tool'
      ? {
          kind: 'tool',
          id: item.id,
          tool: item.name,
          status: item.state?.status ?? null,
          input: item.state?.input ?? null,
          output: outputText(item.state?.content),
        }
      : { kind: item.type, text: item.text ?? '' },
  );
  // A person's message holds its words in a field of its own.
  if (type === 'user' && parts.length === 0 && typeof text === 'string') parts.push({ kind: 'text', text });
  // The engine's type becomes the role unchanged; messages() has by then kept just 'user' and
  // 'assistant' rows.
  return { id, role: type, agent: agent ?? null, model: model?.id ?? null, createdAt: time?.created ?? null, parts };
}

/**
 * A status given by the engine wins. Otherwise it follows from the two texts: before '' means
 * added, and is tested first, so two empty texts also read as added; before 'x' with after ''
 * means deleted. Absent texts are not '', so such a row is modified.
 */
const STATUS = ({ status, before, after }: Loose): FileChange['status'] => status ?? (before === '' ? 'added' : after === '' ? 'deleted' : 'modified');

/** The engine takes what follows "file://" as it stands. */
const fileFrom = (path: string) => ({
  uri: `file://${path.replaceAll('\\', '/').replace(/^([A-Za-z]:)/, '/$1')}`,
  name: basename(path.replaceAll('\\', '/')),
});

/**
 * The model and agent are set on the chat by requests of their own before the text goes out; the
 * files must be absolute paths to be sent.
 */
export interface Prompt {
  text: string;
  files?: string[];
  model?: string;
  agent?: string;
}

export function createChats(state: HostState, call: Call, tasks: TaskRecords, warm: (folder: string) => Promise<void>) {
  const modelOf = (id: string) => ({ model: { id, providerID: PROVIDER_ID } });
  const setModel = (chat: string, model: string) => call<void>('POST', sessionPath(chat, '/model'), modelOf(model));
  const setAgent = (chat: string, agent: string) => call<void>('POST', sessionPath(chat, '/agent'), { agent });
  const get = async (chat: string) => sessionFrom(await call('GET', sessionPath(chat)));

  return {
    get,
    setModel,
    setAgent,
    // A chat is busy when its id is a key of the object that the active request answers with.
    async list(directory?: string) {
      // The two requests run side by side. If the active one fails, the list still comes back with
      // no chat marked busy; if the session one fails, the whole list fails.
      const [rows, active] = await Promise.all([
        call<Loose[]>('GET', '/api/session', undefined, { directory }),
        call<object>('GET', '/api/session/active').catch(() => ({})),
      ]);
      // The folder is compared again here as an exact string, whatever rows the engine sent. The
      // latest update comes first, and a row without an update time counts as 0 and sinks to the
      // end.
      return rows
        .map((row) => ({ ...sessionFrom(row), busy: Object.hasOwn(active ?? {}, row.id) }))
        .filter((session) => !directory || session.directory === directory)
        .sort((a, b) => (b.updatedAt ?? 0) - (a.updatedAt ?? 0));
    },
    // The default model is read from the settings at each call, so a changed setting applies to
    // the next chat. It stands in just for an undefined model.
    async create(directory: string, { model = state.settings.model, agent }: { model?: string; agent?: string } = {}) {
      if (typeof directory !== 'string' || !isAbsolute(directory)) throw refuse('directory must be an absolute path');
      await warm(directory);
      return sessionFrom(await call('POST', '/api/session', { location: { directory }, ...modelOf(model), ...(agent && { agent }) }));
    },
    async messages(chat: string) {
      // The limit applies before the filter below, so rows of other types use up part of the 200.
      const rows = await call<Loose[]>('GET', sessionPath(chat, '/message'), undefined, { order: 'asc', limit: '200' });
      return rows.filter(({ type }) => type === 'user' || type === 'assistant').map(messageFrom);
    },
    // The order matters: the chat's own record tells which folder to warm, and the model and agent
    // are set before the prompt is posted. A failing step rejects and the prompt is not sent,
    // though a model already set stays set.
    async promptAsync(chat: string, { text, files = [], model, agent }: Prompt) {
      if (typeof text !== 'string' || !text.trim()) throw refuse('text is required');
      const { directory } = await get(chat);
      if (directory) await warm(directory);
      if (model) await setModel(chat, model);
      if (agent) await setAgent(chat, agent);
      const sent = files.filter((path) => typeof path === 'string' && isAbsolute(path)).map(fileFrom);
      await call('POST', sessionPath(chat, '/prompt'), { text, ...(sent.length > 0 && { files: sent }) });
      return { accepted: true };
    },
    abort: (chat: string) => call<void>('POST', sessionPath(chat, '/interrupt')),
    remove: (chat: string) => call<void>('DELETE', sessionPath(chat)),
    compact: (chat: string) => call<void>('POST', sessionPath(chat, '/compact'), {}),
    async diff(chat: string): Promise<FileChange[]> {
      const rows = await call<Loose[]>('GET', sessionPath(chat, '/diff'));
      return rows.map((row) => ({ path: row.file ?? row.path, status: STATUS(row), additions: row.additions ?? 0, deletions: row.deletions ?? 0 }));
    },
    // Stage must succeed before commit: a failed first request throws, and the second is then not
    // sent.
    async undo(chat: string, messageID: string) {
      await call('POST', sessionPath(chat, '/revert/stage'), { messageID, files: true });
      await call('POST', sessionPath(chat, '/revert/commit'));
    },
    todos: tasks.todos,
  };
}

export function createApprovals(call: Call) {
  return {
    list: async (chat: string) => (await call<Loose[]>('GET', sessionPath(chat, '/permission'))).map(approvalFrom),
    // The request id is encoded because it fills a single path segment: 'a/b' goes out as 'a%2Fb'.
    async reply(chat: string, request: string, decision: ApprovalDecision, message?: string) {
      // The type is gone at run time, so the value itself is checked before it reaches the engine.
      if (!DECISIONS.includes(decision)) throw refuse('decision must be once, always or reject');
      await call('POST', sessionPath(chat, `/permission/${encodeURIComponent(request)}/reply`), { decision, ...(message && { message }) });
    },
  };
}

export function createQuestions(call: Call) {
  // Both ids are encoded, the chat's by sessionPath and the question's here, while rest is
  // appended as it stands and must begin with a slash.
  const form = (chat: string, question: string, rest = '') => sessionPath(chat, `/form/${encodeURIComponent(question)}${rest}`);
  return {
    list: async (chat: string) => (await call<Loose[]>('GET', sessionPath(chat, '/form'))).map(questionFrom),
    reply: (chat: string, question: string, answer: Record<string, string | string[]>) => call<void>('POST', form(chat, question, '/reply'), { answer }),
    dismiss: (chat: string, question: string) => call<void>('DELETE', form(chat, question)),
  };
}
