/** The connection to the person's own browser. */
import { SettingsRow } from '@agent-vantle/ui';
import { useState } from 'react';
import { host } from '../bridge';
import { t } from '../i18n';
import { Card, useRegularly } from './controls';

const LOOK_MS = 4_000;

interface BrowserStatus {
  connected: boolean;
  approved: boolean;
  /** The extension has a page in the browser's store. */
  store?: boolean;
  /**
   * Null when nothing is known about the extension; the version row is then left out. `version`
   * alone can be null too.
   */
  extension: { version: string | null; latest: string; unpacked: boolean; outdated: boolean } | null;
}

/**
 * Connected goes before approved, and a status that is not known reads as not connected.
 */
const stateOf = (status: BrowserStatus | null): string =>
  t(status?.connected ? 'Connected' : status?.approved ? 'Approved, not connected right now' : 'Not connected');

function ExtensionRow({ version, latest, unpacked, outdated }: NonNullable<BrowserStatus['extension']>) {
  // A copy that is neither unpacked nor outdated only shows its version. Otherwise unpacked is
  // asked first: a developer copy gets the advice to replace it even when it is outdated too,
  // because it never updates itself.
  if (!unpacked && !outdated) return <SettingsRow name={t('Version')} description={<bdi dir="ltr">{version ?? ''}</bdi>} />;
  const values = { v: version ?? '?', latest };
  return (
    <SettingsRow
      name={t('Update the extension')}
      description={t(
        unpacked
          ? 'A developer copy (version {v}) is connected and never updates itself. In Chrome, open chrome://extensions, remove Agent Vantle, then install it from the Chrome Web Store.'
          : 'Version {v} is connected; {latest} is out. Chrome updates it within a few hours. To update now, open chrome://extensions, turn on Developer mode and press Update.',
        values,
      )}
    />
  );
}

export function BrowserPage() {
  const [status, setStatus] = useState<BrowserStatus | null>(null);
  // A failed request clears the status instead of keeping the old one, so the page does not go on
  // claiming a connection that it cannot confirm. The installation row comes back with it, as it
  // shows whenever there is no connection, and uses the wording for a browser store only if the
  // status says there is a page.
  const look = () =>
    host()
      .browserStatus()
      .then(
        (now) => setStatus(now as BrowserStatus),
        () => setStatus(null),
      );
  useRegularly(LOOK_MS, () => void look());
  const forget = async () => {
    await host()
      .browserForget()
      .catch(() => undefined); // the status tells how it went
    // Looks again at once, whether or not forgetting worked, so the person need not wait for the
    // next regular look.
    await look();
  };
  return (
    <Card>
      <SettingsRow
        name={t('Extension')}
        description={
          <span role="status" className="av-status" data-state={status?.connected ? 'connected' : undefined}>
            {stateOf(status)}
          </span>
        }
        control={
          status?.approved && (
            <button type="button" className="av-btn" onClick={() => void forget()}>
              {t('Forget this browser')}
            </button>
          )
        }
      />
      {status?.extension && <ExtensionRow {...status.extension} />}
      {!status?.connected && (
        <SettingsRow
          name={t('Install the extension')}
          description={t(
            status?.store
              ? 'Add Agent Vantle for Chrome from the Chrome Web Store. It connects to this app on its own.'
              : 'In Chrome, open chrome://extensions, turn on Developer mode, press “Load unpacked” and choose the folder that the button shows you. The extension connects to this app on its own.',
          )}
          control={
            <button type="button" className="av-btn" onClick={() => void host().engine.installBrowserExtension()}>
              {t('Install extension')}
            </button>
          }
        />
      )}
    </Card>
  );
}
