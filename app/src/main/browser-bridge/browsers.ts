/** Tells the installed browsers which program leads to the application, and that only its own extension may start it. */
import { execFile } from 'node:child_process';
import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { BRIDGE_NAME } from '../../../browser-extension/src/protocol';
import type { NodeRuntime } from '../vantle/engine';

const FOLDERS = {
  linux: ['google-chrome', 'google-chrome-beta', 'chromium', 'microsoft-edge', 'BraveSoftware/Brave-Browser', 'vivaldi', 'opera'],
  darwin: ['Google/Chrome', 'Google/Chrome Beta', 'Chromium', 'Microsoft Edge', 'BraveSoftware/Brave-Browser', 'Vivaldi', 'com.operasoftware.Opera'],
};
/** On Windows the others read the first one's entries. */
const REGISTRY = ['Google\\Chrome', 'Chromium', 'Microsoft\\Edge'];

/** Where the installed browsers keep what this person added to them. */
function browserFolders(platform: NodeJS.Platform, home: string, configHome = join(home, '.config')): string[] {
  const [root, names] = platform === 'darwin' ? [join(home, 'Library', 'Application Support'), FOLDERS.darwin] : [configHome, FOLDERS.linux];
  return names.map((name) => join(root, name)).filter(existsSync);
}

const quoted = (text: string) => `'${text.replaceAll("'", `'\\''`)}'`;

/** While the application is closed, its file is missing and the program ends before it has begun. */
function launcher({ bin, env }: NodeRuntime, program: string, address: string, windows: boolean): string {
  const set = Object.entries(env);
  if (windows) {
    const literal = (text: string) => `"${text.replaceAll('%', '%%')}"`;
    const lines = [`@if not exist ${literal(address)} exit /b 0`, ...set.map(([name, value]) => `@set "${name}=${value}"`)];
    return `${[...lines, `@${literal(bin)} ${literal(program)} ${literal(address)} %*`].join('\r\n')}\r\n`;
  }
  const before = set.map(([name, value]) => `${name}=${quoted(value)} `).join('');
  return `#!/bin/sh\n[ -f ${quoted(address)} ] || exit 0\n${before}exec ${quoted(bin)} ${quoted(program)} ${quoted(address)} "$@"\n`;
}

export interface BridgeProgram {
  /** The application's folder for what belongs to the browser. */
  folder: string;
  node: NodeRuntime;
  program: string;
  address: string;
  extension: string;
}

export interface Computer {
  platform: NodeJS.Platform;
  home: string;
  configHome?: string;
}

export async function nameToBrowsers({ folder, node, program, address, extension }: BridgeProgram, { platform, home, configHome }: Computer): Promise<void> {
  const windows = platform === 'win32';
  const start = join(folder, windows ? 'connect.bat' : 'connect.sh');
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  writeFileSync(start, launcher(node, program, address, windows), { mode: 0o700 });
  const entry = JSON.stringify(
    { name: BRIDGE_NAME, description: 'Agent Vantle', path: start, type: 'stdio', allowed_origins: [`chrome-extension://${extension}/`] },
    null,
    2,
  );
  if (windows) {
    const file = join(folder, `${BRIDGE_NAME}.json`);
    writeFileSync(file, entry);
    const keys = REGISTRY.map((browser) => `HKCU\\Software\\${browser}\\NativeMessagingHosts\\${BRIDGE_NAME}`);
    await Promise.all(keys.map((key) => promisify(execFile)('reg', ['add', key, '/ve', '/t', 'REG_SZ', '/d', file, '/f'], { windowsHide: true })));
    return;
  }
  for (const browser of browserFolders(platform, home, configHome)) {
    mkdirSync(join(browser, 'NativeMessagingHosts'), { recursive: true });
    writeFileSync(join(browser, 'NativeMessagingHosts', `${BRIDGE_NAME}.json`), entry);
  }
}
