/** The composer's microphone. What it hears becomes text on this computer and is never sent by itself. */
import { Icon, IconButton } from '@agent-vantle/ui';
import { type Ref, useEffect, useImperativeHandle, useLayoutEffect, useRef, useState, useSyncExternalStore } from 'react';
import { host } from '../bridge';
import { t } from '../i18n';
import { toast } from '../store';
import { openCapture } from './capture';
import { createDictating, type DictationCallbacks, LONGEST_S, type Phase } from './dictating';
import { wavFromChunks } from './recording';

/**
 * Only the seconds are padded, so 5 reads "0:05" and 75 reads "1:15"; minutes run on past 59
 * without an hours part.
 */
const clock = (seconds: number) => `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, '0')}`;

/**
 * While listening the microphone button gives way to the live controls, so the last label is seen
 * only when idle.
 */
function labelOf(phase: Phase): string {
  if (phase === 'preparing') return t('Preparing dictation');
  return phase === 'transcribing' ? t('Transcribing on this computer') : t('Dictate');
}

export interface DictationHandle {
  /** Settles when all that was said stands in the message; false when some of it could not be recognised. Null when nobody speaks. */
  finish(): Promise<boolean> | null;
}

export function DictationButton({ ref, ...props }: DictationCallbacks & { ref: Ref<DictationHandle> }) {
  // `createDictating` runs once but asks for the callbacks through a getter, so this ref hands it
  // those of the latest render instead of the first.
  const callbacks = useRef(props);
  // Without a dependency list this runs after every commit, before the browser paints.
  useLayoutEffect(() => {
    callbacks.current = props;
  });
  // The initialiser form builds one dictation per mounted button; a plain call here would build
  // another on each render.
  const [dictating] = useState(() => createDictating({ bridge: host, callbacks: () => callbacks.current, openCapture, toWav: wavFromChunks, toast }));
  const { phase, elapsed, status } = useSyncExternalStore(dictating.subscribe, dictating.getState);
  // React keeps what `attend` returns as the cleanup for unmounting.
  useEffect(() => dictating.attend(), [dictating]);
  // The phase is read when `finish` is called, not when this rendered, so a caller gets null or a
  // promise according to the state at that moment.
  useImperativeHandle(ref, () => ({ finish: () => (dictating.getState().phase === 'idle' ? null : dictating.finish()) }), [dictating]);
  const isBusy = phase === 'preparing' || phase === 'transcribing';

  return (
    <div className="av-dictation">
      {status && (
        <span role="status" className="av-dictation__status av-cut" dir="auto" title={status}>
          {status}
        </span>
      )}
      {phase === 'listening' ? (
        <div role="group" aria-label={t('Stop dictation')} className="av-dictation__live">
          <Icon name="mic" className="av-dictation__mark" />
          <span className="av-number av-ltr" aria-live="off">
            {clock(elapsed)} / {clock(LONGEST_S)}
          </span>
          <button type="button" className="av-btn is-ghost is-small" onClick={dictating.cancel}>
            {t('Cancel')}
          </button>
          <button type="button" className="av-btn is-accent is-small" onClick={() => void dictating.finish()}>
            {t('Done')}
          </button>
        </div>
      ) : (
        <IconButton icon="mic" label={labelOf(phase)} aria-busy={isBusy} className={isBusy ? 'is-pulsing' : ''} onClick={() => void dictating.start()} />
      )}
    </div>
  );
}
