/** A voice call from its start to its summary: three ways to carry it, the time limit, and what the service is told at the end. */
import type { HostApi } from '@agent-vantle/contract';
import { record } from '@agent-vantle/contract/reading';
import { call as unwrap } from '../bridge';
import { stopTracks } from '../dictation/capture';
import { msg } from '../i18n';
import { type Level, meter } from './levels';
import { startPeer } from './peer';
import { startRoom } from './room';
import { startSocket } from './socket';
import { type Answer, type CallLine, type Closed, type Line, NOT_STARTED, type Session, textIn } from './transport';
import { savedVoice, voiceFor } from './voices';

/**
 * A start goes from 'starting' to 'live', or to 'failed' if no call comes of it. A live call
 * passes through 'ending' to 'done'. Hanging up during 'starting' leads straight to 'done'.
 */
export type Phase = 'starting' | 'live' | 'ending' | 'done' | 'failed';

export interface Summary {
  /**
   * The service's figure if it gave one, else the session's own, else the time measured here.
   */
  seconds: number;
  conversationId: string | null;
  /**
   * Null when the service did not say, which is not the same as 0 left.
   */
  leftSeconds: number | null;
}

export interface CallState {
  phase: Phase;
  /**
   * Has a meaning only while the phase is 'starting': the microphone is opened first, then a
   * transport is sought.
   */
  step: 'mic' | 'connect';
  /** The attempt that nobody answered, while the next one is made. */
  retry: number;
  lines: readonly Line[];
  /**
   * Counted from the moment the call went live, not from the start, and left at its last value
   * when the call ends.
   */
  elapsed: number;
  /** The seconds this call may last; 0 is no limit. */
  maxSeconds: number;
  muted: boolean;
  /** Questions that are being answered in writing. */
  thinking: number;
  voice: string;
  summary: Summary | null;
  /**
   * Holds the failure in 'failed' and the reason in 'done'; empty when the person ended the call.
   */
  error: string;
  /** The far side's sound. */
  stream: MediaStream | null;
}

/** What the service is told of a call. */
export interface CallReport extends Record<string, unknown> {
  /** The service's id of the call. */
  sessionId: string;
  conversationId: string | null;
  transcript: Line[];
}

export interface CallCallbacks {
  onChat(conversationId: string): void;
  /** With every piece of speech: what the service is told at the call's end, as it would be now. */
  onSpoken(report: CallReport): void;
  /**
   * Comes after the service was told of the end, and not at all when nothing was said.
   */
  onTranscript(lines: Line[]): void;
}

/** The ways to carry a call, in the order in which they are tried. */
export interface Transports {
  /**
   * True means that the room has dealt with the call; false passes it on to startPeer.
   */
  startRoom: (line: CallLine) => Promise<boolean>;
  /**
   * 'late' asks for another attempt, 'elsewhere' hands the call to startSocket, and 'done' stops
   * the search.
   */
  startPeer: (line: CallLine) => Promise<'done' | 'late' | 'elsewhere'>;
  startSocket: (line: CallLine) => Promise<void>;
}

export interface CallParts {
  bridge: () => Pick<HostApi, 'dictationPermission' | 'onDictationCancelled'> & { engine: Pick<HostApi['engine'], 'voice'> };
  callbacks: () => CallCallbacks;
  /**
   * Only the first value. Once the service names a conversation, that one is used, also for the
   * next call from the same screen.
   */
  conversationId: string | null;
  transports?: Transports;
  now?: () => number;
}

const TICK_MS = 250;
const BEAT_MS = 30_000;
/**
 * With a beat each 30 seconds, four in a row without a good answer mean two minutes without
 * contact.
 */
const MOST_MISSES = 4;
const ATTEMPTS = 3;

const ALLOW = msg('Allow the microphone for Agent Vantle in your system settings, then try again.');
const TIME_IS_UP = msg('This call reached its time limit.');
const LOST = msg('The call ended because Agent Vantle lost track of it. Start a new call to go on.');
const UNSEEN = msg('The call ended because the window was closed.');
const NO_SERVER = msg('The voice service did not connect. Check your internet connection and try again in a moment.');
const NO_ANSWER = 'I could not get an answer to that just now. Please ask again.';

/**
 * The voice is not in here, so a new start keeps the one that was chosen.
 */
const FRESH = { phase: 'starting', step: 'mic', retry: 0, lines: [], elapsed: 0, muted: false, summary: null, error: '', stream: null } as const;

/** One start and the call that came of it. */
interface Attempt {
  /**
   * Set by drop and read after each wait of a start, because a promise on its way cannot be taken
   * back.
   */
  cancelled: boolean;
  /** It had a call, and that has ended. */
  ended: boolean;
  /**
   * Kept with the attempt and not only in the state, so that late words of an earlier call cannot
   * get into the next one.
   */
  lines: Line[];
  mic?: MediaStream;
  audio?: AudioContext;
}

