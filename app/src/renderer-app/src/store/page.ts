/** The record, its merge and its subscribers; and what every action needs: the bridge, the chats' records, toasts. */
import type { EngineApi, EngineEvent, EngineEventType, EventOf, HostApi, Wrapped } from '@agent-vantle/contract';
import { call } from '../bridge';
import { failureText, hostErrorText } from '../host-errors';
import { without } from './entries';
import { type ChatState, chatOf, INITIAL_STATE, NEW_ACCOUNT, type State } from './slices';

export type Patch<T> = Partial<T> | ((now: T) => Partial<T>);

export interface Page {
  getState(): State;
  setState(patch: Patch<State>): void;
  subscribe(listener: () => void): () => void;
  chat(chatId: string | null): ChatState;
  setChat(chatId: string, patch: Patch<ChatState>): void;
  /** Lets go of all that the window holds of a chat. */
  forgetChat(chatId: string): void;
  /** The chat exists no more: its record goes, none comes back through a late event, and modules drop what they saved for it. */
  chatDeleted(chatId: string): void;
  onChatDeleted(drop: (chatId: string) => void): void;
  /** Lets go of all that the window holds for an account. */
  startAfresh(): void;
  /** What a module notes about chats and no view reads. An entry goes with its chat's record. */
  notes<T>(): Map<string, T>;
  /** Runs when the page starts, before anything is read: the place to subscribe to the main process. */
  onBoot(run: () => void): void;
  /** For modules of their own; helpers' events are left out. */
  onEvent<T extends EngineEventType>(type: T, handler: (event: EventOf<T>) => void): void;
  boot(): void;
  emit(event: EngineEvent): void;
  host(): HostApi;
  /** Runs an engine operation; a refusal is thrown as a `BridgeError`. */
  ask<T>(operation: (engine: EngineApi) => Promise<Wrapped<T>>): Promise<T>;
  toast(message: string, action?: string, onAction?: () => void): void;
  /** The one failure path: tells the person in the host's own sentence. */
  fail(error: unknown): void;
}

export interface PageParts {
  host: () => HostApi;
}

const LONG_MESSAGE = 80;

const changeOf = <T>(patch: Patch<T>, now: T): Partial<T> => (typeof patch === 'function' ? patch(now) : patch);

export function createPage({ host }: PageParts): Page {
  let state = INITIAL_STATE;
  const listeners = new Set<() => void>();
  const notes: Map<string, unknown>[] = [];
  const deleted = new Set<string>();
  const droppers: ((chatId: string) => void)[] = [];
  const starters: (() => void)[] = [];
  const handlers = new Map<EngineEventType, ((event: never) => void)[]>();
  let toastTimer: ReturnType<typeof setTimeout> | undefined;

  function setState(patch: Patch<State>): void {
    state = { ...state, ...changeOf(patch, state) };
    for (const listener of [...listeners]) listener();
  }

  function forgetChat(chatId: string): void {
    for (const map of notes) map.delete(chatId);
    const isOther = (entry: { sessionId?: string | null } | null) => entry?.sessionId !== chatId;
    const kept = <T extends { sessionId?: string | null }>(entry: T | null) => (isOther(entry) ? entry : null);
    setState(({ chats, sessions, archived, queued, bubbles, topicHold, quote, action, toolNeed }) => ({
      chats: without(chats, chatId),
      sessions: sessions.filter(({ id }) => id !== chatId),
      archived: archived?.filter(({ id }) => id !== chatId) ?? null,
      queued: queued.filter(isOther),
      bubbles: bubbles.filter((bubble) => bubble.chatId !== chatId),
      topicHold: kept(topicHold),
      quote: kept(quote),
      action: kept(action),
      toolNeed: kept(toolNeed),
    }));
  }

  function toast(message: string, action?: string, onAction?: () => void): void {
    clearTimeout(toastTimer);
    setState({ toast: { message: hostErrorText(message), ...(action ? { action } : {}), ...(onAction ? { onAction } : {}) } });
    toastTimer = setTimeout(() => setState({ toast: null }), action || message.length > LONG_MESSAGE ? 6_000 : 3_500);
  }

  return {
    getState: () => state,
    setState,
    subscribe(listener) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
    chat: (chatId) => chatOf(state, chatId),
    setChat(chatId, patch) {
      if (deleted.has(chatId)) return;
      const now = chatOf(state, chatId);
      const change = changeOf(patch, now);
      const isNews = Object.entries(change).some(([field, value]) => now[field as keyof ChatState] !== value);
      if (isNews) setState({ chats: { ...state.chats, [chatId]: { ...now, ...change } } });
    },
    forgetChat,
    chatDeleted(chatId) {
      deleted.add(chatId);
      forgetChat(chatId);
      for (const drop of droppers) drop(chatId);
    },
    onChatDeleted: (drop) => void droppers.push(drop),
    startAfresh() {
      for (const map of notes) map.clear();
      setState({ ...NEW_ACCOUNT, toast: null });
    },
    notes<T>() {
      const map = new Map<string, T>();
      notes.push(map);
      return map;
    },
    onBoot: (run) => void starters.push(run),
    onEvent: (type, handler) => void handlers.set(type, [...(handlers.get(type) ?? []), handler]),
    boot() {
      for (const run of starters) run();
    },
    emit(event) {
      for (const handler of handlers.get(event.type as EngineEventType) ?? []) handler(event as never);
    },
    host,
    ask: async (operation) => call(operation(host().engine)),
    toast,
    fail: (error) => toast(failureText(error)),
  };
}
