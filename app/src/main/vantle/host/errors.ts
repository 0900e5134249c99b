/** The host's failures: a code for the program, one sentence for the person. */
import { isAbsolute } from 'node:path';
import { EngineHostError } from '@agent-vantle/engine-host/errors';

/**
 * Gives the host one error class with a code and a sentence, and the checks that throw it for bad
 * input. The other helpers only classify or describe a value.
 */
export { EngineHostError };

/** What `start` throws when the engine can't be brought up. */
export class EngineStartError extends EngineHostError {
  constructor(message: string) {
    super('engine_unavailable', message);
  }
}

/**
 * Returns the error without throwing it; the caller writes the throw.
 */
export function refuse(sentence: string): EngineHostError {
  return new EngineHostError('invalid_argument', sentence);
}

/**
 * A used-up disk quota counts as a full disk, and null or a value without a code gives false.
 */
export const isDiskFull = (error: unknown): boolean => ['ENOSPC', 'EDQUOT'].includes((error as NodeJS.ErrnoException | null)?.code ?? '');

/**
 * An Error with an empty message gets the fallback too.
 */
export function messageOf(error: unknown, fallback = 'error'): string {
  return (error instanceof Error && error.message) || fallback;
}

const ID = /^[A-Za-z0-9_.:-]{1,200}$/;

export function checkId(value: unknown, what = 'id'): string {
  if (typeof value !== 'string' || !ID.test(value)) throw refuse(`The ${what} is not valid.`);
  return value;
}

export function checkDir(value: unknown): string {
  if (typeof value !== 'string' || !isAbsolute(value)) throw refuse('Choose a project folder first.');
  return value;
}

export function isModelId(value: unknown): value is string {
  return typeof value === 'string' && /^vantle-[a-z0-9-]{1,40}$/.test(value);
}
