/** The screen of a voice call, which covers the window or shrinks to a pill above the chat. */
import { Icon, IconButton, useModal } from '@agent-vantle/ui';
import { type ReactNode, useEffect, useLayoutEffect, useRef, useState, useSyncExternalStore } from 'react';
import { host, LINKS } from '../bridge';
import { t } from '../i18n';
import { type CallCallbacks, type CallState, createCall } from './call';
import { clock } from './call-time';
import { EndView } from './end-view';
import { Orb, useSpeaker } from './orb';
import { useCallSounds } from './use-call-sounds';
import { VoiceMenu } from './voice-menu';
import { voiceFor } from './voices';

export interface LiveCallProps extends CallCallbacks {
  /** The service's conversation that earlier calls from this chat were saved in. */
  conversationId: string | null;
  fromChat: boolean;
  /**
   * Gets the conversation in which the call was saved, or null if it failed or was not saved.
   */
  onClose(conversationId: string | null): void;
}

/**
 * The seconds left from which the screen begins to warn.
 */
const WARN_S = 60;

/**
 * The order decides: a phase other than 'live' outweighs what is heard, and a question being
 * answered outweighs both the speaker and the mute.
 */
function stateWord({ phase, step, retry, thinking, muted }: CallState, speaker: string): string {
  if (phase === 'failed') return t('The call could not start');
  // A retry is named first, because `step` still says 'connect' during it.
  if (phase === 'starting') return t(retry > 0 ? 'Trying another voice server' : step === 'mic' ? 'Opening your microphone' : 'Connecting');
  if (phase === 'ending') return t('Ending the call');
  if (thinking > 0) return t('Thinking');
  if (speaker === 'assistant') return t('Speaking');
  return t(muted ? 'Muted' : 'Listening');
}

function FullForm({ onEscape, children }: { onEscape(): void; children: ReactNode }) {
  const dialog = useModal();
  // The call ends by its own button, never by a key that closes dialogs.
  useLayoutEffect(() => dialog.current?.setAttribute('closedby', 'none'), [dialog]);
  return (
    <dialog ref={dialog} aria-label={t('Voice call with Agent Vantle')} className="av-call" onKeyDown={({ key }) => key === 'Escape' && onEscape()}>
      {children}
    </dialog>
  );
}

function Captions({ lines, isLive, shown }: { lines: CallState['lines']; isLive: boolean; shown: boolean }) {
  const area = useRef<HTMLDivElement>(null);
  // Runs before painting, so the newest words are in view without a jump. It relies on `lines`
  // being a new array with each piece of speech.
  useLayoutEffect(() => {
    if (area.current) area.current.scrollTop = area.current.scrollHeight;
  }, [lines, shown]);
  return (
    <div ref={area} className="av-call__captions">
      {isLive && lines.length === 0 && <p className="av-hint">{t('Say hello. Speak Arabic, English or French; you can interrupt at any time.')}</p>}
      {shown &&
        lines.map(({ role, text }, index) => (
          <p key={index} dir="auto" className={`is-${role}`}>
            {role === 'user' ? t('You: {text}', { text }) : `Agent Vantle: ${text}`}
          </p>
        ))}
    </div>
  );
}

