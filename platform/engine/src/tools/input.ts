/*
 * Takes single values out of a tool's unchecked input. A wrong type ends in a ToolError marked
 * "invalid_input", whereas a number beyond its limits is quietly moved to the nearest one.
 */
import { ToolError } from '../tool';

type Input = Record<string, unknown>;

const wrong = (message: string) => new ToolError(message, 'invalid_input');

export function text(input: Input, name: string): string {
  const value = optionalText(input, name);
  // Null counts as missing as well, but an empty text passes.
  if (value === undefined) throw wrong(`"${name}" is missing: give it as text.`);
  return value;
}

export function optionalText(input: Input, name: string): string | undefined {
  const value = input[name];
  if (value === undefined || value === null) return undefined;
  if (typeof value !== 'string') throw wrong(`"${name}" must be text.`);
  return value;
}

/** A whole number within limits. */
export function count(input: Input, name: string, { fallback, min, max }: { fallback: number; min: number; max: number }): number {
  const value = input[name];
  // An empty text means the fallback here, while "5" as text is refused below.
  if (value === undefined || value === null || value === '') return fallback;
  if (typeof value !== 'number' || !Number.isFinite(value)) throw wrong(`"${name}" must be a number.`);
  // Rounded down first, then limited: with 1 to 10, 0.5 becomes 0 and then 1, and 12.7 becomes 10.
  return Math.min(max, Math.max(min, Math.floor(value)));
}

export const FILE = { type: 'string', description: 'Absolute, or counted from the working folder.' };
export const FILE_NAMES = ['path', 'file', 'file_name', 'target_file'];

/** Schema of a tool's input: every property is described, only the required ones are named so. */
export const schema = (properties: Record<string, object>, required: string[]) => ({
  type: 'object',
  properties,
  required,
  additionalProperties: false,
});
