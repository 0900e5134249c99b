/** Turns the application's state into a ready-to-start engine host. */

import { existsSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import { type ToolOf, type ToolServer, toolsOf } from '@agent-vantle/contract';
import { messageOf } from '@agent-vantle/contract/reading';
import { skillsFolder } from '@agent-vantle/system/own-folder';
import type { App } from 'electron';
import { writeAtomic } from '../../base/atomic-file';
import { evidenceFolder } from '../../base/evidence/store';
import type { ClientIdentity } from '../client-identity';
import type { Config } from '../config';
import type { ModelCatalog } from '../model-catalog';
import type { ModelEntry } from '../providers';
import { createGateway, usageLog } from '../relay';
import { locate, verify } from './engine-binary';
import { createRuntimeHost } from './host';
import type { BuiltinServer, CatalogRow, EngineHost, GrantRecord, HostOptions, HostSettings, RelayRequest } from './host/options';
import { createOwners } from './owners';
import type { SessionIndex } from './session-index';
import { hostSettings } from './settings-view';

/** The largest context window, in tokens, that a catalog entry may claim. */
const WORKING_CONTEXT = 200_000;
const MAX_OUTPUT_TOKENS = 32_768;
const ACCOUNT_HOUR_MS = 3_600_000;

export interface NodeRuntime {
  bin: string;
  env: Record<string, string>;
}

/** A plain script runtime for tool servers: the shell's own program serves, told to be one where it is more than that. */
export function nodeRuntime(versions: NodeJS.ProcessVersions = process.versions): NodeRuntime {
  return { bin: process.execPath, env: versions.electron ? { ELECTRON_RUN_AS_NODE: '1' } : {} };
}

export function catalogFor(models: ModelEntry[]): CatalogRow[] {
  return models.map(({ id, label, contextWindow, maxOutputTokens = MAX_OUTPUT_TOKENS, supportsImages, availability, hidden, legacy }) => ({
    id,
    label: label || id,
    contextWindow: Math.min(contextWindow ?? WORKING_CONTEXT, WORKING_CONTEXT),
    maxOutputTokens: Math.min(maxOutputTokens, MAX_OUTPUT_TOKENS),
    supportsImages: supportsImages !== false,
    locked: availability?.available === false,
    hidden: Boolean(hidden || legacy),
  }));
}

/** What a part of the application gives the agent; asked anew for each start of the engine. */
export interface AgentOffer {
  servers?: () => BuiltinServer[];
  settings?: () => Partial<HostSettings>;
  /** What the agent's commands find in their environment. */
  environment?: () => Record<string, string>;
  /** Tool kits, skill requirements, turn checks and the like. */
  options?: () => Partial<HostOptions>;
}

export interface ServerRow<S extends ToolServer> {
  tools: readonly ToolOf<S>[];
  env?: Record<string, string>;
}

/** A tool server that ships with the application, as `build/servers/<name>.mjs`; its program is told which tools to offer. */
export function builtinServer<S extends ToolServer>(appRoot: string, name: S, { tools, env }: ServerRow<S>): BuiltinServer {
  const node = nodeRuntime();
  return {
    id: `agent-vantle-${name}`,
    tools,
    command: [node.bin, join(appRoot, 'build', 'servers', `${name}.mjs`), ...tools],
    env: { ...node.env, ...env },
  };
}

/** Several parts of the application may bring tools of one server. */
function joined(servers: BuiltinServer[]): BuiltinServer[] {
  const byId = new Map<string, BuiltinServer>();
  for (const server of servers) {
    const known = byId.get(server.id);
    const more = known && { tools: [...known.tools, ...server.tools], command: [...known.command, ...server.tools], env: { ...known.env, ...server.env } };
    byId.set(server.id, { ...server, ...more });
  }
  return [...byId.values()];
}

const webServer = (appRoot: string, searchUrl: string | null): BuiltinServer =>
  searchUrl
    ? builtinServer(appRoot, 'web', { tools: toolsOf('web'), env: { AV_SEARCH_URL: searchUrl } })
    : builtinServer(appRoot, 'web', { tools: ['web_fetch'] });

/** Where picture calls are answered: tool servers read it, as the address is new with each start of the engine. */
export const mediaStateFile = (app: Pick<App, 'getPath'>): string => join(app.getPath('userData'), 'media-relay-vantle.json');

/** The tool servers that need no other part of the application. */
export const ownServers = (appRoot: string, home: string, { mediaState = '', resourcesDir = '' } = {}): BuiltinServer[] => [
  builtinServer(appRoot, 'tasks', {
    tools: toolsOf('tasks'),
    env: { AV_EVIDENCE: evidenceFolder(home) },
  }),
  webServer(appRoot, null),
  builtinServer(appRoot, 'documents', {
    tools: toolsOf('documents'),
    env: {
      AV_DOC_READ_ROOTS: join(home, 'attachments'),
      AV_DOC_CHATS: join(home, 'engine', 'session-index.json'),
      AV_MEDIA_STATE: mediaState,
      AV_DOC_STYLES: join(resourcesDir, 'skills', 'design-styles', 'styles'),
      AV_EVIDENCE: evidenceFolder(home),
    },
  }),
];

/** The search program that ships beside the code stands first on the agent's PATH. */
function withSearch(resourcesDir: string, environment: Record<string, string>): Record<string, string> {
  const folder = join(resourcesDir, 'rg');
  if (!existsSync(join(folder, process.platform === 'win32' ? 'rg.exe' : 'rg'))) return environment;
  const { PATH, Path, ...others } = environment;
  return { ...others, PATH: [folder, PATH ?? Path ?? process.env.PATH ?? process.env.Path].filter(Boolean).join(delimiter) };
}

function initialSettings(config: Config): Partial<HostSettings> {
  const stored = config.read();
  return {
    ...hostSettings(stored),
    skillsRoot: skillsFolder(),
    mcpServers: [],
    disabledSkills: [],
    // The account's own features, which nobody sets.
    workRouting: stored.vantleWorkRouting === true,
    videoInput: stored.vantleVideoInput === true,
  };
}

export interface VantleEngineOptions {
  app: Pick<App, 'getVersion' | 'getAppPath' | 'getPath' | 'isPackaged'>;
  config: Config;
  resourcesDir: string;
  log: (text: string) => void;
  gatewayOrigin: string;
  identity: ClientIdentity;
  catalog: ModelCatalog;
  index: SessionIndex;
  expected: { line: string; tag: string } | undefined;
  onGrant: (grant: GrantRecord) => void;
  offers: readonly AgentOffer[];
}

export async function createVantleEngine(options: VantleEngineOptions): Promise<EngineHost> {
  const { app, config, resourcesDir, log, gatewayOrigin, identity, catalog, index, expected, onGrant, offers } = options;
  const appRoot = app.getAppPath();
  const { binary, dir, target } = locate({ resourcesDir, repoRoot: appRoot, packaged: app.isPackaged });
  const checked = await verify({ binary, expected, cacheFile: join(config.HOME, 'engine', 'verified-binary') });
  if (!checked.ok) throw Object.assign(new Error(checked.reason), { code: 'engine_binary' });
  const { manifest, cached } = checked;
  log(`Vantle engine ${manifest.engineTag} (${target}, ${Math.round(manifest.bytes / 1_048_576)} MB, ${cached ? 'verified earlier' : 'verified'})`);

  const mediaState = mediaStateFile(app);
  const builtinMcp = joined([...ownServers(appRoot, config.HOME, { mediaState, resourcesDir }), ...offers.flatMap(({ servers }) => servers?.() ?? [])]);
  const startRelay = async ({ account, client, usageFile, taskState, onTerminal }: RelayRequest) => {
    const contract = { client, taskState, onTerminal };
    const relay = await createGateway(account, { origin: gatewayOrigin, contract, clientIdentity: identity, onUsage: usageLog(usageFile, log) });
    try {
      writeAtomic(mediaState, JSON.stringify({ proxy: relay.origin, key: relay.mediaKey }));
    } catch (error) {
      log(`Media tools: ${messageOf(error)}`);
    }
    // Search goes through the relay, whose address is new with each start; the agent hears of it only where there is one.
    const web = webServer(appRoot, (await relay.search.available()) ? relay.search.url : null);
    builtinMcp.splice(
      builtinMcp.findIndex(({ id }) => id === web.id),
      1,
      web,
    );
    return relay;
  };

  return createRuntimeHost({
    binary,
    surface: 'desktop',
    clientVersion: app.getVersion(),
    dataRoot: join(config.HOME, 'engine', 'vantle'),
    resourcesDir: dir,
    appResources: resourcesDir,
    // Never the whole home folder: it holds the settings, keys and chats that the agent must not touch unasked.
    appRoots: [...['tools', 'models', 'agents-home'].map((name) => join(config.HOME, name)), skillsFolder(), resourcesDir, dir],
    attachmentsFolder: join(config.HOME, 'attachments'),
    connectedFolders: () => index.connectedFolders().map(({ path }) => path),
    account: { apiKey: () => config.readKey('agentvantle') ?? '', expiresAt: () => Date.now() + ACCOUNT_HOUR_MS },
    gatewayOrigin,
    catalog: catalogFor(catalog.modelsFor('agentvantle')),
    builtinMcp,
    livePreview: true,
    envOverrides: withSearch(resourcesDir, Object.assign({}, ...offers.map((offer) => offer.environment?.()))),
    startRelay,
    owners: createOwners(join(config.HOME, 'engine', 'session-owners.json'), () => config.read().account),
    log,
    onGrant,
    settings: Object.assign(initialSettings(config), ...offers.map((offer) => offer.settings?.())),
    fetchImpl: identity.wrapFetch(fetch),
    ...Object.assign({}, ...offers.map((offer) => offer.options?.())),
  });
}
