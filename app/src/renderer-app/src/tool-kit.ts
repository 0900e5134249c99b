/** One of the tool kits that a person installs with a button: how it stands, and its installation. */
import type { ToolKitStatus } from '@agent-vantle/contract';
import { useEffect, useState } from 'react';
import { host } from './bridge';
import { hostErrorText } from './host-errors';
import { t } from './i18n';

const UNKNOWN: ToolKitStatus = { ready: false, missing: ['python'] };

const worded = (kit: ToolKitStatus | null | undefined) =>
  kit && { ...kit, ...(kit.error && { error: hostErrorText(kit.error) }), ...(kit.detail && { detail: hostErrorText(kit.detail) }) };

export function useToolKit(id: string) {
  const [kit, setKit] = useState<ToolKitStatus | null>(null);
  /** The newest line of an installation that runs. */
  const [progress, setProgress] = useState<string | null>(null);
  const [tried, setTried] = useState(false);

  async function install(): Promise<void> {
    setProgress(t('Starting...'));
    try {
      setKit(worded(await host().toolInstall(id)) ?? { ready: false, missing: [] });
    } catch {
      setKit({ ready: false, missing: [], error: t('Install failed.') });
    }
    setProgress(null);
    setTried(true);
  }

  useEffect(() => {
    host()
      .toolStatus(id)
      .then(
        (status) => {
          setKit(worded(status) ?? UNKNOWN);
          // It went on while nobody looked; asking again joins it.
          if (status?.phase === 'installing') void install();
        },
        () => setKit(UNKNOWN),
      );
    return host().onToolProgress((tool, line) => tool === id && setProgress((running) => (running === null ? null : hostErrorText(line))));
  }, [id]);

  return { kit, progress, tried, install };
}
