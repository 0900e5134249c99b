import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { chunkSpeech, type SpeechSource, setSpeechSource, speakText } from './read-aloud';

class Player extends EventTarget {
  /**
   * Collects every player made, since the code under test creates them itself and the tests need a
   * way to reach them.
   */
  static all: Player[] = [];
  src = '';
  onended?: () => void;
  onerror?: () => void;
  pause = vi.fn();
  play = vi.fn(async () => {});
  constructor() {
    super();
    Player.all.push(this);
  }
}
const speech = { cancel: vi.fn(), speak: vi.fn(), getVoices: () => [{}] };
/**
 * Lets pending promises and very short timers run before a test looks at the result.
 */
const settled = () => new Promise((done) => setTimeout(done, 5));
const silent: SpeechSource = async () => null;

beforeEach(() => {
  Player.all = [];
  speech.speak.mockClear();
  vi.stubGlobal('Audio', Player);
  vi.stubGlobal('speechSynthesis', speech);
  vi.stubGlobal(
    'SpeechSynthesisUtterance',
    class {
      lang = '';
      constructor(readonly text: string) {}
    },
  );
});
afterEach(() => {
  setSpeechSource(silent);
  vi.unstubAllGlobals();
});

test('a text is cut at sentence ends, else between words, else anywhere', () => {
  // Each sentence is 100 characters with its space, so the 4000 in all need three pieces of at
  // most 1500.
  const sentence = `${'x'.repeat(98)}. `;
  const pieces = chunkSpeech(sentence.repeat(40));
  expect(pieces).toHaveLength(3);
  expect(pieces.every((piece) => piece.endsWith('x.'))).toBe(true);
  // Without a sentence end or a space the cut falls at the limit itself.
  expect(chunkSpeech('x'.repeat(2000)).map((piece) => piece.length)).toEqual([1500, 500]);
  expect(chunkSpeech('   ')).toEqual([]);
});

test('pieces play one after another, each asked for once; a new reading ends the old one first', async () => {
  const source = vi.fn<SpeechSource>(async (text) => `address of ${text.slice(0, 5)}`);
  setSpeechSource(source);
  // The first sentence is 1497 characters long; the second takes the text past 1500, so there are
  // two pieces.
  const text = `First ${'a'.repeat(1490)}. Second part.`;
  const ended: string[] = [];
  speakText(text, () => ended.push('one'));
  await settled();
  // Both pieces have been requested although only the first is playing.
  expect(source).toHaveBeenCalledTimes(2);
  const [player] = Player.all;
  expect(player!.src).toBe('address of First');
  player!.onended!();
  await settled();
  expect(player!.src).toBe('address of Secon');

  const stop = speakText(text, () => ended.push('two'));
  // Checked without waiting: the old reading must end inside the call that starts the new one.
  expect(ended).toEqual(['one']);
  await settled();
  stop();
  // A second stop must not report the end again.
  stop();
  expect(ended).toEqual(['one', 'two']);
  // Still two, so the repeated text used the addresses it already had.
  expect(source).toHaveBeenCalledTimes(2);
});

test('without audio for the first piece the system reads; the piece is asked for again next time', async () => {
  const source = vi.fn<SpeechSource>().mockRejectedValueOnce(new Error('offline')).mockResolvedValue('minutes');
  setSpeechSource(source);
  for (const _ of [1, 2]) {
    speakText('مرحبا بك', () => {});
    await settled();
  }
  expect(speech.speak.mock.calls.map(([utterance]) => [utterance.text, utterance.lang])).toEqual([
    ['مرحبا بك', 'ar'],
    ['مرحبا بك', 'ar'],
  ]);
  // One request for each reading: the failure of the first was not kept as an answer.
  expect(source).toHaveBeenCalledTimes(2);
});

test('without any voice the reading ends with the reason', async () => {
  vi.useFakeTimers();
  vi.stubGlobal('speechSynthesis', { ...speech, getVoices: () => [] });
  const onEnd = vi.fn();
  speakText('Hello', onEnd);
  // Fake time passes the wait for voices, as browsers may list none at first.
  await vi.advanceTimersByTimeAsync(2_000);
  // Real timers must be back for the tests that follow, whose settled() relies on them.
  vi.useRealTimers();
  expect(onEnd.mock.calls).toEqual([[true]]);
});

test('a text of code alone ends at once', () => {
  const onEnd = vi.fn();
  speakText('```\ncode\n```', onEnd);
  // No waiting here either: with nothing to read, the end comes within the call.
  expect(onEnd).toHaveBeenCalledTimes(1);
  expect(speech.speak).not.toHaveBeenCalled();
});

test.each([
  ['synthesis-failed', true],
  ['interrupted', false],
])('a voice that ends with "%s" says so only when it failed', async (error, isVoiceless) => {
  // Fails inside speak itself, so the callback's argument depends only on the error name: true for
  // a failed voice, false for an interruption.
  const speak = (utterance: { onerror(event: { error: string }): void }) => utterance.onerror({ error });
  vi.stubGlobal('speechSynthesis', { ...speech, speak });
  const onEnd = vi.fn();
  speakText('Hello', onEnd);
  await settled();
  expect(onEnd.mock.calls).toEqual([[isVoiceless]]);
});
