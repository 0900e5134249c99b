/** What kind of preview a file or address gets. */

import { extname } from 'node:path';
import { kindOfFile } from '@agent-vantle/contract/file-kinds';

const VIEWS = {
  picture: 'image',
  drawing: 'text',
  video: 'video',
  sound: 'audio',
  page: 'html',
  pdf: 'pdf',
  html: 'docx',
  slides: 'presentation',
  sheet: null,
};
/** Read as text, besides tables with commas. */
const TEXTS = new Set(
  'txt log json yaml yml toml ini env csv js mjs cjs ts tsx jsx css scss py rb go rs java c h cpp cs php sh ps1 sql xml gitignore dockerfile'.split(' '),
);

/** A page of a server on this computer, without a name and password in its address. */
export function isLocalWebUrl(address: string): boolean {
  if (!URL.canParse(address)) return false;
  const { protocol, hostname, username, password } = new URL(address);
  return protocol === 'http:' && !username && !password && ['localhost', '127.0.0.1', '[::1]'].includes(hostname);
}

export function classify(target: string): string {
  if (/^http:/i.test(target)) return isLocalWebUrl(target) ? 'html' : 'unsupported';
  const ending = extname(target).slice(1).toLowerCase();
  if (TEXTS.has(ending)) return 'text';
  if (/^(?:md|markdown)$/.test(ending)) return 'markdown';
  const { view } = kindOfFile(target);
  return (view && VIEWS[view]) ?? 'unsupported';
}
