#!/usr/bin/env node
// Puts PDF files together, takes them apart and fills in their forms, without loss. JPEG pictures count as pages.
//   node pdf.mjs info FILE...                     pages and their sizes
//   node pdf.mjs join OUT.pdf PART...             PART: scan.pdf, scan.pdf:1-3,7,9-  (pages), scan.pdf:2@90  (turned to the right), photo.jpg
//   node pdf.mjs split FILE.pdf COUNT             parts of COUNT pages each, beside the file
//   node pdf.mjs fields FORM.pdf                  the fields of a form, what they take and what stands in them
//   node pdf.mjs fill FORM.pdf OUT.pdf DATA.json  DATA: {"name of a field": "text", "a box": true}
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { basename, dirname } from 'node:path';
import * as pdf from './build/library.mjs';

const { PDFArray, PDFDict, PDFDocument, PDFName, PDFNumber } = pdf;
const A4 = [595.28, 841.89];

class Refusal extends Error {}

async function open(path) {
  const bytes = readFileSync(path);
  // Most protected files open without a password.
  const file = await PDFDocument.load(bytes, { updateMetadata: false, password: '' }).catch((error) => {
    throw new Refusal(
      `${path}: ${/password|encrypt/i.test(error.message) ? 'the file is protected by a password.' : 'this is no PDF file, or it is damaged.'}`,
    );
  });
  let count = 0;
  try {
    count = file.getPageCount();
  } catch {
    // Without a list of pages there are none.
  }
  if (count === 0) throw new Refusal(`${path}: no pages were found: the file is damaged.`);
  return file;
}

async function save(path, file) {
  if (!/\.pdf$/i.test(path)) throw new Refusal(`${path}: the new file's name must end in .pdf.`);
  const bytes = await file.save({ updateFieldAppearances: false });
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, bytes, { flag: 'wx' });
  const pages = file.getPageCount();
  console.log(`${path}: ${pages} page${pages === 1 ? '' : 's'}, ${Math.ceil(bytes.length / 1000)} KB`);
}

const annotationsOf = (page) => {
  const list = page.node.Annots();
  return list ? Array.from({ length: list.size() }, (_, index) => list.lookup(index)).filter((each) => each instanceof PDFDict) : [];
};
/** Where a link leads to inside its file: the holder of the place, and the place. */
function targetOf(annotation) {
  const action = annotation.lookup(PDFName.of('A'));
  const [holder, key] = action instanceof PDFDict ? [action, 'D'] : [annotation, 'Dest'];
  const place = holder.lookup(PDFName.of(key));
  return place instanceof PDFArray ? { place, remove: () => holder.delete(PDFName.of(key)) } : undefined;
}

/** Until they are copied, links name their page by its number, else each would bring a second copy of it. A form stays behind: only what is drawn is seen. */
async function prepare(file) {
  if (file.catalog.has(PDFName.of('AcroForm'))) {
    nameUndrawn(await drawFields(file));
    await file.flush();
  }
  const numbers = new Map(file.getPages().map((page, index) => [page.ref, index]));
  for (const page of file.getPages()) {
    for (const key of ['B', 'StructParents']) page.node.delete(PDFName.of(key));
    for (const annotation of annotationsOf(page)) {
      annotation.delete(PDFName.of('P'));
      const place = targetOf(annotation)?.place;
      if (numbers.has(place?.get(0))) place.set(0, PDFNumber.of(numbers.get(place.get(0))));
    }
  }
}

async function addPages(target, file, indexes, turn = 0) {
  const pages = await target.copyPages(file, indexes);
  for (const page of pages) {
    target.addPage(page);
    if (turn) page.setRotation(pdf.degrees((((page.getRotation().angle + turn) % 360) + 360) % 360));
  }
  for (const annotation of pages.flatMap(annotationsOf)) {
    const found = targetOf(annotation);
    if (!(found?.place.get(0) instanceof PDFNumber)) continue;
    const page = pages[indexes.indexOf(found.place.get(0).asNumber())];
    if (page) found.place.set(0, page.ref);
    else found.remove();
  }
}

