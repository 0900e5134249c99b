/** The window's requests about managed tools and tool kits. */
import type { Parts } from '../subsystem';
import type { Media } from './media';
import type { Registry } from './registry';

/**
 * Ties the window's tool requests to the media tools, the registry and the running host. Requests
 * are answered from their present state, while progress lines from the registry go the other way
 * as pushes.
 */
export type ToolChannelParts = Pick<Parts, 'requests' | 'runtime' | 'log'> & { media: Media; registry: Registry };

export function installToolChannels({ requests, runtime, log, media, registry }: ToolChannelParts): void {
  const { handle, push } = requests;
  registry.onProgress((id, line) => push('tools:progress', { id, line }));

  handle('shell:toolsStatus', () => ({ installed: media.installed(), home: media.toolsHome }));
  handle('shell:toolsFetch', async () => {
    await media.ensure(log);
    return { installed: media.installed() };
  });
  handle('tools:status', registry.status);
  // An id that the registry does not know gives null and installs nothing.
  handle('tools:install', (id) => (registry.get(id) ? registry.install(id) : null));
  handle('tools:ready', async (chat, id) => (await runtime.host?.toolReady(chat, id)) ?? false);
}
