/** Self-update: finds, loads and installs new versions, and goes back to the last one when a new one can't start. */

import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { PowerMonitor } from 'electron';
import { within } from '../../base/time-limit';
import type { Orphans } from '../orphans';
import type { Parts, Subsystem } from '../subsystem';
import { createBootRecords } from './boot-record';
import { createFeed } from './feed';
import { goBack } from './go-back';
import { createInstaller, programFile } from './installer';
import { createUpdater } from './updater';

export type UpdateParts = Parts & { orphans: Pick<Orphans, 'running' | 'waitGone'>; powerMonitor: Pick<PowerMonitor, 'on'> };

export interface Updates extends Subsystem {
  check(): void;
  /** Nothing happens while no update is ready. */
  restart(): void;
}

const LOOK_MS = 1_000;
/** After a start the agent has the computer to itself for a while. */
const FIRST_CHECK_MS = 8_000;
const STOP_MS = 4_000;
const CHILDREN_MS = 5_000;

export function createUpdates(parts: UpdateParts): Updates {
  const { app, appRoot, config, identity, log, orphans, powerMonitor, reporter, requests, runtime, site } = parts;
  const { updateFeed, updateKey = '' } = JSON.parse(readFileSync(join(appRoot, 'package.json'), 'utf8')) as { updateFeed?: string; updateKey?: string };
  const running = app.getVersion();
  const program = programFile({ packaged: app.isPackaged });
  const installed = (app.isPackaged || program !== null) && process.env.AV_SMOKE !== '1' && !process.windowsStore;

  const records = createBootRecords({ home: config.HOME, downloads: `${site}/downloads` });
  const installer = createInstaller({ app, program, folder: join(config.HOME, 'updates'), packaged: app.isPackaged });
  const updater = createUpdater({
    feed: createFeed({
      address: updateFeed || `${site}/downloads`,
      key: (!app.isPackaged && process.env.AV_UPDATE_KEY) || updateKey,
      running,
      fetch: identity.wrapFetch(fetch),
    }),
    installer,
    records,
    running,
    site: new URL(site).hostname,
    report: reporter.report,
    minClient: () => identity.minClientNotice()?.message ?? null,
    wanted: () => config.read().updateCheck !== 'never',
    quit: () => app.quit(),
    log,
  });

  /** Nothing of this run may still hold its files when the next version starts. */
  async function stopForUpdate(): Promise<void> {
    const children = orphans.running();
    await within(STOP_MS, runtime.stop(), () => {});
    const left = await orphans.waitGone(children, CHILDREN_MS);
    log(`update: stopped ${children.length} child process(es) before installing${left.length > 0 ? `; still running: ${left.join(', ')}` : ''}`);
  }

  requests.handle('shell:updateState', updater.snapshot);
  const restart = () => updater.restartToUpdate(stopForUpdate);
  const check = () => {
    if (!process.windowsStore) void updater.check({ interactive: true });
  };
  requests.handle('shell:updateRestart', restart);
  requests.handle('shell:updateCheck', () => {
    check();
    return { ok: true };
  });
  const asked = { check, restart: () => void restart() };

  if (!installed) return asked;

  updater.noteStarted();
  if (updater.snapshot().rollback && goBack(app, config.HOME, log)) return asked;

  app.once('quit', updater.onQuit);
  app.on('browser-window-focus', updater.checkSoon);
  powerMonitor.on('resume', updater.checkSoon);

  let first: NodeJS.Timeout | undefined;
  const watch = setInterval(() => {
    if (!runtime.host) return;
    clearInterval(watch);
    updater.noteSucceeded();
    // It has proved itself; what the agent can't do with it later is no reason to go back.
    installer.forgetPrevious();
    first = setTimeout(updater.schedule, FIRST_CHECK_MS).unref();
  }, LOOK_MS).unref();

  return {
    ...asked,
    stop() {
      clearInterval(watch);
      clearTimeout(first);
      updater.stop();
    },
  };
}
