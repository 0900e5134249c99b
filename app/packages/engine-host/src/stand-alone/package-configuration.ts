/** The engine's configuration document in the dialect of the stand-alone host. */
import { isAbsolute } from 'node:path';
import { type Effect, FOR_GOOD, type PackageConfig, type PermissionRule, PROVIDER_ID, type WireMcpServer } from '@agent-vantle/contract/wire';
import { compileAgents, type PromptSet, rule } from '../agents';
import { EXTERNAL_SKILLS_PLUGIN, REMOVED_PLUGINS, SMALL_MODEL, WORK_ROUTE_MODELS } from '../configuration';
import { SHELL_ALLOW } from '../shell-patterns';
import type { ModelRow } from './package-models';

/**
 * Both limits go into the document's `tool_output`: 16,384 bytes and 600 lines.
 */
const TOOL_OUTPUT_BYTES = 16 * 1024;
const TOOL_OUTPUT_LINES = 600;
/**
 * One to 64 lowercase letters, digits or hyphens, not starting with a hyphen. An id becomes the
 * resource of a permission rule, where a `*` would work as a wildcard; ids that do not fit are
 * dropped silently.
 */
const SKILL_ID = /^[a-z0-9][a-z0-9-]{0,63}$/;
/**
 * Denied in addition to the user's list, with no setting to bring them back.
 */
const HIDDEN_SKILLS = ['vantle', 'report'];

/**
 * Only `type: 'remote'` selects the remote form; a missing type counts as local and then needs a
 * non-empty `command`. Entries may be malformed at run time, which is why `compileMcp` checks them
 * again.
 */
export interface ToolServer {
  id: string;
  type?: 'local' | 'remote';
  url?: string;
  headers?: Record<string, unknown>;
  command?: string[];
  cwd?: string;
  env?: Record<string, unknown>;
  /** False: the server is known to the engine but stays switched off. */
  enabled?: boolean;
  /**
   * Without this flag `readOnlyTools` has no effect, so a server that a user adds cannot exempt
   * its own tools from the question.
   */
  builtin?: boolean;
  /** Tools of a built-in server that run without a question. */
  readOnlyTools?: string[];
}

/**
 * Whatever is left out falls back to the stricter choice: edits and shell commands ask first.
 */
export interface PermissionOptions {
  disabledSkills?: string[];
  allowEditsInProject?: boolean;
  allowShell?: boolean;
  mcpServers?: ToolServer[];
}

export interface EngineConfigOptions extends PermissionOptions {
  models: ModelRow[];
  /** The preferred model. */
  model?: string;
  /** The model relay's origin. */
  relayUrl: string;
  agents?: PromptSet;
  team?: boolean;
  workRouting?: boolean;
  skillsRoot: string;
  externalSkills?: boolean;
  pluginDir: string;
  pluginOptions?: object;
  shell?: string;
}

/** A server's name as the engine writes it in its tools' names. */
export const mcpName = (id: string): string => id.toLowerCase().replace(/[^a-z0-9_-]+/g, '-');

/**
 * A run of other characters becomes a single underscore, so `My Server!` gives `MY_SERVER_`. The
 * mapping loses information: `my-app` and `my_app` both give `MY_APP`, which `compileMcp` has to
 * sort out.
 */
const shout = (text: string) => text.toUpperCase().replace(/[^A-Z0-9]+/g, '_');
export const mcpSecretVar = (id: string, key: string): string => `AV_MCP_${shout(id)}_${shout(key)}`;

