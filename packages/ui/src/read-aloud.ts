/** Reads an answer aloud: piece by piece from a registered source, else with the system's own voice. */
import { speechText } from './assistant/speech-text';

/** Audio data, an address, "minutes" when the account has no voice minutes left, or nothing. */
export type SpeechAudio = Blob | string | null | undefined;
export type SpeechSource = (text: string, voice: string) => Promise<SpeechAudio>;

/** True when nothing was said because there is no voice. */
type OnEnd = (voiceless?: boolean) => void;

const PIECE = 1500;
const EARLIEST_BREAK = 0.4;
const VOICE_KEY = 'av.voice.v2';
const DEFAULT_VOICE = 'sara';
const VOICES_LOAD_MS = 2000;

let source: SpeechSource | null = null;
let stopCurrent: (() => void) | null = null;
const cache = new Map<string, Promise<string | null>>();

export function setSpeechSource(next: SpeechSource): void {
  source = next;
}

function savedVoice(): string {
  try {
    return localStorage.getItem(VOICE_KEY) || DEFAULT_VOICE;
  } catch {
    return DEFAULT_VOICE; // Storage is closed to this page
  }
}

/** Cuts a text at sentence ends where it can, else between words. */
export function chunkSpeech(text: string, size = PIECE): string[] {
  const pieces: string[] = [];
  let rest = text.trim();
  while (rest.length > size) {
    const head = rest.slice(0, size);
    const mark = Math.max(...['. ', '! ', '? ', '؟ ', '\n'].map((end) => head.lastIndexOf(end)));
    const space = head.lastIndexOf(' ');
    const earliest = size * EARLIEST_BREAK;
    const end = mark > earliest ? mark + 1 : space > earliest ? space : size;
    pieces.push(rest.slice(0, end).trim());
    rest = rest.slice(end).trim();
  }
  if (rest) pieces.push(rest);
  return pieces;
}

/** The address of a piece's audio. A prefetch and the later play share one request; a piece that got nothing is asked for again. */
function speechAudio(piece: string, voice: string): Promise<string | null> {
  const key = `${voice}\n${piece}`;
  const known = cache.get(key);
  if (known) return known;
  const asked = Promise.resolve()
    .then(() => source?.(piece, voice))
    .then((audio) => (audio instanceof Blob ? URL.createObjectURL(audio) : audio || null))
    .catch(() => null) // Without this audio the system's voice reads.
    .then((address) => {
      if (!address) cache.delete(key);
      return address;
    });
  cache.set(key, asked);
  return asked;
}

function speakWithSystem(text: string, onEnd: OnEnd): void {
  const speech = window.speechSynthesis;
  if (!speech || typeof SpeechSynthesisUtterance === 'undefined') {
    onEnd(true);
    return;
  }
  const spoken = speechText(text);
  const utterance = new SpeechSynthesisUtterance(spoken.text);
  utterance.lang = spoken.lang;
  utterance.onend = () => onEnd();
  // Being stopped is no failure; whatever else ends it here leaves the answer unread.
  utterance.onerror = ({ error }) => onEnd(error !== 'interrupted' && error !== 'canceled');
  speech.cancel();
  speech.speak(utterance);
  // Voices may load late, but where there are none the utterance never ends by itself.
  if (speech.getVoices?.().length === 0) setTimeout(() => speech.getVoices().length || onEnd(true), VOICES_LOAD_MS);
}

function silenceSystem(): void {
  try {
    window.speechSynthesis?.cancel();
  } catch {
    // Nothing was being said.
  }
}

/** Starts reading and returns the way to stop. `onEnd` runs once, however the reading ends. */
export function speakText(text: string, onEnd: OnEnd): () => void {
  stopCurrent?.();
  const pieces = chunkSpeech(speechText(text).text);
  const voice = savedVoice();
  let ended = false;
  let player: HTMLAudioElement | null = null;

  const end: OnEnd = (voiceless) => {
    if (ended) return;
    ended = true;
    if (stopCurrent === stop) stopCurrent = null;
    onEnd(voiceless);
  };
  const stop = () => {
    player?.pause();
    silenceSystem();
    end();
  };
  stopCurrent = stop;

  const play = async (index: number) => {
    if (ended) return;
    if (index >= pieces.length) return end();
    const address = await speechAudio(pieces[index]!, voice);
    if (ended) return;
    if (!address || address === 'minutes') return index === 0 ? speakWithSystem(text, end) : end();
    if (pieces[index + 1]) void speechAudio(pieces[index + 1]!, voice);
    player ??= new Audio();
    player.onended = () => void play(index + 1);
    player.onerror = () => end();
    player.src = address;
    await player.play().catch(() => end());
  };

  if (!pieces.length) end();
  else if (source) void play(0);
  else speakWithSystem(text, end);
  return stop;
}
