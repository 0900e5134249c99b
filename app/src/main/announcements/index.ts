/** What the window announces: news of the service, a word when the allowance runs low, and the offer to connect apps. */
import type { AccountStatus, Announcement } from '@agent-vantle/contract';
import type { Parts, Subsystem } from '../subsystem';
import type { WebConversations } from '../web-conversations';
import { createRemoteFeed, readLocal } from './feeds';
import { type PlanNotice, planNotice } from './plan-notice';
import { active, planIdFrom } from './rows';

const NOTICE_MS = 600_000;

type AnnouncementParts = Pick<Parts, 'requests' | 'config' | 'identity' | 'site'> & {
  accountStatus: () => Promise<AccountStatus>;
  conversations: Pick<WebConversations, 'connectBanner'>;
  origins: ReadonlySet<string>;
  now?: () => number;
};

/**
 * Each feed request merges remote rows, local rows and the plan notice. The notice comes from a
 * cache that a lookup in the background fills, so a slow account service doesn't hold up the feed.
 */
export function createAnnouncements(parts: AnnouncementParts): Subsystem {
  const { requests, config, identity, site, accountStatus, conversations, origins, now = Date.now } = parts;
  const readRemote = createRemoteFeed({ site, fetchImpl: identity.wrapFetch(fetch), now });
  let notice: PlanNotice | null = null;
  let refreshed: number | null = null;
  let refreshing = false;
  let account: string | null = null;

  async function refresh(): Promise<void> {
    refreshing = true;
    const asked = account;
    // A failed lookup counts as no notice, and that result too is kept for ten minutes.
    const found = await accountStatus().then(
      (status) => planNotice(status, site),
      () => null,
    );
    refreshing = false;
    // The key changed during the lookup, so the result belongs to somebody else. The cache stays
    // empty and the next feed request asks again.
    if (asked !== account) return;
    notice = found;
    refreshed = now();
  }

  /** The notice as last looked up; a new one shows the next time the window asks. */
  function currentNotice(): Announcement[] {
    const key = config.readKey('agentvantle');
    // Another key empties the cache at once, so one account's notice isn't shown to the next.
    if (key !== account) {
      account = key;
      notice = null;
      refreshed = null;
    }
    if (!key) return [];
    if (!refreshing && (refreshed === null || now() - refreshed >= NOTICE_MS)) void refresh();
    if (!notice) return [];
    const { reason, ...words } = notice;
    return [{ id: `plan-${reason}`, kind: 'notice', ...words, startsAt: null, expiresAt: null }];
  }

  requests.handle('announcements:feed', async () => {
    // Remote rows come first, and active keeps the first row with an id, so a local row can't
    // replace a remote one.
    const rows = [...(await readRemote()), ...readLocal(config.HOME)];
    const own = currentNotice();
    const items = active(rows, { now: now(), plan: planIdFrom(config.read()), origins });
    // The notice wins over a feed row with the same id, such as 'plan-weekly', and goes last.
    return { items: [...items.filter(({ id }) => !own.some((row) => row.id === id)), ...own] };
  });
  requests.handle('connect-banner', conversations.connectBanner);

  return {};
}
