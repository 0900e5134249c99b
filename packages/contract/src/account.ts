/** The signed-in account as the window sees it, and what the service reports of it. */

export interface AccountPlan {
  id: string;
  name: string;
}

export interface AccountWindow {
  id: string;
  label: string;
  used: number;
  limit: number;
  kind: string;
  resetsAt: string | null;
  availablePercent?: number;
  pendingPercent?: number;
  /**
   * Two different absences: without `breakdown` nothing is known of the parts, while `pending:
   * null` comes with groups but no pending share.
   */
  breakdown?: { groups: { id: string; label: string; percent: number; requests?: number }[]; pending: { percent: number } | null };
  /**
   * Lets further fields through untyped. They read as `unknown` and must be narrowed first, and a
   * misspelt field name on this type isn't reported as missing.
   */
  [extra: string]: unknown;
}

export interface AccountAllowance {
  monthly: { kind: 'monthly' | 'trial'; leftPercent: number; usedPercent: number; resetsAt: string | null; awaitingPayment: boolean };
  topUp: {
    remainingPercent: number;
    state: 'idle' | 'active' | 'exhausted';
    active: boolean;
    /** Its last payment failed. */
    paused?: boolean;
    purchases: number;
    lastPurchasedAt: string | null;
  } | null;
}

export interface AccountImages {
  used: number;
  limit: number;
  remaining: number;
  resetsAt: string | null;
}

export interface AccountSplit {
  surfaces: { web: number; desktop: number; cli: number; other: number };
  daily: { day: string; percent: number }[];
}

export interface UsageNotice {
  id: string;
  level: 'info' | 'warning' | 'critical';
  /**
   * Null for a notice that is not tied to a threshold, so check it before comparing numbers.
   */
  threshold: number | null;
  message: string;
  at: string | null;
  [extra: string]: unknown;
}

export interface AccountStatus {
  signedIn: boolean;
  signedOut?: 'revoked';
  email: string;
  plan: AccountPlan | null;
  paid: boolean;
  managedAccess?: boolean;
  github: { login: string } | null;
  renewsAt: string | null;
  providerId: string | null;
  provider: string;
  fetchedAt: string | null;
  stale: boolean;
  windows: AccountWindow[];
  notices: UsageNotice[];
  features: string[];
  images: AccountImages | null;
  allowance: AccountAllowance | null;
  split: AccountSplit | null;
  topUpDaily: { day: string; percent: number }[] | null;
  /**
   * May be absent or null, so test for both. It holds a price and an address, whereas
   * `allowance.topUp` holds what remains and its state.
   */
  topUp?: { priceCents: number; url: string } | null;
  availability?: { state: 'blocked' | 'limited' | 'unknown'; blockedWindows: string[]; message: string; canTopUp: boolean };
  [extra: string]: unknown;
}

/**
 * Sets every required field and leaves the optional ones out, so `signedOut` has to be added where
 * the reason matters. This is one shared object with shared arrays: spread it and replace the
 * lists instead of changing them in place.
 */
export const SIGNED_OUT: AccountStatus = {
  signedIn: false,
  email: '',
  plan: null,
  paid: false,
  github: null,
  renewsAt: null,
  providerId: null,
  provider: '',
  fetchedAt: null,
  stale: false,
  windows: [],
  notices: [],
  features: [],
  images: null,
  allowance: null,
  split: null,
  topUpDaily: null,
};

/**
 * Check `ok` first: the code and address exist only on success, `error` only on failure.
 */
export type DeviceLoginStart = { ok: true; userCode: string; verifyUrl: string; expiresIn: number } | { ok: false; error: string };

/**
 * `status` decides which fields exist. Account data comes with `approved` alone; `denied` and
 * `expired` carry nothing more.
 */
export type DeviceLoginUpdate =
  | {
      status: 'approved';
      email: string;
      plan: AccountPlan | null;
      github: { login: string } | null;
      maskedKey: string;
      provider: string | null;
      switched: boolean;
    }
  | { status: 'denied' }
  | { status: 'expired' }
  | { status: 'error'; error: string };

export interface SignOutResult {
  ok: boolean;
  provider?: string | null;
  reverted?: boolean;
  needsProvider?: boolean;
  /** Chats of the account that could not be deleted from this computer, when their removal was asked for. */
  chatsKept?: number;
  /** Why nobody was signed out or, with `ok`, why the account's chats are still here. */
  error?: string;
}

export interface UsageAlert {
  id: string;
  /**
   * A number here, unlike the `level` of `UsageNotice`, whose words "info", "warning" and
   * "critical" are found in `severity` on this type.
   */
  level: number;
  label: string;
  message?: string;
  severity?: 'info' | 'warning' | 'critical';
  action?: 'payment';
  url?: string;
}

export interface Announcement {
  id: string;
  kind: string;
  title: string;
  body: string;
  cta: { label: string; url: string } | null;
  startsAt: string | null;
  expiresAt: string | null;
}
