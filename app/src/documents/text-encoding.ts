/** Texts as people have them: tables that office programs export are often no UTF-8. */
import { isUtf8 } from 'node:buffer';

/** Where the usual encoding of Windows differs from the bytes' own numbers: 0x80 to 0x9f. Some versions of Node take it for Latin-1. */
const WINDOWS = '€\x81‚ƒ„…†‡ˆ‰Š‹Œ\x8dŽ\x8f\x90‘’“”•–—˜™š›œ\x9džŸ';
export const windowsText = (bytes: Buffer): string => bytes.toString('latin1').replace(/[\x80-\x9f]/g, (char) => WINDOWS[char.charCodeAt(0) - 0x80]!);

/** In which other programs write, by the names that the library gives them; those of phones and old Macs only resemble them. */
const WRITTEN: Record<string, string> = {
  CP932: 'shift_jis',
  SHIFT_JIS: 'shift_jis',
  'EUC-JP': 'euc-jp',
  GB18030: 'gb18030',
  Big5: 'big5',
  CP949: 'euc-kr',
  'EUC-KR': 'euc-kr',
  'KOI8-R': 'koi8-r',
  IBM866: 'ibm866',
  'ISO-8859-2': 'iso-8859-2',
  'ISO-8859-5': 'iso-8859-5',
  'ISO-8859-8': 'windows-1255',
  ...Object.fromEntries([1250, 1251, 1253, 1254, 1255, 1256, 1257].map((number) => [`Windows-${number}`, `windows-${number}`])),
};
const WESTERN = /^(?:Windows-1252|ISO-8859-1)$/;
const CHECKED = 200_000;
/** Fewer letters than these tell nothing, and what a few western ones resemble by chance isn't much more likely. */
const [LEAST_LETTERS, LEAST, CLEARLY] = [4, 0.02, 1.25];

/** Greek, Cyrillic, Hebrew or Arabic letters. Many words that mix them with Latin ones are western words with accents. */
const FOREIGN = /[\u0370-\u06ff]+/g;
const MIXED = /[A-Za-z][\u0370-\u06ff]+|[\u0370-\u06ff]+[A-Za-z]/g;

export interface DecodedText {
  text: string;
  encoding: string;
}

export async function decode(bytes: Buffer): Promise<DecodedText> {
  const western = () => ({ text: windowsText(bytes), encoding: 'Windows-1252' });
  if (bytes[0] === 0xff && bytes[1] === 0xfe) return { text: bytes.toString('utf16le', 2), encoding: 'UTF-16' };
  if (bytes[0] === 0xfe && bytes[1] === 0xff) return { text: new TextDecoder('utf-16be').decode(bytes), encoding: 'UTF-16' };
  if (isUtf8(bytes)) return { text: bytes.toString('utf8').replace(/^\ufeff/, ''), encoding: 'UTF-8' };
  const sample = bytes.subarray(0, CHECKED);
  if (sample.filter((byte) => byte > 0x7f).length < LEAST_LETTERS) return western();
  const { detectAll } = await import('jschardet');
  const found = detectAll(sample).map(({ encoding, confidence }) => ({ name: encoding ?? '', confidence }));
  const usual = found.find(({ name }) => WESTERN.test(name))?.confidence ?? 0;
  const other = found.find(({ name }) => WRITTEN[name]);
  if (!other || other.confidence < Math.max(LEAST, CLEARLY * usual)) return western();
  const text = new TextDecoder(WRITTEN[other.name]).decode(bytes);
  const [foreign, mixed] = [FOREIGN, MIXED].map((words) => text.slice(0, CHECKED).match(words)?.length ?? 0);
  return mixed! * 4 > foreign! ? western() : { text, encoding: other.name };
}

export const textIn = async (bytes: Buffer): Promise<string> => (await decode(bytes)).text;
