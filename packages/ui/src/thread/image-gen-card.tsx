/** Pictures that are being made: their frames, how long it takes, and then the pictures themselves. */
import { type ReactNode, useState } from 'react';
import { Icon } from '../icon';
import { prefersReducedMotion } from '../motion';
import type { ImageFrame, RowStatus, ToolRow } from '../rows';
import { type UiStrings, useUiStrings } from '../strings';
import { useImageViewer } from '../viewer/context';
import { useNow } from './clock';
import { DustCanvas } from './dust-canvas';
import type { FileHandlers } from './file-views';
import { baseName, isImageFile, viewerImage } from './files';

/**
 * Floor for the estimate, so that a missing, zero or negative one still yields a valid wait.
 */
const LEAST_WAIT_MS = 1000;
const LONGER_AFTER_MS = 15_000;
const MOST_FRAMES = 4;

export type EtaPhase = { phase: 'countdown'; seconds: number } | { phase: 'almost' } | { phase: 'longer' };

/**
 * Rounds the rest up to whole seconds and stops counting at 1: 18 s into 20 s gives 2, while 19 s
 * gives 'almost', so "about 1 second" is never shown.
 */
export function etaPhase(waitedMs: number, etaMs: number): EtaPhase {
  const seconds = Math.ceil((etaMs - waitedMs) / 1000);
  if (seconds > 1) return { phase: 'countdown', seconds };
  // 'longer' begins at the later of twice the estimate and the estimate plus 15 s. An estimate of
  // 5 s turns at 20 s, since doubling alone would give 10 s; one of 20 s turns at 40 s.
  return { phase: waitedMs < Math.max(etaMs * 2, etaMs + LONGER_AFTER_MS) ? 'almost' : 'longer' };
}

/** Width and height of a frame; square for what no picture would be. */
export function parseAspect(text: string): [width: number, height: number] {
  // Text that doesn't match leaves both numbers undefined, and a zero is falsy, so either falls to
  // the square. Neither side may be more than four times the other: '21:9' passes, '1:5' becomes
  // 1:1.
  const [, width, height] = text.match(/^(\d{1,2}):(\d{1,2})$/)?.map(Number) ?? [];
  return width && height && width <= height * 4 && height <= width * 4 ? [width, height] : [1, 1];
}

/**
 * The keys almost and longer must stay equal to the phase names of EtaPhase, because the card
 * looks the words up by phase.
 */
const imageGenCopy = (strings: UiStrings) => ({
  generating: (n: number) => (n === 1 ? strings.generatingImage : strings.generatingImages(n)),
  about: strings.aboutSeconds,
  almost: strings.almostThere,
  longer: strings.takingLonger,
  failed: strings.imageFailed,
  failedMany: strings.imagesFailed,
  ready: (n: number) => (n === 1 ? strings.imageReady : strings.imagesReady(n)),
  retry: strings.retry,
  pause: strings.pauseAnimation,
  play: strings.playAnimation,
  open: strings.viewImage,
});

interface Picture {
  /**
   * Must be unique within the card: loaded pictures are remembered by id, so two with the same id
   * would count as shown together.
   */
  id: string;
  name: string;
  /** Empty while it can't be shown yet. */
  src: string;
}

interface ImageGenCardProps {
  hint: ImageFrame;
  status: RowStatus;
  files: Picture[];
  copy: ReturnType<typeof imageGenCopy>;
  onOpen?: (index: number) => void;
  onRetry?: () => void;
  /** Shown once every picture is. */
  actions?: ReactNode;
}

/**
 * Brings the hinted count into 1 to 4: 9 gives 4, 2.6 gives 3, and 0 or NaN gives 1.
 */
const frameCount = ({ count }: ImageFrame) => Math.min(MOST_FRAMES, Math.max(1, Math.round(count) || 1));

