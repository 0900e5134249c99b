/** Pictures of the conversation, fetched through the main process; and how long an image tool takes on this computer. */
import type { ThreadRow, UiFile } from '@agent-vantle/ui/rows';
import { useCallback, useEffect, useRef, useState } from 'react';
import { host } from './bridge';

const ETA_KEY = 'av.imageEta.v1';
const MOST_RUNS = 10;
const LONGEST_RUN_MS = 600_000;

function readRuns(): Record<string, number[]> {
  try {
    const stored: unknown = JSON.parse(localStorage.getItem(ETA_KEY) ?? '{}');
    return stored !== null && typeof stored === 'object' && !Array.isArray(stored) ? (stored as Record<string, number[]>) : {};
  } catch {
    return {}; // no storage, or no record: nothing is known yet
  }
}

const runsOf = (tool: string) => {
  const runs = Object.hasOwn(readRuns(), tool) ? readRuns()[tool] : [];
  return Array.isArray(runs) ? runs.filter((ms) => Number.isFinite(ms) && ms > 0) : [];
};

/** A tool's usual wait; nothing before two runs. */
export function imageEta(tool: string): number | undefined {
  const runs = runsOf(tool).sort((a, b) => a - b);
  if (runs.length < 2) return undefined;
  const usual = runs[Math.min(Math.floor(runs.length * 0.75), runs.length - 1)]!;
  return Math.round(Math.min(180_000, Math.max(3_000, usual)));
}

export function recordImageRun(tool: string, ms: number): void {
  if (!Number.isFinite(ms) || ms <= 0 || ms > LONGEST_RUN_MS) return;
  try {
    localStorage.setItem(ETA_KEY, JSON.stringify({ ...readRuns(), [tool]: [...runsOf(tool), Math.round(ms)].slice(-MOST_RUNS) }));
  } catch {
    // Without storage the default estimate stands.
  }
}

/** Learns from every image step that finishes on screen. */
export function useImageTiming(rows: readonly ThreadRow[]): void {
  const started = useRef(new Map<string, number>());
  useEffect(() => {
    for (const row of rows) {
      if (row.kind !== 'tool' || !row.image) continue;
      const since = started.current.get(row.id);
      if (row.status === 'running') {
        if (since === undefined) started.current.set(row.id, Date.now());
        continue;
      }
      if (since !== undefined && row.status === 'ok' && row.files.length > 0) recordImageRun(row.name, Date.now() - since);
      started.current.delete(row.id);
    }
  }, [rows]);
}

const PICTURE_OR_VIDEO = /\.(?:png|jpe?g|webp|gif|mp4|m4v|mov|webm|mkv)$/i;
const isWeb = (address: string) => /^https:\/\//i.test(address);
const isLocal = ({ url, name }: UiFile) => !isWeb(url) && PICTURE_OR_VIDEO.test(name) && /^(?:[a-z]:[\\/]|\/)/i.test(name);

/** Gives a file's picture as a data address: "" until it has arrived, and for files that have none. */
export function useRemoteImages(): (file: UiFile) => string {
  const [pictures, setPictures] = useState<ReadonlyMap<string, string>>(new Map());
  const asked = useRef(new Set<string>());
  return useCallback(
    (file) => {
      const local = isLocal(file);
      if (!local && !isWeb(file.url)) return '';
      const key = local ? file.name : file.url;
      if (!asked.current.has(key)) {
        asked.current.add(key);
        const answer = local ? host().fileThumbnail(key) : host().fileImage(key);
        answer.then(
          (picture) => {
            if (picture?.startsWith('data:image/')) setPictures((known) => new Map(known).set(key, picture));
          },
          () => undefined, // the placeholder stays
        );
      }
      return pictures.get(key) ?? '';
    },
    [pictures],
  );
}
