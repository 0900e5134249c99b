/*
 * Runs the brand analysis on real temporary folders, with a fake window in place of Electron's.
 * The window writes its opening, resizing and closing into the shared `events` list, which is
 * emptied before each test. From that list the tests tell how large the preview was, whether two
 * runs overlapped and whether a refused request opened a window at all. Files, links and written
 * results are real, so the path checks are exercised on the disk itself.
 */
import { EventEmitter } from 'node:events';
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, realpathSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { hasLinks, withLinks } from '@agent-vantle/system/testing';
import type { BrowserWindow, Session } from 'electron';
import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import { createBrandAssets } from './brand-assets';

/** What happened to windows, in order. */
let events: string[];

/** Draws nothing: a file that begins with "bad" can't be decoded, any other is one pixel after another of its first byte. */
class StandInWindow extends EventEmitter {
  private gone = false;
  webContents = Object.assign(new EventEmitter(), {
    setWindowOpenHandler: () => {},
    loadURL: async () => {},
    capturePage: async () => ({ toPNG: () => Buffer.from('png'), toJPEG: () => Buffer.from('jpeg') }),
    // Tells the picture script from others by its data URL: the script carries it as a JSON
    // string, so the match ends at the closing quote. A script without one gets `true`. For a file
    // holding "z" the first byte is 122, so the answer is ten pixels of 122, 20, 20, 255,
    // flattened to 40 numbers.
    async executeJavaScript(code: string) {
      const source = /base64,([^"]+)/.exec(code)?.[1];
      if (!source) return true;
      const bytes = Buffer.from(source, 'base64');
      if (bytes.toString().startsWith('bad')) throw new Error('The source image cannot be decoded.');
      const pixel = [bytes[0]!, 20, 20, 255];
      return { rgba: new Array(10).fill(pixel).flat(), size: [1500, 1000], brightness: 0.5 };
    },
  });
  constructor() {
    super();
    events.push('open');
  }
  setContentSize(width: number, height: number) {
    events.push(`${width}x${height}`);
  }
  isDestroyed = () => this.gone;
  /**
   * Emits 'closed' as a real window does, for code that waits for it; `destroy` leaves no trace in
   * `events`.
   */
  close() {
    this.gone = true;
    events.push('close');
    this.emit('closed');
  }
  destroy() {
    this.gone = true;
  }
}

/**
 * These cases need the link `outside`, which leads from the project to its parent folder, so they
 * run only where links can be made.
 */
const LINKED: [{ dir?: string; out?: string }, string][] = [
  [{ dir: 'outside' }, 'The assets folder must be a folder inside the open project.'],
  [{ out: 'outside/new' }, 'The output folder must be inside the open project.'],
];

describe('brand assets', () => {
  let folder: string;
  let project: string;
  const session = { webRequest: { onBeforeRequest() {} }, setPermissionRequestHandler() {} } as unknown as Session;
  const createAnalyze = () => createBrandAssets({ BrowserWindow: StandInWindow as unknown as typeof BrowserWindow, session: () => session });
  const put = (name: string, text: string) => writeFileSync(join(project, 'assets', name), text);

  beforeEach(() => {
    events = [];
    // The temporary folder may itself be reached through a link; its real path keeps comparisons
    // with resolved paths true.
    folder = realpathSync(mkdtempSync(join(tmpdir(), 'assets-')));
    project = join(folder, 'project');
    mkdirSync(join(project, 'assets'), { recursive: true });
    writeFileSync(join(folder, 'secret.png'), 'secret');
  });
  afterEach(() => rmSync(folder, { recursive: true, force: true }));

  withLinks('analyses what it can, names what it can not, and cleans up', async () => {
    put('photo.JPG', 'z');
    put('broken.png', 'bad');
    put('Logo.svg', '<svg fill="#0F766E"/>');
    symlinkSync(join(folder, 'secret.png'), join(project, 'assets', 'link.png'));
    const result = await createAnalyze()({}, project);
    expect(result).toMatchObject({ analysis: 'work/brand/brand-analysis.json', preview: 'work/brand/palette-preview.png', previewImage: 'anBlZw==' });
    expect(result.files.map(({ file, role, low_res }) => [file, role, low_res])).toEqual([
      ['Logo.svg', 'logo', undefined],
      ['photo.JPG', 'image', false],
    ]);
    // Names are sorted by character code, so "Logo.svg" comes first and "broken.png" before
    // "link.png". The link is refused because it leads out of the project, the other because
    // decoding throws.
    expect(result.skipped).toEqual(['broken.png (could not be read)', 'link.png (could not be read)']);
    const written = JSON.parse(readFileSync(join(project, result.analysis), 'utf8'));
    expect(written.notes.at(-1)).toBe('Not analysed: broken.png (could not be read), link.png (could not be read)');
    // One colour from the SVG and one from the photo make two columns of 160, hence 320.
    expect(events).toEqual(['open', '320x220', 'close']);
    expect(readdirSync(join(project, 'work/brand')).sort()).toEqual(['brand-analysis.json', 'palette-preview.png']);
  });

  it('works on one folder after the other, also after a failure', async () => {
    put('a.png', 'z');
    const analyze = createAnalyze();
    const runs = await Promise.allSettled([analyze({}, project), analyze({ dir: 'none' }, project), analyze({}, project)]);
    expect(runs.map(({ status }) => status)).toEqual(['fulfilled', 'rejected', 'fulfilled']);
    // The middle run fails before it opens a window, so two whole open-to-close sequences remain.
    // Overlapping runs would put both 'open' entries side by side.
    expect(events).toEqual(['open', '160x220', 'close', 'open', '160x220', 'close']);
  });

  it.each<[{ dir?: string; out?: string }, string]>([
    [{ dir: 'none' }, 'That assets folder does not exist.'],
    [{ dir: '..' }, 'The assets folder must be a folder inside the open project.'],
    ...(hasLinks ? LINKED : []),
    [{ dir: 'assets/a.txt' }, 'The assets folder must be a folder inside the open project.'],
    [{ out: '../elsewhere' }, 'The output folder must be inside the open project.'],
    [{}, 'No logo or image (PNG, JPG, WebP, SVG) in that folder.'],
  ])('refuses %j', async (request, sentence) => {
    put('a.txt', '');
    // Points at the project's parent, so a path that looks inside the project resolves outside it.
    if (hasLinks) symlinkSync(folder, join(project, 'outside'));
    await expect(createAnalyze()(request, project)).rejects.toThrow(sentence);
    // Refusals must come before a window is opened.
    expect(events).toEqual([]);
  });
});
