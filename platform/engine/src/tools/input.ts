import { ToolError } from '../tool';

type Input = Record<string, unknown>;

const wrong = (message: string) => new ToolError(message, 'invalid_input');

/** The first of the names that is given: models trained on other tools use their spellings. */
export function text(input: Input, ...names: string[]): string {
  const value = optionalText(input, ...names);
  if (value === undefined) throw wrong(`"${names[0]}" is missing: give it as text.`);
  return value;
}

export function optionalText(input: Input, ...names: string[]): string | undefined {
  const name = names.find((each) => input[each] !== undefined && input[each] !== null);
  if (!name) return undefined;
  const value = input[name];
  if (typeof value !== 'string') throw wrong(`"${name}" must be text.`);
  return value;
}

/** A whole number within limits; models also send numbers as text. */
export function count(input: Input, name: string, { fallback, min, max }: { fallback: number; min: number; max: number }): number {
  const value = input[name];
  if (value === undefined || value === null || value === '') return fallback;
  const number = typeof value === 'string' ? Number(value) : value;
  if (typeof number !== 'number' || !Number.isFinite(number)) throw wrong(`"${name}" must be a number.`);
  return Math.min(max, Math.max(min, Math.floor(number)));
}

export const flag = (input: Input, name: string): boolean => input[name] === true || input[name] === 'true';

/** Schema of a tool's input: every property is described, only the required ones are named so. */
export const schema = (properties: Record<string, object>, required: string[]) => ({
  type: 'object',
  properties,
  required,
  additionalProperties: false,
});
