/** What a file is, as cards and tiles name it. */
import { kindOfFile } from '@agent-vantle/contract/file-kinds';
import type { UiFile } from '../rows';
import type { UiStrings } from '../strings';
import type { ViewerItem } from '../viewer/context';

/** The name without its folders. */
export const baseName = (path: string): string => path.split(/[\\/]/).at(-1)!;

/**
 * Takes what follows the last dot, so 'a.tar.GZ' gives 'gz'. Without a dot, lastIndexOf returns -1
 * and the slice starts at 0, so 'Makefile' gives 'makefile', not an empty string.
 */
export const extensionOf = (name: string): string => name.slice(name.lastIndexOf('.') + 1).toLowerCase();

type Kind = Pick<UiFile, 'name' | 'kind' | 'mediaType'>;

export const isImageFile = ({ name, kind, mediaType }: Kind): boolean =>
  kind === 'image' || Boolean(mediaType?.startsWith('image/')) || ['picture', 'drawing'].includes(kindOfFile(name).view ?? '');

/** Videos often come as signed addresses, so a query after the name doesn't count. */
export const isVideoFile = ({ name, kind, mediaType }: Kind): boolean =>
  kind === 'video' || Boolean(mediaType?.startsWith('video/')) || kindOfFile(name.split('?')[0]!).view === 'video';

/**
 * Works on name, kind and media type alone, so it can be asked before any address for the file is
 * known.
 */
export const isMediaFile = (file: Kind): boolean => isImageFile(file) || isVideoFile(file);

/**
 * Asks for video before image, so a file that passes both tests is labelled a video. What is
 * neither takes the label of its name's kind, or fileOther when that kind has none.
 */
export function fileKindLabel(file: Kind, strings: UiStrings): string {
  if (isVideoFile(file)) return strings.fileVideo;
  if (isImageFile(file)) return strings.fileImage;
  return strings[kindOfFile(file.name).label ?? 'fileOther'];
}

const KIB = 1024;
const tenths = (value: number) => Math.round(value * 10) / 10;

/**
 * Picks the unit first and rounds to tenths after: 1536 bytes give '1.5 KB', 1572864 give '1.5
 * MB'. An unknown, negative or non-finite size gives an empty string.
 */
export function formatSize(bytes: number | null | undefined): string {
  if (typeof bytes !== 'number' || !Number.isFinite(bytes) || bytes < 0) return '';
  if (bytes < KIB) return `${bytes} B`;
  return bytes < KIB * KIB ? `${tenths(bytes / KIB)} KB` : `${tenths(bytes / KIB / KIB)} MB`;
}

export type FileHref = (file: UiFile) => string;

export const viewerImage = (file: UiFile, fileHref: FileHref): ViewerItem => ({
  file,
  src: fileHref(file),
  ...(file.caption ? { caption: file.caption } : {}),
});
