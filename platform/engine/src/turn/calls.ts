import type { Requests } from '../requests';
import type { StoredSession } from '../store/records';
import { type ToolContext, ToolError, type ToolResult } from '../tool';
import type { Answer, Call } from './answer';
import type { Authority } from './authority';
import type { CallState } from './changes';
import { INTERRUPTED, orInterrupted } from './interruption';

/** How long an interrupted tool may take to hand over what it has. */
const GRACE = 400;
const REPEATS = 3;
/** How many different calls in turn still count as going round in a circle. */
const LONGEST_CIRCLE = 4;

/** They don't care what else the step does. */
const INDEPENDENT = /^(?:skill|question|more_tools|agent-vantle-(?:web|github)_.+)$/;
/** They look at files, which any call before them in the step may be making. */
const LOOKS = /^(?:read|glob|grep|list|agent-vantle-documents_document_read)$/;

export type RunHelper = (parent: StoredSession, options: Parameters<ToolContext['runHelper']>[0], signal: AbortSignal) => Promise<string>;

interface StepListener {
  /** A call must wait for it before it works. */
  follow(call: Call, state: CallState): Promise<void>;
  wrote: ToolContext['wrote'];
  uses: ToolContext['uses'];
}

type Kind = 'edit' | 'command' | 'helper' | 'connected';

/**
 * What calls before it in the step a call waits for: those of its own kind run side by side. Whatever a tool server does may change
 * files. An edit waits for commands, too: one of them may save the old state. Nobody but a look waits for helpers, who work long.
 */
const WAITS_FOR: Record<Kind, readonly Kind[]> = {
  edit: ['command', 'connected'],
  command: ['edit', 'connected'],
  helper: ['edit', 'connected'],
  connected: ['edit', 'command'],
};

const kindOf = ({ name, tool }: Call): Kind => (tool?.action === 'edit' ? 'edit' : name === 'shell' ? 'command' : name === 'subagent' ? 'helper' : 'connected');

/** Runs the calls of a step. One for each turn: it notices an agent that repeats itself. */
export function createCallRunner({ authority, requests, runHelper }: { authority: Authority; requests: Requests; runHelper: RunHelper }) {
  let latest: string[] = [];

  /** How many calls make up the circle that this one closes for the third time; 0 for none. */
  function circle(call: Call): number {
    latest = [...latest, `${call.name} ${JSON.stringify(call.input)}`].slice(-LONGEST_CIRCLE * REPEATS);
    for (let size = 1; size <= LONGEST_CIRCLE; size++) {
      const last = latest.slice(-size * REPEATS);
      if (last.length === size * REPEATS && last.every((each, index) => each === last[index % size])) return size;
    }
    return 0;
  }

  async function run(call: Call, repeats: number, session: StoredSession, agent: string, answer: Answer, signal: AbortSignal, listener: StepListener) {
    // On a full disk it fails: the call hears of that when it wants to work.
    const tell = (state: CallState) => void listener.follow(call, state).catch(() => undefined);
    const permit: ToolContext['permit'] = async (request) => {
      await authority.permit(session, agent, request, call.id, signal, () => tell('waits'));
      await listener.follow(call, 'works');
    };
    const waiting = async <T>(task: Promise<T>): Promise<T> => {
      tell('waits');
      const result = await task;
      await listener.follow(call, 'works');
      return result;
    };
    let result: ToolResult;
    try {
      signal.throwIfAborted();
      const { tool, problem } = call;
      if (!tool) throw new ToolError(problem ?? 'There is no such tool.', 'unknown_tool');
      if (problem) throw new ToolError(problem, 'invalid_input');
      if (repeats) {
        const what = repeats > 1 ? `The same ${repeats} steps were taken` : `The same ${call.name} step was called`;
        await permit({ action: 'doom_loop', resources: [call.name], message: `${what} ${REPEATS} times in a row.` });
        latest = [];
      }
      const running = tool.run(call.input, {
        sessionID: session.id,
        chat: authority.chatOf(session),
        began: session.time.created,
        callID: call.id,
        agent,
        directory: session.location.directory,
        signal,
        permit,
        wrote: listener.wrote,
        uses: listener.uses,
        ask: (form) => waiting(requests.askForm({ ...form, sessionID: session.id, toolCallID: call.id }, signal)),
        runHelper: (options) => waiting(runHelper(session, options, signal)),
      });
      result = await orInterrupted(running, signal, GRACE);
    } catch (error) {
      if (error instanceof ToolError) return answer.fail(call, { type: error.type, message: error.message }, withoutEmpty(error));
      if (signal.aborted) return answer.fail(call, INTERRUPTED);
      return answer.fail(call, { type: 'tool_error', message: (error as Error)?.message || 'The tool failed.' });
    } finally {
      tell('over');
    }
    answer.succeed(call, result);
  }

  return {
    async run(calls: Call[], session: StoredSession, agent: string, answer: Answer, signal: AbortSignal, listener: StepListener) {
      const made: { kind: Kind; done: Promise<void> }[] = [];
      const running = calls.map((call) => {
        const repeats = circle(call);
        const kind = kindOf(call);
        const isLook = LOOKS.test(call.name);
        const isIndependent = INDEPENDENT.test(call.name);
        const before = isIndependent ? [] : made.filter((each) => isLook || WAITS_FOR[kind].includes(each.kind));
        const done = Promise.all(before.map((each) => each.done)).then(() => run(call, repeats, session, agent, answer, signal, listener));
        if (!isIndependent && !isLook) made.push({ kind, done });
        return done;
      });
      // On a full disk noting one result fails while the others still work: until they end, the turn goes on and can be stopped.
      const ended = await Promise.allSettled(running);
      const failed = ended.find((each) => each.status === 'rejected');
      if (failed) throw failed.reason;
    },
  };
}

const withoutEmpty = ({ content, metadata }: ToolError) => ({ ...(content ? { content } : {}), ...(metadata ? { metadata } : {}) });
