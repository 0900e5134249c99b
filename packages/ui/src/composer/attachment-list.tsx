/*
 * Shows the files attached to a message as a list, each with a picture or a file icon, its name, a
 * status line and a button to remove it. It holds no state of its own: clicks go out through
 * `onRetry` and `onRemove`, and the next `files` shows what came of them. A retry is offered for a
 * file in status `error`, and `disabled` locks both buttons.
 */
import { Icon } from '../icon';
import { IconButton } from '../icon-button';
import { useUiStrings } from '../strings';
import type { ComposerFile } from './types';

interface AttachmentListProps {
  files: ComposerFile[];
  readyLabel?: string;
  disabled: boolean;
  onRetry(file: ComposerFile): void;
  onRemove(id: string): void;
}

export function AttachmentList({ files, readyLabel, disabled, onRetry, onRemove }: AttachmentListProps) {
  const strings = useUiStrings();
  // Uploading comes first, even if an error is still set. After that an error wins over
  // `readyLabel`, and the common wording is the last resort.
  const statusOf = ({ status, error }: ComposerFile) => (status === 'uploading' ? strings.uploading : (error ?? readyLabel ?? strings.savedToFiles));
  return (
    <ul className="av-attachments" aria-label={strings.attachments}>
      {files.map((file) => (
        <li key={file.id} className={`av-attachment is-${file.status}`}>
          {file.imageUrl ? (
            <img src={file.imageUrl} alt="" className="av-attachment__picture" />
          ) : (
            <span className="av-attachment__picture">
              <Icon name="file" />
            </span>
          )}
          <div className="av-attachment__text">
            <strong className="av-cut" title={file.name}>
              <bdi>{file.name}</bdi>
            </strong>
            <small className={file.status === 'uploading' ? 'av-shimmer' : undefined} role="status">
              {statusOf(file)}
            </small>
          </div>
          {file.status === 'error' && (
            <button type="button" className="av-textbtn" disabled={disabled} onClick={() => onRetry(file)}>
              {strings.retry}
            </button>
          )}
          <IconButton icon="x" label={strings.remove(file.name)} className="is-small" disabled={disabled} onClick={() => onRemove(file.id)} />
        </li>
      ))}
    </ul>
  );
}
