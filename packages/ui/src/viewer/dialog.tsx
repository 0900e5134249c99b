/*
 * Shows a list of pictures one at a time in a dialog, with zoom, paging, copying, download and a
 * filmstrip. The current index picks an item, the host or the item supplies its address, and the
 * loaded image reports its natural size. That size and the measured stage give the frame that
 * limits zooming. The view is null while the picture is fitted, and buttons, keys and stage
 * gestures all change that one state. Closing goes through the dialog element, whose close event
 * then tells the owner.
 */
import { ZoomIn, ZoomOut } from 'lucide-react';
import { type KeyboardEvent, type ReactNode, useCallback, useEffect, useRef, useState } from 'react';
import { Icon, type IconName } from '../icon';
import { useModal } from '../modal';
import type { ViewerCopy, ViewerHost, ViewerItem } from './context';
import { frameOf, type Size, type View, ZOOM_STEP } from './geometry';
import { pageIsRtl, useStageGestures } from './gestures';
import { copyImage, downloadImage } from './save-image';

const ANNOUNCED_MS = 2200;
const baseName = (path: string) => path.split(/[\\/]/).at(-1)!;
/**
 * Without a web, data or blob scheme and without a leading slash, an address counts as a project
 * path: `out/a.png` does, `/files/a.png` does not. Only such files get the folder and panel tools.
 */
const isProjectFile = (url: string) => !/^(?:https?:|data:|blob:|\/)/i.test(url);

/** The address to show for each picture: from the host when it can load files, else the picture's own. */
function useAddress(items: ViewerItem[], index: number, host?: ViewerHost): string | undefined {
  // Keyed by position in the list. A missing key means no answer yet, while null means the host
  // had nothing, and only then does the item's own address step in.
  const [loaded, setLoaded] = useState<Record<number, string | null>>({});
  const load = host?.load;
  useEffect(() => {
    // `loaded` is a dependency, so storing an answer runs the effect again; this check ends that
    // second run without another request.
    if (!load || index in loaded) return;
    let current = true;
    const keep = (address: string | null) => current && setLoaded((before) => ({ ...before, [index]: address }));
    // A picture the host can't load may still show from its own address.
    Promise.resolve(load(items[index]!.file)).then(
      (address) => keep(address || null),
      () => keep(null),
    );
    // An answer that comes after the person has moved on is dropped. Nothing is stored for it, so
    // coming back to that picture asks the host again.
    return () => {
      current = false;
    };
  }, [items, index, load, loaded]);
  if (!load) return items[index]!.src;
  // Undefined means the host has not answered yet, which the dialog shows as loading, not as a
  // failure.
  return index in loaded ? (loaded[index] ?? items[index]!.src) : undefined;
}

/**
 * Null until the observer first reports, and for good where ResizeObserver does not exist. The
 * frame then assumes a fit of 1.
 */
function useSize(element: React.RefObject<HTMLElement | null>): Size | null {
  const [size, setSize] = useState<Size | null>(null);
  useEffect(() => {
    const target = element.current;
    if (!target || typeof ResizeObserver === 'undefined') return;
    const observer = new ResizeObserver(() => setSize({ width: target.clientWidth, height: target.clientHeight }));
    observer.observe(target);
    return () => observer.disconnect();
  }, [element]);
  return size;
}

interface ToolProps {
  label: string;
  available?: boolean;
  icon?: IconName;
  children?: ReactNode;
  onClick(): void;
}

/** Stays focusable while unavailable, so that the keyboard never loses its place. */
function Tool({ label, available = true, icon, children, onClick }: ToolProps) {
  // Unlike `disabled`, `aria-disabled` does not stop clicks, so the handler has to check
  // `available` itself.
  return (
    <button type="button" className="av-viewer__tool" aria-label={label} title={label} aria-disabled={!available} onClick={() => available && onClick()}>
      {icon && <Icon name={icon} />}
      {children}
    </button>
  );
}

interface DialogProps {
  items: ViewerItem[];
  start: number;
  copy: ViewerCopy;
  host?: ViewerHost;
  onClose(): void;
}

