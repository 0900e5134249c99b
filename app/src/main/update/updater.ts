/** Looks for updates, loads them and has them installed: one state, which the window shows. */

import { NO_UPDATE, type Outcome, type UpdateState } from '@agent-vantle/contract';
import { messageOf } from '@agent-vantle/contract/reading';
import type { ErrorReport } from '../error-reporter';
import { redact } from '../redact';
import { type BootRecords, offerSentence } from './boot-record';
import { classifyUpdateError, type FailureKind, failuresFor, retryPlan } from './failures';
import type { Feed } from './feed';
import type { Installer } from './installer';

/**
 * Ten minutes between two scheduled looks.
 */
export const RECHECK_MS = 600_000;
/**
 * checkSoon stays idle for five minutes after the last look that it or the schedule began.
 */
const SOON_MS = 300_000;

export interface UpdaterOptions {
  feed: Feed;
  installer: Pick<Installer, 'download' | 'atQuit' | 'check' | 'prepare' | 'replace' | 'restart'>;
  records: BootRecords;
  running: string;
  /** Host name of the service's web site. */
  site: string;
  report: (report: ErrorReport) => void;
  minClient: () => string | null;
  /** Whether the person wants updates looked for; asked at each scheduled look. */
  wanted: () => boolean;
  quit: () => void;
  log: (text: string) => void;
  now?: () => number;
}

