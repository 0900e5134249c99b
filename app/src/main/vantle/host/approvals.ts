/** Answers what the agent asks leave for: from the person's settings and words where they suffice, else as the person says. */
import { existsSync, readdirSync, realpathSync } from 'node:fs';
import { tmpdir } from 'node:os';
import type { Approval, EventOf } from '@agent-vantle/contract';
import type { WirePermissionRequest } from '@agent-vantle/contract/wire';
import type { ChildRouter } from '../child-sessions';
import { approvalFrom } from '../normalize';
import {
  APPROVAL_SCOPES,
  asksOutside,
  creditsIn,
  decideApproval,
  denialNote,
  ownWords,
  type PolicyDecision,
  placesNamedIn,
  planReply,
  rootsOf,
} from './approval-policy';
import { type Calls, sessionPath } from './calls';
import { connectorsOf } from './connector-list';
import { checkId, refuse } from './errors';
import type { Events } from './events';
import type { Steer } from './notes';
import type { ApprovalOperations } from './options';
import { type ChatMemory, callKey, type HostState } from './state';
import type { StepLog } from './step-log';

/**
 * The note methods and `setAcceptAll` fill a chat's memory, which `answerAlone` then decides from.
 * A request that it leaves open shows up in `list` and is settled by `reply`, whose grants flow
 * back into the same memory and settings for later requests.
 */
export interface Approvals extends ApprovalOperations {
  /** Answers a request where no person is needed; false leaves it to them. */
  answerAlone(event: EventOf<'approval.requested'>): boolean;
  /** Takes note of the places that a message names, attaches or asks to look into. */
  noteMessage(chat: string, text: string): void;
  /**
   * The path is kept as given, without the checks that paths in a message's text go through.
   */
  noteFile(chat: string, path: string): void;
  /** Takes note of the credits that a cost simulation gave. */
  noteCost(chat: string, output: string | undefined): void;
}

/**
 * In characters. `send` cuts a longer message to this length instead of refusing it.
 */
const LONGEST_MESSAGE = 2500;
const DECISIONS = ['once', 'always', 'reject'];

export interface ApprovalNeeds {
  state: HostState;
  events: Events;
  calls: Calls;
  steer: Steer;
  steps: StepLog;
  router: ChildRouter;
}

/** The engine names places with their links followed. */
function targetOf(path: string): string {
  try {
    // The temporary folder of macOS, for example, is reached through a link: /var/folders/x is
    // really /private/var/folders/x, and a comparison of the two as text would fail.
    return realpathSync(path);
  } catch {
    // Nothing is there yet.
    return path;
  }
}

/** Without links: anyone on this computer can put one into the temporary folder. */
const ownFoldersIn = (folder: string) =>
  readdirSync(folder, { withFileTypes: true })
    .filter((entry) => entry.isDirectory())
    .map(({ name }) => name);

/**
 * Create this before the first request arrives: the listener registered here is what lets `reply`
 * find a request again by its id.
 */
