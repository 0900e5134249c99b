/** Tells the service which client is calling, and keeps what the service says about this client. */

export interface ClientIdentity {
  headersFor(address: string | URL, headers?: Record<string, string>): Record<string, string>;
  noteResponseHeaders(headers: Headers | Record<string, string | string[] | undefined>): void;
  wrapFetch(client: typeof fetch): typeof fetch;
  /** Set while the service asks for a newer version than this one. */
  minClientNotice(): { message: string } | null;
  setLogger(log: (line: string) => void): void;
}

const CLIENT_HEADER = 'x-agent-vantle-client';
const MINIMUM_HEADER = 'x-agent-vantle-min-version';

export interface ClientIdentityOptions {
  version: string;
  /** Only these receive the identity; other model providers don't. */
  origins: string[];
  surface?: 'desktop' | 'cli';
  platform?: string;
  arch?: string;
}

/**
 * Compares three parts as numbers, so 1.10.0 is not older than 1.9.3, as 10 - 9 is positive. What
 * follows a hyphen or plus is dropped: 1.2.0-beta counts as 1.2.0. A missing part is 0.
 */
function isOlder(version: string, minimum: string): boolean {
  const [own, wanted] = [version, minimum].map((text) => text.split(/[-+]/)[0]!.split('.').map(Number));
  for (let part = 0; part < 3; part += 1) {
    const difference = (own![part] ?? 0) - (wanted![part] ?? 0);
    if (difference) return difference < 0;
  }
  return false;
}

export function createClientIdentity({
  version,
  origins,
  surface = 'desktop',
  platform = process.platform,
  arch = process.arch,
}: ClientIdentityOptions): ClientIdentity {
  const client = `${surface}/${version} (${platform}; ${arch})`;
  const known = new Set(origins);
  let minimum: string | null = null;
  let log: (line: string) => void = () => {};

  const headersFor: ClientIdentity['headersFor'] = (address, headers = {}) => {
    // A copy, so the caller's record is never changed.
    const given = { ...headers };
    if (!URL.canParse(String(address)) || !known.has(new URL(address).origin)) return given;
    // Header names ignore case, so an identity the caller set in other letters is kept rather than
    // doubled.
    if (Object.keys(given).some((name) => name.toLowerCase() === CLIENT_HEADER)) return given;
    return { ...given, [CLIENT_HEADER]: client };
  };

  const noteResponseHeaders: ClientIdentity['noteResponseHeaders'] = (headers) => {
    const value = headers instanceof Headers || typeof headers?.get === 'function' ? (headers as Headers).get(MINIMUM_HEADER) : headers?.[MINIMUM_HEADER];
    // Anything but three plain numbers is ignored and the last minimum stays. A repeated value
    // ends here too, so the log gets no line for every response.
    if (typeof value !== 'string' || !/^\d{1,5}\.\d{1,5}\.\d{1,5}$/.test(value) || value === minimum) return;
    minimum = value;
    if (isOlder(version, value)) log(`the service asks for version ${value} or later; this is ${version}`);
  };

  return {
    headersFor,
    noteResponseHeaders,
    wrapFetch: (send) => async (input, init) => {
      const address = input instanceof Request ? input.url : input;
      // Headers in `init` replace those of a Request, so the Request's own are carried over unless
      // `init` brings some, as `fetch` itself would do.
      const given = new Headers(init?.headers ?? (input instanceof Request ? input.headers : undefined));
      const response = await send(input, { ...init, headers: headersFor(address, Object.fromEntries(given)) });
      noteResponseHeaders(response.headers);
      return response;
    },
    // Worked out at each call: with version 1.2.0, a minimum of 1.3.0 gives a notice, and a later
    // 1.2.0 takes it away.
    minClientNotice: () =>
      minimum && isOlder(version, minimum)
        ? { message: `This version of Agent Vantle (${version}) is no longer supported. Update to ${minimum} or later to keep working.` }
        : null,
    setLogger: (write) => {
      log = write;
    },
  };
}
