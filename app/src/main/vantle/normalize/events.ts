/** The window's events for the frames of the engine's stream. */
import type { EngineEvent, ToolPart } from '@agent-vantle/contract';
import { approvalFrom } from './approval';
import { tokenCounts } from './messages';
import { normaliseTodos, TODO_TOOL } from './plan';
import { questionFrom } from './questions';
import { boundedInput, EDIT_TOOLS, errorOf, toolContent } from './tools';
import { count, type Fields, fields, ID, list, modelId, num, PATH, str, textOrNull } from './values';

interface RunningCall {
  name: string;
  input: Fields;
  startedAt?: number;
}

export interface MapperState {
  /** Tool calls whose result has not come yet, by chat and call id. */
  tools: Map<string, RunningCall>;
}

export const createMapperState = (): MapperState => ({ tools: new Map() });

const runningPart = (id: string, call: RunningCall): ToolPart => ({
  kind: 'tool',
  id: id.slice(0, ID),
  tool: call.name,
  status: 'running',
  input: call.input,
  startedAt: call.startedAt,
});

function finishedPart(data: Fields, call: RunningCall, at: number, failed: boolean): ToolPart {
  const { output, files } = toolContent(data.content, call.name);
  const exit = num(fields(data.metadata).exit);
  return {
    kind: 'tool',
    id: str(data.id, ID),
    tool: call.name,
    status: failed ? 'error' : 'completed',
    input: call.input,
    output,
    ...(files.length && { files }),
    ...(failed && { error: errorOf(data.error) }),
    ...(call.startedAt !== undefined && { startedAt: call.startedAt }),
    endedAt: at,
    ...(exit !== null && { exit }),
  };
}

type Unaddressed = EngineEvent extends infer E ? (E extends { at: number; type: infer T; data: infer D } ? { type: T; data: D } : never) : never;

/** The window's events for one frame of the engine's stream; none for frames that concern nobody. */
export function mapFrame(frame: unknown, state: MapperState): EngineEvent[] {
  const { type, created, data: payload } = fields(frame);
  if (typeof type !== 'string') return [];
  const data = fields(payload);
  const at = num(created) ?? Date.now();
  const isForm = type === 'form.created';
  const chat = isForm ? str(fields(data.form).sessionID, ID) || undefined : (textOrNull(data.sessionID) ?? undefined);
  return eventsOf(type, data, at, state).map(
    (event) => ({ type: event.type, ...(chat !== undefined && { sessionId: chat }), at, data: event.data }) as EngineEvent,
  );
}

