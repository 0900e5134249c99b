import type { Requests } from '../requests';
import type { StoredSession } from '../store/records';
import { type ToolContext, ToolError, type ToolResult } from '../tool';
import type { Answer, Call } from './answer';
import type { Authority } from './authority';
import { INTERRUPTED, orInterrupted } from './interruption';

/** How long an interrupted tool may take to hand over what it has. */
const GRACE = 400;
const REPEATS = 3;

export type RunHelper = (parent: StoredSession, options: Parameters<ToolContext['runHelper']>[0], signal: AbortSignal) => Promise<string>;

/** Runs the calls of a step side by side. One for each turn: it notices an agent that repeats itself. */
export function createCallRunner({ authority, requests, runHelper }: { authority: Authority; requests: Requests; runHelper: RunHelper }) {
  let previous = '';
  let repeats = 0;

  function repeated(call: Call): boolean {
    const signature = `${call.name} ${JSON.stringify(call.input)}`;
    repeats = signature === previous ? repeats + 1 : 1;
    previous = signature;
    return repeats >= REPEATS;
  }

  async function run(call: Call, looping: boolean, session: StoredSession, agent: string, answer: Answer, signal: AbortSignal, onConsent: () => Promise<void>) {
    const permit: ToolContext['permit'] = async (request) => {
      if ((await authority.permit(session, agent, request, call.id, signal)) === 'asked') await onConsent();
    };
    let result: ToolResult;
    try {
      signal.throwIfAborted();
      const { tool, problem } = call;
      if (!tool) throw new ToolError(problem ?? 'There is no such tool.', 'unknown_tool');
      if (problem) throw new ToolError(problem, 'invalid_input');
      if (looping) {
        await permit({ action: 'doom_loop', resources: [call.name], message: `The same ${call.name} step was called ${REPEATS} times in a row.` });
        repeats = 0;
      }
      const running = tool.run(call.input, {
        sessionID: session.id,
        callID: call.id,
        agent,
        directory: session.location.directory,
        signal,
        permit,
        ask: (form) => requests.askForm({ ...form, sessionID: session.id, toolCallID: call.id }, signal),
        runHelper: (options) => runHelper(session, options, signal),
      });
      result = await orInterrupted(running, signal, GRACE);
    } catch (error) {
      if (error instanceof ToolError) return answer.fail(call, { type: error.type, message: error.message }, withoutEmpty(error));
      if (signal.aborted) return answer.fail(call, INTERRUPTED);
      return answer.fail(call, { type: 'tool_error', message: (error as Error)?.message || 'The tool failed.' });
    }
    answer.succeed(call, result);
  }

  return {
    /** `onConsent` runs when the person allowed something, before it is done. */
    run: (calls: Call[], session: StoredSession, agent: string, answer: Answer, signal: AbortSignal, onConsent: () => Promise<void>) =>
      Promise.all(calls.map((call) => run(call, repeated(call), session, agent, answer, signal, onConsent))),
  };
}

const withoutEmpty = ({ content, metadata }: ToolError) => ({ ...(content ? { content } : {}), ...(metadata ? { metadata } : {}) });
