/** Plays a turn as an answer in OpenAI form, streamed or whole. */
import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import type { ServerResponse } from 'node:http';
import { setTimeout as sleep } from 'node:timers/promises';
import type { TokenCount } from '../accounts';
import type { Turn } from './script';

type ToolCall = { id: string; type: 'function'; function: { name: string; arguments: string } };

/** A few words at a time, as models answer. */
const pieces = (text: string) => text.match(/(?:\S+\s*|\s+){1,3}/g) ?? [];

/**
 * TokenCount keeps cached tokens apart from input, while this form counts them within the prompt:
 * input 240, cached 960 and output 50 give 1200 prompt tokens and 1250 in total.
 */
function usageOf({ input, cached, output }: TokenCount) {
  return {
    prompt_tokens: input + cached,
    completion_tokens: output,
    total_tokens: input + cached + output,
    prompt_tokens_details: { cached_tokens: cached },
    completion_tokens_details: { reasoning_tokens: 0 },
  };
}

/**
 * An empty message falls back to the code, then to a fixed sentence. The status goes into the body
 * only when it is given, which playStream needs once its headers are out.
 */
export function errorAnswer(code: string, message: string, status?: number) {
  return { error: { message: message || code || 'The request failed.', type: code || 'error', code, ...(status && { status }) } };
}

interface Play {
  response: ServerResponse;
  turn: Turn;
  model: string;
  tokens: TokenCount;
  signal: AbortSignal;
}

/**
 * Gathers the whole turn before it writes a header, so a fail step late in the turn can still set
 * the real HTTP status. Steps for pace and tokens match no branch and change nothing here.
 */
export async function playWhole({ response, turn, model, tokens, signal }: Play): Promise<void> {
  let content = '';
  let reasoning = '';
  const calls: ToolCall[] = [];
  for (const step of turn) {
    if (step.do === 'think') reasoning += step.text;
    else if (step.do === 'say') content += step.text;
    else if (step.do === 'repeat') content += step.text.repeat(step.times);
    else if (step.do === 'call') calls.push({ id: `call_${randomUUID().slice(0, 8)}`, type: 'function', function: { name: step.tool, arguments: step.input } });
    else if (step.do === 'wait') await sleep(step.ms, undefined, { signal });
    else if (step.do === 'fail') {
      response.writeHead(step.status, { 'content-type': 'application/json' }).end(JSON.stringify(errorAnswer(step.code, step.message)));
      return;
    } else if (step.do === 'cut') {
      // No header has been sent yet, so the client sees a broken connection and no status at all.
      response.destroy();
      return;
    }
  }
  // A turn with calls but no text gets null as content. Empty reasoning and an empty call list
  // spread to nothing, so their keys are absent rather than empty.
  const message = {
    role: 'assistant',
    content: content || null,
    ...(reasoning && { reasoning_content: reasoning }),
    ...(calls.length && { tool_calls: calls }),
  };
  response.writeHead(200, { 'content-type': 'application/json' }).end(
    JSON.stringify({
      id: `chatcmpl-${randomUUID()}`,
      object: 'chat.completion',
      created: Math.floor(Date.now() / 1000),
      model,
      choices: [{ index: 0, message, finish_reason: calls.length ? 'tool_calls' : 'stop' }],
      usage: usageOf(tokens),
    }),
  );
}

export async function playStream({ response, turn, model, tokens, signal }: Play): Promise<void> {
  // Looks past the steps that send nothing. If a fail comes first, the headers are still unsent
  // and playWhole can answer with its status: "wait 2000" then "fail 429" gives a plain 429 after
  // two seconds.
  const first = turn.find((step) => step.do !== 'wait' && step.do !== 'pace' && step.do !== 'tokens');
  if (first?.do === 'fail') return playWhole({ response, turn, model, tokens, signal });

  // Every chunk of one answer repeats this id and time, which lets a client see that they belong
  // together.
  const head = { id: `chatcmpl-${randomUUID()}`, object: 'chat.completion.chunk', created: Math.floor(Date.now() / 1000), model };
  let pace = 0;
  let calls = 0;
  const write = async (event: object) => {
    // A false return means the socket's buffer is full, so the turn waits until it drains. The
    // signal ends that wait when the client has left, as no drain would come then.
    if (!response.write(`data: ${JSON.stringify(event)}\n\n`)) await once(response, 'drain', { signal });
  };
  const delta = async (change: object) => {
    // The pause comes before each piece, so "pace 40" followed by "repeat 500 word" takes about 20
    // seconds.
    if (pace) await sleep(pace, undefined, { signal });
    await write({ ...head, choices: [{ index: 0, delta: change, finish_reason: null }] });
  };

  // Flushed at once, so the client sees the stream open even when the turn begins with a long
  // wait.
  response.writeHead(200, { 'content-type': 'text/event-stream', 'cache-control': 'no-store' }).flushHeaders();
  for (const step of turn) {
    if (step.do === 'pace') pace = step.ms;
    else if (step.do === 'wait') await sleep(step.ms, undefined, { signal });
    else if (step.do === 'think') for (const text of pieces(step.text)) await delta({ reasoning_content: text });
    else if (step.do === 'say') for (const text of pieces(step.text)) await delta({ content: text });
    else if (step.do === 'repeat') for (let time = 0; time < step.times; time += 1) await delta({ content: step.text });
    else if (step.do === 'call') {
      // The index ties the later argument pieces to their call, since only the first piece carries
      // the id and the name.
      const index = calls++;
      // Cuts the input in two, so clients must join the parts before they parse them: {"path":"x"}
      // goes out as {"path and ":"x"}. With an odd length the first part is the longer one.
      const half = Math.ceil(step.input.length / 2);
      await delta({ tool_calls: [{ index, id: `call_${randomUUID().slice(0, 8)}`, type: 'function', function: { name: step.tool, arguments: '' } }] });
      for (const part of [step.input.slice(0, half), step.input.slice(half)]) await delta({ tool_calls: [{ index, function: { arguments: part } }] });
    } else if (step.do === 'fail') {
      // The 200 is already sent, so the status travels inside the event. The stream then ends
      // without a finish reason or [DONE].
      await write(errorAnswer(step.code, step.message, step.status));
      response.end();
      return;
    } else if (step.do === 'cut') {
      response.destroy();
      return;
    }
  }
  await write({ ...head, choices: [{ index: 0, delta: {}, finish_reason: calls ? 'tool_calls' : 'stop' }] });
  // The usage comes in a chunk of its own with no choices, after the finish reason, so readers
  // must not count on a first choice in every chunk.
  await write({ ...head, choices: [], usage: usageOf(tokens) });
  response.end('data: [DONE]\n\n');
}
