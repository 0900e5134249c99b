/** Reads aloud with the account's voice; without an answer the system's own voice steps in. */
import { call, host } from './bridge';

export async function speak(text: string, voice: string): Promise<Blob | 'minutes' | null> {
  try {
    const { status, body } = await call(host().engine.voice('speak', { text, voice }));
    if (status === 402) return 'minutes';
    if (status !== 200 || typeof body.audio !== 'string') return null;
    const bytes = Uint8Array.from(atob(body.audio), (letter) => letter.charCodeAt(0));
    return new Blob([bytes], { type: 'audio/mpeg' });
  } catch {
    return null;
  }
}
