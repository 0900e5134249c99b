// Everything that has to be there before a build: system programs, then packages. Quick when nothing is missing.
import { execFileSync, spawnSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { accessSync, constants, existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { delimiter, dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';

const root = dirname(dirname(fileURLToPath(import.meta.url)));

export function onPath(name) {
  for (const folder of (process.env.PATH ?? '').split(delimiter).filter(Boolean)) {
    const file = join(folder, name);
    try {
      accessSync(file, constants.X_OK);
      return file;
    } catch {
      // Not in this folder.
    }
  }
  return null;
}

/** What the application uses of the system, with the Debian package that brings it. */
const PROGRAMS = [
  { names: ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable'], setting: 'AV_CHROMIUM', debian: 'chromium', what: 'Chromium' },
  { names: ['git'], debian: 'git', what: 'Git' },
  { names: ['rg'], debian: 'ripgrep', what: 'ripgrep' },
];
const DISPLAY = { names: ['Xvfb'], debian: 'xvfb', what: 'Xvfb (a virtual display)' };

const hasDisplay = () => process.platform !== 'linux' || Boolean(process.env.DISPLAY || process.env.WAYLAND_DISPLAY);

export function ensureSystem({ display = false } = {}) {
  if (process.platform !== 'linux') return;
  const wanted = display && !hasDisplay() ? [...PROGRAMS, DISPLAY] : PROGRAMS;
  const missing = wanted.filter(({ names, setting }) => !(setting && process.env[setting]) && !names.some(onPath));
  if (missing.length === 0) return;
  const list = missing.map(({ what }) => what).join(', ');
  if (!existsSync('/etc/debian_version') || process.getuid?.() !== 0) {
    throw new Error(`Please install ${list} first, then run this again.`);
  }
  console.log(`Installing ${list} ...`);
  const options = { stdio: ['ignore', 'ignore', 'inherit'], env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' } };
  const packages = [...missing.map(({ debian }) => debian), 'fonts-noto-core', 'fonts-noto-color-emoji'];
  execFileSync('apt-get', ['update', '-qq'], options);
  execFileSync('apt-get', ['install', '-y', '-qq', '--no-install-recommends', ...packages], options);
}

export function ensurePackages() {
  const stamp = join(root, 'node_modules', '.cache', 'installed');
  const digest = createHash('sha256')
    .update(readFileSync(join(root, 'package-lock.json')))
    .update(process.version)
    .digest('hex');
  if (existsSync(stamp) && readFileSync(stamp, 'utf8') === digest) return;
  console.log('Installing packages ...');
  const npm = process.platform === 'win32' ? 'npm.cmd' : 'npm';
  // A fresh install follows the lock file to the letter; a later one adds to what is there.
  const command = existsSync(join(root, 'node_modules', '.package-lock.json')) ? ['install', '--no-save'] : ['ci'];
  const { status, error } = spawnSync(npm, [...command, '--no-audit', '--no-fund', '--loglevel=error'], {
    cwd: root,
    stdio: 'inherit',
    shell: process.platform === 'win32',
  });
  if (error || status !== 0) throw new Error('The packages could not be installed. The lines above say why.');
  mkdirSync(dirname(stamp), { recursive: true });
  writeFileSync(stamp, digest);
}

export function ensureAll(options) {
  ensureSystem(options);
  ensurePackages();
}
