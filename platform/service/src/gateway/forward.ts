/** Sends a chat request to the person's own model, and reads from the answer what it used. */
import { once } from 'node:events';
import type { ServerResponse } from 'node:http';
import type { TokenCount } from '../accounts';
import { errorAnswer } from './play';

export interface OwnModel {
  url: string;
  key: string;
  model: string;
}

export function ownModel(env: NodeJS.ProcessEnv): OwnModel | null {
  const { AV_SERVICE_MODEL_URL: url, AV_SERVICE_MODEL_KEY: key = '', AV_SERVICE_MODEL: model } = env;
  if (!url) return null;
  if (!model) throw new Error('AV_SERVICE_MODEL_URL is set: name the model in AV_SERVICE_MODEL too.');
  if (!URL.canParse(url)) throw new Error('AV_SERVICE_MODEL_URL is not an address.');
  return { url: url.replace(/\/+$/, '').replace(/(\/chat\/completions)?$/, '/chat/completions'), key, model };
}

interface Usage {
  prompt_tokens?: number;
  completion_tokens?: number;
  prompt_tokens_details?: { cached_tokens?: number };
}

function countOf(text: string): TokenCount | null {
  try {
    const usage = (JSON.parse(text) as { usage?: Usage }).usage;
    if (!usage) return null;
    const cached = usage.prompt_tokens_details?.cached_tokens ?? 0;
    return { input: (usage.prompt_tokens ?? 0) - cached, cached, output: usage.completion_tokens ?? 0 };
  } catch {
    // Half an event, or none: not counted.
    return null;
  }
}

export async function forward(own: OwnModel, body: object, response: ServerResponse, signal: AbortSignal): Promise<TokenCount | null> {
  let answer: Response;
  try {
    answer = await fetch(own.url, {
      method: 'POST',
      headers: { 'content-type': 'application/json', 'accept-encoding': 'identity', ...(own.key && { authorization: `Bearer ${own.key}` }) },
      body: JSON.stringify({ ...body, model: own.model }),
      signal,
    });
  } catch (error) {
    if (!signal.aborted) console.error(`The model at ${new URL(own.url).host} can't be reached: ${((error as Error).cause as Error)?.message ?? error}`);
    response.writeHead(502, { 'content-type': 'application/json' }).end(JSON.stringify(errorAnswer('gateway_error', 'The model can not be reached.')));
    return null;
  }
  if (!answer.ok) return refuse(own, answer, response);

  const type = answer.headers.get('content-type') ?? 'application/json';
  response.writeHead(200, { 'content-type': type, 'cache-control': 'no-store' }).flushHeaders();
  const decoder = new TextDecoder();
  let tail = '';
  let tokens: TokenCount | null = null;
  for await (const chunk of answer.body!) {
    if (!response.write(chunk)) await once(response, 'drain', { signal });
    const lines = (tail + decoder.decode(chunk, { stream: true })).split('\n');
    tail = lines.pop()!;
    for (const line of lines) if (line.includes('"usage"')) tokens = countOf(line.replace(/^data:/, '')) ?? tokens;
  }
  response.end();
  return countOf(tail.replace(/^data:/, '')) ?? tokens;
}

/** The other end's refusals are about its own key and limits, not about the account here. */
async function refuse(own: OwnModel, answer: Response, response: ServerResponse): Promise<null> {
  const text = (await answer.text()).slice(0, 2000);
  console.error(`${own.model} answered ${answer.status}: ${own.key ? text.replaceAll(own.key, '****') : text}`);
  const tooLong = /context.{0,20}(length|window)|maximum context|too many tokens/i.test(text);
  const [status, code] = tooLong ? [400, 'context_length_exceeded'] : answer.status === 429 ? [429, 'rate_limited'] : [answer.status >= 500 ? 502 : 400, ''];
  const wait = answer.headers.get('retry-after');
  response.writeHead(status, { 'content-type': 'application/json', ...(wait && { 'retry-after': wait }) }).end(JSON.stringify(errorAnswer(code, text)));
  return null;
}
