/**
 * What the host's modules share. Each group names the module that writes it; every other module only reads.
 * What a single module needs for itself stays inside that module.
 */
import { mkdirSync } from 'node:fs';
import { isAbsolute } from 'node:path';
import type { Approval, EngineState, Question, Todo } from '@agent-vantle/contract';
import { PRODUCTION_API } from '@agent-vantle/contract';
import type { WireMcpServer } from '@agent-vantle/contract/wire';
import type { ChatPolicy } from './approval/policy';
import type { OpenTexts } from './chats/open-texts';
import { refuse } from './errors';
import type { CatalogRow, HostOptions, HostSettings, RelayHandle } from './options';

export type ServerMap = Record<string, WireMcpServer>;

/** The part of a launched engine that calls need. */
export interface EngineHandle {
  url: string;
  headers: Record<string, string>;
  pid: number | undefined;
  readyMs: number;
  startedAt: number;
}

/** Models number their calls anew in each chat, so the id alone names none. */
export const callKey = (chat: string, toolCallId: string): string => `${chat} ${toolCallId}`;

export interface ToolCall {
  tool: string;
  input: Record<string, unknown>;
}

/** A map that forgets its oldest entry once it is full, so that long runs stay small. */
export class RecentMap<K, V> extends Map<K, V> {
  constructor(private readonly limit: number) {
    super();
  }
  override set(key: K, value: V): this {
    super.set(key, value);
    if (this.size > this.limit) this.delete(this.keys().next().value as K);
    return this;
  }
}

/** What the person's words and answers in a chat allow there, for as long as the host runs. */
export interface ChatMemory extends Omit<ChatPolicy, 'roots'> {
  /** What the chat made in the system's temporary folders. */
  made: string[];
}

export interface HostState {
  readonly options: HostOptions;
  readonly log: (line: string) => void;
  /** For requests to the service. */
  readonly fetch: typeof fetch;
  readonly gateway: string;

  // lifecycle
  settings: HostSettings;
  catalog: CatalogRow[] | null;
  phase: EngineState;
  lastError: string | null;
  restarts: number;
  readyMs: number | null;
  engineVersion: string | null;
  engine: EngineHandle | null;
  /** While new settings restart the engine: what is asked of it meanwhile waits for this. */
  comingBack: Promise<unknown> | null;
  relay: RelayHandle | null;
  /** The latest configuration's tool servers with their secrets filled in. */
  servers: ServerMap;
  /** The servers that the running engine was started with. */
  launchServers: ServerMap;

  // frames
  busy: Set<string>;
  activeFolder: string | null;
  openTexts: OpenTexts;
  toolCalls: RecentMap<string, ToolCall>;
  /** Connectors that a chat's running turn called. */
  usedConnectors: Map<string, Set<string>>;

  // plans
  plans: Map<string, Todo[]>;
  /** Root chat to its helper chats with plans, in the order of their first plan. */
  planningHelpers: Map<string, Set<string>>;
  mergedPlans: Map<string, Todo[]>;

  // chats
  folders: Map<string, string>;

  // approvals (which also adds the person's "always" answers to the settings)
  policies: Map<string, ChatMemory>;
  /** Requests that the host answers by itself. */
  automatic: Set<string>;
  recentApprovals: RecentMap<string, Approval>;

  // questions
  questions: Map<string, Question>;

  // notes
  languages: Map<string, string>;
}

export const DEFAULT_SETTINGS: HostSettings = {
  model: 'vantle-flash',
  mode: 'auto',
  externalSkills: false,
  disabledSkills: [],
  mcpServers: [],
  approval: 'edit',
};

export function createHostState(options: HostOptions): HostState {
  if (!options.binary || typeof options.dataRoot !== 'string' || !isAbsolute(options.dataRoot)) {
    throw refuse('engine-host needs a binary and an absolute dataRoot');
  }
  options.owners.identifyBy(options.account.apiKey);
  return {
    options,
    log: options.log ?? (() => {}),
    fetch: options.fetchImpl ?? fetch,
    gateway: (options.gatewayOrigin ?? PRODUCTION_API).replace(/\/$/, ''),
    settings: { ...DEFAULT_SETTINGS, ...options.settings },
    catalog: options.catalog ?? null,
    phase: 'stopped',
    lastError: null,
    restarts: 0,
    readyMs: null,
    engineVersion: null,
    engine: null,
    comingBack: null,
    relay: null,
    servers: {},
    launchServers: {},
    busy: new Set(),
    activeFolder: null,
    openTexts: new Map(),
    toolCalls: new RecentMap(300),
    usedConnectors: new Map(),
    plans: new Map(),
    planningHelpers: new Map(),
    mergedPlans: new Map(),
    folders: new Map(),
    policies: new Map(),
    automatic: new Set(),
    recentApprovals: new RecentMap(200),
    questions: new Map(),
    languages: new Map(),
  };
}

export function ensureFolder(path: string): void {
  mkdirSync(path, { recursive: true, mode: 0o700 });
}
