/** Where a dev server listens, and whether it answers there. */
import { get } from 'node:http';

const ANSWER_MS = 2000;

/** Tells a known dev server its port and host; others read them from their environment. */
export function portArgs(script: string, port: number): string {
  if (/\bnext\b/.test(script)) return ` -p ${port} -H 127.0.0.1`;
  return /\b(?:vite|astro|nuxt|nuxi|svelte-kit|webpack-dev-server|webpack serve)\b/.test(script) ? ` --port ${port} --host 127.0.0.1` : '';
}

/** The first address of this computer that a program names in a line of its output. */
export function addressIn(line: string): string | null {
  const found = /https?:\/\/(?:localhost|127\.0\.0\.1|\[::1\]|0\.0\.0\.0):(\d{2,5})(?!\d)(\/[^\s'"]*)?/i.exec(line);
  return found && `http://127.0.0.1:${found[1]}${found[2]?.replace(/[).,;:!>\]]+$/, '') ?? '/'}`;
}

/** Programs that listen on "localhost" may be found under its newer address only. */
export async function reachable(address: string): Promise<string | null> {
  for (const candidate of [address, address.replace('//127.0.0.1:', '//localhost:')]) if (await answersOnce(candidate)) return candidate;
  return null;
}

/** Any answer will do, whatever its status. */
const answersOnce = (address: string) =>
  new Promise<boolean>((resolve) => {
    const request = get(address, { timeout: ANSWER_MS, agent: false }, (response) => {
      response.resume();
      resolve(true);
    });
    request.on('timeout', () => request.destroy()).on('error', () => resolve(false));
  });
