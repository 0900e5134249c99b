import type { WireContent } from '@agent-vantle/contract/wire';
import { Refusal } from '../refusal';
import type { Journal } from './journal';
import type { AssistantMessage, StoredMessage, StoredSession, UndoneMessage, UserMessage, Waiting } from './records';
import { bringBack, setAside } from './undone';

/** What changes of a message after it was written. */
type Fields = Partial<Pick<AssistantMessage, 'finish' | 'tokens' | 'snapshot' | 'time' | 'kept' | 'standing'> & Pick<UserMessage, 'question'>>;

type Entry =
  | { put: StoredMessage }
  | { of: string; at: number; part: WireContent }
  | { of: string; at: number; add: string }
  | { of: string; set: Fields }
  | { drop: string }
  | { wait: Waiting }
  | { take: string }
  | { chat: StoredSession }
  // Of older logs. What is written now, every version can read.
  | { cut: string; aside?: UndoneMessage }
  | { back: string; aside: UndoneMessage };

const KNOWN = ['put', 'of', 'drop', 'wait', 'take', 'chat', 'cut', 'back'];

/** One chat's messages in order, and those accepted while it works. Every change is on disk when the call returns. */
export interface ChatLog {
  readonly messages: readonly StoredMessage[];
  readonly waiting: readonly Waiting[];
  /** What the index says of the chat, for the day when that is lost. */
  readonly chat: StoredSession | undefined;
  describe(chat: StoredSession): void;
  /** Adds a message, or replaces the one with its id. */
  put(message: StoredMessage): void;
  setPart(message: string, index: number, part: WireContent): void;
  addText(message: string, index: number, text: string): void;
  update(message: string, fields: Fields): void;
  drop(message: string): void;
  /** Puts a message and all after it aside, into a record that takes their place. */
  cut(message: string, aside: UndoneMessage): void;
  /** Brings back what such a record holds; what has come in its place since is put aside. */
  back(record: string, aside: UndoneMessage): void;
  /** Keeps a message for later; nothing is kept when this throws. */
  wait(waiting: Waiting): void;
  /** Moves a waiting message to the end of the history. */
  take(message: string): void;
  remove(): void;
}

/** What rarely changes. */
const identityOf = (chat: StoredSession | undefined) => JSON.stringify(chat && [chat.title, chat.location, chat.around, chat.agent, chat.agentSet, chat.model]);

export function createChatLog(journal: Journal<Entry>): ChatLog {
  let messages: StoredMessage[] = [];
  let waiting: Waiting[] = [];
  let chat: StoredSession | undefined;
  /** After a failed write the file lacks what memory holds: the next write puts all of it there. */
  let behind = false;
  let removed = false;

  const find = (id: string) => messages.findLast((each) => each.id === id);
  const answer = (id: string) => {
    const message = find(id);
    return message?.type === 'assistant' ? message : undefined;
  };

  function apply(entry: Entry): void {
    if ('put' in entry) {
      const index = messages.findLastIndex((each) => each.id === entry.put.id);
      if (index < 0) messages.push(entry.put);
      else messages[index] = entry.put;
    } else if ('part' in entry) {
      const content = answer(entry.of)?.content;
      if (content) content[Math.min(entry.at, content.length)] = entry.part;
    } else if ('add' in entry) {
      const part = answer(entry.of)?.content[entry.at];
      if (part && part.type !== 'tool') part.text += entry.add;
    } else if ('set' in entry) {
      const message = find(entry.of);
      if (message) Object.assign(message, entry.set);
    } else if ('drop' in entry) {
      messages = messages.filter((each) => each.id !== entry.drop);
    } else if ('chat' in entry) {
      chat = entry.chat;
    } else if ('cut' in entry) {
      messages = setAside(messages, entry.cut, entry.aside);
    } else if ('back' in entry) {
      messages = bringBack(messages, entry.back, entry.aside);
    } else if ('wait' in entry) {
      waiting.push(entry.wait);
    } else if ('take' in entry) {
      const taken = waiting.find((each) => each.message.id === entry.take);
      waiting = waiting.filter((each) => each !== taken);
      if (taken) messages.push(taken.message);
    }
  }

  const whole = (): Entry[] => [...(chat ? [{ chat }] : []), ...messages.map((put) => ({ put })), ...waiting.map((wait) => ({ wait }))];

  const entries = journal.read();
  for (const entry of entries) apply(entry);
  /** A newer version wrote what this one doesn't know: it may be looked at, and must stay as it is. */
  const isNewer = entries.some((entry) => !KNOWN.some((kind) => kind in entry));
  if (!isNewer && entries.length > 500 && entries.length > messages.length * 4) journal.tidy(whole());

  function mayWrite(): void {
    if (isNewer) throw new Refusal(426, 'A newer version has written to this chat.', 'newer');
  }

  function change(...changes: Entry[]): void {
    mayWrite();
    for (const entry of changes) apply(entry);
    // A step's last notes may come after the chat was deleted.
    if (removed) return;
    const repair = behind;
    behind = true;
    if (repair) journal.rewrite(whole());
    else journal.append(changes);
    behind = false;
  }

  /** Written as single messages that come and go, of which every version loses none. */
  function replace(next: StoredMessage[]): void {
    const same = next.findIndex((message, index) => message !== messages[index]);
    const begin = same < 0 ? next.length : same;
    const old = messages.slice(begin);
    const come = next.slice(begin).flatMap((put): Entry[] => [...(old.includes(put) ? [{ drop: put.id }] : []), { put }]);
    const go = old.filter((message) => !next.includes(message)).map(({ id }) => ({ drop: id }));
    if (come.length + go.length === 0) return;
    change(...come, ...go);
    // What was moved stands in the file twice by now.
    if (!removed) journal.tidy(whole());
  }

  return {
    get messages() {
      return messages;
    },
    get waiting() {
      return waiting;
    },
    get chat() {
      return chat;
    },
    describe(described) {
      if (!isNewer && !removed && identityOf(described) !== identityOf(chat)) change({ chat: described });
    },
    put: (put) => change({ put }),
    setPart: (of, at, part) => change({ of, at, part }),
    addText: (of, at, add) => change({ of, at, add }),
    update: (of, set) => change({ of, set }),
    drop: (drop) => change({ drop }),
    cut: (message, aside) => replace(setAside(messages, message, aside)),
    back: (record, aside) => replace(bringBack(messages, record, aside)),
    wait(wait) {
      mayWrite();
      journal.append([{ wait }]);
      apply({ wait });
    },
    take: (take) => change({ take }),
    remove() {
      removed = true;
      journal.remove();
    },
  };
}
