/** A failure of the engine host: a code for the program, one sentence for the person. */
import type { HostErrorCode } from '@agent-vantle/contract';

export class EngineHostError extends Error {
  override readonly name = 'EngineHostError';
  constructor(
    readonly code: HostErrorCode,
    message: string,
  ) {
    super(message);
  }
}