export function createApprovals({ state, events, calls, steer, steps, router }: ApprovalNeeds): Approvals {
  const { options } = state;

  function memoryOf(chat: string): ChatMemory {
    const known = state.policies.get(chat);
    if (known) return known;
    // Stored before it is returned, since callers change the object in place. A chat starts with
    // nothing granted and nothing named.
    const fresh: ChatMemory = { acceptAll: false, grants: new Set(), onceAsked: new Set(), askedOutside: false, named: [] };
    state.policies.set(chat, fresh);
    return fresh;
  }

  /** The input of the call that asks, which may be a helper's. */
  function inputOf(request: Pick<Approval, 'sessionId' | 'fromSessionId' | 'toolCallId'> | undefined): Record<string, unknown> | null {
    if (!request?.toolCallId) return null;
    // Calls are stored by session and call id together, so a helper's call has to be looked up
    // under the helper's session, not under the chat that shows the request.
    return state.toolCalls.get(callKey(request.fromSessionId ?? request.sessionId, request.toolCallId))?.input ?? null;
  }

  function decide(chat: string, request: EventOf<'approval.requested'>['data']): PolicyDecision | null {
    const memory = memoryOf(chat);
    const folder = tmpdir();
    // Sources that may fail are handed over as functions: when the temporary folder can't be
    // listed, `rootsOf` catches the error and goes on without its entries. The result is null
    // while the chat's folder is unknown.
    const roots = rootsOf(state.folders.get(chat), {
      connectedFolders: options.connectedFolders,
      lastFolder: options.lastFolder,
      appRoots: () => options.appRoots ?? [],
      folderGrants: state.settings.folderGrants ?? [],
      named: memory.named,
      temporary: { folder, entries: () => ownFoldersIn(folder) },
    });
    // Each root goes in both as written and with its links followed, as the engine's paths have
    // them followed; the set drops the second where both are equal.
    return decideApproval(request, {
      settings: state.settings,
      connectors: connectorsOf(state),
      chat: { ...memory, roots: roots && [...new Set(roots.flatMap((root) => [root, targetOf(root)]))] },
      input: inputOf(request),
      exists: existsSync,
    });
  }

  async function send(chat: string, requestId: string, decision: string, message?: string): Promise<void> {
    // The id becomes one segment of the path, so a slash in it must not start another.
    const path = sessionPath(router.sessionFor(requestId, chat), `/permission/${encodeURIComponent(requestId)}/reply`);
    const said = typeof message === 'string' && message.trim() ? message.slice(0, LONGEST_MESSAGE) : undefined;
    await calls.call('POST', path, { body: { decision, ...(said && { message: said }) } });
  }

  /** The agent hears a refusal at once, not only as the failed step's text. */
  async function explain(chat: string, note: string): Promise<void> {
    // Only a chat at work has an agent to steer.
    if (!state.busy.has(chat)) return;
    // The refusal itself carries the note too.
    await steer(chat, note).catch(() => {});
  }

  async function deliver(event: EventOf<'approval.requested'>, chat: string, { decision, note }: PolicyDecision): Promise<void> {
    const { requestId } = event.data;
    try {
      if (decision === 'reject' && note) await explain(chat, note);
      await send(chat, requestId, decision, note);
    } catch {
      // The mark goes first, because `list` leaves out marked requests. After that the event puts
      // the request before the person, so a failed delivery doesn't leave it unanswered and
      // hidden.
      state.automatic.delete(requestId);
      events.emit(event);
    }
  }

  events.on('approval.requested', ({ sessionId, data }) => {
    state.recentApprovals.set(data.requestId, { ...data, sessionId: sessionId ?? data.sessionId });
  });

  return {
    send,
    answerAlone(event) {
      const chat = event.sessionId;
      const { requestId, action, resources, toolCallId } = event.data;
      const decided = chat ? decide(chat, event.data) : null;
      if (!chat || !decided) return false;
      const denied = decided.decision === 'reject';
      // Marked before the answer is under way, so that a `list` in the meantime doesn't offer the
      // person a request that is already decided.
      state.automatic.add(requestId);
      state.log(`approval: ${denied ? 'refused' : 'allowed'} automatically (${decided.scope}) ${action.slice(0, 100)} in ${chat}`);
      steps.log(chat, {
        kind: 'approval',
        action,
        toolCallId,
        input: inputOf(event.data),
        resources,
        decision: denied ? 'denied' : 'allowed',
        scope: decided.scope,
        mode: decided.mode,
        automatic: true,
      });
      // Not awaited: the caller learns at once that no person is needed, and `deliver` deals with
      // a failure itself.
      void deliver(event, chat, decided);
      return true;
    },
    noteMessage(chat, text) {
      const memory = memoryOf(chat);
      const said = ownWords(text);
      memory.named.push(...placesNamedIn(said));
      // Set but never cleared here: a later message without such a wish doesn't take it back.
      if (asksOutside(said)) memory.askedOutside = true;
    },
    noteFile(chat, path) {
      memoryOf(chat).named.push(path);
    },
    noteCost(chat, output) {
      const credits = creditsIn(output);
      // Output without a cost keeps the earlier amount; a cost of 0 is an amount and replaces it.
      if (credits !== undefined) memoryOf(chat).credits = credits;
    },
    setAcceptAll(chat, on) {
      // Only a real `true` switches this on; a value such as "false" or 1 switches it off.
      memoryOf(checkId(chat)).acceptAll = on === true;
      return on === true;
    },
    async list(chat) {
      const rows = await calls.data<WirePermissionRequest[]>('GET', sessionPath(checkId(chat), '/permission'));
      // Anything but an array counts as no open requests. Rows of another session keep its id in
      // `fromSessionId`, which `inputOf` needs to find the call.
      return (Array.isArray(rows) ? rows : [])
        .map(approvalFrom)
        .filter(({ requestId }) => !state.automatic.has(requestId))
        .map((approval) => (approval.sessionId === chat ? approval : { ...approval, fromSessionId: approval.sessionId }));
    },
    async reply(chat, requestId, decision, message, scope) {
      // Both checks come before any grant or setting changes, so a refused reply leaves nothing
      // behind.
      if (!DECISIONS.includes(decision)) throw refuse('Unknown decision.');
      if (scope !== undefined && !APPROVAL_SCOPES.includes(scope)) throw refuse('Unknown scope.');
      checkId(chat);
      checkId(requestId, 'request');
      const request = state.recentApprovals.get(requestId);
      const input = inputOf(request);
      const memory = memoryOf(chat);
      const plan = planReply(decision, scope, request, { settings: state.settings, connectors: connectorsOf(state), input });
      // Grants and settings are in place before the engine hears the answer, so the agent's next
      // request is already decided by them.
      for (const grant of plan.chatGrants) memory.grants.add(grant);
      state.settings = { ...state.settings, ...plan.settings };

      const denied = decision === 'reject';
      const note = message?.trim() ? message : denied ? denialNote(request?.action) : undefined;
      if (denied && note) await explain(chat, note);
      // The engine may hear less than the person said: "always" with the scope "chat" goes out as
      // "once", while the host keeps the grant and answers later requests from it.
      await send(chat, requestId, plan.answer, note);
      // Forgotten only once the engine has the answer. If sending throws, the request is still
      // known for another try.
      state.recentApprovals.delete(requestId);
      if (!request) return;

      steps.log(chat, {
        kind: 'approval',
        action: request.action,
        toolCallId: request.toolCallId,
        input,
        resources: request.resources,
        decision: denied ? 'denied' : 'allowed',
        scope: decision === 'always' ? (scope ?? 'always') : 'once',
        mode: memory.acceptAll ? 'accept-all' : 'ask',
        automatic: false,
      });
      // Null for a grant that ends with the chat, and for a plain yes or no; those are not handed
      // on for storing.
      if (!plan.grant) return;
      try {
        options.onGrant?.(plan.grant);
      } catch (error) {
        // The grant holds for this run; only its storing failed.
        state.log(`grant: ${error instanceof Error ? error.message : 'not stored'}`);
      }
    },
  };
}
