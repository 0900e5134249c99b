/** One file that the viewer sends, handed to the main process piece by piece. */
import type { RemoteApi } from '@agent-vantle/contract';
import { heard } from '../protocol';

export interface FileReceiver {
  allowed: () => boolean;
  file: RemoteApi['file'];
}

export type FileChannel = Pick<RTCDataChannel, 'binaryType' | 'readyState' | 'send' | 'onmessage' | 'onclose'>;

/**
 * Whatever arrives goes through one queue, so a piece waits until the open before it has been
 * answered and transfer is set. Transfer holds the id of the open file, or null when there is
 * none.
 */
export function receiveFile(channel: FileChannel, { allowed, file }: FileReceiver): void {
  let transfer: string | null = null;
  // A request that fails becomes null, which the steps below read as a refusal.
  const ask: RemoteApi['file'] = (request) => file(request).catch(() => null);
  const reply = (message: { type: string; name?: string | null }) => {
    if (channel.readyState === 'open') channel.send(JSON.stringify(message));
  };

  async function start(name: unknown, size: unknown): Promise<void> {
    // A second start while a file is open is refused without asking, and the open file goes on.
    const opened = allowed() && transfer === null ? await ask({ op: 'open', name: String(name ?? ''), size: Number(size) }) : null;
    if (!opened || typeof opened !== 'object' || !('id' in opened)) return reply({ type: 'refused' });
    transfer = opened.id;
    reply({ type: 'ready' });
  }

  async function store(data: Uint8Array): Promise<void> {
    // After a failure transfer is null, so pieces still on their way are dropped and the viewer
    // hears of it once.
    if (transfer === null || (await ask({ op: 'chunk', id: transfer, data })) === true) return;
    transfer = null;
    reply({ type: 'failed' });
  }

  async function finish(): Promise<void> {
    if (transfer === null) return;
    const closed = await ask({ op: 'close', id: transfer });
    transfer = null;
    const name = closed && typeof closed === 'object' && 'saved' in closed ? closed.saved : null;
    reply(name === null ? { type: 'failed', name } : { type: 'saved', name });
  }

  async function take(data: unknown): Promise<void> {
    if (typeof data !== 'string') return store(new Uint8Array(data as ArrayBuffer));
    const message = heard(data);
    if (message?.type === 'start') await start(message.name, message.size);
    else if (message?.type === 'end') await finish();
  }

  // The end of the channel waits its turn too: a file may just be opening.
  let turn = Promise.resolve();
  const next = (work: () => Promise<void>) => {
    // What can't be read must not keep the rest waiting, least of all the end.
    turn = turn.then(work).catch(() => {});
  };
  // Pieces must come as an ArrayBuffer, since take wraps whatever is not text in a Uint8Array.
  channel.binaryType = 'arraybuffer';
  channel.onmessage = ({ data }) => next(() => take(data));
  channel.onclose = () =>
    next(async () => {
      // A file that was saved or that failed has already cleared transfer; one still set here was
      // cut off midway.
      if (transfer !== null) await ask({ op: 'abort', id: transfer });
      transfer = null;
    });
}
