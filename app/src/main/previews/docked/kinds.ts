/** What kind of preview a file or address gets. */

import { extname } from 'node:path';
import { PICTURES, SOUNDS, VIDEOS } from '@agent-vantle/contract/file-kinds';

const group = (kind: string, extensions: string | string[]) =>
  (typeof extensions === 'string' ? extensions.split(' ') : extensions).map((extension) => [`.${extension}`, kind] as const);

const KINDS = new Map<string, string>([
  ...group('text', 'txt log json yaml yml toml ini env csv js mjs cjs ts tsx jsx css scss py rb go rs java c h cpp cs php sh ps1 sql xml svg'),
  ...group('text', 'gitignore dockerfile'),
  ...group('audio', SOUNDS),
  ...group('video', VIDEOS),
  ...group('image', PICTURES),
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
