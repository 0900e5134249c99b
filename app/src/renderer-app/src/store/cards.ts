/** Answers to the cards that wait for the person: approvals, image choices, questions; and Accept all. */
import { connectorFor } from '../connectors';
import type { CardActions } from './actions';
import type { Chats } from './chats';
import { type Page, withChat, withoutChat } from './page';

const ACCEPT_ALL = 'av-accept-all';
const NEXT_CHAT = 'new';
const PRE_APPROVAL_MS = 60_000;
const LONGEST_DESCRIPTION = 2_000;

/** Anywhere in an action's name, also inside longer words: rather one card too many. */
export const SENSITIVE_ACTION = /delete|remove|send|publish|post|pay|purchase|charge|refund|transfer|destroy|drop/i;

export const isImageApproval: CardActions['isImageApproval'] = ({ action }) => /(?:^|_)media_generate$/.test(action);

export type Cards = ReturnType<typeof createCards>;

export function createCards(page: Page, chats: Chats, connectors: readonly { id: string }[]) {
  const { getState, setState, ask, fail, saved } = page;
  const approvedConnectors = new Map<string, Set<string>>();
  const imagePreApproval = new Map<string, number>();

  const withoutApproval = (chatId: string, requestId: string) =>
    setState((state) => ({
      approvals: withChat(
        state.approvals,
        chatId,
        (state.approvals[chatId] ?? []).filter((card) => card.requestId !== requestId),
      ),
    }));

  const replyApproval: CardActions['replyApproval'] = async (chatId, requestId, decision, message, scope) => {
    const card = getState().approvals[chatId]?.find((approval) => approval.requestId === requestId);
    const connector = card && connectorFor(card.action, connectors)?.id;
    if (connector && decision !== 'reject') approvedConnectors.set(chatId, new Set([...(approvedConnectors.get(chatId) ?? []), connector]));
    withoutApproval(chatId, requestId);
    try {
      await ask((engine) => engine.reply(chatId, requestId, decision, message, scope));
    } catch (error) {
      fail(error);
      await chats.loadPending(chatId);
    }
  };

  const withoutQuestion = (chatId: string, questionId: string) => ({
    questions: withChat(
      getState().questions,
      chatId,
      (getState().questions[chatId] ?? []).filter((card) => card.questionId !== questionId),
    ),
  });

  const actions: CardActions = {
    replyApproval,
    isImageApproval,
    async chooseImage(chatId, requestId, choice, description, agentDescription) {
      const wanted = description.trim().slice(0, LONGEST_DESCRIPTION);
      if (choice === 'search') {
        const message = `The person chose to search the licensed photo library instead of generating an image. Call media_search now for: "${wanted}", then media_pick the best result. Do not call media_generate for this request. Reply in the person's language.`;
        return replyApproval(chatId, requestId, 'reject', message);
      }
      if (wanted === agentDescription.trim().slice(0, LONGEST_DESCRIPTION)) return replyApproval(chatId, requestId, 'once');
      imagePreApproval.set(chatId, Date.now() + PRE_APPROVAL_MS);
      const message = `The person chose to generate the image with AI and edited the description. Call media_generate again now with exactly this description as the prompt: "${wanted}". It is already approved. Reply in the person's language.`;
      return replyApproval(chatId, requestId, 'reject', message);
    },
    async answerQuestion(chatId, questionId, answers) {
      const card = getState().questions[chatId]?.find((question) => question.questionId === questionId);
      const words = answers
        .map((list) => list.join(', '))
        .filter(Boolean)
        .join('; ');
      const key = card?.toolCallId ?? card?.questions[0]?.question;
      setState((state) => ({
        ...withoutQuestion(chatId, questionId),
        ...(key && words && card?.questions.length ? { answers: { ...state.answers, [key]: words } } : {}),
      }));
      try {
        await ask((engine) => engine.answer(chatId, questionId, answers));
      } catch (error) {
        fail(error);
        await chats.loadPending(chatId);
      }
    },
    async dismissQuestion(chatId, questionId) {
      setState(withoutQuestion(chatId, questionId));
      try {
        await ask((engine) => engine.dismissQuestion(chatId, questionId));
      } catch (error) {
        fail(error);
        await chats.loadPending(chatId);
      }
    },
    setAcceptAll(chatId, on) {
      const key = chatId ?? NEXT_CHAT;
      const others = withoutChat(saved.readRecord<true>(ACCEPT_ALL), key);
      saved.write(ACCEPT_ALL, on ? { ...others, [key]: true } : others);
      // The running task follows too. When the host is away, the next prompt carries the choice.
      if (chatId) void ask((engine) => engine.setAcceptAll(chatId, on)).catch(() => undefined);
      setState({ workModeNonce: Date.now() });
    },
    acceptAllFor: (chatId) => saved.readRecord<true>(ACCEPT_ALL)[chatId ?? NEXT_CHAT] === true,
  };

  return {
    ...actions,
    /** Whether the person has already allowed what a new request asks for. */
    isAllowedAlready(chatId: string, action: string): boolean {
      if (isImageApproval({ action })) {
        const deadline = imagePreApproval.get(chatId);
        imagePreApproval.delete(chatId);
        if (deadline !== undefined && deadline > Date.now()) return true;
      }
      const connector = connectorFor(action, connectors);
      return connector !== undefined && !SENSITIVE_ACTION.test(action) && (approvedConnectors.get(chatId)?.has(connector.id) ?? false);
    },
    forgetAllowed(): void {
      approvedConnectors.clear();
      imagePreApproval.clear();
    },
  };
}
