import type { Snapshots } from '../tool';

export function createSnapshots(options: { dataRoot: string }): Snapshots {
  throw new Error(`being written (${options.dataRoot})`);
}