/** A later match wins. */
export function compilePermissions({
  disabledSkills = [],
  allowEditsInProject = false,
  allowShell = false,
  mcpServers = [],
}: PermissionOptions = {}): PermissionRule[] {
  // One effect for several actions, where `each` below gives one effect to several resources of a
  // single action.
  const all = (effect: Effect, ...actions: string[]) => actions.map((action) => rule(effect, action));
  const each = (effect: Effect, action: string, resources: string[]) => resources.map((resource) => rule(effect, action, resource));
  // Order carries the meaning: broad rules stand first and their exceptions after them. Reading
  // `a.env.example` matches `read`, then `*.env.*`, which asks, and finally `*.env.example`, which
  // allows it. Likewise the denied skills must follow the general allow for `skill`, and the tools
  // of built-in servers must follow the opening `ask` for everything.
  return [
    rule('ask', '*'),
    rule('allow', 'read'),
    ...each('ask', 'read', ['*.env', '*.env.*']),
    rule('allow', 'read', '*.env.example'),
    ...all('allow', 'glob', 'grep', 'question', 'subagent', 'skill'),
    ...each('deny', 'skill', [...HIDDEN_SKILLS, ...disabledSkills.filter((id) => SKILL_ID.test(id))]),
    ...all('allow', 'todo_update', 'task_checkpoint', 'task_handoff'),
    ...(allowShell ? [rule('allow', 'shell'), rule('ask', 'shell', `${FOR_GOOD}*`)] : [rule('ask', 'shell'), ...each('allow', 'shell', SHELL_ALLOW)]),
    rule(allowEditsInProject ? 'allow' : 'ask', 'edit'),
    rule('ask', 'webfetch'),
    ...all('deny', 'websearch', 'execute'),
    rule('ask', 'external_directory'),
    ...mcpServers
      .filter((server) => server?.builtin && typeof server.id === 'string')
      .flatMap(({ id, readOnlyTools = [] }) => readOnlyTools.map((tool) => rule('allow', `${mcpName(id)}_${tool}`))),
  ];
}

