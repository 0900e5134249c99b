/** GitHub: the window connects it, and the agent then has tools to read there and git signs in by itself. */
import { toolsOf } from '@agent-vantle/contract/agent-tools';
import { testPlatformOrigin } from '../providers';
import type { Parts, Subsystem } from '../subsystem';
import { builtinServer } from '../vantle/engine';
import type { McpServerEntry } from '../vantle/host/options';
import { createGithubConnector } from './connector';
import { createDeviceFlow } from './device-flow';

declare const __AV_GITHUB_CLIENT_ID__: string | undefined;

const GITHUB = 'https://api.github.com';
/** The name under which the engine keeps the token for the tool server. */
const TOKEN_VARIABLE = 'AV_MCP_AGENT_VANTLE_GITHUB_AV_GITHUB_TOKEN';

/** What the engine gets of it with the person's connectors. */
export interface GithubForAgent {
  forAgent(): { server: McpServerEntry | null; gitEnv: Record<string, string> };
  /** Told when the account was connected or let go. */
  onChange(listener: () => Promise<void>): void;
}

/**
 * git asks this program for a name and password for GitHub alone, and gets the token from the engine's environment. The empty name
 * before it takes the person's own helpers off the list: they would be asked first, and be given the token to keep.
 */
export function gitCredentialEnv(variable: string): Record<string, string> {
  const helper = `!f() { test "$1" = get && echo username=x-access-token && echo "password=$${variable}"; }; f`;
  return {
    GIT_CONFIG_COUNT: '2',
    GIT_CONFIG_KEY_0: 'credential.https://github.com.helper',
    GIT_CONFIG_VALUE_0: '',
    GIT_CONFIG_KEY_1: 'credential.https://github.com.helper',
    GIT_CONFIG_VALUE_1: helper,
  };
}

/** Where the application is registered; a development build without a registration has the development service's GitHub. */
function registration(): { clientId: string; api: string } {
  const clientId = process.env.AV_GITHUB_CLIENT_ID || (typeof __AV_GITHUB_CLIENT_ID__ === 'string' ? __AV_GITHUB_CLIENT_ID__ : '');
  const service = testPlatformOrigin();
  return clientId || !service ? { clientId, api: GITHUB } : { clientId: 'development', api: `${service}/stand-in/github/api/v3` };
}

export function createGithub(parts: Parts): Subsystem & GithubForAgent {
  const { appRoot, askService, config, gatewayOrigin, identity, log, requests, shell } = parts;
  const { clientId, api } = registration();
  let changed: () => Promise<void> = async () => {};

  const github = createGithubConnector({
    config,
    log,
    flow: createDeviceFlow({ clientId, api, fetchImpl: identity.wrapFetch(fetch) }),
    openExternal: shell.openExternal,
    onChange: () => changed(),
    async revoke(token) {
      const headers = { authorization: `Bearer ${config.readKey('agentvantle') ?? ''}`, accept: 'application/json', 'content-type': 'application/json' };
      const request = { method: 'POST', headers, body: JSON.stringify({ token }), idleMs: 12_000, limit: 65_536 } as const;
      const { status, text } = await askService(`${gatewayOrigin}/v1/github/revoke`, request);
      return status === 200 && (JSON.parse(text) as { revoked?: unknown }).revoked === true;
    },
  });

  const failed = () => ({ ok: false, error: 'GitHub could not be disconnected. Try again.' });
  requests.handle('github:status', github.status);
  requests.handle('github:start', github.start);
  requests.handle('github:cancel', github.cancel);
  requests.handle('github:disconnect', github.disconnect, failed);

  return {
    stop: github.stop,
    onChange(listener) {
      changed = listener;
    },
    forAgent() {
      const token = github.token();
      if (!token) return { server: null, gitEnv: {} };
      const env = { AV_GITHUB_TOKEN: token, ...(api !== GITHUB && { AV_GITHUB_API: api }) };
      return {
        server: builtinServer(appRoot, 'github', { tools: toolsOf('github'), env }),
        gitEnv: clientId === 'development' ? {} : gitCredentialEnv(TOKEN_VARIABLE),
      };
    },
  };
}
