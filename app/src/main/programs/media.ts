/** The managed tools folder: what is in it, and the environment in which the tools run. */

import { spawn } from 'node:child_process';
import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { delimiter, join } from 'node:path';
import { messageOf } from '@agent-vantle/contract/reading';
import { findProgram, pathFolders, pathName, searchFolders } from '@agent-vantle/system/programs';
import { isFile } from '../on-disk';
import type { Downloads, Log } from './downloads';
import { nodeDist } from './node-dist';
import { SOURCES, type ToolSource } from './sources';
import type { VersionedTool } from './versions';

/**
 * Finds, fetches and starts the media tools. resolveBinaries looks them up anew at each call, with
 * null for what was not found; env turns its findings into variables, and run starts a program
 * with these. Missing tools are downloaded on Windows only, while elsewhere ensure just tells what
 * is there and what is not. The shim functions write small commands into one folder, which env
 * puts first on the search path, so they win over programs of the same name.
 */
export interface MediaToolPaths {
  ffmpeg: string | null;
  ffprobe: string | null;
  whisper: string | null;
  ytdlp: string | null;
  model: string | null;
}

/**
 * The program that runs scripts, with the variables it needs to behave as Node.js. They have to be
 * set together with bin; for the bundled one there are none.
 */
export interface NodeRuntime {
  bin: string;
  kind: 'bundled' | 'application';
  env: Record<string, string>;
}

/**
 * On Windows only ok is filled in; elsewhere binaries and missing come with it.
 */
export interface MediaResult {
  ok: boolean;
  binaries?: MediaToolPaths;
  missing?: (keyof MediaToolPaths)[];
}

/**
 * The optional fields stand in for the running process's platform, architecture, environment and
 * folder, and for the built-in lists of folders and sources.
 */
export interface MediaOptions {
  toolsHome: string;
  resourcesDir: string;
  downloads: Downloads;
  version: (tool: VersionedTool) => string;
  platform?: string;
  arch?: string;
  env?: NodeJS.ProcessEnv;
  cwd?: () => string;
  systemDirs?: string[];
  sources?: readonly ToolSource[];
  /** Hears of every program that is started, so that none outlives the application. */
  adopt?: (child: ReturnType<typeof spawn>) => void;
}

/**
 * Named here because an application started from the desktop may get a search path without them.
 */
const SYSTEM_DIRS = ['/opt/homebrew/bin', '/usr/local/bin', '/opt/local/bin', '/usr/bin', '/bin'];
const SYSTEM_PYTHONS = ['/opt/homebrew/bin/python3', '/usr/local/bin/python3', '/usr/bin/python3'];

/** Paths that are shown or reported don't name the person. */
export const tilde = (text: string): string => text.replaceAll(homedir(), '~');

/**
 * A lone carriage return also ends a line, as progress meters use it to redraw: "10%\r20%" gives
 * "20%".
 */
const lastLine = (text: string): string =>
  text
    .trim()
    .split(/\r?\n|\r/)
    .at(-1) ?? '';

