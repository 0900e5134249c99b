/** What the three editors share: a list of operations, applied in order to a copy in memory. */
import { plain } from '../inline';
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

/** Replaces by `replace`, which gives the count. The agent may name a text as it once wrote it, with Markdown signs that no file holds. */
export async function replaceText(operation: Operation, number: number, replace: (find: string, replacement: string) => Promise<number>): Promise<string> {
  const find = textToFind(operation, number);
  const replacement = textField(operation.replace);
  const words = plain(find);
  const count = (await replace(find, replacement)) || (words && words !== find ? await replace(words, plain(replacement)) : 0);
  const between = /[\t\n]/.test(find) ? '. Name only words that stand between two tabs or line breaks' : '';
  return `replaced "${find}" ${count} time(s)${count ? '' : NOT_THERE + between}`;
}

export const NOT_THERE =
  ': NOTHING WAS CHANGED, as this text is not there. Read the file and copy the words exactly, from between its ⟦marks⟧ and without list signs';

export const textField = (value: unknown): string => String(value ?? '');
