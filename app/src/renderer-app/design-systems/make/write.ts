/** Writes what the window and the agent read of the styles: token sheets, guides, pages and pictures. */
import { execFileSync } from 'node:child_process';
import { copyFileSync, existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { dirname, join } from 'node:path';
import { rowOf } from './catalog';
import { faultsOf } from './check';
import { guideOf } from './guide';
import { samplePage } from './sample-page';
import { skillText } from './skill';
import { FOLDER, readSources, type StyleSource } from './source';
import { templatePage } from './template';
import { tokensCss } from './tokens';

const PICTURES = ['preview.webp', 'site.webp'];

function put(path: string, text: string): void {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, text);
}

/** What the agent is given when a person chose the style. */
function writeForAgent(style: StyleSource, folder: string): void {
  put(join(folder, 'DESIGN.md'), guideOf(style));
  put(join(folder, 'tokens.css'), tokensCss(style));
  if (style.template) put(join(folder, 'template.html'), templatePage(style));
}

function writeForWindow(style: StyleSource, folder: string): void {
  if (style.template) writeForAgent(style, folder);
  else put(join(folder, 'tokens.css'), tokensCss(style));
  put(join(folder, 'samples/landing.html'), style.template ? templatePage(style) : samplePage(style));
  for (const name of PICTURES) {
    const picture = join(FOLDER, style.id, name);
    if (existsSync(picture)) copyFileSync(picture, join(folder, name));
  }
}

/** The window's catalog is kept with its sources, so that it can be read and checked without a build. */
function writeCatalog(styles: readonly StyleSource[]): void {
  const file = join(FOLDER, '../src/styles-screen/catalog.ts');
  const rows = JSON.stringify(styles.map(rowOf));
  const input = `/** Written by the build from the styles in design-systems; change it there. */
import type { DesignStyle } from './design-styles';

export const CATALOG: readonly DesignStyle[] = ${rows};
`;
  const biome = createRequire(import.meta.url).resolve('@biomejs/biome/bin/biome');
  const text = execFileSync(process.execPath, [biome, 'format', `--stdin-file-path=${file}`], { input, encoding: 'utf8', stdio: ['pipe', 'pipe', 'inherit'] });
  if (!existsSync(file) || readFileSync(file, 'utf8') !== text) writeFileSync(file, text);
}

/** `window` is served beside the page, `skill` is what the agent can load; both are written anew. */
export function writeStyles(folders: { window: string; skill: string }): void {
  const styles = readSources();
  const faults = styles.flatMap(faultsOf);
  if (faults.length) throw new Error(`The design styles need mending.\n${faults.join('\n')}`);
  for (const folder of Object.values(folders)) rmSync(folder, { recursive: true, force: true });
  for (const style of styles) {
    writeForWindow(style, join(folders.window, style.id));
    writeForAgent(style, join(folders.skill, 'styles', style.id));
  }
  put(join(folders.skill, 'SKILL.md'), skillText(styles));
  writeCatalog(styles);
}
