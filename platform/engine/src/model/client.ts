import { request as httpRequest, type IncomingMessage } from 'node:http';
import { request as httpsRequest } from 'node:https';
import type { WireTokens } from '@agent-vantle/contract/wire';
import { createParser } from 'eventsource-parser';
import type { Provider } from '../configuration';
import { createAnswerReader } from './answer-reader';
import { broken, failureFrom, ModelFailure } from './failure';
import type { ModelMessage } from './messages';

export interface ModelTool {
  type: 'function';
  function: { name: string; description: string; parameters: Record<string, unknown> };
}

export interface ModelRequest {
  model: string;
  messages: ModelMessage[];
  maxTokens: number;
  tools?: ModelTool[];
  /** The model sees its tools, since the history names them, but must answer in words. */
  noCalls?: boolean;
  sessionID: string;
  purpose?: string;
}

/** Called as the pieces arrive. Calls are told apart by their number. */
export interface ModelListener {
  text(delta: string): void;
  reasoning(delta: string): void;
  call(number: number, piece: { id?: string; name?: string; input: string }): void;
}

export interface ModelEnd {
  finish: string;
  tokens?: WireTokens;
}

export interface ModelClient {
  stream(request: ModelRequest, listener: ModelListener, signal: AbortSignal): Promise<ModelEnd>;
}

/** Of an answer that comes in one piece. */
const ANSWER_LIMIT = 20_000_000;

async function readAll(response: IncomingMessage): Promise<string> {
  let text = '';
  for await (const piece of response.setEncoding('utf8')) {
    text += piece;
    if (text.length > ANSWER_LIMIT) break;
  }
  return text;
}

function parsed(text: string): unknown {
  try {
    const value = JSON.parse(text);
    // Some services wrap their errors in a list.
    return Array.isArray(value) ? value[0] : value;
  } catch {
    return null;
  }
}

/** A text cut in the middle of an emoji holds half a character: services refuse the whole request for it, and every later one. */
function wellFormed(value: unknown): string {
  const json = JSON.stringify(value);
  if (!json.includes('\\ud')) return json;
  return JSON.stringify(value, (_, each) => (typeof each === 'string' ? each.replace(/\p{Surrogate}/gu, '\ufffd') : each));
}

/** Talks to an endpoint with the usual chat interface. Not `fetch`: that gives up on a silent answer after five minutes. */
export function createModelClient(provider: Provider | null): ModelClient {
  /** Whether the service takes the wish for token counts. */
  let counts = true;
  /** Models that give shorter answers than is known of them: they set their own limit. */
  const unlimited = new Set<string>();

  function send(request: ModelRequest, signal: AbortSignal): Promise<IncomingMessage> {
    if (!provider) throw new ModelFailure({ type: 'no_provider', message: 'No model service is configured.' }, 'stop');
    const body = wellFormed({
      model: request.model,
      messages: request.messages,
      ...(unlimited.has(request.model) ? {} : { max_tokens: request.maxTokens }),
      stream: true,
      ...(counts ? { stream_options: { include_usage: true } } : {}),
      ...(request.tools?.length ? { tools: request.tools, tool_choice: request.noCalls ? 'none' : 'auto' } : {}),
    });
    const url = new URL(`${provider.baseURL}/chat/completions`);
    return new Promise((resolve, reject) => {
      const outgoing = (url.protocol === 'https:' ? httpsRequest : httpRequest)(
        url,
        {
          method: 'POST',
          signal,
          headers: {
            authorization: `Bearer ${provider.apiKey}`,
            'content-type': 'application/json',
            'content-length': Buffer.byteLength(body),
            accept: 'text/event-stream',
            'x-agent-vantle-session-id': request.sessionID,
            ...(request.purpose ? { 'x-agent-vantle-purpose': request.purpose } : {}),
          },
        },
        resolve,
      );
      outgoing.setTimeout(provider.timeout, () => outgoing.destroy(new Error('The model did not answer in time.')));
      outgoing.on('error', reject);
      outgoing.end(body);
    });
  }

  async function open(request: ModelRequest, signal: AbortSignal): Promise<IncomingMessage> {
    let response: IncomingMessage;
    try {
      response = await send(request, signal);
    } catch (error) {
      if (signal.aborted || error instanceof ModelFailure) throw error;
      throw broken(`The model service cannot be reached: ${(error as Error).message}`);
    }
    const status = response.statusCode ?? 0;
    if (status >= 200 && status < 300) return response;
    const text = await readAll(response).catch(() => ''); // the status says enough
    if (counts && status < 500 && text.includes('stream_options')) {
      counts = false;
      return open(request, signal);
    }
    if (!unlimited.has(request.model) && (status === 400 || status === 422) && /max_(?:completion_)?tokens/.test(text)) {
      unlimited.add(request.model);
      return open(request, signal);
    }
    throw failureFrom(parsed(text), status, response.headers['retry-after']);
  }

  return {
    async stream(request, listener, signal) {
      const response = await open(request, signal);
      const answer = createAnswerReader(listener);
      let done = false;
      // The listener's own faults (a full disk) are not the connection's.
      let failure: Error | null = null;
      const read = (data: unknown) => {
        try {
          answer.read(data);
        } catch (error) {
          failure = error as Error;
        }
      };
      // Signs of life keep the connection open, also when nothing will ever come.
      const silence = setTimeout(() => response.destroy(), provider!.timeout);
      const parser = createParser({
        onEvent({ event, data }) {
          silence.refresh();
          if (failure || done) return;
          if (data.trim() === '[DONE]') done = true;
          else if (event === 'error') failure = failureFrom(parsed(data) ?? { message: data });
          else read(parsed(data));
        },
      });

      try {
        let streams: boolean | undefined;
        let whole = '';
        for await (const piece of response.setEncoding('utf8')) {
          // Some services answer in one piece, or with an error page, whatever they were asked for.
          if (piece.trim()) streams ??= !/^\s*[{[<]/.test(piece);
          if (streams) parser.feed(piece);
          else whole += piece;
          if (failure || done || whole.length > ANSWER_LIMIT) break;
        }
        if (streams) parser.feed('\n\n');
        else if (whole.trim()) read(parsed(whole));
      } catch (error) {
        if (signal.aborted) throw error;
        failure ??= broken('The connection to the model broke off.', 'model_stream');
      } finally {
        clearTimeout(silence);
      }
      const { finish, tokens } = answer.end();
      // What breaks after the answer's end takes nothing from it.
      if (finish) return { finish, tokens };
      if (failure) throw failure;
      if (!done) throw broken('The model stopped in the middle of its answer.', 'model_stream');
      return { finish: 'stop', tokens };
    },
  };
}
