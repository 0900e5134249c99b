/*
 * Gives host failures a code that callers can branch on, and turns any thrown value, Error or not,
 * into text.
 */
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

export const messageOf = (error: unknown): string => (error instanceof Error ? error.message : String(error));
