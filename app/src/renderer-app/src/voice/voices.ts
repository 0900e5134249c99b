/** The voices a person can talk with. The service knows which vendor's voice stands behind each. */
import { savedValue } from '../saved-value';

export interface Voice {
  id: string;
  name: string;
  accent: string;
}

const voice = (name: string, accent: string): Voice => ({ id: name.toLowerCase(), name, accent });

/** In the order of the menu; the first is the one that nobody has chosen. */
export const VOICES: readonly Voice[] = [
  voice('Sara', 'Warm, clear'),
  voice('Sofia', 'Bright, friendly'),
  voice('Alia', 'Calm, gentle'),
  voice('Ahmed', 'Deep, steady'),
  voice('Josef', 'Confident, clear'),
  voice('Lina', 'Soft, bright'),
  voice('Nour', 'Balanced, clear'),
  voice('Karim', 'Deep, warm'),
  voice('Omar', 'Soft, expressive'),
  voice('Yousef', 'Calm, steady'),
  voice('Maya', 'Clear, polished'),
  voice('Laila', 'Light, soft'),
  voice('Rania', 'Bright, cheerful'),
  voice('Sam', 'Even, clear'),
  voice('Tariq', 'Deep, steady'),
  voice('Adam', 'Low, smooth'),
  voice('Fadi', 'Low, relaxed'),
  voice('Hadi', 'Warm, balanced'),
  voice('Sami', 'Easygoing'),
  voice('Ziad', 'Clear, confident'),
  voice('Rami', 'Upbeat'),
];

export const voiceFor = (id: unknown): Voice => VOICES.find((known) => known.id === id) ?? VOICES[0]!;

/** Also read by "Read aloud". */
export const savedVoice = savedValue('av.voice.v2', (id) => voiceFor(id).id);
