/** What a file is, as cards and tiles name it. */
import { DRAWINGS, PICTURES, VIDEOS } from '@agent-vantle/contract/file-kinds';
import type { UiFile } from '../rows';
import type { UiStrings } from '../strings';
import type { ViewerItem } from '../viewer/context';

/** The name without its folders. */
export const baseName = (path: string): string => path.split(/[\\/]/).at(-1)!;

export const extensionOf = (name: string): string => name.slice(name.lastIndexOf('.') + 1).toLowerCase();

const IMAGE_ENDINGS = new Set([...PICTURES, ...DRAWINGS]);
const VIDEO_ENDINGS = new Set(VIDEOS);

type Kind = Pick<UiFile, 'name' | 'kind' | 'mediaType'>;

export const isImageFile = ({ name, kind, mediaType }: Kind): boolean =>
  kind === 'image' || Boolean(mediaType?.startsWith('image/')) || IMAGE_ENDINGS.has(extensionOf(name));

/** Videos often come as signed addresses, so a query after the name doesn't count. */
export const isVideoFile = ({ name, kind, mediaType }: Kind): boolean =>
  kind === 'video' || Boolean(mediaType?.startsWith('video/')) || VIDEO_ENDINGS.has(extensionOf(name.split('?')[0]!));

export const isMediaFile = (file: Kind): boolean => isImageFile(file) || isVideoFile(file);

const KINDS: [extensions: string, label: 'fileDocument' | 'fileSpreadsheet' | 'filePresentation' | 'fileArchive'][] = [
  ['docx doc pdf md txt rtf odt html htm', 'fileDocument'],
  ['xlsx xls xlsm csv tsv ods', 'fileSpreadsheet'],
  ['pptx ppt key odp', 'filePresentation'],
  ['zip rar 7z tar gz', 'fileArchive'],
];
const LABEL_OF = new Map(KINDS.flatMap(([extensions, label]) => extensions.split(' ').map((extension) => [extension, label] as const)));

export function fileKindLabel(file: Kind, strings: UiStrings): string {
  if (isVideoFile(file)) return strings.fileVideo;
  if (isImageFile(file)) return strings.fileImage;
  return strings[LABEL_OF.get(extensionOf(file.name)) ?? 'fileOther'];
}

const KIB = 1024;
const tenths = (value: number) => Math.round(value * 10) / 10;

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
