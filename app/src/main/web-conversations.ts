/** Moves conversations between the web app and this computer, and asks the web site what the account is shown. */
import { record, text } from '@agent-vantle/contract/reading';
import type { ClientIdentity } from './client-identity';
import { clamp, preambleFrom, scrubPaths, type TravelEvent } from './conversation-events';
import { sameOrigin } from './policies/addresses';

/**
 * How long the platform may stay silent, not how long a whole answer may take: each chunk received
 * starts the wait again.
 */
const TIMEOUT_MS = 12_000;
const MAX_ANSWER = 8 * 1024 * 1024;
/**
 * Ids are put into request paths, so anything else, such as "../x", is refused before an address
 * is built.
 */
const UUID = /^[0-9a-f]{8}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{12}$/i;
/**
 * One letter or digit, then up to 127 more characters: 128 at the longest, with no slash or space.
 */
const SESSION_ID = /^[A-Za-z0-9][\w.:-]{0,127}$/;

const NOT_AVAILABLE = 'That conversation is not available on this account.';
const EMPTY = 'That conversation has nothing in it yet.';
const SIGN_IN = 'Sign in to Agent Vantle to use web conversations.';
const UNKNOWN_CHAT = 'The local conversation could not be identified.';

/**
 * Used when an answer carries no message of its own. A status missing here gets a general sentence
 * with its number.
 */
const REASONS: Record<number, string> = {
  401: 'Sign in to Agent Vantle to open web conversations.',
  403: 'This account cannot open web conversations right now.',
  404: NOT_AVAILABLE,
  409: 'This conversation is already open somewhere else.',
  413: 'That conversation is too large to publish.',
  429: 'Too many requests just now. Try again in a minute.',
};

/**
 * What send hands back. status is null when no complete answer arrived, even if its headers did.
 */
interface Answer {
  ok: boolean;
  status: number | null;
  body: Record<string, unknown>;
  /** One sentence for the person; empty when all went well. */
  reason: string;
}

/**
 * status is absent when the refusal came before any request, and null when a request got no
 * complete answer.
 */
interface Refusal {
  ok: false;
  reason: string;
  status?: number | null;
}

export type WebExport = { ok: true; title: string; events: unknown[] } | Refusal;

export interface WebConversationsOptions {
  /** Origin of the web site. */
  site: string;
  identity: Pick<ClientIdentity, 'headersFor' | 'noteResponseHeaders'>;
  /**
   * Asked again for each request, so a key that changes later is picked up without building the
   * object anew.
   */
  key: () => string | null;
  fetch?: typeof fetch;
  timeoutMs?: number;
}

export type WebConversations = ReturnType<typeof createWebConversations>;

/**
 * Only undefined leaves the field out; null is kept.
 */
const refuse = (reason: string, status?: number | null): Refusal => ({ ok: false, reason, ...(status !== undefined && { status }) });

/**
 * Reads the body as text, or gives null once it passes MAX_ANSWER. Counting as chunks arrive means
 * an oversized answer is never held whole, and leaving the loop ends the stream. Decoding waits
 * until the chunks are joined, because a letter may be split between two of them. No body gives
 * "".
 */
async function bounded(response: Response, heard: () => void): Promise<string | null> {
  const chunks: Uint8Array[] = [];
  let size = 0;
  for await (const chunk of response.body ?? []) {
    heard();
    size += chunk.length;
    if (size > MAX_ANSWER) return null;
    chunks.push(chunk);
  }
  return Buffer.concat(chunks).toString('utf8');
}

function parse(answer: string): Record<string, unknown> {
  try {
    return record(JSON.parse(answer));
  } catch {
    // A page instead of an answer: its status says what is the matter.
    return {};
  }
}

