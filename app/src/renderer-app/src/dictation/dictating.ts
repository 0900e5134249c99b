/** From a click on the microphone to text: what was said so far comes every few seconds, the rest at the end. */
import type { DictationFailure, HostApi } from '@agent-vantle/contract';
import { hostErrorText } from '../host-errors';
import { t } from '../i18n';
import type { Capture } from './capture';
import { type Chunks, LONG_S, quietCut, secondsOf, withinLimit } from './recording';

export type Phase = 'idle' | 'preparing' | 'listening' | 'transcribing';

export interface DictatingState {
  phase: Phase;
  /** Whole seconds since recording began. */
  elapsed: number;
  status: string;
}

export interface DictationCallbacks {
  /** The final text, where nobody takes the live one. */
  onText(text: string): void;
  /** Everything said so far; `done` with the last of it. */
  onLive?(text: string, done: boolean): void;
  onDictating?(on: boolean): void;
}

type Bridge = Pick<
  HostApi,
  'dictationPrepare' | 'dictationPermission' | 'dictationSettings' | 'dictationTranscribe' | 'dictationCancel' | 'onDictationProgress' | 'onDictationCancelled'
>;

export interface DictatingParts {
  bridge: () => Bridge;
  callbacks: () => DictationCallbacks;
  openCapture: (deviceId: string) => Promise<Capture>;
  toWav: (chunks: Chunks, rate: number) => Promise<Uint8Array>;
  toast: (message: string) => void;
  now?: () => number;
}

const TICK_MS = 250;
const PASS_MS = 3_000;
const SHORTEST_PASS_S = 1;
const SHORTEST_REST_S = 0.3;
const STATUS_MS = 8_000;
export const LONGEST_S = 180;

/** What is being recorded, and how much of it has become text. */
interface Live extends Capture {
  startedAt: number;
  passedAt: number;
  /** The text of all closed stretches. */
  said: string;
  /** The first chunk of the open stretch, and its text from the latest pass. */
  from: number;
  open: string;
  pass: Promise<void> | null;
  tick: ReturnType<typeof setInterval>;
}

const join = (one: string, other: string) => `${one} ${other}`.replace(/\s+/g, ' ').trim();

function soundAnswer<T extends object>(answer: T | DictationFailure): T {
  if ('error' in answer && answer.error) throw new Error(hostErrorText(answer.error));
  return answer as T;
}

const MICROPHONE: Record<string, () => string> = {
  refused: () => t('Agent Vantle is not allowed to use the microphone. Allow it in your system privacy settings, then try again.'),
  none: () => t('No microphone was found. Connect one, then try again.'),
  busy: () => t('The microphone is busy in another app. Close it there, then try again.'),
};
const KINDS = new Map([
  ['NotAllowedError', 'refused'],
  ['SecurityError', 'refused'],
  ['NotFoundError', 'none'],
  ['OverconstrainedError', 'none'],
  ['NotReadableError', 'busy'],
]);

/** Why no recording began, in a sentence for the person. */
export function micError(error: unknown): string {
  const { name, message } = (error ?? {}) as Partial<Error>;
  const kind = KINDS.get(name ?? '');
  return kind ? MICROPHONE[kind]!() : message || t('Dictation could not start.');
}

