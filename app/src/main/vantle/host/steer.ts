/** Hidden notes of the application to a chat's agent. */
import type { ReplyWords } from '@agent-vantle/contract/wire';
import { harnessNote } from '../harness-notes';
import { type Calls, sessionPath } from './engine/calls';
import type { LiveSettings } from './engine/live-settings';
import type { HostState } from './state';

export const PROMPT_TIMEOUT_MS = 60_000;

/** Posts the note into the running turn, or starts one with it. With `question` it asks about the last answer. */
export type Steer = (chat: string, note: string, question?: ReplyWords) => Promise<void>;

export function createSteer(state: HostState, { call }: Calls, live: LiveSettings): Steer {
  return async (chat, note, question) => {
    if (!state.busy.has(chat)) {
      // The chat goes on with the agents it had; an engine that was started anew may not know them yet.
      await Promise.all([live.permissions(), live.agentSet()]);
    }
    const text = harnessNote(note, state.languages.get(chat));
    await call('POST', sessionPath(chat, '/prompt'), { body: { text, delivery: 'steer', question }, timeoutMs: PROMPT_TIMEOUT_MS });
  };
}
