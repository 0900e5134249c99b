/** What approvals are decided by: the person's settings, and what was allowed in a chat. */
import type { HostSettings } from '../options';

export type PolicySettings = Pick<HostSettings, 'approval' | 'connectorApproval' | 'toolGrants' | 'folderGrants' | 'siteGrants' | 'spendLimit'>;

/** What the host remembers of one chat for as long as it runs. */
export interface ChatPolicy {
  acceptAll: boolean;
  /** Actions allowed for the rest of the chat. */
  grants: Set<string>;
  /** Actions of connectors that the person allowed once, and "<id>:spend" for a paid one. */
  allowedOnce: Set<string>;
  /** The person's own words in the chat, which may name apps. */
  said: string[];
  /** Apps of which they allowed a step in the chat, as `appOf` calls them. */
  used: Set<string>;
  /** Places outside the folder that the person named or attached: open for reading, with what lies in them. */
  readable: string[];
  /** What was read outside by the person's leave, and may be read again: those very files, and steps by `stepKey`. */
  read: Set<string>;
  /** Addresses that connected apps gave in the chat for sending them a file, each as `addressKey` cuts it. */
  uploads?: Set<string>;
  /** Credits of the latest cost simulation. */
  credits?: number;
  roots: string[] | null;
  /** The application's own folders: for reading, and for running what lies there. */
  appRoots?: string[];
}
