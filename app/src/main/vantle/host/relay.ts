/** Starts the model relay with what only the host knows: the signed-in account, the chats' plans, the client's name. */
import { join } from 'node:path';
import type { AccountAction } from '@agent-vantle/contract';
import { accountMessage } from './approval-policy';
import type { Events } from './events';
import type { RelayHandle, TaskRecord } from './options';
import type { HostState } from './state';

/**
 * The relay gets callbacks rather than values: key, expiry and task record are worked out when it
 * asks, so a new sign-in or a changed plan counts without a restart. In the other direction, its
 * terminal codes become `account.action_required` events for the window.
 */
const HOUR = 3_600_000;

/**
 * With neither option set this gives `desktop/0.0.0`, to which `startRelay` adds platform and
 * architecture.
 */
export const clientName = ({ options }: HostState): string => `${options.surface ?? 'desktop'}/${options.clientVersion ?? '0.0.0'}`;

/** How far a chat's job is, as the gateway's routing wants to know it; null when the account routes nothing. */
export function taskRecord(state: HostState, chat: string, purpose?: string): TaskRecord | null {
  const { mode, workRouting } = state.settings;
  // Either auto mode or work routing is enough, but the chat id must fit as well: one of seven
  // characters gets no record.
  if ((mode !== 'auto' && !workRouting) || !/^[A-Za-z0-9_-]{8,128}$/.test(chat)) return null;
  const shared = { version: 2, sessionId: chat, consentReference: null } as const;
  // Naming a chat counts as a task of its own, apart from the chat's job, and ignores the plan.
  if (purpose === 'session-title') return { ...shared, taskId: `title-${chat.slice(0, 100)}`, mode: 'everyday', phase: 'route' };

  const plan = state.plans.get(chat) ?? [];
  const completed = plan.filter(({ status }) => status === 'completed').length;
  // The length test matters: with no plan, 0 of 0 would pass for done. Two of three steps
  // completed gives `execute` and `active`, three of three `verify` and `complete`, no plan
  // `route` and `unknown`.
  const done = plan.length > 0 && completed === plan.length;
  return {
    ...shared,
    taskId: chat,
    mode: 'auto',
    phase: !plan.length ? 'route' : done ? 'verify' : 'execute',
    runtimeEvidence: {
      version: 1,
      source: 'runtime-reported',
      toolSuccesses: 0,
      toolFailures: 0,
      consecutiveFailures: 0,
      repeatedErrorFingerprint: null,
      progress: 'unknown',
      plan: {
        revision: plan.length ? 1 : 0,
        stepCount: Math.min(plan.length, 100),
        completedSteps: Math.min(completed, 100),
        state: !plan.length ? 'unknown' : done ? 'complete' : 'active',
      },
      verification: 'unknown',
    },
  };
}

export function startRelay(state: HostState, { emit }: Events): Promise<RelayHandle> {
  const { account, dataRoot, startRelay: start } = state.options;
  return start({
    account: {
      apiKey: () => account.apiKey() || '',
      // With no expiry known, the answer is an hour from the moment of asking, so it moves along
      // with each call.
      expiresAt: () => account.expiresAt?.() ?? Date.now() + HOUR,
    },
    client: `${clientName(state)} (${process.platform}; ${process.arch})`,
    usageFile: join(dataRoot, 'usage.jsonl'),
    taskState: { get: (chat, purpose) => taskRecord(state, chat, purpose) },
    onTerminal: ({ code, action, chat }) =>
      emit({
        type: 'account.action_required',
        at: Date.now(),
        // Only this one concerns a chat rather than the account.
        ...(action === 'compact' && chat && { sessionId: chat }),
        data: { code, action: action as AccountAction, message: accountMessage(code) },
      }),
  });
}
