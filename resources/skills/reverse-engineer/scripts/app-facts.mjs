#!/usr/bin/env node
// Tells from an installed app's folder what it is made with and which words its screens use, each with the file that shows it:
//   node app-facts.mjs FOLDER [WORDS]      WORDS: only texts that hold one of these ("export,print")
// Only reads. Takes no code out: names of parts, settings, and texts that the person sees.
import { closeSync, existsSync, lstatSync, openSync, readdirSync, readFileSync, readSync } from 'node:fs';
import { basename, extname, join, relative, resolve } from 'node:path';

/**
 * Checked between folders, so the folder being read is finished and the list can grow somewhat
 * longer.
 */
const MOST_FILES = 60_000;

/** A file name that gives away a technology. */
const SIGNS = [
  [/(^|\/)(app\.asar|electron\.exe|Electron Framework\.framework)$/, 'Electron: web pages with a Node.js process behind them'],
  [/(^|\/)(WebView2Loader\.dll|libwebkit2gtk.*\.so.*)$/, "pages in the system's web view"],
  [/(^|\/)(flutter_windows\.dll|libflutter.*\.so|App\.framework\/flutter_assets)$/, 'Flutter'],
  [/(^|\/)(lib)?Qt[56]Core\b.*$|QtCore\.framework$/, 'Qt'],
  [/\.runtimeconfig\.json$|(^|\/)(coreclr\.dll|libcoreclr\.so|mscorlib\.dll)$/, '.NET'],
  [/(^|\/)(PresentationFramework\.dll)$/, 'WPF screens'],
  [/(^|\/)(UnityPlayer\.(dll|so)|GameAssembly\.dll)$/, 'Unity'],
  [/(^|\/)(jvm\.dll|libjvm\.(so|dylib))$|\.jar$/, 'Java'],
  [/(^|\/)(python3\d+\.dll|libpython3.*|base_library\.zip)$/, 'Python'],
  [/(^|\/)(sqlite3?\.dll|libsqlite3.*|better_sqlite3\.node)$/, 'SQLite: keeps its data in a local database'],
  [/(^|\/)(ffmpeg(\.exe|\.dll)?|libavcodec.*)$/, 'FFmpeg for sound and video'],
  [/(^|\/)(Sparkle\.framework|Squirrel.*|app-update\.yml)$/, 'updates itself'],
  [/\.(onnx|gguf|mlmodelc|tflite)$/, 'a machine-learning model that runs on the computer'],
];

class FactsError extends Error {}

function walk(root) {
  const files = [];
  const folders = [root];
  while (folders.length > 0 && files.length < MOST_FILES) {
    const folder = folders.pop();
    let names = [];
    try {
      names = readdirSync(folder);
    } catch {
      // A folder that isn't ours to read tells nothing.
    }
    for (const name of names) {
      const path = join(folder, name);
      const status = lstatSync(path);
      // lstatSync sees the link itself. Following links could lead round in circles or out of the
      // folder.
      if (status.isSymbolicLink()) continue;
      // A folder can be a sign too, such as a .framework, so the result can hold folders besides
      // files. The patterns expect forward slashes.
      if (SIGNS.some(([pattern]) => pattern.test(path.replaceAll('\\', '/')))) files.push(path);
      else if (status.isFile()) files.push(path);
      if (status.isDirectory()) folders.push(path);
    }
  }
  return files;
}

/** The list of files at the start of an Electron archive, and a way to read one of them. */
function openArchive(file) {
  // The handle stays open for later calls of read(), so the caller has to call close() when done.
  const handle = openSync(file, 'r');
  const read = (at, length) => {
    const bytes = Buffer.alloc(length);
    readSync(handle, bytes, 0, length, at);
    return bytes;
  };
  const head = read(0, 16);
  // The contents begin 8 bytes plus the number at byte 4 into the archive. With 1000 there, an
  // entry with offset 20 is read from 1028.
  const start = 8 + head.readUInt32LE(4);
  const index = JSON.parse(read(16, head.readUInt32LE(12)).toString('utf8'));
  const entries = new Map();
  const visit = (node, path) => {
    for (const [name, entry] of Object.entries(node.files ?? {})) {
      // Unpacked entries have their contents outside the archive, and entries without an offset
      // give no place to read from: both are left out.
      if (entry.files) visit(entry, `${path}${name}/`);
      else if (!entry.unpacked && entry.offset !== undefined) entries.set(path + name, entry);
    }
  };
  visit(index, '');
  return {
    names: [...entries.keys()],
    read: (name) => read(start + Number(entries.get(name).offset), entries.get(name).size).toString('utf8'),
    close: () => closeSync(handle),
  };
}

/** Screens of GTK and Qt programs are files of their own, with their words in them. */
const isScreen = (path) => path.endsWith('.ui');
const isTexts = (path) =>
  isScreen(path) ||
  (/(^|\/)(locales?|i18n|lang(uages?)?|translations?|messages|[a-z]{2}([-_][A-Z]{2})?\.lproj)\//i.test(path) && /\.(json|strings|properties)$/.test(path));
/**
 * The language needs a separator or an end on both sides: locales/en-US.json counts as English,
 * lang/end.json doesn't.
 */
const isEnglish = (path) => isScreen(path) || /(^|[/_.-])(en|en[-_](US|GB)|Base)([/_.-]|$)/.test(path);

/** Nothing for a damaged file, or one of another kind with this ending. */
function parsed(text) {
  try {
    // JSON.parse rejects a byte order mark, so it is removed first.
    return JSON.parse(text.replace(/^\ufeff/, ''));
  } catch {
    return null;
  }
}

function textsIn(name, text) {
  if (isScreen(name)) {
    const found = text.matchAll(/<(?:string|[^>]* translatable="yes"[^>]*)>([^<]+)</g);
    // An underscore before a letter marks an access key in GTK: _Save becomes Save.
    return [...found].map(([, words]) => words.replace(/&amp;|[_&](?=\w)/g, (sign) => (sign === '&amp;' ? '&' : '')).trim());
  }
  // Takes what stands after the equals sign, with or without quotes: "save" = "Save file"; gives
  // Save file. Escapes stay as written.
  if (extname(name) !== '.json') return [...text.matchAll(/=\s*"?((?:[^"\\\n]|\\.)+)"?/g)].map(([, words]) => words.trim());
  // Walks nested objects and lists down to their strings; keys, numbers and null give nothing.
  const all = (value) => (typeof value === 'string' ? [value] : value && typeof value === 'object' ? Object.values(value).flatMap(all) : []);
  return all(parsed(text));
}

