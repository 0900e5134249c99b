/*
 * Drives createCall through whole calls, with the browser's audio, the microphone, the bridge and
 * the clock replaced by fakes, and checks the state, the callbacks and what is posted to the
 * service. setUp builds the fakes, begins the call through attend and hands back the means to
 * steer it; a test then waits with settle until the start has reached its transport. The default
 * transport leaves the line to the test, which makes the call live and adds the speech itself. The
 * room tests put the real startRoom on a fake client instead, so that client events travel through
 * it into the call.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { createCall, type Transports } from './call';
import { type RoomClient, startRoom } from './room';
import type { CallLine, Session } from './transport';
import { addUsage, NO_TOKENS } from './usage';
import { savedVoice } from './voices';

const track = () => ({ kind: 'audio', enabled: true, readyState: 'live', stop: vi.fn() });
class FakeAudio {
  state = 'running';
  /**
   * The source points back at this same object because levelOf takes its analyser from
   * source.context.
   */
  createMediaStreamSource = () => ({ context: this, connect() {} });
  createAnalyser = () => ({ getByteTimeDomainData() {} });
  async close() {
    // Closing has to show in the state: release reads it and leaves a closed context alone.
    this.state = 'closed';
  }
}

type Reply = { status?: number; body?: object };

/** A call whose transport is in the test's hand; `carried` is what it was given and what it opened. */
function setUp(transports: Partial<Transports> = {}, replies: Record<string, Reply | Error> = {}) {
  // One track for each time the microphone was opened, in order, so that index 0 belongs to the
  // start that setUp made.
  const microphones: ReturnType<typeof track>[] = [];
  vi.stubGlobal('AudioContext', FakeAudio);
  vi.stubGlobal('MediaStream', class {});
  const getUserMedia = vi.fn(async () => {
    const own = track();
    microphones.push(own);
    // Both getters hand out the same track object, so a stop or a mute by either way shows on the
    // one that the test holds.
    return { getTracks: () => [own], getAudioTracks: () => [own] };
  });
  vi.stubGlobal('navigator', { mediaDevices: { getUserMedia } });
  let unseen = () => {};
  const steps: [step: string, body: Record<string, unknown>][] = [];
  const voice = async (step: string, body: Record<string, unknown>) => {
    steps.push([step, body]);
    // Looked up at each post, so a test may exchange a reply in the middle of a call. An Error
    // becomes the bridge's own failure; an object only overrides the defaults, so { status: 500 }
    // keeps an empty body.
    const reply = replies[step] ?? {};
    if (reply instanceof Error) return { ok: false, error: reply.message };
    return { ok: true, value: { status: 200, body: {}, ...reply } };
  };
  const bridge = {
    engine: { voice },
    dictationPermission: vi.fn(async (): Promise<object> => ({ ok: true })),
    // Keeps the handler that attend registers, so that hide can act as the closing window.
    onDictationCancelled: (handler: () => void) => {
      unseen = handler;
      return () => {};
    },
  };
  const callbacks = { onChat: vi.fn(), onSpoken: vi.fn(), onTranscript: vi.fn() };
  const carried: { line: CallLine; session: Session }[] = [];
  // Takes the call at once and returns true, so connect tries no other way. The call stays in
  // 'starting' until the test calls line.live.
  const carry = async (line: CallLine) => {
    // The session kept is the one that line.carry returns, not the literal passed in: the call
    // compares sessions by identity. The ids run s1, s2 and so on, since the length is read before
    // the push.
    carried.push({ line, session: line.carry({ engine: 'simli', id: `s${carried.length + 1}`, close: async () => undefined }) });
    return true;
  };
  const call = createCall({
    bridge: () => bridge as never,
    callbacks: () => callbacks,
    conversationId: 'chat',
    transports: { startRoom: carry, startPeer: async () => 'done', startSocket: async () => {}, ...transports },
  });
  // The first start is already under way when setUp returns, so tests that need another one call
  // begin again.
  const leave = call.attend();
  // Moves the clock by nothing but lets waiting promises go on, so times measured afterwards still
  // count from zero.
  const settle = () => vi.advanceTimersByTimeAsync(0);
  // The bodies of the 'end' posts, which is how a test counts what the service was told of
  // finished or abandoned sessions.
  const reports = () => steps.filter(([step]) => step === 'end').map(([, body]) => body);
  return { call, bridge, callbacks, carried, leave, settle, steps, reports, microphones, getUserMedia, hide: () => unseen(), state: call.getState };
}

