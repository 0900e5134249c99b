/*
 * Turns anything thrown into a single error to report; the first case that fits wins.
 */
import { HOST_ERRORS } from '@agent-vantle/contract/product';
import type { WireError } from '@agent-vantle/contract/wire';
import { ModelFailure } from '../model/failure';

/** What the person and the window are told about a failure. */
export function asError(error: unknown, signal?: AbortSignal): WireError {
  // Once the signal is aborted, whatever the stopped work threw is ignored.
  if (signal?.aborted) return { type: 'interrupted', message: 'The work was interrupted.' };
  if (error instanceof ModelFailure) return error.error;
  // Destructuring a thrown null or undefined would throw; `{}` leads to the general message.
  const { code, message } = (error ?? {}) as NodeJS.ErrnoException;
  if (code === 'ENOSPC' || code === 'EDQUOT') return { type: 'disk_full', message: HOST_ERRORS.noSpace };
  return { type: 'engine_error', message: message || 'Something went wrong inside the agent.' };
}
