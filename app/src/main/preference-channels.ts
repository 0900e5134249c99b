/** The shell's own preferences, versions, and the words that the window keeps here. */
import { existsSync, mkdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { messageOf } from '@agent-vantle/contract/reading';
import { writeAtomic } from '../base/atomic-file';
import type { Parts } from './subsystem';

type PreferenceParts = Pick<Parts, 'requests' | 'app' | 'config' | 'notifications' | 'runtime' | 'shell' | 'openSettings'> & { engineTag: string };

/**
 * Registers the handlers one by one on `requests`. Settings are read from `config` at every call
 * and not remembered here, so an answer reflects what was last written.
 */
export function installPreferenceChannels({ requests, app, config, notifications, runtime, shell, openSettings, engineTag }: PreferenceParts): void {
  const { handle } = requests;

  handle('shell:prefsGet', () => {
    // Settings that were never written count as their defaults: both switches are on unless they
    // hold exactly `false`, and any `updateCheck` other than 'never' is reported as 'prompt'.
    const settings = config.read();
    return {
      hideThinking: settings.hideThinking !== false,
      notifications: settings.notifications !== false,
      updateCheck: settings.updateCheck === 'never' ? ('never' as const) : ('prompt' as const),
    };
  });
  handle('shell:prefsSet', (patch) => {
    // An empty patch is answered with `ok: false` and writes nothing.
    if (Object.keys(patch).length === 0) return { ok: false };
    config.write(patch);
    // Brings the running notifications in line with what was just written. The comparison is with
    // `undefined` because `false` has to get through as well: it is what switches them off.
    if (patch.notifications !== undefined) notifications.setEnabled(patch.notifications);
    return { ok: true };
  });
  handle('shell:version', () => ({ app: app.getVersion(), engine: `vantle ${engineTag}` }));
  handle('app:openSettings', () => openSettings('account'));
  handle('shell:engineRestart', () => {
    // Not awaited, so `ok: true` means that the restart was asked for, not that the engine is up
    // again.
    void runtime.restart();
    return { ok: true };
  });
  handle('shell:openLogs', async () => {
    const folder = join(config.HOME, 'logs');
    // Made first, so that there is a folder to open even before anything was logged. With
    // `recursive` an existing folder is no error, and the mode keeps a new one to its owner.
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    // `openPath` doesn't reject on failure but resolves to an error text, which is empty on
    // success, hence the negation.
    return { ok: !(await shell.openPath(folder)) };
  });

  // The browser writes its local storage late: what a person typed must outlive its process.
  const draftsFile = join(config.HOME, 'drafts.json');
  // The second function does the work, and the third words a failure as an answer, so that the
  // window learns why its drafts were not kept.
  handle(
    'drafts:keep',
    (kept) => {
      writeAtomic(draftsFile, kept);
      return { ok: true };
    },
    (error) => ({ ok: false, error: messageOf(error) }),
  );
  // Before anything has been kept there is no file, and the answer is an empty text instead of a
  // read error.
  handle('drafts:kept', () => (existsSync(draftsFile) ? readFileSync(draftsFile, 'utf8') : ''));
}