export function ImageViewerDialog({ items, start, copy, host, onClose }: DialogProps) {
  const closeButton = useRef<HTMLButtonElement>(null);
  const dialog = useModal(closeButton);
  const stage = useRef<HTMLDivElement>(null);
  const strip = useRef<HTMLDivElement>(null);
  const [index, setIndex] = useState(start);
  const [view, setView] = useState<View | null>(null);
  // The size is stored with the address it belongs to. After a change of picture the old size no
  // longer matches, so `picture` is null until the new image has loaded, and the old dimensions
  // are not applied to it.
  const [natural, setNatural] = useState<(Size & { address: string }) | null>(null);
  // Holds the address that failed instead of a flag, so the error does not carry over to a picture
  // with another address.
  const [broken, setBroken] = useState<string | null>(null);
  const [announcement, setAnnouncement] = useState('');
  const stageSize = useSize(stage);

  const item = items[index]!;
  const { file } = item;
  const many = items.length > 1;
  const address = useAddress(items, index, host);
  const picture = natural?.address === address ? natural : null;
  const failed = address === '' || (address !== undefined && broken === address);
  const ready = Boolean(address && picture && !failed);
  const frame = frameOf(picture, stageSize);
  const zoom = frame.zoomOf(view);
  const zoomed = ready && frame.isZoomed(view);

  // Closing the element fires its close event, and `onClose` is called from there. It is called
  // directly only when the element is not open or has no `close` method; doing both would tell the
  // owner twice.
  const close = useCallback(() => {
    const element = dialog.current;
    if (element?.open && typeof element.close === 'function') element.close();
    else onClose();
  }, [dialog, onClose]);

  // The next picture starts fitted and without the last one's message. Choosing the picture
  // already shown returns early, so its zoom stays.
  const goTo = (next: number) => {
    if (next === index) return;
    setIndex(next);
    setView(null);
    setAnnouncement('');
  };
  // Wraps round at both ends. Adding the length keeps the remainder from going negative: with 5
  // pictures, back from index 0 gives (0 - 1 + 5) % 5 = 4, and forward from 4 gives 0.
  const step = (by: 1 | -1) => many && goTo((index + by + items.length) % items.length);
  // The factor applies to the zoom on screen, and the frame holds the result within its limits.
  // From a fit of 0.4 one step in gives 0.6; one step out is 0.4 again, which the frame turns back
  // into null.
  const zoomBy = (factor: number) => ready && setView(frame.zoomTo(view, zoom * factor));
  const { dragging, handlers } = useStageGestures({ stage, frame, view, setView, measured: ready, step, close });

  // biome-ignore lint/correctness/useExhaustiveDependencies: the strip follows the picture shown
  useEffect(() => {
    const current = strip.current?.querySelector<HTMLElement>('[aria-current]');
    if (!current || !strip.current) return;
    const box = current.getBoundingClientRect();
    const row = strip.current.getBoundingClientRect();
    // Scrolls by the gap between the two centres: a button centred at 700 in a strip centred at
    // 400 moves it by 300. Setting `scrollLeft` moves the strip alone, where `scrollIntoView`
    // could also move areas around it.
    strip.current.scrollLeft += box.left + box.width / 2 - row.left - row.width / 2;
  }, [index]);

  useEffect(() => {
    if (!announcement) return;
    // A different message clears the old timer and gets its full time. The same text set again
    // while it shows is no change of state, so the time is not extended.
    const timer = setTimeout(() => setAnnouncement(''), ANNOUNCED_MS);
    return () => clearTimeout(timer);
  }, [announcement]);

  // Steps in only at the edges: Tab on the last stop goes to the first, Shift+Tab on the first
  // goes to the last, and between them the browser moves the focus. The stops are read at each
  // press because some tools depend on the picture shown.
  const wrapFocus = (event: KeyboardEvent) => {
    const stops = [...dialog.current!.querySelectorAll<HTMLElement>('button:not(:disabled), a[href], [tabindex]:not([tabindex="-1"])')];
    const edge = event.shiftKey ? stops[0] : stops.at(-1);
    if (document.activeElement !== edge) return;
    event.preventDefault();
    (event.shiftKey ? stops.at(-1) : stops[0])?.focus();
  };

  const onKeyDown = (event: KeyboardEvent) => {
    // In a right-to-left page the next picture lies to the left, so the two arrow keys change
    // places.
    const forward = pageIsRtl() ? 'ArrowLeft' : 'ArrowRight';
    const backward = pageIsRtl() ? 'ArrowRight' : 'ArrowLeft';
    const actions: Record<string, () => void> = {
      Escape: close,
      [forward]: () => step(1),
      [backward]: () => step(-1),
      Home: () => goTo(0),
      End: () => goTo(items.length - 1),
      '+': () => zoomBy(ZOOM_STEP),
      '=': () => zoomBy(ZOOM_STEP),
      '-': () => zoomBy(1 / ZOOM_STEP),
      '0': () => setView(null),
    };
    if (event.key === 'Tab') return wrapFocus(event);
    // With Ctrl, Alt or Meta held the key is left to the browser, so that Ctrl+0 still resets the
    // page's zoom. Shift is let through, because many keyboards need it to type `+`.
    const action = Object.hasOwn(actions, event.key) && !event.metaKey && !event.ctrlKey && !event.altKey ? actions[event.key] : undefined;
    if (!action) return;
    // Keeps the browser from also acting on the key, as with Home and End, and keeps handlers
    // further up from taking it as theirs.
    event.preventDefault();
    event.stopPropagation();
    action();
  };

  // The address is certain here, since the copy tool works only once the picture is ready.
  const copyShown = () =>
    copyImage(address!).then(
      () => setAnnouncement(copy.copied),
      () => setAnnouncement(copy.copyFailed),
    );
  // A failed download changes nothing here: the file dialog or the browser has already told the person.
  const download = () => void Promise.resolve(host?.download ? host.download(file, address!) : downloadImage(file, address!)).catch(() => {});
  // A time without a step is not shown; the title then falls back to the last part of the file's
  // name.
  const stepLine = item.step && (item.at ? `${item.step} · ${item.at}` : item.step);
  // The arrows lie inside the stage. Without stopping these events, a press would begin a drag
  // there and two quick presses would zoom the picture.
  const arrow = (by: 1 | -1, label: string) => (
    <button
      type="button"
      className={`av-viewer__arrow ${by > 0 ? 'is-next' : 'is-previous'}`}
      aria-label={label}
      title={label}
      onPointerDown={(event) => event.stopPropagation()}
      onDoubleClick={(event) => event.stopPropagation()}
      onClick={() => step(by)}
    >
      <Icon name="chev-right" className={by > 0 ? 'av-forward' : 'av-backward'} />
    </button>
  );

  // The image is keyed by its address, so another address gets a fresh element. Once measured, it
  // is drawn at natural size times zoom: 2000 pixels wide at 0.5 takes up 1000. Zooming in ends
  // 0.001 short of the limit, so that a rounding error does not leave the tool available.
  return (
    <dialog
      ref={dialog}
      className="av-viewer"
      data-theme="dark"
      aria-label={copy.dialog}
      onClose={() => dialog.current && !dialog.current.open && onClose()}
      onKeyDown={onKeyDown}
    >
      <header className="av-viewer__bar">
        <p className="av-viewer__title" dir="auto" title={file.name}>
          {many && (
            <span className="av-number">
              {index + 1} / {items.length}
            </span>
          )}
          <span className="av-cut">{stepLine || baseName(file.name)}</span>
        </p>
        <div role="toolbar" aria-label={copy.dialog} className="av-viewer__tools">
          <Tool label={copy.zoomOut} available={zoomed} onClick={() => zoomBy(1 / ZOOM_STEP)}>
            <ZoomOut className="av-icon" strokeWidth={1.75} aria-hidden />
          </Tool>
          <Tool label={copy.zoomIn} available={ready && zoom < frame.largest - 0.001} onClick={() => zoomBy(ZOOM_STEP)}>
            <ZoomIn className="av-icon" strokeWidth={1.75} aria-hidden />
          </Tool>
          <Tool label={zoomed ? copy.fit : copy.actualSize} available={ready} onClick={() => setView(zoomed ? null : frame.zoomTo(view, 1))}>
            {zoomed ? copy.fit : '100%'}
          </Tool>
          <Tool label={copy.copyImage} icon="copy" available={ready} onClick={copyShown} />
          <Tool label={copy.download} icon="download" available={Boolean(address)} onClick={download} />
          {many && host?.downloadAll && (
            <Tool label={copy.downloadAll ?? 'Download all'} icon="download" onClick={() => void host.downloadAll!(items.map((one) => one.file))}>
              {copy.downloadAll ?? 'Download all'}
            </Tool>
          )}
          {isProjectFile(file.url) && host?.reveal && <Tool label={copy.showInFolder} icon="folder" onClick={() => host.reveal!(file)} />}
          {isProjectFile(file.url) && host?.openInPanel && (
            <Tool
              label={copy.openInPanel}
              icon="panel-right"
              onClick={() => {
                // The viewer goes first, so that the panel does not open underneath it.
                close();
                host.openInPanel!(file);
              }}
            />
          )}
          <button ref={closeButton} type="button" className="av-viewer__tool" aria-label={copy.close} title={copy.close} onClick={close}>
            <Icon name="x" />
          </button>
        </div>
      </header>

      <div ref={stage} className={`av-viewer__stage${zoomed ? ' is-zoomed' : ''}${dragging ? ' is-dragging' : ''}`} {...handlers}>
        {address && !failed && (
          <img
            key={address}
            src={address}
            alt={item.caption || baseName(file.name)}
            title={item.title}
            draggable={false}
            className={ready ? 'is-ready' : undefined}
            style={picture ? { width: picture.width * zoom, height: picture.height * zoom, translate: `${view?.x ?? 0}px ${view?.y ?? 0}px` } : undefined}
            onLoad={(event) => setNatural({ address, width: event.currentTarget.naturalWidth, height: event.currentTarget.naturalHeight })}
            onError={() => setBroken(address)}
          />
        )}
        {failed && (
          <p role="alert" className="av-viewer__state">
            {copy.failed}
          </p>
        )}
        {!failed && !ready && (
          <p role="status" className="av-viewer__state">
            {copy.loading}
          </p>
        )}
        {many && arrow(-1, copy.previous)}
        {many && arrow(1, copy.next)}
      </div>

      {item.caption && (
        <p className="av-viewer__caption" dir="auto">
          {item.caption}
        </p>
      )}
      {many && items.some((one) => one.thumb) && (
        <div ref={strip} role="group" aria-label={copy.filmstrip ?? 'All pictures'} className="av-viewer__strip">
          {items.map((one, at) => (
            <button
              key={one.file.id}
              type="button"
              aria-label={copy.position(at + 1, items.length)}
              aria-current={at === index || undefined}
              onClick={() => goTo(at)}
            >
              {one.thumb && <img src={one.thumb} alt="" loading="lazy" draggable={false} />}
            </button>
          ))}
        </div>
      )}
      <p role="status" className={announcement ? 'av-viewer__toast' : 'av-hidden'}>
        {announcement}
      </p>
    </dialog>
  );
}
