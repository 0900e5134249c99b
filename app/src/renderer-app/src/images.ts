/** Pictures of the conversation, fetched through the main process; and how long an image tool takes on this computer. */
import { endsIn, PICTURES, VIDEOS } from '@agent-vantle/contract/file-kinds';
import type { ThreadRow, UiFile } from '@agent-vantle/ui/rows';
import { useCallback, useEffect, useRef, useState } from 'react';
import { call, host } from './bridge';
import { drawnPicture } from './drawings';
import { recordOf, savedValue } from './saved-value';

const MOST_RUNS = 10;
const LONGEST_RUN_MS = 600_000;

const isRuns = (value: unknown): value is number[] => Array.isArray(value) && value.every((ms) => Number.isFinite(ms) && ms > 0);
const allRuns = savedValue('av.imageEta.v1', recordOf(isRuns));
const runsOf = (tool: string): number[] => new Map(Object.entries(allRuns.get())).get(tool) ?? [];

/** A tool's usual wait; nothing before two runs. */
export function imageEta(tool: string): number | undefined {
  const runs = runsOf(tool).sort((a, b) => a - b);
  if (runs.length < 2) return undefined;
  const usual = runs[Math.min(Math.floor(runs.length * 0.75), runs.length - 1)]!;
  return Math.round(Math.min(180_000, Math.max(3_000, usual)));
}

export function recordImageRun(tool: string, ms: number): void {
  if (!Number.isFinite(ms) || ms <= 0 || ms > LONGEST_RUN_MS) return;
  allRuns.set({ ...allRuns.get(), [tool]: [...runsOf(tool), Math.round(ms)].slice(-MOST_RUNS) });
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

const PICTURE_OR_VIDEO = endsIn(PICTURES, VIDEOS);
const DRAWING = /\.svg$/i;
const isWeb = (address: string) => /^https:\/\//i.test(address);
const isFile = ({ url, name }: UiFile) => !isWeb(url) && /^(?:[a-z]:[\\/]|\/)/i.test(name);

async function pictureOf(file: UiFile, folder: string): Promise<string | null> {
  if (!isFile(file)) return host().fileImage(file.url);
  if (!DRAWING.test(file.name)) return host().fileThumbnail(file.name);
  const preview = await call(host().engine.previewFile(folder, file.name));
  return preview.kind === 'image' ? drawnPicture(preview.dataUrl) : null;
}

/** Gives a file's picture as a data address: "" until it has arrived, and for files that have none. Each other `changes` may be one of a file shown. */
export function useRemoteImages(folder: string, changes?: unknown): (file: UiFile) => string {
  const [pictures, setPictures] = useState<ReadonlyMap<string, string>>(new Map());
  const asked = useRef(new Map<string, { file: UiFile; version?: string }>());
  const read = useCallback(
    async (key: string) => {
      const entry = asked.current.get(key)!;
      const { file } = entry;
      const version = isFile(file) ? await call(host().engine.fileVersion(folder, file.name)).catch(() => '') : '';
      if (entry.version === version) return;
      entry.version = version;
      const picture = await pictureOf(file, folder).catch(() => null); // the placeholder stays
      if (picture?.startsWith('data:image/')) setPictures((known) => new Map(known).set(key, picture));
    },
    [folder],
  );
  useEffect(() => {
    for (const key of asked.current.keys()) void read(key);
  }, [changes, read]);
  return useCallback(
    (file) => {
      if (!isWeb(file.url) && !(isFile(file) && (PICTURE_OR_VIDEO.test(file.name) || DRAWING.test(file.name)))) return '';
      const key = isFile(file) ? `${file.id} ${file.name}` : file.url;
      if (!asked.current.has(key)) {
        asked.current.set(key, { file });
        void read(key);
      }
      return pictures.get(key) ?? '';
    },
    [pictures, read],
  );
}
