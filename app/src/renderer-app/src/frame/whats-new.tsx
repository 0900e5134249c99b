/** The newest announcement that the person has not closed. */
import type { Announcement } from '@agent-vantle/contract';
import { IconButton } from '@agent-vantle/ui';
import { useEffect, useState } from 'react';
import { host } from '../bridge';
import { t } from '../i18n';
import { savedValue, textsOf } from '../saved-value';

const closedIds = savedValue('av.whatsnew.closed', textsOf);
/** Rows that a person wrote; allowance and plan notices of the same feed have other ids. */
const AUTHORED = /^[0-9a-f-]{36}(:\d+)?$/;

export function WhatsNewBar() {
  const [item, setItem] = useState<Announcement | null>(null);
  useEffect(() => {
    let drawn = true;
    host()
      .announcementsFeed()
      .then(({ items }) => {
        const closed = closedIds.get();
        if (drawn) setItem(items.find(({ id }) => AUTHORED.test(id) && !closed.includes(id)) ?? null);
      })
      .catch(() => {}); // No news is no reason to disturb anybody.
    return () => {
      drawn = false;
    };
  }, []);
  if (!item) return null;
  const close = () => {
    closedIds.set([...closedIds.get(), item.id].slice(-50));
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
