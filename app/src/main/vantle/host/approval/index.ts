/** Answers what the agent asks leave for: from the person's settings and words where they suffice, else as the person says. */
import { existsSync, readdirSync, realpathSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import type { Approval, ApprovalScope, EventOf } from '@agent-vantle/contract';
import type { WirePermissionRequest } from '@agent-vantle/contract/wire';
import { insideFolder } from '../../../../base/inside';
import type { ChildRouter } from '../../child-sessions';
import { approvalFrom } from '../../normalize';
import type { StepLog } from '../chats/step-log';
import { connectorsOf } from '../connectors/list';
import { type Calls, sessionPath } from '../engine/calls';
import { checkId, messageOf, refuse } from '../errors';
import type { Events } from '../events';
import type { ApprovalOperations } from '../options';
import { type ChatMemory, callKey, type HostState, RecentMap, type ToolCall } from '../state';
import type { Steer } from '../steer';
import { appOf, connectorOfAction, creditsIn, settledBy, uploadAddresses } from './connectors';
import { addressKey, decideApproval, isCut, letsChange, outsidePlaces, type PolicyDecision, stepKey, usesOf } from './decision';
import { keptIn, ownWords, placesNamedIn, rootsOf, temporaryEntry } from './places';
import { denialNote, planReply } from './reply';
import { writtenFile } from './written-files';

export interface Approvals extends Omit<ApprovalOperations, 'setAcceptAll'> {
  setAcceptAll(chat: string, on: boolean): boolean;
  /** What the window gets of a request; null for one that needs no person and is answered. */
  asked(event: EventOf<'approval.requested'>): EventOf<'approval.requested'> | null;
  /** Takes note of the places that a message names or attaches. */
  noteMessage(chat: string, text: string): void;
  noteFile(chat: string, path: string): void;
  /** Takes note of the credits that a cost simulation gave. */
  noteCost(chat: string, output: string | undefined): void;
  /** Takes note of where a connected app's tool wants files sent. */
  noteUploads(chat: string, tool: string, output: string | undefined): void;
  acceptsAll(chat: string): boolean;
  /** Takes note of what the person allowed before the application was started anew. */
  recallYes(chat: string, step: { action: string; scope: string }): void;
  /** Answers the cards that wait in vain since the person allowed more, or an app nothing, in one chat or in all. */
  reconsider(chat?: string): void;
}

/** Tools that look at one place, and what names it. */
const LOOKS: Record<string, string> = { 'agent-vantle-tasks_show_images': 'folder', 'agent-vantle-tasks_skill_import': 'from' };
const LONGEST_MESSAGE = 2500;
const DECISIONS = ['once', 'always', 'reject'];
const SCOPES: readonly ApprovalScope[] = ['tool', 'connector', 'chat', 'folder', 'site'];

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
    return realpathSync(path);
  } catch {
    // Nothing is there yet.
    return path;
  }
}

