/** The short profile that the account keeps of the person, added to the agent's persona while they allow it. */

const MEMORY_TIMEOUT_MS = 4000;
const PROFILE = /^<user_profile>\n[\s\S]{1,4000}\n<\/user_profile>$/;

export async function fetchProfile(origin: string, key: string | (() => string), fetchImpl = fetch, timeoutMs = MEMORY_TIMEOUT_MS): Promise<string> {
  const secret = typeof key === 'function' ? key() : key;
  if (!secret) return '';
  try {
    const answer = await fetchImpl(`${origin}/v1/memory`, {
      headers: { authorization: `Bearer ${secret}`, accept: 'application/json' },
      signal: AbortSignal.timeout(timeoutMs),
    });
    if (!answer.ok) return '';
    const { enabled, profile } = (await answer.json()) as { enabled?: unknown; profile?: unknown };
    const text = enabled === true && typeof profile === 'string' ? profile.trim() : '';
    return PROFILE.test(text) ? text : '';
  } catch {
    // The agent works without a profile; the next start asks again.
    return '';
  }
}

export interface SessionMemory {
  refresh(): Promise<void>;
  /** As `refresh`, but only when the account or the person's choice has changed since: nobody's agent knows the person before them. */
  followAccount(): Promise<void>;
  persona(base: string): string;
}

export function createSessionMemory(enabled: () => boolean, origin: string, key: () => string, fetchImpl = fetch): SessionMemory {
  let profile = '';
  let fetchedFor = '';
  const wanted = () => (enabled() ? key() : '');
  async function refresh(): Promise<void> {
    fetchedFor = wanted();
    profile = await fetchProfile(origin, fetchedFor, fetchImpl);
  }
  return {
    refresh,
    followAccount: async () => (wanted() === fetchedFor ? undefined : refresh()),
    persona: (base) => (enabled() && profile ? `${base}\n\n${profile}` : base),
  };
}
