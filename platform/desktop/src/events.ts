// Events whose listeners may refuse what is about to happen.
import type { EventEmitter } from 'node:events';

export interface CancellableEvent {
  readonly defaultPrevented: boolean;
  preventDefault(): void;
}

export function cancellable<T extends object>(fields: T = {} as T): CancellableEvent & T {
  let defaultPrevented = false;
  const event = {
    preventDefault: () => {
      defaultPrevented = true;
    },
  };
  // A getter, because listeners change the variable after the event is built; a copied value would
  // stay false. It has no setter, so `fields` must not bring a `defaultPrevented` of its own:
  // assigning it would throw.
  Object.defineProperty(event, 'defaultPrevented', { get: () => defaultPrevented });
  return Object.assign(event as CancellableEvent, fields);
}

/** True when no listener refused. */
export function allowed(emitter: EventEmitter, name: string, fields: object = {}, ...args: unknown[]): boolean {
  const event = cancellable(fields);
  // `emit` calls the listeners synchronously, so a refusal made after an `await` comes too late to
  // count.
  emitter.emit(name, event, ...args);
  return !event.defaultPrevented;
}
