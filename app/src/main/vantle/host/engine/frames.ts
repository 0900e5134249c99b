/** Takes in every frame of the engine: keeps the chats' state, answers what needs no person, and hands the rest to the window. */
import { setTimeout as sleep } from 'node:timers/promises';
import type { EngineEvent, EventOf, ToolPart } from '@agent-vantle/contract';
import type { EngineFrame } from '@agent-vantle/contract/wire';
import type { ScopeGuard } from '../../agents/scope';
import { type ChildRouter, ENDED, HELPERS_DONE, type HelperWait } from '../../child-sessions';
import { type MapperState, mapFrame } from '../../normalize';
import type { Approvals } from '../approval';
import { connectorOfAction } from '../approval/connectors';
import type { Chats } from '../chats';
import { noteText } from '../chats/open-texts';
import type { Plans } from '../chats/plans';
import type { Resume } from '../chats/resume';
import type { TurnEnds } from '../chats/turn-ends';
import { connectorsOf } from '../connectors/list';
import { messageOf } from '../errors';
import type { Events } from '../events';
import type { Programs } from '../left-running';
import type { TurnChecks } from '../options';
import type { Questions } from '../questions';
import type { PrepareSkill } from '../skill-needs';
import { callKey, type HostState } from '../state';
import type { Steer } from '../steer';

export interface Frames {
  handle(frame: EngineFrame, mapper: MapperState): void;
  /** Stops the chat and its helpers; a turn end that waits for them is waited for no more. */
  stopped(chat: string): { held: boolean; helpers: string[] };
  /** The engine is gone, and with it every running turn. */
  engineLost(): void;
  /** Wakes chats whose helpers have gone silent. */
  wakeSilent(): void;
}

export interface FrameNeeds {
  state: HostState;
  events: Events;
  router: ChildRouter;
  wait: HelperWait;
  guard: ScopeGuard;
  chats: Chats;
  plans: Plans;
  approvals: Approvals;
  questions: Questions;
  resume: Resume;
  steer: Steer;
  prepareSkill: PrepareSkill;
  programs: Pick<Programs, 'look'>;
  checks: TurnChecks | undefined;
  turnEnds: TurnEnds;
}

interface Origin {
  /** As the engine sent it, before a helper's question became one of its chat. */
  mapped: EngineEvent;
  child: boolean;
}

const HELPER_SILENCE_MS = 300_000;
/** A chat's changes are read as a whole, which takes longer the more there are. */
const DIFF_GAP_MS = 1000;

