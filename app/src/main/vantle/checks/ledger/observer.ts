/** Follows the engine's events and writes down each run: who worked in it, in which steps, with what result. */
import type { EngineEvent, TokenCounts, ToolPart } from '@agent-vantle/contract';
import { text as readText, record } from '@agent-vantle/contract/reading';
import type { EngineFrame } from '@agent-vantle/contract/wire';
import { ENDED } from '../../child-sessions';
import { isTool } from '../gates/job';
import type { Operations } from './operations';
import { summary } from './summary';

const MOST_CHATS = 2000;
/**
 * The bound also ends the walk if the recorded parents ever form a circle.
 */
const MOST_PARENTS = 8;
const MOST_DELIVERABLES = 50;

/**
 * One turn of one chat, from its start to its end. `step` is the model step under way, null before
 * the first and after a close; `startUsage` is the count of tokens as the turn began.
 */
interface OpenAgent {
  runId: string;
  agentId: string;
  /** It leads the run, and ends it. */
  root: boolean;
  step: { model: string | null; at: number } | null;
  startUsage: TokenCounts | null;
  rounds: number;
}

/**
 * A map that stays within its limit by dropping the chat entered first: the 2001st pushes out the
 * first. Setting a known chat again keeps its old place in that order.
 */
class Chats<V> extends Map<string, V> {
  override set(chat: string, value: V): this {
    super.set(chat, value);
    if (this.size > MOST_CHATS) this.delete(this.keys().next().value as string);
    return this;
  }
}

const lastSegment = (path: string) => path.split(/[\\/]/).at(-1) ?? path;

/**
 * An entry may be a plain path or an object with `path` or `name`, and the first non-empty string
 * wins. An entry with none of them adds nothing, as `flatMap` drops the empty list.
 */
function deliverablesIn(part: ToolPart): string[] {
  const { files } = part.input;
  if (part.status !== 'completed' || !isTool(part, 'deliverables') || !Array.isArray(files)) return [];
  return files.slice(0, MOST_DELIVERABLES).flatMap((file: unknown) => {
    const { path, name } = record(file);
    return [file, path, name].find((value): value is string => typeof value === 'string' && value !== '') ?? [];
  });
}

