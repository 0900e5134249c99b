/** Signing in and out, and what the window knows of the account. */

import type { AccountStatus, DeviceLoginUpdate, Session, SignOutResult } from '@agent-vantle/contract';
import { messageOf } from '@agent-vantle/contract/reading';
import type { Account } from './account';
import type { DeviceLogin } from './device-login';
import type { Parts } from './subsystem';
import type { EngineHost } from './vantle/host/options';
import { settingsView } from './vantle/settings-view';

type AccountParts = Pick<Parts, 'requests' | 'config' | 'runtime' | 'shell' | 'showWindow' | 'site' | 'log'> & {
  account: Account;
  deviceLogin: DeviceLogin;
  /** Another account, or none, is signed in now. */
  accountChanged: () => void;
};

export function installAccountChannels({ requests, config, runtime, shell, showWindow, site, log, account, deviceLogin, accountChanged }: AccountParts): void {
  const { handle, push } = requests;

  /** Who signs in or out may get another default model, which window and engine must not learn of by chance. */
  function takeUpAccount(): void {
    const settings = settingsView(config.read());
    runtime.configure({ model: settings.model });
    push('vantle:event', { type: 'settings.updated', at: Date.now(), data: settings });
    accountChanged();
  }

  const onLogin = (update: DeviceLoginUpdate) => {
    push('device:update', update);
    if (update.status === 'approved') takeUpAccount();
    // The person has just answered on a page elsewhere, and goes on here.
    if (update.status === 'approved' || update.status === 'denied') showWindow();
  };
  handle(
    'device:start',
    () => deviceLogin.start(onLogin),
    (error) => ({ ok: false as const, error: messageOf(error) }),
  );
  handle('device:cancel', () => ({ ok: true, cancelled: deviceLogin.cancel() }));
  handle('device:current', () => deviceLogin.attach(onLogin));

  /** The account's rollout flags reach the engine only from a fresh answer or a signed-out account. */
  function mirrorFeature(status: AccountStatus, feature: string, key: 'vantleWorkRouting' | 'vantleVideoInput', setting: 'workRouting' | 'videoInput'): void {
    const on = status.features.includes(feature);
    if ((status.signedIn && !status.fetchedAt) || on === (config.read()[key] === true)) return;
    config.write({ [key]: on });
    runtime.configure({ [setting]: on });
  }
  handle('account:known', () => account.known());
  handle('account:status', async () => {
    const status = await account.status();
    try {
      mirrorFeature(status, 'work_type_routing', 'vantleWorkRouting', 'workRouting');
      mirrorFeature(status, 'video_input', 'vantleVideoInput', 'videoInput');
    } catch (error) {
      // A full disk signs nobody out; the next status tries again.
      log(`Engine settings: ${messageOf(error)}`);
    }
    return status;
  });

  /** Deletes this account's chats here; the answer names what is left of them. */
  async function removeChats(host: EngineHost | null): Promise<Pick<SignOutResult, 'chatsKept' | 'error'>> {
    let removed = 0;
    const remove = async ({ id }: Session) => {
      await runtime.deleteChat(id);
      removed += 1;
    };
    try {
      if (!host) throw new Error('the engine is not running');
      // A list holds only so many chats: it is asked for until a round removes none.
      for (;;) {
        const before = removed;
        const chats = await host.sessions.list();
        await Promise.allSettled(chats.map(remove));
        if (removed === before) return chats.length > 0 ? { chatsKept: chats.length } : {};
      }
    } catch (error) {
      log(`sign-out: removing chats failed: ${messageOf(error)}`);
      return { error: 'The chats of this account could not be deleted from this computer.' };
    } finally {
      log(`sign-out: removed ${removed} chat(s) of this account from this computer`);
    }
  }
  handle(
    'account:signOut',
    async ({ removeData }) => {
      const left = removeData ? await removeChats(runtime.host) : {};
      deviceLogin.cancel();
      const answer = account.signOut();
      takeUpAccount();
      return { ...answer, ...left };
    },
    (error) => ({ ok: false, error: messageOf(error) }),
  );
  handle('account:linkGithub', async () => {
    await shell.openExternal(`${site}/dashboard/connections`);
    return { ok: true };
  });
}
