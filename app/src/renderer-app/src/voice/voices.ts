/** The voices a person can talk with. The service knows which vendor's voice stands behind each. */
import { msg } from '../i18n';
import { savedValue } from '../saved-value';

export interface Voice {
  id: string;
  name: string;
  accent: string;
}

const voice = (name: string, accent: string): Voice => ({ id: name.toLowerCase(), name, accent });

/** In the order of the menu; the first is the one that nobody has chosen. */
export const VOICES: readonly Voice[] = [
  voice('Sara', msg('Warm, clear')),
  voice('Sofia', msg('Bright, friendly')),
  voice('Alia', msg('Calm, gentle')),
  voice('Ahmed', msg('Deep, steady')),
  voice('Josef', msg('Confident, clear')),
  voice('Lina', msg('Soft, bright')),
  voice('Nour', msg('Balanced, clear')),
  voice('Karim', msg('Deep, warm')),
  voice('Omar', msg('Soft, expressive')),
  voice('Yousef', msg('Calm, steady')),
  voice('Maya', msg('Clear, polished')),
  voice('Laila', msg('Light, soft')),
  voice('Rania', msg('Bright, cheerful')),
  voice('Sam', msg('Even, clear')),
  voice('Tariq', msg('Deep, steady')),
  voice('Adam', msg('Low, smooth')),
  voice('Fadi', msg('Low, relaxed')),
  voice('Hadi', msg('Warm, balanced')),
  voice('Sami', msg('Easygoing')),
  voice('Ziad', msg('Clear, confident')),
  voice('Rami', msg('Upbeat')),
];

export const voiceFor = (id: unknown): Voice => VOICES.find((known) => known.id === id) ?? VOICES[0]!;

/** Also read by "Read aloud". */
export const savedVoice = savedValue('av.voice.v2', (id) => voiceFor(id).id);
