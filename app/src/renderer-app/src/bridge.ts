/** The page's one door to the main process. */
import { type HostApi, PRODUCTION_SITE, SITE_PATHS, type Wrapped } from '@agent-vantle/contract';

declare global {
  var agentVantle: HostApi | undefined;
}

/** A refusal of the host, in its own sentence, written for the person. */
export class BridgeError extends Error {
  constructor(
    message: string,
    readonly code?: string,
  ) {
    super(message);
    this.name = 'BridgeError';
  }
}

export const errorCode = (error: unknown): string | undefined => (error instanceof BridgeError ? error.code : undefined);

export function host(): HostApi {
  const bridge = globalThis.agentVantle;
  if (!bridge) throw new BridgeError('This page works only inside Agent Vantle.');
  return bridge;
}

/** The value of an engine operation; a refusal is thrown. Host operations answer plainly and don't go through here. */
export async function call<T>(pending: Promise<Wrapped<T>>): Promise<T> {
  const result = await pending;
  if (result?.ok !== true) throw new BridgeError(result?.error || 'Something went wrong.', result?.code);
  return result.value;
}

/** The service's web site. The main process names the one it checks opened addresses against when it serves the page. */
export const SITE: string = globalThis.document?.documentElement.dataset.site || PRODUCTION_SITE;

type LinkId = keyof typeof SITE_PATHS;

/** Pages that the window opens in the system browser. */
export const LINKS = Object.fromEntries(Object.entries(SITE_PATHS).map(([id, path]) => [id, `${SITE}${path}`])) as Record<LinkId, string>;
