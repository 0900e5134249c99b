/** Puts the typefaces that brand books can use into a folder, with a list of their files. All of them may be passed on. */
import { copyFile, mkdir, readdir, readFile, writeFile } from 'node:fs/promises';
import { createRequire } from 'node:module';
import { dirname, join } from 'node:path';

const require = createRequire(import.meta.url);
const readJson = async (path) => JSON.parse(await readFile(path, 'utf8'));

/** A variable file holds every weight; else the book takes the regular and the bold one. */
async function facesOf(source) {
  const folder = dirname(require.resolve(`${source}/package.json`));
  const [names, ranges, { id, variable }] = await Promise.all([
    readdir(join(folder, 'files')),
    readJson(join(folder, 'unicode.json')),
    readJson(join(folder, 'metadata.json')),
  ]);
  const isVariable = source.includes('-variable/');
  const weights = isVariable ? { wght: `${variable.wght.min} ${variable.wght.max}` } : { 400: '400', 700: '700' };
  // PDF files can take single weights only from the older format.
  const ending = isVariable ? 'woff2' : 'woff';
  const faces = Object.entries(ranges).flatMap(([script, range]) =>
    Object.entries(weights).map(([part, weight]) => ({ file: `${id}-${script}-${part}-normal.${ending}`, script, range, weight })),
  );
  return { id, folder, faces: faces.filter(({ file }) => names.includes(file)) };
}

export async function buildBrandFonts(target) {
  const shelf = await readJson(new URL('./font-shelf.json', import.meta.url));
  await mkdir(target, { recursive: true });
  const families = await Promise.all(
    Object.entries(shelf).map(async ([family, source]) => {
      const { id, folder, faces } = await facesOf(source);
      await Promise.all([
        copyFile(join(folder, 'LICENSE'), join(target, `${id}-LICENSE.txt`)),
        ...faces.map(({ file }) => copyFile(join(folder, 'files', file), join(target, file))),
      ]);
      return [family, faces];
    }),
  );
  await writeFile(join(target, 'fonts.json'), JSON.stringify(Object.fromEntries(families)));
}
