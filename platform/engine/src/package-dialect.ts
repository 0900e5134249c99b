import { type EngineConfig, type PackageConfig, type PermissionRule, PROVIDER_ID } from '@agent-vantle/contract/wire';

const isPackage = (document: EngineConfig | PackageConfig): document is PackageConfig => 'providers' in document;

/** The engine's document, whichever of its two dialects it came in. */
export function inOneDialect(document: EngineConfig | PackageConfig): EngineConfig & { permissions?: PermissionRule[] } {
  if (!isPackage(document)) return document;
  const { model, providers, skills, plugins, default_agent, permissions, agents, compaction, mcp, shell } = document;
  const provider = Object.entries(providers).map(([id, { name, settings, models }]) => {
    const described = Object.entries(models).map(([row, { name, limit, capabilities, compatibility }]) => [
      row,
      {
        name,
        limit,
        attachment: capabilities.input.includes('image'),
        tool_call: capabilities.tools,
        modalities: { input: capabilities.input, output: capabilities.output },
        ...(compatibility && { interleaved: { field: compatibility.reasoningField } }),
      },
    ]);
    return [id, { name, options: settings, models: Object.fromEntries(described) }];
  });
  return {
    provider: Object.fromEntries(provider),
    model: `${PROVIDER_ID}/${model.model}`,
    // The small model stands with the agents that it serves.
    ...(agents.summary?.model && { small_model: `${PROVIDER_ID}/${agents.summary.model.model}` }),
    default_agent,
    permissions,
    agents,
    compaction,
    skills: { paths: skills },
    // A folder among them holds code for the engine to run; this one runs none but its own.
    plugins: plugins.filter((plugin) => typeof plugin === 'string'),
    ...(mcp && { mcp }),
    ...(shell && { shell }),
  };
}