export function createDictating({ bridge, callbacks, openCapture, toWav, toast, now = Date.now }: DictatingParts) {
  let state: DictatingState = { phase: 'idle', elapsed: 0, status: '' };
  const listeners = new Set<() => void>();
  let live: Live | null = null;
  /** The start under way. Whoever drops it finds no microphone open afterwards. */
  let starting: object | null = null;
  let finishing = Promise.resolve(true);
  let gone = false;
  let statusTimer: ReturnType<typeof setTimeout> | undefined;

  function set(change: Partial<DictatingState>): void {
    if ('status' in change) clearTimeout(statusTimer);
    state = { ...state, ...change };
    for (const listener of listeners) listener();
  }

  function showFailure(message: string): void {
    set({ status: message });
    statusTimer = setTimeout(() => set({ status: '' }), STATUS_MS);
    toast(message);
  }

  const cancelRequest = () =>
    void bridge()
      .dictationCancel()
      .catch(() => undefined); // there is nobody left to tell

  /** Stops listening and hands over what was recorded. */
  function release(): Live | null {
    const ended = live;
    live = null;
    clearInterval(ended?.tick);
    ended?.release();
    return ended;
  }

  async function textOf(chunks: Chunks, rate: number): Promise<string> {
    const answer = await bridge().dictationTranscribe(await toWav(chunks, rate));
    return soundAnswer(answer).text.trim();
  }

  async function start(): Promise<void> {
    const mine = {};
    starting = mine;
    set({ phase: 'preparing', status: t('Getting dictation ready') });
    const dropped = () => starting !== mine;
    try {
      if (!navigator.mediaDevices?.getUserMedia) throw new Error(MICROPHONE.none!());
      soundAnswer(await bridge().dictationPrepare());
      if (dropped()) return;
      soundAnswer(await bridge().dictationPermission());
      const settings = await bridge()
        .dictationSettings()
        .catch(() => null); // the default microphone will do
      if (dropped()) return;
      const capture = await openCapture((settings && 'deviceId' in settings && settings.deviceId) || '');
      if (dropped()) return capture.release();
      const at = now();
      live = { ...capture, startedAt: at, passedAt: at, said: '', from: 0, open: '', pass: null, tick: setInterval(tick, TICK_MS) };
      set({ phase: 'listening', elapsed: 0, status: '' });
      callbacks().onDictating?.(true);
      callbacks().onLive?.('', false);
    } catch (error) {
      if (dropped()) return;
      set({ phase: 'idle' });
      callbacks().onDictating?.(false);
      showFailure(micError(error));
    } finally {
      if (!dropped()) starting = null;
    }
  }

  function tick(): void {
    if (!live) return;
    const elapsed = Math.floor((now() - live.startedAt) / 1000);
    if (elapsed !== state.elapsed) set({ elapsed });
    if (elapsed >= LONGEST_S) return void finish();
    if (now() - live.passedAt < PASS_MS) return;
    live.passedAt = now();
    if (live.pass || !callbacks().onLive) return;
    const recording = live;
    recording.pass = passOver(recording).finally(() => {
      recording.pass = null;
    });
  }

  /** Recognises the open stretch once more; a long one closes, so that the next pass is short again. */
  async function passOver(recording: Live): Promise<void> {
    const { chunks, from, sampleRate } = recording;
    const end = withinLimit(chunks, from, sampleRate);
    const length = secondsOf(chunks.slice(from, end), sampleRate);
    if (length < SHORTEST_PASS_S) return;
    const closes = length >= LONG_S;
    const cut = closes && end === chunks.length ? quietCut(chunks, from, end, sampleRate) : end;
    let text: string;
    try {
      text = await textOf(chunks.slice(from, cut), sampleRate);
    } catch {
      // The stretch stays open, and with it every word, for the next pass or the last one.
      return;
    }
    if (live !== recording) return;
    if (closes) Object.assign(recording, { said: join(recording.said, text), from: cut, open: '' });
    else recording.open = text;
    callbacks().onLive?.(join(recording.said, recording.open), false);
  }

  /** False when words were left behind. */
  async function recogniseRest(recording: Live): Promise<boolean> {
    const { onLive, onText, onDictating } = callbacks();
    const { chunks, sampleRate } = recording;
    onDictating?.(false);
    set({ phase: 'transcribing', status: t('Transcribing on this computer') });
    await recording.pass;
    let failure = '';
    try {
      while (secondsOf(chunks.slice(recording.from), sampleRate) >= SHORTEST_REST_S) {
        const end = withinLimit(chunks, recording.from, sampleRate);
        const text = await textOf(chunks.slice(recording.from, end), sampleRate);
        Object.assign(recording, { said: join(recording.said, text), from: end, open: '' });
      }
    } catch (error) {
      failure = (error as Error).message || t('Dictation failed.');
    }
    // What was shown already stays, also when the last of it could not be recognised.
    const text = join(recording.said, recording.open);
    if (onLive) onLive(text, true);
    else if (text) onText(text);
    if (gone) return !failure;
    set({ phase: 'idle', status: '' });
    if (failure || !text) showFailure(failure || t('No speech detected. Move closer to the microphone and try again.'));
    return !failure;
  }

  /** Stops listening and settles when all that was said has become text; false when some of it could not. */
  function finish(): Promise<boolean> {
    if (state.phase === 'preparing') {
      starting = null;
      cancelRequest();
      set({ phase: 'idle', status: '' });
    }
    const recording = release();
    if (recording) finishing = recogniseRest(recording);
    return state.phase === 'transcribing' ? finishing : Promise.resolve(true);
  }

  function cancel(): void {
    if (!release()) return;
    cancelRequest();
    set({ phase: 'idle', status: '' });
    callbacks().onDictating?.(false);
    callbacks().onLive?.('', true);
  }

  /** Nobody sees the window any more: it stops listening and keeps the words it has. */
  function unseen(): void {
    const wasStarting = starting !== null;
    starting = null;
    const recording = release();
    if (!recording && !wasStarting) return;
    set({ phase: 'idle', status: '' });
    callbacks().onDictating?.(false);
    if (recording) callbacks().onLive?.(join(recording.said, recording.open), true);
  }

  function showProgress({ state: step, received, total }: Parameters<Parameters<HostApi['onDictationProgress']>[0]>[0]): void {
    // The model is checked before every recognition; only the first time does the person wait for it.
    if (state.phase !== 'preparing' && step !== 'downloading') return;
    if (step === 'checking') set({ status: t('Getting dictation ready') });
    else if (step === 'ready') set({ status: '' });
    else if (total) {
      const values = { size: Math.round(total / 1_000_000), n: Math.floor((received / total) * 100) };
      set({ status: t('Downloading the speech model ({size} MB), {n}%. This happens once.', values) });
    }
  }

  return {
    getState: () => state,
    subscribe(listener: () => void) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
    start: () => (state.phase === 'idle' ? start() : Promise.resolve()),
    finish,
    cancel,
    /** For as long as the button is on the screen. */
    attend(): () => void {
      gone = false;
      const stops = [bridge().onDictationProgress(showProgress), bridge().onDictationCancelled(unseen)];
      return () => {
        for (const stop of stops) stop();
        clearTimeout(statusTimer);
        gone = true;
        starting = null;
        // Whoever goes to another chat has said what they said.
        if (live) void finish();
        else if (state.phase !== 'transcribing') cancelRequest();
      };
    },
  };
}
