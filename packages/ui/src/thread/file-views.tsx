/** What the agent made, as the person finds it in the conversation: cards, pictures and small tiles. */
import { legible } from '@agent-vantle/contract';
import { type ReactNode, useState } from 'react';
import { shortenMiddle } from '../assistant/short-text';
import { Icon } from '../icon';
import type { UiFile } from '../rows';
import { useUiStrings } from '../strings';
import { useImageViewer } from '../viewer/context';
import { baseName, extensionOf, type FileHref, fileKindLabel, formatSize, isImageFile, isVideoFile, viewerImage } from './files';

/** How the thread reaches files. Every view takes what it needs of this. */
export interface FileHandlers {
  fileHref: FileHref;
  onOpenFile?: (file: UiFile) => void;
  /** Further controls at a file card's end. */
  fileActions?: (file: UiFile) => ReactNode;
  /** Draws a video as a player. */
  videoCard?: (file: UiFile) => ReactNode;
  /** Which of these names are files. An answer may also name what is only an idea, or was on another computer. */
  filesThere?: (names: string[]) => Promise<string[]>;
  /** Saves the file itself. The address that `fileHref` gives may be a small picture of it. */
  onDownload?: (file: UiFile) => void;
}

interface FileCardProps {
  file: UiFile;
  /** Address of the file itself, for saving it straight from the page. */
  href?: string;
  onOpen?(file: UiFile): void;
  actions?(file: UiFile): ReactNode;
}

export function FileCard({ file, href, onOpen, actions }: FileCardProps) {
  const strings = useUiStrings();
  const badge = extensionOf(baseName(file.name)).slice(0, 4).toUpperCase();
  return (
    <div className="av-file">
      <button type="button" className="av-file__open" aria-label={strings.preview(file.name)} disabled={!onOpen} onClick={() => onOpen?.(file)}>
        <span className="av-file__icon" aria-hidden>
          <Icon name="file" />
          <span>{badge}</span>
        </span>
        <span className="av-grow">
          <b className="av-cut" title={file.name}>
            <bdi>{legible(baseName(file.name))}</bdi>
          </b>
          <small>{[file.folder, fileKindLabel(file, strings), badge, formatSize(file.size)].filter(Boolean).join(' · ')}</small>
        </span>
      </button>
      {href && (
        <a href={href} download={baseName(file.name)} className="av-iconbtn" aria-label={strings.download(file.name)} title={strings.download(file.name)}>
          <Icon name="download" />
        </a>
      )}
      {actions?.(file)}
    </div>
  );
}

interface GeneratedImageProps {
  file: UiFile;
  href: string;
  onOpen?(): void;
  onDownload?(file: UiFile): void;
}

/** A picture in its frame. A local one is saved through the application: its address here is only a small copy. */
export function GeneratedImage({ file, href, onOpen, onDownload }: GeneratedImageProps) {
  const strings = useUiStrings();
  const name = baseName(file.name);
  const download = (
    <>
      <Icon name="download" />
      {strings.downloadLabel}
    </>
  );
  return (
    <figure className="av-picture">
      <button type="button" className="av-picture__frame" aria-label={strings.viewImage(name)} disabled={!onOpen} onClick={onOpen}>
        {href && <img src={href} alt={file.name} loading="lazy" />}
      </button>
      <figcaption>
        <span className="av-cut av-grow" title={file.name}>
          <bdi>{name}</bdi>
        </span>
        {file.url && href ? (
          <a href={href} download={name} className="av-textbtn av-row">
            {download}
          </a>
        ) : (
          onDownload && (
            <button type="button" className="av-textbtn av-row" onClick={() => onDownload(file)}>
              {download}
            </button>
          )
        )}
      </figcaption>
    </figure>
  );
}

export function MediaTile({ file, href, onOpen }: { file: UiFile; href: string; onOpen(): void }) {
  const strings = useUiStrings();
  const isVideo = isVideoFile(file);
  const [wide, setWide] = useState(isVideo);
  const name = baseName(file.name);
  return (
    <li>
      <button
        type="button"
        className={wide ? 'av-tile is-wide' : 'av-tile'}
        title={name}
        aria-label={isVideo ? strings.playVideo(name) : strings.viewImage(name)}
        onClick={onOpen}
      >
        {href && (!isVideo || href.startsWith('data:image/')) && (
          <img src={href} alt="" loading="lazy" onLoad={({ currentTarget: { naturalWidth, naturalHeight } }) => setWide(naturalWidth > naturalHeight)} />
        )}
        {isVideo && <Icon name="play" />}
        <span className="av-tile__name" dir="ltr">
          {shortenMiddle(name, 16)}
        </span>
        <span className="av-tile__badge">{extensionOf(name.split('?')[0]!).toUpperCase()}</span>
      </button>
    </li>
  );
}

const MOST_TILES = 12;

/** Several pictures and videos of one turn. */
export function MediaRow({ files, fileHref, onOpenFile }: { files: UiFile[] } & Pick<FileHandlers, 'fileHref' | 'onOpenFile'>) {
  const strings = useUiStrings();
  const openViewer = useImageViewer();
  const [expanded, setExpanded] = useState(false);
  const shown = expanded || files.length <= MOST_TILES ? files : files.slice(0, MOST_TILES - 1);
  const pictures = files.filter((file) => !isVideoFile(file));

  const open = (file: UiFile) => {
    if (!openViewer || isVideoFile(file)) return onOpenFile?.(file);
    openViewer(
      pictures.map((picture) => viewerImage(picture, fileHref)),
      pictures.indexOf(file),
    );
  };
  return (
    <ul className="av-tiles">
      {shown.map((file) => (
        <MediaTile key={file.id} file={file} href={fileHref(file)} onOpen={() => open(file)} />
      ))}
      {shown.length < files.length && (
        <li>
          <button type="button" className="av-tile is-wide is-more" aria-expanded={false} onClick={() => setExpanded(true)}>
            {strings.moreTiles(files.length - shown.length)}
          </button>
        </li>
      )}
    </ul>
  );
}

/** The files of one step, each as what it is. */
export function StepFiles({ files, fileHref, onOpenFile, fileActions, videoCard, onDownload }: { files: UiFile[] } & FileHandlers) {
  const openViewer = useImageViewer();
  const pictures = files.filter((file) => isImageFile(file) && !isVideoFile(file));
  const openPicture = (file: UiFile) => {
    if (!openViewer) return onOpenFile?.(file);
    openViewer(
      pictures.map((picture) => viewerImage(picture, fileHref)),
      pictures.indexOf(file),
    );
  };
  return files.map((file) => {
    if (videoCard && isVideoFile(file)) return <div key={file.id}>{videoCard(file)}</div>;
    if (!pictures.includes(file)) return <FileCard key={file.id} file={file} onOpen={onOpenFile} actions={fileActions} />;
    const opens = openViewer || onOpenFile;
    return <GeneratedImage key={file.id} file={file} href={fileHref(file)} onOpen={opens ? () => openPicture(file) : undefined} onDownload={onDownload} />;
  });
}
