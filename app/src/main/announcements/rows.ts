/** Which announcements concern this person now. A row that breaks a rule is left out by itself. */
import type { Announcement, AppConfig } from '@agent-vantle/contract';
import { isText, record } from '@agent-vantle/contract/reading';
import { mayOpenExternally } from '../policies/addresses';

export interface ActiveOptions {
  now: number;
  plan: string;
  /** Where an announcement may lead. */
  origins: ReadonlySet<string>;
}

const MOST_ROWS = 50;
const LONGEST_ADDRESS = 2048;

/** Its time in ms, null for none, undefined for one that can't be read. */
function bound(value: unknown): number | null | undefined {
  if (value === undefined || value === null) return null;
  // Anything but text becomes NaN and so undefined, which active treats as a reason to drop the
  // row, unlike null for an open end.
  const time = isText(value) ? Date.parse(value) : Number.NaN;
  return Number.isNaN(time) ? undefined : time;
}

function callToAction(value: unknown, origins: ReadonlySet<string>): Announcement['cta'] {
  const { label, url } = record(value);
  // A long label is cut, but a long address is refused, because a shortened address would lead
  // somewhere else.
  return isText(label) && isText(url) && url.length <= LONGEST_ADDRESS && mayOpenExternally(url, origins) ? { label: label.slice(0, 60), url } : null;
}

export function planIdFrom({ account }: Pick<AppConfig, 'account'>): string {
  // A missing or blank id becomes 'free', the one value that active counts as not paid.
  const id: unknown = account?.plan?.id;
  return (isText(id) && id.trim()) || 'free';
}

/**
 * Keeps input order. An id is taken only once its row has passed the checks, so a refused row
 * doesn't block a later one with the same id.
 */
export function active(rows: unknown, { now, plan, origins }: ActiveOptions): Announcement[] {
  const paid = plan !== 'free';
  const taken = new Map<string, Announcement>();
  for (const row of Array.isArray(rows) ? rows : []) {
    // Counts accepted rows, so refused ones don't use up the 50 places.
    if (taken.size === MOST_ROWS) break;
    const { id, kind, title, body, cta, audience, ...bounds } = record(row);
    if (!isText(id) || id.length < 1 || id.length > 128 || taken.has(id) || !isText(title) || !title) continue;
    const [starts, expires] = [bound(bounds.startsAt), bound(bounds.expiresAt)];
    if (starts === undefined || expires === undefined) continue;
    // Both ends are inclusive: a row that starts or expires exactly now is shown.
    if ((starts !== null && starts > now) || (expires !== null && expires < now)) continue;
    if ((audience === 'paid' && !paid) || (audience === 'free' && paid)) continue;
    taken.set(id, {
      id,
      kind: kind === 'offer' || kind === 'new' ? kind : 'notice',
      title: title.slice(0, 200),
      body: isText(body) ? body.slice(0, 2000) : '',
      cta: callToAction(cta, origins),
      startsAt: starts === null ? null : new Date(starts).toISOString(),
      expiresAt: expires === null ? null : new Date(expires).toISOString(),
    });
  }
  return [...taken.values()];
}