/** Whether a step shows what stands in the files that it names, and not only that they are there or how long they are. */
const showsFiles = ({ tool, input }: ToolCall) =>
  tool === 'read' || (typeof input.command === 'string' && /^\s*(?:cat|get-content|head|tail|type)\s[^;&|<>()`$\n]*$/i.test(input.command));

const isFile = (path: string) => statSync(path, { throwIfNoEntry: false })?.isFile() === true;

const withTargets = (paths: string[]) => [...new Set(paths.flatMap((path) => [path, targetOf(path)]))];

/** Without links and what others made: anyone on this computer can put something into the temporary folder. */
const ownFoldersIn = (folder: string) =>
  readdirSync(folder, { withFileTypes: true })
    .filter(
      (entry) =>
        entry.isDirectory() && (process.getuid === undefined || statSync(join(folder, entry.name), { throwIfNoEntry: false })?.uid === process.getuid()),
    )
    .map(({ name }) => name);

export function createApprovals({ state, events, calls, steer, steps, router }: ApprovalNeeds): Approvals {
  const { options } = state;
  /** Requests that were allowed while their card stood there: the person's yes may still be on its way. */
  const settled = new RecentMap<string, true>(200);

  /** The exact step that the person has allowed already, with the folder that it needs. Models may number their calls alike. */
  const seen = new RecentMap<string, string>(200);
  const keyOf = ({ fromSessionId, sessionId, toolCallId }: Pick<Approval, 'sessionId' | 'fromSessionId' | 'toolCallId'>) =>
    callKey(fromSessionId ?? sessionId, toolCallId ?? '');

  /** A helper works for the chat that started it, and by the same leave. */
  function memoryOf(chat: string): ChatMemory {
    const root = router.rootOf(chat);
    const known = state.policies.get(root);
    if (known) return known;
    const fresh: ChatMemory = {
      acceptAll: false,
      grants: new Set(),
      allowedOnce: new Set(),
      said: [],
      used: new Set(),
      readable: [],
      read: new Set(),
      made: [],
    };
    state.policies.set(root, fresh);
    return fresh;
  }

  /** The tool call that asks, which may be a helper's. */
  function callOf(request: Pick<Approval, 'sessionId' | 'fromSessionId' | 'toolCallId'> | undefined): ToolCall | null {
    if (!request?.toolCallId) return null;
    return state.toolCalls.get(keyOf(request)) ?? null;
  }

  /** A new name in a temporary folder is nobody else's: from then on, the chat may do with it what it likes. */
  function noteMade(memory: ChatMemory, request: EventOf<'approval.requested'>['data']): void {
    if (request.action !== 'external_directory') return;
    const call = callOf(request);
    const places = outsidePlaces(request);
    const uses = usesOf(request, places, call?.tool, call?.input ?? null);
    for (const [index, place] of places.entries()) {
      const entry = uses[index] === 'change' ? temporaryEntry(place, withTargets([tmpdir(), '/tmp'])) : undefined;
      if (entry && !existsSync(entry)) memory.made.push(entry);
    }
  }

  function decide(chat: string, request: EventOf<'approval.requested'>['data'], memory = memoryOf(chat)): PolicyDecision | null {
    const call = callOf(request);
    if (letsChange(state.settings)) noteMade(memory, request);
    const folder = tmpdir();
    const own = state.folders.get(router.rootOf(chat));
    const roots = rootsOf(own, {
      connectedFolders: options.connectedFolders,
      attachments: keptIn(options.attachmentsFolder, memory.readable),
      folderGrants: state.settings.folderGrants ?? [],
      temporary: { folder, entries: () => ownFoldersIn(folder) },
    });
    const places = roots && [...withTargets(roots), ...memory.made];
    const at = LOOKS[request.action];
    const named = at && call && !isCut(call.input) ? (call.input[at] ?? '.') : null;
    // As a path, a web address lies in the folder, where nothing asks, unless it climbs out.
    const looksAt = typeof named === 'string' && own ? targetOf(resolve(own, named)) : null;
    const asked = looksAt ? { action: 'external_directory', resources: [looksAt], metadata: { places: [looksAt] } } : request;
    return decideApproval(asked, {
      isSeen: !!call && !isCut(call.input) && seen.get(keyOf(request)) === JSON.stringify(call.input),
      settings: state.settings,
      connectors: connectorsOf(state),
      chat: {
        ...memory,
        roots: places,
        // What lies in the chat's own places is open anyway, and a link there may be anybody's.
        readable: withTargets(memory.readable.filter((path) => !places?.some((place) => insideFolder(path, place)))),
        appRoots: withTargets(options.appRoots ?? []),
      },
      tool: looksAt ? 'list' : call?.tool,
      input: call?.input ?? null,
      exists: existsSync,
    });
  }

  /** A yes to a step reaches what it showed: the files that it reads, and the same look again. Nothing may be changed by it later. */
  function rememberRead(memory: ChatMemory, request: Approval): void {
    const call = callOf(request);
    const places = outsidePlaces(request);
    const uses = usesOf(request, places, call?.tool, call?.input ?? null);
    const key = call && stepKey(call.tool, call.input, places);
    if (!key) return;
    if (uses.every((use) => use === 'read')) memory.read.add(key);
    if (showsFiles(call)) for (const [index, place] of places.entries()) if (uses[index] === 'read' && isFile(place)) memory.read.add(place);
  }

  function noteUsed(memory: ChatMemory, action: string, metadata?: Approval['metadata']): void {
    const connector = connectorOfAction(action, connectorsOf(state));
    if (!connector) return;
    memory.used.add(appOf(connector));
    for (const entry of settledBy(action, connector, metadata)) memory.allowedOnce.add(entry);
  }

  /** What the person needs to know beside the request: the window sees no files, and who answers from another computer no steps. */
  function withStep(request: Approval): Approval {
    const call = callOf(request);
    if (!call) return request;
    const file = writtenFile(call.tool, call.input, state.folders.get(router.rootOf(request.sessionId)));
    const metadata = { ...request.metadata, ...(file && { file }) };
    return { ...request, metadata, step: { tool: call.tool, input: call.input } };
  }

  async function send(chat: string, requestId: string, decision: string, message?: string): Promise<void> {
    const path = sessionPath(router.sessionFor(requestId, chat), `/permission/${encodeURIComponent(requestId)}/reply`);
    const said = typeof message === 'string' && message.trim() ? message.slice(0, LONGEST_MESSAGE) : undefined;
    await calls.call('POST', path, { body: { decision, ...(said && { message: said }) } });
  }

  /** The agent hears a refusal at once, not only as the failed step's text. */
  async function explain(chat: string, note: string): Promise<void> {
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
      state.automatic.delete(requestId);
      events.emit(event);
    }
  }

  function answer(event: EventOf<'approval.requested'>, chat: string, decided: PolicyDecision): void {
    const { requestId, action, resources, toolCallId } = event.data;
    const denied = decided.decision === 'reject';
    state.automatic.add(requestId);
    state.recentApprovals.delete(requestId);
    void deliver(event, chat, decided);
    if (decided.scope === 'mode') return;
    state.log(`approval: ${denied ? 'refused' : 'allowed'} automatically (${decided.scope}) ${action.slice(0, 100)} in ${chat}`);
    steps.log(chat, {
      kind: 'approval',
      action,
      toolCallId,
      input: callOf(event.data)?.input ?? null,
      resources,
      decision: denied ? 'denied' : 'allowed',
      scope: decided.scope,
      mode: decided.mode,
      automatic: true,
    });
  }

  function reconsider(chat?: string): void {
    for (const request of [...state.recentApprovals.values()]) {
      const { sessionId } = request;
      if (chat !== undefined && sessionId !== router.rootOf(chat)) continue;
      // What can't be taken back and stands before the person is theirs to answer.
      const decided = decide(sessionId, request, { ...memoryOf(sessionId), allowedOnce: new Set() });
      if (decided?.decision !== 'once' && decided?.scope !== 'never') continue;
      settled.set(request.requestId, true);
      answer({ type: 'approval.requested', sessionId, at: Date.now(), data: request }, sessionId, decided);
    }
  }

  events.on('approval.requested', ({ sessionId, data }) => {
    state.recentApprovals.set(data.requestId, { ...data, sessionId: sessionId ?? data.sessionId });
  });
  events.on('approval.resolved', ({ data }) => void state.recentApprovals.delete(data.requestId));

  return {
    send,
    reconsider,
    acceptsAll: (chat) => memoryOf(chat).acceptAll,
    recallYes(chat, { action, scope }) {
      if (scope === 'chat') memoryOf(chat).grants.add(action);
      noteUsed(memoryOf(chat), action);
    },
    asked(event) {
      const chat = event.sessionId;
      const shown = { ...event, data: { ...withStep(event.data), ...(chat && { sessionId: chat }) } };
      const decided = chat ? decide(chat, event.data) : null;
      if (!chat || !decided) return shown;
      answer(shown, chat, decided);
      return null;
    },
    noteMessage(chat, text) {
      const memory = memoryOf(chat);
      memory.readable.push(...placesNamedIn(text));
      memory.said.push(ownWords(text));
    },
    noteFile(chat, path) {
      memoryOf(chat).readable.push(path);
    },
    noteCost(chat, output) {
      const credits = creditsIn(output);
      if (credits !== undefined) memoryOf(chat).credits = credits;
    },
    noteUploads(chat, tool, output = '') {
      const memory = memoryOf(chat);
      memory.uploads = new Set([...(memory.uploads ?? []), ...uploadAddresses(tool, output).map(addressKey)]);
    },
    setAcceptAll(chat, on) {
      memoryOf(checkId(chat)).acceptAll = on === true;
      if (on === true) reconsider(chat);
      return on === true;
    },
    async list(chat) {
      const rows = await calls.data<WirePermissionRequest[]>('GET', sessionPath(checkId(chat), '/permission'));
      const waiting = (Array.isArray(rows) ? rows : [])
        .map(approvalFrom)
        .filter(({ requestId }) => !state.automatic.has(requestId))
        .map((approval) => withStep(approval.sessionId === chat ? approval : { ...approval, sessionId: chat, fromSessionId: approval.sessionId }));
      // Also those whose events came while another account was signed in.
      for (const approval of waiting) state.recentApprovals.set(approval.requestId, approval);
      return waiting;
    },
    async reply(chat, requestId, decision, message, scope) {
      if (!DECISIONS.includes(decision)) throw refuse('Unknown decision.');
      if (scope !== undefined && !SCOPES.includes(scope)) throw refuse('Unknown scope.');
      checkId(chat);
      checkId(requestId, 'request');
      if (decision !== 'reject' && settled.has(requestId)) return;
      const request = state.recentApprovals.get(requestId);
      const input = callOf(request)?.input ?? null;
      const memory = memoryOf(chat);
      const plan = planReply(decision, scope, request, { settings: state.settings, connectors: connectorsOf(state), input });
      for (const grant of plan.chatGrants) memory.grants.add(grant);
      if (request && decision !== 'reject') {
        noteUsed(memory, request.action, request.metadata);
        noteMade(memory, request);
      }
      state.settings = { ...state.settings, ...plan.settings };

      const denied = decision === 'reject';
      const note = message?.trim() ? message : denied ? denialNote(request?.action) : undefined;
      if (denied && note) await explain(chat, note);
      // Before the engine hears it: it may ask for the same step's next part at once.
      if (request?.action === 'external_directory' && !denied) {
        rememberRead(memory, request);
        if (request.toolCallId) seen.set(keyOf(request), JSON.stringify(input));
      }
      await send(chat, requestId, plan.answer, note);
      state.recentApprovals.delete(requestId);
      if (decision === 'always') reconsider();
      else if (plan.chatGrants.length) reconsider(chat);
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
      if (!plan.grant) return;
      try {
        options.onGrant?.(plan.grant);
      } catch (error) {
        // The grant holds for this run; only its storing failed.
        state.log(`grant: ${messageOf(error, 'not stored')}`);
      }
    },
  };
}
