#!/usr/bin/env node
// Puts PDF files together and takes them apart, without loss. JPEG pictures count as pages.
//   node pdf.mjs info FILE...                   pages and their sizes
//   node pdf.mjs join OUT.pdf PART...           PART: scan.pdf, scan.pdf:1-3,7,9-  (pages), scan.pdf:2@90  (turned to the right), photo.jpg
//   node pdf.mjs split FILE.pdf COUNT           parts of COUNT pages each, beside the file
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { basename, dirname } from 'node:path';
import { Name, nameOf, numberOf, PdfError, PdfFile, Raw, Ref, Stream } from './reading.mjs';

const A4 = [595.28, 841.89];

/** Collects the objects of a new file; each object of a source is copied once. */
function createWriter() {
  const objects = [null];
  const add = (value) => objects.push(value) - 1;
  const tree = add(null);
  const kids = [];

  function write(value) {
    if (value instanceof Ref) return `${value.number} 0 R`;
    if (value instanceof Name) return `/${value.text}`;
    if (value instanceof Raw) return value.text;
    if (Array.isArray(value)) return `[${value.map(write).join(' ')}]`;
    if (value instanceof Map) return `<<${[...value].map(([key, each]) => `/${key} ${write(each)}`).join('')}>>`;
    return 'null';
  }

  return {
    add,
    addPage(dict) {
      dict.set('Type', new Name('Page')).set('Parent', new Ref(tree));
      kids.push(new Ref(add(dict)));
    },
    /** Copies whatever the chosen pages need; links to pages that are left out lead nowhere. */
    addPages(file, chosen) {
      const copies = new Map();
      const all = new Set(file.pages.map(({ number }) => number));
      const pages = chosen.map(({ page, turn }) => {
        const place = add(null);
        if (!copies.has(page.number)) copies.set(page.number, place);
        return { page, turn, place };
      });
      const waiting = [];
      const copy = (value) => {
        if (Array.isArray(value)) return value.map(copy);
        if (value instanceof Map) return new Map([...value].map(([key, each]) => [key, copy(each)]));
        if (!(value instanceof Ref)) return value;
        if (!copies.has(value.number)) {
          const source = all.has(value.number) ? null : file.get(value);
          if (source === null || (source instanceof Map && ['Pages', 'Catalog'].includes(nameOf(source.get('Type'))))) return new Raw('null');
          copies.set(value.number, add(null));
          waiting.push([copies.get(value.number), source]);
        }
        return new Ref(copies.get(value.number));
      };
      for (const { page, turn, place } of pages) {
        const dict = new Map([...page.dict].filter(([key]) => !['Parent', 'StructParents', 'B'].includes(key)).map(([key, value]) => [key, copy(value)]));
        const before = numberOf(file.get(page.dict.get('Rotate'))) || 0;
        if (turn) dict.set('Rotate', new Raw(String((((before + turn) % 360) + 360) % 360)));
        objects[place] = dict.set('Type', new Name('Page')).set('Parent', new Ref(tree));
        kids.push(new Ref(place));
      }
      while (waiting.length > 0) {
        const [place, source] = waiting.pop();
        if (!(source instanceof Stream)) objects[place] = copy(source);
        else objects[place] = new Stream(copy(new Map([...source.dict].filter(([key]) => key !== 'Length'))), source.bytes);
      }
    },
    finish() {
      objects[tree] = new Map([
        ['Type', new Name('Pages')],
        ['Kids', kids],
        ['Count', new Raw(String(kids.length))],
      ]);
      const root = add(
        new Map([
          ['Type', new Name('Catalog')],
          ['Pages', new Ref(tree)],
        ]),
      );
      const parts = [Buffer.from('%PDF-1.7\n%\xe2\xe3\xcf\xd3\n', 'latin1')];
      let at = parts[0].length;
      const push = (part) => {
        const bytes = typeof part === 'string' ? Buffer.from(part, 'latin1') : part;
        parts.push(bytes);
        at += bytes.length;
      };
      const places = objects.map((object, number) => {
        const start = at;
        if (number === 0) return '0000000000 65535 f \n';
        push(`${number} 0 obj\n`);
        if (object instanceof Stream) {
          push(`${write(new Map([...object.dict, ['Length', new Raw(String(object.bytes.length))]]))}\nstream\n`);
          push(object.bytes);
          push('\nendstream');
        } else push(write(object));
        push('\nendobj\n');
        return `${String(start).padStart(10, '0')} 00000 n \n`;
      });
      const table = at;
      push(`xref\n0 ${objects.length}\n${places.join('')}trailer\n<</Size ${objects.length}/Root ${root} 0 R>>\nstartxref\n${table}\n%%EOF\n`);
      return { bytes: Buffer.concat(parts), pages: kids.length };
    },
  };
}

