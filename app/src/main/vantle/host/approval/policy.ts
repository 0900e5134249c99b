/** What approvals are decided by: the person's settings, and what was allowed in a chat. */
import type { HostSettings } from '../options';

export type PolicySettings = Pick<HostSettings, 'approval' | 'connectorApproval' | 'toolGrants' | 'folderGrants' | 'siteGrants' | 'spendLimit'>;

/** What the host remembers of one chat for as long as it runs. */
export interface ChatPolicy {
  acceptAll: boolean;
  /** Actions allowed for the rest of the chat. */
  grants: Set<string>;
  /** Irreversible actions of connectors that were asked once, and "<id>:spend" for the first paid one. */
  onceAsked: Set<string>;
  /** Places outside the folder that are open for reading: the person named or attached them, or allowed a step there. */
  readable: string[];
  /** Places outside the folder that the person let the agent change. */
  changeable: string[];
  /** Credits of the latest cost simulation. */
  credits?: number;
  roots: string[] | null;
}
