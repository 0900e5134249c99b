/** The one check that a chat belongs to whoever is signed in: every operation on a chat goes through it. */
import { checkId, EngineHostError } from '../errors';
import type { HostState } from '../state';

// biome-ignore lint/suspicious/noExplicitAny: stands for whatever an operation takes after the chat.
type Operation = (chat: string, ...rest: any[]) => unknown;

type Guarded<T extends Record<string, Operation>> = { [K in keyof T]: (...args: Parameters<T[K]>) => Promise<Awaited<ReturnType<T[K]>>> };

export function checkOwn({ options }: Pick<HostState, 'options'>, chat: string): void {
  if (!options.owners.mine(checkId(chat))) throw new EngineHostError('forbidden', 'This conversation belongs to another account.');
}

export function onOwnChats<T extends Record<string, Operation>>(state: HostState, operations: T): Guarded<T> {
  const guard =
    (operation: Operation) =>
    async (chat: string, ...rest: unknown[]) => {
      checkOwn(state, chat);
      return operation(chat, ...rest);
    };
  return Object.fromEntries(Object.entries(operations).map(([name, operation]) => [name, guard(operation)])) as unknown as Guarded<T>;
}
