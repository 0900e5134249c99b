/** The one road from the composer to the engine. The composer never waits: a message shows at once, then finds its way. */
import type { ToolPart } from '@agent-vantle/contract';
import { NOT_FIXED } from '../health';
import { t } from '../i18n';
import { type LiveMessage, PENDING } from '../thread/live';
import { isHarnessNote } from '../thread/person-text';
import type { SendingActions, SendOptions } from './actions';
import { type Cards, isImageApproval } from './cards';
import type { Choices } from './choices';
import type { Drafts } from './drafts';
import type { Folders } from './folders';
import type { HealthReports } from './health-reports';
import type { Page } from './page';
import type { AttachedFile, FolderChoiceAnswer, OfflineMessage, QueuedMessage, Quote, UnderwayMessage } from './state';
import { latestTokens } from './tokens';
import type { Turns } from './turns';
import { typedDecision } from './typed-answers';

const LONGEST_QUOTE = 1_000;
/** The engine takes no more at once. Messages that waited for it together are one. */
const LONGEST_PROMPT = 400_000;
const MOST_FILES = 20;
const TOPIC_CHECK_MS = 1_500;
const TOPIC_CHECK_FROM_TOKENS = 30_000;
const SHORTEST_TOPIC = 8;
const LONGEST_NAME = 60;

const REFUSED_WITH_WORDS = 'The person denied this step. Their own message says what they want instead: do that.';

/** A message with the place it was written for. */
export interface Outgoing {
  /** Null starts a new chat in `folder`. */
  chatId: string | null;
  folder?: string | null;
  text: string;
  files: AttachedFile[];
  quote?: Quote;
  /** Where a new chat works, when the person has said so already. */
  place?: FolderChoiceAnswer;
}

export interface Delivery {
  now?: boolean;
  /** Hold the message when a long chat turns to a new subject. */
  topic?: boolean;
}

/** What became of a message. A failed one names the chat that it now belongs to; its words are the caller's to keep. */
export type Delivered = { sent: true } | { sent: false; chatId: string | null; error?: unknown };

export interface SendingParts {
  turns: Turns;
  cards: Cards;
  choices: Choices;
  folders: Folders;
  drafts: Drafts;
  health: HealthReports;
}

export type Sending = ReturnType<typeof createSending>;

export function withQuote(text: string, quote?: Quote | null): string {
  const passage = quote?.text.trim().slice(0, LONGEST_QUOTE);
  if (!passage) return text;
  return `${passage.replace(/^/gm, '> ')}\n\n${text}`;
}

