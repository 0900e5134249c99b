/** One player per video: of all the steps and answers of a turn that show a video, the last one plays it. */
import type { AssistantRow, ThreadRow, ToolRow, UiFile } from '@agent-vantle/ui/rows';

type FileRow = AssistantRow | ToolRow;

const isVideo = (file: UiFile) => file.kind === 'video';
const hasVideo = (row: ThreadRow): row is FileRow => (row.kind === 'tool' || row.kind === 'assistant') && (row.files?.some(isVideo) ?? false);
const isRemote = (file: UiFile) => /^https?:/i.test(file.url || file.name);
const videoName = (file: UiFile) => (file.url || file.name).replaceAll('\\', '/').split('/').at(-1)!.toLowerCase();

function thinned(files: UiFile[]): UiFile[] {
  const local = files.some((file) => isVideo(file) && !isRemote(file));
  const seen = new Set<string>();
  return files.filter((file) => {
    if (!isVideo(file)) return true;
    if ((local && isRemote(file)) || seen.has(videoName(file))) return false;
    seen.add(videoName(file));
    return true;
  });
}

function withFiles(row: FileRow, files: UiFile[]): FileRow {
  if (files.length === row.files?.length) return row;
  if (row.kind === 'tool') return { ...row, files };
  const { files: _gone, ...rest } = row;
  return files.length > 0 ? { ...rest, files } : rest;
}

export function onePlayerPerVideo(rows: ThreadRow[]): ThreadRow[] {
  if (!rows.some(hasVideo)) return rows;
  const result = [...rows];
  for (let end = rows.length - 1; end >= 0; ) {
    const start = rows.findLastIndex((row, index) => index <= end && row.kind === 'user');
    const player = rows.findLastIndex((row, index) => index <= end && hasVideo(row));
    for (let index = start + 1; player > start && index <= end; index++) {
      const row = rows[index]!;
      if (index === player) result[index] = withFiles(row as FileRow, thinned((row as FileRow).files!));
      else if (row.kind === 'tool' || row.kind === 'assistant') {
        const kept = row.files?.some(isVideo)
          ? withFiles(
              row,
              row.files.filter((file) => !isVideo(file)),
            )
          : row;
        result[index] = kept.kind === 'tool' && index < player ? { ...kept, noPicture: true } : kept;
      }
    }
    end = start - 1;
  }
  return result;
}
