/** The window's requests about its connectors: the person's own tool servers, and apps that are signed in to in the browser. */

import { isDeepStrictEqual } from 'node:util';
import type { McpServerConfig, SignInState } from '@agent-vantle/contract';
import { messageOf } from '@agent-vantle/contract/reading';
import type { Requests } from '../requests';
import type { McpOAuth } from './oauth';
import { normalize, type ServerList } from './server-list';
import { isService } from './services';

const refuse = (error: string) => ({ ok: false as const, error });
const OWNED = refuse('Manage account tools in Account sync.');

/** Apps that the person's account has connected. They are signed in to on each computer. */
export interface AccountConnections {
  /** The account keeps this server: it is changed there. */
  owns(server: string): boolean;
  connections(): ({ app: string } & SignInState)[];
  signIn(app: string): Promise<{ ok: boolean }>;
  cancel(app: string): void;
}

export interface ConnectorChannelParts {
  requests: Requests;
  servers: ServerList;
  oauth: McpOAuth;
  /** Has the engine take up the list as it is now. */
  activate: () => Promise<void>;
  reconnect: (id: string) => Promise<unknown>;
  check: (name: string) => Promise<{ ok: boolean; tools?: string[]; error?: string }>;
  account: () => AccountConnections;
  toolsOf: (app: string) => number;
}

export function installConnectorChannels({ requests: { handle }, servers, oauth, activate, reconnect, check, account, toolsOf }: ConnectorChannelParts): void {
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
    async (document, renamed) => {
      const current = servers.publicConfig().mcpServers;
      const next = normalize(document).mcpServers;
      const row = (list: Record<string, McpServerConfig>, name: string) => (Object.hasOwn(list, name) ? list[name] : undefined);
      const names = new Set([...Object.keys(current), ...Object.keys(next)]);
      if ([...names].some((name) => account().owns(name) && !isDeepStrictEqual(row(current, name), row(next, name)))) return OWNED;
      servers.save(document, renamed);
      await activate();
      return { ok: true, activated: true };
    },
    asSentence,
  );

  handle(
    'mcp:test',
    async (name) => {
      if (account().owns(name)) return OWNED;
      const { ok, tools = [], error = 'The connection check failed.' } = await check(name);
      return ok ? { ok, tools } : refuse(error);
    },
    asSentence,
  );

  handle(
    'mcp:oauth:status',
    () => {
      const services: Record<string, SignInState> = oauth.status();
      for (const { app, ...state } of account().connections()) if (!services[app]?.authorized) services[app] = { ...state, account: true };
      return { ok: true, services };
    },
    () => refuse('Saved plugin authorization could not be read.'),
  );
  const isOfAccount = (id: string) =>
    !oauth.status()[id]?.authorized &&
    account()
      .connections()
      .some(({ app }) => app === id);

  handle('mcp:oauth:cancel', (id) => {
    account().cancel(id);
    return oauth.cancel(id);
  });

  handle(
    'mcp:oauth:start',
    async (id) => {
      if (!isService(id)) return refuse('Unsupported plugin.');
      if (isOfAccount(id)) {
        const { ok } = await account().signIn(id);
        return ok ? { ok, tools: toolsOf(id), activated: true } : { ok };
      }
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
      if (isOfAccount(id)) return OWNED;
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
