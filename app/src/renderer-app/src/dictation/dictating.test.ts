/*
 * Drives whole dictations without a microphone or speech model, then checks the error sentences,
 * the cut points and the WAV writer on plain values. The fake capture holds chunks of one second,
 * `toWav` turns each chunk into one byte, and the transcriber by default answers with that byte
 * count, so "6s" means that six seconds were sent. `setUp` must run inside a test, after the
 * timers are faked, because the recorder picks up its clock there. Sound pushed by `hears` becomes
 * text through timed passes or at the end of the dictation.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { createDictating, micError } from './dictating';
import { type Chunks, encodeWav, quietCut, withinLimit } from './recording';

const RATE = 4096;
/** One second of sound. */
const second = (level = 1) => new Float32Array(RATE).fill(level);

/**
 * Without `showsLive` there is no `onLive`, so no passes run and the text arrives once, through
 * `onText`.
 */
function setUp({ showsLive = true } = {}) {
  const capture = { sampleRate: RATE, chunks: [] as Float32Array[], release: vi.fn() };
  let unseen = () => {};
  const bridge = {
    dictationPrepare: vi.fn(async (): Promise<object> => ({ ok: true })),
    dictationPermission: async () => ({ ok: true }),
    dictationSettings: async () => ({ deviceId: 'desk' }),
    /** Says how many seconds it was given. */
    dictationTranscribe: vi.fn(async (audio: Uint8Array): Promise<object> => ({ text: ` ${audio.length}s ` })),
    dictationCancel: vi.fn(async () => ({ ok: true })),
    onDictationProgress: () => () => {},
    onDictationCancelled: (handler: () => void) => {
      unseen = handler;
      return () => {};
    },
  };
  const openCapture = vi.fn(async () => capture);
  const callbacks = { onLive: vi.fn(), onText: vi.fn(), onDictating: vi.fn() };
  const toWav = async (chunks: Chunks) => new Uint8Array(chunks.length);
  const toast = vi.fn();
  const dictating = createDictating({
    bridge: () => bridge as never,
    callbacks: () => (showsLive ? callbacks : { onText: callbacks.onText }),
    openCapture,
    toWav,
    toast,
  });
  const leave = dictating.attend();
  // The chunk is there before its second passes, and the async advance lets a pass that became due
  // settle its promises.
  const hears = async (seconds: number) => {
    for (let at = 0; at < seconds; at += 1) {
      capture.chunks.push(second());
      await vi.advanceTimersByTimeAsync(1000);
    }
  };
  return { dictating, bridge, capture, callbacks, openCapture, toast, leave, hears, hide: () => unseen() };
}

