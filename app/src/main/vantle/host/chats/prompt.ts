/** From "send" to the engine: everything that goes with a person's message. */
import type { PromptRequest, Todo } from '@agent-vantle/contract';
import { noteBlock } from '../../harness-notes';
import { isModeId, MODE_TABLE } from '../../modes';
import { namesProduct } from '../../product-facts';
import type { Approvals } from '../approval';
import { type Attachment, prepareAttachments, splitBySize, tooLargeNote } from '../attachments';
import type { Connectors } from '../connectors';
import { type Calls, sessionPath } from '../engine/calls';
import { COMPACT_AT } from '../engine/configuration';
import type { Lifecycle } from '../engine/lifecycle';
import type { LiveSettings } from '../engine/live-settings';
import type { ServiceSteps } from '../engine/service-steps';
import { checkId, isModelId, messageOf, refuse } from '../errors';
import { abilitiesOf } from '../instructions/abilities';
import type { DesignStyle } from '../instructions/design-style';
import { chatLanguage, languageLine } from '../instructions/language';
import { RULE_BOOK } from '../instructions/persona';
import { paragraph } from '../instructions/persona-text';
import type { ChatOperations, PromptInput, SentPrompt, TurnChecks } from '../options';
import type { HostState } from '../state';
import { PROMPT_TIMEOUT_MS } from '../steer';
import type { Stopping } from '../stopping';
import type { Chats } from '.';
import { type Plans, planLines } from './plans';
import type { Recall } from './recall';
import type { ChatTitles } from './title';
import type { TurnEnds } from './turn-ends';

/**
 * Counted in UTF-16 units over the message, its ending and the notes together.
 */
const LONGEST_TEXT = 400_000;
/** An idle chat of this size is summarised before it goes on: its cache at the model has long gone. */
const IDLE_TOKENS = 120_000;
const IDLE_MS = 6 * 3_600_000;

/**
 * The other parts of the host that a message passes through on its way. checks may be undefined,
 * and so may its single hooks, so each use asks first.
 */
export interface PromptNeeds {
  state: HostState;
  calls: Calls;
  chats: Chats;
  approvals: Approvals;
  connectors: Connectors;
  recall: Recall;
  titles: ChatTitles;
  plans: Plans;
  service: ServiceSteps;
  stopping: Stopping;
  steady: Lifecycle['steady'];
  live: LiveSettings;
  designStyle: DesignStyle;
  checks: TurnChecks | undefined;
  turnEnds: Pick<TurnEnds, 'join'>;
}

/**
 * The message with its notes for the agent. The window hides exactly this block at the very end, so a long message
 * is cut before it, never inside it.
 */
export function withNotes(text: string, ending: string, notes: string[]): string {
  const block = noteBlock(notes);
  // Ending and block are subtracted first, so only the person's own text gets shorter. Math.max
  // matters when those two alone exceed the limit: a negative end would make slice count from the
  // back and keep text.
  return text.slice(0, Math.max(0, LONGEST_TEXT - ending.length - block.length)) + ending + block;
}

/**
 * Gives only the place of the passage, since the message itself begins with its words. A quote
 * without a message id or with positions that are not whole numbers adds no note.
 */
function quoteNote(quote: PromptRequest['quote']): string {
  if (typeof quote?.messageId !== 'string' || !Number.isInteger(quote.start) || !Number.isInteger(quote.end)) return '';
  return (
    `The person replies to a passage of an earlier answer (message ${quote.messageId.slice(0, 200)}, characters ${quote.start} to ${quote.end}), ` +
    'quoted at the start of their message: answer about that passage.'
  );
}

function planNote(plan: Todo[]): string {
  if (!plan.length) return '';
  return (
    `This chat has a plan (its Tasks tab):\n${planLines(plan)}\n` +
    'When the message asks for anything to be made, changed or fixed, first add it to that plan as new items with the todo_update tool, ' +
    'keeping every earlier item and its status, then do the work and tick each new item when it is delivered. A plain question adds nothing.'
  );
}

/**
 * Builds the function behind "send". It checks the input, brings the chat's memory and settings up
 * to date, gathers files and notes, and only then decides whether the message joins the running
 * work or waits. Most preparations may fail without holding the message back; the final call to
 * the engine may not.
 */
