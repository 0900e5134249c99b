/** Tool calls as the window shows them, and what their names say. */
import type { StepError, ToolFile, ToolPart } from '@agent-vantle/contract';
import { normaliseTodos, TODO_TOOL } from './plan';
import { count, type Fields, fields, ID, LONGEST_TEXT, list, num, str } from './values';

export const EDIT_TOOLS = ['write', 'edit', 'apply_patch', 'patch', 'multiedit'];

/** Texts of an oversized tool input are cut to this length. */
export const CUT_INPUT_TEXT = 2000;
const INPUT_JSON = 20_000;
const OUTPUT = 20_000;
/** A card is read from the whole answer of these tools; each holds to a limit of its own. */
const CARD_TOOLS = /(?:^|_)(?:skill_propose|skill_import|show_images)$/;

/**
 * Keeps a call's input small enough to show. Above the limit only top-level strings, numbers and
 * booleans survive; nested objects, lists and nulls are dropped.
 */
export function boundedInput(input: unknown, tool: string): Fields {
  const whole = fields(input);
  // The length of the whole JSON text counts, so one long string is enough to have every other
  // text cut as well.
  if (JSON.stringify(whole).length <= INPUT_JSON) return whole;
  const flat: Fields = {};
  for (const [key, value] of Object.entries(whole)) {
    if (typeof value === 'string') flat[key] = value.slice(0, CUT_INPUT_TEXT);
    else if (typeof value === 'number' || typeof value === 'boolean') flat[key] = value;
  }
  // A long plan is read again from its call.
  if (TODO_TOOL.test(tool)) flat.todos = normaliseTodos(whole);
  return flat;
}

/**
 * Sorts a call's content into one text and a list of files; items of other types are skipped. The
 * tool's name only decides how long the text may be.
 */
export function toolContent(content: unknown, tool = ''): { output: string; files: ToolFile[] } {
  const texts: string[] = [];
  const files: ToolFile[] = [];
  for (const item of list(content).map(fields)) {
    if (item.type === 'text' && typeof item.text === 'string') texts.push(item.text);
    if (item.type === 'file' && typeof item.uri === 'string') files.push({ uri: item.uri, mime: str(item.mime, 200), name: str(item.name, 300) || null });
  }
  // The limit holds for the joined text, not for each item: two texts of 15,000 characters are cut
  // to 20,000 together, unless a card is read from them.
  return { output: str(texts.join('\n'), CARD_TOOLS.test(tool) ? LONGEST_TEXT : OUTPUT), files };
}

/**
 * The type becomes the code only if it starts with a letter and has at most 64 letters, digits,
 * underscores, dots or hyphens. A status that is missing, not a number or 0 is left out.
 */
export function errorOf(error: unknown): StepError {
  const { type, message, status } = fields(error);
  return {
    code: typeof type === 'string' && /^[A-Za-z][\w.-]{0,63}$/.test(type) ? type : 'engine_error',
    message: str(message, 2000) || 'The step could not finish.',
    ...(count(status) !== 0 && { status: count(status) }),
  };
}

/**
 * Builds the part from an engine record. Optional fields are left out rather than set to null or
 * undefined.
 */
export function toolPart(record: unknown): ToolPart {
  const item = fields(record);
  const state = fields(item.state);
  const time = fields(item.time);
  const metadata = fields(state.metadata);
  const status = state.status === 'completed' || state.status === 'error' ? state.status : 'running';
  const running = status === 'running';
  const { output, files } = toolContent(state.content, str(item.name, 200));
  // The time at which the call ran goes before the time at which it was created, so waiting in
  // between is not counted.
  const startedAt = num(time.ran) ?? num(time.created);
  const endedAt = running ? null : num(time.completed);
  const exit = num(metadata.exit);
  return {
    kind: 'tool',
    id: str(item.id, ID),
    tool: str(item.name, 200),
    status,
    input: state.status === 'streaming' ? {} : boundedInput(state.input, str(item.name)),
    ...(!running && { output }),
    ...(files.length && { files }),
    ...(status === 'error' && { error: errorOf(state.error) }),
    ...(startedAt !== null && { startedAt }),
    ...(endedAt !== null && { endedAt }),
    ...(exit !== null && { exit }),
    ...(metadata.truncated === true && { truncated: true }),
  };
}