export function createUpdater({ feed, installer, records, running, site, report, minClient, wanted, quit, log, now = Date.now }: UpdaterOptions) {
  const failures = failuresFor(site);
  // Kinds already reported in the life of this updater, so that repeated retries send one report
  // and not four.
  const reported = new Set<FailureKind>();
  let state = NO_UPDATE;
  /** What lies there whole, whatever else goes on. */
  let ready: string | null = null;
  // The look in progress, or null. It keeps two downloads from writing to the same file at once.
  let checking: Promise<void> | null = null;
  // Automatic retries used up so far. It goes back to zero when a look finds nothing to load or
  // finishes a download.
  let attempts = 0;
  let retry: NodeJS.Timeout | undefined;
  let timer: NodeJS.Timeout | undefined;
  let lookedAt = 0;
  // Set once the person's restart is under way; onQuit reads it to decide whether to start the
  // program again.
  let restarts = false;

  const set = (patch: Partial<UpdateState>) => {
    state = { ...state, ...patch };
  };
  const say = (text: string) => log(`update: ${redact(text)}`);
  const toReady = (version: string) => {
    ready = version;
    set({ phase: 'ready', version, percent: 100, error: null, errorKind: null });
  };

  function planRetry(kind: FailureKind): void {
    // One retry waits at a time. retryPlan gets the number of attempts made and may give no plan,
    // which ends the series.
    const plan = retry ? null : retryPlan(failures[kind], attempts);
    if (!plan) return;
    attempts = plan.attempt;
    say(`retrying automatically in ${Math.round(plan.delayMs / 1000)}s (attempt ${plan.attempt})`);
    // unref keeps a waiting retry from holding the process open.
    retry = setTimeout(() => {
      // Emptied before the check, because planRetry plans nothing while this is set and the series
      // would stop after one attempt.
      retry = undefined;
      void check({ interactive: state.interactive });
    }, plan.delayMs).unref();
  }

  function fail(error: unknown): void {
    const kind = classifyUpdateError(error);
    const { message, action } = failures[kind];
    say(messageOf(error));
    say(`classified as ${kind}`);
    records.failed(kind);
    if (!reported.has(kind)) report({ kind: 'update_failure', code: `update_${kind}`, message, detail: messageOf(error) });
    reported.add(kind);
    // What was loaded before can still be installed.
    if (ready) {
      toReady(ready);
      return;
    }
    // The filter drops an empty action or offer, so the sentence has no stray spaces.
    set({ phase: 'error', errorKind: kind, error: [message, action, offerSentence(state.rollback)].filter(Boolean).join(' ') });
    planRetry(kind);
  }

  async function look(interactive: boolean): Promise<void> {
    // With an update ready, the look runs quietly: the window keeps showing it until a newer
    // version starts to download.
    if (!ready) set({ phase: 'checking', percent: 0, error: null, errorKind: null });
    try {
      const release = await feed.newer();
      set({ checkedAt: now() });
      // Nothing newer than what is ready, so the state stays as it is.
      if (ready && (!release || release.version === ready)) return;
      // A version that was taken back is skipped by automatic looks. With undoneUpdate 2.0.0, an
      // offered 2.0.0 counts as unwanted, while 2.1.0 or an interactive look goes on to the
      // download.
      const unwanted = release && !interactive && release.version === records.read().undoneUpdate;
      if (!release || unwanted) {
        attempts = 0;
        // installFailed survives when the skipped version is the reason, so the window can still
        // name it.
        set({ phase: 'current', version: null, ...(!unwanted && { installFailed: null }) });
        return;
      }
      // Comes before the download, so that whatever it throws ends the look before anything is
      // loaded.
      installer.check();
      set({ phase: 'downloading', version: release.version, percent: 0 });
      await feed.download(release, installer.download, (percent) => set({ percent: Math.min(100, Math.max(0, percent)) }));
      attempts = 0;
      toReady(release.version);
    } catch (error) {
      fail(error);
    }
  }

  async function check({ interactive = false } = {}): Promise<UpdateState> {
    // Remembered in the state so that a later retry repeats the check in the same manner.
    if (interactive) set({ interactive });
    if (state.phase !== 'installing') {
      // Callers that arrive during a look wait for that same look, which keeps the interactive
      // value it began with.
      checking ??= look(interactive).finally(() => {
        checking = null;
      });
      await checking;
    }
    return snapshot();
  }

  const snapshot = (): UpdateState => ({ ...state, minClient: minClient() });

  function checkSoon(): boolean {
    // A set timer means that schedule has run and stop has not; without it nothing is looked for
    // here.
    if (!timer || !wanted() || now() - lookedAt < SOON_MS) return false;
    lookedAt = now();
    void check();
    return true;
  }

  function stop(): void {
    clearInterval(timer);
    clearTimeout(retry);
    timer = undefined;
    retry = undefined;
  }

  return {
    check,
    checkSoon,
    snapshot,
    stop,
    schedule(): void {
      // A second call would otherwise leave the earlier interval running beside the new one.
      stop();
      const regularly = () => {
        if (!wanted()) return;
        lookedAt = now();
        void check();
      };
      timer = setInterval(regularly, RECHECK_MS).unref();
      regularly();
    },

    /** Counts this start, and tells of an update that did not take. */
    noteStarted(): void {
      const { failedUpdate } = records.started(running);
      if (failedUpdate) {
        set({ installFailed: failedUpdate });
        say(`the update to ${failedUpdate} did not finish; still on ${running}`);
        records.clearFailedUpdate();
      }
      set({ rollback: records.offer(running) });
    },
    noteSucceeded(): void {
      records.succeeded(running);
      set({ rollback: null });
    },

    // The order matters: prepare may still refuse, then beforeInstall stops things, then quit
    // leads to onQuit, where the work is done. An error on the way puts the phase back to ready.
    async restartToUpdate(beforeInstall: () => Promise<void>): Promise<Outcome> {
      if (state.phase !== 'ready') return { ok: false, error: 'The update is not ready yet.' };
      // While this phase lasts, check starts no new look that could touch the download.
      set({ phase: 'installing', installFailed: null });
      try {
        // Before anything is stopped for it.
        installer.prepare();
        // A failure to stop something is logged and does not hold up the restart.
        await beforeInstall().catch((error) => say(`stopping before install: ${messageOf(error)}`));
        // Must stand before quit, since onQuit reads it.
        restarts = true;
        quit();
        return { ok: true };
      } catch (error) {
        restarts = false;
        const sentence = 'Restart failed. Please try again.';
        set({ phase: 'ready', error: sentence, errorKind: null });
        say(messageOf(error));
        return { ok: false, error: sentence };
      }
    },

    /** The program's last moment. */
    onQuit(): void {
      // Without a requested restart, the update goes in only where the installer works at the
      // quit.
      if (!ready || !(restarts || installer.atQuit)) return;
      try {
        // Written before the replacement, so that the next start can tell from the records whether
        // the new version took over.
        records.installing(running, ready);
        if (installer.atQuit) installer.replace();
      } catch (error) {
        say(messageOf(error));
      }
      // The person asked for a restart and gets one, with this version if need be.
      if (restarts) installer.restart();
    },
  };
}
