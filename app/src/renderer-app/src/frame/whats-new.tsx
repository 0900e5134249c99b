/** The newest announcement that the person has not closed. */
import type { Announcement } from '@agent-vantle/contract';
import { IconButton } from '@agent-vantle/ui';
import { useEffect, useState } from 'react';
import { host } from '../bridge';
import { t } from '../i18n';

const CLOSED = 'av.whatsnew.closed';
/** Rows that a person wrote; allowance and plan notices of the same feed have other ids. */
const AUTHORED = /^[0-9a-f-]{36}(:\d+)?$/;

function closedIds(): string[] {
  try {
    const stored: unknown = JSON.parse(localStorage.getItem(CLOSED) ?? '[]');
    return Array.isArray(stored) ? stored : [];
  } catch {
    return [];
  }
}

export function WhatsNewBar() {
  const [item, setItem] = useState<Announcement | null>(null);
  useEffect(() => {
    let drawn = true;
    host()
      .announcementsFeed()
      .then(({ items }) => {
        const closed = closedIds();
        if (drawn) setItem(items.find(({ id }) => AUTHORED.test(id) && !closed.includes(id)) ?? null);
      })
      .catch(() => {}); // No news is no reason to disturb anybody.
    return () => {
      drawn = false;
    };
  }, []);
  if (!item) return null;
  const close = () => {
    try {
      localStorage.setItem(CLOSED, JSON.stringify([...closedIds(), item.id].slice(-50)));
    } catch {
      // Closed for this page only.
    }
    setItem(null);
  };
  return (
    <div role="status" className="av-banner">
      <span className="av-badge is-accent">{t('New')}</span>
      <strong dir="auto">{item.title}</strong>
      <span className="av-grow" dir="auto">
        {item.body}
      </span>
      <IconButton icon="x" label={t('Close')} className="is-small" onClick={close} />
    </div>
  );
}
