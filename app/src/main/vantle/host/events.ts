/** The one way out: every event the host reports leaves through `emit`. */
import type { EngineEvent, EngineEventType, EventOf, Unsubscribe } from '@agent-vantle/contract';
import type { EngineHost } from './options';
import type { HostState } from './state';

export interface Events {
  emit(event: EngineEvent): void;
  on: EngineHost['on'];
}

export function createEvents(state: HostState): Events {
  const everything = new Set<(event: EngineEvent) => void>();
  const byType = new Map<string, Set<(event: never) => void>>();

  function tell(listener: (event: never) => void, event: EngineEvent): void {
    try {
      listener(event as never);
    } catch (error) {
      // One listener's fault must not keep the others from hearing the event.
      state.log(`listener of ${event.type}: ${error instanceof Error ? error.message : 'failed'}`);
    }
  }

  // A set holds a listener once: added twice, it still hears each event once, and the first
  // unsubscribe ends it for both.
  function add<T>(set: Set<T>, listener: T): Unsubscribe {
    set.add(listener);
    return () => set.delete(listener);
  }

  function on(listener: (event: EngineEvent) => void): Unsubscribe;
  function on<T extends EngineEventType>(type: T, listener: (event: EventOf<T>) => void): Unsubscribe;
  function on(first: ((event: EngineEvent) => void) | string, listener?: (event: never) => void): Unsubscribe {
    if (typeof first === 'function') return add(everything, first);
    const set = byType.get(first) ?? new Set();
    byType.set(first, set);
    return add(set, listener as (event: never) => void);
  }

  return {
    on,
    emit(event) {
      // An event without a `sessionId` passes; one whose chat `owners.mine` refuses is dropped
      // before any listener sees it.
      if (event.sessionId && !state.options.owners.mine(event.sessionId)) return;
      // Each loop walks a copy, so a listener that subscribes or unsubscribes while it is told
      // cannot change the running loop. The second copy is made after the first loop: a listener
      // for this type that was added there still hears this event.
      for (const listener of [...everything]) tell(listener, event);
      for (const listener of [...(byType.get(event.type) ?? [])]) tell(listener, event);
    },
  };
}
