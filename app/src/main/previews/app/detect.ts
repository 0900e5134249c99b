/** What of a project can be shown live: one HTML file with its neighbours, or an app with a script that runs or builds it. */

import { existsSync, readFileSync } from 'node:fs';
import { basename, dirname, join, relative, resolve } from 'node:path';
import { inside, insideFolder } from '../../../base/inside';
import { isFile } from '../../on-disk';
import { findProjectFile } from '../../vantle/files/project-search';

export const WEB_FILE = /\.html?$/i;

export interface Manifest {
  scripts: Record<string, unknown>;
  dependencies?: object;
  devDependencies?: object;
}

export type Found = { kind: 'static'; entry: string } | { kind: 'node'; dir: string; pkg: Manifest };

/** Package names in the order of the manifest. */
const packagesOf = ({ dependencies, devDependencies }: Manifest): string[] => Object.keys({ ...dependencies, ...devDependencies });

export const lacksPackages = (dir: string, pkg: Manifest): boolean => packagesOf(pkg).length > 0 && !existsSync(join(dir, 'node_modules'));

/** The script that serves the app; without one it is built. */
export const serverScript = ({ scripts }: Manifest): string | undefined =>
  [scripts.dev, scripts.start].find((entry): entry is string => typeof entry === 'string');

function readManifest(folder: string): { pkg: Manifest; text: string } | null {
  try {
    const file = join(folder, 'package.json');
    // Reading a pipe would never end.
    if (!isFile(file)) return null;
    const text = readFileSync(file, 'utf8');
    const pkg = JSON.parse(text) as Manifest;
    const runs = typeof pkg?.scripts === 'object' && ['dev', 'start', 'build'].some((name) => typeof pkg.scripts?.[name] === 'string');
    return runs ? { pkg, text } : null;
  } catch {
    // No manifest, or none that a package manager would take.
    return null;
  }
}

/** A video project's pages are its scenes: they are looked at one by one. */
const makesVideos = (pkg: Manifest, text: string) =>
  packagesOf(pkg).some((name) => name === 'remotion' || name.startsWith('@remotion/')) || /hyperframes/i.test(text);

export function detect(root: string, file?: string): Found | null {
  const known = file && findProjectFile(root, file);
  const hint = file && resolve(root, known ? relative(root, known) : file);
  const start = hint ? dirname(hint) : root;

  for (let folder = insideFolder(start, root) ? start : root; insideFolder(folder, root); folder = dirname(folder)) {
    const found = readManifest(folder);
    if (found) {
      const { pkg, text } = found;
      const page = hint && WEB_FILE.test(hint) && isFile(hint) && inside(root, hint);
      if (page && (makesVideos(pkg, text) || !/^index\.html?$/i.test(basename(hint)))) return { kind: 'static', entry: hint };
      return { kind: 'node', dir: folder, pkg };
    }
    if (dirname(folder) === folder) break;
  }

  if (hint && WEB_FILE.test(hint) && existsSync(hint)) return { kind: 'static', entry: hint };
  const usual = [hint && join(dirname(hint), 'index.html'), join(root, 'index.html'), join(root, 'public', 'index.html')];
  const entry = usual.find((path) => path && isFile(path) && inside(root, path)) || findProjectFile(root, 'index.html');
  return entry ? { kind: 'static', entry } : null;
}
