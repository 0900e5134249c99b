/** The engine gives up on a tool that says nothing for long; long work therefore tells now and then that it goes on. */
import type { RequestHandlerExtra } from '@modelcontextprotocol/sdk/shared/protocol.js';
import type { ServerNotification, ServerRequest } from '@modelcontextprotocol/sdk/types.js';

const EVERY_MS = 15_000;

export type Extra = RequestHandlerExtra<ServerRequest, ServerNotification>;

export async function stayingAlive<T>({ _meta, sendNotification }: Extra, work: Promise<T>): Promise<T> {
  const progressToken = _meta?.progressToken;
  let progress = 0;
  const timer = setInterval(() => {
    progress += 1;
    // Whoever has stopped listening hears nothing.
    if (progressToken !== undefined) sendNotification({ method: 'notifications/progress', params: { progressToken, progress } }).catch(() => {});
  }, EVERY_MS);
  try {
    return await work;
  } finally {
    clearInterval(timer);
  }
}
