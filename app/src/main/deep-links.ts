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
  /** Settles once the page hears what is pushed. */
  pageListens: Promise<void>;
  log: (text: string) => void;
}

export function createDeepLinks({ conversations, notifications, show, push, pageListens, log }: DeepLinksOptions) {
  let pending: DeepLink | null = null;

  async function open(link: DeepLink | null): Promise<void> {
    if (!link) return;
    if (!show()) {
      pending = link;
      return;
    }
    pending = null;
    const id = link.conversation;
    const say = (tag: string, body: string) => {
      log(body);
      notifications.notify(`deep-link:${id}${tag}`, { title: 'Agent Vantle', body, force: true });
    };
    // The outcome has a tag of its own: it comes moments after the notice, whose gap would swallow it.
    const end = (body: string) => say(':end', body);
    say('', notice(id));
    const exported = await conversations.fetchExport(id);
    if (!exported.ok) return end(refused(id, exported.reason));
    const text = conversations.preamble(exported);
    if (!text) return end(refused(id, 'That conversation has nothing in it yet.'));
    await pageListens;
    push({ type: 'app.seed', at: Date.now(), data: { text, title: exported.title } });
    end(opened(id));
  }

  return { open, pending: () => pending };
}
