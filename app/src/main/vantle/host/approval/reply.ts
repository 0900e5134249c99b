/** What follows from the person's answer to a request, beyond the engine hearing it. */
import type { Approval, ApprovalDecision, ApprovalScope } from '@agent-vantle/contract';
import type { GrantRecord } from '../options';
import { connectorOfAction, lookingUpIn } from './connectors';
import type { PolicyContext } from './decision';
import { folderOf, siteOf } from './places';
import type { PolicySettings } from './policy';

export function denialNote(action: string | undefined, who = 'The person'): string {
  const step = action?.slice(0, 100) || 'a tool step';
  return `${who} denied this step (${step}). Do not retry it or work around it: go on without it, or ask the person for an alternative.`;
}

export interface ReplyPlan {
  /** What the engine is told. */
  answer: ApprovalDecision;
  /** New entries of the chat's grants. */
  chatGrants: string[];
  /** New settings of the host. */
  settings: Partial<PolicySettings>;
  /** For the runtime to store. */
  grant: GrantRecord | null;
}

const joined = (list: string[] = [], added: string[], limit: number) => [...new Set([...list, ...added])].slice(-limit);

/** What follows from the person's answer, beyond the engine hearing it. `request` is undefined when the host does not remember it. */
export function planReply(
  decision: ApprovalDecision,
  scope: ApprovalScope | undefined,
  request: Pick<Approval, 'action' | 'resources'> | undefined,
  { settings, connectors, input }: Pick<PolicyContext, 'settings' | 'connectors' | 'input'>,
): ReplyPlan {
  const plain: ReplyPlan = { answer: decision, chatGrants: [], settings: {}, grant: null };
  if (!request) return plain;
  const { action } = request;
  const connector = connectorOfAction(action, connectors);
  // One yes to an app is enough for what only looks something up there.
  if (decision === 'once' && connector) return { ...plain, chatGrants: [lookingUpIn(connector)] };
  if (decision !== 'always' || !scope) return plain;

  const once: ReplyPlan = { ...plain, answer: 'once' };
  switch (scope) {
    case 'chat':
      return { ...once, chatGrants: [action] };
    case 'tool':
      return { ...once, settings: { toolGrants: joined(settings.toolGrants, [action], 200) }, grant: { kind: 'tool', action } };
    case 'connector': {
      if (!connector) return plain;
      const { app = connector.id } = connector;
      const connectorApproval = { ...settings.connectorApproval, [app]: 'allow' as const };
      return { ...once, settings: { connectorApproval }, grant: { kind: 'connector', id: app } };
    }
    case 'folder': {
      const folders = folderOf(request.resources);
      return folders.length ? { ...once, settings: { folderGrants: joined(settings.folderGrants, folders, 100) }, grant: { kind: 'folder', folders } } : once;
    }
    case 'site': {
      const site = siteOf(input?.url);
      return site ? { ...once, settings: { siteGrants: joined(settings.siteGrants, [site], 200) }, grant: { kind: 'site', site } } : once;
    }
  }
}
