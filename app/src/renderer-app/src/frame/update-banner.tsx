/** Tells of a newer version that the main process has found and loads by itself. */
import type { UpdateState } from '@agent-vantle/contract';
import { Icon } from '@agent-vantle/ui';
import { useEffect, useReducer, useState } from 'react';
import { host, LINKS } from '../bridge';
import { laterAllowed, versionsBehind } from '../format';
import { t } from '../i18n';
import { recordOf, savedValue } from '../saved-value';

const LATER_MS = 3 * 3_600_000;
const READ_EVERY_MS = 5_000;

const isNumber = (value: unknown): value is number => typeof value === 'number';
/**
 * One record holds two kinds of entries for each version, both in milliseconds since 1970:
 * `seen:1.4.3` for the first sight and `until:1.4.3` for the end of a wait.
 */
const putOff = savedValue('av-update-later', recordOf(isNumber));
/**
 * Spreads the stored fields first, so that writing an `until:` entry keeps the `seen:` entry and
 * those of other versions.
 */
const mergeLater = (fields: Record<string, number>) => putOff.set({ ...putOff.get(), ...fields });

type Offer = Pick<UpdateState, 'phase' | 'version' | 'percent'>;

/**
 * Asks at once and then every five seconds. A failed call changes nothing, and a percentage that
 * is missing or not a number becomes 0.
 */
function useOffer(): Offer | null {
  const [offer, setOffer] = useState<Offer | null>(null);
  useEffect(() => {
    // An answer may arrive after the component has gone; clearing the timer does not stop a call
    // already under way, so this flag discards its result.
    let shown = true;
    const read = () =>
      host()
        .updateState()
        // A fresh record redraws the banner, which by then may have to come back.
        .then((state) => shown && state && setOffer({ phase: state.phase, version: state.version, percent: Number(state.percent) || 0 }))
        .catch(() => undefined); // what is known so far stays
    void read();
    const timer = setInterval(read, READ_EVERY_MS);
    return () => {
      shown = false;
      clearInterval(timer);
    };
  }, []);
  return offer;
}

function useRunningVersion(): string {
  const [version, setVersion] = useState('');
  useEffect(() => {
    host()
      .appVersion()
      .then(({ app }) => setVersion(app))
      .catch(() => undefined); // unknown: nothing counts as newer
  }, []);
  return version;
}

export function UpdateBanner() {
  const running = useRunningVersion();
  const offer = useOffer();
  // Other phases, and a state without a version, draw nothing. This also removes `NewVersion`, and
  // with it the memory that the person pressed "Update now".
  if (!offer?.version || !['downloading', 'ready', 'error'].includes(offer.phase)) return null;
  // Until the running version is known it is an empty string, and the comparison is skipped in
  // favour of 0, which hides the banner.
  const behind = running ? versionsBehind(running, offer.version) : 0;
  return behind > 0 ? <NewVersion {...offer} version={offer.version} behind={behind} /> : null;
}

/**
 * Pressing the button while the download runs only sets `wanted`; the effect below installs once
 * the phase turns to ready. When the update is ready already, the button installs directly.
 */
function NewVersion({ phase, version, percent, behind }: Offer & { version: string; behind: number }) {
  const [wanted, setWanted] = useState(false);
  const [, redraw] = useReducer((count: number) => count + 1, 0);
  const later = putOff.get();
  // A version without an entry counts as seen now, and the effect below stores that time. Later
  // renders read the stored one, so the time allowed for waiting does not start anew with each
  // render.
  const firstSeen = later[`seen:${version}`] ?? Date.now();
  const canWait = laterAllowed(firstSeen, behind);
  const isReady = phase === 'ready';

  // The first look at a version counts, not the latest.
  useEffect(() => mergeLater({ [`seen:${version}`]: firstSeen }), [version]);

  const install = () => {
    // A failed installation leaves the update ready. Another attempt stops the engine again, so only the person may ask for it.
    setWanted(false);
    host()
      .updateRestart()
      .catch(() => undefined); // the next look tells how it stands
  };
  // `install` clears `wanted`, so the reads that follow, which may report ready again, do not
  // start a second installation.
  useEffect(() => {
    if (wanted && isReady) install();
  }, [wanted, isReady]);

  // Stands after the hooks, which React needs in the same order on each render. Once `canWait` is
  // false, a stored wait no longer hides the banner, even if its end is still to come.
  if (canWait && (later[`until:${version}`] ?? 0) > Date.now()) return null;
  if (phase === 'error') {
    return (
      <div role="status" className="av-banner av-update">
        <Icon name="arrow-up" />
        <span className="av-grow">{t('Update failed.')}</span>
        <button type="button" className="av-btn is-small" onClick={() => void host().updateCheck()}>
          {t('Retry')}
        </button>
      </div>
    );
  }
  // Cutting the translated sentence at its placeholder lets the version be a button wherever the
  // language puts it.
  const [before, after] = t('Agent Vantle {v} is available.').split('{v}');
  return (
    <div role="status" className="av-banner av-update">
      <Icon name="arrow-up" />
      <span className="av-grow">
        {before}
        <button type="button" className="av-linkbtn" title={t('Release notes')} onClick={() => void host().openExternal(LINKS.releases)}>
          {version}
        </button>
        {after}
      </span>
      <button type="button" className="av-btn is-small is-accent" disabled={wanted} onClick={isReady ? install : () => setWanted(true)}>
        {wanted ? t('Downloading') : t('Update now')}
      </button>
      {canWait && (
        <button
          type="button"
          className="av-btn is-small is-ghost"
          onClick={() => {
            // Pressed at 12:00, this stores 15:00. The stored record is not React state, so
            // without the redraw the banner would stay until the next read.
            mergeLater({ [`until:${version}`]: Date.now() + LATER_MS });
            redraw();
          }}
        >
          {t('Later')}
        </button>
      )}
      {phase === 'downloading' && <span className="av-update__progress" style={{ inlineSize: `${Math.min(100, Math.max(2, percent))}%` }} />}
    </div>
  );
}
