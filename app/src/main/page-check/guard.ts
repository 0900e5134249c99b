/** What a page of a project may load while the application looks at it unseen: its project, its own server, a few public libraries. */
import { realpathSync } from 'node:fs';
import { fileURLToPath } from 'node:url';
import { isClosed } from '@agent-vantle/system/own-folder';
import type { Session } from 'electron';
import { insideFolder } from '../../base/inside';

const HOSTS = new Set([
  'fonts.googleapis.com',
  'fonts.gstatic.com',
  'cdn.jsdelivr.net',
  'cdnjs.cloudflare.com',
  'unpkg.com',
  'cdn.tailwindcss.com',
  'code.jquery.com',
]);

function holds(root: string, address: string): boolean {
  const path = fileURLToPath(address.replace(/[?#].*$/, ''));
  if (!insideFolder(path, root)) return false;
  try {
    const real = realpathSync(path);
    return insideFolder(real, root) && !isClosed(real);
  } catch {
    // The browser will find out that it is missing.
    return true;
  }
}

/** `root` is a real path; `app` the origin of a server on this computer. */
export function mayLoad(address: string, root: string, app: string | null): boolean {
  try {
    const { protocol, host } = new URL(address);
    if (['about:', 'data:', 'blob:', 'devtools:'].includes(protocol)) return true;
    if (app && (protocol === 'http:' || protocol === 'ws:') && host === new URL(app).host) return true;
    if (protocol === 'https:' || protocol === 'wss:') return protocol === 'https:' && HOSTS.has(host);
    return protocol === 'file:' && holds(root, address);
  } catch {
    // No address that can be read.
    return false;
  }
}

/**
 * Prepares a store that pages share with nobody. It has one set of rules, so each kind of job brings a store of its own and
 * runs one at a time: else the page of one project could read the files of another.
 */
export function guard(session: Session, root: string, app: string | null): Session {
  session.webRequest.onBeforeRequest(({ url }, done) => done({ cancel: !mayLoad(url, root, app) }));
  session.setPermissionRequestHandler((_page, _permission, done) => done(false));
  return session;
}
