/** Plain operations on chats: each a checked translation into one or a few engine calls. */
import type { FileChange, HistoryPage, Message, Session, Undone } from '@agent-vantle/contract';
import { PROVIDER_ID, type WireDiff, type WireMessage, type WireSession } from '@agent-vantle/contract/wire';
import { normaliseDiff, normaliseMessages, normaliseSession } from '../../normalize';
import { type Calls, sessionPath } from '../engine/calls';
import { checkDir, checkId, isModelId, refuse } from '../errors';
import type { ChatOperations } from '../options';
import type { HostState } from '../state';
import { withOldQuestions } from './old-questions';
import { withOpenTexts } from './open-texts';

export interface Chats extends Omit<ChatOperations, 'own' | 'promptAsync' | 'carryOn' | 'abort' | 'todos' | 'runOutput' | 'programs' | 'endProgram'> {
  /** The chat's folder, or null when the engine names none. */
  folderOf(chat: string): Promise<string | null>;
  /** How much the chat has changed in each file, which is known much sooner than what. */
  counts(chat: string): Promise<FileChange[]>;
  /** The chat's latest messages only, which suffice to see how large it has become. */
  latest(chat: string): Promise<Message[]>;
}

/**
 * Bounds `messages` alone, at 20 times 200 = 4000 messages. The list of chats has no such bound
 * and ends by its own conditions.
 */
const MOST_PAGES = 20;
/**
 * Kept as a number because it is also compared with lengths; the queries turn it into a string.
 */
const PAGE = 200;
const LONGEST_TITLE = 120;
/** Large folders take minutes, and what was begun is carried out whoever waits for it. */
const UNTIL_DONE = { timeoutMs: Number.POSITIVE_INFINITY };

const withoutPatch = ({ patch: _patch, ...change }: FileChange): FileChange => change;

type WireUndone = Partial<Record<'meanwhile' | 'lost' | 'stayed' | 'older' | 'history', string[]>> & {
  files?: WireDiff[];
  unrecorded?: boolean;
  commands?: boolean;
  asides?: Undone['asides'];
};

/**
 * Empty lists and false flags are left out of the result altogether, so a reader can test for the
 * key: `lost: []` yields no `lost`. Of `history` only the fact that there is some is passed on,
 * not its entries.
 */
const undoneFrom = ({ files, meanwhile, unrecorded, commands, lost, stayed, older, asides, history }: WireUndone): Undone => ({
  files: normaliseDiff(files).map(withoutPatch),
  ...(meanwhile?.length && { meanwhile }),
  ...(unrecorded && { unrecorded }),
  ...(commands && { commands }),
  ...(lost?.length && { lost }),
  ...(stayed?.length && { stayed }),
  ...(older?.length && { older }),
  ...(asides?.length && { asides }),
  ...(history?.length && { history: true as const }),
});

/**
 * The operations share what `state` holds: `busy` for chats at work, `folders` as a cache of chat
 * folders and `openTexts` for answers still being written. `create`, `move`, `remove` and
 * `folderOf` must keep `folders` in step with the engine.
 */
