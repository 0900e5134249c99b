/** What kind of preview a file or address gets. */
import { extname } from 'node:path';

const group = (kind: string, extensions: string) => extensions.split(' ').map((extension) => [`.${extension}`, kind] as const);

const KINDS = new Map<string, string>([
  ...group('text', 'txt log json yaml yml toml ini env csv js mjs cjs ts tsx jsx css scss py rb go rs java c h cpp cs php sh ps1 sql xml svg'),
  ...group('text', 'gitignore dockerfile'),
  ...group('audio', 'mp3 wav m4a ogg flac aac'),
  ...group('video', 'mp4 webm mov m4v ogv mkv'),
  ...group('image', 'png jpg jpeg gif webp bmp ico avif'),
  ...group('presentation', 'pptx'),
  ...group('docx', 'docx doc'),
  ...group('html', 'html htm'),
  ...group('pdf', 'pdf'),
  ...group('markdown', 'md markdown'),
]);

/** A page of a server on this computer, without a name and password in its address. */
export function isLocalWebUrl(address: string): boolean {
  if (!URL.canParse(address)) return false;
  const { protocol, hostname, username, password } = new URL(address);
  return protocol === 'http:' && !username && !password && ['localhost', '127.0.0.1', '[::1]'].includes(hostname);
}

export function classify(target: string): string {
  if (/^http:/i.test(target)) return isLocalWebUrl(target) ? 'html' : 'unsupported';
  return KINDS.get(extname(target).toLowerCase()) ?? 'unsupported';
}
