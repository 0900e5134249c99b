/** Helper agents' chats: the person never opens them, so what they wait for shows in the chat that started them. */
import type { ChildRouter } from '../child-sessions';
import type { HostState } from './state';

/** The chat and its working helper chats. */
export function withHelpers(state: HostState, router: ChildRouter, chat: string): string[] {
  return [chat, ...[...state.busy].filter((busy) => busy !== chat && router.isChild(busy) && router.rootOf(busy) === chat)];
}
