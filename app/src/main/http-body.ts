/** Whole bodies of requests and answers, within a limit: whatever sends them can't fill the memory. */
import type { IncomingMessage } from 'node:http';

/** Null when there is more. The rest is read nevertheless: who still sends does not hear an answer. */
export async function requestBody(request: IncomingMessage, limit: number): Promise<Buffer<ArrayBuffer> | null> {
  const parts: Buffer[] = [];
  let size = 0;
  for await (const part of request as AsyncIterable<Buffer>) {
    size += part.length;
    if (size <= limit) parts.push(part);
  }
  return size <= limit ? Buffer.concat(parts) : null;
}

/** Null when there is more, or nothing; the transfer ends there. */
export async function responseBody({ headers, body }: Response, limit: number): Promise<Buffer | null> {
  if (!body || Number(headers.get('content-length')) > limit) return null;
  const parts: Uint8Array[] = [];
  let size = 0;
  for await (const part of body as unknown as AsyncIterable<Uint8Array>) {
    size += part.length;
    if (size > limit) return null;
    parts.push(part);
  }
  return Buffer.concat(parts);
}
