import { createHash } from 'node:crypto';
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { putInPlaceSync } from '@agent-vantle/system/files';
import { isNote, ownWords } from '../model/messages';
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

const LONGEST_TITLE = 80;
const CACHED_CHATS = 16;
/** Many chats are often deleted in a row. */
const TIDY_AFTER = 200;

/** What a chat's own log tells of it. Older ones hold neither its title nor, before the first change of a file, its folder. */
function describedBy(id: string, { chat, messages }: ChatLog): StoredSession | undefined {
  const first = messages[0];
  if (chat || !first) return chat;
  const said = messages.find((message) => message.type === 'user' && !isNote(message.text));
  const directory = messages.find(({ kept }) => kept?.states)?.kept?.states?.directory ?? homedir();
  return {
    id,
    title: said?.type === 'user' ? ownWords(said.text).slice(0, LONGEST_TITLE) : id,
    location: { directory },
    time: { created: first.time.created, updated: messages.at(-1)!.time.created },
    usage: { input: 0, output: 0, reasoning: 0, cache: { read: 0 } },
  };
}

/** Everything lies below one folder: an index of chats, one log for each, and the files that came with prompts. */
export function createStore(folder: string): Store {
  const index = createJournal<Entry>(join(folder, 'chats.jsonl'));
  const sessions = new Map<string, StoredSession>();
  const working = new Set<string>();
  /** Two logs of one chat would drift apart: one that is still in use anywhere is found again. */
  const logs = new Map<string, WeakRef<ChatLog>>();
  let recent: ChatLog[] = [];

  function log(id: string): ChatLog {
    let log = logs.get(id)?.deref();
    if (!log) {
      log = createChatLog(createJournal(join(folder, 'chats', `${id}.jsonl`)));
      logs.set(id, new WeakRef(log));
    }
    recent = [log, ...recent.filter((each) => each !== log)].slice(0, CACHED_CHATS);
    return log;
  }

  const entries = index.read();
  for (const entry of entries) {
    if ('put' in entry) sessions.set(entry.put.id, entry.put);
    else if ('drop' in entry) {
      sessions.delete(entry.drop);
      working.delete(entry.drop);
    } else if ('working' in entry) working.add(entry.working);
    else working.delete(entry.resting);
  }
  // A deleted chat has no log: one that the index doesn't know was lost from it.
  for (const name of existsSync(join(folder, 'chats')) ? readdirSync(join(folder, 'chats')) : []) {
    const id = name.replace(/\.jsonl$/, '');
    if (id === name || sessions.has(id)) continue;
    try {
      const found = describedBy(id, log(id));
      if (!found) continue;
      index.append([{ put: found }]);
      sessions.set(id, found);
    } catch {
      // It can't be read, or the disk is full: the other chats open, and the next start tries again.
    }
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
      index.append([{ put: session }]);
      sessions.set(session.id, session);
      log(session.id).describe(session);
    },
    remove(id) {
      // On a full disk this makes the room that noting the removal takes.
      log(id).remove();
      rmSync(join(folder, 'files', id), { recursive: true, force: true });
      logs.delete(id);
      index.append([{ drop: id }]);
      sessions.delete(id);
      working.delete(id);
      clearTimeout(tidying);
      tidying = setTimeout(tidy, TIDY_AFTER).unref();
    },
    log,
    working(id, on) {
      if (working.has(id) === on) return;
      if (on) working.add(id);
      else working.delete(id);
      index.append([on ? { working: id } : { resting: id }]);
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
