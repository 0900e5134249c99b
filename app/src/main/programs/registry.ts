/** The tool kits that a person installs with one button: one install at a time each, told to whoever listens. */

import type { ToolKitStatus, ToolNeed, ToolPart } from '@agent-vantle/contract';
import { messageOf } from '@agent-vantle/contract/reading';
import type { Config } from '../config';
import type { Reporter } from '../error-reporter';
import type { Log } from './downloads';
import { tilde } from './media';
import type { VideoKit } from './video-kit';

export interface ToolKit extends ToolNeed {
  /** In running text. */
  name: string;
  /** The heading while it installs in the background. */
  installing: string;
  status(): Promise<ToolKitStatus>;
  install(log: Log): Promise<ToolKitStatus>;
  /** Whether this finished step of the agent's shows that the kit is missing. */
  needed(part: ToolPart): boolean;
}

export const videoKitRow = ({ videoStatus, installVideoKit, lacksFor }: Pick<VideoKit, 'videoStatus' | 'installVideoKit' | 'lacksFor'>): ToolKit => ({
  id: 'video',
  name: 'Video tools',
  title: 'Video tools are needed',
  installing: 'Installing video tools...',
  purpose: 'For editing real footage: measured cuts, captions, voice polish and checks of the export.',
  size: 'About 300 MB, plus about 2 GB of speech models on first use.',
  status: videoStatus,
  install: installVideoKit,
  // A step without an exit code counts as not failed, since Boolean(undefined) is false. The
  // second test catches a health check that ran and answered "ready": false, which lacksFor need
  // not know of.
  needed({ input, output, exit }) {
    const command = String(input.command ?? '');
    // The optional .py and quote let both videotools health and "/a folder/videotools.py" health
    // match.
    return lacksFor(command, Boolean(exit)) || (/videotools(\.py)?["']?\s+health/.test(command) && /"ready"\s*:\s*false/.test(String(output ?? '')));
  },
});

type Phase = NonNullable<ToolKitStatus['phase']>;

export interface AutoInstall {
  version: string;
  config: Pick<Config, 'read' | 'write'>;
  busy(): boolean;
  log: Log;
  onStart(kit: ToolKit): void;
}

/**
 * Listeners, running installs and phases live only in memory, so after a start each phase is idle
 * again; what lasts is the version that autoInstall writes to the config.
 */
export function createRegistry({ kits, report }: { kits: readonly ToolKit[]; report: Reporter['report'] }) {
  const listeners = new Set<(id: string, line: string) => void>();
  const running = new Map<string, Promise<ToolKitStatus>>();
  const phases = new Map<string, Phase>();
  const get = (id: string) => kits.find((kit) => kit.id === id);
  const failed = (error: unknown): ToolKitStatus => ({ ready: false, missing: [], error: messageOf(error) });

  // The status type has no ffmpeg field, so the rest of the status is cast to read its source, and
  // unknown is told where a kit gives none. The detail passes through tilde before it leaves.
  function reportFailure(id: string, { missing, error, ...status }: ToolKitStatus, last: string): void {
    const { ffmpeg } = status as { ffmpeg?: { source: string } };
    const parts = [`missing: ${missing.join(', ')}`, `last: ${last}`, `ffmpeg: ${ffmpeg?.source ?? 'unknown'}`, ...(error ? [`error: ${error}`] : [])];
    const message = `The ${id} tools install did not finish ready.`;
    report({ kind: 'other', code: `${id}_tools_failed`, message, detail: tilde(parts.join('; ')) });
  }

  async function run(kit: ToolKit): Promise<ToolKitStatus> {
    let last = '';
    const tell = (text: string) => {
      // The last line is kept for the failure report, cut to 200 characters like the line that
      // listeners get.
      last = text.slice(0, 200);
      for (const listener of listeners) {
        try {
          listener(kit.id, last);
        } catch {
          // Who can't listen misses a line; the install goes on.
        }
      }
    };
    // A rejected install becomes a status with ready false, so those who wait get an answer with
    // an error instead of an exception.
    const status = await kit.install(tell).catch(failed);
    if (!status.ready) reportFailure(kit.id, status, last);
    // The phase is settled before the promise resolves, so whoever awaited the install reads ready
    // or failed. Removing the entry from running lets a later call install again.
    phases.set(kit.id, status.ready ? 'ready' : 'failed');
    running.delete(kit.id);
    return status;
  }

  function install(id: string): Promise<ToolKitStatus> {
    const kit = get(id);
    if (!kit) return Promise.resolve(failed('Unknown tool.'));
    // A second call during an install gets the very same promise, so two clicks start one install
    // and both receive one result.
    const under = running.get(id);
    if (under) return under;
    phases.set(id, 'installing');
    const started = run(kit);
    // run can't reach its delete before this line, as it first awaits the install; in the other
    // order a finished promise would stay in the map.
    running.set(id, started);
    return started;
  }

  const phase = (id: string): Phase => phases.get(id) ?? 'idle';

  /** Once for each version of the application, and never beside the person's work. */
  async function autoInstall({ version, config, busy, log, onStart }: AutoInstall): Promise<void> {
    for (const kit of kits) {
      if (config.read().toolsAutoInstalled?.[kit.id] === version) continue;
      // This ends the whole pass, not just this kit; kits further down wait for the next call as
      // well.
      if (busy()) return log(`tools: ${kit.id} background install waits (a task is running)`);
      let { ready } = await kit.status().catch(failed);
      if (!ready) {
        // The status check takes time, and a task may have begun meanwhile, so busy is asked again
        // just before installing.
        if (busy()) return;
        log(`tools: installing ${kit.id} in the background`);
        // The install starts before onStart is called, so the phase is already installing when a
        // window asks for it.
        const installing = install(kit.id);
        try {
          onStart(kit);
        } catch {
          // The install needs no window.
        }
        const status = await installing;
        ready = status.ready;
        const reason = status.error ?? status.missing.join(', ');
        log(
          ready
            ? `tools: ${kit.id} background install done`
            : `tools: ${kit.id} background install failed: ${reason}${status.detail ? ` (${status.detail})` : ''}`,
        );
      }
      // Only success is noted, also when the kit was ready beforehand, so a failed install is
      // tried at the next call. The config is read anew here to keep the entries of other kits.
      if (ready) config.write({ toolsAutoInstalled: { ...config.read().toolsAutoInstalled, [kit.id]: version } });
    }
  }

  return {
    get,
    install,
    phase,
    // The phase is spread last, so the registry's own value wins over one in the kit's status. An
    // unknown id gives null here, while install answers it with an error status.
    status: async (id: string): Promise<ToolKitStatus | null> => {
      const kit = get(id);
      return kit ? { ...(await kit.status().catch(failed)), phase: phase(id) } : null;
    },
    onProgress(listener: (id: string, line: string) => void): () => void {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
    neededBy: (part: ToolPart): string | null =>
      part.kind === 'tool' && part.status === 'completed' ? (kits.find((kit) => kit.needed(part))?.id ?? null) : null,
    autoInstall,
  };
}

export type Registry = ReturnType<typeof createRegistry>;
