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
const REQUEST_LIMIT = 20_000;

/** The part of the history that the model still sees: the last summary and what came after it. */
export function sinceSummary(messages: readonly StoredMessage[]): { summary?: string; request?: string; rest: readonly StoredMessage[] } {
  const index = messages.findLastIndex((each) => each.type === 'compaction' && each.summary);
  const last = messages[index];
  if (last?.type !== 'compaction') return { rest: messages };
  const request = messages.slice(0, index).findLast((each): each is UserMessage => each.type === 'user' && !each.text.startsWith('<harness_note>'));
  return { summary: last.summary, request: request?.text.slice(0, REQUEST_LIMIT), rest: messages.slice(index + 1) };
}

const textOf = (content: WireToolContent[] = []) => content.flatMap((item) => (item.type === 'text' ? [item.text] : [])).join('\n');

/** What a tool call says to the model. */
export function resultText({ state }: ToolPart): string {
  const text = textOf(state.content);
  const whole =
    state.status === 'completed' ? text || '(no output)' : [`Error: ${state.error?.message ?? 'The step did not finish.'}`, text].filter(Boolean).join('\n\n');
  return whole.length > RESULT_LIMIT ? `${whole.slice(0, RESULT_LIMIT)}\n(cut: ${whole.length - RESULT_LIMIT} more characters)` : whole;
}

/** Screenshots pile up. The oldest go, ten at a time, so that the start of the conversation stays the same for many steps. */
function picturesToSkip(messages: readonly StoredMessage[]): number {
  const all = messages.flatMap((message) =>
    message.type === 'assistant' ? message.content.flatMap((part) => (part.type === 'tool' ? pictures(part) : [])) : [],
  );
  return Math.max(0, Math.floor((all.length - 10) / 10) * 10);
}

const pictures = ({ state }: ToolPart) =>
  (state.content ?? []).flatMap((item) => (item.type === 'file' && item.mime.startsWith('image/') && /^(data|https?):/.test(item.uri) ? item.uri : []));

function answerMessages(message: AssistantMessage, model: Model, old: { pictures: number }): ModelMessage[] {
  const of = (type: 'text' | 'reasoning') => message.content.flatMap((part) => (part.type === type ? [part.text] : [])).join(type === 'text' ? '\n\n' : '\n');
  const calls = message.content.filter((part): part is ToolPart => part.type === 'tool');
  const text = of('text');
  if (!text && !calls.length) return [];
  const answer: ModelMessage = { role: 'assistant', content: text || null };
  if (model.reasoningField) answer[model.reasoningField] = of('reasoning');
  if (!calls.length) return [answer];
  answer.tool_calls = calls.map((call) => ({ id: call.id, type: 'function', function: { name: call.name, arguments: JSON.stringify(call.state.input) } }));
  const results = calls.map((call): ModelMessage => ({ role: 'tool', tool_call_id: call.id, content: resultText(call) }));
  return [answer, ...results, ...toolImages(calls, model, old)];
}

/** Tool results carry text only in this interface, so pictures follow in a message of their own. */
function toolImages(calls: ToolPart[], model: Model, old: { pictures: number }): ModelMessage[] {
  if (!model.images) return [];
  const parts = calls.flatMap((call): ModelPart[] => {
    const found = pictures(call);
    const shown = found.slice(old.pictures);
    old.pictures = Math.max(0, old.pictures - found.length);
    if (!found.length) return [];
    const text = `Picture${found.length > 1 ? 's' : ''} from the result of ${call.name} (${call.id})${shown.length < found.length ? ', no longer shown' : ''}:`;
    return [{ type: 'text', text }, ...shown.map((url): ModelPart => ({ type: 'image_url', image_url: { url } }))];
  });
  return parts.length ? [{ role: 'user', content: parts }] : [];
}

function fileParts(file: KeptFile, model: Model, read: (name: string) => Buffer): ModelPart[] {
  const place = file.path ? ` at ${file.path}` : '';
  const byPath = (): ModelPart[] => [{ type: 'text', text: `Attached file "${file.name}" (${file.mime})${place}. Open it with your tools.` }];
  if (!file.copy) return byPath();
  const kind = file.mime.split('/')[0];
  if ((kind === 'image' && !model.images) || (kind === 'video' && !model.video)) return byPath();
  let bytes: Buffer;
  try {
    bytes = read(file.copy);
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
  return [{ type: 'text', text: `Attached file "${file.name}"${place}:\n<file>\n${bytes.toString('utf8')}\n</file>` }];
}

function promptMessage(message: UserMessage, model: Model, read: (name: string) => Buffer): ModelMessage {
  const files = message.kept?.files ?? [];
  if (!files.length) return { role: 'user', content: message.text };
  return { role: 'user', content: [...files.flatMap((file) => fileParts(file, model, read)), { type: 'text', text: message.text }] };
}

export function modelMessages(system: string, history: readonly StoredMessage[], model: Model, read: (name: string) => Buffer): ModelMessage[] {
  const { summary, request, rest } = sinceSummary(history);
  const messages: ModelMessage[] = [{ role: 'system', content: system }];
  if (summary) {
    const asked = request ? `\n\nThe person's latest request, word for word:\n<request>\n${request}\n</request>` : '';
    messages.push({
      role: 'user',
      content: `The earlier part of this conversation was replaced by this summary:\n<summary>\n${summary}\n</summary>${asked}\n\nCarry on from there without repeating finished work.`,
    });
  }
  const old = { pictures: picturesToSkip(rest) };
  for (const message of rest) {
    if (message.type === 'user') messages.push(promptMessage(message, model, read));
    else if (message.type === 'assistant') messages.push(...answerMessages(message, model, old));
  }
  return messages;
}
