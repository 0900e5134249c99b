#!/usr/bin/env node
// Looks through a folder, and moves files by a plan that can be read before and undone after.
//   node tidy.mjs look FOLDER                     kinds, years, sizes, equal files, what is better left alone
//   node tidy.mjs plan FOLDER PATTERN PLAN [KINDS]
//                                                 writes a plan: one line for each file, old and new place with a tab between
//   node tidy.mjs move FOLDER PLAN                moves as the plan says; never over another file. Writes a log
//   node tidy.mjs undo FOLDER LOG                 moves everything back
// PATTERN: "Photos/{year}/{year}-{month}-{day} {time} {name}.{ext}", also {kind}. The date is the day a picture was taken,
// else the file's last change. KINDS: photos,documents,... as "look" names them. Places count from FOLDER.
import { createHash } from 'node:crypto';
import {
  closeSync,
  existsSync,
  lstatSync,
  mkdirSync,
  openSync,
  readdirSync,
  readFileSync,
  readSync,
  renameSync,
  rmdirSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { basename, dirname, extname, isAbsolute, join, relative, resolve, sep } from 'node:path';

const KINDS = {
  photos: 'jpg jpeg heic heif png gif webp tif tiff raw cr2 cr3 nef arw dng bmp',
  videos: 'mp4 mov avi mkv m4v webm 3gp mts',
  music: 'mp3 m4a wav flac ogg aac opus wma',
  documents: 'pdf doc docx odt rtf txt md pages epub',
  tables: 'xls xlsx csv ods numbers tsv',
  slides: 'ppt pptx odp key',
  archives: 'zip rar 7z tar gz tgz bz2 xz',
  installers: 'exe msi dmg pkg deb rpm appimage apk iso',
  designs: 'psd ai svg sketch fig xd indd afdesign afphoto blend',
};
const KIND_OF = new Map(Object.entries(KINDS).flatMap(([kind, names]) => names.split(' ').map((name) => [name, kind])));

/** A folder that holds one of these is one thing: its files stay together. */
const WHOLE =
  /^(\.git|\.svn|package\.json|pyproject\.toml|Cargo\.toml|go\.mod|pom\.xml|composer\.json|Gemfile|CMakeLists\.txt|Makefile|.*\.(sln|xcodeproj|uproject|csproj))$/;
const BUNDLE = /\.(app|photoslibrary|musiclibrary|bundle|framework|logicx|band|fcpbundle|imovielibrary|pages|numbers|key|rtfd|lrdata|lrlibrary)$/i;

class TidyError extends Error {}

const slashes = (path) => path.split(sep).join('/');
const size = (bytes) => (bytes < 1e6 ? `${Math.ceil(bytes / 1000)} KB` : bytes < 1e9 ? `${(bytes / 1e6).toFixed(1)} MB` : `${(bytes / 1e9).toFixed(1)} GB`);
const extension = (path) => extname(path).slice(1).toLowerCase();
const kindOf = (path) => KIND_OF.get(extension(path)) ?? 'other';

function walk(root) {
  const found = { files: [], whole: [], left: 0, empty: [] };
  const visit = (folder) => {
    const names = readdirSync(folder).sort();
    if (folder !== root && (BUNDLE.test(folder) || names.some((name) => WHOLE.test(name)))) return void found.whole.push(slashes(relative(root, folder)));
    if (names.length === 0) found.empty.push(slashes(relative(root, folder)));
    for (const name of names) {
      // Hidden files belong to programs.
      if (name.startsWith('.') || /^(desktop\.ini|thumbs\.db)$/i.test(name)) continue;
      const path = join(folder, name);
      const status = lstatSync(path);
      // A plan has a line for each file, and a tab between its places.
      if (status.isSymbolicLink() || /[\t\r\n]/.test(name)) found.left++;
      else if (status.isDirectory()) visit(path);
      else if (status.isFile()) found.files.push({ path: slashes(relative(root, path)), size: status.size, changed: status.mtime });
    }
  };
  visit(root);
  return found;
}

function head(file, length) {
  const handle = openSync(file, 'r');
  try {
    const bytes = Buffer.alloc(length);
    return bytes.subarray(0, readSync(handle, bytes, 0, length, 0));
  } finally {
    closeSync(handle);
  }
}

/** The date that a camera wrote ("2026:07:14 18:03:22"): it stands near the start, in all formats that carry it. */
function taken(file) {
  if (kindOf(file) !== 'photos') return null;
  const text = head(file, 262_144).toString('latin1');
  const stamps = [...text.matchAll(/((?:19|20)\d\d):([01]\d):([0-3]\d) ([0-2]\d):([0-5]\d):([0-5]\d)\0/g)];
  // The first is often the last change, the date of taking comes after it and is never later.
  return stamps.map(([, ...parts]) => parts).sort((a, b) => (a.join('') < b.join('') ? -1 : 1))[0] ?? null;
}

/** Phones and messengers write the date into the name, where they drop it from the picture. */
function named(path) {
  // Both signs between its parts are the same: "2023-1015" is the number of a bill.
  const found = /(?:^|\D)((?:19|20)\d\d)([-_.]?)(\d\d)\2(\d\d)(?:[-_ T.]+(?:at )?([01]\d|2[0-3])[-_.:]?([0-5]\d)[-_.:]?([0-5]\d))?(?!\d)/.exec(basename(path));
  if (!found) return null;
  const [, year, , month, day, ...time] = found;
  const date = new Date(`${year}-${month}-${day}T00:00:00Z`);
  return Number.isNaN(date.getTime()) || date.getUTCDate() !== Number(day) ? null : [year, month, day, ...time];
}

function dateOf(root, { path, changed }) {
  const two = (value) => String(value).padStart(2, '0');
  const local = [changed.getFullYear(), changed.getMonth() + 1, changed.getDate(), changed.getHours(), changed.getMinutes(), changed.getSeconds()].map(two);
  const [year, month, day, ...time] = taken(join(root, path)) ?? named(path) ?? local;
  return { year, month, day, time: time[0] ? time.join('.') : '' };
}

function equalFiles(root, files) {
  const groups = (list, key) => {
    const found = new Map();
    for (const each of list) found.set(key(each), [...(found.get(key(each)) ?? []), each]);
    return [...found.values()].filter((group) => group.length > 1);
  };
  const digest = (bytes) => createHash('sha256').update(bytes).digest('hex');
  const whole = ({ path }) => {
    const sum = createHash('sha256');
    const handle = openSync(join(root, path), 'r');
    const part = Buffer.alloc(4_194_304);
    for (let read = readSync(handle, part); read > 0; read = readSync(handle, part)) sum.update(part.subarray(0, read));
    closeSync(handle);
    return sum.digest('hex');
  };
  const memo = (read) => {
    const known = new Map();
    return (each) => known.get(each) ?? known.set(each, read(each)).get(each);
  };
  return groups(
    files.filter((file) => file.size > 0),
    (file) => file.size,
  )
    .flatMap((group) =>
      groups(
        group,
        memo(({ path }) => digest(head(join(root, path), 65_536))),
      ),
    )
    .flatMap((group) => groups(group, memo(whole)))
    .sort((a, b) => b[0].size * (b.length - 1) - a[0].size * (a.length - 1));
}

const some = (list, most, words = (each) => each) => [
  ...list.slice(0, most).map((each) => `  ${words(each)}`),
  ...(list.length > most ? [`  … and ${list.length - most} more`] : []),
];

function look(root) {
  const { files, whole, left, empty } = walk(root);
  const lines = [`${files.length} files, ${size(files.reduce((sum, file) => sum + file.size, 0))}`];
  for (const kind of [...Object.keys(KINDS), 'other']) {
    const of = files.filter(({ path }) => kindOf(path) === kind);
    if (of.length === 0) continue;
    const years = [...new Set(of.map((file) => dateOf(root, file).year))].sort();
    const types = [...new Set(of.map(({ path }) => extension(path) || 'no ending'))];
    lines.push(
      `${kind}: ${of.length}, ${size(of.reduce((sum, file) => sum + file.size, 0))}, ${years.length > 1 ? `${years[0]} to ${years.at(-1)}` : years[0]} (${types.slice(0, 8).join(', ')})`,
    );
    lines.push(...some(of, 6, ({ path }) => path));
  }
  const equal = equalFiles(root, files);
  if (equal.length > 0) {
    const spare = equal.reduce((sum, group) => sum + group[0].size * (group.length - 1), 0);
    lines.push(`Equal to the byte: ${equal.length} groups, ${size(spare)} to gain`, ...some(equal, 25, (group) => group.map(({ path }) => path).join('  =  ')));
  }
  if (whole.length > 0) lines.push('Left whole, because their files belong together:', ...some(whole, 25));
  if (empty.length > 0) lines.push('Empty folders:', ...some(empty, 25));
  if (left > 0) lines.push(`${left} link(s) or names with a tab or line break left alone`);
  console.log(lines.join('\n'));
}

const clean = (name) =>
  name
    .replace(/[\\:*?"<>|\u0000-\u001f]/g, '-')
    .replace(/\s+/g, ' ')
    .replace(/ +(?=\.|$)/g, '')
    .replace(/(?<=[^.])\.+$/, '')
    .trim();

function plan(root, pattern, file, kinds) {
  const wanted = kinds?.split(',');
  const unknown = wanted?.filter((kind) => !KINDS[kind] && kind !== 'other') ?? [];
  if (unknown.length > 0) throw new TidyError(`There is no kind "${unknown[0]}": ${Object.keys(KINDS).join(', ')}, other.`);
  if (existsSync(file)) throw new TidyError(`${file} exists already: choose another name.`);
  const used = new Set();
  const lines = [];
  for (const each of walk(root).files) {
    const { path } = each;
    if (wanted && !wanted.includes(kindOf(path))) continue;
    const ext = extension(path);
    const values = { ...dateOf(root, each), kind: kindOf(path), ext, name: basename(path, extname(path)) };
    const filled = pattern.replace(/\{(\w+)\}/g, (all, key) => {
      if (!(key in values)) throw new TidyError(`The pattern knows no ${all}: ${Object.keys(values).join(', ')}.`);
      return values[key];
    });
    const target = filled.split('/').map(clean).filter(Boolean).join('/');
    let free = target;
    for (let count = 2; used.has(free.toLowerCase()); count++) free = target.replace(/(\.[^./]*)?$/, ` (${count})$1`);
    used.add(free.toLowerCase());
    if (free !== path) lines.push(`${path}\t${free}`);
  }
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, lines.map((line) => `${line}\n`).join(''), { flag: 'wx' });
  console.log([`${file}: ${lines.length} files`, ...some(lines, 25)].join('\n'));
}

function readPairs(file) {
  const lines = readFileSync(file, 'utf8')
    .replace(/^\ufeff/, '')
    .split(/\r?\n/)
    .filter((line) => line.trim());
  return lines.map((line) => {
    const pair = line.split('\t');
    if (pair.length !== 2 || !pair[0] || !pair[1]) throw new TidyError(`Not an old and a new place with a tab between: ${line}`);
    return pair;
  });
}

/** Everything is checked before the first file moves. Names that differ in case are one on most computers, but may go back to where they were. */
function checkPairs(root, pairs, areOld) {
  const inside = (path) => !isAbsolute(path) && !/^[A-Za-z]:/.test(path) && !path.split(/[/\\]/).includes('..');
  const leaving = new Set(pairs.map(([from]) => resolve(root, from)));
  const targets = new Set();
  const problems = pairs.flatMap(([from, to]) => {
    const target = resolve(root, to);
    const key = areOld ? target : target.toLowerCase();
    const twice = targets.has(key);
    targets.add(key);
    if (!inside(from) || !inside(to)) return [`leads out of the folder: ${from} -> ${to}`];
    if (!existsSync(join(root, from))) return [`does not exist: ${from}`];
    if (twice) return [`two files would get this place: ${to}`];
    return existsSync(target) && !leaving.has(target) && target.toLowerCase() !== resolve(root, from).toLowerCase() ? [`is taken: ${to}`] : [];
  });
  if (problems.length > 0) throw new TidyError(['Nothing was moved. The plan needs changes:', ...some(problems, 20)].join('\n'));
}

function removeEmpty(root, folder) {
  const path = join(root, folder);
  try {
    if (folder === '.' || readdirSync(path).length > 0) return;
    rmdirSync(path);
  } catch {
    // In use, or not ours to remove: it stays, and the files have moved all the same.
    return;
  }
  removeEmpty(root, dirname(folder));
}

function movePairs(root, pairs, areOld = false) {
  checkPairs(root, pairs, areOld);
  const done = [];
  const step = (from, to) => {
    mkdirSync(dirname(to), { recursive: true });
    if (existsSync(to)) throw new Error(`${to} is taken`);
    renameSync(from, to);
    done.push([to, from]);
  };
  try {
    // Files whose places are wanted step aside first: they may be changing places.
    const wanted = new Set(pairs.map(([, to]) => resolve(root, to).toLowerCase()));
    const moves = pairs.map(([from, to], index) => {
      const [now, then] = [join(root, from), join(root, to)];
      if (!wanted.has(resolve(now).toLowerCase())) return [now, then];
      const aside = join(dirname(now), `${basename(now)}.moving-${index}`);
      step(now, aside);
      return [aside, then];
    });
    for (const [now, then] of moves) step(now, then);
  } catch (error) {
    for (const [now, before] of done.reverse()) renameSync(now, before);
    throw new TidyError(`Nothing was moved, because one file could not be: ${error.message}`);
  }
  for (const folder of new Set(pairs.map(([from]) => dirname(from)))) removeEmpty(root, folder);
}

function move(root, file) {
  const pairs = readPairs(file).filter(([from, to]) => from !== to);
  if (pairs.length === 0) throw new TidyError('The plan is empty.');
  const log = join(root, `moved-${new Date().toISOString().slice(0, 19).replace(/[T:]/g, '-')}.txt`);
  checkPairs(root, pairs);
  // Written first: whatever happens, it is known what was where.
  writeFileSync(log, pairs.map(([from, to]) => `${to}\t${from}\n`).join(''), { flag: 'wx' });
  try {
    movePairs(root, pairs);
  } catch (error) {
    // Any other failure left some files in their new places.
    if (error instanceof TidyError) rmSync(log);
    throw error;
  }
  console.log(`Moved ${pairs.length} files. To undo: tidy.mjs undo FOLDER "${basename(log)}"`);
}

/** What was deleted since can't come back, and nothing gives way to it: the others return. */
function undo(root, file) {
  let pairs = readPairs(existsSync(file) ? file : join(root, file));
  const left = [];
  const leave = (reason, stays) => {
    const found = pairs.filter(stays);
    left.push(...found.map(([from, to]) => `${reason}: ${from} -> ${to}`));
    pairs = pairs.filter((pair) => !found.includes(pair));
    return found.length > 0;
  };
  leave('no longer there', ([from]) => !existsSync(join(root, from)));
  const place = (path) => resolve(root, path).toLowerCase();
  const isTaken = ([, to]) => existsSync(join(root, to)) && !pairs.some(([from]) => place(from) === place(to));
  while (leave('its old place is taken', isTaken));
  if (pairs.length > 0) movePairs(root, pairs, true);
  console.log([`Moved ${pairs.length} files back.`, ...(left.length > 0 ? [`Left ${left.length}:`, ...some(left, 25)] : [])].join('\n'));
}

try {
  const [command, folder, ...rest] = process.argv.slice(2);
  const run = { look, plan, move, undo }[command];
  if (!run || !folder || (command !== 'look' && !rest[0]) || (command === 'plan' && !rest[1]))
    throw new TidyError('Usage: tidy.mjs look FOLDER | plan FOLDER PATTERN PLAN [KINDS] | move FOLDER PLAN | undo FOLDER LOG');
  if (!existsSync(folder)) throw new TidyError(`${folder} does not exist.`);
  run(resolve(folder), ...rest);
} catch (error) {
  if (!(error instanceof TidyError) && !error.code) throw error;
  console.error(error.message);
  process.exitCode = 1;
}
