/** An account problem and the one step that resolves it. It stands after the conversation's rows. */
import type { AccountAction as ActionKind } from '@agent-vantle/contract';
import { ActionCard, type CardAction, type IconName } from '@agent-vantle/ui';
import { host, LINKS } from '../../bridge';
import { hostErrorText } from '../../host-errors';
import { t } from '../../i18n';
import { type AccountAction, compact, getState, pickModel, setState, startSignIn, useStore } from '../../store';

interface Wording {
  icon: IconName;
  tone: 'warn' | 'info' | 'danger';
  title: string;
  message: string;
  primary?: CardAction;
  /** "Dismiss" unless given. */
  secondary?: CardAction;
}

/**
 * `AccountActionCard` renders nothing for a null action, so clearing it in the store is all it
 * takes to remove the card.
 */
const close = () => setState({ action: null });
/**
 * Unlike `act`, this leaves the card up, so the problem still shows when the person comes back
 * from the browser.
 */
const browse = (label: string, address: string): CardAction => ({ label, onClick: () => void host().openExternal(address) });

function act(label: string, effect: () => unknown): CardAction {
  return {
    label,
    onClick() {
      // The effect is started but not awaited, so the card goes at once, however long the work
      // takes. An effect that throws before its first await keeps the card, because `close` is
      // then not reached.
      void effect();
      close();
    },
  };
}

function compactFullChat({ sessionId }: AccountAction): void {
  // The card shows in every chat, but only the one that raised it is too large.
  const chatId = sessionId ?? getState().activeId;
  // With neither a chat that raised the problem nor an open one, nothing is compacted, though the
  // card still closes through `act`.
  if (chatId) void compact(chatId);
}

/**
 * The entries are functions so that `t` runs when the card is drawn, not when the module loads,
 * and so that they can read the action. A kind without an entry is allowed: `AccountActionCard`
 * has a general wording for it.
 */
const wordings: { [K in ActionKind]?: (action: AccountAction) => Wording } = {
  billing: () => ({
    icon: 'gauge',
    tone: 'warn',
    title: t('Your allowance is used up'),
    message: t('Top up or upgrade to keep going. Your conversation is saved and continues where it stopped.'),
    primary: browse(t('Top up'), LINKS.billing),
  }),
  // Null is how `pickModel` is told to use Automatic. The chat that raised the problem is passed
  // along, as it need not be the open one.
  upgrade: ({ sessionId }) => ({
    icon: 'lock',
    tone: 'info',
    title: t('This model is not in your plan'),
    message: t('Switch to Automatic, or upgrade to use this model.'),
    primary: act(t('Use Automatic'), () => pickModel(null, sessionId)),
    secondary: browse(t('See plans'), LINKS.plans),
  }),
  consent: () => ({
    icon: 'shield',
    tone: 'info',
    title: t('Approve premium use'),
    message: t('This task needs a premium model. Approve premium use in your account, then send your message again.'),
    primary: browse(t('Review in your browser'), LINKS.dashboard),
  }),
  'sign-in': () => ({
    icon: 'user',
    tone: 'danger',
    title: t('Sign in again'),
    message: t('Your sign-in has expired. Sign in to keep working.'),
    primary: act(t('Sign in'), startSignIn),
  }),
  support: ({ message }) => ({
    icon: 'help',
    tone: 'danger',
    title: t('Your account needs attention'),
    message: hostErrorText(message),
    primary: browse(t('Contact support'), LINKS.support),
  }),
  compact: (action) => ({
    icon: 'compress',
    tone: 'warn',
    title: t('This conversation is too large'),
    message: t('Compact it to keep going. A summary replaces the oldest messages.'),
    primary: act(t('Compact now'), () => compactFullChat(action)),
  }),
};

export function AccountActionCard() {
  const action = useStore((state) => state.action);
  if (!action) return null;
  const wording = wordings[action.action]?.(action) ?? {
    icon: 'gauge' as const,
    tone: 'warn' as const,
    title: t('Your account needs attention'),
    message: hostErrorText(action.message),
  };
  // The spread comes last so that a wording's own `secondary` replaces "Dismiss": the upgrade card
  // shows "See plans" there. Wordings without one must leave the key out, since a key set to
  // undefined would also overwrite the default.
  return <ActionCard secondary={{ label: t('Dismiss'), onClick: close }} {...wording} />;
}
