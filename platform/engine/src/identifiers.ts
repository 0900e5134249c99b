import { randomBytes } from 'node:crypto';

const LETTERS = '0123456789abcdefghijklmnopqrstuvwxyz';
let last = 0;

/** Letters and digits only after the prefix; ids made later sort later. */
export function newId(prefix: 'ses' | 'msg' | 'per' | 'frm' | 'call'): string {
  last = Math.max(last + 1, Date.now() * 16);
  const tail = Array.from(randomBytes(10), (byte) => LETTERS[byte % 36]).join('');
  return `${prefix}_${last.toString(36).padStart(10, '0')}${tail}`;
}
