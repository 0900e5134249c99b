/** What the routes need of HTTP: bodies, answers and credentials. */
import { createHash, timingSafeEqual } from 'node:crypto';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { Refusal } from '../refusal';

/** Room for a prompt of 400,000 characters with small files in data addresses. */
const BODY_LIMIT = 64 * 1024 * 1024;

export type Body = Record<string, unknown>;

export interface Request {
  /** The path's variable parts, decoded. */
  params: string[];
  query: URLSearchParams;
  body: Body;
  /** The folder that the call is about; the process's own when none is named. */
  directory: string;
  raw: IncomingMessage;
}

export type Handler = (request: Request) => unknown;
/** Method, pattern with `*` for a variable segment, handler. */
export type Route = [method: string, path: string, handler: Handler];

/**
 * Gathers the body piece by piece and counts bytes before it keeps them, so a body over the limit
 * is refused without being held whole. What comes back is an object in every case, which the field
 * readers below rely on.
 */
export async function readBody(request: IncomingMessage): Promise<Body> {
  const pieces: Buffer[] = [];
  let size = 0;
  for await (const piece of request) {
    size += piece.length;
    if (size > BODY_LIMIT) throw new Refusal(413, 'The request is too large.', 'too_large');
    pieces.push(piece);
  }
  const text = Buffer.concat(pieces).toString('utf8');
  // A call without a body counts as an empty object, so routes that need no fields work and the
  // others name the field they miss.
  if (!text.trim()) return {};
  let value: unknown;
  try {
    value = JSON.parse(text);
  } catch {
    throw new Refusal(400, 'The request is not valid JSON.', 'malformed');
  }
  if (!value || typeof value !== 'object' || Array.isArray(value)) throw new Refusal(400, 'The request must be a JSON object.', 'malformed');
  return value as Body;
}

export function answer(response: ServerResponse, status: number, value: unknown): void {
  // The status can't be changed once the headers are out. Cutting the connection keeps the caller
  // from taking half an answer for a whole one.
  if (response.headersSent) {
    response.destroy();
    return;
  }
  const text = Buffer.from(value === undefined ? '' : JSON.stringify(value));
  // A handler's `undefined` with status 200 becomes 204 without content; `null` is still sent as
  // JSON.
  response.writeHead(value === undefined && status === 200 ? 204 : status, {
    ...(text.length ? { 'content-type': 'application/json' } : {}),
    'content-length': text.length,
    'cache-control': 'no-store',
  });
  response.end(text);
}

/** Compares digests, so that neither length nor content of the password shows in the time taken. */
export function createDoor(user: string, password: string): (request: IncomingMessage) => boolean {
  // Each digest has 32 bytes whatever the text's length; `timingSafeEqual` throws when its two
  // buffers differ in length.
  const digest = (text: string) => createHash('sha256').update(text).digest();
  const wanted = digest(`Basic ${Buffer.from(`${user}:${password}`).toString('base64')}`);
  // The scheme's name may come in any case, so it is brought to the form that `wanted` was made
  // from. A missing header is compared as an empty text.
  return (request) => timingSafeEqual(digest((request.headers.authorization ?? '').replace(/^basic /i, 'Basic ')), wanted);
}

/**
 * The first route that fits path and method wins, so a fixed path must stand before a `*` that
 * would also match it. The answer 'path' means that the address exists but not for this method:
 * POST on `/api/health` gives it.
 */
export function findRoute(routes: Route[], method: string, path: string): { handler: Handler; params: string[] } | 'path' | null {
  const segments = path.split('/');
  let known = false;
  for (const [wanted, pattern, handler] of routes) {
    const parts = pattern.split('/');
    if (parts.length !== segments.length || !parts.every((part, index) => part === '*' || part === segments[index])) continue;
    // Decoding comes after the split, so an encoded slash stays inside its segment:
    // `/api/agent-set/a%2Fb` gives the one parameter `a/b`.
    if (wanted === method) return { handler, params: segments.filter((_, index) => parts[index] === '*').map(decode) };
    known = true;
  }
  return known ? 'path' : null;
}

function decode(segment: string): string {
  try {
    return decodeURIComponent(segment);
  } catch {
    throw new Refusal(400, 'The address is malformed.', 'malformed');
  }
}

// --- fields of a body, each with its own plain refusal ---

export function text(body: Body, key: string, limit = 10_000): string {
  const value = body[key];
  if (typeof value !== 'string') throw new Refusal(400, `"${key}" must be a text.`);
  if (value.length > limit) throw new Refusal(400, `"${key}" is too long: ${value.length} characters, at most ${limit}.`);
  return value;
}

/**
 * Null counts as left out, but an empty text is passed on as given.
 */
export const optionalText = (body: Body, key: string, limit?: number) => (body[key] === undefined || body[key] === null ? undefined : text(body, key, limit));

export function record(body: Body, key: string): Body {
  const value = body[key];
  if (!value || typeof value !== 'object' || Array.isArray(value)) throw new Refusal(400, `"${key}" must be an object.`);
  return value as Body;
}

export function oneOf<T extends string>(body: Body, key: string, choices: readonly T[]): T {
  const value = body[key] as T;
  if (!choices.includes(value)) throw new Refusal(400, `"${key}" must be one of: ${choices.join(', ')}.`);
  return value;
}