beforeEach(() => {
  vi.useFakeTimers();
  vi.stubGlobal('navigator', { mediaDevices: { getUserMedia() {} } });
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

describe('dictating', () => {
  it('shows what was said every three seconds, closes a long stretch, and adds the rest at the end', async () => {
    const { dictating, openCapture, callbacks, hears, capture } = setUp();
    await dictating.start();
    expect(openCapture).toHaveBeenCalledWith('desk');
    await hears(13);
    const shown = callbacks.onLive.mock.calls.map(([text]) => text);
    // The empty text comes from `start`. Passes follow at 3, 6, 9 and 12 seconds, each over the
    // open stretch from its beginning, hence "6s" and not "3s 3s".
    expect(shown).toEqual(['', '3s', '6s', '9s', expect.stringMatching(/^1\ds$/)]);
    await dictating.finish();
    expect(callbacks.onLive).toHaveBeenLastCalledWith(expect.stringMatching(/^1\ds \ds$/), true);
    expect(capture.release).toHaveBeenCalled();
    expect(dictating.getState()).toEqual({ phase: 'idle', elapsed: 13, status: '' });
  });

  it('loses no word to a pass that failed, and sends no more at once than can be taken', async () => {
    const { dictating, bridge, callbacks, hears } = setUp();
    bridge.dictationTranscribe.mockResolvedValue({ error: 'Too slow.' });
    await dictating.start();
    await hears(150);
    // The reset also forgets the failed passes, so `pieces` counts what `finish` sends: all 150
    // seconds, still open from chunk 0.
    bridge.dictationTranscribe.mockReset().mockImplementation(async (audio) => ({ text: String(audio.length) }));
    await dictating.finish();
    const pieces = bridge.dictationTranscribe.mock.calls.map(([audio]) => audio.length);
    expect(Math.max(...pieces)).toBeLessThanOrEqual(115);
    expect(pieces.reduce((sum, length) => sum + length, 0)).toBe(150);
    expect(callbacks.onLive).toHaveBeenLastCalledWith(pieces.join(' '), true);
  });

  it('keeps what was shown when the last of it fails, and says why', async () => {
    const { dictating, bridge, callbacks, hears, toast } = setUp();
    await dictating.start();
    await hears(4);
    bridge.dictationTranscribe.mockResolvedValue({ error: 'It broke.' });
    await dictating.finish();
    // The pass at three seconds had given "3s"; the failed request at the end leaves that text as
    // it was.
    expect(callbacks.onLive).toHaveBeenLastCalledWith('3s', true);
    expect(toast).toHaveBeenCalledWith('It broke.');
    expect(dictating.getState().status).toBe('It broke.');
  });

  it('writes down the last words also when the person has gone to another chat', async () => {
    const { dictating, callbacks, hears, leave, capture } = setUp();
    await dictating.start();
    await hears(5);
    leave();
    expect(capture.release).toHaveBeenCalledOnce();
    // `leave` does not wait for the words, so the test must. The open stretch is recognised again
    // from its start, so "5s" replaces the earlier "3s".
    await vi.waitFor(() => expect(callbacks.onLive).toHaveBeenLastCalledWith('5s', true));
  });

  it('tells whoever waits for its end that all words are there, or that some are not', async () => {
    const { dictating, bridge, callbacks, hears } = setUp();
    expect(await dictating.finish()).toBe(true);
    await dictating.start();
    await hears(1);
    let answer = (_text: object) => {};
    bridge.dictationTranscribe.mockReturnValue(new Promise((resolve) => (answer = resolve)));
    void dictating.finish();
    // A second call during transcription gets the promise of the first. Reading the last `onLive`
    // call as it settles shows that the text was handed over before.
    const waiting = dictating.finish().then((isWhole) => [isWhole, callbacks.onLive.mock.lastCall]);
    answer({ text: 'the last words' });
    expect(await waiting).toEqual([true, ['the last words', true]]);

    await dictating.start();
    await hears(1);
    bridge.dictationTranscribe.mockResolvedValue({ error: 'It broke.' });
    expect(await dictating.finish()).toBe(false);
    // True again, because nothing is being transcribed any more; the result of the failed
    // dictation is not repeated.
    expect(await dictating.finish()).toBe(true);
  });

  it('stops by itself after three minutes', async () => {
    const { dictating, hears, callbacks } = setUp({ showsLive: false });
    await dictating.start();
    await hears(181);
    expect(dictating.getState().phase).toBe('idle');
    expect(callbacks.onText).toHaveBeenCalledOnce();
  });

  it('puts nothing into the box when it is cancelled, not even what is being recognised', async () => {
    const { dictating, bridge, callbacks, hears } = setUp();
    let answer = (_text: object) => {};
    bridge.dictationTranscribe.mockReturnValue(new Promise((resolve) => (answer = resolve)));
    await dictating.start();
    await hears(4);
    dictating.cancel();
    // This answers the pass begun at three seconds. By then its recording is no longer the live
    // one, so the text is dropped.
    answer({ text: 'late' });
    await vi.advanceTimersByTimeAsync(1000);
    expect(callbacks.onLive.mock.calls).toEqual([
      ['', false],
      ['', true],
    ]);
    expect(bridge.dictationCancel).toHaveBeenCalledOnce();
  });
});

describe('nothing listens', () => {
  it.each(['leave', 'hide'] as const)('after %s while the microphone is being opened', async (how) => {
    const parts = setUp();
    let open = (_capture: typeof parts.capture) => {};
    parts.openCapture.mockReturnValue(new Promise((resolve) => (open = resolve)));
    const started = parts.dictating.start();
    // `start` awaits several answers before it opens the microphone; dropped any earlier, it would
    // return without reaching `openCapture`.
    await vi.waitFor(() => expect(parts.openCapture).toHaveBeenCalled(), 20_000);
    parts[how]();
    open(parts.capture);
    await started;
    expect(parts.capture.release).toHaveBeenCalledOnce();
    expect(parts.callbacks.onLive).not.toHaveBeenCalled();
  });

  it('behind a closed window, which keeps the words', async () => {
    const { dictating, capture, callbacks, hears, hide } = setUp();
    await dictating.start();
    await hears(4);
    hide();
    expect(capture.release).toHaveBeenCalledOnce();
    // Unlike `finish`, this recognises nothing more: the fourth second is dropped and the text
    // already shown is handed over at once.
    expect(callbacks.onLive).toHaveBeenLastCalledWith('3s', true);
    expect(dictating.getState().phase).toBe('idle');
  });
});

it.each([
  [{ name: 'NotAllowedError', message: 'x' }, /^Agent Vantle is not allowed/],
  [{ name: 'OverconstrainedError', message: '' }, /^No microphone was found/],
  [{ name: 'NotReadableError' }, /busy in another app/],
  [new Error('Own words.'), /^Own words\.$/],
  [{}, /^Dictation could not start\.$/],
])('%j is told as %s', (error, sentence) => {
  expect(micError(error)).toMatch(sentence);
});

describe('a recording', () => {
  it('is cut at the quietest moment of its last two seconds', () => {
    const chunks = [1, 0, 1, 1, 0.2, 0.2, 1].map(second);
    // The silence near the start is too far back; of equals the earliest counts.
    expect(quietCut(chunks, 0, 6, RATE)).toBe(5);
    expect(quietCut(chunks, 0, 7, RATE)).toBe(6);
    expect(withinLimit(chunks, 0, RATE)).toBe(7);
  });

  it('is written as 16-bit samples', () => {
    const view = new DataView(encodeWav(Float32Array.of(0, 1, -1, 2, 0.5)).buffer);
    expect([0, 1, 2, 3, 4].map((at) => view.getInt16(44 + at * 2, true))).toEqual([0, 32_767, -32_768, 32_767, 16_384]);
    // Five samples of two bytes make 10 bytes of sound; with the 36 header bytes that the size
    // field also counts, that is 46.
    expect([view.getUint32(4, true), view.getUint32(24, true), view.getUint32(40, true)]).toEqual([46, 16_000, 10]);
  });
});
