/** The chats' plans: each chat's own, and the one the person sees, with the steps of its helpers inside. */
import type { Message, Todo } from '@agent-vantle/contract';
import { type ChildRouter, chatPlan } from '../../child-sessions';
import { keepSteps, todosFromMessages } from '../../normalize';
import type { Events } from '../events';
import type { HostState } from '../state';
import type { Chats } from '.';

export interface Plans {
  update(chat: string, todos: Todo[]): void;
  /** Tells the window the root chat's merged plan when it changed. */
  publish(chat: string): void;
  /** Messages were taken back, and with them what they planned. */
  reread(chat: string): Promise<void>;
  /** Takes the plan from messages that were read anyway, unless it is known. */
  learn(chat: string, messages: Message[]): void;
  /** The merged plan; the chat's own part is read from its messages the first time. */
  of(chat: string): Promise<Todo[]>;
}

const MOST_LINES = 20;
const LONGEST_LINE = 160;
const MARKS: Record<Todo['status'], string> = { completed: '[x]', in_progress: '[>]', pending: '[ ]', cancelled: '[-]' };

/** The plan as the agent reads it; helpers' steps are theirs to keep. */
export function planLines(todos: Todo[]): string {
  const own = todos.filter(({ sub }) => !sub);
  const open = ({ status }: Todo) => status !== 'completed' && status !== 'cancelled';
  const shown = own.length > MOST_LINES ? own.filter(open).slice(0, MOST_LINES) : own;
  const lines = shown.map(({ status, content }) => `${MARKS[status] ?? '[ ]'} ${content.slice(0, LONGEST_LINE)}`);
  if (shown.length < own.length) lines.push(`(${own.length - shown.length} finished steps not shown)`);
  return lines.join('\n');
}

export function createPlans(state: HostState, router: ChildRouter, chats: Chats, { emit }: Events): Plans {
  function merged(root: string): Todo[] {
    const helpers = [...(state.planningHelpers.get(root) ?? [])];
    return chatPlan(
      state.plans.get(root) ?? [],
      helpers.map((helper) => state.plans.get(helper) ?? []),
    );
  }

  function publish(chat: string): void {
    const root = router.rootOf(chat);
    const plan = merged(root);
    if (JSON.stringify(plan) === JSON.stringify(state.mergedPlans.get(root) ?? [])) return;
    state.mergedPlans.set(root, plan);
    emit({ type: 'plan.updated', sessionId: root, at: Date.now(), data: { taskId: root, todos: plan } });
  }

  function learn(chat: string, messages: Message[]): void {
    // A live update may have come while the messages were read; it knows better.
    if (!state.plans.has(chat)) state.plans.set(chat, todosFromMessages(messages));
  }

  async function of(chat: string): Promise<Todo[]> {
    if (!state.plans.has(chat)) learn(chat, await chats.messages(chat));
    return merged(chat);
  }

  return {
    of,
    learn,
    publish,
    async reread(chat) {
      state.plans.delete(chat);
      state.planningHelpers.delete(chat);
      // Unread, the plan is read with the next message.
      await of(chat).catch(() => {});
      publish(chat);
    },
    update(chat, todos) {
      state.plans.set(chat, keepSteps(state.plans.get(chat) ?? [], todos));
      const root = router.rootOf(chat);
      if (root !== chat) state.planningHelpers.set(root, (state.planningHelpers.get(root) ?? new Set()).add(chat));
    },
  };
}
