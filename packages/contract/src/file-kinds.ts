/** What a file is by the ending of its name. A new kind of file is one row here. */

interface FileKind {
  /** What it is called on the web. */
  type?: string;
  /** How the side panel shows it; what has no view of its own is shown as text, if it is one. */
  view?: 'picture' | 'drawing' | 'video' | 'sound' | 'page' | 'pdf' | 'html' | 'slides' | 'sheet';
  /** How cards name it. */
  label?: 'fileDocument' | 'fileSpreadsheet' | 'filePresentation' | 'fileArchive';
  /** Finished work, which a person opens themselves or sends on; "maybe" for texts, which may be notes on the way as well. */
  result?: 'always' | 'maybe';
  /** Attached, it goes to the agent as it is, without its text beside it. */
  whole?: true;
}

const document = { label: 'fileDocument', result: 'always' } as const;
const sheet = { view: 'sheet', label: 'fileSpreadsheet', result: 'always', whole: true } as const;
const picture = { view: 'picture', result: 'always' } as const;
const video = { view: 'video', result: 'always' } as const;
const sound = { view: 'sound', result: 'always' } as const;
const archive = { label: 'fileArchive' } as const;

const KINDS: Record<string, FileKind> = {
  png: { ...picture, type: 'image/png', whole: true },
  jpg: { ...picture, type: 'image/jpeg', whole: true },
  jpeg: { ...picture, type: 'image/jpeg', whole: true },
  gif: { ...picture, type: 'image/gif', whole: true },
  webp: { ...picture, type: 'image/webp', whole: true },
  avif: { ...picture, type: 'image/avif' },
  bmp: { ...picture, type: 'image/bmp' },
  ico: { view: 'picture', type: 'image/x-icon' },
  svg: { view: 'drawing', type: 'image/svg+xml', result: 'always' },
  mp4: { ...video, type: 'video/mp4' },
  m4v: { ...video, type: 'video/mp4' },
  mov: { ...video, type: 'video/quicktime' },
  webm: { ...video, type: 'video/webm' },
  mkv: { ...video, type: 'video/x-matroska' },
  ogv: { ...video, type: 'video/ogg' },
  mp3: { ...sound, type: 'audio/mpeg' },
  wav: { ...sound, type: 'audio/wav' },
  m4a: { ...sound, type: 'audio/mp4' },
  ogg: { ...sound, type: 'audio/ogg' },
  flac: { ...sound, type: 'audio/flac' },
  aac: { ...sound, type: 'audio/aac' },
  html: { ...document, view: 'page', type: 'text/html' },
  htm: { ...document, view: 'page', type: 'text/html' },
  pdf: { ...document, view: 'pdf', type: 'application/pdf' },
  docx: { ...document, view: 'html' },
  doc: { ...document, view: 'html' },
  odt: document,
  epub: document,
  rtf: { label: 'fileDocument' },
  ics: { result: 'always' },
  md: { label: 'fileDocument', result: 'maybe' },
  txt: { label: 'fileDocument', result: 'maybe', type: 'text/plain' },
  xlsx: sheet,
  xlsm: sheet,
  xls: sheet,
  ods: sheet,
  csv: { ...sheet, result: 'maybe' },
  tsv: { view: 'sheet', label: 'fileSpreadsheet', whole: true },
  pptx: { view: 'slides', label: 'filePresentation', result: 'always', whole: true },
  ppt: { label: 'filePresentation', result: 'always' },
  odp: { label: 'filePresentation', result: 'always' },
  key: { label: 'filePresentation' },
  zip: { ...archive, result: 'always', whole: true },
  rar: archive,
  '7z': archive,
  tar: archive,
  gz: archive,
  css: { type: 'text/css' },
  js: { type: 'text/javascript' },
  mjs: { type: 'text/javascript' },
  json: { type: 'application/json' },
  map: { type: 'application/json' },
  xml: { type: 'application/xml' },
  webmanifest: { type: 'application/manifest+json' },
  woff: { type: 'font/woff' },
  woff2: { type: 'font/woff2' },
  ttf: { type: 'font/ttf' },
  otf: { type: 'font/otf' },
  wasm: { type: 'application/wasm' },
};

const endings = (test: (kind: FileKind) => unknown): string[] => Object.keys(KINDS).filter((ending) => test(KINDS[ending]!));

/** Made of pixels; a drawing is text as well, and may hold a program. */
export const PICTURES = endings(({ view }) => view === 'picture');
export const DRAWINGS = endings(({ view }) => view === 'drawing');
export const VIDEOS = endings(({ view }) => view === 'video');
export const SOUNDS = endings(({ view }) => view === 'sound');
/** Finished work. */
export const DELIVERIES = endings(({ result }) => result === 'always');
/** Texts as well, which may be results or notes on the way. */
export const RESULTS = endings(({ result }) => result);

/** What is known of a file by its name; nothing of a kind that has no row. */
export function kindOfFile(name: string): FileKind {
  const ending = /\.([^./\\]+)$/.exec(name)?.[1]?.toLowerCase() ?? '';
  return Object.hasOwn(KINDS, ending) ? KINDS[ending]! : {};
}

/** For a regular expression: "png|jpg". */
export const anyOf = (...kinds: readonly string[][]): string => kinds.flat().join('|');

/** Matches names of files of these kinds. */
export const endsIn = (...kinds: readonly string[][]): RegExp => new RegExp(`\\.(?:${anyOf(...kinds)})$`, 'i');

/** The media type of a file, as a server names it; undefined for a kind that isn't known. */
export const mediaTypeOf = (name: string): string | undefined => kindOfFile(name).type;

/** The same for a page's own requests: texts are read as UTF-8. */
export function servedTypeOf(name: string): string | undefined {
  const type = mediaTypeOf(name);
  return type && /^text\/|^application\/json/.test(type) ? `${type}; charset=utf-8` : type;
}
