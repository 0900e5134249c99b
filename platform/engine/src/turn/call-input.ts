/** Reads the input of a tool call, however the model has written it. */
import type { Tool } from '../tool';

export interface ReadInput {
  input: Record<string, unknown>;
  /** Why the input cannot be used, and what to do about it. */
  problem?: string;
}

interface Property {
  type?: unknown;
}

const plain = (name: string) => name.replace(/[_-]/g, '').toLowerCase();

function parse(raw: string): unknown {
  try {
    return JSON.parse(raw);
  } catch (error) {
    // Line breaks and tabs written as they are, in place of \n and \t: the most common slip, and a harmless one.
    // A text may lack its end: a pattern that insists on one would look for it from every quotation mark on.
    const mended = raw.replace(/"(?:[^"\\]|\\[\s\S]?)*"?/g, (text) => text.replace(/[\0-\x1f]/g, (char) => JSON.stringify(char).slice(1, -1)));
    if (mended === raw) throw error;
    return JSON.parse(mended);
  }
}

/** A value in the type that the tool asks for: models also send numbers, lists and objects as text. */
function fitted(value: unknown, { type }: Property): unknown {
  if (typeof value !== 'string') return value;
  if ((type === 'number' || type === 'integer') && value.trim() && Number.isFinite(Number(value))) return Number(value);
  if (type === 'boolean' && /^(true|false)$/i.test(value)) return value.toLowerCase() === 'true';
  if (type !== 'array' && type !== 'object') return value;
  try {
    const read = JSON.parse(value);
    return typeof read === 'object' && Array.isArray(read) === (type === 'array') ? read : value;
  } catch {
    return value; // the tool says what it expects
  }
}

/** Gives each value the name and type that the tool knows it by. */
function fit(given: Record<string, unknown>, properties: Record<string, Property>, otherNames: NonNullable<Tool['otherNames']>): Record<string, unknown> {
  const input: Record<string, unknown> = {};
  for (const [key, value] of Object.entries(given)) {
    const free = Object.keys(properties).filter((name) => !(name in given));
    const name = Object.hasOwn(properties, key)
      ? key
      : (free.find((each) => [each, ...(otherNames[each] ?? [])].some((known) => plain(known) === plain(key))) ?? key);
    const property = properties[name];
    // Models write null for what they leave out; tools would take it for a value of the wrong type.
    if (value === null && property?.type && ![property.type].flat().includes('null')) continue;
    if (!Object.hasOwn(input, name)) input[name] = fitted(value, property ?? {});
  }
  return input;
}

export function readInput(raw: string, tool: Pick<Tool, 'parameters' | 'otherNames'> | undefined, cutShort: boolean): ReadInput {
  let value: unknown = {};
  try {
    if (raw.trim() || cutShort) value = parse(raw);
    if (typeof value === 'string') value = parse(value);
  } catch (error) {
    const { message } = error as Error;
    const isCut = cutShort || /unterminated|unexpected end|end of json/i.test(message);
    const at = Number(/position (\d+)/.exec(message)?.[1] ?? 0);
    const problem = isCut
      ? 'The input of this call was cut off, so nothing was done: one answer has a size limit. Do it in smaller pieces: for a long file, write the first part, then add each next part with an edit.'
      : `The input of this call is not valid JSON, so nothing was done: ${message}, near ${JSON.stringify(raw.slice(Math.max(0, at - 30), at + 20))}. Send the call again, with quotes, backslashes and line breaks inside texts escaped.`;
    return { input: {}, problem };
  }
  if (!value || typeof value !== 'object' || Array.isArray(value)) return { input: {}, problem: 'The input of this call must be a JSON object.' };
  if (!tool) return { input: value as Record<string, unknown> };

  const properties = (tool.parameters.properties ?? {}) as Record<string, Property>;
  const input = fit(value as Record<string, unknown>, properties, tool.otherNames ?? {});
  const required = Array.isArray(tool.parameters.required) ? (tool.parameters.required as string[]) : [];
  const missing = required.filter((name) => input[name] === undefined);
  if (!missing.length) return { input };
  const list = (names: string[]) => names.map((name) => `"${name}"`).join(', ');
  const given = Object.keys(value);
  return {
    input,
    problem: `${list(missing)} ${missing.length > 1 ? 'are' : 'is'} missing, so nothing was done. This call gave ${list(given) || 'no input at all'}; the tool takes ${list(Object.keys(properties))}.`,
  };
}
