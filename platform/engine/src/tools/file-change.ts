import { createTwoFilesPatch, FILE_HEADERS_ONLY } from 'diff';

export interface FileChange {
  path: string;
  status: 'added' | 'modified' | 'deleted';
  additions: number;
  deletions: number;
  patch: string;
}

const PATCH_LIMIT = 200_000;

/** A change as the person sees it; null stands for no file. */
export function fileChange(path: string, before: string | null, after: string | null): FileChange {
  const old = before ?? '';
  const text = after ?? '';
  // Two unlike long texts would be compared for minutes: past the limit they count as replaced whole.
  const patch = createTwoFilesPatch(before === null ? '/dev/null' : `a/${path}`, after === null ? '/dev/null' : `b/${path}`, old, text, '', '', {
    timeout: 100,
    headerOptions: FILE_HEADERS_ONLY,
  });
  const status = before === null ? 'added' : after === null ? 'deleted' : 'modified';
  const count = (text: string) => (text ? text.split('\n').length - (text.endsWith('\n') ? 1 : 0) : 0);
  if (patch === undefined) return { path, status, additions: count(text), deletions: count(old), patch: '' };
  const lines = patch.split('\n').slice(2);
  return {
    path,
    status,
    additions: lines.filter((line) => line.startsWith('+')).length,
    deletions: lines.filter((line) => line.startsWith('-')).length,
    patch: patch.length > PATCH_LIMIT ? '' : patch,
  };
}
