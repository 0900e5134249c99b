/** Tells working chats when an app they use comes, goes or fails, without bothering them with short outages. */
import type { StepLog } from '../chats/step-log';
import type { HostState } from '../state';
import type { Steer } from '../steer';
import { connectorNamed } from './list';
import { type ConnectorNews, newsNote } from './notes';

const PATIENCE_MS = 60_000;

export interface Newscaster {
  announce(id: string, news: ConnectorNews, reason: string | null): void;
}

interface NewsNeeds {
  state: HostState;
  steer: Steer;
  steps: StepLog;
  /** Whether the chat's latest message names the app. */
  names: (chat: string, id: string) => boolean;
  toolsOf: (id: string) => string[] | null;
}

export function createConnectorNews({ state, steer, steps, names, toolsOf }: NewsNeeds): Newscaster {
  /** What each chat was told last of each connector, and whether its last note said that it was down. */
  const told = new Map<string, Map<string, { news: ConnectorNews; said: 'up' | 'down' | null }>>();
  // Holds the start of the present outage by connector. Further down news leaves the start as it
  // is, so 'failed' after 'disconnected' does not begin a new minute; other news removes the
  // entry.
  const downSince = new Map<string, number>();
  const waiting = new Set<string>();

  const isDown = (news: ConnectorNews) => news === 'disconnected' || news === 'failed';
  const uses = (chat: string, id: string) => state.usedConnectors.get(chat)?.has(id) === true;

  function tell(chat: string, id: string, news: ConnectorNews, reason: string | null): void {
    const record = told.get(chat)?.get(id);
    // Changes in place the object that `inform` stored, so it must be stored before this runs.
    // 'removed' and 'expired' count as down too, which lets a later 'reconnected' through to the
    // chat.
    if (record) record.said = news === 'connected' || news === 'reconnected' ? 'up' : 'down';
    // The chat may have ended meanwhile; then nobody needs the note.
    steer(chat, newsNote(connectorNamed(state.options, id), news, toolsOf(id), reason)).catch(() => {});
  }

  // An outage or a return matters to a chat that used the app, and a new connection to one whose
  // message names it. 'removed' and 'expired' pass for whichever chat is busy.
  function concerns(chat: string, id: string, news: ConnectorNews): boolean {
    if (isDown(news) || news === 'reconnected') return uses(chat, id);
    return news !== 'connected' || names(chat, id);
  }

  function inform(chat: string, id: string, news: ConnectorNews, reason: string | null): void {
    const known = told.get(chat) ?? new Map();
    const before = known.get(id);
    if (before?.news === news || !concerns(chat, id, news)) return;
    told.set(chat, known.set(id, { news, said: before?.said ?? null }));
    steps.log(chat, { kind: 'connection', connector: id, name: connectorNamed(state.options, id).name, state: news, reason });
    // The first down news finds an outage of about 0 ms, so it is logged but not told. If the app
    // is back after 20 seconds, `said` is not 'down' and the return stays untold as well; a new
    // kind of down news after 70 seconds is told at once.
    const brief = isDown(news) && Date.now() - (downSince.get(id) ?? 0) < PATIENCE_MS;
    if (brief || (news === 'reconnected' && before?.said !== 'down')) return;
    tell(chat, id, news, reason);
  }

  function tellLater(id: string, news: ConnectorNews, reason: string | null): void {
    if (waiting.has(id)) return;
    waiting.add(id);
    setTimeout(() => {
      waiting.delete(id);
      if (!downSince.has(id)) return;
      for (const chat of state.busy) {
        const record = told.get(chat)?.get(id);
        // Without a record the chat was not informed of this connector, and `said` being 'down'
        // means that it has its note already.
        if (uses(chat, id) && record && record.said !== 'down') tell(chat, id, news, reason);
      }
    }, PATIENCE_MS).unref();
  }

  return {
    announce(id, news, reason) {
      // The start of the outage has to be settled first, because `inform` measures from it.
      if (!isDown(news)) downSince.delete(id);
      else if (!downSince.has(id)) downSince.set(id, Date.now());
      for (const chat of [...state.busy]) inform(chat, id, news, reason);
      if (isDown(news)) tellLater(id, news, reason);
    },
  };
}
