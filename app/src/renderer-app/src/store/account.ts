/** Signing in and out. Either way, nothing of the previous account stays in the window. */
import type { DeviceLoginStart, DeviceLoginUpdate } from '@agent-vantle/contract';
import { hostErrorText } from '../host-errors';
import { t } from '../i18n';
import type { AccountActions } from './actions';
import type { Drafts } from './drafts';
import { withoutChat } from './entries';
import type { Page } from './page';
import type { Refreshes } from './refreshes';

/**
 * Moves the window from one account to the next, by device-code sign-in or by sign-out. The
 * `signIn` state carries the progress: starting, waiting with a code, then approved or error, and
 * idle after a cancel or a sign-out. Starting only shows the code; the outcome comes later through
 * `onDeviceLogin`. Approval and sign-out both end in `resetForAccount`, and unsent words are put
 * aside before it unless the person asked for their data to be removed.
 */
export type Account = ReturnType<typeof createAccount>;

export function createAccount(page: Page, refreshes: Refreshes, drafts: Drafts) {
  const { getState, setState, ask, toast, fail } = page;

  // The busy chats are read from the page's state, so they have to be collected and aborted before
  // `startAfresh`. The chat list is read last, into the fresh state.
  async function resetForAccount(): Promise<void> {
    const working = Object.entries(getState().chats).flatMap(([chatId, { busy }]) => (busy ? [chatId] : []));
    // A rejected abort is swallowed, so one chat that can't be stopped doesn't keep the others
    // running or block the reset.
    for (const chatId of working) await ask((engine) => engine.abort(chatId)).catch(() => undefined); // its end is not waited for
    refreshes.stopApp();
    page.startAfresh();
    // Those of no chat yet have no owner.
    setState(({ pageNotes }) => ({ pageNotes: withoutChat(pageNotes, '') }));
    await refreshes.refreshSessions();
  }

  function showWaiting({ userCode, verifyUrl }: { userCode: string; verifyUrl: string }): void {
    setState({ signIn: { phase: 'waiting', code: userCode, url: verifyUrl } });
  }

  const signInFailed = (sentence: string) => setState({ signIn: { phase: 'error', error: hostErrorText(sentence) } });

  async function onDeviceLogin(update: DeviceLoginUpdate | undefined): Promise<void> {
    if (!update) return;
    if (update.status !== 'approved') {
      // Only an `error` update that carries text shows its own sentence. Other unapproved
      // outcomes, and an error with empty text, get the general one.
      signInFailed((update.status === 'error' && update.error) || t('Sign-in did not finish. Try again.'));
      return;
    }
    setState({ signIn: { phase: 'approved' }, action: null });
    drafts.keepUnsent();
    // The sign-in screen stays until nothing of the account before is left behind it.
    await Promise.all([resetForAccount().then(refreshes.refreshAccount), refreshes.refreshModels(true)]);
  }

  const actions: AccountActions = {
    async startSignIn() {
      setState({ signIn: { phase: 'starting' } });
      const otherwise = t('Sign-in did not start. Check your connection and try again.');
      // A rejected call is turned into the same shape as a refused answer, so the check below
      // handles both. An error without a message falls through to `otherwise`.
      const answer = await page
        .host()
        .deviceLoginStart()
        .catch((error): DeviceLoginStart => ({ ok: false, error: error?.message }));
      if (answer.ok) showWaiting(answer);
      else signInFailed(answer.error || otherwise);
    },
    async cancelSignIn() {
      await refreshes.quietly(async () => void (await page.host().deviceLoginCancel()));
      setState({ signIn: { phase: 'idle' } });
    },
    async signOut(options) {
      const result = await page
        .host()
        .accountSignOut(options)
        .catch((error) => ({ ok: false, error: error?.message, chatsKept: 0 }));
      if (!result?.ok) {
        // The key is still on this computer, so the window must not say otherwise.
        fail({ message: result?.error });
        return;
      }
      // With `removeData` the notes and proposals of all chats go; without it the unsent words are
      // kept before the reset.
      if (options?.removeData) setState({ pageNotes: {}, proposals: {} });
      else drafts.keepUnsent();
      refreshes.showAccount({ signedIn: false } as never);
      setState({ signIn: { phase: 'idle' } });
      await resetForAccount();
      // The count goes before the error text: 2 kept chats are reported even if an error came
      // along, and 0 lets the error be shown.
      if (result.chatsKept) toast(t('{n} chats could not be deleted from this computer.', { n: result.chatsKept }));
      else if (result.error) toast(t(result.error));
    },
  };

  return { ...actions, onDeviceLogin };
}