export function ImageGenCard({ hint, status, files, copy, onOpen, onRetry, actions }: ImageGenCardProps) {
  // The initialiser runs only on the first render, so the wait is measured from when the card
  // appeared, and a card that is mounted again starts counting anew.
  const [startedAt] = useState(Date.now);
  const [paused, setPaused] = useState(false);
  const [loaded, setLoaded] = useState<ReadonlySet<string>>(new Set());
  const [calm] = useState(prefersReducedMotion);
  // A step that ended well still counts as active while one of its pictures has no address, which
  // keeps the clock and the countdown going until all have one.
  const active = status === 'running' || (status === 'ok' && files.some(({ src }) => !src));
  const now = useNow(active);

  // Once there are files their number replaces the hint, without the cap of four: a hint of 9 that
  // ends in two pictures draws two frames.
  const frames = status === 'ok' && files.length > 0 ? files.length : frameCount(hint);
  // These returns have to stay below the hooks, which React needs to be called in the same order
  // on each render.
  if (status === 'ok' && files.length === 0) return null;
  if (status === 'error') {
    return (
      <div role="alert" className="av-failure">
        <Icon name="alert" />
        <span>{frames > 1 ? copy.failedMany(frames) : copy.failed}</span>
        {onRetry && (
          <button type="button" className="av-btn is-small" onClick={onRetry}>
            {copy.retry}
          </button>
        )}
      </div>
    );
  }

  const [width, height] = parseAspect(hint.aspect);
  const etaMs = Math.max(LEAST_WAIT_MS, hint.etaMs || 0);
  const wait = etaPhase(now - startedAt, etaMs);
  // The estimate is about.seconds only during the countdown; the other phases carry no number, so
  // their name picks the text directly.
  const words = wait.phase === 'countdown' ? copy.about(wait.seconds) : copy[wait.phase];
  // Said once for each phase, not every second.
  const spokenWords = wait.phase === 'countdown' ? copy.about(Math.max(2, Math.ceil(etaMs / 1000))) : words;
  // An address alone isn't enough: the image must also have fired its load event, so the actions
  // don't appear beside empty frames.
  const allShown = files.every(({ id, src }) => src && loaded.has(id));

  return (
    <figure className="av-making">
      <div className={frames > 1 ? 'av-making__grid is-paired' : 'av-making__grid'}>
        {Array.from({ length: frames }, (_, index) => {
          const picture = files[index];
          // The dust is told it is done only when the picture has loaded, so it covers the frame
          // while the image is still being fetched.
          const isShown = Boolean(picture?.src) && loaded.has(picture!.id);
          return (
            <div key={`${index}`} className={isShown ? 'av-making__frame is-shown' : 'av-making__frame'} style={{ aspectRatio: `${width} / ${height}` }}>
              <DustCanvas seed={index} paused={paused} done={isShown} />
              {picture?.src && (
                <button type="button" aria-label={copy.open(picture.name)} disabled={!onOpen} onClick={() => onOpen?.(index)}>
                  <img src={picture.src} alt={picture.name} onLoad={() => setLoaded((known) => new Set(known).add(picture.id))} />
                </button>
              )}
            </div>
          );
        })}
      </div>
      <figcaption>
        {active && (
          <span aria-hidden>
            {copy.generating(frames)} · <span className="av-number">{words}</span>
          </span>
        )}
        {active && !calm && (
          <button
            type="button"
            className="av-iconbtn is-small"
            aria-label={paused ? copy.play : copy.pause}
            title={paused ? copy.play : copy.pause}
            onClick={() => setPaused(!paused)}
          >
            {paused ? <Icon name="play" /> : <span className="av-bars" />}
          </button>
        )}
        {!active && allShown && actions}
        <span role="status" className="av-hidden">
          {active ? `${copy.generating(frames)}. ${spokenWords}` : copy.ready(frames)}
        </span>
      </figcaption>
    </figure>
  );
}

interface ImageGenRowProps extends Pick<FileHandlers, 'fileHref' | 'onOpenFile'> {
  row: ToolRow;
  onRetry?: () => void;
}

/** The card of a step that makes pictures. */
export function ImageGenRow({ row, fileHref, onOpenFile, onRetry }: ImageGenRowProps) {
  const strings = useUiStrings();
  const openViewer = useImageViewer();
  // The card gets its files from this same filtered list, in the same order, so the index it
  // passes to open fits here. Filtering again elsewhere would open the wrong picture.
  const pictures = row.files.filter(isImageFile);
  // Prefers the viewer, which gets the whole set and the place to start; without one, the single
  // file goes to onOpenFile. With neither, the card gets no onOpen and its picture buttons are
  // disabled.
  const open = (index: number) => {
    if (!openViewer) return onOpenFile?.(pictures[index]!);
    openViewer(
      pictures.map((picture) => viewerImage(picture, fileHref)),
      index,
    );
  };
  const { link } = row;
  return (
    <ImageGenCard
      hint={row.image!}
      status={row.status}
      files={pictures.map((file) => ({ id: file.id, name: baseName(file.name), src: fileHref(file) }))}
      copy={imageGenCopy(strings)}
      onOpen={openViewer || onOpenFile ? open : undefined}
      onRetry={onRetry}
      actions={
        link &&
        /^https:\/\//i.test(link.href) && (
          <a href={link.href} target="_blank" rel="noopener noreferrer">
            {link.label}
          </a>
        )
      }
    />
  );
}