export function createPrompt(needs: PromptNeeds): ChatOperations['promptAsync'] {
  const { state, calls, chats, approvals, connectors, recall, titles, plans, service, stopping, steady, live, designStyle, checks, turnEnds } = needs;

  async function summariseFirst(chat: string): Promise<void> {
    // A chat at work is left alone: the new message is to join its turn or wait for it. Messages
    // that cannot be read also mean no summary, since the empty list has no last answer.
    if (state.busy.has(chat)) return;
    const messages = await chats.latest(chat).catch(() => []);
    const last = messages.findLast((message) => message.role === 'assistant' && !!message.tokens);
    if (last?.role !== 'assistant' || !last.tokens) return;
    // What the last counted answer took in, fresh and from the cache, plus what it wrote: about
    // the size that the next turn starts from.
    const size = last.tokens.input + last.tokens.cacheRead + last.tokens.output;
    const ended = last.completedAt || last.createdAt;
    // Without any time the pause counts as zero, so only COMPACT_AT can call for a summary.
    const idle = ended ? Date.now() - ended : 0;
    // Beyond COMPACT_AT the pause does not matter. Up to it, size and pause must both be exceeded:
    // 130,000 tokens after seven hours are summarised, after five hours they are not.
    if (size <= COMPACT_AT && !(size > IDLE_TOKENS && idle > IDLE_MS)) return;
    state.log(`summarising ${chat} before the next job (${size} tokens, idle ${Math.round(idle / 3_600_000)} h)`);
    await chats.compact(chat).catch((error) => state.log(`resume summary failed: ${messageOf(error, 'unknown')}`));
  }

  // Changes the state as well as answering the note, and the next message is judged by what is
  // stored here. After French, "ok" keeps French, while a plainly English text deletes the entry.
  function noteLanguage(chat: string, text: string): string {
    const language = chatLanguage(state.languages.get(chat), text);
    if (language) state.languages.set(chat, language);
    else state.languages.delete(chat);
    return languageLine(language);
  }

  // Apps that cannot be prepared cost the message this note, not its delivery.
  async function connectorsNote(chat: string, folder: string | null, text: string): Promise<string> {
    try {
      return await connectors.prepareChat(chat, folder, text);
    } catch (error) {
      state.log(`connectors note: ${messageOf(error)}`);
      return '';
    }
  }

  async function send(chat: string, input: PromptInput, stoppedSince: () => boolean): Promise<{ accepted: true }> {
    const { text, files = [], model, agent, mode, now, acceptAll, quote, designStyle: style, brand } = input;
    state.relay?.warm?.();
    // Unread, it is tried again with the next message.
    await recall.chat(chat).catch(() => {});
    // Awaited, so that the message lands after the summary and is not folded into it.
    await summariseFirst(chat);
    // Left out, the choice stays as it was; false switches it off. It comes after the recall,
    // which reads what was allowed earlier.
    if (typeof acceptAll === 'boolean') approvals.setAcceptAll(chat, acceptAll);
    // The engine keeps the chat's former choice when it refuses the new one.
    if (isModelId(model)) await chats.setModel(chat, model).catch(() => {});
    if (agent === 'build' || agent === 'plan') await chats.setAgent(chat, agent).catch(() => {});

    const folder = await chats.folderOf(chat).catch(() => null);
    approvals.noteMessage(chat, text);
    const attachments = await prepareAttachments(files, folder);
    // Notes the path that the person chose, while the agent is given the prepared one.
    for (const { original } of attachments) approvals.noteFile(chat, original);
    const { inline, large } = await splitBySize(attachments);
    // Files too large to attach are named in the ending. That stands before the block of notes, so
    // the window does not hide it.
    const ending = tooLargeNote(large);
    // The chat keeps its old name when this fails.
    titles.nameAtOnce(chat, text).catch(() => {});

    await live.permissions();
    const agents = await live.agentSet();
    // An unknown or missing mode falls back to general instead of refusing the message.
    const chosen = isModeId(mode) ? mode : 'general';
    // What the checks get to see: the text with its ending but without notes, and the paths of all
    // files, the large ones included.
    const sent: SentPrompt = {
      chat,
      text: text + ending,
      folder,
      files: attachments.map(({ path }) => path),
      mode: chosen,
      model: isModelId(model) ? model : null,
      ...(brand && { brand }),
    };
    // A part that has nothing to say answers an empty string, which noteBlock leaves out. The
    // entries run from top to bottom, one after the other, and some change what is remembered of
    // the chat, so the list may be built only once for each message.
    const notes = [
      // One agent has the rules in its own instructions; a team gets them with each message.
      agents === null ? '' : RULE_BOOK,
      noteLanguage(chat, text),
      quoteNote(quote),
      await designStyle(chat, style),
      paragraph(MODE_TABLE[chosen], abilitiesOf(state)),
      planNote(await plans.of(chat).catch(() => [])),
      await connectorsNote(chat, folder, text),
      (await checks?.prepare?.(sent)) ?? '',
      namesProduct(text) ? await service.productFacts() : '',
    ];

    // Decided last: a turn may have begun or ended meanwhile.
    const joins = turnEnds.join(chat) || now;
    // Only a busy chat makes a message wait, and only if it neither joins the turn nor was sent
    // with "now". An idle chat therefore gets "steer" as well. Nothing is awaited between here and
    // the call, so the decision cannot grow old.
    const waits = state.busy.has(chat) && !joins;
    checks?.prompted?.(sent, !waits);
    const attached = inline.map(({ uri, name }: Attachment) => ({ uri, name }));
    // Not caught, unlike many steps above: a message that the engine did not take must not be
    // reported as accepted.
    await calls.call('POST', sessionPath(chat, '/prompt'), {
      timeoutMs: PROMPT_TIMEOUT_MS,
      body: { text: withNotes(text, ending, notes), ...(attached.length && { files: attached }), delivery: waits ? 'queue' : 'steer', agentSet: agents },
    });
    // Stop was pressed while the message was on its way. When this fails, the person still sees the chat work and can stop it.
    if (stoppedSince()) await stopping.stop(chat).catch(() => {});
    return { accepted: true };
  }

  return async (chat, input) => {
    checkId(chat);
    // Files alone are enough; spaces alone are not.
    if (typeof input.text !== 'string' || (!input.text.trim() && !input.files?.length)) throw refuse('Write a message first.');
    // Taken before the first wait, so that a stop pressed during the long preparation is noticed
    // too.
    const stoppedSince = stopping.watch(chat);
    return steady(() => send(chat, input, stoppedSince));
  };
}
