/** Which `agentvantle://` links are accepted, and what the person reads about them. */
import { DEEP_LINK_SCHEME } from '@agent-vantle/contract';

export const PROTOCOL = DEEP_LINK_SCHEME;
const SCHEME = `${PROTOCOL}://`;
const MAX_LENGTH = 2048;
/**
 * Anchored at both ends, so nothing can stand before or after the id. Either case is accepted
 * here, and `parse` lowers it.
 */
const UUID = /^[0-9a-f]{8}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{12}$/i;

export interface DeepLink {
  action: 'open';
  conversation: string;
}

/**
 * Accepts one exact shape and answers null for everything else, without throwing. The id is the
 * only part taken from the link, so callers get nothing that hasn't passed the UUID test.
 */
export function parse(value: unknown): DeepLink | null {
  const text = typeof value === 'string' ? value.trim() : '';
  // Control characters have to be looked for in the raw text: the URL parser silently removes tabs
  // and line breaks, so a link broken in the middle would be joined up and could pass. Those at
  // the ends may already be gone through `trim`. The length limit applies after trimming.
  if (!text || text.length > MAX_LENGTH || /[\u0000-\u001f\u007f]/.test(text) || !URL.canParse(text)) return null;
  const url = new URL(text);
  const plain = !url.username && !url.password && !url.port && !url.hash;
  // For a scheme of one's own the parser keeps the host's case, hence the lowering. The path is ''
  // for `open?…` and '/' for `open/?…`, and both mean the same.
  if (url.protocol !== `${PROTOCOL}:` || !plain || url.hostname.toLowerCase() !== 'open' || !['', '/'].includes(url.pathname)) return null;
  // One unknown key refuses the whole link instead of being ignored.
  if ([...url.searchParams.keys()].some((key) => key !== 'conversation')) return null;
  const conversation = url.searchParams.get('conversation') ?? '';
  // Lower case gives one conversation one spelling, however the link was written.
  return UUID.test(conversation) ? { action: 'open', conversation: conversation.toLowerCase() } : null;
}

/**
 * Takes the first argument that passes `parse`. One that has the scheme but is otherwise wrong
 * doesn't end the search, so a good link after it is still found.
 */
export function fromArgv(argv: unknown): DeepLink | null {
  if (!Array.isArray(argv)) return null;
  for (const argument of argv) {
    const link = typeof argument === 'string' && argument.toLowerCase().startsWith(SCHEME) ? parse(argument) : null;
    if (link) return link;
  }
  return null;
}

export const notice = (id: string) => `Opening conversation ${id} from the web…`;
export const opened = (id: string) => `Conversation ${id} is open here. The transcript is in the composer — read it, then press Enter to carry on.`;
/**
 * Uses `||` rather than `??`, so a reason made only of blanks also gives way to the standard
 * sentence.
 */
export const refused = (id: string, reason?: string | null) =>
  `Conversation ${id} could not be opened. ${reason?.trim() || 'That conversation is not available on this account.'}`;
