/** Assembles what the engine is started with: models, permissions, agents and tool servers in one document. */

import { LATER_TOOLS } from '@agent-vantle/contract/agent-tools';
import type { EngineConfig, PermissionMap } from '@agent-vantle/contract/wire';
import type { AgentMap } from '@agent-vantle/engine-host/agents';
import { compileConfig, EXTERNAL_SKILLS_PLUGIN, type ModelMap, REMOVED_PLUGINS, SMALL_MODEL, WORK_ROUTE_MODELS } from '@agent-vantle/engine-host/configuration';
import type { SessionMemory } from '../../memory';
import { approvalPermission, connectorPermission } from '../approval/rules';
import { isModelId } from '../errors';
import { abilitiesOf, HIDDEN_SKILLS } from '../instructions/abilities';
import { desktopAgents, personaFor } from '../instructions/persona';
import type { CatalogRow, HostSettings } from '../options';
import { compileServers, resolveServers } from '../servers/tool-servers';
import type { HostState, ServerMap } from '../state';

/** A chat is summarised before a prompt once it uses more tokens than this. */
export const COMPACT_AT = 400_000;
/** Room for the answer above the working size. */
const ANSWER_ROOM = 32_768;

export interface BuiltConfig {
  /** The document as text, for the engine's environment. */
  text: string;
  /** Equal for two configurations between which the engine need not restart. */
  restartKey: string;
  secrets: Record<string, string>;
  servers: ServerMap;
  models: ModelMap | undefined;
}

/** The models the account can use, as the engine wants them; undefined when the catalog gives none. */
export function modelMap(catalog: CatalogRow[] | null, { compactAt, videoInput, workRouting }: HostSettings): ModelMap | undefined {
  const video = videoInput === true;
  const cap = (typeof compactAt === 'number' && compactAt > 20_000 ? compactAt : COMPACT_AT) + ANSWER_ROOM;
  const models: ModelMap = {};
  for (const row of catalog ?? []) {
    if (!isModelId(row?.id) || row.locked || row.hidden) continue;
    models[row.id] = {
      name: (row.label || row.name || row.id).slice(0, 60),
      context: Math.min(row.contextWindow || row.context || 200_000, cap),
      output: Math.min(row.maxOutputTokens || row.output || ANSWER_ROOM, ANSWER_ROOM),
      interleaved: /flash|pro/.test(row.id),
      attachment: row.supportsImages !== false,
      video,
    };
  }
  if (!Object.keys(models).length) return undefined;
  if (workRouting) {
    for (const { id, name, context, output, images, roundTrip } of WORK_ROUTE_MODELS) {
      models[id] = { name, context: Math.min(context, cap), output, interleaved: roundTrip, attachment: images, video };
    }
  }
  return models;
}

/** What the agents may do without a question, as the settings are now. */
export function permissionsOf({ settings, options }: HostState): PermissionMap {
  const { approval, connectorApproval, disabledSkills } = settings;
  const all = <E>(names: readonly string[], effect: E) => Object.fromEntries(names.map((name) => [name, effect]));
  return {
    '*': 'ask',
    ...all(['read', 'glob', 'grep', 'list', 'question', 'todo_update', 'subagent'], 'allow' as const),
    skill: { '*': 'allow', ...all([...HIDDEN_SKILLS, ...disabledSkills], 'deny' as const) },
    ...approvalPermission(approval),
    webfetch: 'deny',
    execute: 'deny',
    external_directory: 'ask',
    doom_loop: 'ask',
    ...all(options.readTools ?? [], 'allow' as const),
    ...all(
      ['creations_wait', 'creation_status'].map((tool) => `magnific_${tool}`),
      'allow' as const,
    ),
    ...connectorPermission(connectorApproval, options.connectorCatalog),
  };
}

function modelsOf({ settings, catalog }: HostState) {
  const models = modelMap(catalog, settings);
  const model = isModelId(settings.model) && (!models || models[settings.model]) ? settings.model : (Object.keys(models ?? {})[0] ?? SMALL_MODEL);
  return { models, model };
}

/** The agents that work alone or as a team, as the settings are now. */
export function agentsFor(state: HostState, memory: SessionMemory, mode: 'single' | 'team'): AgentMap {
  const { settings, options } = state;
  const has = abilitiesOf(state);
  const { models, model } = modelsOf(state);
  return desktopAgents({
    mode,
    persona: memory.persona(options.persona ?? personaFor(has)),
    has,
    model,
    models: Object.keys(models ?? {}),
    approval: settings.approval,
    workRouting: settings.workRouting === true,
  });
}

export function buildConfig(state: HostState, relayUrl: string, memory: SessionMemory): BuiltConfig {
  const { settings, options } = state;
  const { models, model } = modelsOf(state);
  const compiled = compileServers(options.builtinMcp ?? [], settings.mcpServers);
  const removed = REMOVED_PLUGINS.filter((id) => id !== 'vantle.plan');

  const config: EngineConfig = {
    ...compileConfig({
      relayUrl,
      model,
      skillPaths: settings.skillsRoot ? [settings.skillsRoot] : [],
      permission: permissionsOf(state),
      models,
      shell: settings.shell,
    }),
    mcp: { servers: compiled.servers },
    websearch: false,
    later_tools: LATER_TOOLS,
    // A team's agents come with the first message for them.
    agents: agentsFor(state, memory, 'single'),
    plugins: [...removed, ...(settings.externalSkills ? [] : [EXTERNAL_SKILLS_PLUGIN])].map((id) => `-${id}`),
  };
  // These reach an engine that runs, too.
  const { model: _model, mcp: _mcp, permission: _permission, ...fixed } = config;
  return {
    text: JSON.stringify(config),
    // The last two reach the engine through its environment, which only a restart can change.
    restartKey: JSON.stringify([fixed, settings.gitEnv ?? {}, settings.videoInput === true]),
    secrets: compiled.secrets,
    servers: resolveServers(compiled),
    models,
  };
}
