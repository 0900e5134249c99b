/** Shows what the agent made: live apps and pages, small pictures, and files that tools hand back as web addresses. */
import { existsSync } from 'node:fs';
import { isAbsolute, join } from 'node:path';
import type { Session } from 'electron';
import type { Orphans } from '../orphans';
import type { Parts, Subsystem } from '../subsystem';
import type { Media } from '../tools/media';
import { approvalMode } from '../vantle/settings-view';
import { type AppPreview, createAppPreview } from './app';
import { readPageScripts } from './app/page-scripts';
import { guardWindowRequests } from './app/window-requests';
import type { Artifacts } from './artifacts';
import { installFileRequests } from './files';
import { commandThumbnail, throttle } from './run-pictures';
import { createThumbnails } from './thumbnails';

const RUN_PICTURE_MS = 4000;

export type PreviewParts = Parts & {
  orphans: Orphans;
  tools: Pick<Media, 'resolveBinaries' | 'resolveNode'>;
  artifacts: Artifacts;
  /** Where the main window's pages live. */
  windowSession: () => Session;
};

export function createPreviews(parts: PreviewParts): Subsystem {
  const { appRoot, config, nativeImage, orphans, reporter, requests, resourcesDir, tools, windowSession } = parts;
  const thumbnail = createThumbnails({ nativeImage, ffmpeg: () => tools.resolveBinaries().ffmpeg, orphans });
  installFileRequests({ ...parts, thumbnail, shownIn: () => null });

  const runPicture = throttle<Awaited<ReturnType<typeof commandThumbnail>>>(RUN_PICTURE_MS);
  requests.handleRuntime('vantle:run:thumbnail', ({ command, cwd, since }) =>
    command && isAbsolute(cwd) ? runPicture(`${cwd}\n${command}`, () => commandThumbnail({ command, cwd, since }, thumbnail)) : null,
  );

  let live: AppPreview | null = null;
  function livePreview(): AppPreview {
    if (live) return live;
    const shipped = (path: string) => [join(resourcesDir, 'node', path)].find((file) => existsSync(file));
    live = createAppPreview({
      tools: { node: tools.resolveNode(), npm: shipped('npm-lib/bin/npm-cli.js'), corepack: shipped('corepack-lib/dist/corepack.js') },
      scripts: () => readPageScripts(appRoot),
      orphans,
      report: reporter.report,
      mayInstall: () => approvalMode(config.read()) !== 'ask',
      onState: (state) => requests.push('vantle:app', state),
    });
    guardWindowRequests(windowSession(), live);
    return live;
  }
  requests.handleRuntime('vantle:app:start', (folder, hint, options) => livePreview().start(folder, hint, options));
  requests.handleRuntime('vantle:app:stop', () => {
    live?.stop();
    return true;
  });
  requests.handleRuntime('vantle:app:state', () => live?.state() ?? null);

  return { stop: () => live?.stop() };
}
