/** A chat's history as the model service takes it. */
import type { WireContent, WireToolContent } from '@agent-vantle/contract/wire';
import type { Model } from '../configuration';
import type { AssistantMessage, KeptFile, StoredMessage, UserMessage } from '../store/records';

export type ModelPart = { type: 'text'; text: string } | { type: 'image_url'; image_url: { url: string } } | { type: 'video_url'; video_url: { url: string } };

export type ModelMessage =
  | { role: 'system'; content: string }
  | { role: 'user'; content: string | ModelPart[] }
  | {
      role: 'assistant';
      content: string | null;
      tool_calls?: { id: string; type: 'function'; function: { name: string; arguments: string } }[];
      [reasoningField: string]: unknown;
    }
  | { role: 'tool'; tool_call_id: string; content: string };

type ToolPart = Extract<WireContent, { type: 'tool' }>;

const RESULT_LIMIT = 300_000;
/** What the service takes in one request, with room for the texts. */
const PICTURES_LIMIT = 40_000_000;
const PICTURE_TOKENS = 1500;

const STOPPED = '(From the application: the person stopped the work above. Leave it as it is, and carry it on only if they ask for that now.)';
const CUT_OFF =
  'Your answer was cut off at its size limit. Go on exactly where it stopped, without repeating anything: what you write is put right behind it. Begin with the space or line break that comes next, if one does, and open no code block or table anew that is still open.';
const EMPTY = 'Your last answer was empty. Go on with the work; if it is finished, tell the person the result.';

/** How much of the history a request shows. */
export interface View {
  model: Model;
  /** False once the service refused them. */
  pictures?: boolean;
  /** Most characters of a single text, for a conversation that does not fit otherwise. */
  longest?: number;
  /** Reads a file that came with a prompt. */
  read(name: string): Buffer;
}

/** A rough count for services that give none: about four bytes a token, in any script. */
export function roughTokens(messages: readonly ModelMessage[]): number {
  const sizeOf = (part: ModelPart) => (part.type === 'text' ? Buffer.byteLength(part.text) / 4 : PICTURE_TOKENS);
  const size = ({ content, ...rest }: ModelMessage) =>
    Buffer.byteLength(JSON.stringify(rest)) / 4 +
    (Array.isArray(content) ? content.reduce((sum, part) => sum + sizeOf(part), 0) : Buffer.byteLength(content ?? '') / 4);
  return Math.ceil(messages.reduce((sum, message) => sum + size(message), 0));
}

export const hasPictures = (messages: readonly ModelMessage[]) =>
  messages.some(({ content }) => Array.isArray(content) && content.some((part) => part.type !== 'text'));

const clip = (text: string, longest: number) =>
  text.length > longest ? `${text.slice(0, longest)}\n(cut: ${(text.length - longest).toLocaleString('en')} more characters)` : text;

/** Written by the application, not by the person. */
export const isNote = (text: string) => text.startsWith('<harness_note>');

export type Question = UserMessage & Required<Pick<UserMessage, 'question'>>;

/** The application's question that the agent works on. A message of the person ends it; notes that have the agent carry on do not. */
export function openQuestion(messages: readonly StoredMessage[]): Question | undefined {
  const last = messages.findLast((each): each is UserMessage => each.type === 'user' && (!!each.question || !isNote(each.text)));
  const { outcome } = last?.question ?? {};
  return last?.question && (!outcome || outcome === 'failed') ? (last as Question) : undefined;
}

/** The person's own words, without what the application added for the agent. */
export const ownWords = (text: string) => text.replace(/\s*<work_mode>[\s\S]*<\/work_mode>\s*$/, '');

/** What an answer says to the person. */
export const textOf = ({ content }: AssistantMessage) => content.flatMap((part) => (part.type === 'text' && part.text.trim() ? [part.text] : [])).join('\n\n');

/** What is left of a message's files in a text: enough to open them again. */
export const attachedNames = ({ files = [], kept }: UserMessage) =>
  (kept?.files ?? files.map(({ name }) => ({ name, path: undefined }))).map(({ name, path }) => `\n(attached: ${name}${path ? `, at ${path}` : ''})`).join('');