/** By how much a camera says that the picture must be turned to the right. */
function turnOf(bytes) {
  for (let at = 2; at + 9 < bytes.length && bytes[at] === 0xff; at += 2 + bytes.readUInt16BE(at + 2)) {
    if (bytes[at + 1] !== 0xe1 || bytes.toString('latin1', at + 4, at + 8) !== 'Exif') continue;
    const exif = bytes.subarray(at + 10);
    const isLittle = exif.toString('latin1', 0, 2) === 'II';
    const short = (place) => (isLittle ? exif.readUInt16LE(place) : exif.readUInt16BE(place));
    const list = isLittle ? exif.readUInt32LE(4) : exif.readUInt32BE(4);
    for (let entry = list + 2; entry < list + 2 + short(list) * 12; entry += 12)
      if (short(entry) === 0x112) return { 3: 180, 6: 90, 8: 270 }[short(entry + 8)] ?? 0;
  }
  return 0;
}

/** The whole picture on an A4 page, lying or standing as it is. */
async function addPicture(target, path, turn) {
  const bytes = readFileSync(path);
  const picture = await target.embedJpg(bytes).catch(() => {
    throw new Refusal(`${path}: this is no JPEG picture.`);
  });
  const [paperWidth, paperHeight] = picture.width > picture.height ? A4.toReversed() : A4;
  const page = target.addPage([paperWidth, paperHeight]);
  const { width, height } = picture.scaleToFit(paperWidth, paperHeight);
  page.drawImage(picture, { x: (paperWidth - width) / 2, y: (paperHeight - height) / 2, width, height });
  page.setRotation(pdf.degrees((turnOf(bytes) + turn) % 360));
}

/** "1-3,7,9-" as places in the list of pages; without it all of them. */
function pagesIn(words, count) {
  if (!words) return Array.from({ length: count }, (_, index) => index);
  return words.split(',').flatMap((part) => {
    const [, first, dash, last] = /^(\d+)(-?)(\d*)$/.exec(part) ?? [];
    const [from, to] = [Number(first), dash ? Number(last || count) : Number(first)];
    if (!(from >= 1 && from <= count && to >= 1 && to <= count)) throw new Refusal(`There is no page "${part}": the file has ${count} pages.`);
    const step = to < from ? -1 : 1;
    return Array.from({ length: Math.abs(to - from) + 1 }, (_, index) => from - 1 + index * step);
  });
}

async function join(target, parts) {
  const joined = await PDFDocument.create();
  for (const part of parts) {
    const [, path, words, turned] = existsSync(part) ? [part, part] : (/^(.*?):([\d,-]*)(?:@(90|180|270))?$/.exec(part) ?? [part, part]);
    if (/\.jpe?g$/i.test(path)) await addPicture(joined, path, Number(turned ?? 0));
    else {
      const file = await open(path);
      await prepare(file);
      await addPages(joined, file, pagesIn(words, file.getPageCount()), Number(turned ?? 0));
    }
  }
  await save(target, joined);
}

async function split(path, count) {
  const size = Number(count);
  if (!Number.isInteger(size) || size < 1) throw new Refusal('Say how many pages each part gets.');
  const file = await open(path);
  await prepare(file);
  const all = pagesIn('', file.getPageCount());
  for (let first = 0; first < all.length; first += size) {
    const part = await PDFDocument.create();
    const chosen = all.slice(first, first + size);
    await addPages(part, file, chosen);
    const numbers = [first + 1, first + chosen.length].map((number) => String(number).padStart(String(all.length).length, '0'));
    await save(path.replace(/\.pdf$/i, ` ${[...new Set(numbers)].join('-')}.pdf`), part);
  }
}

async function info(path) {
  const file = await open(path);
  const sizes = new Map();
  for (const [index, page] of file.getPages().entries()) {
    const { width, height } = page.getCropBox();
    const sides = [width, height].map((value) => Math.round((Math.abs(value) / 72) * 25.4));
    const size = (page.getRotation().angle % 180 !== 0 ? sides.reverse() : sides).join(' × ');
    sizes.set(size, [...(sizes.get(size) ?? []), index + 1]);
  }
  const form = file.catalog.has(PDFName.of('AcroForm')) ? '; has form fields' : '';
  const list = [...sizes].map(([size, pages]) =>
    sizes.size > 1 ? `${size} mm (${pages.length > 6 ? `${pages.length} pages` : `page ${pages.join(', ')}`})` : `${size} mm`,
  );
  console.log(`${basename(path)}: ${file.getPageCount()} pages, ${list.join('; ')}${form}`);
}

