/** Which version of each npm-distributed tool is in use here, and how the service's web site moves it. */
import { join } from 'node:path';
import { messageOf, record } from '@agent-vantle/contract/reading';
import type { RequestService } from '../service-request';
import type { Log } from './downloads';
import { readJson, writeJson } from './json-file';

export const DEFAULTS = { hyperframes: '0.8.116', '@remotion/cli': '4.0.529', 'rea-agents': '6.4.0' } as const;

export type VersionedTool = keyof typeof DEFAULTS;
export type Versions = Partial<Record<VersionedTool, string>>;

export const TOOLS = Object.keys(DEFAULTS) as VersionedTool[];
const MAX_MANIFEST = 16_384;
const MANIFEST_WAIT_MS = 10_000;
const FIRST_SYNC_MS = 30_000;
const EVERY_MS = 6 * 3_600_000;

/**
 * Drops unknown tools and any value that is not three plain numbers, without raising an error:
 * hyperframes "0.9.0" stays, while rea-agents "6.5.0-beta" or "^6.5.0" goes. The state file and
 * the downloaded manifest both pass through here.
 */
export function clean(value: unknown): Versions {
  const given = record(value);
  const valid = (version: unknown) => typeof version === 'string' && /^\d+\.\d+\.\d+$/.test(version);
  return Object.fromEntries(TOOLS.flatMap((tool) => (valid(given[tool]) ? [[tool, given[tool]]] : [])));
}

export interface VersionOptions {
  toolsHome: string;
  /** The service's web site. */
  site: string;
  askService: RequestService;
  /** Makes a version ready on this computer; it is taken up only after that. */
  prefetch(tool: VersionedTool, version: string): Promise<void>;
  inUse(tool: VersionedTool): boolean;
  log: Log;
  report(tool: VersionedTool, version: string, error: unknown): void;
}

export function createVersions({ toolsHome, site, askService, prefetch, inUse, log, report }: VersionOptions) {
  const file = join(toolsHome, 'tool-versions.json');
  let timer: NodeJS.Timeout | undefined;
  let running: Promise<void> | null = null;

  function readState(): { current: Versions; manifest: Versions } {
    const { current, manifest } = record(readJson(file));
    return { current: clean(current), manifest: clean(manifest) };
  }
  // Reads the state file at each call, so a version that sync has just taken up counts from the
  // next call on.
  const version = (tool: VersionedTool): string => readState().current[tool] ?? DEFAULTS[tool];

  async function fetchManifest(): Promise<Versions | null> {
    const answer = await askService(`${site}/downloads/tool-versions.json`, { totalMs: MANIFEST_WAIT_MS, limit: MAX_MANIFEST });
    if (answer.status !== 200) return null;
    const manifest = record(JSON.parse(answer.text));
    // Null means no usable manifest and leaves the stored one alone. An empty object is an
    // accepted manifest and replaces it.
    return manifest.version === 1 ? clean(manifest.tools) : null;
  }

  /** Gives the versions that were taken up. */
  async function sync(): Promise<string[]> {
    const state = readState();
    // A failed request or unreadable JSON counts as no news. The loop then works from the stored
    // manifest, so a version that could not be made ready earlier gets another try.
    const fetched = await fetchManifest().catch(() => null);
    if (fetched) {
      state.manifest = fetched;
      writeJson(file, state);
    }
    const adopted: string[] = [];
    for (const tool of TOOLS) {
      const wanted = state.manifest[tool];
      // Any difference counts, a lower version too, so the manifest can move a tool back as well
      // as forward.
      if (!wanted || wanted === (state.current[tool] ?? DEFAULTS[tool])) continue;
      try {
        // A tool that is not in use is switched without a prefetch. When a prefetch fails, the
        // tool keeps its current version and the loop goes on with the next.
        if (inUse(tool)) await prefetch(tool, wanted);
      } catch (error) {
        report(tool, wanted, error);
        continue;
      }
      state.current[tool] = wanted;
      writeJson(file, state);
      adopted.push(`${tool}@${wanted}`);
    }
    return adopted;
  }

  const run = () => {
    // Calls made during a sync share its promise, so two syncs started here never write the state
    // file at the same time.
    running ??= sync()
      .then(
        (adopted) => {
          if (adopted.length > 0) log(`tool versions: ${adopted.join(', ')}`);
        },
        (error) => log(`tool versions: ${messageOf(error)}`),
      )
      .finally(() => {
        running = null;
      });
    return running;
  };

  function stop(): void {
    clearTimeout(timer);
  }

  function start(delayMs = FIRST_SYNC_MS): void {
    const after = (delay: number) => {
      timer = setTimeout(() => {
        // The next round is set before this one runs, so a slow or failed sync cannot break the
        // six-hour rhythm.
        after(EVERY_MS);
        void run();
      }, delay).unref();
    };
    // Clears the earlier timer, or a second start would leave two chains of rounds running.
    stop();
    after(delayMs);
  }

  return { version, readState, fetchManifest, sync, start, stop };
}
