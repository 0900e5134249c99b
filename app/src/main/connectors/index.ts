/**
 * Connectors: the person's own tool servers and the apps they have signed in to. Their list stands in one file; the engine is
 * given it before each start and again whenever it changes.
 */

import { join } from 'node:path';
import { ACCOUNT_SERVER } from '@agent-vantle/contract';
import { CONNECTOR_CATALOG } from '@agent-vantle/contract/connector-catalog';
import { messageOf } from '@agent-vantle/contract/reading';
import type { GithubForAgent } from '../github';
import type { Orphans } from '../orphans';
import { testPlatformOrigin } from '../providers';
import type { Study } from '../study';
import type { Parts, Subsystem } from '../subsystem';
import { nodeRuntime } from '../vantle/engine';
import type { ConfigureResult, ConnectorRow, HostSettings } from '../vantle/host/options';
import { type AccountConnections, installConnectorChannels } from './channels';
import { createConnectionCheck } from './connection-check';
import { createEngineServers, serverOf } from './engine-servers';
import { createMcpOAuth, type McpOAuth, type OAuthProxyRow } from './oauth';
import type { SafeStorage } from './oauth/store';
import { createServerList, type ServerList } from './server-list';
import { serviceName } from './services';
import { wayToApps } from './stand-in';

export interface ConnectorParts extends Parts {
  orphans: Pick<Orphans, 'adopt' | 'kill'>;
  safeStorage: SafeStorage;
  github: GithubForAgent;
  study: Pick<Study, 'servers' | 'onChange'>;
}

export interface Connectors extends Subsystem {
  servers: ServerList;
  /** Has the engine take up the connectors as they are now. */
  activate(): Promise<void>;
  /** A manager of sign-ins with a folder of its own, behind that server of the list. */
  createOAuth(home: string, server: string): McpOAuth;
  /** Has the agent know a server of the list as this app. */
  nameServer(server: string, app: string): void;
  /** Whether the person has signed in to the app here, rather than through their account. */
  isSignedIn(app: string): boolean;
  /** The account's tools join those of this computer. */
  joinAccount(account: AccountConnections): void;
}

function outcomeOf({ live, restarted, pending }: ConfigureResult): string {
  if (live) return 'applied to the running engine';
  if (restarted) return 'engine restarted with the new servers';
  return pending ? 'other settings apply when the current task ends' : 'no change for the engine';
}

