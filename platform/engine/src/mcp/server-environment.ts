import { commandEnvironment } from '../environment';

const OWN = /^(VANTLE_|AV_MCP_)/;

/** A tool server gets its own secrets and nobody else's: every program of the person can read what it was started with. */
export function serverEnvironment(env: NodeJS.ProcessEnv, own: Record<string, string> = {}): Record<string, string> {
  const shared = Object.entries(commandEnvironment(env)).filter((entry): entry is [string, string] => entry[1] !== undefined && !OWN.test(entry[0]));
  return { ...Object.fromEntries(shared), ...own };
}
