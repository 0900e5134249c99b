import { request as httpRequest, type IncomingMessage } from 'node:http';
import { request as httpsRequest } from 'node:https';
import type { WireTokens } from '@agent-vantle/contract/wire';
import { createParser } from 'eventsource-parser';
import type { Provider } from '../configuration';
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

/** Called as the pieces arrive. Calls are told apart by their index. */
export interface ModelListener {
  text(delta: string): void;
  reasoning(delta: string): void;
  call(index: number, piece: { id?: string; name?: string; input?: string }): void;
}

export interface ModelEnd {
  finish: string;
  tokens?: WireTokens;
}

export interface ModelClient {
  stream(request: ModelRequest, listener: ModelListener, signal: AbortSignal): Promise<ModelEnd>;
}

interface Chunk {
  error?: unknown;
  usage?: {
    prompt_tokens?: number;
    completion_tokens?: number;
    prompt_tokens_details?: { cached_tokens?: number };
    completion_tokens_details?: { reasoning_tokens?: number };
  } | null;
  choices?: {
    finish_reason?: string | null;
    delta?: {
      content?: string | null;
      reasoning_content?: string | null;
      reasoning?: string | null;
      tool_calls?: { index?: number; id?: string; function?: { name?: string; arguments?: string } }[];
    };
  }[];
}

function tokensFrom(usage: NonNullable<Chunk['usage']>): WireTokens {
  const read = usage.prompt_tokens_details?.cached_tokens ?? 0;
  return {
    input: Math.max(0, (usage.prompt_tokens ?? 0) - read),
    output: usage.completion_tokens ?? 0,
    reasoning: usage.completion_tokens_details?.reasoning_tokens ?? 0,
    cache: { read },
  };
}

async function readAll(response: IncomingMessage): Promise<string> {
  let text = '';
  for await (const piece of response.setEncoding('utf8')) {
    text += piece;
    if (text.length > 100_000) break;
  }
  return text;
}

function parsed(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return null;
  }
}

/** Talks to an endpoint with the usual chat interface. Not `fetch`: that gives up on a silent answer after five minutes. */
export function createModelClient(provider: Provider | null): ModelClient {
  function send(request: ModelRequest, signal: AbortSignal): Promise<IncomingMessage> {
    if (!provider) throw new ModelFailure({ type: 'no_provider', message: 'No model service is configured.' }, 'stop');
    const body = JSON.stringify({
      model: request.model,
      messages: request.messages,
      max_tokens: request.maxTokens,
      stream: true,
      stream_options: { include_usage: true },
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

  return {
    async stream(request, listener, signal) {
      let response: IncomingMessage;
      try {
        response = await send(request, signal);
      } catch (error) {
        if (signal.aborted || error instanceof ModelFailure) throw error;
        throw broken(`The model service cannot be reached: ${(error as Error).message}`);
      }
      const status = response.statusCode ?? 0;
      if (status < 200 || status >= 300) {
        const text = await readAll(response);
        throw failureFrom(parsed(text), status, response.headers['retry-after']);
      }

      const end: { finish?: string; tokens?: WireTokens } = {};
      let failure: Error | null = null;
      let done = false;
      const read = (chunk: Chunk) => {
        if (chunk.error) throw failureFrom(chunk);
        if (chunk.usage) end.tokens = tokensFrom(chunk.usage);
        const choice = chunk.choices?.[0];
        const delta = choice?.delta;
        const reasoning = delta?.reasoning_content ?? delta?.reasoning;
        if (reasoning) listener.reasoning(reasoning);
        if (delta?.content) listener.text(delta.content);
        delta?.tool_calls?.forEach((call, position) => {
          listener.call(call.index ?? position, { id: call.id, name: call.function?.name, input: call.function?.arguments });
        });
        if (choice?.finish_reason) end.finish = choice.finish_reason;
      };
      const parser = createParser({
        onEvent({ data }) {
          if (failure || done) return;
          if (data.trim() === '[DONE]') {
            done = true;
            return;
          }
          const chunk = parsed(data);
          if (!chunk || typeof chunk !== 'object') failure = broken('The model sent an answer that cannot be read.', 'model_stream');
          else {
            try {
              read(chunk as Chunk);
            } catch (error) {
              // The listener's own faults (a full disk) are not the connection's.
              failure = error as Error;
            }
          }
        },
      });

      try {
        for await (const piece of response.setEncoding('utf8')) {
          parser.feed(piece);
          if (failure || done) break;
        }
      } catch (error) {
        if (signal.aborted) throw error;
        failure ??= broken('The connection to the model broke off.', 'model_stream');
      }
      if (failure) throw failure;
      if (!end.finish && !done) throw broken('The model stopped in the middle of its answer.', 'model_stream');
      return { finish: end.finish ?? 'stop', tokens: end.tokens };
    },
  };
}
