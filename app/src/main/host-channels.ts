/** The shell's own requests: account, appearance, preferences, files and links. */
import { existsSync, mkdirSync, readFileSync, statSync } from 'node:fs';
import { basename, extname, isAbsolute, join, resolve } from 'node:path';
import type { AccountStatus, Appearance, DeviceLoginUpdate, Session, SignOutResult } from '@agent-vantle/contract';
import type { App, BrowserWindow, Dialog, OpenDialogOptions, Shell } from 'electron';
import type { Account } from './account';
import { createAttachments } from './attachments';
import type { Config } from './config';
import type { DeviceLogin } from './device-login';
import type { Notifications } from './notifications';
import { mayOpenExternally } from './policies/addresses';
import { isSafeToOpenExternally } from './policies/safe-open';
import { messageOf, type Requests, record, text } from './requests';
import { listSkills } from './skills';
import { skillsFolder } from './vantle/engine';
import { copyIntoProject, copyTo } from './vantle/files/copies';
import type { EngineHost } from './vantle/host/options';
import type { Runtime } from './vantle/runtime';

/**
 * The size is compared before the file is read, because the whole file is loaded into memory at
 * once. A file of exactly 67,108,864 bytes still passes.
 */
const THUMBNAIL_BYTES = 64 * 1024 * 1024;
/**
 * A box in pixels that both sides must fit into. Smaller pictures keep their size.
 */
const THUMBNAIL = { width: 480, height: 270 };
/**
 * Reading and setting the theme both look values up here: a stored value that is not in the list
 * reads as 'system', and a new one is refused without a write.
 */
const APPEARANCES: readonly Appearance[] = ['system', 'light', 'dark'];
const NOT_OPENED = 'That file type is not opened for safety.';

export interface HostChannelsOptions {
  requests: Requests;
  app: App;
  dialog: Dialog;
  shell: Shell;
  nativeImage: typeof import('electron').nativeImage;
  config: Config;
  account: Account;
  deviceLogin: DeviceLogin;
  notifications: Notifications;
  runtime: Runtime;
  getWindow: () => BrowserWindow | null;
  showWindow: () => void;
  openSettings: (section: string) => { ok: boolean };
  /**
   * Paths such as `/dashboard/connections` are appended directly, so it must not end in a slash.
   */
  site: string;
  externalOrigins: ReadonlySet<string>;
  engineTag: string;
  log: (text: string) => void;
}

