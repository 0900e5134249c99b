/** The Model Context Protocol over standard input and output: one JSON-RPC message a line. */
import { createInterface } from 'node:readline';
import type { Readable, Writable } from 'node:stream';
import { SEEN_FILES } from '@agent-vantle/contract/agent-tools';
import { type Versions, writtenNote } from '../../base/written-files';
import type { Answer } from './call';
import { TOOLS } from './tools';

export const SERVER = { name: 'agent-vantle-documents', version: '1.0.0' };
/**
 * The first entry is also the answer to a client that asks for a version not listed, so the order
 * matters: "2099-01-01" gets "2025-06-18", while "2025-03-26" gets itself.
 */
const VERSIONS = ['2025-06-18', '2025-03-26', '2024-11-05'];

interface Request {
  id: unknown;
  method?: unknown;
  params?: { protocolVersion?: unknown; name?: unknown; arguments?: unknown; _meta?: Record<string, unknown> };
}
type CallTool = (name: unknown, given: unknown, chat?: string, seen?: Versions) => Promise<Answer>;

/** The result of a request, or nothing for a method that isn't offered. */
export async function handle({ method, params }: Request, callTool: CallTool): Promise<object | undefined> {
  switch (method) {
    case 'initialize': {
      const wanted = VERSIONS.find((version) => version === params?.protocolVersion);
      return { protocolVersion: wanted ?? VERSIONS[0], capabilities: { tools: {} }, serverInfo: SERVER };
    }
    case 'ping':
      return {};
    case 'tools/list':
      // readOnly is our own field, so it is taken out of each tool and sent as the protocol's
      // readOnlyHint.
      return { tools: TOOLS.map(({ readOnly, ...tool }) => ({ ...tool, annotations: { readOnlyHint: readOnly } })) };
    case 'tools/call': {
      // Which chat asks; the engine says so to the application's own servers.
      const { 'agent-vantle/chat': from, [SEEN_FILES]: seen } = params?._meta ?? {};
      const chat = typeof from === 'string' ? from : undefined;
      // Stays undefined when the request brings no versions, so that callTool can tell this apart
      // from a chat that has seen nothing.
      const versions = seen ? new Map<string, string>(Object.entries(seen)) : undefined;
      const { text, pictures = [], isError, written, known } = await callTool(params?.name, params?.arguments, chat, versions);
      const shown = pictures.map((data) => ({ type: 'image', data, mimeType: 'image/jpeg' }));
      return { content: [{ type: 'text', text }, ...shown], ...(isError && { isError }), ...writtenNote(written, known) };
    }
    default:
      return undefined;
  }
}

/**
 * Only an object with an id is a request. Notifications have none and get no answer, but "id":
 * null still counts and is answered.
 */
function parse(line: string): Request | undefined {
  try {
    const value: unknown = JSON.parse(line);
    return typeof value === 'object' && value !== null && 'id' in value ? (value as Request) : undefined;
  } catch {
    return undefined; // not a message
  }
}

/** Answers requests as they come, until the input has ended and every answer is written. */
export async function serve(input: Readable, output: Writable, callTool: CallTool): Promise<void> {
  const running = new Set<Promise<void>>();
  async function reply(request: Request): Promise<void> {
    const result = await handle(request, callTool);
    // An empty result such as ping's {} is truthy and goes out as a result; only undefined becomes
    // the error.
    const body = result ? { result } : { error: { code: -32601, message: 'Method not found' } };
    // JSON.stringify escapes line breaks inside texts, which keeps each message on a single line.
    output.write(`${JSON.stringify({ jsonrpc: '2.0', id: request.id, ...body })}\n`);
  }
  for await (const line of createInterface({ input })) {
    const request = parse(line);
    if (!request) continue;
    // Not awaited, so a slow call doesn't hold up the next line. Answers can therefore leave in
    // another order than the requests came, and the id tells them apart.
    const work: Promise<void> = reply(request).finally(() => running.delete(work));
    running.add(work);
  }
  // The input may end while calls still run; their answers are waited for before serve returns.
  await Promise.all(running);
}