/**
 * The part of the history that the model still sees: the last summary, messages still unanswered then, and what came after it.
 * `request` is what the agent works on when none of those says so.
 */
export function sinceSummary(messages: readonly StoredMessage[]): { summary?: string; request?: UserMessage; rest: readonly StoredMessage[] } {
  const index = messages.findLastIndex((each) => each.type === 'compaction' && each.summary);
  const last = messages[index];
  if (last?.type !== 'compaction') return { rest: messages };
  const isRequest = (each: StoredMessage): each is UserMessage => each.type === 'user' && !isNote(each.text);
  // A message that nobody has worked on yet stays whole, with its files.
  const worked = messages.findLastIndex((each, at) => at < index && (each.type === 'assistant' || each.type === 'compaction'));
  const open = messages.slice(worked + (last.kept?.unread ? 0 : 1), index);
  const since = [...open, ...messages.slice(index + 1)];
  const question = openQuestion(messages);
  // With the answer that it asks for anew.
  const isAsked = ({ id }: StoredMessage) => id === question?.id || !!question?.question.about.includes(id);
  const rest = [...messages.filter((each) => isAsked(each) && !since.includes(each)), ...since];
  return { summary: last.summary, request: rest.some(isRequest) ? undefined : messages.slice(0, index).findLast(isRequest), rest };
}

const toolText = (content: WireToolContent[] = []) => content.flatMap((item) => (item.type === 'text' ? [item.text] : [])).join('\n');

/** What a tool call says to the model. */
export function resultText({ state }: ToolPart, longest = RESULT_LIMIT): string {
  const text = toolText(state.content);
  const error = state.error?.message ?? 'The step did not finish.';
  if (state.status === 'completed') return clip(text.trim() ? text : '(no output)', longest);
  // A failed tool's own text often is the error.
  return clip([`Error: ${error}`, text !== error && text].filter(Boolean).join('\n\n'), longest);
}

const pictures = ({ state }: ToolPart) =>
  (state.content ?? []).flatMap((item) =>
    item.type === 'file' && /^image\/(png|jpeg|gif|webp)$/.test(item.mime) && /^(data|https?):/.test(item.uri) ? item : [],
  );

/** Screenshots pile up. The oldest go, ten at a time, so that the start of the conversation stays the same for many steps. */
function picturesToSkip(messages: readonly StoredMessage[]): number {
  const all = messages.flatMap((message) =>
    message.type === 'assistant' ? message.content.flatMap((part) => (part.type === 'tool' ? pictures(part) : [])) : [],
  );
  let size = all.reduce((sum, { uri }) => sum + uri.length, 0);
  let skipped = 0;
  while (all.length - skipped >= 20 || (size > PICTURES_LIMIT && skipped < all.length)) {
    for (const { uri } of all.slice(skipped, skipped + 10)) size -= uri.length;
    skipped = Math.min(skipped + 10, all.length);
  }
  return skipped;
}

function answerMessages(message: AssistantMessage, view: View, old: { pictures: number }): ModelMessage[] {
  const of = (type: 'text' | 'reasoning') => message.content.flatMap((part) => (part.type === type ? [part.text] : [])).join(type === 'text' ? '\n\n' : '\n');
  const calls = message.content.filter((part): part is ToolPart => part.type === 'tool');
  // Some services refuse a text of mere white space, which models like to put before a call.
  const text = of('text').trim() && of('text');
  if (!text && !calls.length) return [];
  const answer: ModelMessage = { role: 'assistant', content: text || null };
  if (view.model.reasoningField) answer[view.model.reasoningField] = of('reasoning');
  if (!calls.length) return [answer];
  answer.tool_calls = calls.map((call) => ({ id: call.id, type: 'function', function: { name: call.name, arguments: JSON.stringify(call.state.input) } }));
  const results = calls.map((call): ModelMessage => ({ role: 'tool', tool_call_id: call.id, content: resultText(call, view.longest) }));
  return [answer, ...results, ...toolImages(calls, view, old)];
}

