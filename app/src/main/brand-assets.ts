/** Reads the colours of a project's logos and pictures. Pictures are decoded in a hidden page, never in this process. */
import { readdirSync, realpathSync, statSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { extname, join, relative, resolve } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import type { Session } from 'electron';
import type { BrandAnalyzeResult } from '../base/page-results';
import { writeInto } from '../base/write-into';
import { isFile, readable, writable } from '../brand-kit/project-files';
import { guard } from './page-check/guard';
import { withHiddenPage } from './page-check/hidden-page';

/**
 * Both fields are unchecked input: an empty or absent one takes its default, anything else is
 * turned into a string and must pass the path checks.
 */
export type AnalyzeBrandAssets = (request: { dir?: unknown; out?: unknown }, projectFolder: string) => Promise<BrandAnalyzeResult>;

export interface BrandAssetsParts {
  BrowserWindow: typeof import('electron').BrowserWindow;
  /** A store that no other kind of job uses: its rules are those of one project at a time. */
  session: () => Session;
}

/**
 * Keyed by lower-case extension. Each raster extension that `FILES` lets through needs an entry
 * here, or its data URL would have no valid type; SVG has none because it is read as text.
 */
const RASTER: Record<string, string> = { png: 'image/png', jpg: 'image/jpeg', jpeg: 'image/jpeg', webp: 'image/webp' };
const FILES = /\.(png|jpe?g|webp|svg)$/i;
const MAX_BYTES = 40 * 1024 * 1024;
const MAX_FILES = 40;
const COLUMN_WIDTH = 160;
const PREVIEW_HEIGHT = 220;
const PAINT_MS = 300;

/** Runs in the page. */
const READ = `async (source) => {
  const image = new Image();
  image.src = source;
  await image.decode();
  const { naturalWidth: width, naturalHeight: height } = image;
  const pixels = (w, h, ground) => {
    const surface = Object.assign(document.createElement('canvas'), { width: w, height: h }).getContext('2d');
    if (ground) {
      surface.fillStyle = ground;
      surface.fillRect(0, 0, w, h);
    }
    surface.drawImage(image, 0, 0, w, h);
    return surface.getImageData(0, 0, w, h).data;
  };
  const scale = Math.min(1, 240 / Math.max(width, height));
  const rgba = pixels(Math.max(1, Math.round(width * scale)), Math.max(1, Math.round(height * scale)));
  const small = pixels(64, 64, '#fff');
  let sum = 0;
  for (let at = 0; at < small.length; at += 4) sum += 0.299 * small[at] + 0.587 * small[at + 1] + 0.114 * small[at + 2];
  return { rgba: Array.from(rgba), size: [width, height], brightness: Math.round((sum / 4096 / 255) * 100) / 100 };
}`;

interface ReadPicture {
  rgba: number[];
  size: [number, number];
  brightness: number;
}

export function createBrandAssets({ BrowserWindow, session }: BrandAssetsParts): AnalyzeBrandAssets {
  // Settles input, output and file names first, so that a bad request fails without opening a
  // window. Then it gathers one palette per readable file, merges them, writes the analysis and,
  // if there are colours, draws and captures the preview.
  async function analyze({ dir, out }: { dir?: unknown; out?: unknown }, projectFolder: string): Promise<BrandAnalyzeResult> {
    const { analyzePalettes, paletteFromRgba, paletteFromSvg, palettePreviewHtml } = await import('../brand-kit');
    const project = realpathSync(projectFolder);
    // Results name files relative to the project with forward slashes, on Windows too; this needs
    // the resolved project path above.
    const shown = (path: string) => relative(project, path).split('\\').join('/');

    const asked = String(dir || 'assets');
    const input = readable(project, asked);
    if (!input || !statSync(input).isDirectory()) {
      // A path that exists but is refused, such as "..", gets the second sentence; so does a plain
      // file.
      throw new Error(isMissing(project, asked) ? 'That assets folder does not exist.' : 'The assets folder must be a folder inside the open project.');
    }
    const [analysisFile, previewFile] = ['brand-analysis.json', 'palette-preview.png'].map((name) =>
      writable(project, join(String(out || 'work/brand'), name)),
    );
    if (!analysisFile || !previewFile) throw new Error('The output folder must be inside the open project.');
    const names = readdirSync(input)
      .filter((name) => FILES.test(name))
      .sort();
    if (names.length === 0) throw new Error('No logo or image (PNG, JPG, WebP, SVG) in that folder.');

    return withHiddenPage({ BrowserWindow, session: guard(session(), project, null), width: 800, height: 400, offscreen: true }, async (hidden) => {
      const { window, webContents } = hidden;
      await hidden.show('<!doctype html><body></body>');

      const skipped: string[] = [];
      const palettes: Parameters<typeof analyzePalettes>[0] = [];
      for (const file of names.slice(0, MAX_FILES)) {
        // Each file is checked by itself, since a link within an accepted folder can still lead
        // out of the project.
        const path = readable(project, join(input, file));
        const type = extname(file).slice(1).toLowerCase();
        // Size is checked before any content is read, for SVG as well; a file of exactly 40 MiB
        // still passes.
        if (!isFile(path)) skipped.push(`${file} (could not be read)`);
        else if (statSync(path).size > MAX_BYTES) skipped.push(`${file} (over 40 MB)`);
        else if (type === 'svg') palettes.push({ file, palette: paletteFromSvg(await readFile(path, 'utf8')) });
        else {
          try {
            // The picture travels inside the script as base64, about a third larger than the file,
            // so the page needs no access to the disk. JSON quoting makes it a valid string
            // literal, and the call waits for the promise that `READ` returns. A failed decode
            // rejects here and costs only this one file.
            const source = `data:${RASTER[type]};base64,${await readFile(path, 'base64')}`;
            const { rgba, size, brightness } = (await webContents.executeJavaScript(`(${READ})(${JSON.stringify(source)})`, true)) as ReadPicture;
            palettes.push({ file, palette: paletteFromRgba(rgba), size, brightness });
          } catch {
            skipped.push(`${file} (could not be read)`);
          }
        }
      }

      const analysis = analyzePalettes(palettes);
      // Added before writing, so that the saved analysis also names what was left out.
      if (skipped.length > 0) analysis.notes.push(`Not analysed: ${skipped.join(', ')}`);
      writeInto(project, analysisFile, JSON.stringify(analysis, null, 1));

      const colours = analysis.merged_palette.length;
      // Stays null when no colour was found; then no preview is drawn, and `preview` in the result
      // is null as well.
      let previewImage: string | null = null;
      if (colours > 0) {
        // One column per merged colour: four colours give 640 by 220. The size is set before the
        // page is shown, so that it is laid out at the width that gets captured.
        window.setContentSize(COLUMN_WIDTH * colours, PREVIEW_HEIGHT);
        await hidden.show(palettePreviewHtml(analysis));
        // A loaded page may not be painted yet, and capturing at once could give an empty picture.
        await wait(PAINT_MS);
        const picture = await webContents.capturePage();
        // The PNG goes to the project; the caller gets a JPEG of the same capture as base64.
        writeInto(project, previewFile, picture.toPNG());
        previewImage = picture.toJPEG(80).toString('base64');
      }

      // An SVG's palette is added without a size, so its entry carries neither `size` nor
      // `low_res`. Each file lists at most its first four colours.
      return {
        analysis: shown(analysisFile),
        preview: previewImage && shown(previewFile),
        previewImage,
        suggested: analysis.suggested_roles,
        files: analysis.files.map(({ file, role, size, low_res, palette }) => ({
          file,
          role,
          ...(size && { size, low_res: low_res! }),
          colours: palette.slice(0, 4).map(({ hex }) => hex),
        })),
        skipped,
      };
    });
  }

  // The end of the queue. Runs share one session whose rules fit a single project, so a run starts
  // only when the one before has settled.
  let busy: Promise<unknown> = Promise.resolve();
  return (request, projectFolder) => {
    const run = busy.then(() => analyze(request, projectFolder));
    // The queue keeps a copy that can't fail, while the caller gets `run` with its error. Without
    // the catch, one rejected request would make each later one reject with the same error,
    // unstarted.
    busy = run.catch(() => {});
    return run;
  };
}

/**
 * Only chooses the wording of a refusal. Links are followed, so one whose target is gone counts as
 * missing, as does any path that can't be resolved.
 */
function isMissing(project: string, path: string): boolean {
  try {
    realpathSync(resolve(project, path));
    return false;
  } catch {
    return true;
  }
}
