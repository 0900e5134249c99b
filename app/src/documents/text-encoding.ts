/** Texts as people have them: tables that office programs export are often no UTF-8. */
import { isUtf8 } from 'node:buffer';

/** Where the usual encoding of Windows differs from the bytes' own numbers: 0x80 to 0x9f. Some versions of Node take it for Latin-1. */
const WINDOWS = '€\x81‚ƒ„…†‡ˆ‰Š‹Œ\x8dŽ\x8f\x90‘’“”•–—˜™š›œ\x9džŸ';

export const windowsText = (bytes: Buffer): string => bytes.toString('latin1').replace(/[\x80-\x9f]/g, (char) => WINDOWS[char.charCodeAt(0) - 0x80]!);

export function textIn(bytes: Buffer): string {
  if (bytes[0] === 0xff && bytes[1] === 0xfe) return bytes.toString('utf16le', 2);
  if (isUtf8(bytes)) return bytes.toString('utf8').replace(/^\ufeff/, '');
  return windowsText(bytes);
}
