/** The tools that an account keeps for all its computers, and what the window is told of them. */

/** How the names of servers begin that an account has set up; they say nothing to a person. */
export const ACCOUNT_SERVER = /^av_[0-9a-f]{29}(?:_|$)/;

export interface SkillDescriptor {
  kind: 'skill';
  name: string;
  source: { type: 'builtin'; id: string } | { type: 'private-bundle'; fileId: string; sha256: string };
}
export type McpDescriptor =
  | { kind: 'mcp'; name: string; transport: 'local'; bindingName: string }
  | { kind: 'mcp'; name: string; transport: 'http'; url: string; credentialRequired: boolean };
export interface ConnectionDescriptor {
  kind: 'connection';
  provider: string;
  scopes: string[];
}
export type ToolDescriptor = SkillDescriptor | McpDescriptor | ConnectionDescriptor | { kind: 'plugin'; catalogId: string };

/** An item as a person wants it to be. */
export interface CatalogEdit {
  id: string;
  deleted: boolean;
  enabled: boolean;
  /** Null exactly when the item is deleted. */
  descriptor: ToolDescriptor | null;
}

/** An item as the service keeps it. */
export interface CatalogItem extends CatalogEdit {
  revision: number;
}

export type ApplyStatus =
  | 'requested'
  | 'pending'
  | 'restart-required'
  | 'unsupported'
  | 'conflict'
  | 'binding-required'
  | 'credential-required'
  | 'authorization-required'
  | 'failed'
  | 'revoking'
  | 'disabled';

export interface Application {
  applyStatus: ApplyStatus;
  credentialStatus?: 'not-required' | 'authorized' | 'disconnected';
}

export type CatalogPhase =
  'signed-out' | 'connecting' | 'synced' | 'pending' | 'conflict' | 'rejected' | 'offline' | 'rate-limited' | 'auth-required' | 'cleanup-required';

/** Something that an account put on this computer and that somebody has changed here since. */
export interface ChangedTool {
  accountId: string;
  itemId: string;
  kind: ToolDescriptor['kind'];
  name: string;
}

export interface CatalogView {
  phase: CatalogPhase | 'starting' | 'stopped';
  accountId: string | null;
  revision: number | null;
  /** A change is on its way to the service. */
  pending?: boolean;
  /** Items that were changed here and elsewhere. */
  conflicts: string[];
  /** By item: what became of it on this computer. */
  applications: Record<string, Application>;
  items: CatalogItem[];
  /** By item: changes made here that the service doesn't have yet, or that it has overtaken. */
  wishes: Record<string, CatalogEdit>;
  /** Services that a connection may name. */
  providers?: string[];
  /** Until they are settled, nothing of their account is set up on this computer. */
  changed: ChangedTool[];
}

/** The view that a request was made on: an outdated one is refused. */
export interface CatalogBasis {
  accountId: string;
  revision: number;
}

export interface ChangeAnswer {
  ok: boolean;
  reason?: 'revoked';
}
