/** What the engine was started with, checked and with its variables filled in. */
import type { EngineConfig, PermissionRule, WireAgent, WireMcpServer, WireModelConfig } from '@agent-vantle/contract/wire';
import { PROVIDER_ID } from '@agent-vantle/contract/wire';
import { builtInAgents } from './agents';
import { inOneDialect } from './package-dialect';
import { rulesFromMap } from './permissions';

export interface Model {
  id: string;
  context: number;
  output: number;
  images: boolean;
  video: boolean;
  /** The field in which the model wants its reasoning back. */
  reasoningField?: string;
}

export interface Provider {
  baseURL: string;
  apiKey: string;
  /** Silence allowed on a model's answer, in ms. */
  timeout: number;
}

/** Without a prototype: "constructor" is no agent. */
export type AgentMap = Record<string, WireAgent>;

export interface Configuration {
  raw: EngineConfig;
  provider: Provider | null;
  defaultModel: string;
  smallModel: string;
  defaultAgent: string;
  /** For every agent; replaced when the person allows more or less. */
  rules: PermissionRule[];
  /** The agents that work in a chat: those of the set it was last asked to use, else those of the document. */
  agentsOf(chat: { agentSet?: string }): AgentMap;
  /** Further sets, by name: a message says which one answers it. */
  agentSets: Map<string, AgentMap>;
  servers: Record<string, WireMcpServer>;
  /** A model outside the list gets the usual limits: the service may offer one that this start did not know. */
  model(id: string): Model;
}

/** "{env:NAME}" anywhere in the document stands for a variable, so that secrets never lie in the document itself. */
function resolve(value: unknown, env: NodeJS.ProcessEnv): unknown {
  if (typeof value === 'string') return value.replace(/\{env:(\w+)\}/g, (_, name: string) => env[name] ?? '');
  if (Array.isArray(value)) return value.map((each) => resolve(each, env));
  if (value && typeof value === 'object') return Object.fromEntries(Object.entries(value).map(([key, each]) => [key, resolve(each, env)]));
  return value;
}

const bareModel = (reference: string | undefined) => reference?.replace(`${PROVIDER_ID}/`, '');

function describe(id: string, entry: WireModelConfig | undefined, video: boolean): Model {
  const context = entry?.limit?.context ?? 200_000;
  return {
    id,
    context,
    // A small window must not be given away to the answer: instructions, tools and one long file need most of it.
    output: Math.min(entry?.limit?.output ?? 32_768, Math.floor(context / 4)),
    images: entry?.attachment !== false,
    video: video && (entry?.modalities?.input.includes('video') ?? false),
    reasoningField: entry?.interleaved?.field,
  };
}

/** The engine's own agents with what is said of them in their place, and those that come with it. */
export function completeAgents({ plugins }: Pick<EngineConfig, 'plugins'>, given: AgentMap = {}): AgentMap {
  const agents = builtInAgents({ planIsReadOnly: !plugins?.includes('-vantle.plan') });
  for (const [name, agent] of Object.entries(given)) {
    const known = agents[name];
    agents[name] = { ...known, ...agent, permissions: [...(known?.permissions ?? []), ...(agent.permissions ?? [])] };
  }
  return Object.assign(Object.create(null), Object.fromEntries(Object.entries(agents).filter(([, agent]) => !agent.disabled)));
}

export function readConfiguration(env: NodeJS.ProcessEnv): Configuration {
  let document: unknown;
  try {
    document = JSON.parse(env.VANTLE_CONFIG_CONTENT || '{}');
  } catch {
    throw new Error('VANTLE_CONFIG_CONTENT is not valid JSON.');
  }
  if (!document || typeof document !== 'object' || Array.isArray(document)) throw new Error('VANTLE_CONFIG_CONTENT must hold an object.');
  const raw = inOneDialect(resolve(document, env) as EngineConfig);
  const provider = raw.provider?.[PROVIDER_ID] ?? Object.values(raw.provider ?? {})[0];
  const models = provider?.models ?? {};
  const defaultModel = bareModel(raw.model) ?? Object.keys(models)[0] ?? 'vantle-flash';
  const agents = completeAgents(raw, raw.agents);
  const agentSets = new Map<string, AgentMap>();
  return {
    raw,
    provider: provider
      ? { baseURL: provider.options.baseURL.replace(/\/+$/, ''), apiKey: provider.options.apiKey, timeout: provider.options.timeout ?? 600_000 }
      : null,
    defaultModel,
    smallModel: bareModel(raw.small_model) ?? defaultModel,
    defaultAgent: raw.default_agent ?? 'build',
    rules: raw.permissions ?? rulesFromMap(raw.permission),
    agentSets,
    agentsOf: ({ agentSet }) => agentSets.get(agentSet ?? '') ?? agents,
    servers: raw.mcp?.servers ?? {},
    model: (id) => describe(id, models[id], env.VANTLE_VIDEO_INPUT === '1'),
  };
}

/** Agents that others may start, with what they are for. `title` and the like have no description and are no helpers. */
export function helpersOf(agents: AgentMap): { name: string; description: string }[] {
  return Object.entries(agents)
    .filter(([, agent]) => agent.mode !== 'primary' && !agent.hidden && agent.description)
    .map(([name, agent]) => ({ name, description: agent.description! }));
}
