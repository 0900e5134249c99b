/** Opens a website in a window of its own for study: an installed browser with a fresh profile, which the analysis tools attach to. */
import { type ChildProcess, spawn } from 'node:child_process';
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { join } from 'node:path';

export interface BrowserCandidate {
  name: string;
  file: string;
}

const WINDOWS = [
  ['Google Chrome', 'Google', 'Chrome', 'Application', 'chrome.exe'],
  ['Microsoft Edge', 'Microsoft', 'Edge', 'Application', 'msedge.exe'],
  ['Brave', 'BraveSoftware', 'Brave-Browser', 'Application', 'brave.exe'],
] as const;
const MAC = [
  ['Google Chrome', 'Google Chrome'],
  ['Microsoft Edge', 'Microsoft Edge'],
  ['Brave', 'Brave Browser'],
  ['Chromium', 'Chromium'],
] as const;
const COMMANDS = ['google-chrome', 'chromium', 'chromium-browser', 'microsoft-edge', 'brave-browser'];
const PROGRAM_FOLDERS = ['/usr/bin', '/usr/local/bin', '/snap/bin'];

/** Where such browsers would be, in order of preference; whether they are is not looked at. */
export function browserCandidates(platform: string = process.platform, env: NodeJS.ProcessEnv = process.env): BrowserCandidate[] {
  if (platform === 'win32') {
    const roots = [env['ProgramFiles(x86)'], env.ProgramFiles, env.LOCALAPPDATA].filter((root) => root !== undefined && root !== '') as string[];
    return WINDOWS.flatMap(([name, ...path]) => roots.map((root) => ({ name, file: join(root, ...path) })));
  }
  if (platform === 'darwin') {
    const roots = ['/Applications', join(env.HOME ?? '', 'Applications')];
    return MAC.flatMap(([name, app]) => roots.map((root) => ({ name, file: join(root, `${app}.app`, 'Contents', 'MacOS', app) })));
  }
  return COMMANDS.flatMap((name) => PROGRAM_FOLDERS.map((folder) => ({ name, file: join(folder, name) })));
}

export type OpenedForAnalysis = { endpoint: string; browser: string } | { error: 'no-browser' | 'not-started' };

export interface AnalysisBrowserOptions {
  /** The application's own folder. */
  home: string;
  candidates?: () => BrowserCandidate[];
  /** Hears of the browser's process, so that it ends with the application. */
  adopt?: (child: ChildProcess) => void;
  switches?: string[];
}

const START_MS = 20_000;
const LOOK_MS = 100;

/** The browser's other processes may write for a moment after its end. What stays is removed before the next window. */
const removeProfile = (profile: string): Promise<void> => rm(profile, { recursive: true, force: true, maxRetries: 10, retryDelay: LOOK_MS }).catch(() => {});

export function createAnalysisBrowser({ home, candidates = browserCandidates, adopt = () => {}, switches = [] }: AnalysisBrowserOptions) {
  let open: { child: ChildProcess; profile: string } | null = null;

  /** The browser writes the port that it chose into its profile. */
  async function portOf(child: ChildProcess, profile: string): Promise<number | null> {
    const file = join(profile, 'DevToolsActivePort');
    const deadline = Date.now() + START_MS;
    while (Date.now() < deadline && child.exitCode === null && child.signalCode === null) {
      const port = existsSync(file) ? Number(readFileSync(file, 'utf8').split('\n')[0]) : 0;
      if (port > 0) return port;
      await new Promise((resolve) => setTimeout(resolve, LOOK_MS));
    }
    return null;
  }

  function closeAnalysisBrowser(): void {
    const closing = open;
    open = null;
    if (!closing) return;
    const clean = () => void removeProfile(closing.profile);
    if (closing.child.exitCode !== null || !closing.child.kill()) clean();
    else closing.child.once('exit', clean);
  }

  /** A second site takes the place of the first. */
  async function openForAnalysis(address: string): Promise<OpenedForAnalysis> {
    const found = candidates().find(({ file }) => existsSync(file));
    if (!found) return { error: 'no-browser' };
    closeAnalysisBrowser();
    const profiles = join(home, 'analysis-browser');
    mkdirSync(profiles, { recursive: true, mode: 0o700 });
    // A quit leaves no time to clean up after the last one.
    for (const left of readdirSync(profiles)) void removeProfile(join(profiles, left));
    const profile = mkdtempSync(join(profiles, 'profile-'));
    const args = ['--remote-debugging-port=0', `--user-data-dir=${profile}`, '--no-first-run', '--no-default-browser-check', '--new-window', ...switches];
    // Chromium refuses to start as root without it.
    if (process.getuid?.() === 0) args.push('--no-sandbox');
    const child = spawn(found.file, [...args, '--', address], { stdio: 'ignore' });
    child.on('error', () => {});
    adopt(child);
    const opened = { child, profile };
    open = opened;
    const port = child.pid ? await portOf(child, profile) : null;
    if (port && open === opened) return { endpoint: `http://127.0.0.1:${port}`, browser: found.name };
    if (open === opened) closeAnalysisBrowser();
    return { error: 'not-started' };
  }

  return { openForAnalysis, closeAnalysisBrowser };
}

export type AnalysisBrowser = ReturnType<typeof createAnalysisBrowser>;
