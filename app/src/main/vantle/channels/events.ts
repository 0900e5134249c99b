/** Hands every event of the host to the window, and tells the person on the desktop when they are needed. */
import type { EngineEvent, Unsubscribe } from '@agent-vantle/contract';
import type { Reporter } from '../../error-reporter';
import type { Notifications } from '../../notifications';
import type { Requests } from '../../requests';
import type { EngineHost } from '../host/options';

export interface EventForwardingOptions {
  push: Requests['push'];
  notifications: Pick<Notifications, 'notify' | 'turnComplete' | 'turnFailed' | 'needsApproval'>;
  report: Reporter['report'];
}

/**
 * Asks for no more of the host than is used here, so a test can pass a small object.
 */
interface EventSource extends Pick<EngineHost, 'on'> {
  sessions: Pick<EngineHost['sessions'], 'get'>;
}

export function forwardEvents(host: EventSource, { push, notifications, report }: EventForwardingOptions): Unsubscribe {
  // Filled by the listener at the end and read when a turn completes. Empty titles are not stored,
  // so they cannot replace a name that is known.
  const titles = new Map<string, string>();

  /** A chat from before this start has had its name for long: no event tells it. */
  async function tellEnd(chat: string | undefined): Promise<void> {
    // The host is asked only for a chat without a stored name. A failed request, an empty title
    // and an event without a chat all end as "Your task is done."
    const known = chat && (titles.get(chat) ?? (await host.sessions.get(chat).catch(() => null))?.title);
    notifications.turnComplete(`${known || 'Your task'} is done.`, chat);
  }

  function notice(event: EngineEvent): void {
    const { sessionId } = event;
    switch (event.type) {
      case 'turn.completed':
        void tellEnd(sessionId);
        break;
      case 'turn.failed': {
        // A failure that carries a step gives neither a notice nor a report.
        if (event.data.step) break;
        const { code, message } = event.data.error;
        notifications.turnFailed(message, sessionId);
        report({ kind: 'turn_error', code, message: message || 'The turn failed.', sessionId });
        break;
      }
      case 'approval.requested': {
        const { title, resources } = event.data;
        // The notice gets the first resource alone, or undefined when the list is empty.
        notifications.needsApproval(title, sessionId, resources[0]);
        break;
      }
      case 'question.requested':
        notifications.needsApproval('Agent Vantle has a question for you.', sessionId);
        break;
      case 'account.action_required':
        notifications.notify('account', { title: 'Agent Vantle', body: event.data.message, force: true });
        break;
    }
  }

  return host.on((event) => {
    // The title is kept before the notice is made, and also for child events.
    if (event.type === 'session.updated' && event.sessionId && event.data.session.title) titles.set(event.sessionId, event.data.session.title);
    push('vantle:event', event);
    // Events of a child still reach the window, but they do not disturb the person on the desktop.
    if (!event.child) notice(event);
  });
}
