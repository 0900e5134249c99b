/** What the three editors share: a list of operations, applied in order to a copy in memory. */
import { DocError } from '../paths';

export type Operation = Record<string, unknown>;
const MAX_OPERATIONS = 500;

export function operationsOf(given: unknown): Operation[] {
  if (!Array.isArray(given) || given.length === 0) throw new DocError('Give operations: [{ op, ... }].');
  if (given.length > MAX_OPERATIONS) throw new DocError(`Send at most ${MAX_OPERATIONS} operations per call.`);
  return given.map((operation) => (typeof operation === 'object' && operation !== null ? operation : {}));
}

/** A refusal that says which operation it is about; nothing is written after one. */
export const refusal = (number: number, sentence: string): DocError => new DocError(`Operation ${number}: ${sentence}`);

export function textToFind({ op, find }: Operation, number: number): string {
  if (typeof find !== 'string' || !find) throw refusal(number, `${op} needs find.`);
  return find;
}

export const textField = (value: unknown): string => String(value ?? '');
