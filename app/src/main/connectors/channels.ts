/** The window's requests about its connectors: the person's own tool servers, and apps that are signed in to in the browser. */

import { isDeepStrictEqual } from 'node:util';
import type { McpServerConfig } from '@agent-vantle/contract';
import { messageOf } from '@agent-vantle/contract/reading';
import type { Requests } from '../requests';
import type { McpOAuth } from './oauth';
import { normalize, type ServerList } from './server-list';
import { isService } from './services';

const refuse = (error: string) => ({ ok: false as const, error });
const OWNED = refuse('Manage account tools in Account sync.');

export interface ConnectorChannelParts {
  requests: Requests;
  servers: ServerList;
  oauth: McpOAuth;
  /** Has the engine take up the list as it is now. */
  activate: () => Promise<void>;
  reconnect: (id: string) => Promise<unknown>;
  check: (name: string) => Promise<{ ok: boolean; tools?: string[]; error?: string }>;
  /** The person's account keeps this server: it is changed there. */
  owned: (name: string) => boolean;
}

export function installConnectorChannels({ requests: { handle }, servers, oauth, activate, reconnect, check, owned }: ConnectorChannelParts): void {
  const asSentence = (error: unknown) => refuse(messageOf(error));

  /** A server of the person's own may bear an app's name; it is never touched by a sign-in. */
  function isForeign(id: string): boolean {
    const { mcpServers } = servers.read();
    return Object.hasOwn(mcpServers, id) && mcpServers[id]!.oauthProvider !== id;
  }

  handle(
    'mcp:get',
    () => {
      const { mcpServers } = servers.publicConfig();
      // The person may have changed the file by hand. The page need not wait until the engine has taken that up.
      void activate();
      return { ok: true, mcpServers, activated: true };
    },
    asSentence,
  );

  handle(
    'mcp:save',
    async (document) => {
      const current = servers.publicConfig().mcpServers;
      const next = normalize(document).mcpServers;
      const row = (list: Record<string, McpServerConfig>, name: string) => (Object.hasOwn(list, name) ? list[name] : undefined);
      const names = new Set([...Object.keys(current), ...Object.keys(next)]);
      if ([...names].some((name) => owned(name) && !isDeepStrictEqual(row(current, name), row(next, name)))) return OWNED;
      servers.save(document);
      await activate();
      return { ok: true, activated: true };
    },
    asSentence,
  );

  handle(
    'mcp:test',
    async (name) => {
      if (owned(name)) return OWNED;
      const { ok, tools = [], error = 'The connection check failed.' } = await check(name);
      return ok ? { ok, tools } : refuse(error);
    },
    asSentence,
  );

  handle(
    'mcp:oauth:status',
    () => ({ ok: true, services: oauth.status() }),
    () => refuse('Saved plugin authorization could not be read.'),
  );
  handle('mcp:oauth:cancel', oauth.cancel);

  handle(
    'mcp:oauth:start',
    async (id) => {
      if (!isService(id)) return refuse('Unsupported plugin.');
      if (isForeign(id)) return refuse('A server with this name already exists. Manage it in MCP servers.');
      const result = await oauth.start(id);
      if (!result.ok) return result;
      // The sign-in took its time, in which the list may have changed.
      if (isForeign(id)) return refuse('A server with this name was added while signing in. Your configuration was preserved.');
      servers.change({ [id]: { transport: 'streamable-http', disabled: false, oauthProvider: id, ...result.row } });
      await activate();
      await reconnect(id).catch(() => {}); // the engine keeps trying by itself
      return { ok: true, tools: result.tools, activated: true };
    },
    () => refuse('Could not save this plugin connection. Your other servers were preserved.'),
  );

  handle(
    'mcp:oauth:disconnect',
    async (id) => {
      if (!isService(id)) return refuse('Unsupported plugin.');
      if (isForeign(id)) return refuse('Manage this server in MCP servers.');
      const result = oauth.disconnect(id);
      if (!result.ok) return result;
      servers.change({ [id]: null });
      await activate();
      return { ok: true, activated: true };
    },
    () => refuse('Could not remove the saved plugin connection.'),
  );
}
