/** Chats of helper agents: whose they are, whom they ask, and when the chat that started them may end its turn. */
import type { EngineEvent, Todo } from '@agent-vantle/contract';

export const HELPERS_DONE =
  'Your helpers are done. Read what each of them returned, check the files they made, and finish anything that is still open. ' +
  'Then hand over the finished files and write the final answer, without a word about the helpers.';

/** Whether the event ends a turn. */
export const ENDED = (event: EngineEvent): boolean =>
  event.type === 'turn.completed' || event.type === 'turn.interrupted' || (event.type === 'turn.failed' && !event.data.step);

const MAX_DEPTH = 20;

export interface ChildRouter {
  /** Learns a helper chat's parent from the frame behind a session event. */
  note(event: EngineEvent, frame: unknown): void;
  /** Addresses what a helper asks to its root chat; every other event comes back unchanged. */
  route(event: EngineEvent): EngineEvent;
  /** The helper chat that raised this request or question. */
  sessionFor(id: string, fallback: string): string;
  isChild(chat: string): boolean;
  rootOf(chat: string): string;
}

export function createChildRouter(cap = 2000): ChildRouter {
  const parents = new Map<string, string>();
  const origins = new Map<string, string>();

  const remember = (map: Map<string, string>, key: string, value: string) => {
    map.set(key, value);
    if (map.size > cap) map.delete(map.keys().next().value as string);
  };

  function rootOf(chat: string) {
    let root = chat;
    for (let step = 0; step < MAX_DEPTH; step += 1) {
      const parent = parents.get(root);
      if (parent === undefined) break;
      root = parent;
    }
    return root;
  }

  return {
    rootOf,
    isChild: (chat) => parents.has(chat),
    sessionFor: (id, fallback) => origins.get(id) ?? fallback,
    note(event, frame) {
      if ((event.type !== 'session.created' && event.type !== 'session.updated') || !event.sessionId) return;
      const data = (frame as { data?: { parentID?: unknown; info?: { parentID?: unknown } } } | null)?.data;
      const parent = data?.parentID ?? data?.info?.parentID;
      if (typeof parent === 'string' && parent && parent !== event.sessionId) remember(parents, event.sessionId, parent);
    },
    route(event) {
      const chat = event.sessionId;
      if (!chat || !parents.has(chat)) return event;
      const moved = { sessionId: rootOf(chat) };
      switch (event.type) {
        case 'approval.requested':
          remember(origins, event.data.requestId, chat);
          return { ...event, ...moved, data: { ...event.data, fromSessionId: chat } };
        case 'approval.resolved':
          remember(origins, event.data.requestId, chat);
          return { ...event, ...moved, data: { ...event.data, fromSessionId: chat } };
        case 'question.requested':
          remember(origins, event.data.questionId, chat);
          return { ...event, ...moved, data: { ...event.data, fromSessionId: chat } };
        case 'question.resolved':
          remember(origins, event.data.questionId, chat);
          return { ...event, ...moved, data: { ...event.data, fromSessionId: chat } };
        default:
          return event;
      }
    },
  };
}

export interface HelperWait {
  /** `hold`: keep this turn end back. `wake`: a root chat whose helpers have just finished. */
  observe(event: EngineEvent): { hold: boolean; wake: string | null };
  /** Held root chats whose helpers have said nothing for so long; they are forgotten. */
  stale(ms: number): string[];
  /** The person stopped the root chat: it is woken no more. Answers its helpers that still run, to be stopped too. */
  release(root: string): { held: boolean; helpers: string[] };
}

export function createHelperWait(router: Pick<ChildRouter, 'isChild' | 'rootOf'>, now: () => number = Date.now): HelperWait {
  const running = new Map<string, Set<string>>();
  const held = new Set<string>();
  const last = new Map<string, number>();

  const forget = (root: string) => {
    held.delete(root);
    running.delete(root);
    last.delete(root);
  };

  function observeHelper(event: EngineEvent, helper: string): string | null {
    const root = router.rootOf(helper);
    last.set(root, now());
    const helpers = running.get(root) ?? new Set();
    if (event.type === 'turn.started') running.set(root, helpers.add(helper));
    if (!ENDED(event)) return null;
    helpers.delete(helper);
    if (helpers.size) return null;
    const wake = held.has(root) ? root : null;
    forget(root);
    return wake;
  }

  return {
    observe(event) {
      const chat = event.sessionId;
      if (!chat) return { hold: false, wake: null };
      if (router.isChild(chat)) return { hold: false, wake: observeHelper(event, chat) };
      if (event.type === 'turn.started') held.delete(chat);
      const hold = event.type === 'turn.completed' && running.has(chat);
      if (hold) {
        held.add(chat);
        if (!last.has(chat)) last.set(chat, now());
      }
      return { hold, wake: null };
    },
    stale(ms) {
      const silent = [...held].filter((root) => now() - (last.get(root) ?? 0) >= ms);
      silent.forEach(forget);
      return silent;
    },
    release(root) {
      return { held: held.delete(root), helpers: [...(running.get(root) ?? [])] };
    },
  };
}

/** A root chat's plan with its helpers' steps inside it, next to what is being worked on. */
export function chatPlan(rootTodos: Todo[], helperLists: Todo[][]): Todo[] {
  const steps = helperLists.flatMap((todos, helper) => todos.map((item): Todo => ({ ...item, id: `h${helper}-${item.id}`, sub: true })));
  if (!steps.length) return rootTodos;
  if (!rootTodos.length) return steps.map(({ sub: _, ...item }) => item);
  const active = rootTodos.findIndex((item) => item.status === 'in_progress');
  const done = rootTodos.findLastIndex((item) => item.status === 'completed');
  const place = (active >= 0 ? active : Math.max(done, 0)) + 1;
  return [...rootTodos.slice(0, place), ...steps, ...rootTodos.slice(place)];
}
