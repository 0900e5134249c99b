import { useState } from 'react';
import { Icon } from '../icon';
import { usePopover } from '../popover';
import type { UiFile } from '../rows';
import { useUiStrings } from '../strings';

interface DownloadMenuProps {
  /** The file's name, for the names of the buttons. */
  name: string;
  onDownload(): void;
  items: { label: string; onSelect(): void }[];
  onOpenMenu?(): void;
}

/** Saves a file; the other half of the button opens what else can be done with it. */
export function DownloadMenu({ name, onDownload, items, onOpenMenu }: DownloadMenuProps) {
  const strings = useUiStrings();
  const menu = usePopover('auto');
  // Above everything, wherever the file stands: an earlier part of the thread cuts off what reaches out of it.
  const show = (element: HTMLDivElement | null) => {
    menu.panel.current = element;
    if (!element?.showPopover) return;
    element.popover = 'manual';
    element.showPopover();
  };
  return (
    <div className="av-split">
      <button type="button" className="av-btn is-small" aria-label={strings.download(name)} onClick={onDownload}>
        <Icon name="download" />
        {strings.downloadLabel}
      </button>
      <button
        ref={menu.trigger}
        type="button"
        className="av-btn is-small"
        aria-label={strings.moreFor(name)}
        aria-haspopup="menu"
        aria-expanded={menu.open}
        onClick={() => {
          if (!menu.open) onOpenMenu?.();
          menu.toggle();
        }}
      >
        <Icon name="chev-down" />
      </button>
      {menu.open && (
        <div ref={show} role="menu" className="av-menu" aria-label={strings.moreFor(name)}>
          {items.map(({ label, onSelect }) => (
            <button
              key={label}
              type="button"
              role="menuitem"
              className="av-menu__item"
              onClick={() => {
                menu.close();
                onSelect();
              }}
            >
              {label}
            </button>
          ))}
        </div>
      )}
    </div>
  );
}

export type DownloadAll = (files: UiFile[]) => Promise<unknown>;

export function DownloadAllButton({ files, onDownloadAll }: { files: UiFile[]; onDownloadAll: DownloadAll }) {
  const strings = useUiStrings();
  const [busy, setBusy] = useState(false);
  if (files.length < 2) return null;
  const download = async () => {
    setBusy(true);
    try {
      await onDownloadAll(files);
    } catch {
      // Whoever makes the archive tells why it failed.
    }
    setBusy(false);
  };
  return (
    <button type="button" className="av-btn is-small" disabled={busy} aria-busy={busy} onClick={download}>
      <Icon name={busy ? 'refresh' : 'download'} className={busy ? 'av-turning' : undefined} />
      {busy ? strings.zipping : strings.downloadAll}
    </button>
  );
}
