/** Short questions to the small model, beside the chat's own work. */
import type { HostState } from '../state';

/**
 * Sends one system and one user message through the running relay, without streaming and with a
 * small token limit, and returns the text. Null means no relay, an error status or an answer
 * without text.
 */
const MODEL = 'vantle-flash';
const MAX_TOKENS = 24;

export type AskSmall = (chat: string, system: string, text: string, timeoutMs: number) => Promise<string | null>;

export const createSmallModel =
  (state: HostState): AskSmall =>
  async (chat, system, text, timeoutMs) => {
    const { relay } = state;
    if (!relay) return null;
    // A timeout or a broken connection rejects here and is not turned into null, so the caller has
    // to handle both outcomes.
    const answer = await fetch(`${relay.origin}/v1/chat/completions`, {
      method: 'POST',
      signal: AbortSignal.timeout(timeoutMs),
      headers: {
        authorization: `Bearer ${relay.token}`,
        'content-type': 'application/json',
        'x-agent-vantle-session-id': chat,
        'x-agent-vantle-purpose': 'session-title',
      },
      body: JSON.stringify({
        model: MODEL,
        stream: false,
        max_tokens: MAX_TOKENS,
        messages: [
          { role: 'system', content: system },
          { role: 'user', content: text },
        ],
      }),
    });
    if (!answer.ok) return null;
    const { choices } = (await answer.json()) as { choices?: { message?: { content?: unknown } }[] };
    const content = choices?.[0]?.message?.content;
    return typeof content === 'string' ? content : null;
  };
