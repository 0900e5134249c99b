/** Starts the engine for the stand-alone host: its configuration compiled, its files written, its secrets in its environment. */
import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { delimiter, join } from 'node:path';
import { PROMPT_NAMES, type PromptSet } from '../agents';
import { buildEngineEnv } from '../environment';
import { type EngineProcess, launchEngine } from '../launch';
import type { EngineHostOptions, HostSettings, Relay, Resources } from './options';
import { compileEngineConfig, compileMcp } from './package-configuration';
import { compileModelsCatalog, modelsFrom } from './package-models';
import { redact } from './redact';

/**
 * Two levels up from this module's folder, which is the package's own root. The fallback paths
 * below hang on that depth, so moving this module to another level would break them.
 */
const PACKAGE = join(import.meta.dirname, '..', '..');

/**
 * Each companion is looked for in the given folder first. The plugin and the prompts then fall
 * back to paths beside this package, which are not checked for existence. A shell that isn't found
 * is left out of the result altogether, so the later `...(shell && …)` spreads add nothing.
 */
export function resourcesFor(folder = PACKAGE): Resources {
  const first = (...paths: string[]) => paths.find((path) => existsSync(path));
  const shell = first(join(folder, 'vantle-sandbox-shell.exe'), join(folder, 'vantle-sandbox-shell'));
  return {
    pluginDir: first(join(folder, 'plugins', 'vantle-core')) ?? join(PACKAGE, '..', 'engine-plugin'),
    agentsDir: first(join(folder, 'agents')) ?? join(PACKAGE, 'agents'),
    ...(shell && { shell }),
  };
}

/**
 * One prompt that cannot be read rejects the whole set, and the launch fails before any process is
 * started.
 */
async function readPrompts(folder: string): Promise<PromptSet> {
  const texts = await Promise.all(PROMPT_NAMES.map(async (name) => [name, await readFile(join(folder, `${name}.md`), 'utf8')]));
  return Object.fromEntries(texts);
}

export interface Launch {
  options: EngineHostOptions;
  resources: Resources;
  settings: HostSettings;
  /** The account's model list. */
  catalog: unknown;
  relay: Relay;
  stateDir: string;
  surface: string;
  clientVersion: string;
  log: (line: string) => void;
  signal: AbortSignal;
}

/**
 * The configuration is compiled before anything is written or started, so an empty model list or a
 * relative path throws with no engine left behind. The host calls this again with newer settings
 * when they changed during a launch, so it must bear repetition: the folder may exist already and
 * the catalog is overwritten.
 */
export async function launchOnce(launch: Launch): Promise<{ engine: EngineProcess; version: string | null }> {
  const { options, resources, settings, relay, stateDir, surface, clientVersion, log, signal } = launch;
  const { dataRoot, baseEnv = process.env, cors, launchWrap, startTimeoutMs = 20_000 } = options;
  const { pluginDir, agentsDir, shell } = resources;
  const { sandbox, profile, agentsMode } = settings;
  const models = modelsFrom(launch.catalog);
  const config = compileEngineConfig({
    ...settings,
    models,
    relayUrl: relay.origin,
    agents: await readPrompts(agentsDir),
    team: agentsMode === 'team',
    pluginDir,
    pluginOptions: { surface, clientVersion, profile, stateDir, proxyOrigin: relay.origin, shell },
    shell,
  });

  // The host places `stateDir` beneath `dataRoot`, so the recursive call also creates the data
  // root that the next line writes to and the engine starts in.
  mkdirSync(stateDir, { recursive: true, mode: 0o700 });
  // Written before the launch and from the same `models` as the configuration, so that both
  // documents name the same models.
  writeFileSync(join(dataRoot, 'catalog.json'), JSON.stringify(compileModelsCatalog(models)));

  const engine = await launchEngine({
    binary: options.binary,
    line: 'v2',
    cwd: dataRoot,
    log: (chunk) => log(redact(chunk)),
    timeoutMs: startTimeoutMs,
    extraArgs: cors ? ['--cors', cors] : [],
    wrap: launchWrap,
    signal,
    // Tool-server secrets travel here and not in the configuration, which holds only `{env:…}`
    // references. `compileMcp` runs a second time on the same `mcpServers`; since its names depend
    // only on content and order, both runs agree on them.
    env: ({ password }) => ({
      ...buildEngineEnv({
        line: 'v2',
        base: baseEnv,
        dataRoot,
        password,
        relayToken: relay.token,
        configContent: JSON.stringify(config),
        client: `agentvantle-${surface}`,
        extra: compileMcp(settings.mcpServers).secrets,
      }),
      ...(sandbox.network === false && { VANTLE_SANDBOX_NETWORK: '0' }),
      ...(sandbox.allowRead?.length > 0 && { VANTLE_SANDBOX_ALLOW_READ: sandbox.allowRead.join(delimiter) }),
    }),
  });
  // The version is only informative: a failed request or an unreadable answer yields null, and the
  // running engine is still returned.
  const info = await fetch(`${engine.url}/api/info`, { headers: engine.headers })
    .then((response) => response.json() as Promise<{ version?: string; data?: { version?: string } }>)
    .catch(() => null);
  return { engine, version: info?.data?.version ?? info?.version ?? null };
}
