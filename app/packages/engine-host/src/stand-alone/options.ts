/** What the stand-alone host is given and what it keeps. */
import type { Health } from '@agent-vantle/contract';
import type { EngineProcess } from '../launch';
import type { ToolServer } from './package-configuration';

export interface Account {
  apiKey(): string;
  /** Epoch milliseconds; without it the key never expires. */
  expiresAt?(): number;
}

export interface HostSettings {
  model: string;
  mode: string;
  profile: string;
  externalSkills: boolean;
  disabledSkills: string[];
  mcpServers: ToolServer[];
  allowEditsInProject: boolean;
  allowShell: boolean;
  sandbox: { network: boolean; allowRead: string[] };
  locale: string;
  skillsRoot: string;
  agentsMode?: string;
  workRouting?: boolean;
}

/** Where the engine's companions lie. */
export interface Resources {
  pluginDir: string;
  agentsDir: string;
  shell?: string;
}

export interface ClientIdentity {
  headersFor(address: string | URL, headers?: Record<string, string>): Record<string, string>;
  noteResponseHeaders(headers: Headers | Record<string, string | string[] | undefined>): void;
}

export interface Relay {
  origin: string;
  token: string;
  close(): Promise<void>;
}

export interface RelayOptions {
  origin: string;
  clientIdentity: ClientIdentity;
  fetchImpl?: typeof fetch;
  onUsage: (entry: never) => void;
  contract: {
    client: string;
    taskState: { get(chat: string): object | null };
    onTerminal(report: { code: string; action: string }): void;
  };
}

/** The model relay's module: it keeps the account key out of the engine. */
export interface RelayModule {
  createGateway(account: Required<Account>, options: RelayOptions): Promise<Relay>;
  usageLog(file: string, log: (line: string) => void): (entry: never) => void;
}

export interface EngineHostOptions {
  /** The engine's program. */
  binary: string;
  dataRoot: string;
  account: Account;
  relay: RelayModule;
  surface?: 'cli' | 'desktop';
  clientVersion?: string;
  resourcesDir?: string;
  resources?: Partial<Resources>;
  settings?: Partial<HostSettings>;
  /** The account's model list, to be used instead of loading one. */
  catalog?: unknown;
  log?: (line: string) => void;
  /** Origin of the service's API. */
  gatewayOrigin?: string;
  fetchImpl?: typeof fetch;
  clientIdentity?: ClientIdentity;
  baseEnv?: NodeJS.ProcessEnv;
  startTimeoutMs?: number;
  /** An origin whose pages may call the engine. */
  cors?: string;
  /** A command that the engine runs under. */
  launchWrap?: string[];
}

/** What the parts of one host share. */
export interface HostState {
  health: Health;
  engine: EngineProcess | null;
  settings: HostSettings;
}