export function createMedia(options: MediaOptions) {
  const { toolsHome, resourcesDir, downloads, version, adopt = () => {} } = options;
  const { platform = process.platform, arch = process.arch, env: given = process.env, cwd = process.cwd } = options;
  const { systemDirs = SYSTEM_DIRS, sources = SOURCES } = options;
  const windows = platform === 'win32';
  const managed = (path: string) => join(toolsHome, path);
  const shimDir = managed('bin');
  const modelsDir = managed('whisper-models');
  const existing = (path: string) => (isFile(path) ? path : null);

  function resolveBinaries(): MediaToolPaths {
    const model = existing(managed('whisper/ggml-base.bin'));
    // On Windows only the managed folder counts; a program elsewhere on the search path is not
    // taken.
    if (windows) {
      return {
        ffmpeg: existing(managed('ffmpeg/bin/ffmpeg.exe')),
        ffprobe: existing(managed('ffmpeg/bin/ffprobe.exe')),
        whisper: existing(managed('whisper/whisper-cli.exe')),
        ytdlp: existing(managed('yt-dlp/yt-dlp.exe')),
        model,
      };
    }
    const own = ['ffmpeg/bin', 'whisper', 'yt-dlp'].map(managed);
    // The managed folders come first, then the system's, then those of the search path. The set
    // keeps the first of two equal folders, so a system folder that is also on the search path
    // holds its earlier place.
    const folders = [...new Set([...searchFolders([...own, ...systemDirs], cwd()), ...pathFolders(given, cwd())])];
    const find = (name: string) => findProgram(name, folders, cwd());
    return { ffmpeg: find('ffmpeg'), ffprobe: find('ffprobe'), whisper: find('whisper-cli'), ytdlp: find('yt-dlp'), model };
  }

  // Outside Windows the speech model counts as well: with all four programs but no model this is
  // false.
  const installed = (): boolean => (windows ? sources.every(({ probe }) => existsSync(managed(probe))) : Object.values(resolveBinaries()).every(Boolean));

  // A failure is logged and not thrown, so that the tools after this one still get their turn.
  async function fetchTool({ label, source, dir, probe, raw }: ToolSource, log: Log): Promise<void> {
    try {
      log(`Fetching ${label}...`);
      // A raw source is the program itself and is saved under its probe path. An archive loses its
      // top folder: build-x/bin/ffmpeg.exe arrives as bin/ffmpeg.exe in the tool's folder.
      if (raw) await downloads.fetchFile(source, managed(probe), { label, log });
      else await downloads.fetchArchive(source, managed(dir), { label, log, strip: 1 });
      log(existsSync(managed(probe)) ? `${label} ready.` : `${label} unpacked, but ${probe.split('/').at(-1)} was not where expected.`);
    } catch (error) {
      log(`Could not fetch ${label}: ${messageOf(error)} (will retry next launch)`);
    }
  }

  async function fetchMissing(log: Log): Promise<MediaResult> {
    if (windows) {
      for (const tool of sources) if (!existsSync(managed(tool.probe))) await fetchTool(tool, log);
      // Asked of the disk again, because fetchTool does not tell whether it succeeded.
      return { ok: installed() };
    }
    const binaries = resolveBinaries();
    const keys = Object.keys(binaries) as (keyof MediaToolPaths)[];
    const missing = keys.filter((key) => !binaries[key]);
    const found = keys.filter((key) => binaries[key]);
    if (found.length > 0) log(`Using installed media tools: ${found.join(', ')}.`);
    if (missing.length > 0) {
      log(`Optional media tools not installed: ${missing.join(', ')}. Native tool downloads are not configured on this platform.`);
    }
    return { ok: missing.length === 0, binaries, missing };
  }

  let fetching: Promise<MediaResult> | null = null;
  function ensure(log: Log): Promise<MediaResult> {
    // The start of the engine and a request from the window can overlap; both then wait for one
    // fetch, so no two write to the same .part.
    fetching ??= fetchMissing(log).finally(() => {
      fetching = null;
    });
    return fetching;
  }

  /**
   * What a tool's command gets over its caller's own environment. Only what the application installed itself stands before
   * the person's own programs, and no Node.js: the versions that they chose are theirs. Folders are named before there is
   * anything in them, so that a program which is installed while the application runs is found at once.
   */
  function env(): Record<string, string> {
    const { ffmpeg, ffprobe, model } = resolveBinaries();
    const node = nodeDist(platform, arch, toolsHome);
    const own = ['ffmpeg/bin', 'whisper', 'yt-dlp', ...(windows ? ['python', 'python/Scripts'] : [])].map(managed);
    const front = [shimDir, ...own];
    // The managed Node.js comes after the person's folders, so their own node is found first.
    // Outside Windows the set drops later doubles, which leaves a system folder where the person's
    // path has it.
    const path = windows
      ? [...front, given[pathName(given)] ?? '', node.bin].join(';')
      : [...new Set([...front, ...pathFolders(given, cwd()), node.bin, ...systemDirs])].join(delimiter);
    // What was not found is left out rather than set empty. On Windows the path keeps the spelling
    // it already has, such as Path, so that it replaces the inherited one instead of standing
    // beside it.
    return {
      HYPERFRAMES_VERSION: version('hyperframes'),
      REMOTION_VERSION: version('@remotion/cli'),
      HYPERFRAMES_SKIP_SKILLS: '1',
      WHISPER_MODELS: modelsDir,
      [windows ? pathName(given) : 'PATH']: path,
      ...(model && { WHISPER_MODEL: model }),
      ...(ffmpeg && { FFMPEG: ffmpeg }),
      ...(ffprobe && { FFPROBE: ffprobe }),
    };
  }

  /** Gives the program's standard output; its error output arrives line by line, and its last line is the failure. */
  function run(command: string, args: string[], extra: Record<string, string> = {}, onLine: Log = () => {}, folder?: string): Promise<string> {
    return new Promise((resolve, reject) => {
      // Of equal names the later wins: the process's environment, then env(), then the caller's
      // extra. With its input ignored, a program that asks a question meets the end of input
      // instead of waiting for an answer.
      const child = spawn(command, args, {
        cwd: folder,
        env: { ...process.env, ...env(), ...extra },
        stdio: ['ignore', 'pipe', 'pipe'],
        windowsHide: true,
      });
      adopt(child);
      let output = '';
      let errors = '';
      // With an encoding set, a character whose bytes are split between two chunks still arrives
      // whole.
      child.stdout.setEncoding('utf8').on('data', (part: string) => {
        output += part;
      });
      child.stderr.setEncoding('utf8').on('data', (part: string) => {
        errors += part;
        // One chunk may hold many lines, of which the last is told, cut to 160 characters.
        const line = lastLine(part);
        if (line) onLine(line.slice(0, 160));
      });
      // Comes when the program could not be started, for instance because it does not exist.
      child.on('error', reject);
      // Waits for close and not for exit, since output may still be on its way at exit. The
      // failure is the last line of the error output, or "exit 1" when there was none.
      child.on('close', (code) => (code === 0 ? resolve(output) : reject(new Error((lastLine(errors) || `exit ${code}`).slice(0, 300)))));
    });
  }

  /** The script runtime for tool servers: the one that ships, else the application's own program, told to be one where it is more than that. */
  function resolveNode(): NodeRuntime {
    const shipped = join(resourcesDir, 'node', windows ? 'node.exe' : 'bin/node');
    if (existsSync(shipped)) return { bin: shipped, kind: 'bundled', env: {} };
    return { bin: process.execPath, kind: 'application', env: process.versions.electron ? { ELECTRON_RUN_AS_NODE: '1' } : {} };
  }

  const pythonBin = (): string | null => existing(managed(windows ? 'python/python.exe' : 'venv/bin/python'));
  // Tries fixed places in this order and does not ask the search path.
  const systemPython = (): string | null => SYSTEM_PYTHONS.find((path) => existsSync(path)) ?? null;
  const videotoolsScript = join(resourcesDir, 'skills', 'footage-editing', 'scripts', 'videotools.py');
  const qaCheckScript = join(resourcesDir, 'skills', 'video-edit-director', 'scripts', 'qa_check.py');

  /** Puts a command on the agent's search path; without a script the program itself. */
  function installShimFor(name: string, program: string, script?: string): void {
    // For the sh script: C:\Tools\python.exe becomes /c/Tools/python.exe. Characters that keep a
    // meaning inside double quotes are escaped last, as the backslashes added for them would
    // otherwise be turned into slashes too.
    const slashed = (path: string) =>
      path
        .replaceAll('\\', '/')
        .replace(/^([A-Za-z]):\//, (_all, drive: string) => `/${drive.toLowerCase()}/`)
        .replace(/["$`]/g, '\\$&');
    // In a batch file a single percent sign begins a variable, so those in a path are doubled.
    const literal = (path: string) => path.replaceAll('%', '%%');
    const quoted = (write: (path: string) => string) => [program, ...(script ? [script] : [])].map((path) => `"${write(path)}"`).join(' ');
    mkdirSync(shimDir, { recursive: true });
    // Both forms are written on every system: the .cmd for the Windows command line, the one
    // without an ending for sh. %* and "$@" hand all arguments on.
    writeFileSync(join(shimDir, `${name}.cmd`), `@echo off\r\n${quoted(literal)} %*\r\n`);
    writeFileSync(join(shimDir, name), `#!/bin/sh\nexec ${quoted(slashed)} "$@"\n`, { mode: 0o755 });
  }

  function installShims(interpreter: string, scripts: Record<string, string>): void {
    for (const [name, script] of Object.entries(scripts)) installShimFor(name, interpreter, script);
  }

  /** Skills bring scripts for Node.js: who has none runs them with this application's own. */
  function writeNodeShim(): void {
    const name = windows ? 'node.exe' : 'node';
    // The shim folder itself is passed over; otherwise a shim from an earlier start would be taken
    // for the person's own node.
    if (pathFolders(given, cwd()).some((folder) => folder !== shimDir && existsSync(join(folder, name)))) return;
    const { bin, env: needed } = resolveNode();
    // Each pair becomes a set line in the .cmd, and an assignment before exec in the sh script, as
    // in ELECTRON_RUN_AS_NODE=1 exec "...".
    const settings = Object.entries(needed);
    mkdirSync(shimDir, { recursive: true });
    if (windows) writeFileSync(join(shimDir, 'node.cmd'), `@echo off\r\n${settings.map((pair) => `set ${pair.join('=')}\r\n`).join('')}"${bin}" %*\r\n`);
    else writeFileSync(join(shimDir, 'node'), `#!/bin/sh\n${settings.map((pair) => `${pair.join('=')} `).join('')}exec "${bin}" "$@"\n`, { mode: 0o755 });
  }

  // Only the managed Python is used here. While there is none nothing is written, so this has to
  // be called again once it is installed.
  function writeVideoShim(): void {
    const python = pythonBin();
    if (python) installShims(python, { videotools: videotoolsScript, qa_check: qaCheckScript });
  }

  return {
    toolsHome,
    shimDir,
    modelsDir,
    platform,
    arch,
    managed,
    resolveBinaries,
    installed,
    ensure,
    env,
    run,
    resolveNode,
    writeNodeShim,
    pythonBin,
    systemPython,
    videotoolsScript,
    qaCheckScript,
    installShimFor,
    installShims,
    writeVideoShim,
  };
}

export type Media = ReturnType<typeof createMedia>;
