/** Opens a conversation of the web app as the seed of a new chat. */
import type { EngineEvent } from '@agent-vantle/contract';
import type { Notifications } from './notifications';
import { type DeepLink, notice, opened, refused } from './policies/deep-link';
import type { createWebConversations } from './web-conversations';

export interface DeepLinksOptions {
  conversations: ReturnType<typeof createWebConversations>;
  notifications: Notifications;
  /** Brings the main window forward; false while there is none. */
  show: () => boolean;
  push: (event: EngineEvent) => void;
  log: (text: string) => void;
}

export function createDeepLinks({ conversations, notifications, show, push, log }: DeepLinksOptions) {
  let pending: DeepLink | null = null;

  async function open(link: DeepLink | null): Promise<void> {
    if (!link) return;
    if (!show()) {
      pending = link;
      return;
    }
    pending = null;
    const id = link.conversation;
    const say = (body: string) => {
      log(body);
      notifications.notify(`deep-link:${id}`, { title: 'Agent Vantle', body, force: true });
    };
    say(notice(id));
    const exported = await conversations.fetchExport(id);
    if (!exported.ok) return say(refused(id, exported.reason));
    const text = conversations.preamble(exported);
    if (!text) return say(refused(id, 'That conversation has nothing in it yet.'));
    push({ type: 'app.seed', at: Date.now(), data: { text, title: exported.title } });
    say(opened(id));
  }

  return { open, pending: () => pending };
}
