/** Which web addresses the artifact cache may read: public https hosts only. */

const LOCAL_NAMES = /(?:^|\.)(?:localhost|local|internal|home|lan)$/;

/** Address and length of each range that is not the public internet. */
const PRIVATE: [string, number][] = [
  ['0.0.0.0', 8],
  ['10.0.0.0', 8],
  ['100.64.0.0', 10],
  ['127.0.0.0', 8],
  ['169.254.0.0', 16],
  ['172.16.0.0', 12],
  ['192.0.0.0', 24],
  ['192.0.2.0', 24],
  ['192.168.0.0', 16],
  ['198.18.0.0', 15],
  ['198.51.100.0', 24],
  ['203.0.113.0', 24],
  ['224.0.0.0', 3],
];

function numberOf(address: string): number | null {
  const parts = /^\d{1,3}(?:\.\d{1,3}){3}$/.test(address) ? address.split('.').map(Number) : [];
  return parts.length === 4 && parts.every((part) => part <= 255) ? parts.reduce((sum, part) => sum * 256 + part, 0) : null;
}

export function publicAddress(address: string): boolean {
  const value = numberOf(address);
  if (value === null) return false;
  return !PRIVATE.some(([start, length]) => Math.floor(value / 2 ** (32 - length)) === Math.floor(numberOf(start)! / 2 ** (32 - length)));
}

export function remoteURL(text: unknown): URL {
  if (typeof text !== 'string' || text.length > 8192) throw new Error('Invalid artifact address.');
  const url = new URL(text);
  const host = url.hostname.replace(/\.$/, '');
  const open = url.protocol === 'https:' && !url.username && !url.password && !url.port && host.includes('.') && !LOCAL_NAMES.test(host);
  if (!open) throw new Error('Only public HTTPS artifacts are supported.');
  url.hash = '';
  return url;
}
