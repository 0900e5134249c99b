/** The permission rules that the engine gets: by approval mode and by connector. */
import type { ApprovalMode } from '@agent-vantle/contract';
import { engineToolNames, SERVER_TOOLS, type ToolPermission, type ToolServer } from '@agent-vantle/contract/agent-tools';
import { type Effect, FOR_GOOD, type PermissionMap } from '@agent-vantle/contract/wire';

const OPENERS = ['open', 'xdg-open', 'start', 'code', 'cmd /c start', 'cmd.exe /c start', 'Invoke-Item', 'ii'];
/** The application shows results itself; a command must not open windows behind its back. */
const OPEN_IN_APP = OPENERS.flatMap((command) => [`${command} *`, `*&& ${command} *`, `*; ${command} *`]);
/** A rule's pattern: "*" stands for any text, "?" for one character. */
function wildcard(pattern: string): RegExp {
  const source = pattern
    .replace(/[.+^${}()|[\]\\]/g, '\\$&')
    .replaceAll('*', '[^]*')
    .replaceAll('?', '.');
  return new RegExp(`^${source}$`);
}

const every = (patterns: string[], effect: Effect) => Object.fromEntries(patterns.map((pattern) => [pattern, effect]));

/** What each kind of built-in tool may do unasked. */
function toolEffects(mode: unknown): Record<ToolPermission, 'ask' | 'allow'> {
  const changes = mode === 'edit' || mode === 'full' ? 'allow' : 'ask';
  return { allow: 'allow', write: changes, make: changes, visit: changes, look: 'ask', send: 'ask', spend: mode === 'full' ? 'allow' : 'ask' };
}

interface ModePermission extends PermissionMap {
  shell: Record<string, Effect>;
  edit: 'ask' | 'allow';
  write: 'ask' | 'allow';
}

/**
 * The engine's permission entries for an approval mode. Order matters: a later match wins. Patterns can't tell which
 * commands only look, so where commands are asked for, the host answers for those (`lookIn`).
 */
export function approvalPermission(mode: unknown): ModePermission {
  const effects = toolEffects(mode);
  const shell: Record<string, Effect> =
    effects.write === 'ask' ? { '*': 'ask', ...every(OPEN_IN_APP, 'deny') } : { '*': 'allow', [`${FOR_GOOD}*`]: 'ask', ...every(OPEN_IN_APP, 'deny') };
  const tools = (Object.keys(SERVER_TOOLS) as ToolServer[]).flatMap(engineToolNames).map(([name, permission]) => [name, effects[permission]]);
  return { shell, edit: effects.write, write: effects.write, ...Object.fromEntries(tools) };
}

/** Connectors that the person never allows: the engine refuses their tools by itself. `connectors` may hold an app under further ids. */
export function connectorPermission(approvals: Record<string, unknown> = {}, connectors: { id: string; app?: string }[] = []): PermissionMap {
  const apps = Object.keys(approvals).filter((id) => /^[A-Za-z0-9_-]{1,64}$/.test(id) && approvals[id] === 'never');
  const never = [...apps, ...connectors.flatMap(({ id, app }) => (app && apps.includes(app) ? [id] : []))];
  return Object.fromEntries(never.map((id) => [`${id}_*`, 'deny' as const]));
}

const entriesOf = (map: PermissionMap[string]): [string, Effect][] => (typeof map === 'string' ? [['*', map]] : Object.entries(map));

/** Whether the mode lets the step pass: it may have been asked for under a stricter one. */
export function modeAllows(mode: ApprovalMode, action: string, resources: string[]): boolean {
  const entry = (approvalPermission(mode) as PermissionMap)[action === 'bash' ? 'shell' : action];
  if (entry === undefined || !resources.length) return false;
  const rules = entriesOf(entry).map(([pattern, effect]) => ({ fits: wildcard(pattern), effect }));
  return resources.every((resource) => rules.findLast(({ fits }) => fits.test(resource))?.effect === 'allow');
}