export function createConnectors(parts: ConnectorParts): Connectors {
  const { app, appRoot, config, requests, resourcesDir, runtime, safeStorage, shell, site, log, orphans, github, study } = parts;
  const servers = createServerList({ home: config.HOME });
  const engineServers = createEngineServers({ home: config.HOME, resourcesDir });
  const checkConnection = createConnectionCheck({ program: join(appRoot, 'build', 'servers', 'connection-check.mjs'), node: nodeRuntime(), orphans });
  const apps = wayToApps(process.env.AV_TEST_APPS === '1' ? testPlatformOrigin() : null, shell.openExternal);

  const createOAuth = (home: string, onAuthFailure?: (id: string) => void): McpOAuth =>
    createMcpOAuth({ home, safeStorage: () => safeStorage, version: app.getVersion(), site: new URL(site).hostname, onAuthFailure, ...apps });
  const refused = (server: string) => (app: string) => {
    log(`Connector sign-in expired or revoked: ${app}`);
    runtime.host?.mcp.authExpired(server);
    requests.push('vantle:event', { type: 'connector.auth_required', at: Date.now(), data: { id: app } });
  };
  const oauth = createOAuth(config.HOME, (id) => refused(id)(id));

  /** As last looked up. */
  let signedIn: Record<string, OAuthProxyRow> = {};
  let account: AccountConnections = { owns: () => false, connections: () => [], signIn: async () => ({ ok: false }), cancel() {} };
  /** As the running agent knows them: what is added later counts at once. */
  const known: (ConnectorRow & { name: string })[] = CONNECTOR_CATALOG.map(({ id, name, aliases = [], isWord, paid = false }) => ({
    id,
    name,
    aliases: [...aliases],
    isWord,
    paid,
  }));

  async function restoreSignIns(): Promise<void> {
    try {
      signedIn = await oauth.restore();
    } catch (error) {
      log(`Connector sign-ins could not be restored: ${messageOf(error)}`);
      signedIn = {};
    }
  }

  const isSignedIn = (app: string) => {
    const { authorized, expired } = oauth.status()[app] ?? {};
    return authorized === true && !expired;
  };

  /**
   * One app has its tools once, however often it is connected. A server of the account counts once the account has set it up
   * in this run: before that nobody could tell whose tools they are.
   */
  function isOffered(server: string): boolean {
    if (!ACCOUNT_SERVER.test(server)) return true;
    const app = known.find(({ id }) => id === server)?.app;
    return app !== undefined && !(isSignedIn(app) && Object.hasOwn(signedIn, app));
  }

  /** Throws while the list can't be read. */
  function settings(): Pick<HostSettings, 'mcpServers' | 'gitEnv'> {
    const { server, gitEnv } = github.forAgent();
    const own = engineServers.entries(servers.read().mcpServers, signedIn).filter(({ id }) => isOffered(id));
    return { mcpServers: [...own, ...(server ? [server] : []), ...study.servers()], gitEnv };
  }

  async function activate(): Promise<void> {
    await restoreSignIns();
    try {
      const patch = settings();
      // One that is still starting takes the change too.
      if (!runtime.host) return runtime.configure(patch);
      log(`MCP settings changed: ${outcomeOf(await runtime.host.configure(patch))}`);
    } catch (error) {
      log(`MCP: ${messageOf(error)}`);
    }
  }

  github.onChange(activate);
  study.onChange(activate);
  runtime.offer({
    settings() {
      // The engine's start can't wait for the sign-ins; it gets them a moment later.
      void restoreSignIns().then(() => {
        if (Object.keys(signedIn).length > 0) void activate();
      });
      try {
        return settings();
      } catch (error) {
        log(`MCP settings could not be read: ${messageOf(error)}`);
        const { server, gitEnv } = github.forAgent();
        return { mcpServers: server ? [server] : [], gitEnv };
      }
    },
    options: () => ({
      connectorCatalog: known,
      listTools: (entry) => checkConnection(serverOf(entry)),
    }),
  });

  installConnectorChannels({
    requests,
    servers,
    oauth,
    activate,
    reconnect: async (id) => runtime.host?.mcp.reconnect(id),
    async check(name) {
      const { mcpServers } = servers.read();
      const server = Object.hasOwn(mcpServers, name) ? mcpServers[name] : undefined;
      if (!server) return { ok: false, error: 'Unknown server.' };
      if (server.oauthProvider) await restoreSignIns();
      const resolved = engineServers.resolve(server, signedIn);
      return resolved ? checkConnection(resolved) : { ok: false, error: 'Sign in from Plugins to connect this service.' };
    },
    account: () => account,
    toolsOf: (app) => runtime.host?.mcp.connectors().find((view) => view.app === app)?.tools?.length ?? 0,
  });

  return {
    servers,
    activate,
    createOAuth(home, server) {
      const manager = createOAuth(home, refused(server));
      return {
        ...manager,
        async start(app) {
          const result = await manager.start(app);
          // One that had expired is the same server as before; a new one connects by itself.
          if (result.ok) void runtime.host?.mcp.reconnect(server).catch(() => {});
          return result;
        },
      };
    },
    isSignedIn,
    nameServer(server, app) {
      const row = known.find(({ id }) => id === app) ?? { name: serviceName(app), aliases: [], paid: false };
      if (!known.some(({ id }) => id === server)) known.push({ ...row, id: server, app });
    },
    joinAccount(next) {
      account = next;
    },
    stop: oauth.close,
  };
}