export function createObserver(operations: Operations, now: () => number) {
  const parents = new Chats<string>();
  const agentNames = new Chats<string>();
  const usage = new Chats<TokenCounts>();
  // `runs` and `agents` hold only what is open, as `ended` clears them. The three maps above
  // outlive a turn, since parents, names and usage are needed by later ones.
  const runs = new Map<string, string>();
  const agents = new Map<string, OpenAgent>();

  function created(event: EngineEvent & { type: 'session.created' }, chat: string, frame: EngineFrame | null): void {
    // The frame is read as unknown data, and its parent is preferred over the event's. An empty
    // result is not stored, so it cannot overwrite a known parent or name.
    const data = record((frame as { data?: unknown } | null)?.data);
    const info = record(data.info);
    const parent = readText(data.parentID || info.parentID || event.data.session.parentId, 200);
    const agent = readText(info.agent || data.agent || event.data.session.agent, 200);
    if (parent) parents.set(chat, parent);
    if (agent) agentNames.set(chat, agent);
  }

  function rootOf(chat: string): string {
    let root = chat;
    for (let step = 0; step < MOST_PARENTS && parents.has(root); step += 1) root = parents.get(root) as string;
    return root;
  }

  function openRun(chat: string): string {
    const runId = runs.get(chat) ?? operations.startRun({ surface: 'desktop' });
    runs.set(chat, runId);
    return runId;
  }

  function started(chat: string, model: string | null): void {
    // The start may be reported more than once for a turn; the open agent and its baseline must
    // stay.
    if (agents.has(chat)) return;
    const root = rootOf(chat);
    // The direct parent's agent is taken if it is open, else that of the topmost chat. If neither
    // is open, the chat leads a run of its own: a helper that starts after its parent has ended
    // becomes an orchestrator.
    const parent = root === chat ? undefined : (agents.get(parents.get(chat) ?? '') ?? agents.get(root));
    const runId = parent?.runId ?? openRun(chat);
    const role = parent ? (agentNames.get(chat) ?? 'subagent') : 'orchestrator';
    const agentId = operations.startAgent({ runId, parentAgentId: parent?.agentId ?? null, role, model });
    agents.set(chat, { runId, agentId, root: !parent, step: null, startUsage: usage.get(chat) ?? null, rounds: 0 });
  }

  // A model step has no end event of its own. It lasts until the next step or the end of the turn,
  // tool time included, and only then counts as a round. A clock that went back gives 0, not a
  // negative time.
  function closeStep(agent: OpenAgent, at: number): void {
    if (!agent.step) return;
    operations.step({ agentId: agent.agentId, kind: 'model', name: agent.step.model, durationMs: Math.max(0, at - agent.step.at), status: 'ok' });
    agent.rounds += 1;
    agent.step = null;
  }

  function tool({ runId, agentId }: OpenAgent, part: ToolPart): void {
    // A running part will be reported again; waiting for that writes the step together with its
    // result.
    if (part.status === 'running') return;
    const { startedAt, endedAt, error } = part;
    const hasFailed = part.status === 'error';
    operations.step({
      agentId,
      kind: 'tool',
      name: part.tool,
      inputSummary: part.input,
      outputSummary: part.output,
      status: hasFailed ? 'error' : 'ok',
      durationMs: startedAt !== undefined && endedAt !== undefined ? endedAt - startedAt : null,
      error: hasFailed ? (error ?? 'failed') : null,
    });
    // Only the last segment of the path is kept, so the folders stay out of the ledger.
    for (const file of deliverablesIn(part)) operations.artifact({ runId, agentId, path: lastSegment(file), kind: 'deliverable' });
  }

  function totals(chat: string, { startUsage, rounds }: OpenAgent): object {
    const last = usage.get(chat);
    if (!last) return { rounds };
    // Usage is a running count for the chat, so the turn's share is the difference from its start:
    // 150 after 100 gives 50. A count that fell gives 0, and a missing start counts as 0.
    const since = (kind: keyof TokenCounts) => Math.max(0, last[kind] - (startUsage?.[kind] ?? 0));
    return { tokensIn: since('input'), tokensOut: since('output'), cachedTokens: since('cacheRead'), rounds };
  }

  const OUTCOMES: Record<string, [agent: string, run: string]> = {
    'turn.completed': ['done', 'succeeded'],
    'turn.interrupted': ['cancelled', 'cancelled'],
    'turn.failed': ['failed', 'failed'],
  };

  function ended(event: EngineEvent, chat: string, agent: OpenAgent, at: number): void {
    // Closing comes first, or the last step would be missing from `rounds` in the totals.
    closeStep(agent, at);
    const [status, runStatus] = OUTCOMES[event.type] as [string, string];
    const error = event.type === 'turn.failed' ? event.data.error : null;
    const result = error ? { error: summary(error.message || error, 300) } : null;
    operations.endAgent({ agentId: agent.agentId, status, result, totals: totals(chat, agent) });
    agents.delete(chat);
    // A helper leaves the run open for the agent that leads it.
    if (!agent.root) return;
    operations.endRun({ runId: agent.runId, status: runStatus, verdict: event.type });
    runs.delete(chat);
  }

  /** What a chat's open agent does. */
  function worked(event: EngineEvent, chat: string, agent: OpenAgent, at: number): void {
    if (event.type === 'turn.step') {
      // A new step is also the end of the one before.
      closeStep(agent, at);
      agent.step = { model: event.data.model?.slice(0, 80) ?? null, at };
    } else if (event.type === 'turn.part') {
      if (event.data.part.kind === 'tool') tool(agent, event.data.part);
    } else if (event.type === 'file.produced') {
      operations.artifact({ runId: agent.runId, agentId: agent.agentId, path: lastSegment(event.data.path), kind: 'file' });
    } else if (ENDED(event)) ended(event, chat, agent, at);
  }

  return (event: EngineEvent, frame: EngineFrame | null): void => {
    const chat = event.sessionId;
    if (!chat) return;
    // Looked up before the event is handled. Creation and usage are noted for a chat with no open
    // agent too, because they can come before its turn starts; other events of such a chat are
    // dropped.
    const agent = agents.get(chat);
    if (event.type === 'session.created') created(event, chat, frame);
    else if (event.type === 'turn.started') started(chat, readText(record(event.data).model, 80) || null);
    else if (event.type === 'usage.updated') usage.set(chat, event.data);
    else if (agent) worked(event, chat, agent, event.at ?? now());
  };
}
