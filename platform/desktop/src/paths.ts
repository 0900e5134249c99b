// The folders that `app.getPath` names, by the desktop's own rules.
import { readFileSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { join } from 'node:path';

/**
 * First the key in the desktop's settings file, then the folder below home that is used when the
 * key isn't there.
 */
const USER_FOLDERS = {
  desktop: ['XDG_DESKTOP_DIR', 'Desktop'],
  documents: ['XDG_DOCUMENTS_DIR', 'Documents'],
  downloads: ['XDG_DOWNLOAD_DIR', 'Downloads'],
  music: ['XDG_MUSIC_DIR', 'Music'],
  pictures: ['XDG_PICTURES_DIR', 'Pictures'],
  videos: ['XDG_VIDEOS_DIR', 'Videos'],
} as const;

function configFolder(env: NodeJS.ProcessEnv, home: string): string {
  if (process.platform === 'darwin') return join(home, 'Library', 'Application Support');
  if (process.platform === 'win32') return env.APPDATA ?? join(home, 'AppData', 'Roaming');
  // An empty variable counts as unset here, hence `||`.
  return env.XDG_CONFIG_HOME || join(home, '.config');
}

/** Lines such as XDG_DOWNLOAD_DIR="$HOME/Downloads". */
function userFolder(settings: string, key: string, home: string): string | undefined {
  // The key may stand on any line, but only blanks may come before it, so a line that starts with
  // `#` doesn't count.
  const value = new RegExp(`^\\s*${key}="([^"]+)"`, 'm').exec(settings)?.[1];
  return value?.replace(/^\$HOME/, home);
}

export function createPaths(env: NodeJS.ProcessEnv, appName: () => string) {
  const moved = new Map<string, string>();

  function standard(name: string): string {
    const home = homedir();
    const config = configFolder(env, home);
    if (name in USER_FOLDERS) {
      const [key, fallback] = USER_FOLDERS[name as keyof typeof USER_FOLDERS];
      let settings = '';
      try {
        // Read anew on each call, so a later change to the file is noticed.
        settings = readFileSync(join(config, 'user-dirs.dirs'), 'utf8');
      } catch {
        // Most systems without a desktop have no such file; the usual names hold.
      }
      return userFolder(settings, key, home) ?? join(home, fallback);
    }
    switch (name) {
      case 'home':
        return home;
      case 'appData':
        return config;
      case 'userData':
        // The name is asked for on each call, so one that is set later still counts.
        return join(config, appName());
      case 'sessionData':
        // Goes through `get`, so moving `userData` to `/x` takes this along, and likewise `logs`
        // to `/x/logs`, unless they were moved themselves.
        return get('userData');
      case 'temp':
        return tmpdir();
      case 'exe':
        return process.execPath;
      case 'logs':
        return join(get('userData'), 'logs');
      case 'crashDumps':
        return join(get('userData'), 'Crashpad');
      default:
        throw new Error(`Failed to get '${name}' path`);
    }
  }
  const get = (name: string): string => moved.get(name) ?? standard(name);
  return {
    get,
    set(name: string, path: string) {
      // Called only because it throws for an unknown name, which is thus refused before anything
      // is stored.
      standard(name);
      moved.set(name, path);
    },
  };
}
