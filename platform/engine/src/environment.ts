import { dirname, relative } from 'node:path';

const OWN = /^(VANTLE_|AV_MCP_)/;

/** Variables that the git settings refer to: a credential helper reads its token from one. */
function namedByGit(env: NodeJS.ProcessEnv): Set<string> {
  const names = new Set<string>();
  for (const [key, value] of Object.entries(env)) {
    if (!key.startsWith('GIT_CONFIG_VALUE_')) continue;
    for (const match of (value ?? '').matchAll(/\$\{?([A-Za-z_]\w*)/g)) names.add(match[1]!);
  }
  return names;
}

/**
 * What commands and terminals get: the engine's environment without its password, configuration and the servers' secrets.
 * With the password a command could answer its own permission requests.
 */
export function commandEnvironment(env: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  const wanted = namedByGit(env);
  const dataRoot = env.VANTLE_DB ? dirname(dirname(env.VANTLE_DB)) : null;
  return Object.fromEntries(
    Object.entries(env).filter(([key, value]) => {
      if (OWN.test(key)) return wanted.has(key);
      // The engine's own folders are no place for the settings and data of the person's programs.
      if (/^XDG_\w+_HOME$/.test(key) && value && dataRoot) return relative(dataRoot, value).startsWith('..');
      return true;
    }),
  );
}
