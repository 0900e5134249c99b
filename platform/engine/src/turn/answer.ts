/** Takes in the model's answer piece by piece. */
import type { Standing, WireContent, WireError, WireToolState } from '@agent-vantle/contract/wire';
import type { EventStream } from '../events';
import { newId } from '../identifiers';
import type { ModelListener } from '../model/client';
import type { ChatLog } from '../store/chat-log';
import type { Tool, ToolResult } from '../tool';
import { readInput } from './call-input';
import { findTool, usableName } from './tool-names';

const SAVE_EVERY = 500;
/** How many tools a wrong name is answered with. */
const NAMED = 40;

/** A tool call that the model made, ready to run; `problem` says why its input cannot be used. */
export interface Call {
  id: string;
  name: string;
  input: Record<string, unknown>;
  /** Absent when the model named one that isn't there. */
  tool?: Tool;
  problem?: string;
}

/** One model step as it comes in: kept in the chat's log and shown on the stream. */
export interface Answer extends ModelListener {
  id: string;
  /** Whether it has words for the person. */
  readonly speaks: boolean;
  /** Closes open text and hands over the calls, now complete. */
  calls(cutShort: boolean): Call[];
  succeed(call: Call, result: ToolResult): void;
  fail(call: Call, error: WireError, result?: Partial<ToolResult>): void;
  /** Closes everything still open; calls that never ran end with the error. */
  close(error: WireError): void;
}

interface OpenText {
  type: 'text' | 'reasoning';
  index: number;
  ordinal: number;
  text: string;
  unsaved: string;
  created: number;
}

interface OpenCall {
  id: string;
  name: string;
  tool?: Tool;
  raw: string;
  index: number;
  created: number;
  ran?: number;
  input: Record<string, unknown>;
  done: boolean;
}

export function createAnswer(options: {
  log: ChatLog;
  events: EventStream;
  sessionID: string;
  model: string;
  agent: string;
  standing?: Standing;
  /** The last answer was cut off in the middle of its text. */
  continues?: boolean;
  tools: Map<string, Tool>;
  /** Calls whose id is taken get one of their own: some models count from zero in every step. */
  isTaken(callID: string): boolean;
}): Answer {
  const { log, events, sessionID } = options;
  const marks = { ...(options.standing && { standing: options.standing }), ...(options.continues && { continues: true as const }) };
  const id = newId('msg');
  const at = { sessionID, assistantMessageID: id };
  const ordinals = { text: 0, reasoning: 0 };
  const open = new Map<number, OpenCall>();
  let parts = 0;
  let speaks = false;
  let text: OpenText | null = null;
  let timer: NodeJS.Timeout | undefined;

  log.put({
    id,
    type: 'assistant',
    model: { id: options.model },
    agent: options.agent,
    content: [],
    ...marks,
    time: { created: Date.now() },
  });
  events.publish({ type: 'session.step.started', data: { ...at, model: { id: options.model }, ...marks } });

  function save() {
    clearTimeout(timer);
    timer = undefined;
    if (!text?.unsaved) return;
    const piece = text.unsaved;
    text.unsaved = '';
    log.addText(id, text.index, piece);
  }

  function endText() {
    if (!text) return;
    const { type, index, ordinal, created, text: whole } = text;
    try {
      save();
      if (type === 'reasoning') log.setPart(id, index, { type, text: whole, time: { created, completed: Date.now() } });
    } finally {
      text = null;
      events.publish({ type: `session.${type}.ended`, data: { ...at, ordinal, text: whole } });
    }
  }

  function add(type: 'text' | 'reasoning', delta: string) {
    speaks ||= type === 'text' && delta.trim() !== '';
    if (text?.type !== type) {
      endText();
      const created = Date.now();
      text = { type, index: parts++, ordinal: ordinals[type]++, text: '', unsaved: '', created };
      log.setPart(id, text.index, type === 'text' ? { type, text: '' } : { type, text: '', time: { created } });
    }
    events.publish({ type: `session.${type}.delta`, data: { ...at, ordinal: text.ordinal, delta } });
    text.text += delta;
    text.unsaved += delta;
    // A full disk shows at the next write that the turn waits for.
    timer ??= setTimeout(() => {
      try {
        save();
      } catch {
        timer = undefined;
      }
    }, SAVE_EVERY);
  }

  const part = (call: OpenCall, state: WireToolState, completed?: number): WireContent => ({
    type: 'tool',
    id: call.id,
    name: call.name,
    state,
    time: { created: call.created, ...(call.ran ? { ran: call.ran } : {}), ...(completed ? { completed } : {}) },
  });

  /** The stream hears of a call's end even when the disk refuses it. */
  function end({ id: callID }: Call, state: WireToolState, publish: () => void) {
    const call = [...open.values()].find((each) => each.id === callID);
    if (!call || call.done) return;
    call.done = true;
    try {
      log.setPart(id, call.index, part(call, state, Date.now()));
    } finally {
      publish();
    }
  }

  const fail: Answer['fail'] = (call, error, result = {}) =>
    end(call, { status: 'error', input: call.input, error, ...result }, () =>
      events.publish({ type: 'session.tool.failed', data: { ...at, id: call.id, error, ...result } }),
    );

  const noTool = (given: string) => {
    const names = [...options.tools.keys()];
    const rest = names.length > NAMED ? ` and ${names.length - NAMED} more` : '';
    return `There is no tool named "${given}" here. There are: ${names.slice(0, NAMED).join(', ')}${rest}. Use their exact names.`;
  };

  function name(call: OpenCall, given: string) {
    call.tool = findTool(options.tools, given);
    call.name = call.tool?.name ?? usableName(given);
    log.setPart(id, call.index, part(call, { status: 'streaming', input: {} }));
    events.publish({ type: 'session.tool.input.started', data: { ...at, id: call.id, name: call.name } });
  }

  return {
    id,
    get speaks() {
      return speaks;
    },
    text: (delta) => add('text', delta),
    reasoning: (delta) => add('reasoning', delta),
    call(index, piece) {
      let call = open.get(index);
      if (!call) {
        endText();
        const usable = piece.id && /^[\w.:-]{1,200}$/.test(piece.id) && !options.isTaken(piece.id) && ![...open.values()].some((each) => each.id === piece.id);
        call = { id: usable ? piece.id! : newId('call'), name: '', raw: '', index: parts++, created: Date.now(), input: {}, done: false };
        open.set(index, call);
      }
      if (piece.name && !call.name) name(call, piece.name);
      call.raw += piece.input;
    },
    calls(cutShort) {
      endText();
      return [...open.values()].map((call) => {
        if (!call.name) name(call, '');
        const { input, problem } = readInput(call.raw, call.tool, cutShort);
        call.input = input;
        call.ran = Date.now();
        log.setPart(id, call.index, part(call, { status: 'running', input }));
        events.publish({ type: 'session.tool.called', data: { ...at, id: call.id, name: call.name, input } });
        return { id: call.id, name: call.name, input, tool: call.tool, problem: call.tool ? problem : noTool(call.name) };
      });
    },
    succeed: (call, result) =>
      end(call, { status: 'completed', input: call.input, ...result }, () =>
        events.publish({ type: 'session.tool.success', data: { ...at, id: call.id, ...result } }),
      ),
    fail,
    close(error) {
      for (const step of [endText, ...[...open.values()].map((call) => () => fail(call, error))]) {
        try {
          step();
        } catch {
          // Called when the turn already fails, perhaps for this very reason; memory and stream are right.
        }
      }
    },
  };
}