/** Size, colours and the way up of a JPEG. */
function jpegFacts(bytes) {
  let turn = 0;
  for (let at = 2; at + 9 < bytes.length; ) {
    const marker = bytes[at + 1];
    if (bytes[at] !== 0xff || marker === 0xff) {
      at++;
      continue;
    }
    if (marker >= 0xc0 && marker <= 0xcf && ![0xc4, 0xc8, 0xcc].includes(marker)) {
      return { height: bytes.readUInt16BE(at + 5), width: bytes.readUInt16BE(at + 7), colours: bytes[at + 9], turn };
    }
    const size = bytes.readUInt16BE(at + 2);
    if (marker === 0xe1 && bytes.toString('latin1', at + 4, at + 8) === 'Exif') {
      const exif = bytes.subarray(at + 10, at + 2 + size);
      const little = exif.toString('latin1', 0, 2) === 'II';
      const short = (place) => (little ? exif.readUInt16LE(place) : exif.readUInt16BE(place));
      const list = little ? exif.readUInt32LE(4) : exif.readUInt32BE(4);
      for (let entry = 0; entry < short(list); entry++) {
        const place = list + 2 + entry * 12;
        if (short(place) === 0x112) turn = { 3: 180, 6: 90, 8: 270 }[short(place + 8)] ?? 0;
      }
    }
    at += 2 + size;
  }
  throw new PdfError('This is no JPEG picture.');
}

/** The whole picture on an A4 page, lying or standing as it is. */
function addPicture(writer, bytes, more) {
  const { width, height, colours, turn } = jpegFacts(bytes);
  const space = { 1: '/DeviceGray', 3: '/DeviceRGB', 4: '/DeviceCMYK' }[colours];
  const [short, long] = A4;
  const [paperWidth, paperHeight] = width > height ? [long, short] : [short, long];
  const scale = Math.min(paperWidth / width, paperHeight / height);
  const [w, h] = [width * scale, height * scale];
  const facts = {
    Type: '/XObject',
    Subtype: '/Image',
    Width: width,
    Height: height,
    ColorSpace: space,
    BitsPerComponent: 8,
    Filter: '/DCTDecode',
    // Programs write these colours the other way round.
    ...(colours === 4 && { Decode: '[1 0 1 0 1 0 1 0]' }),
  };
  const image = new Ref(writer.add(new Stream(new Map(Object.entries(facts).map(([key, value]) => [key, new Raw(String(value))])), bytes)));
  const drawing = `q ${w.toFixed(2)} 0 0 ${h.toFixed(2)} ${((paperWidth - w) / 2).toFixed(2)} ${((paperHeight - h) / 2).toFixed(2)} cm /P Do Q`;
  const contents = new Ref(writer.add(new Stream(new Map(), Buffer.from(drawing))));
  writer.addPage(
    new Map([
      ['MediaBox', [0, 0, paperWidth, paperHeight].map((value) => new Raw(String(value)))],
      ['Resources', new Map([['XObject', new Map([['P', image]])]])],
      ['Contents', contents],
      ['Rotate', new Raw(String((turn + more) % 360))],
    ]),
  );
}

