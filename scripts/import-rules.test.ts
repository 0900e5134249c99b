/** Holds every import to the table "Where things are" of CONTRIBUTING.md. Tests may reach for anything. */
import { readdirSync, readFileSync } from 'node:fs';
import { dirname, join, relative } from 'node:path';
import { parseSync } from 'vite';
import { expect, it } from 'vitest';

/**
 * Turns the table into a map from each folder to the names it may import, then parses the source
 * files and follows their imports back to folders of that table. The test collects one sentence
 * for each forbidden import and expects none, so a failure shows them together.
 */
const ROOT = join(import.meta.dirname, '..');
const SOURCES = ['app/src', 'app/packages', 'app/browser-extension', 'packages', 'platform'];
const UNBOUND = /\.test\.tsx?$|\.page\.tsx$|(?:^|\/)(?:test|test-app|testing|dev|node_modules|build|dist)\/|(?:^|\/)bench\.ts$|\.d\.ts$/;

const inTicks = (cell: string) => [...cell.matchAll(/`([^`]+)`/g)].map(([, text]) => text!);
const nameOf = (folder: string) => folder.slice(folder.lastIndexOf('/') + 1);

/**
 * Takes what follows the header's last column up to the first blank line, less the dashes under
 * the header. With that column worded otherwise the map stays empty, and the test reports each
 * file as lying in no folder.
 */
const [, table = ''] = readFileSync(join(ROOT, 'CONTRIBUTING.md'), 'utf8').split('| may import |\n');
const rows = table.split('\n\n')[0]!.split('\n').slice(1);
/** What the files of each folder may import, by the names of the folders. */
const allowed = new Map(
  rows.flatMap((row) => {
    // A row starts with a bar, so the first piece is empty: folders are in the first column,
    // imports in the third.
    const [, folders = '', , imports = ''] = row.split('|');
    return inTicks(folders).map((folder) => [folder, inTicks(imports)] as const);
  }),
);

/**
 * The slash keeps `app/src/main` from claiming `app/src/main-x/a.ts`. The first match in table
 * order wins, so a nested folder has to stand above its parent.
 */
const folderOf = (path: string) => [...allowed.keys()].find((folder) => path.startsWith(`${folder}/`));

function importsOf(file: string): string[] {
  const code = readFileSync(join(ROOT, file), 'utf8');
  const { module } = parseSync(file, code);
  // The range includes the quotes, so one character is cut from each end.
  const dynamic = module.dynamicImports.map(({ moduleRequest: { start, end } }) => code.slice(start + 1, end - 1));
  const passedOn = module.staticExports.flatMap(({ entries }) => entries.flatMap(({ moduleRequest }) => moduleRequest?.value ?? []));
  return [...module.staticImports.map(({ moduleRequest }) => moduleRequest.value), ...passedOn, ...dynamic];
}

/** The folder of the table that an import leads to; nothing for packages from elsewhere. */
function targetOf(file: string, name: string): string | undefined {
  // From app/src/main/a.ts, `../documents` becomes `app/src/documents/`; the added slash lets an
  // import of the folder itself match.
  if (name.startsWith('.')) return folderOf(`${relative(ROOT, join(ROOT, dirname(file), name)).replaceAll('\\', '/')}/`);
  const own = /^@agent-vantle\/([^/]+)/.exec(name)?.[1];
  return own && [...allowed.keys()].find((folder) => !folder.startsWith('app/src/') && nameOf(folder) === own);
}

it('every import runs the way that CONTRIBUTING.md says', () => {
  const bound = SOURCES.flatMap((folder) => readdirSync(join(ROOT, folder), { recursive: true, encoding: 'utf8' }).map((file) => join(folder, file)))
    .map((file) => file.replaceAll('\\', '/'))
    .filter((file) => /\.tsx?$/.test(file) && !UNBOUND.test(file));
  // Without this, a scan that found no files would pass.
  expect(bound.length).toBeGreaterThan(500);
  const wrong = bound.flatMap((file) => {
    const from = folderOf(file);
    if (!from) return `${file} lies in no folder of the table.`;
    return importsOf(file).flatMap((name) => {
      const to = targetOf(file, name);
      return !to || to === from || allowed.get(from)!.includes(nameOf(to)) ? [] : `${file} may not import ${name}.`;
    });
  });
  expect(wrong).toEqual([]);
});
