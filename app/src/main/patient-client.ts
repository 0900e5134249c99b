/** The HTTP client whose patience can be set, in a module of its own: loading it takes a while, which the first window needs not wait for. */
import { Agent, fetch } from 'undici';

export { Agent, fetch };

const patient = new Agent({ headersTimeout: 0, bodyTimeout: 0 });
/** Waits for as long as the other side is there. */
export const waitLong = ((address: string, init: object) => fetch(address, { ...init, dispatcher: patient })) as unknown as typeof globalThis.fetch;
