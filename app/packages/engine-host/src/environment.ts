/** The complete environment of the engine process: a short list of system variables and fixed switches, nothing else. */
import { isAbsolute, join } from 'node:path';

export type EngineLine = 'v1' | 'v2';

/**
 * The order counts on Windows, where the first spelling wins: `SYSTEMROOT` comes before
 * `SystemRoot` and `HTTP_PROXY` before `http_proxy`, so the upper-case names are the ones handed
 * on.
 */
export const INHERIT = [
  'PATH',
  'HOME',
  'USER',
  'LOGNAME',
  'SHELL',
  'TMPDIR',
  'TEMP',
  'TMP',
  'LANG',
  'LANGUAGE',
  'LC_ALL',
  'LC_CTYPE',
  'LC_MESSAGES',
  'TZ',
  'TERM',
  'HTTP_PROXY',
  'HTTPS_PROXY',
  'NO_PROXY',
  'http_proxy',
  'https_proxy',
  'no_proxy',
  'SSL_CERT_FILE',
  'SSL_CERT_DIR',
  'NODE_EXTRA_CA_CERTS',
  'SYSTEMROOT',
  'SystemRoot',
  'WINDIR',
  'COMSPEC',
  'PATHEXT',
  'USERPROFILE',
  'APPDATA',
  'LOCALAPPDATA',
  'PROGRAMDATA',
] as const;

/** Variables that line v2 no longer knows. */
export const V2_ABSENT = [
  'VANTLE_AUTH_CONTENT',
  'VANTLE_DISABLE_DEFAULT_PLUGINS',
  'VANTLE_DISABLE_EXTERNAL_SKILLS',
  'VANTLE_DISABLE_FOREIGN_CONFIG',
  'VANTLE_DISABLE_SHARE',
  'VANTLE_DISABLE_LSP_DOWNLOAD',
  'VANTLE_SERVER_USERNAME',
] as const;

export interface EngineEnvOptions {
  line?: EngineLine;
  base?: NodeJS.ProcessEnv;
  dataRoot: string;
  password: string;
  relayToken: string;
  configContent: string;
  client?: string;
  /** Secrets of tool servers, by AV_MCP_ name. */
  extra?: Record<string, string>;
  /** Git settings: GIT_CONFIG_COUNT and its keys and values, GIT_TERMINAL_PROMPT. */
  git?: Record<string, unknown>;
  video?: boolean;
  platform?: NodeJS.Platform;
}

/**
 * Anchored at both ends, so an added secret cannot replace `PATH` or any of the engine's own
 * switches.
 */
const SECRET_NAME = /^AV_MCP_[A-Z0-9_]+$/;
/**
 * Allows key and value numbers of one or two digits, so 0 to 99.
 */
const GIT_NAME = /^(?:GIT_CONFIG_COUNT|GIT_CONFIG_(?:KEY|VALUE)_\d{1,2}|GIT_TERMINAL_PROMPT)$/;

/**
 * Copies the listed variables that have a text value. On Windows names are compared without regard
 * to case: a base with only `Path` gives `PATH`.
 */
function inherited(base: NodeJS.ProcessEnv, platform: NodeJS.Platform): Record<string, string> {
  const copy: Record<string, string> = {};
  const taken = new Set<string>();
  for (const name of INHERIT) {
    let value = base[name];
    if (platform === 'win32') {
      const upper = name.toUpperCase();
      // This name was already copied under another spelling; a second entry differing only in case
      // would be ambiguous on Windows.
      if (taken.has(upper)) continue;
      // The exact spelling is preferred, and the search through all names runs only when it is
      // missing.
      if (typeof value !== 'string') value = Object.entries(base).find(([key, text]) => key.toUpperCase() === upper && typeof text === 'string')?.[1];
      if (typeof value === 'string') taken.add(upper);
    }
    if (typeof value === 'string') copy[name] = value;
  }
  return copy;
}

