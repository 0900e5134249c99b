/** Sends one file to the other computer, on a channel of its own. */
import { CHUNK, FILE_CHANNELS, heard } from '../protocol';

/**
 * Opens a fresh channel for one file, announces its name and size, sends the bytes in CHUNK-sized
 * messages and finally asks whether they were saved. Each wait on the way races against one shared
 * promise, which rejects when the channel closes, errors or brings a failure. An error after the
 * channel is set up becomes 'failed', and the channel is closed on every way out.
 */
const MIB = 1_048_576;
const MOST_WAITING = 4 * MIB;
/** Only a computer that has forgotten the file takes that long. */
const ANSWER_MS = 300_000;

export type FileOutcome = 'saved' | 'refused' | 'failed';

type Peer = { createDataChannel(label: string): RTCDataChannel };

export async function sendFile(peer: Peer, file: File, progress: (percent: number) => void): Promise<FileOutcome> {
  const channel = peer.createDataChannel(`${FILE_CHANNELS}${Math.random().toString(36).slice(2, 10).padEnd(8, '0')}`);
  channel.binaryType = 'arraybuffer';
  // Sending pauses above 4 MiB of queued bytes and resumes when the queue has drained to this
  // mark, so the line does not run dry between chunks.
  channel.bufferedAmountLowThreshold = MIB;
  let answered: (type: string) => void = () => {};
  // The other side may give up at any time, and the channel may end before it has said so.
  const broken = new Promise<never>((_resolve, reject) => {
    const fail = () => reject(new Error('The transfer has ended.'));
    channel.onclose = fail;
    channel.onerror = fail;
    channel.onmessage = ({ data }) => {
      const type = heard(data)?.type ?? 'failed';
      if (type === 'failed') fail();
      else answered(type);
    };
  });
  // Closing the channel after a success rejects this promise too, when nobody waits on it any
  // more; without a handler that would be reported as an unhandled rejection.
  broken.catch(() => {});
  const until = <T>(event: Promise<T>) => Promise.race([event, broken]);
  const ask = (message: object) =>
    until(
      new Promise<string>((resolve, reject) => {
        answered = resolve;
        setTimeout(() => reject(new Error('There was no answer.')), ANSWER_MS);
        channel.send(JSON.stringify(message));
      }),
    );

  try {
    await until(
      new Promise<void>((resolve) => {
        channel.onopen = () => resolve();
      }),
    );
    if ((await ask({ type: 'start', name: file.name, size: file.size })) !== 'ready') return 'refused';
    for (let position = 0; position < file.size; position += CHUNK) {
      if (channel.bufferedAmount > MOST_WAITING)
        await until(
          new Promise<void>((resolve) => {
            channel.onbufferedamountlow = () => resolve();
          }),
        );
      channel.send(await until(file.slice(position, position + CHUNK).arrayBuffer()));
      if (position % MOST_WAITING === 0) progress(Math.floor((100 * position) / file.size));
    }
    return (await ask({ type: 'end' })) === 'saved' ? 'saved' : 'failed';
  } catch {
    return 'failed';
  } finally {
    channel.close();
  }
}
