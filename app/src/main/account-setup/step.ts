/** One piece of work on one item, and what it is done with. */
import type { Application, CatalogItem } from '@agent-vantle/contract';
import type { CustodyOptions } from './custody';
import type { Pair } from './ownership';
import type { ApplyResult, Guard } from './sync';
import type { BundleOutcome, BundleReference } from './transport';

export interface ItemContext extends Guard {
  accountId: string;
  item: CatalogItem;
}

/** What a hook for remote servers gives: the server as it is reached on this computer. */
export interface VerifiedRow {
  verified: boolean;
  row: unknown;
}

export interface ApplyOptions extends CustodyOptions {
  downloadBundle: (reference: BundleReference) => Promise<BundleOutcome>;
  log?: (line: string) => void;
  authorizeRemoteMcp?: (context: ItemContext) => Promise<VerifiedRow>;
}

export interface Step {
  pair: Pair;
  item: CatalogItem;
  signal?: AbortSignal;
  /** Throws when the work no longer counts; asked after every wait. */
  check: () => void;
}

export const nothing = (applyStatus: Application['applyStatus'], credentialStatus: Application['credentialStatus'] = 'not-required'): ApplyResult => ({
  applyStatus,
  credentialStatus,
  binding: null,
});
