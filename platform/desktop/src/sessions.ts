// The application's own session, and one for each partition it names.
import { Session } from './session';

const partitions = new Map<string, Session>();
const defaultSession = new Session('');

export const session = {
  defaultSession,
  fromPartition(partition: string, _options?: { cache?: boolean }): Session {
    if (partition === '') return defaultSession;
    if (partition.startsWith('persist:')) throw new Error('Partitions that last are not available in this desktop layer.');
    // A name seen before gives back the same Session, so pages that name one partition share it;
    // setting it again then changes nothing. The empty name is answered above and takes no entry.
    const known = partitions.get(partition) ?? new Session(partition);
    partitions.set(partition, known);
    return known;
  },
};