/** "1-3,7,9-" as page numbers; without it all pages. */
function pagesIn(words, count) {
  if (!words) return Array.from({ length: count }, (_, index) => index + 1);
  return words.split(',').flatMap((part) => {
    const [, first, dash, last] = /^(\d+)(-?)(\d*)$/.exec(part) ?? [];
    const [from, to] = [Number(first), dash ? Number(last || count) : Number(first)];
    if (!(from >= 1 && from <= count && to >= 1 && to <= count)) throw new PdfError(`There is no page "${part}": the file has ${count} pages.`);
    const step = to < from ? -1 : 1;
    return Array.from({ length: Math.abs(to - from) + 1 }, (_, index) => from + index * step);
  });
}

const open = (path) => {
  try {
    return new PdfFile(readFileSync(path));
  } catch (error) {
    throw error instanceof PdfError ? new PdfError(`${path}: ${error.message}`) : error;
  }
};

function save(path, writer) {
  if (!/\.pdf$/i.test(path)) throw new PdfError(`${path}: the new file's name must end in .pdf.`);
  const { bytes, pages } = writer.finish();
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, bytes, { flag: 'wx' });
  console.log(`${path}: ${pages} page${pages === 1 ? '' : 's'}, ${Math.ceil(bytes.length / 1000)} KB`);
}

function join(target, parts) {
  const writer = createWriter();
  const opened = new Map();
  for (const part of parts) {
    const [, path, words, turned] = existsSync(part) ? [part, part] : (/^(.*?):([\d,-]*)(?:@(90|180|270))?$/.exec(part) ?? [part, part]);
    const turn = Number(turned ?? 0);
    if (/\.jpe?g$/i.test(path)) addPicture(writer, readFileSync(path), turn);
    else {
      if (!opened.has(path)) opened.set(path, open(path));
      const file = opened.get(path);
      writer.addPages(
        file,
        pagesIn(words, file.pages.length).map((number) => ({ page: file.pages[number - 1], turn })),
      );
    }
  }
  save(target, writer);
}

function split(path, count) {
  const size = Number(count);
  if (!Number.isInteger(size) || size < 1) throw new PdfError('Say how many pages each part gets.');
  const file = open(path);
  const digits = String(file.pages.length).length;
  for (let first = 0; first < file.pages.length; first += size) {
    const writer = createWriter();
    const chosen = file.pages.slice(first, first + size);
    writer.addPages(
      file,
      chosen.map((page) => ({ page, turn: 0 })),
    );
    const numbers = [first + 1, first + chosen.length].map((number) => String(number).padStart(digits, '0'));
    save(path.replace(/\.pdf$/i, ` ${[...new Set(numbers)].join('-')}.pdf`), writer);
  }
}

function info(path) {
  const file = open(path);
  const sizes = new Map();
  file.pages.forEach(({ dict }, index) => {
    const [left, bottom, right, top] = (file.get(dict.get('CropBox') ?? dict.get('MediaBox')) ?? []).map((value) => numberOf(file.get(value)));
    const turned = (numberOf(file.get(dict.get('Rotate'))) || 0) % 180 !== 0;
    const sides = [right - left, top - bottom].map((value) => Math.round((Math.abs(value) / 72) * 25.4));
    const size = (turned ? sides.reverse() : sides).join(' × ');
    sizes.set(size, [...(sizes.get(size) ?? []), index + 1]);
  });
  const root = file.get(file.trailer.get('Root'));
  const form = root.has('AcroForm') ? '; has form fields' : '';
  const list = [...sizes].map(([size, pages]) =>
    sizes.size > 1 ? `${size} mm (${pages.length > 6 ? `${pages.length} pages` : `page ${pages.join(', ')}`})` : `${size} mm`,
  );
  console.log(`${basename(path)}: ${file.pages.length} pages, ${list.join('; ')}${form}`);
}

try {
  const [command, ...given] = process.argv.slice(2);
  if (command === 'info' && given.length > 0) given.forEach(info);
  else if (command === 'join' && given.length > 1) join(given[0], given.slice(1));
  else if (command === 'split' && given.length === 2) split(...given);
  else throw new PdfError('Usage: pdf.mjs info FILE... | join OUT.pdf PART... | split FILE.pdf COUNT');
} catch (error) {
  if (!(error instanceof PdfError) && !error.code) throw error;
  console.error(error.code === 'EEXIST' ? `${error.path} exists already: choose another name.` : error.message);
  process.exitCode = 1;
}