export function createChats(state: HostState, { call, data }: Calls): Chats {
  const { owners } = state.options;
  const known = (record: unknown): Session => {
    const session = normaliseSession(record as WireSession);
    return { ...session, busy: state.busy.has(session.id) };
  };

  // Reads one page, newest first from the engine, and answers it oldest first. `earlier` is the
  // cursor for the page before it, and is missing when there is none.
  async function page(chat: string, before?: string): Promise<HistoryPage> {
    const path = sessionPath(checkId(chat), '/message');
    // Either the cursor or the order is sent, never both.
    const query = { limit: String(PAGE), ...(before ? { cursor: before } : { order: 'desc' }) };
    const answer = await call<WireMessage[] | { data?: WireMessage[]; cursor?: { next?: string } }>('GET', path, { query });
    const rows = Array.isArray(answer) ? answer : (answer?.data ?? []);
    // An empty page ends the reading even if it names a cursor, so `messages` does not go on
    // asking for nothing.
    const earlier = Array.isArray(answer) || rows.length === 0 ? undefined : answer?.cursor?.next;
    return { messages: withOpenTexts(state.openTexts, normaliseMessages(rows.toReversed())), ...(earlier && { earlier }) };
  }

  // Old questions are settled within this one page, unlike in `messages`, which joins its pages
  // first.
  async function history(chat: string, before?: string): Promise<HistoryPage> {
    const read = await page(chat, before);
    return { ...read, messages: withOldQuestions(read.messages) };
  }

  async function messages(chat: string): Promise<Message[]> {
    const pages: Message[][] = [];
    let before: string | undefined;
    // Each page read is older than the one before, so it goes to the front.
    do {
      const read = await page(chat, before);
      pages.unshift(read.messages);
      before = read.earlier;
    } while (before && pages.length < MOST_PAGES);
    // Joining comes first because a question, the answer it is about and the reply to it may lie
    // on different pages.
    return withOldQuestions(pages.flat());
  }

  async function chatsBefore(folder: string | undefined, before: number | undefined): Promise<Session[]> {
    const query = { limit: String(PAGE), order: 'desc', parentID: 'null', directory: folder, before: before?.toString() };
    const rows = await data<WireSession[]>('GET', '/api/session', { query });
    return (Array.isArray(rows) ? rows : []).map(known).filter(({ id }) => id);
  }

  /** Page after page, from `before` back to the oldest. */
  async function* pages(folder?: string, before?: number): AsyncGenerator<Session[]> {
    // `end` moves back to the `updatedAt` of the last chat yielded. With 900 chats and no
    // `before`, four full pages of 200 are followed by one of 100, which ends the walk.
    for (let end = before; ; ) {
      const found = await chatsBefore(folder, end);
      // A chat that is worked on meanwhile moves to the front of the list.
      const earlier = found.filter(({ updatedAt }) => end === undefined || updatedAt < end);
      yield earlier;
      // The unfiltered length tells whether the engine has more, as the filter may have shortened
      // a full page. A full page with nothing earlier than `end` stops the walk too, since `end`
      // could not move and the same page would be asked for again.
      if (found.length < PAGE || !earlier.length) return;
      end = earlier.at(-1)?.updatedAt;
    }
  }

  // Walks through the chats of all folders, whichever folder is being listed, and hands over the
  // ids in one go. If a page fails, nothing is claimed.
  async function claimLegacy(): Promise<void> {
    const ids: string[] = [];
    for await (const found of pages()) ids.push(...found.map(({ id }) => id));
    owners.claimLegacy(ids);
  }

  return {
    history,
    messages,
    latest: async (chat) => (await history(chat)).messages,
    async list({ folder, before, only = () => true } = {}) {
      // Has to be finished before the loop below compares owners.
      if (!owners.legacyClaimed) await claimLegacy();
      const own: Session[] = [];
      // Chats of other accounts may lie between.
      for await (const found of pages(folder, before)) {
        own.push(...found.filter((session) => owners.ownerOf(session.id) === owners.current() && only(session)));
        // Leaving the loop also ends the generator, so no further page is requested.
        if (own.length >= PAGE) break;
      }
      // The last engine page may bring too many: 150 own chats and 100 more make 250, of which 200
      // are answered. The others come again when the caller passes the `updatedAt` of the last one
      // as `before`.
      return own.slice(0, PAGE);
    },
    async create({ directory, project, model, agent }) {
      const chosen = isModelId(model) ? model : state.settings.model;
      const session = known(
        await data('POST', '/api/session', {
          body: {
            location: { directory: checkDir(directory), ...(project && { project: checkDir(project) }) },
            ...(agent && { agent }),
            ...(isModelId(chosen) && { model: { id: chosen, providerID: PROVIDER_ID } }),
          },
        }),
      );
      // Without an id there is nothing to file the chat under, so neither owner nor folder is
      // noted.
      if (session.id) {
        owners.set(session.id);
        state.folders.set(session.id, directory);
      }
      return session;
    },
    get: async (chat) => known(await data('GET', sessionPath(checkId(chat)))),
    async remove(chat) {
      await call('DELETE', sessionPath(checkId(chat)));
      // Reached only if the engine has deleted the chat; a failed call leaves the cached folder in
      // place.
      state.folders.delete(chat);
    },
    async rename(chat, title) {
      await call('PATCH', sessionPath(checkId(chat)), { body: { title: String(title ?? '').slice(0, LONGEST_TITLE) } });
    },
    async move(chat, folder) {
      await call('POST', sessionPath(checkId(chat), '/move'), { body: { directory: checkDir(folder) } });
      // `folderOf` trusts the cache over the engine, so a move that did not update it would go
      // unnoticed there.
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
    // The query asks the engine to spare the patches, and any that come all the same are taken off
    // here.
    counts: async (chat) =>
      normaliseDiff(await data<WireDiff[]>('GET', sessionPath(checkId(chat), '/diff'), { query: { patches: 'false' } })).map(withoutPatch),
    // Asks what an undo would do without staging or committing it. It is not refused while the
    // chat is busy, as `undo` is.
    undoPreview: async (chat, messageId) =>
      undoneFrom(
        await data<WireUndone>('POST', sessionPath(checkId(chat), '/revert/preview'), { ...UNTIL_DONE, body: { messageID: checkId(messageId, 'message') } }),
      ),
    async undo(chat, { messageId, keepFiles, leave }) {
      const path = sessionPath(checkId(chat));
      const messageID = checkId(messageId, 'message');
      // Checked before the first engine call, so a refusal changes nothing.
      if (state.busy.has(chat)) throw refuse('Stop the reply before undoing.');
      const staged = await data<WireUndone>('POST', `${path}/revert/stage`, {
        ...UNTIL_DONE,
        body: { messageID, files: !keepFiles, ...(leave?.length && { leave }) },
      });
      // The commit follows only a stage that succeeded. Its own answer is not read: what the
      // person is told comes from the stage.
      await call('POST', `${path}/revert/commit`, { ...UNTIL_DONE, body: {} });
      return undoneFrom(staged);
    },
    async folderOf(chat) {
      const cached = state.folders.get(chat);
      if (cached) return cached;
      const session = await data<WireSession>('GET', sessionPath(chat));
      const folder = String(session?.location?.directory ?? '');
      if (folder) state.folders.set(chat, folder);
      // Null is answered but not cached, so a folder that the engine names later is still found.
      return folder || null;
    },
  };
}
