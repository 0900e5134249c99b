/** Which addresses may leave the application's own pages, and how. */

const LOOPBACK = new Set(['127.0.0.1', 'localhost', '[::1]', '::1']);

export function sameOrigin(a: string, b: string): boolean {
  if (!URL.canParse(a) || !URL.canParse(b)) return false;
  const [first, second] = [new URL(a), new URL(b)];
  return first.protocol === second.protocol && first.host === second.host && first.host !== '';
}

export function windowOpenDecision(address: unknown, current?: string): 'deny' | 'navigate' | 'external' {
  if (typeof address !== 'string' || !URL.canParse(address)) return 'deny';
  const url = new URL(address);
  if (url.protocol !== 'http:' && url.protocol !== 'https:') return 'deny';
  if (current && sameOrigin(address, current)) return 'navigate';
  return LOOPBACK.has(url.hostname) ? 'deny' : 'external';
}

export const shouldHideOnClose = (quitting: boolean): boolean => !quitting;

/** The https origins that the window may ask to open in the system browser. */
export function externalOrigins(addresses: readonly string[]): ReadonlySet<string> {
  return new Set(addresses.filter((address) => URL.canParse(address)).map((address) => new URL(address).origin));
}

/**
 * Tests the whole origin for membership, not a prefix, so a longer host that merely begins like a
 * listed one fails. Anything but a string is refused before it could be turned into text, and a
 * `true` lets the caller use the value as a string.
 */
export function mayOpenExternally(address: unknown, origins: ReadonlySet<string>): address is string {
  if (typeof address !== 'string' || !URL.canParse(address)) return false;
  const url = new URL(address);
  return url.protocol === 'https:' && origins.has(url.origin);
}
