/** Managed tools: the programs that the agent's skills use, found or fetched, checked, and kept up to date. */

import type { ChildProcess } from 'node:child_process';
import { existsSync, mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { messageOf } from '@agent-vantle/contract/reading';
import { pathName } from '@agent-vantle/system/programs';
import type { Orphans } from '../orphans';
import type { Skills } from '../skills';
import { createApprover, createRequirementDeps, pythonFor } from '../skills/requirements/desktop';
import { ensure } from '../skills/requirements/ensure';
import { loadAll } from '../skills/requirements/load';
import { toolsFor } from '../skills/requirements/rules';
import type { Parts, Subsystem } from '../subsystem';
import type { McpServerEntry, SkillRequirements } from '../vantle/host/options';
import { installToolChannels } from './channels';
import { createDownloads } from './downloads';
import { createEngines, remotionArgs } from './engines';
import { createMedia, tilde } from './media';
import { createRegistry, videoKitRow } from './registry';
import { createVersions, type VersionedTool } from './versions';
import { createVideoKit } from './video-kit';

/**
 * Builds the managed tools and offers them as one subsystem. Downloads serve media and engines,
 * these serve the video kit, and the kit becomes a row of the registry. The window reaches them
 * through the tool channels; the runtime asks here for its environment and options. Asking for the
 * options also runs prepare, which starts fetching media tools, writes the commands and, in a
 * packaged application, begins the version updates and the background install.
 */
const BACKGROUND_MS = 30_000;

export type ToolParts = Parts & { orphans: Pick<Orphans, 'adopt'>; skills: Pick<Skills, 'folder'> };

export function createTools(parts: ToolParts) {
  const { app, config, runtime, requests, reporter, resourcesDir, log, site, askService, skills, dialog, getWindow } = parts;
  const toolsHome = join(config.HOME, 'tools');
  /** The npm package of the website and program analysis tools. Without the setting there are none. */
  const analysisPackage = process.env.AV_ANALYSIS_PACKAGE ?? '';

  const downloads = createDownloads();
  const versions = createVersions({
    toolsHome,
    site,
    askService,
    log,
    // The analysis tools need both the person's setting and a package name; the others count once
    // the render engines were prepared. engines is assigned further down, so this must not be
    // called while createVersions itself is running.
    inUse: (tool) => (tool === 'rea-agents' ? config.read().reverseEngineer === true && analysisPackage !== '' : engines.prepared()),
    prefetch,
    report(tool, version, error) {
      log(`tool update ${tool}@${version} failed: ${messageOf(error).slice(0, 200)}`);
      const message = `A tool update did not install: ${tool}@${version}`;
      // The home folder becomes ~ before the text is cut. Cut first, a path broken off in the
      // middle would no longer match and would keep part of the person's name.
      reporter.report({ kind: 'other', code: 'tool_update_failed', message, detail: tilde(messageOf(error)).slice(0, 300) });
    },
  });
  // Nobody waits for the adoption, so a program's start is not held up by it.
  const adopt = (child: ChildProcess) => void parts.orphans.adopt(child, 'tool');
  const media = createMedia({ toolsHome, resourcesDir, downloads, version: versions.version, adopt });
  const engines = createEngines({ media, downloads, skills: skills.folder, version: versions.version });
  const kit = createVideoKit({ media, engines, downloads, report: reporter.report });
  const registry = createRegistry({ kits: [videoKitRow(kit)], report: reporter.report });

  // Runs one command of the given version, which makes npx fetch its package ahead of use. For the
  // analysis package --help is enough; the render engines also prepare their browser.
  async function prefetch(tool: VersionedTool, version: string): Promise<void> {
    const node = engines.dist();
    // Node.js is not fetched from here: without it the update fails.
    if (!existsSync(node.node)) throw new Error('Node.js is not installed yet.');
    const args = {
      hyperframes: ['-y', `hyperframes@${version}`, 'browser', 'ensure'],
      '@remotion/cli': remotionArgs(version, 'browser', 'ensure'),
      'rea-agents': ['-y', `${analysisPackage}@${version}`, '--help'],
    };
    await engines.runNode(node, node.npxCli, args[tool], () => {});
  }

  const deps = createRequirementDeps({ media, engines, downloads });
  const approve = createApprover(dialog, getWindow);
  const skillRequirements: SkillRequirements = {
    async ensure(skill, onLine) {
      // Read each time: a skill may have come in the same turn.
      const roots = [
        { folder: join(resourcesDir, 'skills'), builtin: true },
        { folder: skills.folder.home(), builtin: false },
      ];
      const entry = loadAll(roots, log).get(skill);
      // Null tells the caller that the skill is unknown or needs no tools, so there is nothing to
      // approve or install.
      if (!entry || toolsFor(entry.manifest).length === 0) return null;
      const result = await ensure(entry, { deps, approve, onLine });
      return { ...result, python: result.ok ? pythonFor(entry.manifest, media) : undefined };
    },
  };

  let background: NodeJS.Timeout | undefined;
  // Without a host the count is taken as 1, so an engine that is not running counts as busy and
  // the install waits.
  const busy = () => (runtime.host?.busyCount() ?? 1) > 0;
  // Waits 30 seconds and, while there is work, another 30, and so on. Each round stores its new
  // timer in background, so that stop can clear the current one; unref keeps the timer from
  // holding the process open.
  function installInBackground(): void {
    background = setTimeout(() => {
      if (busy()) return installInBackground();
      const onStart = ({ id, installing, purpose, size }: { id: string; installing: string; purpose: string; size: string }) =>
        requests.push('tools:background', { id, title: installing, purpose, size });
      registry
        .autoInstall({ version: app.getVersion(), config, busy, log, onStart })
        .catch((error) => log(`tools: background install skipped: ${messageOf(error)}`));
    }, BACKGROUND_MS).unref();
  }

  /** With each start of the engine; nothing here holds it up. */
  function prepare(): void {
    if (process.env.AV_SMOKE === '1') return;
    // Not awaited, so the commands below are written while tools may still be arriving.
    void media.ensure(log).catch((error) => log(`Media tools: ${messageOf(error)}`));
    try {
      media.writeVideoShim();
      media.writeNodeShim();
    } catch (error) {
      log(`The video tools' commands could not be written: ${messageOf(error)}`);
    }
    // The timer's handle stays set after it has fired. So the updates and the install begin once,
    // though prepare runs each time the options are asked for.
    if (!app.isPackaged || background) return;
    versions.start();
    installInBackground();
  }

  installToolChannels({ ...parts, media, registry });
  runtime.offer({
    environment() {
      // The agent's search path names only folders that exist, and commands may come into this one at any time.
      mkdirSync(media.shimDir, { recursive: true });
      return media.env();
    },
    options() {
      prepare();
      return { toolKits: registry, skillRequirements };
    },
  });

  /** The tool server for studying websites and programs, when its package is named and Node.js is there. */
  function analysisServer(id: string): McpServerEntry | null {
    // Looked up at each call, as Node.js may arrive while the application runs. Until then the
    // answer is null, even where hasAnalysis is true.
    const node = engines.dist();
    if (!analysisPackage || !existsSync(node.node)) return null;
    const path = pathName(process.env);
    return {
      id,
      type: 'local',
      // In the project its own .npmrc would say where the package comes from.
      cwd: toolsHome,
      command: [node.node, node.npxCli, '-y', `${analysisPackage}@${versions.version('rea-agents')}`, 'mcp'],
      env: { [path]: [node.bin, process.env[path] ?? ''].join(process.platform === 'win32' ? ';' : ':'), npm_config_update_notifier: 'false' },
      enabled: true,
    };
  }

  return {
    media,
    engines,
    registry,
    hasAnalysis: analysisPackage !== '',
    analysisServer,
    // Clearing the timer prevents an install that is still waiting, not one that has begun.
    stop() {
      clearTimeout(background);
      versions.stop();
    },
  } satisfies Subsystem & Record<string, unknown>;
}

export type Tools = ReturnType<typeof createTools>;
