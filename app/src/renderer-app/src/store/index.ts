/**
 * The window's one store. Views read it with `useStore`, one chat's record with `useChat`, and act through the operations below.
 *
 * A new subsystem keeps its part in a file of its own, here `voice.ts`:
 *
 *   export const voice = { account: { call: null as Call | null }, chat: { spoken: 0 } };
 *   export function createVoice(page: Page) {
 *     page.onEvent('voice.ended', () => page.setState({ call: null }));
 *     return { hangUp: () => page.ask((engine) => engine.hangUp()).catch(page.fail) };
 *   }
 *
 * The fields join the record by a word in the list of `slices.ts`, the operations by a line in `window-store.ts`
 * (`voice: createVoice(page)`), and views take them from here: `export const { voice } = store`.
 * Nothing else has to know of them: sign-out, a deleted chat and the first read of a chat are looked after by the page.
 */
import { useEffect, useRef } from 'react';
import { host } from '../bridge';
import { createUseStore } from './reading';
import type { Quote } from './state';
import { createWindowStore } from './window-store';

export type { TokenUse } from './actions';
export { draftKey } from './drafts';
export { isQueueHeld, offlineHere } from './queue';
export { type ChatState, chatOf, isWorking, type State } from './slices';
export { voiceChats } from './spoken-call';
export type * from './state';
export type { TakeBack } from './take-back';
export { latestTokens } from './tokens';

const store = createWindowStore({ host });

export const { useStore, useChat } = createUseStore(store);

export const {
  getState,
  setState,
  setChat,
  boot,
  handleEvent,
  toast,
  refreshSessions,
  loadOlderChats,
  loadPrograms,
  endProgram,
  refreshFolders,
  refreshModels,
  refreshAccount,
  loadConnectors,
  send,
  withQuote,
  replyTo,
  typedAnswer,
  cancelQueued,
  removeQueued,
  moveQueued,
  clearQueued,
  editQueued,
  runQueuedNow,
  openSession,
  loadMessages,
  loadEarlier,
  loadChanges,
  newChat,
  newChatIn,
  stop,
  renameSession,
  archiveSession,
  deleteSession,
  pinSession,
  toggleArchived,
  compact,
  openPreview,
  setPanel,
  replyApproval,
  chooseImage,
  isImageApproval,
  answerQuestion,
  dismissQuestion,
  setAcceptAll,
  acceptAllFor,
  undoLastTurn,
  bringBack,
  answerTakeBack,
  editMessage,
  noteEdit,
  retryLast,
  answerVersions,
  recordFeedback,
  chooseFolder,
  useFolder,
  disconnectFolder,
  folderExists,
  revealFolder,
  terminalAt,
  copyFolderPath,
  relinkChat,
  relinkFolder,
  savedPlacement,
  setSavedPlacement,
  suggestedFolderName,
  answerFolder,
  chatModelFor,
  pickModel,
  workRouted,
  workModeFor,
  chooseWorkMode,
  saveSettings,
  setTextSize,
  startSignIn,
  cancelSignIn,
  signOut,
  logCall,
} = store;

/**
 * The composer's way to send: with the quote in front, and with the words kept when they could not go out, also when
 * the composer has left the screen by then. Each chat needs a composer of its own (a `key` with the chat's id).
 */
export function useComposerSend(quote: Quote | null): (content: { text: string; files: { path: string; name: string }[] }) => Promise<boolean | null> {
  const onScreen = useRef(false);
  useEffect(() => {
    onScreen.current = true;
    return () => {
      onScreen.current = false;
    };
  }, []);
  return async ({ text, files }) => {
    const sent = await send(withQuote(text, quote), files, { restores: () => onScreen.current, ...(quote ? { quote } : {}) });
    if (sent && quote && getState().quote === quote) setState({ quote: null });
    return sent;
  };
}
