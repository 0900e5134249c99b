/*
 * Checks that a tool call is understood even when the model wrote it loosely. The first half feeds
 * raw text through `readInput` with one fixed tool and compares either the repaired input or the
 * problem that the model would be told. The second half looks up names with `findTool` in a small
 * map of tools and shortens or cleans them with `usableName`.
 */
import { describe, expect, it } from 'vitest';
import type { Tool } from '../tool';
import { readInput } from './call-input';
import { findTool, usableName } from './tool-names';

/**
 * `limit` does not admit null but `note` does, so the row with both sees the first dropped and the
 * second kept.
 */
const tool = {
  otherNames: { filePath: ['path', 'file'] },
  parameters: {
    type: 'object',
    properties: {
      filePath: { type: 'string' },
      limit: { type: 'integer' },
      all: { type: 'boolean' },
      todos: { type: 'array' },
      note: { type: ['string', 'null'] },
    },
    required: ['filePath'],
  },
};
const read = (raw: string, cutShort = false) => readInput(raw, tool, cutShort);

describe('the input of a call', () => {
  // In the row with values as text, "12" stays a text because `filePath` is a string, while "3"
  // becomes a number for `limit`. With both names given, `path` keeps its own name, since
  // `filePath` is no longer free.
  it.each([
    ['as it should be', '{"filePath":"a","limit":3}', { filePath: 'a', limit: 3 }],
    ['other spellings', '{"file_path":"a","LIMIT":3}', { filePath: 'a', limit: 3 }],
    ['another name', '{"path":"a"}', { filePath: 'a' }],
    ['both names', '{"path":"b","filePath":"a"}', { filePath: 'a', path: 'b' }],
    ['values as text', '{"filePath":"12","limit":"3","all":"true","todos":"[{\\"id\\":1}]"}', { filePath: '12', limit: 3, all: true, todos: [{ id: 1 }] }],
    ['null for what is left out', '{"filePath":"a","limit":null,"note":null}', { filePath: 'a', note: null }],
    ['line breaks as they are', '{"filePath":"a\n\tb"}', { filePath: 'a\n\tb' }],
    ['JSON within JSON', JSON.stringify('{"filePath":"a"}'), { filePath: 'a' }],
    ['names the tool does not know', '{"filePath":"a","constructor":1}', { filePath: 'a', constructor: 1 }],
  ])('is understood with %s', (_, raw, input) => {
    // Also fails when a problem is reported, as `toEqual` passes over only undefined properties.
    expect(read(raw)).toEqual({ input });
  });

  // Empty text appears twice: cut short, it counts as cut off; otherwise it is read as an empty
  // object, which then lacks `filePath`.
  it.each([
    ['{"filePath":"a" "limit":3}', false, /not valid JSON.*near "\{\\"filePath\\":\\"a\\" \\"limit/],
    ['{"filePath":"a","limit', false, /cut off/],
    ['{"filePath":"a\n\\', false, /cut off/],
    ['{"filePath":"a",', true, /cut off/],
    ['', true, /cut off/],
    ['[1]', false, /must be a JSON object/],
    ['', false, /"filePath" is missing.*gave no input at all; the tool takes "filePath", "limit"/],
    ['{"where":"a"}', false, /gave "where"/],
  ])('is refused with a way out: %s', (raw, cutShort, problem) => {
    expect(read(raw, cutShort).problem).toMatch(problem);
  });
});

describe('the tool that a model means', () => {
  const names = ['shell', 'read', 'agent-vantle-tasks_todo_update', 'notion_search', 'notion_delete'];
  const tools = new Map(names.map((name) => [name, { name } as Tool]));

  it.each([
    ['read', 'read'],
    ['Read', 'read'],
    ['functions.read', 'read'],
    ['bash', 'shell'],
    ['todo_update', 'agent-vantle-tasks_todo_update'],
    ['agent_vantle_tasks_todo_update', 'agent-vantle-tasks_todo_update'],
    // Never a guess where somebody's account is at stake.
    ['delete', undefined],
    ['teleport', undefined],
  ])('%s', (given, found) => {
    expect(findTool(tools, given)?.name).toBe(found);
  });

  it('gets a name that services take back', () => {
    // Space and dot turn into underscores, an empty name gets a word in its place, and 99
    // characters are cut to 64.
    expect(['a b.c', '', 'x'.repeat(99)].map(usableName)).toEqual(['a_b_c', 'unknown', 'x'.repeat(64)]);
  });
});