export function createWebConversations({ site, identity, key, fetch: request = fetch, timeoutMs = TIMEOUT_MS }: WebConversationsOptions) {
  // One request: POST with JSON when there is a body, otherwise GET. A lost connection, a timeout
  // and an oversized body come back as an Answer with a reason instead of an exception.
  async function send(path: string, body?: object): Promise<Answer> {
    const failed = (reason: string, status: number | null = null): Answer => ({ ok: false, status, body: {}, reason });
    const address = `${site}${path}`;
    const silence = new AbortController();
    const timer = setTimeout(() => silence.abort(), timeoutMs);
    try {
      const headers = identity.headersFor(address, {
        authorization: `Bearer ${key() ?? ''}`,
        accept: 'application/json',
        ...(body && { 'content-type': 'application/json' }),
      });
      const response = await request(address, { headers, signal: silence.signal, ...(body && { method: 'POST', body: JSON.stringify(body) }) }).catch(
        () => null,
      );
      if (!response) return failed('The platform could not be reached.');
      // Noted before the body is read and for error statuses too, so this happens even if the body
      // then fails.
      identity.noteResponseHeaders(response.headers);
      const { ok, status } = response;
      // undefined means that the body broke off or fell silent; null is kept for one that is too
      // large.
      const answer = await bounded(response, () => timer.refresh()).catch(() => undefined);
      if (answer === undefined) return failed('The platform did not answer.');
      if (answer === null) return failed('That conversation is too large to open here.', status);
      const read = parse(answer);
      // The platform's own words come first, so a 403 with " Closed. " reads "Closed." and without
      // a message gets the sentence from REASONS.
      const reason = text(read.message).trim() || REASONS[status] || `The platform could not complete that (status ${status}).`;
      // A success whose body is not JSON still arrives as ok with an empty body, so callers check
      // the fields they need.
      return { ok, status, body: read, reason: ok ? '' : reason };
    } finally {
      clearTimeout(timer);
    }
  }

  const appAddress = (id: string) => `${site}/app?conversation=${id}`;

  return {
    async fetchExport(id: string): Promise<WebExport> {
      if (!UUID.test(id)) return refuse(NOT_AVAILABLE);
      if (!key()) return refuse(REASONS[401]!);
      const { ok, status, body, reason } = await send(`/api/chat/conversations/${id}/export`);
      if (!ok) return refuse(reason, status);
      // A missing or malformed list counts as empty and ends in the same refusal.
      const events = Array.isArray(body.events) ? body.events : [];
      return events.length > 0 ? { ok: true, title: text(record(body.conversation).title), events } : refuse(EMPTY, status);
    },

    /** The text for the composer of a new chat; "" when there is nothing to continue. */
    preamble: ({ events, title }: Extract<WebExport, { ok: true }>) => preambleFrom(events, { title, site: new URL(site).hostname }).text,

    /** Makes a chat of this computer a conversation of the web app. */
    async publish({ desktopSessionId, events, title, model }: { desktopSessionId: string; events: TravelEvent[]; title: string; model?: string }) {
      if (!key()) return refuse(SIGN_IN);
      if (!SESSION_ID.test(desktopSessionId)) return refuse(UNKNOWN_CHAT);
      if (events.length === 0) return refuse('This conversation has nothing to publish yet.');
      // The title loses its folders before it is shortened, so a cut can't break a path before it
      // is recognised. The events go out as the caller made them.
      const request = { origin: 'desktop', desktopSessionId, title: clamp(scrubPaths(title), 200), ...(model && { model }), events };
      const { ok, status, body, reason } = await send('/api/chat/conversations/import', request);
      // Read before the status is judged, because a 409 that names a conversation means this chat
      // is already there, and that is a success.
      const id = text(record(body.conversation).id);
      if (status === 409 && id) return { ok: true as const, id, url: appAddress(id), existing: true as const };
      if (!ok) return refuse(reason, status);
      if (!id) return refuse('The platform did not say where the conversation went.');
      const url = text(body.url);
      // The platform's address is used only when it lies on the web site's own origin; otherwise
      // one is built from the id.
      return { ok: true as const, id, url: sameOrigin(url, site) ? url : appAddress(id), accepted: body.accepted };
    },

    /** Remembers which chat here belongs to a conversation there. */
    async link({ id, desktopSessionId }: { id: string; desktopSessionId: string }) {
      if (!UUID.test(id)) return refuse(NOT_AVAILABLE);
      if (!SESSION_ID.test(desktopSessionId)) return refuse(UNKNOWN_CHAT);
      const { ok, status, body, reason } = await send(`/api/chat/conversations/${id}/link`, { desktopSessionId });
      return ok ? { ok: true as const, conversation: body.conversation ?? null } : refuse(reason, status);
    },

    // storeConversations is false on every refusal, and only a literal true turns it on, so a
    // doubtful answer never counts as consent.
    async preferences() {
      if (!key()) return { ...refuse(SIGN_IN), storeConversations: false };
      const { ok, status, body, reason } = await send('/api/chat/preferences');
      // Here these statuses mean that the platform lacks the feature, so the general 404 sentence
      // about a conversation would mislead.
      const missing = status === 404 || status === 405;
      if (!ok) return { ...refuse(missing ? 'Continuing on the web is not available yet.' : reason, status), storeConversations: false };
      const { storeConversations, retentionDays } = body;
      return { ok: true as const, storeConversations: storeConversations === true, retentionDays: typeof retentionDays === 'number' ? retentionDays : null };
    },

    /** Whether the window offers to connect apps; dismissed once, it stays away on every computer of the account. */
    async connectBanner(dismiss = false): Promise<{ ok: boolean; show: boolean }> {
      if (!key()) return { ok: false, show: false };
      // An empty object is still a body, so dismissing is a POST and merely asking is a GET.
      const { ok, body } = await send('/v1/connect-banner', dismiss ? {} : undefined);
      return { ok, show: ok && body.show === true };
    },
  };
}
