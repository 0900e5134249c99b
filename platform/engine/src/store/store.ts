import { createHash } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { putInPlaceSync } from '@agent-vantle/system/files';
import { type ChatLog, createChatLog } from './chat-log';
import { createJournal } from './journal';
import type { StoredSession } from './records';

type Entry = { put: StoredSession } | { drop: string } | { working: string } | { resting: string };

export interface Store {
  sessions(): Iterable<StoredSession>;
  session(id: string): StoredSession | undefined;
  save(session: StoredSession): void;
  remove(id: string): void;
  log(id: string): ChatLog;
  /** Marks a turn as running, so that the next start finds out about one that was cut off. */
  working(id: string, on: boolean): void;
  /** Chats whose turn was running when the last process died. */
  cutOff: string[];
  /** Keeps a copy of a file that came with a chat's prompt and gives its name. */
  keepFile(id: string, bytes: Buffer): string;
  readFile(id: string, name: string): Buffer;
}

const CACHED_CHATS = 16;
/** Many chats are often deleted in a row. */
const TIDY_AFTER = 200;

/** Everything lies below one folder: an index of chats, one log for each, and the files that came with prompts. */
export function createStore(folder: string): Store {
  const index = createJournal<Entry>(join(folder, 'chats.jsonl'));
  const sessions = new Map<string, StoredSession>();
  const working = new Set<string>();
  /** Two logs of one chat would drift apart: one that is still in use anywhere is found again. */
  const logs = new Map<string, WeakRef<ChatLog>>();
  let recent: ChatLog[] = [];

  const entries = index.read();
  for (const entry of entries) {
    if ('put' in entry) sessions.set(entry.put.id, entry.put);
    else if ('drop' in entry) {
      sessions.delete(entry.drop);
      working.delete(entry.drop);
    } else if ('working' in entry) working.add(entry.working);
    else working.delete(entry.resting);
  }
  const cutOff = [...working].filter((id) => sessions.has(id));
  const tidy = () =>
    index.tidy([...[...sessions.values()].map((put) => ({ put })), ...[...working].filter((id) => sessions.has(id)).map((id) => ({ working: id }))]);
  let tidying: NodeJS.Timeout | undefined;
  // What was deleted must not stay readable, such as a chat's title.
  if (entries.length > 200 + sessions.size * 2 || entries.some((entry) => 'drop' in entry)) tidy();

  return {
    cutOff,
    sessions: () => sessions.values(),
    session: (id) => sessions.get(id),
    save(session) {
      index.append({ put: session });
      sessions.set(session.id, session);
    },
    remove(id) {
      // On a full disk this makes the room that noting the removal takes.
      this.log(id).remove();
      rmSync(join(folder, 'files', id), { recursive: true, force: true });
      logs.delete(id);
      index.append({ drop: id });
      sessions.delete(id);
      working.delete(id);
      clearTimeout(tidying);
      tidying = setTimeout(tidy, TIDY_AFTER).unref();
    },
    log(id) {
      let log = logs.get(id)?.deref();
      if (!log) {
        log = createChatLog(createJournal(join(folder, 'chats', `${id}.jsonl`)));
        logs.set(id, new WeakRef(log));
      }
      recent = [log, ...recent.filter((each) => each !== log)].slice(0, CACHED_CHATS);
      return log;
    },
    working(id, on) {
      if (working.has(id) === on) return;
      if (on) working.add(id);
      else working.delete(id);
      index.append(on ? { working: id } : { resting: id });
    },
    keepFile(id, bytes) {
      const name = createHash('sha256').update(bytes).digest('hex');
      const place = join(folder, 'files', id);
      const file = join(place, name);
      if (!existsSync(file)) {
        mkdirSync(place, { recursive: true, mode: 0o700 });
        writeFileSync(`${file}.next`, bytes, { mode: 0o600 });
        putInPlaceSync(`${file}.next`, file);
      }
      return name;
    },
    readFile: (id, name) => readFileSync(join(folder, 'files', id, name)),
  };
}
