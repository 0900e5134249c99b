/** A video in the conversation, with a larger player of its own. */
import { type ReactNode, useEffect, useRef, useState } from 'react';
import { IconButton } from '../icon-button';
import { baseName } from '../thread/files';
import { VideoViewer } from './video-viewer';

/**
 * Reloads after the first failure. The fourth error for one src makes the card show the failed
 * state, after three waits of 3 seconds.
 */
const RETRIES = 3;
const RETRY_MS = 3000;
const SPEEDS = [0.5, 1, 1.25, 1.5, 2];

export interface VideoTexts {
  player: string;
  expand: string;
  close: string;
  loading: string;
  failed: string;
  speed: string;
}

interface VideoCardProps {
  /** Where the video streams from; "" until that is known. */
  src: string;
  poster?: string;
  name: string;
  texts: VideoTexts;
  actions?: ReactNode;
  failed?: boolean;
  sizeText?: string;
}

/**
 * Rounds before it splits, so 59.6 becomes 1:00 and not 0:60. Hours appear only when there are
 * some: 3725 gives 1:02:05 and 65 gives 1:05.
 */
export function videoTime(seconds: number): string {
  const total = Math.round(seconds);
  const two = (value: number) => String(value).padStart(2, '0');
  const [hours, minutes] = [Math.floor(total / 3600), Math.floor(total / 60) % 60];
  return hours > 0 ? `${hours}:${two(minutes)}:${two(total % 60)}` : `${minutes}:${two(total % 60)}`;
}

/**
 * Drops everything from the first question mark, then takes the base name; if that is empty, the
 * rest of the path stands.
 */
function shownName(name: string): string {
  const path = name.split('?')[0]!;
  return baseName(path) || path;
}

export function VideoCard({ src, poster, name, texts, actions, failed = false, sizeText }: VideoCardProps) {
  const video = useRef<HTMLVideoElement>(null);
  const [duration, setDuration] = useState(0);
  const [speed, setSpeed] = useState(1);
  const [errors, setErrors] = useState(0);
  // The second at which the viewer starts, or null while it is closed. Zero is a valid start, so
  // test against null and not for truth.
  const [largeFrom, setLargeFrom] = useState<number | null>(null);
  const expand = useRef<HTMLButtonElement>(null);

  // biome-ignore lint/correctness/useExhaustiveDependencies: another video has its own errors and length
  useEffect(() => {
    setErrors(0);
    setDuration(0);
  }, [src]);
  useEffect(() => {
    // Each error raises the count, which runs this effect again and plans one more load. Past the
    // limit nothing is planned, and the video element gives way to the alert.
    if (errors === 0 || errors > RETRIES) return;
    const timer = setTimeout(() => video.current?.load(), RETRY_MS);
    // A new error, a reset of the count or unmounting cancels the waiting reload.
    return () => clearTimeout(timer);
  }, [errors]);

  const isBroken = failed || errors > RETRIES;
  const title = shownName(name);
  const about = [duration > 0 && videoTime(duration), sizeText].filter(Boolean).join(' · ');

  return (
    <figure className="av-video">
      <div className="av-video__frame">
        {isBroken ? (
          <div role="alert" className="av-video__state">
            {poster && <img src={poster} alt="" />}
            <span>{texts.failed}</span>
          </div>
        ) : src ? (
          // biome-ignore lint/a11y/useMediaCaption: the agent's videos carry their own
          <video
            ref={video}
            src={src}
            poster={poster || undefined}
            controls
            playsInline
            preload="metadata"
            aria-label={title}
            onLoadedMetadata={({ currentTarget }) => {
              // A live stream reports an infinite duration; 0 keeps the time out of the caption.
              setDuration(Number.isFinite(currentTarget.duration) ? currentTarget.duration : 0);
              // Loading puts the playback rate back to its default, so the chosen speed is set
              // again after every load, retries included.
              currentTarget.playbackRate = speed;
            }}
            onError={() => setErrors((count) => count + 1)}
          />
        ) : (
          <p role="status" className="av-video__state">
            {texts.loading}
          </p>
        )}
      </div>
      <figcaption className="av-video__bar">
        <span className="av-grow">
          <b className="av-cut" title={name}>
            <bdi>{title}</bdi>
          </b>
          {about && <small className="av-number av-ltr">{about}</small>}
        </span>
        {src && !isBroken && (
          <select
            className="av-video__speed"
            aria-label={texts.speed}
            title={texts.speed}
            value={speed}
            onChange={({ target }) => {
              setSpeed(Number(target.value));
              // The rate is a property of the element and not a React attribute, so a running
              // video is changed through the ref.
              if (video.current) video.current.playbackRate = Number(target.value);
            }}
          >
            {SPEEDS.map((value) => (
              <option key={value} value={value}>{`${value}x`}</option>
            ))}
          </select>
        )}
        <IconButton
          ref={expand}
          icon="expand"
          label={texts.expand}
          disabled={!src || isBroken}
          onClick={() => {
            const { current: player } = video;
            // Paused first, so that the card and the viewer do not sound together. The viewer then
            // starts from the card's position.
            player?.pause();
            setLargeFrom(player?.currentTime ?? 0);
          }}
        />
        {actions}
      </figcaption>
      {largeFrom !== null && (
        <VideoViewer
          src={src}
          poster={poster}
          title={title}
          texts={texts}
          actions={actions}
          start={largeFrom}
          onClose={() => {
            setLargeFrom(null);
            // Waits a frame, so that the viewer is gone before the focus returns to the button
            // that opened it.
            requestAnimationFrame(() => expand.current?.focus({ preventScroll: true }));
          }}
        />
      )}
    </figure>
  );
}
