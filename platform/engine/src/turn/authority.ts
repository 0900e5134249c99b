import type { Effect, PermissionRule, WirePermissionRequest } from '@agent-vantle/contract/wire';
import type { Configuration } from '../configuration';
import { decide, effectOf, ruleCovers } from '../permissions';
import type { Requests } from '../requests';
import type { StoredSession } from '../store/records';
import type { Store } from '../store/store';
import { type ToolContext, ToolError } from '../tool';

type Request = Parameters<ToolContext['permit']>[0];
type Asked = Pick<WirePermissionRequest, 'sessionID' | 'action' | 'resources'>;

/** Says what a chat's agent may do: by the rules, by what the person allowed before, or by asking. */
export interface Authority {
  /** The chat that the person sees: for a helper the one that it works for. */
  chatOf(session: StoredSession): string;
  rules(session: StoredSession, agent: string): PermissionRule[];
  /** Whether an agent may do this at all, whatever a single chat says. */
  mayEver(session: StoredSession, agent: string, action: string, resource: string): boolean;
  /** `onAsk`: the person has to decide, and may take their time. */
  permit(session: StoredSession, agent: string, request: Request, toolCallID: string, signal: AbortSignal, onAsk: () => void): Promise<void>;
  /** Keeps an "always" answer, for the chat that the person sees and all its helpers. */
  remember(sessionID: string, action: string, patterns: string[]): void;
  /** Whether a waiting request would pass by now. */
  passes(request: Asked): boolean;
}

/** Refuses a whole command for a sign in it, such as "&&". */
const SIGN = /^\*([^\w\s*?]+)\*$/;

/** Names what was in the way, as far as the agent can do something about it. */
function refusalOf(rules: readonly PermissionRule[], { action, resources }: Request): string {
  const signs = resources.flatMap((resource) => SIGN.exec(rules.findLast((rule) => ruleCovers(rule, action, resource))?.resource ?? '')?.[1] ?? []);
  if (action === 'shell' && signs.length) {
    return `Commands with "${signs[0]}" are not allowed here: give one plain command in each call, without cd, pipe, ";", "&&" or redirection.`;
  }
  const what = `${action}: ${resources.join(', ').slice(0, 300)}`;
  return `This is not allowed here (${what}). Do not try to get around it; go on without it or ask the person.`;
}

export function createAuthority({ store, configuration, requests }: { store: Store; configuration: Configuration; requests: Requests }): Authority {
  /** The chat and those that started it, the outermost first. */
  function family(session: StoredSession): StoredSession[] {
    const chain = [session];
    for (let parent = session.parentID; parent && chain.length < 20; ) {
      const found = store.session(parent);
      if (!found) break;
      chain.unshift(found);
      parent = found.parentID;
    }
    return chain;
  }

  const ofAgent = (session: StoredSession, agent = session.agent ?? configuration.defaultAgent) => configuration.agentsOf(session)[agent]?.permissions ?? [];

  const rules = (session: StoredSession, agent: string) => [
    ...configuration.rules,
    ...ofAgent(session, agent),
    // A helper may not do what the agent that started it must not: planning stays planning.
    ...family(session)
      .slice(0, -1)
      .flatMap((each) => ofAgent(each).filter((rule) => rule.effect === 'deny' && rule.action !== 'subagent')),
    ...family(session).flatMap((each) => each.permissions ?? []),
  ];

  const effectFor = (session: StoredSession, agent: string, { action, resources }: Pick<Request, 'action' | 'resources'>): Effect =>
    decide(rules(session, agent), family(session)[0]!.remembered ?? [], action, resources);

  return {
    chatOf: (session) => family(session)[0]!.id,
    rules,
    mayEver: (session, agent, action, resource) => effectOf([...configuration.rules, ...ofAgent(session, agent)], action, resource) !== 'deny',
    async permit(chat, agent, request, toolCallID, signal, onAsk) {
      const session = store.session(chat.id) ?? chat;
      const effect = effectFor(session, agent, request);
      if (effect === 'allow') return;
      if (effect === 'deny') throw new ToolError(refusalOf(rules(session, agent), request), 'permission_denied');
      onAsk();
      const { decision, message } = await requests.askPermission({ save: request.resources, ...request, sessionID: session.id, toolCallID }, signal);
      if (decision === 'reject')
        throw new ToolError(message?.trim() || 'The person refused this step. Go on without it or ask for an alternative.', 'permission_rejected');
    },
    remember(sessionID, action, patterns) {
      const session = store.session(sessionID);
      if (!session) return;
      const root = family(session)[0]!;
      store.save({ ...root, remembered: [...(root.remembered ?? []), ...patterns.map((resource) => ({ action, resource, effect: 'allow' as const }))] });
    },
    passes(request) {
      const session = store.session(request.sessionID);
      if (!session) return false;
      return effectFor(session, session.agent ?? configuration.defaultAgent, request) === 'allow';
    },
  };
}
