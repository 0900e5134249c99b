/** Keeps a helper agent's edits within the output scope that its brief names. */
import type { EngineEvent } from '@agent-vantle/contract';
import type { Effect, PermissionRule } from '@agent-vantle/contract/wire';

const MAX_PATHS = 30;
const MAX_CALLS = 12;
const MAX_HANDLED = 500;

/** The paths of the brief's "Output scope:" line. */
export function scopeFromPrompt(prompt: unknown): string[] | null {
  const line = typeof prompt === 'string' ? /^[^\S\n]*output scope[^\S\n]*:(.*)$/im.exec(prompt)?.[1] : undefined;
  const paths = (line ?? '')
    .split(',')
    .map((entry) =>
      entry
        .trim()
        .replaceAll('\\', '/')
        .replace(/^(?:\.?\/)+/, ''),
    )
    .filter((path) => path && !path.split('/').includes('..'))
    .slice(0, MAX_PATHS);
  return paths.length ? paths : null;
}

/** No edits but in the scope; there `effect` decides. */
export function scopeRules(paths: string[], effect: Effect = 'allow'): PermissionRule[] {
  return [
    { action: 'edit', resource: '*', effect: 'deny' },
    ...paths.map((path): PermissionRule => ({ action: 'edit', resource: path.endsWith('/') ? `${path}*` : path.replace(/\/\*+$/, '/*'), effect })),
  ];
}

/** What the engine calls the helper's chat: the call's description, else the start of its brief. */
function titleOf({ description, prompt }: Record<string, unknown>): string {
  const given = typeof description === 'string' ? description.trim() : '';
  return given || String(prompt).trim().slice(0, 80);
}

export interface ScopeGuardOptions {
  enabled(): boolean;
  /** Replaces the helper chat's permission rules in the engine. */
  patch(chat: string, rules: PermissionRule[]): Promise<unknown>;
  /** What edits in the scope get: a scope must not spare the person the questions they chose. */
  edits?(): Effect;
  log(text: string): void;
}

export interface HelperSession {
  id: string;
  parentId?: string;
  title?: string;
}

export interface ScopeGuard {
  observe(event: EngineEvent): void;
  /** A helper chat began: the engine's own frame names its parent and title, the window's events do not. */
  helperStarted(session: HelperSession): void;
  /** What edits get has changed while the helper works. */
  renew(chat: string): void;
}

export function createScopeGuard({ enabled, patch, edits = () => 'allow', log }: ScopeGuardOptions): ScopeGuard {
  const pending = new Map<string, { callId: string; title: string; scope: string[] }[]>();
  /** Helper chat to its scope. */
  const handled = new Map<string, string[]>();

  async function apply(chat: string, scope: string[]) {
    try {
      await patch(chat, scopeRules(scope, edits()));
      log(`helper scope: ${scope.length} paths for ${chat}`);
    } catch (error) {
      log(`helper scope: ${(error instanceof Error && error.message) || 'failed'}`);
    }
  }

  function helperStarted({ id, parentId, title }: HelperSession) {
    if (!enabled() || !parentId || !title || handled.has(id)) return;
    const calls = pending.get(parentId) ?? [];
    const call = calls.find((entry) => entry.title === title);
    if (!call) return;
    pending.set(
      parentId,
      calls.filter((entry) => entry !== call),
    );
    handled.set(id, call.scope);
    if (handled.size > MAX_HANDLED) handled.delete(handled.keys().next().value as string);
    queueMicrotask(() => void apply(id, call.scope));
  }

  return {
    helperStarted,
    renew: (chat) => void (handled.has(chat) && apply(chat, handled.get(chat) as string[])),
    observe(event) {
      if (!enabled()) return;
      if (event.type === 'session.created' || event.type === 'session.updated') helperStarted(event.data.session);
      if (event.type !== 'turn.part' || !event.sessionId) return;
      const { part } = event.data;
      if (part.kind !== 'tool' || part.tool !== 'subagent' || part.status !== 'running') return;
      const scope = scopeFromPrompt(part.input.prompt);
      const calls = pending.get(event.sessionId) ?? [];
      if (!scope || calls.some((call) => call.callId === part.id)) return;
      pending.set(event.sessionId, [...calls, { callId: part.id, title: titleOf(part.input), scope }].slice(-MAX_CALLS));
    },
  };
}
