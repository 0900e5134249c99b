/** The record, its merge and its subscribers; and what every action needs: the bridge, saved choices, toasts. */
import type { EngineApi, HostApi, Wrapped } from '@agent-vantle/contract';
import { call } from '../bridge';
import { failureText } from '../host-errors';
import { createSavedChoices, type SavedChoices } from './saved-choices';
import { INITIAL_STATE, type PerChat, type State } from './state';

export type Patch = Partial<State> | ((state: State) => Partial<State>);

export interface Page {
  getState(): State;
  setState(patch: Patch): void;
  subscribe(listener: () => void): () => void;
  host(): HostApi;
  /** Runs an engine operation; a refusal is thrown as a `BridgeError`. */
  ask<T>(operation: (engine: EngineApi) => Promise<Wrapped<T>>): Promise<T>;
  saved: SavedChoices;
  toast(message: string, action?: string, onAction?: () => void): void;
  /** The one failure path: tells the person in the host's own sentence. */
  fail(error: unknown): void;
}

export interface PageParts {
  host: () => HostApi;
  storage?: () => Storage;
}

const LONG_MESSAGE = 80;

/** Messages that wait survive the page. */
export const SAVED_FIELDS = {
  sendQueue: 'av-send-queue',
  queued: 'av-waiting-messages',
  underway: 'av-underway-messages',
  topicHold: 'av-held-message',
} as const;

export function createPage({ host, storage = () => localStorage }: PageParts): Page {
  let state = INITIAL_STATE;
  const listeners = new Set<() => void>();
  const saved = createSavedChoices(storage);
  let toastTimer: ReturnType<typeof setTimeout> | undefined;

  function setState(patch: Patch): void {
    const change = typeof patch === 'function' ? patch(state) : patch;
    state = { ...state, ...change };
    for (const [field, key] of Object.entries(SAVED_FIELDS) as [keyof typeof SAVED_FIELDS, string][]) {
      if (field in change) saved.write(key, state[field] ?? {});
    }
    for (const listener of [...listeners]) listener();
  }

  function toast(message: string, action?: string, onAction?: () => void): void {
    clearTimeout(toastTimer);
    setState({ toast: { message, ...(action ? { action } : {}), ...(onAction ? { onAction } : {}) } });
    toastTimer = setTimeout(() => setState({ toast: null }), action || message.length > LONG_MESSAGE ? 6_000 : 3_500);
  }

  return {
    getState: () => state,
    setState,
    subscribe(listener) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
    host,
    ask: async (operation) => call(operation(host().engine)),
    saved,
    toast,
    fail: (error) => toast(failureText(error)),
  };
}

/** The map with one chat's value set; the other chats keep theirs. */
export const withChat = <T>(map: PerChat<T> | undefined, chatId: string, value: T): PerChat<T> => ({ ...map, [chatId]: value });

export function withoutChat<T>(map: PerChat<T> | undefined, chatId: string): PerChat<T> {
  if (!map || !(chatId in map)) return map ?? {};
  const { [chatId]: _gone, ...rest } = map;
  return rest;
}