const silent: Level = () => 0;

export function createCall({ bridge, callbacks, conversationId, transports = { startRoom, startPeer, startSocket }, now = Date.now }: CallParts) {
  let state: CallState = { ...FRESH, maxSeconds: 0, thinking: 0, voice: savedVoice.get() };
  const listeners = new Set<() => void>();
  // Handed out once to the screen. Its two functions are exchanged, but the object must stay the
  // same or the screen would go on reading the old one.
  const levels = { microphone: silent, voice: silent };
  // `attempt` is the newest start, whether or not it has a call; `running` is the session that has
  // one. Comparing the two tells code that has waited whether it still speaks for the current
  // call.
  let attempt: Attempt | null = null;
  let running: { session: Session; attempt: Attempt } | null = null;
  let timers: ReturnType<typeof setInterval>[] = [];

  // The one place where the state changes. It makes a new object each time, so a subscriber can
  // tell a change by identity, and any change outside 'live' also stops the tick and the beat.
  function set(change: Partial<CallState>): void {
    state = { ...state, ...change };
    if (state.phase !== 'live') {
      for (const timer of timers) clearInterval(timer);
      timers = [];
    }
    for (const listener of listeners) listener();
  }

  // An answer with a refusing status comes back with ok false, while a failing bridge rejects.
  // Callers therefore handle both, mostly by turning the rejection into null.
  async function post(step: string, body: Record<string, unknown>): Promise<Answer> {
    const { status, body: answer } = await unwrap(bridge().engine.voice(step, body));
    return { ok: status >= 200 && status < 300, status, body: record(answer) };
  }

  // May run twice for one attempt, for instance from drop and again when the start notices that it
  // was cancelled.
  function release({ mic, audio }: Attempt): void {
    if (mic) stopTracks(mic);
    if (audio && audio.state !== 'closed') void audio.close().catch(() => undefined); // there is nothing left to close
  }

  async function openMic(): Promise<MediaStream> {
    const answer = await bridge()
      .dictationPermission()
      .catch(() => null); // the browser's own answer decides
    // Only an explicit error stops here. If the question itself failed, getUserMedia decides.
    if (answer && 'error' in answer && answer.error) throw new Error(answer.error);
    return navigator.mediaDevices.getUserMedia({ audio: { echoCancellation: true, noiseSuppression: true } });
  }

  function goLive(session: Session): void {
    // Once a call: who joins later starts no new count.
    if (running?.session !== session || state.phase === 'live') return;
    // Replaces the time that carry noted, so the wait for the far side does not count as talk.
    session.startedAt = now();
    set({ phase: 'live', retry: 0 });
    let misses = 0;
    const beat = async () => {
      const answer = await post('beat', { sessionId: session.id }).catch(() => null);
      // The call may have ended or been replaced while the beat was out; its answer must not touch
      // the next one.
      if (running?.session !== session) return;
      // One good answer clears the count, so only misses in a row end the call.
      misses = answer?.ok ? 0 : misses + 1;
      if (answer?.ok && answer.body.stop === true) void end(TIME_IS_UP);
      else if (misses >= MOST_MISSES) void end(LOST);
    };
    const tick = () => {
      const elapsed = (now() - session.startedAt) / 1000;
      set({ elapsed });
      if (state.maxSeconds > 0 && elapsed >= state.maxSeconds) void end(TIME_IS_UP);
    };
    // Must follow the set above, which clears the timers unless the phase is 'live'. A session of
    // the engine 'gemini' gets the tick but no beat.
    timers = [setInterval(tick, TICK_MS), ...(session.engine === 'gemini' ? [] : [setInterval(() => void beat(), BEAT_MS)])];
  }

  // Rounded to tenths of a second: 4 250 ms give 4.3.
  const secondsOf = ({ startedAt }: Session) => Math.round((now() - startedAt) / 100) / 10;
  // `seconds` falls back to wallSeconds unless closing the session gave its own measure. The lines
  // are copied, so words that come later do not change a report already handed out.
  const reportOf = ({ id, engine }: Session, { lines }: Attempt, wallSeconds: number, { seconds = wallSeconds, net, gemini }: Closed = {}): CallReport => ({
    sessionId: id,
    seconds,
    wallSeconds,
    conversationId,
    transcript: lines.map(({ role, text }) => ({ role, text })),
    engine,
    ...(net && { net }),
    ...(gemini && { gemini }),
  });

  /** `switching`: another call follows at once, so that there is no summary. */
  async function end(reason = '', switching = false): Promise<void> {
    const ended = running;
    if (!ended) return;
    // Cleared before the first wait. A second end then returns at once, and the transport learns
    // from carries that the session is no longer its own.
    running = null;
    // Closing can make the transport's promise reject; with this mark, start does not turn that
    // into a failure.
    ended.attempt.ended = true;
    const { session } = ended;
    if (!switching) set({ phase: 'ending' });
    // Taken before the goodbye, so that a slow close does not lengthen the call.
    const wallSeconds = secondsOf(session);
    // Saying goodbye may take a while; nobody listens meanwhile.
    stopTracks(ended.attempt.mic!);
    const closed: Closed = (await session.close().catch(() => undefined)) ?? {};
    release(ended.attempt);
    const report = reportOf(session, ended.attempt, wallSeconds, closed);
    const answer = await post('end', report).catch(() => null);
    const measured = answer?.ok ? answer.body : null;
    // Kept for the next call from this screen, so its words go to the same conversation.
    if (measured) conversationId = textIn(measured, 'conversationId') || conversationId;
    if (report.transcript.length > 0) callbacks().onTranscript(report.transcript);
    // If another start was made during the waits above, or the screen has gone, the state is no
    // longer this call's to write.
    if (switching || attempt !== ended.attempt) return;
    const number = (value: unknown) => (typeof value === 'number' ? value : null);
    const summary: Summary = {
      seconds: number(measured?.seconds) ?? closed.seconds ?? wallSeconds,
      conversationId: measured ? textIn(measured, 'conversationId') || null : null,
      leftSeconds: number(measured?.leftSeconds),
    };
    set({ phase: 'done', summary, error: reason });
  }

  /** What a transport may do with the call that this start becomes. */
  function lineOf(mine: Attempt, mic: MediaStream, audio: AudioContext): CallLine {
    const carries = (session: Session) => running?.session === session;
    const abandon = (sessionId: string, wallSeconds = 0) =>
      void post('end', { sessionId, seconds: 0, wallSeconds, conversationId: null, transcript: [] }).catch(() => undefined); // it ends by itself in time
    return {
      mic,
      audio,
      // Read afresh each time, since accept may change it during the call. The voice below is
      // fixed when the line is made.
      get conversationId() {
        return conversationId;
      },
      voice: state.voice,
      cancelled: () => mine.cancelled,
      post,
      accept(body) {
        const named = textIn(body, 'conversationId');
        if (named) {
          conversationId = named;
          callbacks().onChat(named);
        }
        // A limit that is missing or not a number becomes 0, which is no limit.
        if (!mine.cancelled) set({ maxSeconds: Number(body.maxSeconds) || 0 });
      },
      carry(given) {
        // Adds a provisional start time, from which the wait is measured if the call never goes
        // live. Transports must go on with this returned copy, because it is the one that carries
        // compares.
        const session = { ...given, startedAt: now() };
        running = { session, attempt: mine };
        return session;
      },
      carries,
      abandon,
      async giveUp(session, wallSeconds) {
        if (!carries(session)) return;
        // Cleared first, so that an end arriving during the close does not report the same session
        // again.
        running = null;
        await session.close().catch(() => undefined); // nobody was there
        abandon(session.id, wallSeconds);
      },
      live: goLive,
      add(role, text) {
        const last = mine.lines.at(-1);
        // Puts a new object in place of the last one: the old one may already be in a state that
        // the screen holds. 'What ' and 'now?' by the same speaker become one line, 'What now?'.
        if (last?.role === role) mine.lines[mine.lines.length - 1] = { role, text: last.text + text };
        else mine.lines.push({ role, text });
        // A fresh array, so that what depends on the lines notices the change.
        if (attempt === mine) set({ lines: [...mine.lines] });
        if (running?.attempt === mine) callbacks().onSpoken(reportOf(running.session, mine, secondsOf(running.session)));
      },
      async answer({ id }, request = '') {
        // A count and not a flag, because a second question may come before the first is answered.
        set({ thinking: state.thinking + 1 });
        // A question may reach this point before its caption. It is added to this one transcript
        // and not to the lines, where the caption would then double it.
        const isSaid = !request || mine.lines.some(({ role, text }) => role === 'user' && text.includes(request));
        const transcript = isSaid ? mine.lines : [...mine.lines, { role: 'user', text: request }];
        const answer = await post('answer', { sessionId: id, conversationId, transcript }).catch(() => null);
        set({ thinking: state.thinking - 1 });
        return (answer?.ok && textIn(answer.body, 'text')) || NO_ANSWER;
      },
      end: (reason) => void end(reason),
      play(track) {
        if (mine.cancelled) return;
        const stream = new MediaStream([track]);
        levels.voice = meter(stream, audio);
        set({ stream });
      },
      hear(level) {
        levels.voice = level;
      },
    };
  }

  /** Each way may leave the call to the next. */
  async function connect(line: CallLine): Promise<void> {
    if (await transports.startRoom(line)) return;
    for (let number = 1; number <= ATTEMPTS && !line.cancelled(); number += 1) {
      const outcome = await transports.startPeer(line);
      if (outcome === 'elsewhere') return transports.startSocket(line);
      if (outcome === 'done' || line.cancelled()) return;
      // Shows 1 after the first late attempt and 2 after the second; after the third there is no
      // next one to announce.
      set({ retry: number < ATTEMPTS ? number : 0 });
      if (number === ATTEMPTS) throw new Error(NO_SERVER);
    }
  }

  async function start(mine: Attempt): Promise<void> {
    try {
      mine.mic = await openMic();
    } catch (error) {
      const { message } = error as Error;
      if (!mine.cancelled) set({ phase: 'failed', error: message.includes('System Settings') ? message : ALLOW });
      return;
    }
    // The person may have hung up while the permission was being asked; the microphone just opened
    // has to be closed again.
    if (mine.cancelled) return release(mine);
    try {
      mine.audio = new AudioContext();
      levels.microphone = meter(mine.mic, mine.audio);
      set({ step: 'connect' });
      await connect(lineOf(mine, mine.mic, mine.audio));
      // On success the devices stay open for the call, and end releases them. Only a cancelled
      // start gives them back here.
      if (mine.cancelled) release(mine);
    } catch (error) {
      const failed = running;
      // A session was opened but the transport failed afterwards. It is taken out before the
      // close, so that end cannot report it too.
      if (failed?.attempt === mine) {
        running = null;
        await failed.session.close().catch(() => undefined); // it never carried a call
        const wallSeconds = Math.floor((now() - failed.session.startedAt) / 1000);
        void post('end', { sessionId: failed.session.id, seconds: 0, wallSeconds, conversationId: null, transcript: [] }).catch(() => undefined);
      }
      release(mine);
      // Whoever ended the call themselves is told of no failure.
      if (!mine.cancelled && !mine.ended) set({ phase: 'failed', error: (error as Error).message || NOT_STARTED });
    }
  }

  /** Whatever is still on its way finds the microphone closed. */
  function drop(): void {
    if (!attempt) return;
    attempt.cancelled = true;
    // An attempt with a running call keeps its devices for now: end stops the microphone and
    // closes the audio after the goodbye.
    if (running?.attempt !== attempt) release(attempt);
  }

  function begin(): void {
    drop();
    // Not awaited, yet it runs as far as its first wait, so `running` is free before the new
    // attempt is set. The old call then finishes in the background without touching the state.
    void end('', true);
    attempt = { cancelled: false, ended: false, lines: [] };
    Object.assign(levels, { microphone: silent, voice: silent });
    set({ ...FRESH });
    void start(attempt);
  }

  return {
    getState: () => state,
    subscribe(listener: () => void) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
    levels,
    begin,
    /** Also while the call is only on its way: whoever hangs up waits for nobody. */
    async end(): Promise<void> {
      if (running || state.phase !== 'starting') return end();
      drop();
      // With no current attempt, whatever the old start still adds does not reach the state.
      attempt = null;
      set({ phase: 'done', summary: { seconds: 0, conversationId: null, leftSeconds: null } });
    },
    async chooseVoice(id: string): Promise<void> {
      if (id === state.voice) return;
      const voice = voiceFor(id).id;
      savedVoice.set(voice);
      set({ voice });
      // After a call has ended or failed, the choice only counts for the next one.
      if (state.phase !== 'live' && state.phase !== 'starting') return;
      const before = attempt;
      drop();
      set({ ...FRESH });
      // Awaited, unlike in begin, so the new call already has the conversation that the service
      // named for the old one.
      await end('', true);
      // If the person hung up, left or began anew during the wait, another attempt or none stands
      // here, and no further call must start.
      if (attempt === before) begin();
    },
    toggleMute(): void {
      if (!running) return;
      const muted = !state.muted;
      // The tracks stay open and carry silence, so unmuting needs no new permission. A new call
      // begins unmuted with fresh tracks.
      for (const track of running.attempt.mic!.getAudioTracks()) track.enabled = !muted;
      set({ muted });
    },
    /** The call lasts no longer than its screen, and not behind a closed window. */
    attend(): () => void {
      begin();
      const stop = bridge().onDictationCancelled(() => {
        if (running) return void end(UNSEEN);
        if (state.phase !== 'starting') return;
        drop();
        attempt = null;
        set({ phase: 'failed', error: UNSEEN });
      });
      return () => {
        stop();
        // First drop, so a start on its way is cancelled, then end, so a running call is still
        // reported. Clearing the attempt last keeps late results off the state.
        drop();
        void end('', true);
        attempt = null;
      };
    },
  };
}