/** A variable holds at most 32,767 characters on Windows, and cuts off the rest: there a long text comes in pieces. */
function configuration(text: string, platform: NodeJS.Platform): Record<string, string> {
  // The `u` flag counts whole characters, so none is split; 15,000 of them take at most 30,000
  // UTF-16 units and stay under the limit. The `s` flag keeps line breaks in the pieces. On other
  // systems the list is empty and `first` falls back to the whole text.
  const [first = text, ...rest] = platform === 'win32' ? (text.match(/.{1,15000}/gsu) ?? []) : [];
  // The first piece has the plain name and the numbering goes on from 2: 40,000 plain characters
  // become `VANTLE_CONFIG_CONTENT`, `VANTLE_CONFIG_CONTENT_2` and `VANTLE_CONFIG_CONTENT_3`, to be
  // joined in that order.
  return { VANTLE_CONFIG_CONTENT: first, ...Object.fromEntries(rest.map((piece, index) => [`VANTLE_CONFIG_CONTENT_${index + 2}`, piece])) };
}

/**
 * Checks its input, then fills the environment in layers: inherited variables, fixed values,
 * changes for the engine line, then secrets and git settings. It throws on the first bad value and
 * returns nothing partial.
 */
export function buildEngineEnv(options: EngineEnvOptions): Record<string, string> {
  const { line = 'v1', base = process.env, dataRoot, password, client = 'agentvantle-desktop', extra = {}, git = {}, platform = process.platform } = options;
  // All database, configuration and cache paths below are joined to this folder; a relative one
  // would depend on the directory the engine runs in.
  if (typeof dataRoot !== 'string' || !isAbsolute(dataRoot)) throw new Error('dataRoot must be absolute');
  if (typeof password !== 'string' || password.length < 32) throw new Error('password must be at least 32 characters');

  // The inherited variables come first so that a fixed value wins if both ever have the same name.
  const env: Record<string, string> = {
    ...inherited(base, platform),
    VANTLE_SERVER_PASSWORD: password,
    VANTLE_SERVER_USERNAME: 'agentvantle',
    VANTLE_CLIENT: client,
    VANTLE_RELAY_TOKEN: options.relayToken,
    VANTLE_AUTH_CONTENT: '{}',
    ...configuration(options.configContent, platform),
    VANTLE_DISABLE_PROJECT_CONFIG: '1',
    VANTLE_DISABLE_DEFAULT_PLUGINS: '1',
    VANTLE_DISABLE_EXTERNAL_SKILLS: '1',
    VANTLE_DISABLE_FOREIGN_CONFIG: '1',
    VANTLE_DB: join(dataRoot, 'data', 'engine.db'),
    XDG_CONFIG_HOME: join(dataRoot, 'config'),
    XDG_DATA_HOME: join(dataRoot, 'data'),
    XDG_CACHE_HOME: join(dataRoot, 'cache'),
    XDG_STATE_HOME: join(dataRoot, 'state'),
    VANTLE_DISABLE_AUTOUPDATE: '1',
    VANTLE_DISABLE_SHARE: '1',
    VANTLE_DISABLE_MODELS_FETCH: '1',
    VANTLE_MODELS_PATH: join(dataRoot, 'catalog.json'),
    VANTLE_DISABLE_LSP_DOWNLOAD: '1',
    VANTLE_DISABLE_EMBEDDED_WEB_UI: '1',
    DO_NOT_TRACK: '1',
    HYPERFRAMES_NO_TELEMETRY: '1',
    HYPERFRAMES_NO_UPDATE_CHECK: '1',
    HYPERFRAMES_NO_AUTO_INSTALL: '1',
    HYPERFRAMES_SKIP_SKILLS: '1',
  };
  if (options.video) env.VANTLE_VIDEO_INPUT = '1';
  // The deletion has to follow the object above, which sets these names for v1.
  // `VANTLE_SERVER_PASSWORD` is not among them, so v2 receives the password under both names.
  if (line === 'v2') {
    env.VANTLE_PASSWORD = password;
    for (const name of V2_ABSENT) delete env[name];
  }
  for (const [name, value] of Object.entries(extra)) {
    if (!SECRET_NAME.test(name)) throw new Error(`extra env ${name} is not an AV_MCP_* secret`);
    env[name] = value;
  }
  for (const [name, value] of Object.entries(git)) {
    if (!GIT_NAME.test(name)) throw new Error(`git env ${name} is not a GIT_CONFIG_* entry`);
    // Environment values are text, so a count given as the number 1 becomes `1`.
    env[name] = String(value);
  }
  return env;
}