/** A list may show one text for a choice and hold another, such as "Austria" for "AT": what is chosen, as the other kind. */
const turned = ({ acroField }, from, to) =>
  acroField.getValues().map((text) => acroField.getOptions().find((option) => option[from].decodeText() === text.decodeText())?.[to] ?? text);
function hold({ acroField }, texts) {
  if (texts.length > 0) acroField.dict.set(PDFName.of('V'), texts.length === 1 ? texts[0] : acroField.dict.context.obj(texts));
}

/** What a field takes, what stands in it, and how something is put there; nothing for buttons and signatures. */
function kindOf(field) {
  if (field instanceof pdf.PDFTextField)
    return { kind: 'text', value: field.acroField.getValue()?.decodeText?.() ?? '', put: (value) => field.setText(String(value)) };
  if (field instanceof pdf.PDFCheckBox) return { kind: 'box', value: field.isChecked(), put: (value) => (value ? field.check() : field.uncheck()) };
  if (field instanceof pdf.PDFRadioGroup)
    return { kind: 'one of', options: field.getOptions(), value: field.getSelected() ?? '', put: (value) => field.select(value) };
  if (field instanceof pdf.PDFDropdown || field instanceof pdf.PDFOptionList)
    return {
      kind: 'one of',
      options: field.getOptions(),
      value: turned(field, 'value', 'display')
        .map((text) => text.decodeText())
        .join(', '),
      put(value) {
        field.select(value);
        hold(field, turned(field, 'display', 'value'));
      },
    };
  return undefined;
}

function formOf(file, path) {
  const fields = file.getForm().getFields();
  if (fields.length === 0) throw new Refusal(`${path} has no fields to fill in. Say so, and give the person a list "entry: text" to write by hand.`);
  return fields;
}

async function fields(path) {
  for (const field of formOf(await open(path), path)) {
    const { kind = 'not to be filled in here', options, value = '' } = kindOf(field) ?? {};
    const about = field.acroField.dict.lookup(PDFName.of('TU'))?.decodeText?.();
    const notes = [
      kind + (options ? ` ${JSON.stringify(options)}` : ''),
      about && `"${about}"`,
      field.isRequired() && 'required',
      field.isReadOnly() && 'locked',
    ];
    console.log(`${JSON.stringify(field.getName())}: ${notes.filter(Boolean).join(', ')}; now ${JSON.stringify(value)}`);
  }
}

/** Draws what a field holds in the first font that has all its letters; without one the program that shows the form must do it. */
async function fontsFor(file) {
  file.registerFontkit(pdf.fontkit);
  const own = ['latin', 'arabic'].map((name) => readFileSync(new URL(`./build/${name}.ttf`, import.meta.url)));
  const known = [{ font: await file.embedFont(pdf.StandardFonts.Helvetica) }];
  for (const bytes of own) known.push({ bytes, letters: new Set(pdf.fontkit.create(bytes).characterSet) });
  const inside = (holder, name) => {
    if (!(holder.lookup(PDFName.of(name)) instanceof PDFDict)) holder.set(PDFName.of(name), file.context.obj({}));
    return holder.lookup(PDFName.of(name));
  };
  const fonts = inside(inside(file.getForm().acroForm.dict, 'DR'), 'Font');
  return async (text) => {
    for (const each of known) {
      const letters = each.letters ?? new Set(each.font.getCharacterSet());
      if (![...text.replace(/[\r\n\t]/g, '')].every((letter) => letters.has(letter.codePointAt(0)))) continue;
      each.font ??= await file.embedFont(each.bytes);
      // Also for who goes on typing in the field.
      fonts.set(PDFName.of(each.font.name), each.font.ref);
      return each.font;
    }
    return undefined;
  };
}

/**
 * Many forms leave it to the program that shows them to draw what stands in their fields, and not every program does. Here
 * each field is drawn that isn't, or that changed; answers those with letters that no font here has.
 */
