import type { WireDiff } from '@agent-vantle/contract/wire';
import { isFolder, MARKER, readMark, rights } from './marks';
import { FOLDER_ENTRY } from './walk';

const PATCH_LIMIT = 400_000;

export interface RawChange {
  status: string;
  file: string;
  /** Names the content before and after. */
  ids: [string, string];
  /** Sides that stand for a file whose content was not stored. */
  unstored: { before: boolean; after: boolean };
  /** A folder that programs made, known as a whole. */
  made: boolean;
}

interface Row {
  modes: [string, string];
  ids: [string, string];
  status: string;
  file: string;
}

function rowsOf(output: string): Row[] {
  const fields = output.split('\0');
  const rows: Row[] = [];
  for (let at = 0; at + 1 < fields.length; at += 2) {
    const [from, to, before, after, status] = fields[at]!.replace(/^:/, '').split(' ');
    rows.push({ modes: [from!, to!], ids: [before!, after!], status: status![0]!, file: fields[at + 1]! });
  }
  return rows;
}

/** Output of "diff-tree --raw -z". */
export const readRaw = (output: string): RawChange[] =>
  rowsOf(output).map(({ modes, ids, status, file }) => {
    const unstored = { before: modes[0] === MARKER, after: modes[1] === MARKER };
    return { status, file, ids, unstored, made: [0, 1].some((side) => modes[side] === MARKER && isFolder(readMark(ids[side]!))) };
  });

const looksOf = (mark: string) => Object.values({ ...readMark(mark), mode: 0 }).join();

/** From the same for two trees of marks: folders that came, went or changed their rights, files that only did the last, and those that look changed. */
export function readMarks(output: string): { folders: string[]; rights: string[]; changed: Set<string> } {
  const all = rowsOf(output);
  const rows = all.filter(({ status, ids }) => status !== 'M' || rights(readMark(ids[0])) !== rights(readMark(ids[1])));
  const suffix = `/${FOLDER_ENTRY}`;
  return {
    folders: rows.flatMap(({ file }) => (file.endsWith(suffix) ? file.slice(0, -suffix.length) : [])),
    rights: rows.flatMap(({ status, file }) => (status === 'M' && !file.endsWith(suffix) ? file : [])),
    changed: new Set(all.flatMap(({ status, ids, file }) => (status !== 'M' || looksOf(ids[0]) !== looksOf(ids[1]) ? file : []))),
  };
}

const STATUS: Record<string, WireDiff['status']> = { A: 'added', D: 'deleted' };

/** Joins the list of changes with the output of "diff-tree --numstat -z" and, when wanted, the patch text, whose blocks come in the same order. */
export function readDiff(changes: readonly RawChange[], numbers: string, patchText = ''): WireDiff[] {
  const counts = new Map(
    numbers.split('\0').map((row) => {
      const [additions, deletions, ...file] = row.split('\t');
      return [file.join('\t'), [Number(additions) || 0, Number(deletions) || 0]] as const;
    }),
  );
  const blocks = patchText.split(/^(?=diff --git )/m).filter((block) => block.startsWith('diff --git '));
  let next = 0;
  return changes.map(({ status, file, unstored }) => {
    const row = { file, status: STATUS[status] ?? ('modified' as const), additions: 0, deletions: 0, patch: '' };
    // A file that became a link, or the other way round, has no patch of its own here.
    if (unstored.before || unstored.after || status === 'T') return row;
    const [additions = 0, deletions = 0] = counts.get(file) ?? [];
    const block = blocks[next++] ?? '';
    const start = block.search(/^--- /m);
    const patch = start < 0 ? '' : block.slice(start);
    return { ...row, additions, deletions, patch: patch.length > PATCH_LIMIT ? '' : patch };
  });
}

/** A file that went from one place and came whole to another was moved. The rows stand for the changes, one for one. */
export function joinMoves(rows: readonly WireDiff[], changes: readonly RawChange[]): WireDiff[] {
  const gone = new Map<string, string[]>();
  for (const { status, ids, file } of changes) if (status === 'D') gone.set(ids[0], [...(gone.get(ids[0]) ?? []), file]);
  const moved = new Set<string>();
  const joined = rows.map((row, index): WireDiff => {
    const from = changes[index]!.status === 'A' ? gone.get(changes[index]!.ids[1])?.shift() : undefined;
    if (!from) return row;
    moved.add(from);
    return { ...row, status: 'moved', from, additions: 0, deletions: 0, patch: '' };
  });
  return joined.filter(({ file, status }) => status !== 'deleted' || !moved.has(file));
}
