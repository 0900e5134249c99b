/** Which web addresses the artifact cache may read: public https hosts only. */
import { isIPv4 } from 'node:net';
import { isPublic } from '../../base/addresses';

const LOCAL_NAMES = /(?:^|\.)(?:localhost|local|internal|home|lan)$/;

/**
 * IPv4 only, which fits the lookup of the cache: it asks for no other family.
 */
export const publicAddress = (address: string): boolean => isIPv4(address) && isPublic(address);

export function remoteURL(text: unknown): URL {
  if (typeof text !== 'string' || text.length > 8192) throw new Error('Invalid artifact address.');
  const url = new URL(text);
  // `printer.local.` is the same host as `printer.local` and has to meet the same test.
  const host = url.hostname.replace(/\.$/, '');
  // The dot rules out bare names such as `router`. Numeric hosts pass here and are judged when the
  // connection is made.
  const open = url.protocol === 'https:' && !url.username && !url.password && !url.port && host.includes('.') && !LOCAL_NAMES.test(host);
  if (!open) throw new Error('Only public HTTPS artifacts are supported.');
  url.hash = '';
  return url;
}
