/** The agent's eyes: pages are checked, printed and drawn in windows that nobody sees. */

import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { toolsOf } from '@agent-vantle/contract/agent-tools';
import { messageOf } from '@agent-vantle/contract/reading';
import type { BrowserWindow as DesktopWindow, Session } from 'electron';
import { createBrandAssets } from '../brand-assets';
import type { PersonBrowser } from '../browser-bridge';
import type { Parts, Subsystem } from '../subsystem';
import { builtinServer, mediaStateFile } from '../vantle/engine';
import { approvalMode } from '../vantle/settings-view';
import { createPageCheck } from './check';
import { createToolDoor } from './door';
import { createDrawer, type DrawRequest } from './draw';
import { createPrinter } from './print';

/**
 * Wires the page jobs together and offers them to the agent's tool servers. Each job gets its own
 * store and is registered at the tool door under a name. The servers receive the path of the
 * door's file in their environment and reach the jobs through it. Arguments arrive as untyped
 * JSON, so the handlers turn most of them into plain texts or defaults before passing them on.
 * Stopping the subsystem closes the door.
 */
export interface PageCheckParts extends Parts {
  BrowserWindow: typeof DesktopWindow;
  fromPartition: (name: string) => Session;
  /** The tool server of these jobs also has the tools for the person's own browser. */
  personBrowser: Pick<PersonBrowser, 'forAgent'>;
}

/**
 * Anything that isn't a text becomes empty, so the `||` fallbacks in the handlers treat a missing
 * field and one of a wrong type alike.
 */
const textOf = (value: unknown): string => (typeof value === 'string' ? value : '');

export function createPageTools(parts: PageCheckParts): Subsystem {
  const { app, appRoot, BrowserWindow, config, fromPartition, log, nativeImage, runtime } = parts;
  // Each kind of job has a store of its own, as the rules in it are those of one project at a time.
  const store = (name: string) => () => fromPartition(name);
  let scripts: { check: string; audit: string } | null = null;
  // The files are read at the first check and kept from then on, so starting up doesn't need them,
  // but a rebuilt script counts only after a restart.
  const readScripts = () => {
    const read = (name: string) => readFileSync(join(appRoot, 'build', 'pages', `${name}.js`), 'utf8');
    scripts ??= { check: read('page-check'), audit: read('visual-audit') };
    return scripts;
  };

  const checkPage = createPageCheck({
    BrowserWindow,
    sessions: () => ({
      looks: fromPartition('page-check'),
      clicks: fromPartition('page-check-clicks'),
      phoneClicks: fromPartition('page-check-phone-clicks'),
    }),
    scripts: readScripts,
    // Read anew whenever an app is checked, so a changed approval mode counts from the next check.
    mayUse: () => approvalMode(config.read()) !== 'ask',
  });
  const print = createPrinter({ BrowserWindow, session: store('page-print'), nativeImage });
  const analyze = createBrandAssets({ BrowserWindow, session: store('brand-analysis') });
  const draw = createDrawer({ BrowserWindow, session: store('drawing') });

  const door = createToolDoor({ file: join(app.getPath('userData'), 'tool-door.json'), log });
  // An empty `url` must become null, because null is what makes the checker treat `path` as a file
  // of the project.
  door.handle('page-check', ({ folder, path, url }) => checkPage(textOf(path), textOf(folder), textOf(url) || null));
  door.handle('render-pdf', ({ folder, html, out, brand, previewDir }) => {
    // Only an exact `true` turns the comparison with earlier brand books on. The setting is read
    // for each print.
    const historyFile = config.read().vantleBrandDistinct === true ? join(config.HOME, 'brand-fingerprints.json') : null;
    const request = { html: textOf(html), out: textOf(out), brand: textOf(brand) || undefined, previewDir: textOf(previewDir) || undefined };
    return print(request, textOf(folder), { historyFile });
  });
  door.handle('brand-analyze', ({ folder, dir, out }) => analyze({ dir, out }, textOf(folder)));
  door.handle('draw', (request) => draw(request as unknown as DrawRequest));
  // Opening isn't awaited, so the subsystem is returned at once, and a failure is logged without
  // stopping the start.
  door.open().catch((error) => log(`Page tools: ${messageOf(error)}`));

  runtime.offer({
    servers() {
      const env = { AV_TOOL_DOOR: door.file };
      const person = parts.personBrowser.forAgent();
      return [
        builtinServer(appRoot, 'browser', {
          tools: [...toolsOf('browser').filter((tool) => !tool.startsWith('browser_')), ...person.tools],
          env: { ...env, ...person.env },
        }),
        builtinServer(appRoot, 'media', { tools: toolsOf('media'), env: { ...env, AV_MEDIA_STATE: mediaStateFile(app) } }),
      ];
    },
  });
  return { stop: door.close };
}
