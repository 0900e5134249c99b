/** Starts the model relay with what only the host knows: the signed-in account, the chats' plans, the client's name. */
import { join } from 'node:path';
import type { AccountAction, NativeText } from '@agent-vantle/contract';
import type { Events } from '../events';
import type { RelayHandle, TaskRecord } from '../options';
import type { HostState } from '../state';

/**
 * Wraps the relay starter found in the host's options. The key, its expiry and a chat's task
 * record are handed over as callbacks, so the relay gets them as they are when it asks, while the
 * client name and usage file are fixed at the start. Account problems come back through the
 * terminal callback, which turns a code into a sentence and emits it as an event. Task records are
 * worked out anew from the settings and the chat's plan.
 */
const HOUR = 3_600_000;

const ACCOUNT_MESSAGES: Record<string, NativeText> = {
  weekly_quota_exceeded: 'Your allowance for this period is used up. Top up or upgrade to keep going.',
  trial_quota_exceeded: 'Your free trial allowance is used up. Choose a plan to keep going.',
  boost_monthly_quota_exceeded: 'Your Vantle Boost allowance for this month is used up. Top up or switch model.',
  model_not_permitted: 'This model is not included in your plan.',
  premium_consent_required: 'This task needs your approval to use a premium model.',
  account_suspended: 'This account is suspended. Contact Agent Vantle support.',
  invalid_api_key: 'Sign in to Agent Vantle again.',
  request_size_exceeded: 'This conversation is too large to send. Compact it and try again.',
};

/** The sentence for an account problem that the model relay reports. */
const accountMessage = (code: string): string => (Object.hasOwn(ACCOUNT_MESSAGES, code) ? (ACCOUNT_MESSAGES[code] as string) : 'Your account needs attention.');

export const clientName = ({ options }: HostState): string => `${options.surface ?? 'desktop'}/${options.clientVersion ?? '0.0.0'}`;

/** How far a chat's job is, as the gateway's routing wants to know it; null when the account routes nothing. */
function taskRecord(state: HostState, chat: string, purpose?: string): TaskRecord | null {
  const { mode, workRouting } = state.settings;
  // Either auto mode or work routing is enough for a record. The chat's id becomes the task id, so
  // one of 7 characters, or one with a dot, gets null.
  if ((mode !== 'auto' && !workRouting) || !/^[A-Za-z0-9_-]{8,128}$/.test(chat)) return null;
  const shared = { version: 2, sessionId: chat, consentReference: null } as const;
  // A title has a task id of its own, apart from the chat's work. The cut keeps it within 106
  // characters: 6 for the prefix and 100 of the chat's id.
  if (purpose === 'session-title') return { ...shared, taskId: `title-${chat.slice(0, 100)}`, mode: 'everyday', phase: 'route' };

  const plan = state.plans.get(chat) ?? [];
  const completed = plan.filter(({ status }) => status === 'completed').length;
  // An empty plan must not count as done, though 0 of 0 steps match. With 2 of 3 steps completed
  // the phase is execute, with 3 of 3 verify, and with no plan route.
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
      // An account that names no expiry gets one an hour from the moment of asking, so it moves on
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