export function createFrames(needs: FrameNeeds): Frames {
  const { state, router, wait, guard, chats, plans, approvals, questions, resume, steer, prepareSkill, programs, checks, turnEnds } = needs;
  const { emit } = needs.events;
  const { toolKits } = state.options;
  const offeredKits = new Set<string>();
  /** Chats whose changes are being read, and whether they must be read once more. */
  const diffs = new Map<string, boolean>();

  async function wake(root: string): Promise<void> {
    try {
      await steer(root, HELPERS_DONE);
    } catch (error) {
      state.log(`wake after helpers: ${messageOf(error, 'failed')}`);
      emit({ type: 'turn.completed', sessionId: root, at: Date.now(), data: {} });
    }
  }

  async function emitSession(chat: string): Promise<void> {
    // The window has the partial record already.
    const session = await chats.get(chat).catch(() => null);
    if (session) emit({ type: 'session.updated', sessionId: chat, at: Date.now(), data: { session } });
  }

  /** Edits come in quick succession: while one reading runs, the others share the next. */
  async function emitDiff(event: EventOf<'files.changed'>, chat: string): Promise<void> {
    if (diffs.has(chat)) {
      diffs.set(chat, true);
      return;
    }
    do {
      diffs.set(chat, false);
      const files = await chats.counts(chat).catch(() => null);
      emit(files ? { ...event, data: { files } } : event);
      await sleep(DIFF_GAP_MS, undefined, { ref: false });
    } while (diffs.get(chat));
    diffs.delete(chat);
  }

  function offerKit(chat: string, part: ToolPart): void {
    const id = toolKits?.neededBy(part);
    const kit = id && toolKits?.get(id);
    if (!kit || offeredKits.has(`${chat} ${id}`)) return;
    offeredKits.add(`${chat} ${id}`);
    const { title, purpose, size } = kit;
    emit({ type: 'tool.needed', sessionId: chat, at: Date.now(), data: { id, title, purpose, size } });
  }

  function noteTurn(event: EngineEvent, chat: string): void {
    const ends = ENDED(event);
    if (event.type === 'turn.started') state.busy.add(chat);
    if (ends) {
      state.busy.delete(chat);
      state.usedConnectors.delete(chat);
    }
    if (ends || event.type === 'turn.started') resume.noteRunning();
    if (event.type === 'turn.interrupted') programs.look();
    if (event.type === 'turn.interrupted' || event.type === 'turn.failed') checks?.broken?.(chat);
  }

  function noteTool(part: ToolPart, chat: string): void {
    if (part.status === 'running') {
      state.activeFolder = state.folders.get(router.rootOf(chat)) ?? state.folders.get(chat) ?? state.activeFolder;
      state.toolCalls.set(callKey(chat, part.id), { tool: part.tool, input: part.input });
    }
    const connector = connectorOfAction(part.tool, connectorsOf(state));
    if (connector) state.usedConnectors.set(chat, (state.usedConnectors.get(chat) ?? new Set()).add(connector.id));
    offerKit(chat, part);
    if (part.status !== 'completed') return;
    if (part.tool === 'shell') programs.look();
    const skill = part.input.name ?? part.input.skill;
    if (part.tool === 'skill' && typeof skill === 'string') void prepareSkill(chat, skill);
    if (connector) approvals.noteUploads(chat, part.tool, part.output);
    if (/(?:^|_)simulate_cost$/.test(part.tool)) approvals.noteCost(chat, part.output);
  }

  /** What the window gets of an event, or null when it gets nothing, or gets it later. */
  function settle(event: EngineEvent): EngineEvent | null {
    const chat = event.sessionId;
    if (chat) noteTurn(event, chat);
    switch (event.type) {
      case 'turn.part':
        if (chat && event.data.part.kind === 'tool') noteTool(event.data.part, chat);
        return event;
      case 'plan.updated':
        if (chat) {
          plans.update(chat, event.data.todos);
          plans.publish(chat);
        }
        return null;
      case 'approval.requested':
        return approvals.asked(event);
      case 'approval.resolved':
        state.automatic.delete(event.data.requestId);
        return event;
      case 'question.requested':
        return { ...event, data: questions.asked(chat, event.data) };
      case 'question.resolved':
        questions.resolved(event.data.questionId);
        return event;
      case 'files.changed':
        if (!chat) return event;
        void emitDiff(event, chat);
        return null;
      case 'session.created':
      case 'session.updated':
        if (event.child) return null;
        if (chat) queueMicrotask(() => void emitSession(chat));
        return event;
      default:
        if (chat && event.child && ENDED(event)) plans.publish(chat);
        return event;
    }
  }

  /** A turn's end waits for the chat's helpers. */
  function awaitHelpers(event: EngineEvent, { mapped }: Origin): EngineEvent | null {
    const { hold, wake: root } = wait.observe(mapped);
    if (root) void wake(root);
    if (!hold || !mapped.sessionId) return event;
    state.busy.delete(mapped.sessionId);
    resume.noteRunning();
    return null;
  }

  /** The answer is held against what can be seen. A helper's report is with the agent that asked for it by now: only the whole task is judged. */
  function judgeEnd(event: EngineEvent, { child }: Origin): EngineEvent | null {
    if (child || !event.sessionId) return event;
    turnEnds.follow(event, event.sessionId);
    return null;
  }

  /** Who may keep an event from the window, or send it later, in this order. The last is `emit`: it drops those of other accounts' chats. */
  const WAY: ((event: EngineEvent, origin: Origin) => EngineEvent | null)[] = [awaitHelpers, settle, judgeEnd];

  function handleEvent(mapped: EngineEvent, frame: EngineFrame): void {
    checks?.observe?.(mapped, frame);
    router.note(mapped, frame);
    const origin = mapped.sessionId;
    const child = !!origin && router.isChild(origin);
    if (child && frame.type === 'session.created') guard.helperStarted({ id: origin, parentId: frame.data.parentID, title: frame.data.title });
    const routed = router.route(mapped);
    // What a helper asks of the person is the root chat's by now.
    const event = child && routed === mapped ? ({ ...mapped, child: true } as EngineEvent) : routed;

    let passing: EngineEvent | null = event;
    for (const pass of WAY) passing = passing && pass(passing, { mapped, child });
    if (passing) emit(passing);
  }

  return {
    handle(frame, mapper) {
      for (const event of mapFrame(frame, mapper)) handleEvent(noteText(state.openTexts, event), frame);
    },
    stopped(chat) {
      const judged = turnEnds.release(chat);
      const { held, helpers } = wait.release(chat);
      return { held: held || judged, helpers };
    },
    engineLost() {
      const waiting = wait.stale(0);
      const working = [...state.busy];
      state.busy.clear();
      state.recentApprovals.clear();
      // The person sees that it was interrupted: it is theirs to start again.
      resume.noteRunning();
      state.openTexts.clear();
      state.usedConnectors.clear();
      for (const chat of new Set([...working, ...waiting, ...turnEnds.lost()])) {
        const event: EngineEvent = {
          type: 'turn.interrupted',
          sessionId: chat,
          at: Date.now(),
          data: { reason: 'engine_restart' },
          ...(router.isChild(chat) && { child: true }),
        };
        checks?.observe?.(event, null);
        checks?.broken?.(chat);
        wait.observe(event);
        if (event.child) emit(event);
        else turnEnds.follow(event, chat);
      }
    },
    wakeSilent() {
      for (const root of wait.stale(HELPER_SILENCE_MS)) void wake(root);
    },
  };
}
