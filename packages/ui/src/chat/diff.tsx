/*
 * Shows a list of changed files and, under an opened line, the file's patch with its lines
 * coloured by kind. The list remembers one open path and passes that file's patch down; the view
 * sorts the patch's lines into kinds and hides the headings that tell nothing new. Given
 * `onChoose`, the same list serves for ticking files, with badges that speak of what will happen.
 */
import { type FileChange, legible } from '@agent-vantle/contract';
import { useId, useMemo, useState } from 'react';
import { Icon } from '../icon';
import { IconButton } from '../icon-button';
import { useUiStrings } from '../strings';

/**
 * Lines of the files' content begin with a blank, a plus or a minus in a patch, so a source line
 * starting with "index " is not dropped.
 */
const BOOKKEEPING = /^(?:diff --git|index |new file mode|deleted file mode|similarity index|rename (?:from|to) |\\ No newline)/;
/**
 * Takes "@@ -1,4 +1,6 @@" and "@@ -0,0 +1,12 @@", but not "@@ -12,3 +12,4 @@", whose position is
 * worth showing.
 */
const AT_START = /^@@ -[01](?:,\d+)? \+[01](?:,\d+)? @@/;
/**
 * The first match counts, so the file headings must stand before the single plus and minus, which
 * would match them too.
 */
const KINDS = [
  ['file', /^(?:\+\+\+|---)/],
  ['hunk', /^@@/],
  ['add', /^\+/],
  ['del', /^-/],
] as const;

export function DiffView({ patch }: { patch: string }) {
  const lines = useMemo(() => {
    const shown = patch
      .replace(/\n$/, '')
      .split(/\r?\n/)
      .filter((line) => !BOOKKEEPING.test(line))
      .map((text) => ({ text, kind: KINDS.find(([, start]) => start.test(text))?.[0] ?? 'ctx' }));
    // For two file headings and then "@@ -1,2 +1,3 @@" this is 2, and those three lines are
    // hidden; later hunk headings stay. Without a hunk it is -1 and nothing is hidden.
    const first = shown.findIndex(({ kind }) => kind === 'hunk');
    // The file's name stands above the change, and its beginning needs no telling.
    return shown.map((line, index) => ({ ...line, told: index < first ? line.kind === 'file' : index === first && AT_START.test(line.text) }));
  }, [patch]);
  return (
    <pre className="av-diff" dir="ltr">
      <code>
        {lines.map(({ text, kind, told }, index) => (
          <span key={`${index}`} className={`is-${kind}`} hidden={told}>
            {`${text}\n`}
          </span>
        ))}
      </code>
    </pre>
  );
}

interface DiffListProps {
  files: FileChange[];
  compact?: boolean;
  onOpen?(file: FileChange): void;
  /** Paths that are not chosen, where the files can be chosen. */
  left?: ReadonlySet<string>;
  /**
   * Turns the checkboxes on. The ticks follow `left`, so the host has to update that set for a
   * click to show.
   */
  onChoose?(path: string): void;
}

/** Changed files, one line each; a line opens to the file's diff. */
export function DiffList({ files, compact, onOpen, left, onChoose }: DiffListProps) {
  const strings = useUiStrings();
  const id = useId();
  // Read at mounting only: a single file in a compact list starts open, but a later change of
  // `files` opens nothing.
  const [open, setOpen] = useState<string | null>(compact && files.length === 1 ? files[0]!.path : null);
  if (!files.length) return <p className="av-muted">{strings.noChanges}</p>;

  // What is to be chosen hasn't happened yet: "Deleted" would read as if the files were gone.
  const badges = {
    added: [onChoose ? strings.willComeBack : strings.added, 'is-good'],
    deleted: [onChoose ? strings.willBeDeleted : strings.deleted, 'is-danger'],
    modified: [onChoose ? strings.willBeSetBack : strings.modified, ''],
    moved: [onChoose ? strings.willBeSetBack : strings.moved, ''],
  } as const;
  return (
    <ul className={compact ? 'av-changes is-compact' : 'av-changes'}>
      {files.map((file, index) => {
        // A file without a patch can't be open, even if its path is the remembered one.
        const isOpen = open === file.path && Boolean(file.patch);
        // A status without a badge of its own is shown as modified.
        const [word, tone] = badges[file.status] ?? badges.modified;
        const name = legible(file.from ? `${file.from} → ${file.path}` : file.path);
        return (
          <li key={file.path}>
            <div className="av-changes__line">
              {onChoose && <input type="checkbox" aria-label={file.path} checked={!left?.has(file.path)} onChange={() => onChoose(file.path)} />}
              <button
                type="button"
                className="av-changes__file"
                aria-expanded={isOpen}
                aria-controls={isOpen ? `${id}-${index}` : undefined}
                disabled={!file.patch}
                title={name}
                onClick={() => setOpen(isOpen ? null : file.path)}
              >
                <Icon name="chev-right" className="av-fold" />
                <span className="av-cut-start" dir="ltr">
                  <bdi>{name}</bdi>
                </span>
              </button>
              <span className={`av-badge ${tone}`}>{word}</span>
              {file.additions + file.deletions > 0 && (
                <span className="av-changes__counts av-number" dir="ltr">
                  {file.additions > 0 && <span className="is-add">+{file.additions}</span>}{' '}
                  {file.deletions > 0 && <span className="is-del">-{file.deletions}</span>}
                </span>
              )}
              {onOpen && file.status !== 'deleted' && (
                <IconButton icon="external" label={strings.preview(file.path)} className="is-small" onClick={() => onOpen(file)} />
              )}
            </div>
            {isOpen && (
              <div id={`${id}-${index}`}>
                <DiffView patch={file.patch!} />
              </div>
            )}
          </li>
        );
      })}
    </ul>
  );
}