function study(folder, wanted) {
  const root = resolve(folder);
  if (!existsSync(root)) throw new FactsError(`${folder} does not exist.`);
  const files = walk(root);
  const place = (path) => relative(root, path).replaceAll('\\', '/') || basename(path);
  const facts = new Map();
  // The first file that shows a fact stays as its evidence, and facts are printed in the order
  // they were found.
  const add = (fact, evidence) => facts.has(fact) || facts.set(fact, evidence);
  for (const file of files) {
    const path = file.replaceAll('\\', '/');
    for (const [pattern, fact] of SIGNS) if (pattern.test(path)) add(fact, place(file));
  }
  // Files on disk and in archives get the same shape, a name and a read() that loads the text when
  // called, so listing them costs no reading.
  const sources = files.map((file) => ({ name: place(file), read: () => readFileSync(file, 'utf8') }));
  const archives = files
    .filter((file) => basename(file) === 'app.asar')
    .flatMap((file) => {
      try {
        return [{ file, archive: openArchive(file) }];
      } catch {
        add("an archive that can't be read", place(file));
        return [];
      }
    });
  for (const { file, archive } of archives) {
    for (const name of archive.names) sources.push({ name: `${place(file)}/${name}`, read: () => archive.read(name) });
  }

  const packages = sources.filter(({ name }) => /(^|\/)package\.json$/.test(name) && !name.includes('node_modules/'));
  // Files on disk come before those in archives, so they fill these three places first.
  for (const { name, read } of packages.slice(0, 3)) {
    const manifest = parsed(read());
    if (!manifest) continue;
    const { productName, name: own, version, dependencies = {} } = manifest;
    add(`${productName ?? own ?? 'app'} ${version ?? ''}`.trim(), name);
    if (Object.keys(dependencies).length > 0) add(`uses ${Object.keys(dependencies).slice(0, 60).join(', ')}`, name);
  }
  // Takes the innermost package: node_modules/a/node_modules/b/package.json gives b. The set
  // counts a package once, even if it lies in several places.
  const modules = new Set(sources.flatMap(({ name }) => /node_modules\/((?:@[^/]+\/)?[^/]+)\/package\.json$/.exec(name)?.[1] ?? []));
  if (modules.size > 0) add(`ships ${modules.size} packages, among them ${[...modules].slice(0, 40).join(', ')}`, 'node_modules');
  // Latin-1 can decode any bytes. The pattern lets through single words and hyphens, so values
  // with dots or spaces fall out.
  const kinds = new Set(
    files.flatMap((file) =>
      basename(file) === 'Info.plist' ? [...readFileSync(file, 'latin1').matchAll(/<string>([\w-]+)<\/string>/g)].map(([, word]) => word) : [],
    ),
  );
  if (kinds.size > 0) add(`declares ${[...kinds].slice(0, 40).join(', ')}`, 'Info.plist');

  const languages = sources.filter(({ name }) => isTexts(name) && !name.includes('node_modules/'));
  const english = languages.filter(({ name }) => isEnglish(name));
  const texts = new Map();
  for (const { name, read } of english.length > 0 ? english : languages.slice(0, 3)) {
    // Keeps texts of 3 to 159 characters. One that occurs in several files is kept once, with the
    // first file's name.
    for (const words of textsIn(name, read())) if (words.length > 2 && words.length < 160 && !texts.has(words)) texts.set(words, name);
  }
  // The wanted words arrive in lower case, so each text is lowered for the comparison; without
  // them all texts pass.
  const chosen = [...texts].filter(([words]) => !wanted || wanted.some((each) => words.toLowerCase().includes(each)));
  // Not earlier: the loop over the texts above still reads from the archives.
  for (const { archive } of archives) archive.close();

  console.log(`${files.length} files${files.length >= MOST_FILES ? ' and more' : ''}`);
  for (const [fact, evidence] of facts) console.log(`- ${fact}  [${evidence}]`);
  if (languages.length > 0) console.log(`- texts in ${languages.length} files  [${languages[0].name}]`);
  console.log(`\n${chosen.length} texts of its screens${chosen.length > 250 ? ', the first 250 (give words to choose)' : ''}:`);
  for (const [words] of chosen.slice(0, 250)) console.log(`  ${words.replace(/\s+/g, ' ')}`);
}

try {
  const [folder, words] = process.argv.slice(2);
  if (!folder) throw new FactsError('Usage: app-facts.mjs FOLDER [WORDS]');
  study(folder, words?.toLowerCase().split(','));
} catch (error) {
  // Errors from the file system carry a code and are shown as a plain message, like a FactsError.
  // Others are thrown on with their stack.
  if (!(error instanceof FactsError) && !error.code) throw error;
  console.error(error.message);
  process.exitCode = 1;
}
