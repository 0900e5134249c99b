#!/usr/bin/env node
// Shows what photos tell about place, time and camera, and takes it out of copies, without loss of quality. JPEG and PNG.
//   node private.mjs look PHOTO...
//   node private.mjs clean PHOTO... FOLDER       writes cleaned copies of the same names into FOLDER
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { inflateSync } from 'node:zlib';

class PhotoError extends Error {}

const isJpeg = (bytes) => bytes[0] === 0xff && bytes[1] === 0xd8;
const isPng = (bytes) => bytes.length > 8 && bytes.readUInt32BE(0) === 0x89504e47;

/** The parts of the picture, each with its marker, up to its end. What phones append after that, such as a clip, is none. */
function* jpegParts(bytes) {
  for (let at = 2; at + 2 <= bytes.length && bytes[at] === 0xff; ) {
    const marker = bytes[at + 1];
    if (marker === 0xff) {
      at++;
      continue;
    }
    let end = marker === 0xd9 ? at + 2 : at + 2 + bytes.readUInt16BE(at + 2);
    // The pixels follow their head without a length: they last until a marker that means something else than pixels.
    if (marker === 0xda)
      while (end < bytes.length && !(bytes[end] === 0xff && ![0x00, 0xff].includes(bytes[end + 1]) && (bytes[end + 1] & 0xf8) !== 0xd0)) end++;
    yield { marker, from: at, to: end, data: bytes.subarray(at + 4, end) };
    if (marker === 0xd9) return;
    at = end;
  }
}

function* pngParts(bytes) {
  for (let at = 8; at + 12 <= bytes.length; ) {
    const end = at + 12 + bytes.readUInt32BE(at);
    const name = bytes.toString('latin1', at + 4, at + 8);
    yield { name, from: at, to: end, data: bytes.subarray(at + 8, end - 4) };
    if (name === 'IEND') return;
    at = end;
  }
}

const SIZES = { 1: 1, 2: 1, 3: 2, 4: 4, 5: 8, 7: 1, 9: 4, 10: 8 };

/** The entries of one list in an Exif block, by number. */
function entries(exif, start, little) {
  const short = (at) => (little ? exif.readUInt16LE(at) : exif.readUInt16BE(at));
  const long = (at) => (little ? exif.readUInt32LE(at) : exif.readUInt32BE(at));
  const found = new Map();
  for (let index = 0; index < short(start); index++) {
    const at = start + 2 + index * 12;
    const [type, count] = [short(at + 2), long(at + 4)];
    const place = (SIZES[type] ?? 1) * count > 4 ? long(at + 8) : at + 8;
    if (type === 2)
      found.set(
        short(at),
        exif
          .toString('utf8', place, place + count)
          .replace(/\0.*$/s, '')
          .trim(),
      );
    else if (type === 3) found.set(short(at), short(place));
    else if (type === 4) found.set(short(at), long(place));
    else if (type === 5)
      found.set(
        short(at),
        Array.from({ length: count }, (_, each) => long(place + each * 8) / (long(place + each * 8 + 4) || 1)),
      );
  }
  return found;
}

function readExif(exif) {
  const little = exif.toString('latin1', 0, 2) === 'II';
  const first = entries(exif, little ? exif.readUInt32LE(4) : exif.readUInt32BE(4), little);
  const more = first.has(0x8769) ? entries(exif, first.get(0x8769), little) : new Map();
  const place = first.has(0x8825) ? entries(exif, first.get(0x8825), little) : new Map();
  const degrees = (value, side) => (value?.length === 3 ? (value[0] + value[1] / 60 + value[2] / 3600) * (/[SW]/.test(side) ? -1 : 1) : undefined);
  const [latitude, longitude] = [degrees(place.get(2), place.get(1)), degrees(place.get(4), place.get(3))];
  return {
    turn: first.get(0x112) ?? 1,
    place: latitude === undefined || longitude === undefined ? null : `${latitude.toFixed(5)}, ${longitude.toFixed(5)}`,
    taken: more.get(0x9003) ?? first.get(0x132),
    camera: [first.get(0x10f), first.get(0x110)].filter(Boolean).join(' '),
    author: [first.get(0x13b), first.get(0x8298)].filter(Boolean).join(', '),
  };
}

function exifOf(bytes) {
  const part = isJpeg(bytes)
    ? [...jpegParts(bytes)].find(({ marker, data }) => marker === 0xe1 && data.toString('latin1', 0, 4) === 'Exif')?.data.subarray(6)
    : [...pngParts(bytes)].find(({ name }) => name === 'eXIf')?.data;
  try {
    return part ? readExif(part) : null;
  } catch (error) {
    if (error instanceof RangeError) return null; // a damaged block that no program could read either
    throw error;
  }
}

/** An Exif block that says only which way up the picture is. */
function onlyTurn(turn) {
  const exif = Buffer.from('Exif\0\0MM\0*\0\0\0\x08\0\x01\x01\x12\0\x03\0\0\0\x01\0\0\0\0\0\0\0\0', 'latin1');
  exif.writeUInt16BE(turn, 24);
  const head = Buffer.from([0xff, 0xe1, 0, exif.length + 2]);
  return Buffer.concat([head, exif]);
}

/** The parts that the picture is made of, and those on its colours, size and movement. Whatever else there is can tell something. */
const PNG_PICTURE = /^(?:[A-Z].{3}|tRNS|gAMA|cHRM|sRGB|iCCP|cICP|mDCV|cLLI|sBIT|bKGD|pHYs|acTL|fcTL|fdAT)$/;
const isPicture = ({ marker, name, data }) =>
  name ? PNG_PICTURE.test(name) : marker < 0xe0 || marker === 0xe0 || marker === 0xee || (marker === 0xe2 && data.toString('latin1', 0, 11) === 'ICC_PROFILE');