beforeEach(() => {
  localStorage.clear();
  // Has to come before setUp: createCall takes hold of Date.now when it is made, and the limits
  // below are measured with it.
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

describe('a call', () => {
  it('joins what one speaker says, and ends with a report, the transcript and a summary', async () => {
    const { call, carried, settle, reports, callbacks, state, microphones } = setUp(
      {},
      { end: { body: { seconds: 4, conversationId: 'new', leftSeconds: 90 } } },
    );
    await settle();
    const { line, session } = carried[0]!;
    line.live(session);
    line.add('user', 'What ');
    line.add('user', 'now?');
    line.add('assistant', 'Lunch.');
    // 4 250 ms are 17 ticks of 250 ms, so elapsed reads 4.25, while the report rounds to tenths:
    // 42.5 becomes 43, which is 4.3.
    await vi.advanceTimersByTimeAsync(4_250);
    const lines = [
      { role: 'user', text: 'What now?' },
      { role: 'assistant', text: 'Lunch.' },
    ];
    expect(state()).toMatchObject({ phase: 'live', lines, elapsed: 4.25 });
    // What was said is known before the call ends.
    expect(callbacks.onSpoken).toHaveBeenLastCalledWith(expect.objectContaining({ sessionId: 's1', transcript: lines }));
    await call.end();
    // The conversation is still 'chat' here, because the report is built before the service's
    // answer names 'new'. The fake close measures nothing, so seconds equals wallSeconds.
    expect(reports()).toEqual([{ sessionId: 's1', seconds: 4.3, wallSeconds: 4.3, conversationId: 'chat', transcript: lines, engine: 'simli' }]);
    expect(callbacks.onTranscript).toHaveBeenCalledExactlyOnceWith(lines);
    // The summary prefers the service's 4 seconds to the 4.3 measured here.
    expect(state()).toMatchObject({ phase: 'done', summary: { seconds: 4, conversationId: 'new', leftSeconds: 90 }, error: '' });
    expect(microphones[0]!.stop).toHaveBeenCalled();
  });

  it('keeps to the time it was given, also when somebody joins later', async () => {
    const { carried, settle, state } = setUp();
    await settle();
    const { line, session } = carried[0]!;
    line.accept({ maxSeconds: 10 });
    line.live(session);
    await vi.advanceTimersByTimeAsync(6_000);
    // A second live must not restart the count. If it did, only 4.1 seconds would have passed at
    // the end and the limit of 10 would not be reached.
    line.live(session);
    await vi.advanceTimersByTimeAsync(4_100);
    expect(state()).toMatchObject({ phase: 'done', error: 'This call reached its time limit.' });
  });

  it('ends after the fourth beat in a row that nobody heard', async () => {
    const { carried, settle, state } = setUp({}, { beat: new Error('gone') });
    await settle();
    carried[0]!.line.live(carried[0]!.session);
    // Beats go out at 30, 60, 90 and 120 seconds. At 119 three have been missed and the call goes
    // on; the fourth ends it.
    await vi.advanceTimersByTimeAsync(119_000);
    expect(state().phase).toBe('live');
    await vi.advanceTimersByTimeAsync(1_500);
    expect(state()).toMatchObject({ phase: 'done', error: expect.stringContaining('lost track of it') });
  });

  it('goes on in another voice without a summary', async () => {
    const { call, carried, settle, callbacks, state, reports } = setUp();
    await settle();
    carried[0]!.line.live(carried[0]!.session);
    carried[0]!.line.add('user', 'Hi');
    await call.chooseVoice('omar');
    await settle();
    // The words of the first call are still handed over and reported; only the summary is left
    // out. The second call has no lines yet and waits in 'starting'.
    expect(callbacks.onTranscript).toHaveBeenCalledOnce();
    expect(reports()).toHaveLength(1);
    expect(carried.map(({ line }) => line.voice)).toEqual(['sara', 'omar']);
    expect([state().phase, state().lines, savedVoice.get()]).toEqual(['starting', [], 'omar']);
  });

  it('has questions answered in writing, with the request that no caption holds yet', async () => {
    const replies: Record<string, Reply> = { answer: { body: { text: 'Blue.' } } };
    const { carried, settle, steps } = setUp({}, replies);
    await settle();
    const { line, session } = carried[0]!;
    line.add('user', 'Which colour is it?');
    // 'Which colour' is part of a line already spoken, so the transcript goes out as it is, with
    // one entry. 'Why?' is in none, so it is added for that post and two entries go out.
    expect(await line.answer(session, 'Which colour')).toBe('Blue.');
    replies.answer = { status: 500 };
    // A refused status gives a sentence that can be spoken, not an exception.
    expect(await line.answer(session, 'Why?')).toMatch(/^I could not get an answer/);
    const sent = steps.filter(([step]) => step === 'answer').map(([, { transcript }]) => (transcript as unknown[]).length);
    expect(sent).toEqual([1, 2]);
  });
});

describe('when a call does not begin', () => {
  it('three attempts go by before it says so', async () => {
    const startPeer = vi.fn(async (): Promise<'late'> => 'late');
    const { settle, state, microphones } = setUp({ startRoom: async () => false, startPeer });
    await settle();
    expect(startPeer).toHaveBeenCalledTimes(3);
    // retry is back at 0 after the last attempt, so the screen does not announce another one.
    expect(state()).toMatchObject({ phase: 'failed', retry: 0, error: expect.stringContaining('The voice service did not connect.') });
    expect(microphones[0]!.stop).toHaveBeenCalled();
  });

  it('the service is told of a session that carried none', async () => {
    const startRoom = async (line: CallLine) => {
      // The session is opened before the failure, so the service holds something that must be
      // closed there. The report carries no seconds, no words and no conversation, although the
      // call was given 'chat'.
      line.carry({ engine: 'simli', id: 's', close: async () => undefined });
      throw new Error('The room is full.');
    };
    const { settle, state, reports } = setUp({ startRoom });
    await settle();
    expect(state()).toMatchObject({ phase: 'failed', error: 'The room is full.' });
    expect(reports()).toEqual([{ sessionId: 's', seconds: 0, wallSeconds: 0, conversationId: null, transcript: [] }]);
  });

  it.each([
    ['Enable it in System Settings', 'Enable it in System Settings'],
    ['x', 'Allow the microphone for Agent Vantle in your system settings, then try again.'],
  ])('a microphone that is refused with "%s" reads "%s"', async (given, shown) => {
    const { call, bridge, settle, state } = setUp();
    // setUp's own start has already asked for permission and got it. The new answer therefore
    // counts for the start that begin makes, which also cancels the earlier one.
    bridge.dictationPermission.mockResolvedValue({ error: given });
    call.begin();
    await settle();
    expect(state()).toMatchObject({ phase: 'failed', error: shown });
  });
});

describe('nothing listens', () => {
  it.each(['leave', 'hide'] as const)('after %s, whether the call is live or only on its way', async (how) => {
    const live = setUp();
    await live.settle();
    live.carried[0]!.line.live(live.carried[0]!.session);
    live[how]();
    await live.settle();
    // Exactly one report: leaving and hiding both go through end, which a second call finds with
    // nothing running.
    expect([live.microphones[0]!.stop.mock.calls.length > 0, live.reports().length]).toEqual([true, 1]);

    // A transport that never answers keeps the start waiting in connect with no session, so the
    // microphone has to be released by drop and not by end.
    const waiting = setUp({ startRoom: () => new Promise(() => {}) });
    await waiting.settle();
    waiting[how]();
    expect(waiting.microphones[0]!.stop).toHaveBeenCalled();
  });

  it('once the person has hung up, though the service has not answered yet', async () => {
    // Holds the resolver, so the test decides when the transport answers, here after the person
    // has hung up.
    let found = (_carried: boolean) => {};
    const { call, settle, state, microphones, steps } = setUp({
      startRoom: () =>
        new Promise((resolve) => {
          found = resolve;
        }),
    });
    await settle();
    await call.end();
    expect([state().phase, microphones[0]!.stop.mock.calls.length > 0]).toEqual(['done', true]);
    // The late 'false' would normally lead on to the peer attempts; since the start is cancelled,
    // connect returns and nothing is posted.
    found(false);
    await settle();
    expect([state().phase, steps]).toEqual(['done', []]);
  });
});

describe('a room', () => {
  // Runs startRoom on a client made of plain functions. `present` says whether the voice is in the
  // room from the beginning or has yet to come.
  function enter(replies: Record<string, Reply>, present: boolean) {
    const handlers: Record<string, (event: never) => void> = {};
    const room = {
      // Keeps one handler for each event name, so the test can fire an event by calling it.
      on: (name: string, handler: (event: never) => void) => Object.assign(handlers, { [name]: handler }),
      join: vi.fn(async () => {}),
      participants: () => ({ me: { local: true }, ...(present && { voice: { local: false } }) }),
      leave: vi.fn(async () => {}),
      destroy: vi.fn(async () => {}),
    };
    const parts = setUp({ startRoom: (line) => startRoom(line, async () => room as unknown as RoomClient) }, replies);
    // Sends a message as the room would. The label can be changed to show that messages of another
    // kind are left alone.
    const say = (type: string, data: object, label = 'rtvi-ai') => handlers['app-message']!({ data: { label, type, data } } as never);
    return { ...parts, room, handlers, say };
  }
  const simli = { body: { roomUrl: 'https://room.example', sessionId: 'r', maxSeconds: 60 } };

  it('is live once the voice is there, takes its captions, and ends when it leaves', async () => {
    const { settle, state, say, handlers, room } = enter({ simli }, true);
    await settle();
    expect(state().phase).toBe('live');
    say('bot-transcription', { text: 'Hello' });
    // An unfinished caption is followed by the whole phrase, so taking both would write the
    // beginning twice.
    say('user-transcription', { text: 'Hel', final: false });
    say('user-transcription', { text: 'Hello you', final: true });
    say('bot-transcription', { text: 'x' }, 'other');
    expect(state().lines.map(({ text }) => text)).toEqual(['Hello', 'Hello you']);
    handlers['participant-left']!({ participant: { local: false } } as never);
    await settle();
    expect(state()).toMatchObject({ phase: 'done', error: 'The voice service ended the call.' });
    expect(room.destroy).toHaveBeenCalledOnce();
  });

  it('that no voice enters within 12 seconds is given up', async () => {
    const { settle, state, reports, room } = enter({ simli }, false);
    await settle();
    await vi.advanceTimersByTimeAsync(12_000);
    expect(state()).toMatchObject({ phase: 'failed', error: 'The voice did not connect. Try again in a moment.' });
    // The time spent waiting is reported as wallSeconds, apart from the zero seconds of talk.
    expect(reports()).toMatchObject([{ sessionId: 'r', seconds: 0, wallSeconds: 12 }]);
    expect(room.leave).toHaveBeenCalled();
  });

  it('that the person left while waiting is no failure', async () => {
    const { call, settle, state, reports } = enter({ simli }, false);
    await settle();
    await call.end();
    // Lets the 12 seconds pass after the hang-up: the room's own waiting must add neither a
    // failure nor a second report.
    await vi.advanceTimersByTimeAsync(12_000);
    expect([state().phase, reports().length]).toEqual(['done', 1]);
  });
});

it('adds up tokens', () => {
  // The entry without a modality adds nothing, VIDEO counts with the text that went in, and
  // thoughts count with the text that came out.
  const usage = { promptTokensDetails: [{ modality: 'AUDIO', tokenCount: 5 }, { modality: 'VIDEO', tokenCount: 2 }, {}], thoughtsTokenCount: 4 };
  const total = addUsage(addUsage(NO_TOKENS, usage), { responseTokensDetails: [{ modality: 'AUDIO', tokenCount: 1 }] });
  // A missing usage leaves the total as it was, and NO_TOKENS still reads 0, so adding does not
  // write into its first argument.
  expect([total, addUsage(total, undefined), NO_TOKENS.audioIn]).toEqual([{ audioIn: 5, textIn: 2, audioOut: 1, textOut: 4 }, total, 0]);
});
