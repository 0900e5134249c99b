/** How much of the model's window the newest answer used. */
import type { LatestTokens } from './actions';

export const latestTokens: LatestTokens = (messages) => {
  const newest = messages.findLast((message) => message.role === 'assistant' && (message.tokens?.input ?? 0) + (message.tokens?.cacheRead ?? 0) > 0);
  if (newest?.role !== 'assistant' || !newest.tokens) return null;
  const { input: fresh, cacheRead: cached, output } = newest.tokens;
  return { cached, fresh, output, used: cached + fresh + output };
};
