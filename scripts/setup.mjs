// Everything that has to be there before a build: system programs, then packages. Quick when nothing is missing.
import { execFileSync, spawnSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { findProgram, needProgram } from '../packages/system/src/programs.mjs';

const root = dirname(dirname(fileURLToPath(import.meta.url)));
const OLDEST_NODE = [20, 19];

/** Electron's own program; its package comes without it. */
export function electronProgram() {
  const folder = join(root, 'node_modules', 'electron');
  const pathFile = join(folder, 'path.txt');
  const program = existsSync(pathFile) && join(folder, 'dist', readFileSync(pathFile, 'utf8').trim());
  return program && existsSync(program) ? program : null;
}

/** What the application uses of the system, with the Debian package that brings it. */
const GIT = { names: ['git'], debian: 'git', what: 'Git', from: 'https://git-scm.com/downloads' };
const CHROMIUM = {
  names: ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable', 'chrome'],
  setting: 'AV_CHROMIUM',
  debian: 'chromium',
  what: 'Chromium',
};
const DISPLAY = { names: ['Xvfb'], debian: 'xvfb', what: 'Xvfb (a virtual display)' };
/** Tests that need one of these say that they are skipped where it is missing. */
const FOR_TESTS = [
  { names: ['dbus-daemon'], debian: 'dbus-daemon', what: 'a message bus' },
  { names: ['ffmpeg'], debian: 'ffmpeg', what: 'FFmpeg' },
  { names: ['python3'], debian: 'python3-venv', what: 'Python' },
  { names: ['flite'], debian: 'flite', what: 'a voice' },
  { names: ['sox'], debian: 'sox', what: 'SoX' },
  { names: ['pocketsphinx_continuous'], debian: 'pocketsphinx pocketsphinx-en-us', what: 'a speech recogniser' },
];

const hasDisplay = () => process.platform !== 'linux' || Boolean(process.env.DISPLAY || process.env.WAYLAND_DISPLAY);
const isMissing = ({ names, setting }) => !(setting && process.env[setting]) && !names.some((name) => findProgram(name));
const inWords = (programs) => new Intl.ListFormat('en').format(programs.map(({ what }) => what));

function ensureNode() {
  const [major, minor] = process.versions.node.split('.').map(Number);
  if (major > OLDEST_NODE[0] || (major === OLDEST_NODE[0] && minor >= OLDEST_NODE[1])) return;
  throw new Error(`Please install Node.js ${OLDEST_NODE.join('.')} or later first; this is ${process.versions.node}.`);
}

function ensureSystem({ display, tests }) {
  const linux = process.platform === 'linux';
  const needed = [GIT, ...(linux ? [CHROMIUM] : []), ...(display && !hasDisplay() ? [DISPLAY] : [])].filter(isMissing);
  const wanted = linux && tests ? FOR_TESTS.filter(isMissing) : [];
  if (needed.length + wanted.length === 0) return;
  const debian = existsSync('/etc/debian_version');
  if (!debian || process.getuid?.() !== 0) {
    if (needed.length === 0) return;
    const how = debian ? `sudo apt install ${needed.map((program) => program.debian).join(' ')}` : needed.flatMap(({ from }) => from ?? []).join(' ');
    throw new Error(`Please install ${inWords(needed)} first${how && ` (${how})`}, then run this again.`);
  }
  const missing = [...needed, ...wanted];
  console.log(`Installing ${inWords(missing)} ...`);
  const options = { stdio: ['ignore', 'ignore', 'inherit'], env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' } };
  const fonts = missing.includes(CHROMIUM) ? ['fonts-noto-core', 'fonts-noto-color-emoji'] : [];
  // Another installation may be under way.
  const apt = (...args) => execFileSync('apt-get', ['-qq', '-o', 'DPkg::Lock::Timeout=300', ...args], options);
  try {
    apt('update');
    apt('install', '-y', '--no-install-recommends', ...missing.flatMap((program) => program.debian.split(' ')), ...fonts);
  } catch {
    throw new Error(`${inWords(missing)} could not be installed. The lines above say why.`);
  }
}

function ensurePackages() {
  const stamp = join(root, 'node_modules', '.cache', 'installed');
  const digest = createHash('sha256')
    .update(readFileSync(join(root, 'package-lock.json')))
    .update(process.version)
    .digest('hex');
  if (existsSync(stamp) && readFileSync(stamp, 'utf8') === digest) return;
  console.log('Installing packages. The first time this takes a minute or two ...');
  const shell = process.platform === 'win32';
  const npm = needProgram('npm');
  // A fresh install follows the lock file to the letter; a later one adds to what is there.
  const command = existsSync(join(root, 'node_modules', '.package-lock.json')) ? ['install', '--no-save'] : ['ci'];
  const { status, error } = spawnSync(shell ? `"${npm}"` : npm, [...command, '--no-audit', '--no-fund', '--loglevel=error'], {
    cwd: root,
    stdio: 'inherit',
    shell,
  });
  if (error || status !== 0) throw new Error('The packages could not be installed. The lines above say why.');
  mkdirSync(dirname(stamp), { recursive: true });
  writeFileSync(stamp, digest);
}

/** Linux has Chromium; elsewhere the window is Electron's own. Its package's installer brings it, and checks its sum. */
function ensureElectron() {
  if (process.platform === 'linux' || electronProgram()) return;
  console.log("Installing Electron's program ...");
  const env = { ...process.env };
  // The sums that came with the package hold, not those of the place that the program comes from.
  for (const name of Object.keys(env)) if (/electron_use_remote_checksums$/i.test(name)) delete env[name];
  const { status, error } = spawnSync(process.execPath, [join(root, 'node_modules', 'electron', 'install.js')], { cwd: root, stdio: 'inherit', env });
  if (error || status !== 0 || !electronProgram()) {
    throw new Error("Electron's program could not be installed. The lines above say why; it needs a connection to github.com and Node.js 22.12 or later.");
  }
}

/**
 * macOS hands the application's links only to a program whose own description names them. Changed after it was signed, the
 * program needs a new signature, for this computer.
 */
function ensureLinks() {
  if (process.platform !== 'darwin') return;
  const bundle = join(root, 'node_modules/electron/dist/Electron.app');
  const description = join(bundle, 'Contents/Info.plist');
  const before = readFileSync(description);
  if (before.includes('agentvantle')) return;
  const types = JSON.stringify([{ CFBundleURLName: 'Agent Vantle', CFBundleURLSchemes: ['agentvantle'] }]);
  try {
    execFileSync('/usr/bin/plutil', ['-insert', 'CFBundleURLTypes', '-json', types, description], { stdio: 'pipe' });
    execFileSync('/usr/bin/codesign', ['--force', '--deep', '--preserve-metadata=entitlements', '--sign', '-', bundle], { stdio: 'pipe' });
  } catch (error) {
    writeFileSync(description, before);
    console.error(`Links to Agent Vantle (agentvantle://) won't open it: ${error.message}`);
  }
}

export function ensureAll({ display = false, tests = false } = {}) {
  ensureNode();
  ensureSystem({ display, tests });
  ensurePackages();
  ensureElectron();
  ensureLinks();
}
