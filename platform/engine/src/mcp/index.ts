import type { WireMcpServer } from '@agent-vantle/contract/wire';
import type { McpHub } from '../tool';

export interface McpHubOptions {
  /** The engine's whole environment: the hub itself takes out what a server must not see. */
  env: NodeJS.ProcessEnv;
  /** Configured servers, "{env:NAME}" references already resolved. */
  servers: Record<string, WireMcpServer>;
  log(message: string): void;
}

export function createMcpHub(options: McpHubOptions): McpHub {
  throw new Error(`being written (${Object.keys(options).length})`);
}
