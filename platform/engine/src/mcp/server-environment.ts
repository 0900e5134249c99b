import { commandEnvironment } from '../environment';

const OWN = /^(VANTLE_|AV_MCP_)/;

/** A tool server gets its own secrets and nobody else's; the built-in ones also reach the model relay. */
export function serverEnvironment(env: NodeJS.ProcessEnv, name: string, own: Record<string, string> = {}): Record<string, string> {
  const shared = Object.entries(commandEnvironment(env)).filter((entry): entry is [string, string] => entry[1] !== undefined && !OWN.test(entry[0]));
  const result = Object.fromEntries(shared);
  if (name.startsWith('agent-vantle-') && env.VANTLE_RELAY_TOKEN) result.VANTLE_RELAY_TOKEN = env.VANTLE_RELAY_TOKEN;
  return { ...result, ...own };
}
