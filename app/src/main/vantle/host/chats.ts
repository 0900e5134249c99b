/** Plain operations on chats: each a checked translation into one or a few engine calls. */
import type { FileChange, Message, Session } from '@agent-vantle/contract';
import { PROVIDER_ID, type WireDiff, type WireMessage, type WireSession } from '@agent-vantle/contract/wire';
import { normaliseDiff, normaliseMessages, normaliseSession } from '../normalize';
import { type Calls, sessionPath } from './calls';
import { checkDir, checkId, isModelId, refuse } from './errors';
import { withOpenTexts } from './open-texts';
import type { ChatOperations } from './options';
import type { HostState } from './state';

export interface Chats extends Omit<ChatOperations, 'promptAsync' | 'abort' | 'todos' | 'runOutput'> {
  /** The chat's folder, or null when the engine names none. */
  folderOf(chat: string): Promise<string | null>;
  /** The chat's latest messages only, which suffice to see how large it has become. */
  latest(chat: string): Promise<Message[]>;
}

/**
 * With 200 messages a page, at most 4000 are read. Pages come newest first, so in a longer chat it
 * is the oldest messages that are left out.
 */
const MOST_PAGES = 20;
const PAGE = '200';
const LONGEST_TITLE = 120;

export const withoutPatch = ({ patch: _patch, ...change }: FileChange): FileChange => change;

export function createChats(state: HostState, { call, data }: Calls): Chats {
  const { owners } = state.options;
  // The engine's record does not tell here whether the chat is working: `busy` is read from the
  // host's own set at the moment of the call, so it is a snapshot that does not follow later
  // changes.
  const known = (record: unknown): Session => {
    const session = normaliseSession(record as WireSession);
    return { ...session, busy: state.busy.has(session.id) };
  };

  // Collects rows from the newest page backwards, then turns them round, so callers get the oldest
  // first. `latest` passes 1 and gets the newest 200 at most.
  async function messages(chat: string, mostPages = MOST_PAGES): Promise<Message[]> {
    const path = sessionPath(checkId(chat), '/message');
    const rows: WireMessage[] = [];
    let query: Record<string, string> = { order: 'desc', limit: PAGE };
    for (let page = 0; page < mostPages; page += 1) {
      const answer = await call<WireMessage[] | { data?: WireMessage[]; cursor?: { next?: string } }>('GET', path, { query });
      const found = Array.isArray(answer) ? answer : (answer?.data ?? []);
      rows.push(...found);
      // A bare array carries no cursor, so it counts as the whole answer and ends the loop, as
      // does an empty page.
      const next = Array.isArray(answer) ? undefined : answer?.cursor?.next;
      if (!found.length || !next) break;
      // From the second page on the cursor takes the place of `order`; the limit has to be sent
      // again.
      query = { cursor: next, limit: PAGE };
    }
    return withOpenTexts(state.openTexts, normaliseMessages(rows.reverse()));
  }

  return {
    messages: (chat) => messages(chat),
    latest: (chat) => messages(chat, 1),
    async list(folder) {
      const query = { limit: PAGE, order: 'desc', parentID: 'null', directory: folder };
      const rows = await data<WireSession[]>('GET', '/api/session', { query });
      const sessions = (Array.isArray(rows) ? rows : []).map(known).filter(({ id }) => id);
      // Claiming comes before the filter below, so that the filter reads the owners as they stand
      // after it.
      owners.claimLegacy(sessions.map(({ id }) => id));
      return sessions.filter(({ id }) => owners.ownerOf(id) === owners.current());
    },
    async create({ directory, model, agent }) {
      // An unusable model gives way to the one in the settings. If that is no model id either, the
      // body names no model at all.
      const chosen = isModelId(model) ? model : state.settings.model;
      const session = known(
        await data('POST', '/api/session', {
          body: {
            location: { directory: checkDir(directory) },
            ...(agent && { agent }),
            ...(isModelId(chosen) && { model: { id: chosen, providerID: PROVIDER_ID } }),
          },
        }),
      );
      // Owner and folder are noted only under an id that the engine gave. `list` finds the chat by
      // the owner, and `folderOf` answers from the folder without another call.
      if (session.id) {
        owners.set(session.id);
        state.folders.set(session.id, directory);
      }
      return session;
    },
    get: async (chat) => known(await data('GET', sessionPath(checkId(chat)))),
    async remove(chat) {
      await call('DELETE', sessionPath(checkId(chat)));
      state.folders.delete(chat);
    },
    async rename(chat, title) {
      await call('PATCH', sessionPath(checkId(chat)), { body: { title: String(title ?? '').slice(0, LONGEST_TITLE) } });
    },
    // The noted folder changes only after the engine has accepted the move. Without that line
    // `folderOf` would go on answering the old one.
    async move(chat, folder) {
      await call('POST', sessionPath(checkId(chat), '/move'), { body: { directory: checkDir(folder) } });
      state.folders.set(chat, folder);
    },
    async setModel(chat, model) {
      if (!isModelId(model)) throw refuse('Choose one of the Agent Vantle models.');
      await call('POST', sessionPath(checkId(chat), '/model'), { body: { model: { id: model, providerID: PROVIDER_ID } } });
    },
    async setAgent(chat, agent) {
      if (agent !== 'build' && agent !== 'plan') throw refuse('Unknown agent.');
      await call('POST', sessionPath(checkId(chat), '/agent'), { body: { agent } });
    },
    async compact(chat) {
      await call('POST', sessionPath(checkId(chat), '/compact'), { body: {} });
    },
    diff: async (chat) => normaliseDiff(await data<WireDiff[]>('GET', sessionPath(checkId(chat), '/diff'))),
    // Undoing takes two calls in a fixed order: staging answers which files are concerned, and
    // committing carries it out. If staging throws, nothing is committed. The answer is built from
    // the staged result, with the patches taken off.
    async undo(chat, { messageId }) {
      const path = sessionPath(checkId(chat));
      const messageID = checkId(messageId, 'message');
      if (state.busy.has(chat)) throw refuse('Stop the reply before undoing.');
      const staged = await data<{ files?: WireDiff[]; unrecorded?: boolean }>('POST', `${path}/revert/stage`, { body: { messageID, files: true } });
      await call('POST', `${path}/revert/commit`, { body: {} });
      return { files: normaliseDiff(staged?.files).map(withoutPatch), ...(staged?.unrecorded && { unrecorded: true }) };
    },
    async folderOf(chat) {
      const cached = state.folders.get(chat);
      if (cached) return cached;
      const session = await data<WireSession>('GET', sessionPath(chat));
      const folder = String(session?.location?.directory ?? '');
      // An empty folder is not kept, so the next call asks the engine again.
      if (folder) state.folders.set(chat, folder);
      return folder || null;
    },
  };
}
