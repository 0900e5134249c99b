/** Ends work before it is done: a chat's because the person says so, an account's because it has signed out. */
import type { ChildRouter } from '../child-sessions';
import { type Calls, sessionPath } from './engine/calls';
import type { Frames } from './engine/frames';
import { checkId, messageOf } from './errors';
import type { Events } from './events';
import type { HostState } from './state';

export interface Stopping {
  stop(chat: string): Promise<void>;
  /** Tells later whether the chat was stopped since. */
  watch(chat: string): () => boolean;
  /** Stops the chats of every account but the current one: nobody sees them, and they would go on at its expense. */
  stopOthers(): Promise<void>;
}

export interface StoppingNeeds {
  state: HostState;
  events: Events;
  calls: Calls;
  frames: Frames;
  router: ChildRouter;
}

export function createStopping({ state, events, calls, frames, router }: StoppingNeeds): Stopping {
  const stops = new Map<string, number>();
  const { owners } = state.options;

  async function interrupt(chat: string, anyAccount = false): Promise<void> {
    await calls.call('POST', sessionPath(chat, '/interrupt'), { body: {}, anyAccount });
  }

  return {
    async stop(chat) {
      const { held, helpers } = frames.stopped(checkId(chat));
      stops.set(chat, (stops.get(chat) ?? 0) + 1);
      // A helper that has just ended by itself needs no stopping.
      await Promise.all([interrupt(chat), ...helpers.map((helper) => interrupt(helper).catch(() => {}))]);
      if (held) events.emit({ type: 'turn.interrupted', sessionId: chat, at: Date.now(), data: { reason: 'user' } });
    },
    watch(chat) {
      const before = stops.get(chat);
      return () => stops.get(chat) !== before;
    },
    async stopOthers() {
      const others = new Set([...state.busy].map(router.rootOf).filter((chat) => !owners.mine(chat)));
      const stopOne = async (chat: string) => {
        frames.stopped(chat);
        // The engine stops the chat's helpers with it.
        await interrupt(chat, true).catch((error) => state.log(`stopping ${chat} after a sign-out: ${messageOf(error)}`));
      };
      await Promise.all([...others].map(stopOne));
    },
  };
}
