/** Stored chats and their messages as the window's records. */
import type { FileChange, Message, Part, Session, TokenCounts, UserMessage } from '@agent-vantle/contract';
import { withoutNotes } from '../harness-notes';
import { isUntitled } from '../titles';
import { errorOf, toolPart } from './tools';
import { count, fields, ID, LONGEST_TEXT, list, modelId, num, PATH, str, textOrNull } from './values';

export function tokenCounts(tokens: unknown): TokenCounts {
  const { input, output, reasoning, cache } = fields(tokens);
  return { input: count(input), output: count(output), reasoning: count(reasoning), cacheRead: count(fields(cache).read) };
}

export function normaliseSession(session: unknown, busy = false): Session {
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

function storedPart(content: unknown): Part[] {
  const item = fields(content);
  if (item.type === 'text') return [{ kind: 'text', text: str(item.text), done: true }];
  if (item.type === 'tool') return [toolPart(item)];
  if (item.type !== 'reasoning') return [];
  const { created, completed } = fields(item.time);
  const timed = count(created) !== 0 && count(completed) !== 0;
  return [{ kind: 'reasoning', text: str(item.text), done: true, ...(timed && { durationMs: Math.max(0, count(completed) - count(created)) }) }];
}

/** The agent's notes end a person's message. The window knows them by their end, so of a long message they go first. */
function personText(value: unknown): string {
  const text = typeof value === 'string' ? value : '';
  return str(text.length > LONGEST_TEXT ? withoutNotes(text) : text);
}

export function normaliseMessages(records: unknown): Message[] {
  return list(records).flatMap((record): Message[] => {
    const message = fields(record);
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
      const question = message.question ? { question: fields(message.question).outcome ?? 'open' } : {};
      return [{ ...base, role: 'user', text: personText(message.text), files, parts: [], ...(question as Pick<UserMessage, 'question'>) }];
    }
    if (message.type === 'assistant') {
      let parts = list(message.content).flatMap(storedPart);
      if (message.standing === 'withheld') {
        // Of words that aren't for the person only the work remains that came with them.
        parts = parts.filter(({ kind }) => kind !== 'text');
        if (!parts.some(({ kind }) => kind === 'tool')) return [];
      }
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
          parts,
          ...(message.tokens ? { tokens: tokenCounts(message.tokens) } : {}),
          ...(snapshot.length && { changed }),
          ...(message.standing === 'stands' && { stands: true }),
          ...(message.continues === true && { continues: true }),
        },
      ];
    }
    if (message.type === 'undone') {
      const removed = count(message.removed);
      return [{ ...base, role: 'system', kind: 'undone', text: str(message.text, 200), since: count(message.since), ...(removed && { removed }), parts: [] }];
    }
    const kind = message.type === 'idle' ? message.outcome : message.type;
    if (kind !== 'compaction' && kind !== 'failed' && kind !== 'interrupted') return [];
    const text = kind === 'failed' ? errorOf(message.error).message : '';
    return [{ ...base, role: 'system', kind, text, parts: [], ...(kind === 'interrupted' && message.error ? { cutOff: true } : {}) }];
  });
}

export function normaliseDiff(changes: unknown): FileChange[] {
  return list(changes)
    .map(fields)
    .filter((change) => str(change.file))
    .map((change) => ({
      path: str(change.file, PATH),
      status: change.status === 'added' || change.status === 'deleted' || change.status === 'moved' ? change.status : 'modified',
      ...(change.status === 'moved' && { from: str(change.from, PATH) }),
      additions: count(change.additions),
      deletions: count(change.deletions),
      patch: str(change.patch, 400_000),
    }));
}