function cleaned(bytes) {
  const turn = exifOf(bytes)?.turn ?? 1;
  if (isPng(bytes)) {
    if (turn > 1) throw new PhotoError('This PNG is turned by its hidden data, which would be lost: make a JPEG of it first.');
    const kept = [...pngParts(bytes)].filter(isPicture);
    return Buffer.concat([bytes.subarray(0, 8), ...kept.map(({ from, to }) => bytes.subarray(from, to))]);
  }
  const parts = [...jpegParts(bytes)].filter(isPicture).map(({ from, to }) => bytes.subarray(from, to));
  return Buffer.concat([bytes.subarray(0, 2), ...(turn > 1 ? [onlyTurn(turn)] : []), ...parts]);
}

/** The text that editing programs write into pictures. Some pack it in PNG files. */
function xmpIn({ marker, name, data }) {
  if (marker === 0xe1) return data.toString('latin1', 0, 20) === 'http://ns.adobe.com/' ? data.toString('utf8') : '';
  const key = 'XML:com.adobe.xmp\0';
  if (name !== 'iTXt' || data.toString('latin1', 0, key.length) !== key) return '';
  const text = data.indexOf(0, data.indexOf(0, key.length + 2) + 1) + 1;
  try {
    return (data[key.length] ? inflateSync(data.subarray(text)) : data.subarray(text)).toString('utf8');
  } catch {
    return ''; // damaged: it is named with what can't be read
  }
}

function readXmp(text) {
  const value = (key) => new RegExp(`:${key}(?:\\s*=\\s*["']|>(?:\\s*<[^>]*>)*)([^"'<]+)`).exec(text)?.[1].trim();
  const degrees = (written = '') => {
    const [, whole, minutes, seconds = 0, side] = /^(\d+),([\d.]+)(?:,([\d.]+))?([NSEW])$/.exec(written) ?? [];
    return side && ((Number(whole) + minutes / 60 + seconds / 3600) * (/[SW]/.test(side) ? -1 : 1)).toFixed(5);
  };
  const place = [degrees(value('GPSLatitude')), degrees(value('GPSLongitude'))];
  const names = ['Location', 'City', 'State', 'CountryName', 'Country'].map(value);
  return {
    place: place.every(Boolean) ? place.join(', ') : [...new Set(names.filter(Boolean))].join(', '),
    taken: value('DateTimeOriginal') ?? value('DateCreated') ?? value('CreateDate'),
    camera: [value('Make'), value('Model')].filter(Boolean).join(' '),
    author: value('creator'),
  };
}

/** What a picture tells besides what it shows; nothing only where no other data is in it at all. */
function told(bytes) {
  const parts = [...(isJpeg(bytes) ? jpegParts(bytes) : pngParts(bytes))];
  const isTurn = ({ marker, from, to }) =>
    marker === 0xe1 && to - from === onlyTurn(1).length && onlyTurn(exifOf(bytes)?.turn ?? 1).equals(bytes.subarray(from, to));
  const hidden = parts.filter((part) => !isPicture(part) && !isTurn(part));
  const [exif, xmp] = [exifOf(bytes), readXmp(hidden.map(xmpIn).join(''))];
  const facts = ['place', 'taken', 'camera', 'author'].flatMap((key) => {
    const found = exif?.[key] || xmp[key];
    return found ? [`${key} ${found}`] : [];
  });
  const size = hidden.reduce((sum, { from, to }) => sum + to - from, 0);
  if (size > 0) facts.push(`${Math.ceil(size / 1000)} KB of hidden data${facts.length > 0 ? ' in all' : ', such as texts or settings of a program'}`);
  const after = bytes.length - (parts.at(-1)?.to ?? 0);
  if (after > 0) facts.push(`${Math.ceil(after / 1000)} KB after the picture, such as a clip with sound and place`);
  return facts.join('; ') || 'nothing';
}

function read(file) {
  const bytes = readFileSync(file);
  if (!isJpeg(bytes) && !isPng(bytes)) throw new PhotoError(`${file} is neither JPEG nor PNG: make a JPEG of it first.`);
  return bytes;
}

function handle(file, folder) {
  const bytes = read(file);
  const words = told(bytes);
  if (!folder) return console.log(`${file}: ${words}`);
  const target = join(folder, basename(file));
  if (existsSync(target)) throw new PhotoError(`${target} exists already: choose another folder.`);
  const copy = cleaned(bytes);
  if (isJpeg(bytes) && ![...jpegParts(copy)].some(({ marker }) => marker === 0xda)) throw new PhotoError(`${file} is damaged: its picture can't be found.`);
  writeFileSync(target, copy, { flag: 'wx' });
  console.log(`${target}: taken out: ${words}`);
}

/** One file that can't be done keeps none of the others from it. */
function attempt(job) {
  try {
    job();
  } catch (error) {
    if (!(error instanceof PhotoError) && !error.code) throw error;
    console.error(error.message);
    process.exitCode = 1;
  }
}

attempt(() => {
  const [command, ...files] = process.argv.slice(2);
  if (!['look', 'clean'].includes(command) || files.length < (command === 'clean' ? 2 : 1))
    throw new PhotoError('Usage: private.mjs look PHOTO... | clean PHOTO... FOLDER');
  const folder = command === 'clean' ? files.pop() : null;
  if (folder) mkdirSync(folder, { recursive: true });
  for (const file of files) attempt(() => handle(file, folder));
});
