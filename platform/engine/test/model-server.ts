import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';

export interface Asked {
  model: string;
  messages: { role: string; content: unknown; tool_calls?: { id: string; function: { name: string; arguments: string } }[]; [extra: string]: unknown }[];
  tools?: { function: { name: string; description: string; parameters: unknown } }[];
  tool_choice?: string;
  headers: IncomingMessage['headers'];
}

/** One answer of the model, as pieces in order. Texts are streamed as they are given. */
export interface Reply {
  reasoning?: string | string[];
  text?: string | string[];
  calls?: { name: string; input: unknown; id?: string }[];
  finish?: string;
  usage?: { prompt: number; cached?: number; output: number };
  /** Wait between two pieces, in ms. */
  pace?: number;
  /** Called just before each piece goes out. */
  onPiece?(): void;
  /** Answers with an error instead. */
  status?: number;
  headers?: Record<string, string>;
  body?: unknown;
  /** Raw text put on the stream after the pieces, in place of a proper end. */
  raw?: string;
  /** Keeps the stream open and silent after the pieces. */
  hang?: boolean;
}

export type Script = (asked: Asked, count: number) => Reply | Promise<Reply>;

export interface ModelServer {
  baseURL: string;
  asked: Asked[];
  /** Answers in order; each prompt's first answer is the next one in the list. */
  say(...replies: (Reply | Script)[]): void;
  /** Answers everything that no listed reply is left for. */
  always(script: Script): void;
  /** Forgets what was asked and what was still to be said. */
  reset(): void;
  close(): Promise<void>;
}

const pieces = (value: string | string[] | undefined) => (value === undefined ? [] : Array.isArray(value) ? value : [value]);

/** A model that says what a test tells it to, behind the usual streamed chat interface. */
export async function startModelServer(): Promise<ModelServer> {
  const asked: Asked[] = [];
  const queue: (Reply | Script)[] = [];
  let fallback: Script = () => ({ text: 'Done.' });

  async function stream(response: ServerResponse, reply: Reply) {
    const send = async (delta: object, finish: string | null = null) => {
      reply.onPiece?.();
      response.write(`data: ${JSON.stringify({ choices: [{ index: 0, delta, finish_reason: finish }] })}\n\n`);
      if (reply.pace) await new Promise((resolve) => setTimeout(resolve, reply.pace));
    };
    response.writeHead(200, { 'content-type': 'text/event-stream' });
    response.flushHeaders();
    for (const piece of pieces(reply.reasoning)) await send({ reasoning_content: piece });
    for (const piece of pieces(reply.text)) await send({ content: piece });
    for (const [index, call] of (reply.calls ?? []).entries()) {
      const text = typeof call.input === 'string' ? call.input : JSON.stringify(call.input);
      await send({ tool_calls: [{ index, id: call.id ?? `call_${index}`, type: 'function', function: { name: call.name, arguments: '' } }] });
      const middle = Math.ceil(text.length / 2);
      for (const part of [text.slice(0, middle), text.slice(middle)]) await send({ tool_calls: [{ index, function: { arguments: part } }] });
    }
    if (reply.hang) return;
    if (reply.raw !== undefined) return void response.end(reply.raw);
    await send({}, reply.finish ?? (reply.calls?.length ? 'tool_calls' : 'stop'));
    const usage = reply.usage ?? { prompt: 100, cached: 40, output: 10 };
    const counts = {
      prompt_tokens: usage.prompt,
      completion_tokens: usage.output,
      prompt_tokens_details: { cached_tokens: usage.cached ?? 0 },
      completion_tokens_details: { reasoning_tokens: 0 },
    };
    response.end(`data: ${JSON.stringify({ choices: [], usage: counts })}\n\ndata: [DONE]\n\n`);
  }

  const server = createServer(async (request, response) => {
    let text = '';
    for await (const piece of request) text += piece;
    const question: Asked = { ...JSON.parse(text), headers: request.headers };
    asked.push(question);
    const next = queue.shift() ?? fallback;
    const reply = typeof next === 'function' ? await next(question, asked.length) : next;
    if (reply.status) {
      response.writeHead(reply.status, { 'content-type': 'application/json', ...reply.headers });
      response.end(JSON.stringify(reply.body ?? {}));
    } else await stream(response, reply);
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  return {
    baseURL: `http://127.0.0.1:${(server.address() as AddressInfo).port}/v1`,
    asked,
    say: (...replies) => void queue.push(...replies),
    always(script) {
      fallback = script;
    },
    reset() {
      asked.length = 0;
      queue.length = 0;
    },
    async close() {
      server.closeAllConnections();
      await new Promise((resolve) => server.close(resolve));
    },
  };
}
