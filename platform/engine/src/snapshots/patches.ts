import type { WireDiff } from '@agent-vantle/contract/wire';

const PATCH_LIMIT = 400_000;

/** Mode of an entry that only says which file was there: the one git uses for what it doesn't look into. */
export const MARKER = '160000';

export interface RawChange {
  status: string;
  file: string;
  /** Sides that stand for a file whose content was not stored. */
  unstored: { before: boolean; after: boolean };
}

/** Output of "diff-tree --raw -z". */
export function readRaw(output: string): RawChange[] {
  const fields = output.split('\0');
  const changes: RawChange[] = [];
  for (let at = 0; at + 1 < fields.length; at += 2) {
    const [from, to, , , status] = fields[at]!.replace(/^:/, '').split(' ');
    changes.push({ status: status![0]!, file: fields[at + 1]!, unstored: { before: from === MARKER, after: to === MARKER } });
  }
  return changes;
}

const STATUS: Record<string, WireDiff['status']> = { A: 'added', D: 'deleted' };

/** Joins the list of changes with the patch text, whose blocks come in the same order. */
export function readDiff(changes: readonly RawChange[], patchText: string): WireDiff[] {
  const blocks = patchText.split(/^(?=diff --git )/m).filter((block) => block.startsWith('diff --git '));
  let next = 0;
  return changes.map(({ status, file, unstored }) => {
    const row = { file, status: STATUS[status] ?? ('modified' as const), additions: 0, deletions: 0, patch: '' };
    // A file that became a link, or the other way round, has no patch of its own here.
    if (unstored.before || unstored.after || status === 'T') return row;
    const block = blocks[next++] ?? '';
    const start = block.search(/^--- /m);
    if (start < 0) return row;
    const patch = block.slice(start);
    const hunks = patch.slice(patch.search(/^@@/m)).split('\n');
    return {
      ...row,
      additions: hunks.filter((line) => line.startsWith('+')).length,
      deletions: hunks.filter((line) => line.startsWith('-')).length,
      patch: patch.length > PATCH_LIMIT ? '' : patch,
    };
  });
}
