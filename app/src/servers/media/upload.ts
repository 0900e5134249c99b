/** Sends a file of the project to the address that a connected app gave for it. */

import { readFile } from 'node:fs/promises';
import { mediaTypeOf } from '@agent-vantle/contract/file-kinds';
import { Agent, request } from 'undici';
import { publicAddresses } from '../../base/addresses';
import { resolveRead } from '../../documents/paths';

const MAX_BYTES = 200 * 1024 * 1024;
const PATIENCE_MS = 10 * 60_000;

export async function upload(path: string, address: string, method: 'PUT' | 'POST'): Promise<string> {
  const url = URL.canParse(address) ? new URL(address) : null;
  if (url?.protocol !== 'https:' || url.username || url.password) throw new Error('Give the https address that the connected app named for the upload.');
  const file = resolveRead(path);
  const bytes = await readFile(file);
  if (bytes.length > MAX_BYTES) throw new Error('The file is larger than 200 MB.');
  // The connection goes to an address that was judged, not to what the name says a moment later.
  const [target] = await publicAddresses(url.hostname);
  const dispatcher = new Agent({
    connect: {
      lookup: (_host, options, done) => (options.all ? done(null, [target!]) : done(null, target!.address, target!.family)),
    },
  });
  try {
    const answer = await request(url, {
      method,
      body: bytes,
      headers: { 'content-type': mediaTypeOf(file) ?? 'application/octet-stream' },
      headersTimeout: PATIENCE_MS,
      bodyTimeout: PATIENCE_MS,
      dispatcher,
    });
    const text = (await answer.body.text()).slice(0, 2000);
    if (answer.statusCode >= 300) throw new Error(`The upload was refused with status ${answer.statusCode}. ${text.slice(0, 300)}`.trim());
    return text;
  } finally {
    await dispatcher.close();
  }
}