/** The engine's servers, and the secrets that they only refer to, by the name of the variable that carries each. */
export function compileMcp(entries: readonly ToolServer[]): { servers: Record<string, WireMcpServer>; secrets: Record<string, string> } {
  // `servers` is keyed by the engine's form of the name, `secrets` by variable name. The first
  // goes into the configuration document, the second into the engine's environment, and the two
  // must come from the same entries in the same order.
  const servers: Record<string, WireMcpServer> = {};
  const secrets: Record<string, string> = {};

  // Moves the values into `secrets` and returns the same keys with references in their place.
  // Called only once an entry has passed its checks, so a skipped server leaves no secret behind.
  function hide(id: string, values: Record<string, unknown>): Record<string, string> {
    return Object.fromEntries(
      Object.entries(values).map(([key, value]) => {
        const name = mcpSecretVar(id, key);
        // The first holder keeps the plain name and later ones count from 2: `AV_MCP_MY_APP_KEY`,
        // then `AV_MCP_MY_APP_KEY_2`. Which server gets the suffix thus depends on the order of
        // the entries.
        let free = name;
        // `my-app` and `my_app` would share one variable, and one of them would get the other's key.
        for (let count = 2; Object.hasOwn(secrets, free); count += 1) free = `${name}_${count}`;
        // Stored before the next key is named, so that two keys of one server, such as `A-B` and
        // `A_B`, are kept apart as well.
        secrets[free] = String(value);
        return [key, `{env:${free}}`];
      }),
    );
  }

  for (const entry of entries) {
    if (!entry || typeof entry !== 'object' || typeof entry.id !== 'string') continue;
    const { id, type, url, headers, command, cwd, env, enabled } = entry;
    // Only an explicit `false` switches a server off; with `enabled` missing it stays on and no
    // `disabled` key is written.
    const common = { codemode: false, ...(enabled === false && { disabled: true }) } as const;
    if (type === 'remote') {
      // Anything but http or https is skipped without an error, so one bad entry does not keep the
      // engine from starting.
      if (typeof url !== 'string' || !/^https?:\/\//.test(url)) continue;
      servers[mcpName(id)] = { type, url, ...(headers && { headers: hide(id, headers) }), oauth: false, ...common };
    } else if (Array.isArray(command) && command.length > 0) {
      servers[mcpName(id)] = { type: 'local', command: command.map(String), ...(cwd && { cwd }), ...(env && { environment: hide(id, env) }), ...common };
    }
  }
  return { servers, secrets };
}

/**
 * Serves the account's rows and the work-route rows alike. Text is accepted in every case, images
 * only where the row says so, and the reasoning field is named only for rows with `roundTrip`.
 */
const describe = ({ name, context, output, images, roundTrip }: ModelRow) => ({
  name,
  ...(roundTrip && { compatibility: { reasoningField: 'reasoning_content' } }),
  capabilities: { tools: true, input: images ? ['text', 'image'] : ['text'], output: ['text'] },
  limit: { context, output },
});

/**
 * Builds the whole document without touching disk or environment, and throws if no model is
 * available or a path is relative. Secrets appear only as `{env:…}` references, the relay token
 * among them, so the caller must supply those variables to the engine.
 */
export function compileEngineConfig(options: EngineConfigOptions): PackageConfig {
  const { models, relayUrl, agents = {}, pluginDir, pluginOptions = {}, skillsRoot, externalSkills, shell, mcpServers = [] } = options;
  const ids = models.map(({ id }) => id);
  const [first] = ids;
  if (!first) throw new Error('no models available for this account');
  // Stays undefined when the account lacks the small model, so that the helper agents fall back to
  // the chosen model instead of naming one the account cannot use.
  const usual = ids.includes(SMALL_MODEL) ? SMALL_MODEL : undefined;
  // A preferred model that is not in the account's list is passed over quietly: with `vantle-x`
  // and `vantle-flash` available, `gone` leads to `vantle-flash`.
  const model = ids.find((id) => id === options.model) ?? usual ?? first;
  const team = options.team === true;
  const workRouting = options.workRouting === true;
  // Only the references are needed here; `launchOnce` compiles the same entries again to get the
  // secrets.
  const { servers } = compileMcp(mcpServers);
  // Each of these ids is written with a leading `-` below, which takes the plugin out; the host's
  // own plugin follows them in the list.
  const removed = [...REMOVED_PLUGINS, ...(externalSkills ? [] : [EXTERNAL_SKILLS_PLUGIN])];
  if (!isAbsolute(pluginDir)) throw new Error('pluginDir must be absolute');
  if (!isAbsolute(skillsRoot)) throw new Error('skillsRoot must be absolute');

  return {
    model: { providerID: PROVIDER_ID, model },
    default_agent: 'build',
    update: 'disable',
    share: 'disabled',
    snapshots: true,
    providers: {
      [PROVIDER_ID]: {
        name: 'Agent Vantle',
        package: 'aisdk:@ai-sdk/openai-compatible',
        settings: { timeout: 600_000, baseURL: `${relayUrl.replace(/\/+$/, '')}/v1`, apiKey: '{env:VANTLE_RELAY_TOKEN}' },
        models: Object.fromEntries([...models, ...(workRouting ? WORK_ROUTE_MODELS : [])].map((row) => [row.id, describe(row)])),
      },
    },
    experimental: { policies: [rule('deny', 'provider.use'), rule('allow', 'provider.use', PROVIDER_ID)] },
    permissions: compilePermissions(options),
    agents: compileAgents(agents, usual ?? model, { team, model, models: ids, edits: options.allowEditsInProject ? 'allow' : 'ask', workRouting }),
    skills: [skillsRoot],
    plugins: [...removed.map((id) => `-${id}`), { package: pluginDir, options: pluginOptions }],
    compaction: { auto: false },
    tool_output: { max_bytes: TOOL_OUTPUT_BYTES, max_lines: TOOL_OUTPUT_LINES },
    ...(Object.keys(servers).length > 0 && { mcp: { servers } }),
    ...(shell && { shell }),
  };
}
