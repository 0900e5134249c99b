/** The running version, and the way to the next one. */
import type { UpdateState } from '@agent-vantle/contract';
import { SettingsRow } from '@agent-vantle/ui';
import { useEffect, useState } from 'react';
import { host } from '../bridge';
import { hostErrorText } from '../host-errors';
import { t } from '../i18n';
import { useStore } from '../store';
import { Card, SwitchRow, useRegularly } from './controls';
import { setPreference, tryIt } from './preferences';

const LOOK_MS = 3_000;
const UNDER_WAY = new Set<UpdateState['phase']>(['checking', 'downloading', 'ready', 'installing']);

/** The last update was left half-way, and nothing is being done about it yet. */
const isUnfinished = (update: UpdateState | null): boolean => Boolean(update?.installFailed) && !UNDER_WAY.has(update!.phase);

function stateOf(update: UpdateState | null): string {
  if (isUnfinished(update)) return t('The last update did not finish, so Agent Vantle is still on this version.');
  if (update?.phase === 'checking') return t('Checking for updates');
  if (update?.phase === 'downloading') return t('Downloading the update ({n}%)', { n: Math.round(update.percent ?? 0) });
  if (update?.phase === 'ready') return t('An update is ready. Restart to finish.');
  if (update?.phase === 'installing') return t('Installing...');
  if (update?.phase === 'error') return update.error ? hostErrorText(update.error) : t('The update check did not finish.');
  return update?.checkedAt ? t('Agent Vantle is up to date.') : t('Updates install automatically in the background.');
}

export function UpdatesPage() {
  const version = useStore((state) => state.appVersion);
  const automatic = useStore((state) => state.settings?.updateCheck !== 'never');
  const [update, setUpdate] = useState<UpdateState | null>(null);
  const [installsNext, setInstallsNext] = useState(false);
  const look = () =>
    host()
      .updateState()
      .then(setUpdate, () => undefined); // what was seen last stays
  useRegularly(LOOK_MS, () => void look());

  const phase = update?.phase ?? 'idle';
  const restart = () => void tryIt(host().updateRestart());
  useEffect(() => {
    if (!installsNext || phase !== 'ready') return;
    setInstallsNext(false);
    restart();
  }, [installsNext, phase]);

  const unfinished = isUnfinished(update);
  const check = async () => {
    if (unfinished) setInstallsNext(true);
    await tryIt(host().updateCheck());
    await look();
  };
  return (
    <Card>
      <SettingsRow
        name={t('Version {v}', { v: version })}
        description={<span role="status">{stateOf(update)}</span>}
        control={
          phase === 'ready' ? (
            <button type="button" className="av-btn is-accent" onClick={restart}>
              {t('Restart to update')}
            </button>
          ) : (
            <button
              type="button"
              className={unfinished ? 'av-btn is-accent' : 'av-btn'}
              disabled={phase === 'checking' || phase === 'downloading' || phase === 'installing'}
              onClick={() => void check()}
            >
              {t(unfinished ? 'Download and install again' : 'Check for updates')}
            </button>
          )
        }
      />
      <SwitchRow
        name={t('Check automatically')}
        description={t('Look for a new version when the app starts.')}
        checked={automatic}
        onChange={(on) => {
          const updateCheck = on ? 'prompt' : 'never';
          setPreference({ updateCheck }, { updateCheck });
        }}
      />
    </Card>
  );
}