export function LiveCall(props: LiveCallProps) {
  const { onClose } = props;
  // The call is made once but outlives many renders. It reads its callbacks through this ref, so
  // it reaches the newest props and not those of the first render.
  const callbacks = useRef<CallCallbacks>(props);
  useLayoutEffect(() => {
    callbacks.current = props;
  });
  // The initialiser runs once for this screen, so a later change of the conversationId prop does
  // not reach the call; the call keeps track of the conversation itself.
  const [call] = useState(() => createCall({ bridge: host, callbacks: () => callbacks.current, conversationId: props.conversationId }));
  const state = useSyncExternalStore(call.subscribe, call.getState);
  const { phase, lines, elapsed, maxSeconds, muted, summary, error, stream } = state;
  const [asksSmall, setSmall] = useState(false);
  const [choosing, setChoosing] = useState(false);
  const [captions, setCaptions] = useState(false);
  const player = useRef<HTMLAudioElement>(null);

  // Begins the call when the screen appears; the function that attend returns ends it when the
  // screen goes.
  useEffect(() => call.attend(), [call]);
  useEffect(() => {
    // Forgets the wish for the small form, so that 'Call again' opens in full and does not fall
    // back to the pill.
    if (phase === 'done') setSmall(false);
  }, [phase]);
  // Worked out during the render as well, because the effect above comes too late for the first
  // render after the end, and the pill has no place for the summary.
  const isSmall = asksSmall && phase !== 'done';
  useLayoutEffect(() => {
    if (player.current) player.current.srcObject = stream;
  }, [stream, isSmall]);

  const isLive = phase === 'live';
  // While the call is ending, and after it, there is no way to change the form; a pill already
  // shown stays until the phase is 'done'.
  const canShrink = phase === 'starting' || isLive;
  const hasEnded = phase === 'done' || phase === 'failed';
  const orb = useRef<HTMLDivElement>(null);
  const speaker = useSpeaker(call.levels, { isLive, muted, orb });
  // The second argument becomes true as soon as somebody is heard or the first words are written,
  // whichever comes first.
  useCallSounds(phase, speaker !== 'none' || lines.length > 0);

  // Means something only when there is a limit; with maxSeconds at 0 it is negative, so the
  // warning checks the limit first.
  const left = maxSeconds - elapsed;
  // After a failure there is no summary, so the chat gets null.
  const leave = () => onClose(summary?.conversationId ?? null);
  // Made once here and placed in both forms, as the voice has to be heard in the pill too.
  const sound = (
    // biome-ignore lint/a11y/useMediaCaption: a live voice, whose words stand in the transcript
    <audio ref={player} autoPlay />
  );
  const stage = (
    <>
      <Orb ref={orb} phase={phase} speaker={speaker} thinking={state.thinking > 0} />
      {/* While they talk, who speaks is heard anyway. */}
      <p className="av-call__state" aria-live={isLive ? 'off' : 'polite'}>
        {stateWord(state, speaker)}
      </p>
      <p className="av-call__timer av-number">{clock(elapsed)}</p>
    </>
  );
  const muteLabel = t(muted ? 'Unmute' : 'Mute');
  // Works only while live: before that there is no call whose tracks could be switched.
  const mute = <IconButton icon={muted ? 'mic-off' : 'mic'} label={muteLabel} disabled={!isLive} onClick={call.toggleMute} />;
  // Stays usable during 'starting', where it cancels the start, and is off during 'ending', when
  // the goodbye is already under way.
  const hangUp = <IconButton icon="handset" label={t('End the call')} className="av-call__end" disabled={phase === 'ending'} onClick={() => void call.end()} />;
  // The link to the plans depends on the words 'voice minutes' in the untranslated error, so a
  // change of that wording would hide it.
  const afterFailure = (
    <>
      {error.includes('voice minutes') && (
        <button type="button" className="av-linkbtn" onClick={() => void host().openExternal(LINKS.plans)}>
          {t('See plans with more minutes')}
        </button>
      )}
      <button type="button" className="av-btn" onClick={() => onClose(null)}>
        {t('Back to the chat')}
      </button>
    </>
  );

  // Only the small form leaves out the modal dialog, so the rest of the window can be used during
  // the call.
  if (isSmall) {
    return (
      <section aria-label={t('Voice call with Agent Vantle')} className="av-callpill">
        {sound}
        {stage}
        {canShrink && <IconButton icon="expand" label={t('Open the call')} onClick={() => setSmall(false)} />}
        {phase === 'failed' ? (
          afterFailure
        ) : (
          <>
            {mute}
            {hangUp}
          </>
        )}
      </section>
    );
  }
  return (
    <FullForm onEscape={() => (choosing ? setChoosing(false) : hasEnded && leave())}>
      {sound}
      <header className="av-call__bar">
        <strong className="av-call__brand">
          <Icon name="waveform" />
          Agent Vantle
        </strong>
        {isLive && (
          <span className="av-badge is-good">
            <span className="av-dot is-good av-call__blink" />
            {t('Live')}
          </span>
        )}
        <span className="av-grow" />
        {canShrink && (
          <button
            type="button"
            className="av-btn is-ghost"
            aria-label={t('Minimise the call')}
            title={t('Keep working while you talk')}
            onClick={() => setSmall(true)}
          >
            <Icon name="chev-down" />
            {t('Minimise')}
          </button>
        )}
        {phase !== 'ending' && (
          <button type="button" className="av-btn is-ghost" title={t('Change the voice')} aria-expanded={choosing} onClick={() => setChoosing(!choosing)}>
            <Icon name="waveform" />
            {voiceFor(state.voice).name}
            <Icon name="chev-down" className="av-picker__mark" />
          </button>
        )}
        {!hasEnded && (
          <button type="button" className="av-btn is-ghost" onClick={() => setCaptions(!captions)}>
            {t(captions ? 'Hide transcript' : 'Transcript')}
          </button>
        )}
        <IconButton icon="x" label={t(hasEnded ? 'Close' : 'End the call')} onClick={hasEnded ? leave : () => void call.end()} />
        {choosing && phase !== 'ending' && (
          <VoiceMenu
            chosen={state.voice}
            onChoose={(id) => {
              // Closed before the change, since a new voice ends this call and begins another.
              // Choosing the voice already in use just closes the menu.
              setChoosing(false);
              void call.chooseVoice(id);
            }}
          />
        )}
      </header>
      {phase === 'done' && summary ? (
        <EndView summary={summary} reason={error} hadLines={lines.length > 0} fromChat={props.fromChat} onAgain={call.begin} onLeave={leave} />
      ) : (
        <>
          <div className="av-call__stage">
            {stage}
            {isLive && maxSeconds > 0 && left <= WARN_S && (
              <p className="av-call__left">{t('{n} seconds of voice minutes left this month', { n: Math.max(0, Math.ceil(left)) })}</p>
            )}
            {phase === 'failed' && (
              <p role="alert" className="av-call__error">
                {t(error)}
              </p>
            )}
            <Captions lines={lines} isLive={isLive} shown={captions} />
          </div>
          <footer className="av-call__controls">
            {phase === 'failed' ? (
              afterFailure
            ) : (
              <>
                <span className="av-call__control">
                  {mute}
                  <small aria-hidden>{muteLabel}</small>
                </span>
                <span className="av-call__control">
                  {hangUp}
                  <small aria-hidden>{t(phase === 'ending' ? 'Ending...' : 'End')}</small>
                </span>
              </>
            )}
          </footer>
        </>
      )}
    </FullForm>
  );
}