/** Tool results carry text only in this interface, so pictures follow in a message of their own. */
function toolImages(calls: ToolPart[], view: View, old: { pictures: number }): ModelMessage[] {
  const parts = calls.flatMap((call): ModelPart[] => {
    const found = pictures(call);
    if (!found.length) return [];
    const shown = view.pictures === false || !view.model.images ? [] : found.slice(old.pictures);
    old.pictures = Math.max(0, old.pictures - found.length);
    const hidden = view.model.images ? 'no longer shown' : 'which you cannot see: this model takes no pictures';
    const names = found.flatMap(({ name }) => (name ? `"${name}"` : [])).join(', ');
    const text = `Picture${found.length > 1 ? 's' : ''} ${names && `${names} `}from ${call.name}${shown.length < found.length ? `, ${hidden}` : ''}:`;
    return [{ type: 'text', text }, ...shown.map(({ uri }): ModelPart => ({ type: 'image_url', image_url: { url: uri } }))];
  });
  return parts.length ? [{ role: 'user', content: parts }] : [];
}

function fileParts(file: KeptFile, view: View): ModelPart[] {
  const place = file.path ? ` at ${file.path}` : '';
  const kind = file.mime.split('/')[0];
  const isShown = { image: view.model.images && view.pictures !== false, video: view.model.video && view.pictures !== false }[kind!] ?? true;
  if (!file.copy || !isShown) return [{ type: 'text', text: `Attached file "${file.name}" (${file.mime})${place}. Open it with your tools.` }];
  let bytes: Buffer;
  try {
    bytes = view.read(file.copy);
  } catch {
    return [{ type: 'text', text: `The attached file "${file.name}" is no longer stored.` }];
  }
  const url = `data:${file.mime};base64,`;
  if (kind === 'image')
    return [
      { type: 'text', text: `Attached picture "${file.name}"${place}:` },
      { type: 'image_url', image_url: { url: url + bytes.toString('base64') } },
    ];
  if (kind === 'video')
    return [
      { type: 'text', text: `Attached video "${file.name}"${place}:` },
      { type: 'video_url', video_url: { url: url + bytes.toString('base64') } },
    ];
  return [{ type: 'text', text: `Attached file "${file.name}"${place}:\n<file>\n${clip(bytes.toString('utf8'), view.longest ?? RESULT_LIMIT)}\n</file>` }];
}

function promptMessage(message: UserMessage, view: View): ModelMessage {
  const files = message.kept?.files ?? [];
  const text = clip(message.text, view.longest ?? Number.POSITIVE_INFINITY);
  if (!files.length) return { role: 'user', content: text };
  return { role: 'user', content: [...files.flatMap((file) => fileParts(file, view)), ...(text.trim() ? [{ type: 'text' as const, text }] : [])] };
}

export function modelMessages(system: string, history: readonly StoredMessage[], view: View): ModelMessage[] {
  const { summary, request, rest } = sinceSummary(history);
  const messages: ModelMessage[] = [{ role: 'system', content: system }];
  if (summary) {
    const asked = request
      ? `\n\nThe person's latest request, word for word:\n<request>\n${clip(ownWords(request.text), view.longest ?? Number.POSITIVE_INFINITY)}${attachedNames(request)}\n</request>\n\nCarry on from there without repeating finished work.`
      : '';
    messages.push({
      role: 'user',
      content: `The earlier part of this conversation was replaced by this summary:\n<summary>\n${summary}\n</summary>${asked}`,
    });
  }
  const old = { pictures: picturesToSkip(rest) };
  const talk = rest.filter((each) => each.type === 'user' || each.type === 'assistant' || each.kept?.stopped);
  for (const [index, message] of talk.entries()) {
    if (message.type === 'user') {
      messages.push(promptMessage(message, view));
      continue;
    }
    if (message.type !== 'assistant') {
      messages.push({ role: 'user', content: STOPPED });
      continue;
    }
    messages.push(...answerMessages(message, view, old));
    // An answer without calls is followed by the person's words, or it was not finished.
    const isUnfinished = !message.content.some((part) => part.type === 'tool') && (talk[index + 1] ?? message).type === 'assistant';
    if (isUnfinished) messages.push({ role: 'user', content: message.finish === 'length' ? CUT_OFF : EMPTY });
  }
  return messages;
}
