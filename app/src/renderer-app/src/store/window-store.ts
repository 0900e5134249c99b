/** The store's modules, put together. Each owns its part of the record and takes the others it builds on. */
import { createAccount } from './account';
import type { Actions } from './actions';
import { createBoot, createEngineReady } from './boot';
import { createCards } from './cards';
import { type Chats, createChats } from './chats';
import { createChoices } from './choices';
import { createDrafts } from './drafts';
import { createEventHandler } from './events';
import { createFolders } from './folders';
import { createHealthReports } from './health-reports';
import { createKeptWords } from './kept-words';
import { createPage, type Page, type PageParts } from './page';
import { createPrograms } from './programs';
import { createQueue } from './queue';
import { createRefreshes } from './refreshes';
import { createRetries } from './retries';
import { createSending } from './sending';
import { createSpokenCalls } from './spoken-call';
import { createTakeBacks } from './take-back';
import { createTurnEdits } from './turn-edits';
import { createTurnEnd } from './turn-end';
import { createTurns } from './turns';
import { createWaitingMessages } from './waiting';

/**
 * The object returned below is checked against this type, so an action that none of the modules
 * supplies fails to compile.
 */
export type WindowStore = Pick<Page, 'getState' | 'setState' | 'chat' | 'setChat' | 'subscribe'> & Actions;

/**
 * The order of the calls matters: a module gets the ones it builds on as finished objects, so each
 * must be created before it is handed over. They all share the one page.
 */
export function createWindowStore(parts: PageParts): WindowStore {
  const page = createPage(parts);
  const words = createKeptWords(page);
  // Each save of waiting messages calls words.changed.
  const waiting = createWaitingMessages(page, words.changed);
  const turns = createTurns(page);
  const drafts = createDrafts(page);
  const health = createHealthReports(page);
  const refreshes = createRefreshes(page, turns);
  createRetries(page, refreshes);
  const programs = createPrograms(page);
  // Folders and chats need each other. Chats takes useFolder at once, while folders gets a
  // function that looks up chats only when it is called; calling it before chats is assigned below
  // would throw.
  const folders = createFolders(page, refreshes, () => chats.newChat());
  const choices = createChoices(page);
  const chats: Chats = createChats(page, refreshes, drafts, folders.useFolder);
  const cards = createCards(page, chats);
  const sending = createSending(page, { turns, cards, choices, folders, drafts, health });
  const queue = createQueue(page, sending, turns, drafts);
  // Opening a chat also lets its queue go on, but only after the chat has opened; if that fails,
  // the queue is not touched. It is wrapped here because the queue is built from parts that need
  // chats first.
  const openSession: typeof chats.openSession = async (chatId) => {
    await chats.openSession(chatId);
    if (chatId) queue.continueQueue(chatId);
  };
  // The take-backs get the same turns as the queue and sending, so a hold on a chat is one shared
  // count.
  const edits = createTurnEdits(page, { chats, sending, queue, turns, drafts, takeBacks: createTakeBacks(page, turns) });
  const turnEnd = createTurnEnd(page, { chats, queue, turns, refreshes, health });
  const calls = createSpokenCalls(page);
  const onEngineReady = createEngineReady(page, refreshes, chats, queue, calls);
  // Events get a copy of chats with the wrapped openSession, so that a chat opened by an event
  // continues its queue too.
  const handleEvent = createEventHandler(page, { cards, chats: { ...chats, openSession }, drafts, refreshes, turns, turnEnd, onEngineReady });
  const account = createAccount(page, refreshes, drafts);
  const boot = createBoot(page, { account, drafts, refreshes, turnEnd, words, waiting, handleEvent, onEngineReady });
  // Where two spreads hold the same name, the later one wins. The wrapped openSession must
  // therefore stay below the chats spread, or the plain one would replace it.
  return {
    getState: page.getState,
    setState: page.setState,
    chat: page.chat,
    setChat: page.setChat,
    subscribe: page.subscribe,
    toast: page.toast,
    boot,
    handleEvent,
    ...refreshes,
    ...programs,
    ...folders,
    ...choices,
    ...chats,
    openSession,
    ...cards,
    ...sending,
    ...queue,
    ...edits,
    ...account,
    logCall: calls.logCall,
  };
}
