/** What video work needs beyond ffmpeg and Python: a Node.js of the application's own, two render engines, editing skills and speech models. */

import { copyFileSync, existsSync, mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { record } from '@agent-vantle/contract/reading';
import { pathName } from '@agent-vantle/system/programs';
import { isFolder } from '../on-disk';
import type { Installer } from '../skills/install';
import type { Downloads, Log } from './downloads';
import { readJson, writeJson } from './json-file';
import type { Media } from './media';
import { type NodeDist, nodeDist } from './node-dist';
import { NODE_VERSION, type Source, uvSource } from './sources';
import type { VersionedTool } from './versions';

/**
 * Prepares what video work needs in steps, and records each finished one in a marker file in the
 * tools folder. The recorded value names what was prepared, such as the versions or the list of
 * models, so a changed value makes its step run again. ensureAll takes the render engines, the
 * plugin's skills and the speech models in turn; the first two run on the managed Node.js, which
 * is fetched when absent. A step that fails leaves its marker as it was and is tried again at the
 * next call.
 */
export const SPEECH_MODELS = ['small', 'medium'];

export const PLUGIN = {
  repository: 'video-ad-editor',
  ref: '81647b360d2f3ac92d486d5fb86db8497682f494',
  skills: ['video-ad-editor', 'davinci-video', 'montage-video', 'motion-video', 'podcast-video', 'thumbnail-video'],
};

/** Whose repository the editing skills come from, and the digest of its archive. Without both there are none. */
export interface PluginOwner {
  owner: string;
  sha256: string;
}

/**
 * Both settings must have the right form, else there is no plugin. The owner becomes part of an
 * address, so a slash in it is refused; the digest must be 64 lower-case hex digits.
 */
function pluginOwner(env: NodeJS.ProcessEnv = process.env): PluginOwner | null {
  const { AV_VIDEO_SKILLS_OWNER: owner = '', AV_VIDEO_SKILLS_SHA256: sha256 = '' } = env;
  return /^[\w.-]+$/.test(owner) && /^[0-9a-f]{64}$/.test(sha256) ? { owner, sha256 } : null;
}

const pluginSource = ({ owner, sha256 }: PluginOwner): Source => ({
  url: `https://codeload.github.com/${owner}/${PLUGIN.repository}/zip/${PLUGIN.ref}`,
  sha256,
});

/**
 * The package and its command have different names, so npx is told the package with -p and then
 * the command, remotion, with its arguments.
 */
export const remotionArgs = (version: string, ...extra: string[]): string[] => ['-y', '-p', `@remotion/cli@${version}`, 'remotion', ...extra];

/**
 * Creating a WhisperModel is what downloads it. JSON.stringify writes a list and a string that
 * Python reads as its own literals, so backslashes and quotes in the folder's path stay inside the
 * string.
 */
const fetchModels = (folder: string) =>
  [
    'from faster_whisper import WhisperModel',
    `for name in ${JSON.stringify(SPEECH_MODELS)}:`,
    `    WhisperModel(name, device="cpu", compute_type="int8", download_root=${JSON.stringify(folder)})`,
  ].join('\n');

export interface EngineOptions {
  media: Media;
  downloads: Downloads;
  skills: Pick<Installer, 'inspect' | 'install'>;
  version: (tool: VersionedTool) => string;
  plugin?: PluginOwner | null;
  nodeSource?: Source;
}

export type EngineStep = 'engines' | 'plugin' | 'models';

export function createEngines({ media, downloads, skills, version, plugin = pluginOwner(), nodeSource }: EngineOptions) {
  const { toolsHome, managed, run, platform, arch } = media;
  const markerFile = managed('video-engines.json');
  const marker = () => record(readJson(markerFile));
  // Reads the file again and changes one entry, so that what the other steps recorded is kept.
  const mark = (entry: string, value: string) => writeJson(markerFile, { ...marker(), [entry]: value });
  const dist = () => nodeDist(platform, arch, toolsHome);

  let fetchingNode: Promise<NodeDist> | null = null;
  async function fetchNode(log: Log): Promise<NodeDist> {
    const found = dist();
    log(`Fetching Node.js ${NODE_VERSION}...`);
    await downloads.fetchArchive(nodeSource ?? found.source, managed('node'), { label: 'Node.js', log });
    // A right checksum says nothing about the folders inside the archive, so the program itself is
    // looked for.
    if (!existsSync(found.node)) throw new Error('Node.js did not unpack where expected.');
    return found;
  }
  async function ensureNode(log: Log): Promise<NodeDist> {
    if (existsSync(dist().node)) return dist();
    // Callers that come during a fetch wait for the same one, and only the first caller's log
    // hears of it. It is forgotten when it ends, so a failure can be tried again.
    fetchingNode ??= fetchNode(log).finally(() => {
      fetchingNode = null;
    });
    return fetchingNode;
  }

  // Runs a script such as npx or npm with the managed Node.js. Its folder stands first on the
  // search path, so that programs started by the script find the same node. These entries are laid
  // over the environment that media.run builds.
  function runNode(node: NodeDist, script: string, args: string[], log: Log, folder?: string): Promise<string> {
    const path = pathName(process.env);
    const env = {
      [path]: [node.bin, process.env[path] ?? ''].join(delimiter),
      npm_config_yes: 'true',
      npm_config_update_notifier: 'false',
      ...(folder && { INIT_CWD: folder }),
    };
    return run(node.node, [script, ...args], env, log, folder);
  }

  async function ensureRenderEngines(log: Log): Promise<void> {
    const [hyperframes, remotion] = [version('hyperframes'), version('@remotion/cli')];
    // Both versions share one key, so a new version of either prepares both again.
    const key = `hyperframes@${hyperframes} @remotion/cli@${remotion}`;
    if (marker().engines === key) return;
    const node = await ensureNode(log);
    log('Preparing HyperFrames and its renderer...');
    await runNode(node, node.npxCli, ['-y', `hyperframes@${hyperframes}`, 'browser', 'ensure'], log);
    log('Preparing Remotion and its renderer...');
    await runNode(node, node.npxCli, remotionArgs(remotion, 'browser', 'ensure'), log);
    // Reached only when both commands ended with code 0, as run rejects otherwise.
    mark('engines', key);
  }

  async function installPluginSkill(folder: string, name: string, node: NodeDist, log: Log): Promise<void> {
    const source = join(folder, name);
    if (!existsSync(join(source, 'SKILL.md'))) return;
    const licence = join(folder, 'LICENSE');
    // Each skill is installed from its own folder, so the licence they share has to be copied in
    // before that.
    if (existsSync(licence)) copyFileSync(licence, join(source, 'LICENSE'));
    const installed = skills.install(await skills.inspect(source), { replace: true });
    // A refusal comes back as a value. Thrown, it keeps the plugin from being marked as installed.
    if (!installed.ok) throw new Error(`${name}: ${installed.error}`);
    if (!existsSync(join(installed.path, 'package.json'))) return;
    log(`Installing what ${name} needs...`);
    // The packages go to the installed copy, since the unpacked one is deleted afterwards.
    await runNode(node, node.npmCli, ['install', '--omit=dev', '--no-audit', '--no-fund', '--prefix', installed.path], log, installed.path);
  }

  async function ensurePluginSkills(log: Log): Promise<void> {
    if (!plugin || marker().plugin === PLUGIN.ref) return;
    const node = await ensureNode(log);
    log('Adding the video editing skills...');
    const folder = mkdtempSync(join(tmpdir(), 'av-plugin-'));
    try {
      const unpacked = join(folder, 'archive');
      await downloads.fetchArchive(pluginSource(plugin), unpacked);
      // The skills lie below the archive's top folder, which is looked up rather than assumed by
      // name.
      const top = readdirSync(unpacked)
        .map((name) => join(unpacked, name))
        .find(isFolder);
      if (!top) throw new Error('The plugin archive was empty.');
      // The first failure ends the loop unmarked; the next attempt starts from the first skill and
      // replaces those already installed.
      for (const name of PLUGIN.skills) await installPluginSkill(top, name, node, log);
      mark('plugin', PLUGIN.ref);
    } finally {
      rmSync(folder, { recursive: true, force: true });
    }
  }

  async function ensureSpeechModels(python: string | null, log: Log): Promise<void> {
    const key = SPEECH_MODELS.join(',');
    // Without a Python nothing is marked, so a later call that has one still fetches the models.
    if (!python || marker().models === key) return;
    log('Downloading the speech models (about 2 GB, once)...');
    await run(python, ['-c', fetchModels(media.modelsDir)], {}, log);
    mark('models', key);
  }

  /** A Python for a computer without one. */
  async function uvPython(log: Log): Promise<string> {
    // For example, arm64 on darwin gives aarch64-apple-darwin, and x64 on linux gives
    // x86_64-unknown-linux-gnu.
    const target = `${arch === 'arm64' ? 'aarch64' : 'x86_64'}-${platform === 'darwin' ? 'apple-darwin' : 'unknown-linux-gnu'}`;
    // The archive is unpacked with its top folder, hence the folder named after the target.
    const uv = managed(`uv/uv-${target}/uv`);
    if (!existsSync(uv)) {
      log('Fetching Python...');
      await downloads.fetchArchive(uvSource(target), managed('uv'));
    }
    // Keeps the fetched Python inside the tools folder, and uv away from configuration files that
    // it would otherwise read.
    const env = { UV_PYTHON_INSTALL_DIR: managed('python-uv'), UV_NO_CONFIG: '1' };
    await run(uv, ['python', 'install', '3.11'], env, log);
    const found = await run(uv, ['python', 'find', '3.11'], env);
    // The path is the last line of the output; no output gives an empty string, not an error.
    return found.trim().split(/\r?\n/).at(-1) ?? '';
  }

  let preparing: Promise<void> | null = null;
  // A failed step goes to onFail and the next one still runs, so the promise resolves even then,
  // unless onFail throws. Calls during a run join it: the python, log and onFail of the first one
  // count.
  function ensureAll(python: string | null, log: Log, onFail: (step: EngineStep, error: unknown) => void = () => {}): Promise<void> {
    const steps: [EngineStep, () => Promise<void>][] = [
      ['engines', () => ensureRenderEngines(log)],
      ['plugin', () => ensurePluginSkills(log)],
      ['models', () => ensureSpeechModels(python, log)],
    ];
    const all = async () => {
      for (const [name, step] of steps) await step().catch((error) => onFail(name, error));
    };
    preparing ??= all().finally(() => {
      preparing = null;
    });
    return preparing;
  }

  return {
    dist,
    ensureNode,
    runNode,
    ensureRenderEngines,
    ensurePluginSkills,
    ensureSpeechModels,
    uvPython,
    ensureAll,
    /** The render engines were prepared here once. */
    prepared: () => Boolean(marker().engines),
  };
}

export type Engines = ReturnType<typeof createEngines>;
