/** Shows what the agent made: live apps and pages, small pictures, and files that tools hand back as web addresses. */
import { existsSync } from 'node:fs';
import { isAbsolute, join } from 'node:path';
import type { BrowserWindow, IpcMain, Session, WebContentsView } from 'electron';
import type { Documents } from '../../documents/documents';
import type { Orphans } from '../orphans';
import type { Media } from '../programs/media';
import type { Parts, Subsystem } from '../subsystem';
import { approvalMode } from '../vantle/settings-view';
import { denyNewWindows } from '../window';
import { type AppPreview, createAppPreview } from './app';
import { createAgreed } from './app/agreed';
import { readPageScripts } from './app/page-scripts';
import { guardWindowRequests } from './app/window-requests';
import type { Artifacts } from './artifacts';
import { createDocked } from './docked';
import { assetScopeIn, installDockedRequests } from './docked/requests';
import { installFileRequests } from './files';
import { commandThumbnail, throttle } from './run-pictures';
import type { Thumbnail } from './thumbnails';

const RUN_PICTURE_MS = 4000;

export type PreviewParts = Parts & {
  orphans: Orphans;
  tools: Pick<Media, 'resolveBinaries' | 'resolveNode'>;
  artifacts: Artifacts;
  thumbnail: Thumbnail;
  documents: Documents;
  ipcMain: IpcMain;
  BrowserWindow: typeof BrowserWindow;
  WebContentsView: typeof WebContentsView;
  fromPartition: (name: string, options?: { cache: boolean }) => Session;
  /** Where the main window's pages live. */
  windowSession: () => Session;
};

export function createPreviews(parts: PreviewParts): Subsystem {
  const { appRoot, config, orphans, reporter, requests, resourcesDir, thumbnail, tools, windowSession } = parts;

  const built = (path: string) => join(appRoot, 'build', path);
  const page = built('preview/index.html');
  // The three installations below depend on each other in this order: the docked requests need
  // `docked`, and the file requests need `shownIn` from them.
  const docked = createDocked({
    ...parts,
    page,
    bridge: built('preload/preview.cjs'),
    inspector: built('preload/preview-content.cjs'),
    assetScopeForFile: assetScopeIn(parts.artifacts.cacheDir),
    push: requests.push,
    denyNewWindows: (contents) => denyNewWindows(contents, parts.openOutside),
  });
  // `currentFolder` is declared two lines further down. The arrow reads it only when a request
  // calls it, by which time it exists; calling it while installing would throw.
  const lastFolder = () => currentFolder(undefined);
  const { shownIn } = installDockedRequests({ ...parts, docked, page, lastFolder });
  const { currentFolder } = installFileRequests({ ...parts, shownIn });

  const runPicture = throttle<Awaited<ReturnType<typeof commandThumbnail>>>(RUN_PICTURE_MS);
  // Folder and command together make the key, so the same command in two folders isn't taken for
  // one. Without a command or with a relative folder the answer is null.
  requests.handleRuntime('vantle:run:thumbnail', ({ command, cwd, since }) =>
    command && isAbsolute(cwd) ? runPicture(`${cwd}\n${command}`, () => commandThumbnail({ command, cwd, since }, thumbnail)) : null,
  );

  // Made by the first start and kept from then on. Stop and state use it only if it exists, so
  // asking for the state doesn't create one.
  let live: AppPreview | null = null;
  function livePreview(): AppPreview {
    if (live) return live;
    // The path if the program was shipped there, otherwise undefined.
    const shipped = (path: string) => [join(resourcesDir, 'node', path)].find((file) => existsSync(file));
    live = createAppPreview({
      tools: { node: tools.resolveNode(), npm: shipped('npm-lib/bin/npm-cli.js'), corepack: shipped('corepack-lib/dist/corepack.js') },
      scripts: () => readPageScripts(appRoot),
      orphans,
      report: reporter.report,
      // Reads the settings at each call, so a changed approval mode counts without making the
      // preview anew.
      mayRun: () => approvalMode(config.read()) === 'full',
      agreed: createAgreed(join(parts.app.getPath('userData'), 'agreed-apps.json')),
      onState: (state) => requests.push('vantle:app', state),
    });
    // Runs once, with the one creation, and before the first start, so the window's requests are
    // guarded when the first app appears.
    guardWindowRequests(windowSession(), live);
    return live;
  }
  requests.handleRuntime('vantle:app:start', (folder, hint, options) => livePreview().start(folder, hint, options));
  // Answers true also when no app was ever started.
  requests.handleRuntime('vantle:app:stop', () => {
    live?.stop();
    return true;
  });
  requests.handleRuntime('vantle:app:state', () => live?.state() ?? null);

  return {
    // Ends both kinds of preview: the running app with its processes, and the docked view.
    stop() {
      live?.stop();
      docked.destroy();
    },
  };
}