export function createSending(page: Page, { turns, cards, choices, folders, drafts, health }: SendingParts) {
  const { getState, setState, setChat, ask, toast, fail } = page;
  let lastBubble = 0;

  /** Shows the message in its chat; settle with whether the engine took it. */
  function show(chatId: string, text: string, files: AttachedFile[]): (accepted: boolean) => void {
    lastBubble = Math.max(Date.now(), lastBubble + 1);
    const id = `${PENDING}${lastBubble}`;
    const after = page.chat(chatId).messages.findLast((message) => message.role === 'user' && !isHarnessNote(message.text))?.id;
    const bubble: LiveMessage = { id, role: 'user', text, files, parts: [], streaming: false, createdAt: lastBubble, ...(after ? { after } : {}) };
    const settle = turns.sending(chatId);
    setChat(chatId, ({ live }) => ({ live: [...live, bubble], error: null, checking: false }));
    return (accepted) => {
      settle(accepted);
      if (!accepted) setChat(chatId, ({ live }) => ({ live: live.filter((message) => message.id !== id) }));
    };
  }

  async function isNewTopic(chatId: string, text: string): Promise<boolean> {
    const { messages: history, topicSkip } = page.chat(chatId);
    if (topicSkip || text.trim().length < SHORTEST_TOPIC || (latestTokens(history)?.used ?? 0) < TOPIC_CHECK_FROM_TOKENS) return false;
    const recent = history.flatMap((message) => (message.role === 'user' && message.text && !isHarnessNote(message.text) ? [message.text] : [])).slice(-6);
    const title = getState().sessions.find((session) => session.id === chatId)?.title ?? '';
    const late = new Promise<boolean>((resolve) => setTimeout(resolve, TOPIC_CHECK_MS, false));
    const answer = ask((engine) => engine.topicCheck({ title, recent, request: text })).catch(() => false);
    return (await Promise.race([answer, late])) === true;
  }

  async function choosePlace(folder: string, text: string): Promise<FolderChoiceAnswer | null> {
    const placement = folders.savedPlacement();
    return placement ? { directory: folder, placement } : folders.askFolder(folder, text);
  }

  /** A new chat takes over what was picked on the new-chat screen. Null when the person cancelled the folder question. */
  async function createChat(message: Outgoing & { folder: string }, model: string | null): Promise<string | null> {
    const place = message.place ?? (await choosePlace(message.folder, message.text));
    if (!place) return null;
    const session = await ask((engine) => engine.createSession({ ...place, name: message.text.slice(0, 200), ...(model ? { model } : {}) }));
    choices.rememberChatModel(session.id, model);
    if (cards.acceptAllFor(null)) {
      cards.setAcceptAll(session.id, true);
      cards.setAcceptAll(null, false);
    }
    const { designStyle } = getState();
    setState((state) => ({
      sessions: [session, ...state.sessions.filter(({ id }) => id !== session.id)],
      // Who is in another chat by now stays there.
      ...(state.activeId === null ? { activeId: session.id } : {}),
      designStyle: null,
      // The list that has the new chat.
      showArchived: false,
    }));
    setChat(session.id, { loaded: true, designStyle });
    return session.id;
  }

  async function prompt(chatId: string, { text, files, quote }: Outgoing, now: boolean): Promise<void> {
    if (text.length > LONGEST_PROMPT) throw new Error(t('This is too much text for one message. Save it as a file and attach it.'));
    if (files.length > MOST_FILES) throw new Error(t('Attach up to {n} files per message.', { n: MOST_FILES }));
    const routed = choices.workRouted(getState().account);
    const mode = routed ? 'auto' : choices.workModeFor(chatId);
    if (!routed) choices.rememberMode(chatId, mode);
    const model = choices.chatModelFor(chatId);
    const { designStyle } = page.chat(chatId);
    await ask((engine) =>
      engine.prompt({
        id: chatId,
        text,
        files,
        acceptAll: cards.acceptAllFor(chatId),
        ...(model ? { model } : {}),
        ...(mode === 'auto' ? {} : { mode }),
        ...(designStyle ? { designStyle } : {}),
        ...(now ? { now } : {}),
        ...(quote ? { quote: { messageId: quote.messageId.split(':')[0]!, start: quote.start, end: quote.end } } : {}),
      }),
    );
  }

  /** The passage is put in front again when the person sends: it still is the chat's quote. */
  const withoutQuote = (text: string, quote?: Quote) => {
    const passage = withQuote('', quote);
    return quote && getState().quote === quote && text.startsWith(passage) ? text.slice(passage.length) : text;
  };

  /** A page that ends meanwhile leaves the words to the next one. */
  async function keeping<T>(kept: UnderwayMessage, run: () => Promise<T>): Promise<T> {
    setState(({ underway }) => ({ underway: [...underway, kept] }));
    try {
      return await run();
    } finally {
      setState(({ underway }) => ({ underway: underway.filter((other) => other !== kept) }));
    }
  }

  /** Takes a message to the engine, without questions about cards or queues. */
  function deliver(message: Outgoing, delivery: Delivery = {}): Promise<Delivered> {
    const { chatId, text, files, quote } = message;
    return keeping({ chatId, text: withoutQuote(text, quote), files }, () => carry(message, delivery));
  }

  async function carry(message: Outgoing, { now = false, topic = false }: Delivery): Promise<Delivered> {
    let { chatId } = message;
    let settle = chatId ? show(chatId, message.text, message.files) : undefined;
    try {
      if (chatId && topic && (await isNewTopic(chatId, message.text))) {
        settle?.(false);
        const held = getState().topicHold;
        if (held) drafts.putBack(held.sessionId, held.text, held.files);
        setState({ topicHold: { sessionId: chatId, text: message.text, files: message.files, quote: message.quote ?? null } });
        return { sent: true };
      }
      if (!chatId) {
        const folder = message.folder ?? getState().folder;
        if (!folder) {
          toast(t('Choose a project folder first.'));
          return { sent: false, chatId };
        }
        chatId = await createChat({ ...message, folder }, choices.chatModelFor(null));
        if (!chatId) return { sent: false, chatId };
        settle = show(chatId, message.text, message.files);
      }
      await prompt(chatId, message, now);
      settle?.(true);
      return { sent: true };
    } catch (error) {
      settle?.(false);
      const name = message.text.trim().split('\n')[0]!.slice(0, LONGEST_NAME);
      // A new chat gets its name with its first message; this one keeps the words, so it goes by them.
      if (chatId && !message.chatId && name) void ask((engine) => engine.renameSession(chatId!, name)).catch(() => undefined);
      return { sent: false, chatId, error };
    }
  }

  function enqueue(chatId: string, text: string, files: AttachedFile[], quote?: Quote): void {
    const id = `q-${Date.now()}-${Math.random().toString(36).slice(2, 6).padEnd(4, '0')}`;
    const item: QueuedMessage = { id, text, files, ...(quote ? { quote } : {}) };
    setChat(chatId, ({ sendQueue }) => ({ sendQueue: [...sendQueue, item] }));
  }

  /** One message waits for each place; a second one for the same place is joined to it. */
  function keepUntilReady(message: OfflineMessage): void {
    setState(({ queued }) => {
      const same = queued.findIndex((other) => other.sessionId === message.sessionId && other.folder === message.folder);
      if (same < 0) return { queued: [...queued, message] };
      const earlier = queued[same]!;
      return { queued: queued.with(same, { ...earlier, text: `${earlier.text}\n\n${message.text}`, files: [...earlier.files, ...message.files] }) };
    });
  }

  function descriptionOf(chatId: string, toolCallId: string | undefined): string {
    const { live, messages } = page.chat(chatId);
    const parts = [...live, ...messages].flatMap((message) => message.parts);
    const part = parts.find(
      (candidate): candidate is ToolPart => candidate.kind === 'tool' && (toolCallId ? candidate.id === toolCallId : candidate.tool.endsWith('media_generate')),
    );
    return typeof part?.input.prompt === 'string' ? part.input.prompt : '';
  }

  /** What the person says beside their "no" is a message like any other. It goes first: the agent acts on the refusal at once. */
  async function refuse(chatId: string, requestId: string, text: string | undefined): Promise<void> {
    const result = text ? await deliver({ chatId, text, files: [] }, { now: true }) : undefined;
    if (result && !result.sent) {
      if (result.error) fail(result.error);
      drafts.putBack(chatId, text!, []);
    }
    await cards.replyApproval(chatId, requestId, 'reject', result?.sent ? REFUSED_WITH_WORDS : undefined);
  }

  const typedAnswer: SendingActions['typedAnswer'] = (chatId, text) => {
    const { approvals, questions } = page.chat(chatId);
    if (approvals.length + questions.length !== 1) return false;
    const [approval] = approvals;
    if (approval) {
      const aboutPicture = isImageApproval(approval);
      const decision = typedDecision(text, aboutPicture);
      // A "yes" on its way while the card appears was meant for something else. A "no" does no harm.
      if (!decision || (decision.kind !== 'no' && cards.isUnseen(approval.requestId))) return false;
      if (decision.kind === 'search') {
        const description = descriptionOf(chatId, approval.toolCallId);
        void cards.chooseImage(chatId, approval.requestId, 'search', description, description);
      } else if (decision.kind === 'yes') void cards.replyApproval(chatId, approval.requestId, 'once');
      else void refuse(chatId, approval.requestId, decision.message);
      return true;
    }
    const card = questions[0]!;
    const wanted = text.trim().toLowerCase();
    const option = card.questions.length === 1 && wanted ? card.questions[0]!.options.find(({ label }) => label.trim().toLowerCase() === wanted) : undefined;
    if (option) void cards.answerQuestion(chatId, card.questionId, [[option.label]]);
    return option !== undefined;
  };

  async function send(text: string, files: AttachedFile[] = [], { now, quote, skipTopic, restores }: SendOptions = {}): Promise<boolean | null> {
    const { health: engine, activeId: chatId, folder } = getState();
    if (!chatId && !folder) {
      toast(t('Choose a project folder first.'));
      if (!restores?.()) drafts.putBack(null, text, files);
      return null;
    }
    let place: FolderChoiceAnswer | undefined;
    const isFirst = !chatId && !getState().queued.some((other) => other.sessionId === null && other.folder === folder);
    if (engine.state !== 'ready' && folder && isFirst) {
      // The engine starts meanwhile.
      const chosen = await keeping({ chatId, text, files }, () => choosePlace(folder, text));
      if (!chosen) {
        if (!restores?.()) drafts.putBack(null, text, files);
        return null;
      }
      place = chosen;
    }
    if (getState().health.state !== 'ready') {
      keepUntilReady({ sessionId: chatId, text, files, ...(chatId || !folder ? {} : { folder }), ...(quote ? { quote } : {}), ...(place ? { place } : {}) });
      return true;
    }
    if (chatId) {
      setChat(chatId, { undone: null });
      if (NOT_FIXED.test(text) && page.chat(chatId).messages.some((message) => message.role === 'assistant')) health.report(chatId, ['user_says_not_fixed']);
      if (files.length === 0 && typedAnswer(chatId, text)) return true;
      const { busy, checking, sendQueue } = page.chat(chatId);
      if (turns.isHeld(chatId) || (busy && !now && (!checking || sendQueue.length > 0))) {
        enqueue(chatId, text, files, quote);
        return true;
      }
    }
    const result = await deliver({ chatId, folder, text, files, ...(quote ? { quote } : {}), ...(place ? { place } : {}) }, { now, topic: !skipTopic });
    if (result.sent) return true;
    if (result.error) fail(result.error);
    if (!restores?.()) drafts.putBack(result.chatId, withoutQuote(text, quote), files);
    return result.error ? false : null;
  }

  const actions: SendingActions = {
    send,
    withQuote,
    typedAnswer,
    replyTo(quote) {
      const { activeId } = getState();
      setState({ quote: { ...quote, text: quote.text.slice(0, LONGEST_QUOTE), ...(activeId ? { sessionId: activeId } : {}) } });
      requestAnimationFrame(() => document.getElementById('av-prompt')?.focus());
    },
  };

  return { ...actions, deliver, enqueue, keeping };
}
