/** The version of an update that is newer than the running program, or "". */
import { useEffect, useState } from 'react';
import { host } from './bridge';
import { versionsBehind } from './format';

const POLL_MS = 60_000;

export function useNewerVersion(): string {
  const [newer, setNewer] = useState('');
  useEffect(() => {
    let gone = false;
    const look = async () => {
      const [{ version }, { app }] = await Promise.all([host().updateState(), host().appVersion()]);
      if (!gone) setNewer(version && app && versionsBehind(app, version) > 0 ? version : '');
    };
    const quietly = () => void look().catch(() => undefined); // the last answer stands
    quietly();
    const timer = setInterval(quietly, POLL_MS);
    return () => {
      gone = true;
      clearInterval(timer);
    };
  }, []);
  return newer;
}
