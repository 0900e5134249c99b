/** Answers to the cards that wait for the person: approvals, image choices, questions; and Accept all. */
import { UNSEEN_MS } from '@agent-vantle/ui/seen-first';
import { isTrue, recordOf, savedValue } from '../saved-value';
import type { CardActions } from './actions';
import type { Chats } from './chats';
import { without } from './entries';
import type { Page } from './page';

/**
 * Takes the person's answers to waiting cards and passes them to the engine. A card leaves the
 * page before the engine is asked; if that fails, the error is shown and `loadPending` reads again
 * what still waits. An edited image description is sent as a rejection with instructions, and a
 * short-lived note lets the agent's next image request through. Accept all is saved per chat, with
 * this key standing for the chat that doesn't exist yet.
 */
const NEXT_CHAT = 'new';
const PRE_APPROVAL_MS = 60_000;
const LONGEST_DESCRIPTION = 2_000;

/**
 * Matches `media_generate` alone or behind a prefix ending in an underscore, such as
 * `x_media_generate`, but not `media_generate_2`.
 */
export const isImageApproval: CardActions['isImageApproval'] = ({ action }) => /(?:^|_)media_generate$/.test(action);

export type Cards = ReturnType<typeof createCards>;

export function createCards(page: Page, chats: Chats) {
  const { setState, setChat, ask, fail } = page;
  const acceptAll = savedValue('av-accept-all', recordOf(isTrue));
  // Holds for each chat the time, in milliseconds, until which one image request counts as
  // approved.
  const imagePreApproval = page.notes<number>();
  /** The latest request, and when it came. */
  let latest = { requestId: '', at: 0 };
  page.onChatDeleted((chatId) => acceptAll.set(without(acceptAll.get(), chatId)));

  const withoutApproval = (chatId: string, requestId: string) =>
    setChat(chatId, ({ approvals }) => ({ approvals: approvals.filter((card) => card.requestId !== requestId) }));

  const replyApproval: CardActions['replyApproval'] = async (chatId, requestId, decision, message, scope) => {
    withoutApproval(chatId, requestId);
    try {
      await ask((engine) => engine.reply(chatId, requestId, decision, message, scope));
    } catch (error) {
      fail(error);
      await chats.loadPending(chatId);
    }
  };

  // Returns a patch and sets nothing itself, so that `answerQuestion` can remove the card and
  // record the answer in a single change.
  const withoutQuestion = (chatId: string, questionId: string) => ({
    questions: page.chat(chatId).questions.filter((card) => card.questionId !== questionId),
  });

  const actions: CardActions = {
    replyApproval,
    isImageApproval,
    // Searching rejects the request with a message that sends the agent to the photo library.
    // Generating approves it once if the description is unchanged. An edited description can't be
    // put into the waiting request, so that one is rejected and the agent is told to ask again
    // with the new words.
    async chooseImage(chatId, requestId, choice, description, agentDescription) {
      const wanted = description.trim().slice(0, LONGEST_DESCRIPTION);
      if (choice === 'search') {
        const message = `The person chose to search the licensed photo library instead of generating an image. Call media_search now for: "${wanted}", then media_pick the best result and save it with compose_image, as the person sees only files. Do not call media_generate for this request. Reply in the person's language.`;
        return replyApproval(chatId, requestId, 'reject', message);
      }
      // Both sides are trimmed and cut alike, so an untouched description of 2,500 characters
      // still counts as unchanged.
      if (wanted === agentDescription.trim().slice(0, LONGEST_DESCRIPTION)) return replyApproval(chatId, requestId, 'once');
      // Set before the reply goes out, because the agent's new request may follow at once.
      imagePreApproval.set(chatId, Date.now() + PRE_APPROVAL_MS);
      const message = `The person chose to generate the image with AI and edited the description. Call media_generate again now with exactly this description as the prompt: "${wanted}". It is already approved. Reply in the person's language.`;
      return replyApproval(chatId, requestId, 'reject', message);
    },
    async answerQuestion(chatId, questionId, answers) {
      // The card has to be found before the change below removes it, as its key and questions are
      // still needed.
      const card = page.chat(chatId).questions.find((question) => question.questionId === questionId);
      // Choices [Red, Blue], [] and [Large] become "Red, Blue; Large"; a question without an
      // answer leaves no gap.
      const words = answers
        .map((list) => list.join(', '))
        .filter(Boolean)
        .join('; ');
      const key = card?.toolCallId ?? card?.questions[0]?.question;
      setChat(chatId, (chat) => ({
        ...withoutQuestion(chatId, questionId),
        ...(key && words && card?.questions.length ? { answers: { ...chat.answers, [key]: words } } : {}),
      }));
      try {
        await ask((engine) => engine.answer(chatId, questionId, answers));
      } catch (error) {
        fail(error);
        await chats.loadPending(chatId);
      }
    },
    async dismissQuestion(chatId, questionId) {
      setChat(chatId, withoutQuestion(chatId, questionId));
      try {
        await ask((engine) => engine.dismissQuestion(chatId, questionId));
      } catch (error) {
        fail(error);
        await chats.loadPending(chatId);
      }
    },
    setAcceptAll(chatId, on) {
      const key = chatId ?? NEXT_CHAT;
      const others = without(acceptAll.get(), key);
      // Turning it off removes the key instead of storing false, so the record holds nothing but
      // true values.
      acceptAll.set(on ? { ...others, [key]: true } : others);
      // The running task follows too. When the host is away, the next prompt carries the choice.
      if (chatId) void ask((engine) => engine.setAcceptAll(chatId, on)).catch(() => undefined);
      // The choice is saved outside the page's state, which would not change by it; the new number
      // makes it change.
      setState({ workModeNonce: Date.now() });
    },
    acceptAllFor: (chatId) => acceptAll.get()[chatId ?? NEXT_CHAT] === true,
  };

  return {
    ...actions,
    cameNow(requestId: string): void {
      // Only the newest request is remembered, so an older one stops counting as unseen when
      // another arrives.
      latest = { requestId, at: Date.now() };
    },
    isUnseen: (requestId: string): boolean => latest.requestId === requestId && Date.now() - latest.at < UNSEEN_MS,
    /** Whether the person has already allowed the picture that a new request asks for, by describing it themselves. */
    isAllowedAlready(chatId: string, action: string): boolean {
      if (!isImageApproval({ action })) return false;
      const deadline = imagePreApproval.get(chatId);
      // Removed whether or not it has run out, so one edit allows at most one picture. A request
      // 40 seconds after the choice passes, one after 70 seconds does not, and a request for
      // something else leaves the note in place.
      imagePreApproval.delete(chatId);
      return deadline !== undefined && deadline > Date.now();
    },
  };
}