async function drawFields(file, changed = new Set()) {
  const form = file.getForm();
  const settings = form.acroForm.dict;
  const isLeft = settings.lookup(PDFName.of('NeedAppearances')) === pdf.PDFBool.True;
  const fontFor = await fontsFor(file);
  const drawnLater = [];
  for (const field of form.getFields()) {
    const known = kindOf(field);
    if (!known) continue;
    const isDrawn = field.acroField.getWidgets().every((widget) => widget.dict.lookup(PDFName.of('AP')) instanceof PDFDict);
    if (known.kind === 'box' || field instanceof pdf.PDFRadioGroup) {
      if (!isDrawn) field.defaultUpdateAppearances();
    } else if (!isDrawn || isLeft || changed.has(field.getName())) {
      const font = await fontFor(String(known.value));
      const own = known.options && field.acroField.getValues();
      if (own) hold(field, turned(field, 'value', 'display'));
      if (font) field.updateAppearances(font);
      else drawnLater.push(field.getName());
      if (own) hold(field, own);
    }
  }
  // Programs that are told to draw the fields anew do it without the letters' fonts.
  settings.set(PDFName.of('NeedAppearances'), drawnLater.length > 0 ? pdf.PDFBool.True : pdf.PDFBool.False);
  return drawnLater;
}

function nameUndrawn(fields) {
  if (fields.length > 0) console.log(`Letters that no font here has, so that some programs show nothing there: ${fields.join(', ')}`);
}

/** What to fill in; `null` says that there is nothing for a field. */
function entriesOf(data) {
  try {
    return Object.entries(JSON.parse(readFileSync(data, 'utf8'))).filter(([, value]) => value !== null);
  } catch (error) {
    throw new Refusal(`${data} can't be read as JSON: ${error.message}`);
  }
}

async function fill(path, target, data) {
  const file = await open(path);
  const all = formOf(file, path);
  const given = entriesOf(data);
  const wrong = [];
  const changed = new Set();
  for (const [name, value] of given) {
    const field = all.find((each) => each.getName() === name);
    const known = field && kindOf(field);
    if (!known || field.isReadOnly()) wrong.push(`"${name}": ${field ? 'this field is locked, or for a signature' : 'there is no such field'}`);
    else if (known.kind === 'box' && typeof value !== 'boolean') wrong.push(`"${name}": a box takes true or false`);
    else if (known.options && !known.options.includes(value)) wrong.push(`"${name}": takes one of ${JSON.stringify(known.options)}`);
    else if (known.kind === 'text' && !['string', 'number'].includes(typeof value)) wrong.push(`"${name}": takes a text`);
    else {
      try {
        known.put(value);
        changed.add(name);
      } catch (error) {
        wrong.push(`"${name}": ${error.message}`);
      }
    }
  }
  if (wrong.length > 0) throw new Refusal(`Nothing was written.\n${wrong.join('\n')}`);
  const drawnLater = await drawFields(file, changed);
  await save(target, file);
  const empty = all.filter((field) => kindOf(field)?.value === '').map((field) => field.getName());
  console.log(`${given.length} of ${all.length} fields filled in. Still empty: ${empty.join(', ') || 'none'}`);
  const isWorkedOut = (field) => field.acroField.dict.lookup(PDFName.of('AA'))?.has?.(PDFName.of('C')) && !changed.has(field.getName());
  const old = all.filter(isWorkedOut).map((field) => field.getName());
  if (changed.size > 0 && old.length > 0)
    console.log(`Worked out by the form's own program, so these may hold old numbers: ${old.join(', ')}. Fill them in, too.`);
  nameUndrawn(drawnLater);
}

try {
  const [command, ...given] = process.argv.slice(2);
  if (command === 'info' && given.length > 0) for (const path of given) await info(path);
  else if (command === 'join' && given.length > 1) await join(given[0], given.slice(1));
  else if (command === 'split' && given.length === 2) await split(...given);
  else if (command === 'fields' && given.length === 1) await fields(...given);
  else if (command === 'fill' && given.length === 3) await fill(...given);
  else throw new Refusal('Usage: pdf.mjs info FILE... | join OUT.pdf PART... | split FILE.pdf COUNT | fields FORM.pdf | fill FORM.pdf OUT.pdf DATA.json');
} catch (error) {
  if (!(error instanceof Refusal) && !error.code) throw error;
  console.error(error.code === 'EEXIST' ? `${error.path} exists already: choose another name.` : error.message);
  process.exitCode = 1;
}
