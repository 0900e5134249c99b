/** What a file is by the ending of its name, and what it is called on the web. A new kind of file is added here alone. */
const group = <const Type extends Record<string, string>>(types: Type) => types;

const PICTURE_TYPES = group({
  png: 'image/png',
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  gif: 'image/gif',
  webp: 'image/webp',
  avif: 'image/avif',
  bmp: 'image/bmp',
  ico: 'image/x-icon',
});
const VIDEO_TYPES = group({
  mp4: 'video/mp4',
  m4v: 'video/mp4',
  mov: 'video/quicktime',
  webm: 'video/webm',
  mkv: 'video/x-matroska',
  ogv: 'video/ogg',
});
const SOUND_TYPES = group({ mp3: 'audio/mpeg', wav: 'audio/wav', m4a: 'audio/mp4', ogg: 'audio/ogg', flac: 'audio/flac', aac: 'audio/aac' });

/** Made of pixels; a drawing is text as well, and may hold a program. */
export const PICTURES = Object.keys(PICTURE_TYPES);
export const DRAWINGS = ['svg'];
export const VIDEOS = Object.keys(VIDEO_TYPES);
export const SOUNDS = Object.keys(SOUND_TYPES);
const PAGES = ['html', 'htm'];
const OFFICE = ['docx', 'doc', 'xlsx', 'xls', 'xlsm', 'pptx', 'ppt', 'odt', 'ods', 'odp'];
const TEXTS = ['md', 'txt', 'csv'];

/** Finished work, which a person opens themselves or sends on. */
export const DELIVERIES = [...PICTURES.filter((one) => one !== 'ico'), ...DRAWINGS, ...VIDEOS, ...SOUNDS, ...PAGES, ...OFFICE, 'pdf', 'zip'];
/** Texts as well, which may be results or notes on the way. */
export const RESULTS = [...DELIVERIES, ...TEXTS];

const WEB_TYPES: Record<string, string> = {
  ...PICTURE_TYPES,
  ...VIDEO_TYPES,
  ...SOUND_TYPES,
  svg: 'image/svg+xml',
  html: 'text/html',
  htm: 'text/html',
  css: 'text/css',
  js: 'text/javascript',
  mjs: 'text/javascript',
  json: 'application/json',
  map: 'application/json',
  txt: 'text/plain',
  xml: 'application/xml',
  webmanifest: 'application/manifest+json',
  woff: 'font/woff',
  woff2: 'font/woff2',
  ttf: 'font/ttf',
  otf: 'font/otf',
  pdf: 'application/pdf',
  wasm: 'application/wasm',
};

/** For a regular expression: "png|jpg". */
export const anyOf = (...kinds: readonly string[][]): string => kinds.flat().join('|');

/** Matches names of files of these kinds. */
export const endsIn = (...kinds: readonly string[][]): RegExp => new RegExp(`\\.(?:${anyOf(...kinds)})$`, 'i');

/** The media type of a file, as a server names it; undefined for a kind that isn't known. */
export function mediaTypeOf(name: string): string | undefined {
  const ending = /\.([^./\\]+)$/.exec(name)?.[1]?.toLowerCase() ?? '';
  return Object.hasOwn(WEB_TYPES, ending) ? WEB_TYPES[ending] : undefined;
}

/** The same for a page's own requests: texts are read as UTF-8. */
export function servedTypeOf(name: string): string | undefined {
  const type = mediaTypeOf(name);
  return type && /^text\/|^application\/json/.test(type) ? `${type}; charset=utf-8` : type;
}
