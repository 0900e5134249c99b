import type { Terminals } from '../tool';

export function createTerminals(options: { env: NodeJS.ProcessEnv; shell?: string }): Terminals {
  throw new Error(`being written (${options.shell})`);
}
