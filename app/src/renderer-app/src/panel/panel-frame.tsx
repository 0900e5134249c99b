/*
 * Puts a title, an icon and a close button around the content of a side panel. The button and the
 * Escape key end in the same `onClose`, and the key is listened for on the document as long as the
 * panel is mounted.
 */
import { Icon, IconButton, type IconName, useFocusWhileOpen } from '@agent-vantle/ui';
import { type ReactNode, useEffect, useEffectEvent, useRef } from 'react';
import { t } from '../i18n';

/** The frame of the small panels beside the conversation. */
export function PanelFrame({ title, icon, onClose, children }: { title: string; icon: IconName; onClose: () => void; children: ReactNode }) {
  // Calls the newest `onClose`, so the listener below is set once and not at each drawing.
  const close = useEffectEvent(onClose);
  const panel = useRef<HTMLElement>(null);
  const closeButton = useRef<HTMLButtonElement>(null);
  useFocusWhileOpen(panel, closeButton);
  useEffect(() => {
    const onKeyDown = (event: KeyboardEvent) => {
      const writes = event.target instanceof Element && event.target.closest('textarea');
      // Escape is left alone when something else has handled it, when it is pressed in a text
      // area, or while a dialog is open.
      if (event.key !== 'Escape' || event.defaultPrevented || writes || document.querySelector('dialog[open]')) return;
      // The window would take the same key as a wish to stop the agent.
      event.stopPropagation();
      close();
    };
    document.addEventListener('keydown', onKeyDown);
    return () => document.removeEventListener('keydown', onKeyDown);
  }, []);
  return (
    <aside ref={panel} className="av-panel" aria-label={title}>
      <header className="av-panel__head">
        <Icon name={icon} />
        <strong className="av-grow">{title}</strong>
        <IconButton ref={closeButton} icon="x" label={t('Close panel')} onClick={onClose} />
      </header>
      <div className="av-panel__body">{children}</div>
    </aside>
  );
}