function eventsOf(type: string, data: Fields, at: number, state: MapperState): Unaddressed[] {
  const id = str(data.sessionID, ID);
  const messageId = data.assistantMessageID as string;
  const ordinal = count(data.ordinal);
  const callId = str(data.id);
  // Many models number their calls anew in each chat.
  const callKey = `${id} ${callId}`;

  switch (type) {
    case 'session.created': {
      const session = {
        id,
        directory: str(fields(data.location).directory, PATH),
        title: '',
        model: modelId(data.model),
        agent: 'build',
        createdAt: at,
        updatedAt: at,
        busy: false,
      };
      return [{ type, data: { session } }];
    }
    case 'session.renamed':
      return [{ type: 'session.updated', data: { session: { id, title: str(data.title, 300) } } }];
    case 'session.model.selected':
      return [{ type: 'session.updated', data: { session: { id, model: modelId(data.model) } } }];
    case 'session.agent.selected':
      return [{ type: 'session.updated', data: { session: { id, agent: str(data.agent, 60) } } }];
    case 'session.deleted':
      return [{ type, data: {} }];
    case 'session.execution.started':
      return [{ type: 'turn.started', data: {} }];
    case 'session.execution.succeeded':
      return [{ type: 'turn.completed', data: {} }];
    case 'session.execution.failed':
      return [{ type: 'turn.failed', data: { error: errorOf(data.error) } }];
    case 'session.execution.interrupted':
      return [{ type: 'turn.interrupted', data: { reason: str(data.reason, 40) } }];
    case 'session.step.started':
      return [
        {
          type: 'turn.step',
          data: {
            messageId,
            model: modelId(data.model),
            ...(data.standing === 'withheld' && { withheld: true }),
            ...(data.continues === true && { continues: true }),
          },
        },
      ];
    case 'session.step.failed':
      return [{ type: 'turn.failed', data: { error: errorOf(data.error), step: true, ...(messageId && { messageId }) } }];
    case 'session.step.ended':
      return list(data.files).length ? [{ type: 'files.changed', data: { files: [] } }] : [];
    case 'session.retry.scheduled': {
      const delayMs = Math.max(0, (num(data.at) ?? at) - at);
      return [{ type: 'turn.retrying', data: { attempt: num(data.attempt) ?? 1, delayMs, error: errorOf(data.error) } }];
    }
    case 'session.text.delta':
    case 'session.reasoning.delta': {
      const kind = type === 'session.text.delta' ? 'text' : 'reasoning';
      return [{ type: 'turn.delta', data: { messageId, kind, ordinal, delta: str(data.delta, 100_000) } }];
    }
    case 'session.text.ended':
    case 'session.reasoning.ended': {
      const kind = type === 'session.text.ended' ? 'text' : 'reasoning';
      return [{ type: 'turn.part', data: { messageId, part: { kind, ordinal, text: str(data.text), done: true } } }];
    }
    case 'session.tool.input.started': {
      const call = { name: str(data.name, 200), input: {}, startedAt: at };
      state.tools.set(callKey, call);
      return [{ type: 'turn.part', data: { messageId, part: runningPart(callId, call) } }];
    }
    case 'session.tool.called': {
      const name = state.tools.get(callKey)?.name ?? '';
      const call = { name, input: boundedInput(data.input, name), startedAt: at };
      state.tools.set(callKey, call);
      const started: Unaddressed = { type: 'turn.part', data: { messageId, part: runningPart(callId, call) } };
      if (!TODO_TOOL.test(call.name)) return [started];
      return [started, { type: 'plan.updated', data: { taskId: id, todos: normaliseTodos(data.input) } }];
    }
    case 'session.tool.success':
    case 'session.tool.failed': {
      const call = state.tools.get(callKey) ?? { name: '', input: {} };
      state.tools.delete(callKey);
      const failed = type === 'session.tool.failed';
      const events: Unaddressed[] = [{ type: 'turn.part', data: { messageId, part: finishedPart(data, call, at, failed) } }];
      if (failed || !EDIT_TOOLS.includes(call.name)) return events;
      events.push({ type: 'files.changed', data: { files: [] } });
      const path = textOrNull(call.input.path) ?? textOrNull(call.input.filePath);
      if (call.name === 'write' && path !== null) events.push({ type: 'file.produced', data: { path } });
      return events;
    }
    case 'session.compaction.started':
      return [{ type: 'context.compacting', data: { reason: str(data.reason, 20) } }];
    case 'session.compaction.ended':
      return [{ type: 'context.compacted', data: { handoffPath: null } }];
    case 'session.compaction.failed':
      return [{ type: 'context.compacted', data: { failed: true, error: errorOf(data.error), handoffPath: null } }];
    case 'session.revert.committed':
      return [
        { type: 'files.changed', data: { files: [] } },
        { type: 'session.updated', data: { session: { id } } },
      ];
    case 'session.usage.updated':
      return [{ type: 'usage.updated', data: tokenCounts(data.tokens) }];
    case 'permission.asked':
      return [{ type: 'approval.requested', data: approvalFrom(data) }];
    case 'permission.replied':
      return [{ type: 'approval.resolved', data: { requestId: str(data.requestID, ID), decision: str(data.reply, 20) } }];
    case 'form.created': {
      const question = questionFrom(data.form);
      return question ? [{ type: 'question.requested', data: question }] : [];
    }
    case 'form.replied':
    case 'form.cancelled':
      return [{ type: 'question.resolved', data: { questionId: str(data.id, ID), dismissed: type === 'form.cancelled' } }];
    default:
      return [];
  }
}
