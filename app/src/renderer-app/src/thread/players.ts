/** One player per video: of all the steps and answers of a turn that show it, the last one plays it. */
import type { AssistantRow, ThreadRow, ToolRow, UiFile } from '@agent-vantle/ui/rows';
import { isVideoFile } from '@agent-vantle/ui/thread-files';

type FileRow = AssistantRow | ToolRow;

const hasVideo = (row: ThreadRow): row is FileRow => (row.kind === 'tool' || row.kind === 'assistant') && (row.files?.some(isVideoFile) ?? false);
const isRemote = (file: UiFile) => /^https?:/i.test(file.url || file.name);
const videoName = (file: UiFile) => (file.url || file.name).replaceAll('\\', '/').split('/').at(-1)!.toLowerCase();
/** The agent says here what it made; any other step may only have made a piece of it. */
const handsOver = (row: FileRow) => row.kind === 'assistant' || row.name === 'deliverables';

function withFiles(row: FileRow, files: UiFile[]): FileRow {
  if (files.length === row.files?.length) return row;
  if (row.kind === 'tool') return { ...row, files };
  const { files: _gone, ...rest } = row;
  return files.length > 0 ? { ...rest, files } : rest;
}

export function onePlayerPerVideo(rows: ThreadRow[]): ThreadRow[] {
  if (!rows.some(hasVideo)) return rows;
  const result = [...rows];
  let played = new Set<string>();
  for (let index = rows.length - 1; index >= 0; index--) {
    const row = rows[index]!;
    if (row.kind === 'user') played = new Set();
    if (row.kind !== 'tool' && row.kind !== 'assistant') continue;
    const isLast = played.size === 0;
    if (hasVideo(row)) {
      const hasLocal = row.files!.some((file) => isVideoFile(file) && !isRemote(file));
      const files = row.files!.filter((file) => {
        if (!isVideoFile(file)) return true;
        if (played.has(videoName(file)) || !(isLast || handsOver(row)) || (hasLocal && isRemote(file))) return false;
        played.add(videoName(file));
        return true;
      });
      result[index] = withFiles(row, files);
    }
    if (!isLast && row.kind === 'tool') result[index] = { ...(result[index] as ToolRow), noPicture: true };
  }
  return result;
}
