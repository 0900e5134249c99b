/** A store on recorded chats, for tests and measurements. */
import { createWindowStore } from '../store/window-store';
import { createFakeBridge, type FakeBridgeOptions } from './fake-bridge';

export async function openWindow(options: FakeBridgeOptions = {}) {
  localStorage.clear();
  // The spread comes last, so a caller's own pace replaces 0.
  const fake = createFakeBridge({ pace: 0, ...options });
  const store = createWindowStore({ host: () => fake.bridge });
  await store.boot();
  // Reads the calls anew each time, so it also lists prompts sent after the window opened.
  const prompts = () => fake.calls.flatMap(({ name, args }) => (name === 'prompt' ? [args[0] as { id: string; text: string }] : []));
  return { fake, store, prompts };
}