export function installHostChannels(options: HostChannelsOptions): void {
  const { requests, app, dialog, shell, nativeImage, config, account, deviceLogin, notifications, runtime, getWindow, log } = options;
  const { handle, push } = requests;

  // --- account and sign-in
  const onLogin = (update: DeviceLoginUpdate) => {
    // Every update goes to the page, whatever its status. Only an approval also touches the
    // runtime, and the empty change passed there names no setting.
    push('device:update', update);
    if (update.status === 'approved') runtime.configure({});
    // The person has just answered on a page elsewhere, and goes on here.
    if (update.status === 'approved' || update.status === 'denied') options.showWindow();
  };
  handle(
    'device:start',
    { ok: false, error: 'Not available here.' },
    () => deviceLogin.start(onLogin),
    (error) => ({ ok: false as const, error: messageOf(error) }),
  );
  handle('device:cancel', { ok: false, cancelled: false }, () => ({ ok: true, cancelled: deviceLogin.cancel() }));
  // The same listener is passed as at the start, so a page that picks up a running sign-in gets
  // the same pushes and the same handling of an approval.
  handle('device:current', null, () => deviceLogin.attach(onLogin));

  /** The account's rollout flags reach the engine only from a fresh answer or a signed-out account. */
  function mirrorFeature(status: AccountStatus, feature: string, key: 'vantleWorkRouting' | 'vantleVideoInput', setting: 'workRouting' | 'videoInput'): void {
    const on = status.features.includes(feature);
    // Without `fetchedAt` a signed-in account's missing feature proves nothing. Stored true,
    // signed in, not fetched, no features: nothing changes. Stored true, signed out, no features:
    // `on` is false, differs from the stored value, and the setting is switched off. Equal values
    // end here too, so repeated status requests don't reconfigure the engine.
    if ((status.signedIn && !status.fetchedAt) || on === (config.read()[key] === true)) return;
    // The write comes first: if it throws, the engine is left alone and the stored value still
    // differs, which is what makes the next status try again.
    config.write({ [key]: on });
    runtime.configure({ [setting]: on });
  }
  handle('account:status', account.signedOut(), async () => {
    const status = await account.status();
    // Both flags share one try, so a failed first write also postpones the second. The status is
    // returned either way.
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
    // Counts over all rounds and stands outside the try, so the final log line has the number even
    // after a failure halfway.
    let removed = 0;
    const remove = async ({ id }: Session) => {
      // The engine goes first. If it rejects, the index keeps its entry and the chat is not
      // counted, so the index never loses a chat that the engine failed to delete.
      await host?.sessions.remove(id);
      runtime.index.remove(id);
      removed += 1;
    };
    try {
      if (!host) throw new Error('the engine is not running');
      // A list holds only so many chats: it is asked for until a round removes none.
      for (;;) {
        // Progress is measured by the counter, not by the length of the list. If 50 chats are
        // listed and 48 go, another round follows; if that lists 2 and removes none, the answer is
        // `chatsKept: 2`. An empty list also removes none and gives an empty answer. Chats that
        // can't be removed therefore can't keep the loop running.
        const before = removed;
        const chats = await host.sessions.list();
        // One failed removal must not stop the others. Rejections are dropped here and show only
        // as chats that remain.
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
    { ok: false },
    async (value) => {
      // Only a literal true deletes chats, and this happens before the account is signed out.
      // `removeChats` turns its own failures into fields of the answer, so a missing engine or a
      // failed list doesn't prevent the sign-out; its fields are laid over those of `signOut`.
      const left = record(value).removeData === true ? await removeChats(runtime.host) : {};
      deviceLogin.cancel();
      const answer = account.signOut();
      runtime.configure({});
      return { ...answer, ...left };
    },
    (error) => ({ ok: false, error: messageOf(error) }),
  );
  handle('account:linkGithub', { ok: false }, async () => {
    await shell.openExternal(`${options.site}/dashboard/connections`);
    return { ok: true };
  });

  // --- appearance, preferences, version
  handle('shell:themeGet', { appearance: 'system', sync: { state: 'off' } }, () => ({
    appearance: APPEARANCES.find((known) => known === config.read().appearance) ?? 'system',
    sync: { state: 'off' },
  }));
  handle('shell:themeSet', { ok: false }, (choice) => {
    const appearance = APPEARANCES.find((known) => known === record(choice).appearance);
    if (!appearance) return { ok: false, error: 'Unknown appearance.' };
    config.write({ appearance });
    return { ok: true };
  });
  handle('shell:prefsGet', { hideThinking: true, notifications: true, updateCheck: 'prompt' }, () => {
    // A setting that was never stored counts as switched on: only an explicit false, or 'never'
    // for updates, turns one off.
    const settings = config.read();
    return {
      hideThinking: settings.hideThinking !== false,
      notifications: settings.notifications !== false,
      updateCheck: settings.updateCheck === 'never' ? ('never' as const) : ('prompt' as const),
    };
  });
  handle('shell:prefsSet', { ok: false }, (value) => {
    const patch = record(value);
    // Each field is taken over only with a valid value, since spreading false adds nothing. `{
    // hideThinking: 'yes', notifications: false }` becomes `{ notifications: false }`, and unknown
    // keys are dropped.
    const change = {
      ...(typeof patch.hideThinking === 'boolean' && { hideThinking: patch.hideThinking }),
      ...(typeof patch.notifications === 'boolean' && { notifications: patch.notifications }),
      ...((patch.updateCheck === 'prompt' || patch.updateCheck === 'never') && { updateCheck: patch.updateCheck }),
    } as Parameters<Config['write']>[0];
    if (Object.keys(change).length === 0) return { ok: false };
    config.write(change);
    // Compared with undefined because false is a real choice and must reach the notifications as
    // well.
    if (change.notifications !== undefined) notifications.setEnabled(change.notifications);
    return { ok: true };
  });
  handle('shell:version', { app: '', engine: '' }, () => ({ app: app.getVersion(), engine: `vantle ${options.engineTag}` }));
  handle('app:openSettings', { ok: false }, () => options.openSettings('account'));
  handle('shell:engineRestart', { ok: false }, () => {
    // Not awaited: the answer says that a restart was asked for, not that the engine runs again.
    void runtime.restart();
    return { ok: true };
  });
  handle('shell:openLogs', { ok: false }, async () => {
    const folder = join(config.HOME, 'logs');
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    // `openPath` resolves to an error text, which is empty on success, hence the negation. The
    // folder is created first because there may be no logs yet.
    return { ok: !(await shell.openPath(folder)) };
  });

  // --- links and files
  handle('setup:openExternal', undefined, async (address) => {
    if (mayOpenExternally(address, options.externalOrigins)) await shell.openExternal(address);
  });
  const prepareAttachment = createAttachments({ home: config.HOME });
  handle('attachment:prepare', { error: 'Untrusted attachment request.' }, prepareAttachment);
  handle('workspace:pick', null, async () => {
    const window = getWindow();
    const picker: OpenDialogOptions = { title: 'Choose a project folder', properties: ['openDirectory', 'createDirectory'] };
    // With a window the dialog is attached to it; without one it stands alone.
    const { canceled, filePaths } = await (window ? dialog.showOpenDialog(window, picker) : dialog.showOpenDialog(picker));
    return canceled ? null : (filePaths[0] ?? null);
  });

  function thumbnail(path: string): string | null {
    if (!isAbsolute(path) || statSync(path).size > THUMBNAIL_BYTES || !/\.(png|jpe?g|gif|webp|bmp)$/i.test(extname(path))) return null;
    const picture = nativeImage.createFromBuffer(readFileSync(path));
    // Bytes that can't be decoded give an empty picture without a size, and the division below
    // needs one.
    if (picture.isEmpty()) return null;
    const { width, height } = picture.getSize();
    // The tighter side decides, and 1 prevents enlarging. For 4000 × 3000 the ratios are 0.12 and
    // 0.09, so the width becomes 360 and the height follows as 270.
    const scale = Math.min(1, THUMBNAIL.width / width, THUMBNAIL.height / height);
    // Only the width is given, which keeps the proportions. A picture of 20 × 20000 would round to
    // a width of 0, so at least 1 is used.
    return picture.resize({ width: Math.max(1, Math.round(width * scale)), quality: 'good' }).toDataURL();
  }
  handle('file:thumbnail', null, (source) => thumbnail(text(source)));
  handle('file:reveal', { ok: false }, (path) => {
    if (text(path).trim() && existsSync(text(path))) shell.showItemInFolder(text(path));
    return undefined;
  });
  handle('preview:openExternal', { ok: false }, async (value) => {
    const path = text(value);
    if (!path.trim()) return { ok: false };
    // The type is judged before existence, so a refused type gets its reason even when the file is
    // gone.
    if (!isSafeToOpenExternally(path)) return { ok: false, error: NOT_OPENED };
    if (!existsSync(path)) return { ok: false };
    const error = await shell.openPath(path);
    return error ? { ok: false, error } : { ok: true };
  });

  // Stands in for whatever a download throws, so the page gets this text and not the system's
  // error.
  const notSaved = { ok: false as const, error: 'Could not save the file. Check the destination and try again.' };
  handle(
    'file:download',
    { ok: false },
    async (value, chat, saveAs) => {
      const source = text(value);
      const folder = text(chat) && runtime.index.get(text(chat))?.directory;
      // Without `saveAs` the copy goes into the chat's project, so its folder must be known and
      // still exist. With `saveAs` no chat is needed.
      if (saveAs !== true && !(folder && existsSync(folder))) return { ok: false, error: 'Select a project before downloading this file.' };
      if (!isAbsolute(source)) return { ok: false, error: 'This file could not be resolved.' };
      // A missing path gives undefined instead of an exception, and a folder fails `isFile`; both
      // end in a plain refusal.
      if (!statSync(source, { throwIfNoEntry: false })?.isFile()) return { ok: false };
      if (saveAs !== true && folder) return { ok: true, file: await copyIntoProject(source, folder) };
      const window = getWindow();
      const picker = { title: 'Download a copy', defaultPath: join(app.getPath('downloads'), basename(source)) };
      const { canceled, filePath } = await (window ? dialog.showSaveDialog(window, picker) : dialog.showSaveDialog(picker));
      if (canceled || !filePath) return { ok: false, canceled: true };
      await copyTo(source, resolve(filePath));
      return { ok: true };
    },
    () => notSaved,
  );

  handle('skills:list', [], () => listSkills(skillsFolder()));
}
