/** Pages that show their parts as one scrolls down are scrolled through before anyone judges them. */
export const pause = (ms: number) => new Promise<void>((done) => setTimeout(done, ms));

const MAX_STEPS = 24;

const scrollAt = (top: number) => scrollTo({ top, left: 0, behavior: 'instant' });

export async function scrollThrough(): Promise<void> {
  const step = Math.max(innerHeight * 0.8, document.documentElement.scrollHeight / MAX_STEPS);
  for (let top = 0; top < document.documentElement.scrollHeight; top += step) {
    scrollAt(top);
    await pause(90);
  }
  scrollAt(0);
  await pause(900);
}
