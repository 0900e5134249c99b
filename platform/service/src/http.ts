/** Requests and answers as the service's handlers see them. */
import type { IncomingMessage, ServerResponse } from 'node:http';

/**
 * Reading the body drains the request's stream, so a handler calls either json or form, and only
 * once.
 */
export interface Call {
  method: string;
  url: URL;
  request: IncomingMessage;
  response: ServerResponse;
  json(): Promise<object>;
  form(): Promise<URLSearchParams>;
}

export interface Answer {
  status?: number;
  json?: unknown;
  html?: string;
  headers?: Record<string, string>;
}

/** Undefined when the handler has answered by itself. */
export type Handler = (call: Call) => Promise<Answer | undefined> | Answer | undefined;

/**
 * Thrown by handlers to end a call with a status and a code; without a message of its own it
 * carries the code as its text.
 */
export class Refused extends Error {
  constructor(
    readonly status: number,
    readonly code: string,
    message = code,
  ) {
    super(message);
  }
}

const BODY_LIMIT = 64 * 1024 * 1024;

async function read(request: IncomingMessage): Promise<string> {
  const chunks: Buffer[] = [];
  let size = 0;
  for await (const chunk of request as AsyncIterable<Buffer>) {
    size += chunk.length;
    // Checked as the chunks arrive and before they are kept, so a body of unknown length can't
    // fill the memory first.
    if (size > BODY_LIMIT) throw new Refused(413, 'request_size_exceeded');
    chunks.push(chunk);
  }
  // Joined before decoding, because a character of several bytes may be split between two chunks.
  return Buffer.concat(chunks).toString('utf8');
}

/**
 * The request line holds only a path, so the URL gets a fixed base to be parsed; handlers should
 * use its path and query, not its host.
 */
export function callOf(request: IncomingMessage, response: ServerResponse): Call {
  return {
    method: request.method ?? 'GET',
    url: new URL(request.url ?? '/', 'https://127.0.0.1'),
    request,
    response,
    async json() {
      const text = await read(request);
      let body: unknown = null;
      try {
        body = JSON.parse(text);
      } catch {
        // Refused below, as everything that is no object.
      }
      // The second test is needed because typeof null is "object"; it also catches text that did
      // not parse.
      if (typeof body !== 'object' || body === null) throw new Refused(400, 'request_incomplete', 'The body is not a JSON object.');
      return body;
    },
    form: async () => new URLSearchParams(await read(request)),
  };
}

/**
 * If both are given, html wins over json. The length is counted in bytes, since "é" is one
 * character but two bytes, and the handler's own headers come last so that they can replace the
 * defaults.
 */
export function send(response: ServerResponse, { status = 200, json, html, headers = {} }: Answer): void {
  const body = html ?? (json === undefined ? '' : JSON.stringify(json));
  response
    .writeHead(status, {
      'content-type': html === undefined ? 'application/json; charset=utf-8' : 'text/html; charset=utf-8',
      'content-length': Buffer.byteLength(body),
      'cache-control': 'no-store',
      ...(html !== undefined && {
        'content-security-policy': "default-src 'none'; style-src 'unsafe-inline'; form-action 'self'; frame-ancestors 'none'; base-uri 'none'",
        'referrer-policy': 'no-referrer',
      }),
      ...headers,
    })
    .end(body);
}
