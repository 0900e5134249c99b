/** The base of the engine's configuration document and its model catalog. */
import { type EngineConfig, type PermissionMap, PROVIDER_ID, type WireMcpServer } from '@agent-vantle/contract/wire';

/**
 * Only `name` is required. `compileConfig` and `compileCatalog` both read this description but do
 * not use the same fields: `video`, `interleaved` and `attachment` affect the configuration alone.
 */
export interface ModelDescription {
  name: string;
  context?: number;
  output?: number;
  /** Takes images. */
  attachment?: boolean;
  /**
   * Adds a `modalities` entry with text, image and video as input; without it the configuration
   * says nothing of modalities.
   */
  video?: boolean;
  /** Its reasoning travels in a field of its own, both ways. */
  interleaved?: boolean;
}
export type ModelMap = Record<string, ModelDescription>;

export interface WorkRouteModel {
  id: string;
  name: string;
  context: number;
  output: number;
  images: boolean;
  roundTrip: boolean;
}

export const SMALL_MODEL = 'vantle-flash';
const DEFAULT_CONTEXT = 200_000;
const DEFAULT_OUTPUT = 32_768;
const ADAPTER = '@ai-sdk/openai-compatible';

/**
 * Used by both compile functions when no models are given. A map passed in replaces it completely,
 * so the small model is then described only if the caller includes it.
 */
export const DEFAULT_MODELS: ModelMap = { [SMALL_MODEL]: { name: SMALL_MODEL, interleaved: true } };

/**
 * The three share one display name, so the id is what tells them apart. `vantle-heavy` is the id
 * that the work routes in `agents.ts` name and must stay the same in both places.
 */
export const WORK_ROUTE_MODELS: WorkRouteModel[] = [
  { id: 'vantle-creative', name: 'Agent Vantle', context: 100_000, output: 32_768, images: true, roundTrip: false },
  { id: 'vantle-writer', name: 'Agent Vantle', context: 1_048_576, output: 32_768, images: true, roundTrip: false },
  { id: 'vantle-heavy', name: 'Agent Vantle', context: 1_048_576, output: 32_768, images: true, roundTrip: true },
];

const OWN_PLUGINS = [
  'skill',
  'plan',
  'browser',
  'warming',
  'wellknown',
  'tool.websearch',
  'config.websearch',
  'websearch.exa',
  'websearch.firecrawl',
  'websearch.parallel',
  'websearch.tavily',
  'websearch.tinyfish',
];
/**
 * Ids without their prefix: `azure` becomes `vantle.provider.azure` in `REMOVED_PLUGINS`, whereas
 * `plan` from the list above becomes `vantle.plan`.
 */
const PROVIDER_PLUGINS = [
  'amazon.bedrock',
  'azure',
  'cerebras',
  'cloudflare.ai.gateway',
  'cloudflare.workers.ai',
  'cohere',
  'digitalocean',
  'gateway',
  'github.copilot',
  'gitlab',
  'google.vertex',
  'kilo',
  'llmgateway',
  'lmstudio',
  'modal',
  'nvidia',
  'ollama',
  'openai',
  'openrouter',
  'perplexity',
  'poe',
  'sap.ai.core',
  'snowflake.cortex',
  'venice',
  'vercel',
  'vllm',
  'xai',
  'zenmux',
];

/** Engine plugins that the application switches off. */
export const REMOVED_PLUGINS = [...OWN_PLUGINS.map((id) => `vantle.${id}`), ...PROVIDER_PLUGINS.map((id) => `vantle.provider.${id}`)];
export const EXTERNAL_SKILLS_PLUGIN = 'vantle.config.compatibility';

/**
 * Applies only when the caller gives no permissions; a given map is not merged with it, so a
 * caller who wants to keep one of these entries must repeat it.
 */
const DEFAULT_PERMISSION: PermissionMap = {
  bash: { '*': 'ask', 'git status*': 'allow', 'git diff*': 'allow', 'ls*': 'allow' },
  edit: 'ask',
  webfetch: 'ask',
  external_directory: 'ask',
  skill: { 'customize-vantle': 'deny' },
  doom_loop: 'ask',
};

/**
 * The defaults stand in for absent values only; a limit of 0 is kept as it is.
 */
const limits = ({ context = DEFAULT_CONTEXT, output = DEFAULT_OUTPUT }: ModelDescription) => ({ context, output });

/**
 * Keeps the ids as keys and lets the caller shape each value, so configuration and catalog cover
 * the same models when given the same map.
 */
const mapModels = <T>(models: ModelMap, build: (model: ModelDescription, id: string) => T): Record<string, T> =>
  Object.fromEntries(Object.entries(models).map(([id, model]) => [id, build(model, id)]));

export interface CompileConfigOptions {
  /** The model relay's origin. */
  relayUrl: string;
  model?: string;
  shell?: string;
  skillPaths?: string[];
  mcp?: { servers: Record<string, WireMcpServer> };
  permission?: PermissionMap;
  models?: ModelMap;
}

export function compileConfig({
  relayUrl,
  model = SMALL_MODEL,
  shell,
  skillPaths = [],
  mcp,
  permission = DEFAULT_PERMISSION,
  models = DEFAULT_MODELS,
}: CompileConfigOptions): EngineConfig {
  return {
    enabled_providers: [PROVIDER_ID],
    provider: {
      [PROVIDER_ID]: {
        npm: ADAPTER,
        name: 'Agent Vantle',
        options: { baseURL: `${relayUrl.replace(/\/$/, '')}/v1`, apiKey: '{env:VANTLE_RELAY_TOKEN}', timeout: 600_000 },
        models: mapModels(models, (entry) => ({
          name: entry.name,
          limit: limits(entry),
          attachment: entry.attachment ?? true,
          ...(entry.video && { modalities: { input: ['text', 'image', 'video'], output: ['text'] } }),
          reasoning: true,
          tool_call: true,
          ...(entry.interleaved && { interleaved: { field: 'reasoning_content' } }),
        })),
      },
    },
    model: `${PROVIDER_ID}/${model}`,
    small_model: `${PROVIDER_ID}/${SMALL_MODEL}`,
    default_agent: 'build',
    share: 'disabled',
    autoupdate: false,
    permission,
    compaction: { auto: true },
    ...(shell && { shell }),
    ...(skillPaths.length && { skills: { paths: skillPaths } }),
    ...(mcp && { mcp }),
  };
}

/**
 * Describes the same provider in the catalog's shape, with each id repeated inside its entry.
 * Attachments are always true and costs zero here, whatever the description says; limits come from
 * the same defaults as in the configuration.
 */
export function compileCatalog({ models = DEFAULT_MODELS }: { models?: ModelMap } = {}) {
  return {
    [PROVIDER_ID]: {
      id: PROVIDER_ID,
      name: 'Agent Vantle',
      env: [] as string[],
      npm: ADAPTER,
      models: mapModels(models, (entry, id) => ({
        id,
        name: entry.name,
        attachment: true,
        reasoning: true,
        tool_call: true,
        temperature: true,
        limit: limits(entry),
        cost: { input: 0, output: 0 },
      })),
    },
  };
}
