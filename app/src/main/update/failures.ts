/** What can go wrong with an update: how it is told apart, what the person reads, and whether it is tried again by itself. */
export interface Failure {
  message: string;
  action: string;
  /**
   * Read by retryPlan: 'auto' waits longer each time, 'redownload' waits a short fixed time, and
   * 'manual' leaves the next attempt to the person.
   */
  retry: 'auto' | 'redownload' | 'manual';
  /**
   * How many attempts may follow without the person; 0 for the manual kinds.
   */
  maxAttempts: number;
}

export type FailureKind = 'network' | 'disk-full' | 'permission' | 'integrity' | 'locked' | 'quarantined' | 'readonly' | 'admin' | 'unknown';

/**
 * Indexed by the attempts already made: 30 seconds before the first, 2 minutes before the second,
 * 10 minutes before the third.
 */
const RETRY_BACKOFF_MS = [30_000, 120_000, 600_000];
const REDOWNLOAD_MS = 5_000;

const manual = (message: string, action: string): Failure => ({ message, action, retry: 'manual', maxAttempts: 0 });

/** `site` is the host name where installers can be had. */
export function failuresFor(site: string): Record<FailureKind, Failure> {
  // The return type demands an entry for every FailureKind, so a new kind does not compile until
  // it has its texts here.
  return {
    network: {
      message: 'The update could not be downloaded — Agent Vantle lost its connection to the update server.',
      action: 'Check your internet connection. Agent Vantle will try again on its own.',
      retry: 'auto',
      maxAttempts: 3,
    },
    'disk-full': manual(
      'There is not enough free disk space to download and install the update.',
      'Free about 400 MB on the drive Agent Vantle is installed on, then choose Try again.',
    ),
    permission: manual(
      'Agent Vantle was not allowed to write the update.',
      'Sign in as the user Agent Vantle was installed for and run it as yourself, then choose Try again.',
    ),
    integrity: {
      message: 'The downloaded update did not match its published checksum, so it was not installed.',
      action: `Agent Vantle will download it again from scratch. If that fails too, download the installer from ${site}.`,
      retry: 'redownload',
      maxAttempts: 1,
    },
    locked: manual(
      'The update could not replace files that are still in use.',
      'Close any other copy of Agent Vantle, including one hidden in the system tray, then choose Try again.',
    ),
    quarantined: manual(
      'The downloaded update disappeared before it could be installed — antivirus software is the usual cause.',
      `Add Agent Vantle to your antivirus exclusions, then choose Try again, or install from ${site}.`,
    ),
    readonly: manual(
      'Agent Vantle cannot update itself where it is running from (the downloaded disk image or a read-only folder).',
      'Move Agent Vantle to your Applications folder: quit it, drag it from the disk image into Applications, then open it from there.',
    ),
    admin: manual(
      'Updating Agent Vantle on this Mac needs an administrator password, and it was not given.',
      `Choose Try again and enter the password of an administrator of this Mac, or download the latest version from ${site} and drag it into Applications.`,
    ),
    unknown: manual('Could not complete the update.', `Choose Try again. If it keeps failing, download the installer from ${site}.`),
  };
}

/** The first that fits counts. */
const SIGNS: [FailureKind, RegExp][] = [
  ['readonly', /read-only volume|move the application|EROFS|read-only file system/i],
  ['admin', /OSStatus error -6000[56]|errAuthorization(?:Denied|Canceled)|authorization (?:was )?(?:denied|cancell?ed)/i],
  ['disk-full', /\bENOSPC\b|no space left|not enough space|disk is full|insufficient disk/i],
  ['quarantined', /quarantin|antivirus|\bvirus\b|malware|defender|\bENOENT\b|operation did not complete successfully/i],
  ['integrity', /sha512|checksum|hash mismatch|integrity|signature|not signed|publisher|authenticode/i],
  ['permission', /\bEACCES\b|\bEPERM\b|permission denied|access is denied|elevation/i],
  ['locked', /\bEBUSY\b|\bETXTBSY\b|resource busy|being used by another|locked|in use by/i],
  [
    'network',
    /\b(?:ENOTFOUND|ECONNRESET|ETIMEDOUT|ECONNREFUSED|ECONNABORTED|EAI_AGAIN|ENETUNREACH|EHOSTUNREACH|EPIPE)\b|aborted|socket hang up|network|getaddrinfo|timed out|timeout|net::ERR_/i,
  ],
];

/**
 * Codes such as ENOSPC are often in code alone and not in the message, so the signs are tested
 * against all of these together.
 */
const FIELDS = ['code', 'errno', 'syscall', 'name', 'message'] as const;
/**
 * Bounds the walk along the causes, which would not end if an error were, directly or through
 * others, its own cause.
 */
const LEVELS = 4;

/** The error and what caused it, in one line. */
function describe(error: unknown): string {
  const parts: string[] = [];
  let current = error;
  for (let level = 0; level < LEVELS && current; level += 1) {
    // Anything can be thrown or given as a cause: a bare string is taken as it is, and has no
    // cause to follow.
    if (typeof current !== 'object') {
      parts.push(String(current));
      break;
    }
    const record = current as Record<string, unknown>;
    // Absent and empty fields are left out. An ENOSPC error from a write might become "ENOSPC |
    // -28 | write | Error | ENOSPC: no space left on device".
    parts.push(...FIELDS.flatMap((field) => (record[field] === undefined || record[field] === '' ? [] : [String(record[field])])));
    current = record.cause;
  }
  // With nothing collected, as for null or an object without these fields, the plain string form
  // is used, so there is text to test in any case.
  return parts.join(' | ') || String(error);
}

export function classifyUpdateError(error: unknown): FailureKind {
  // The signs see the whole chain of causes at once, so their order decides and not the depth:
  // "checksum request timed out" is integrity, since that sign stands before network. The wording
  // of errors thrown elsewhere matters too: the feed's "network status 503" becomes network
  // through that one word, and its "sha512 checksum" message becomes integrity.
  const text = describe(error);
  return SIGNS.find(([, sign]) => sign.test(text))?.[0] ?? 'unknown';
}

/** The next attempt without the person, if there is one. */
export function retryPlan({ retry, maxAttempts }: Failure, attempts: number): { attempt: number; delayMs: number } | null {
  // Here attempts counts those already made. Network failures get plans at 0, 1 and 2 and null at
  // 3; an integrity failure gets one at 0 and null at 1.
  if (retry === 'manual' || attempts >= maxAttempts) return null;
  // The cap on the index keeps to the last wait if maxAttempts is ever raised above the length of
  // the table.
  const delayMs = retry === 'redownload' ? REDOWNLOAD_MS : RETRY_BACKOFF_MS[Math.min(attempts, RETRY_BACKOFF_MS.length - 1)]!;
  return { attempt: attempts + 1, delayMs };
}
