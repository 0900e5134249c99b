import { createContext, useContext } from 'react';
import type { ToolRow } from '../rows';
import { useUiStrings } from '../strings';
import { type DownloadAll, DownloadAllButton } from './download';
import { type FileHandlers, MediaRow } from './file-views';
import { isMediaFile } from './files';
import { ToolBlock } from './tool-block';

export interface TurnOutputsProps extends FileHandlers {
  /** Steps that hold only the files to show. */
  outs: ToolRow[];
  /** None below a later message of the person: to try again would repeat that message. */
  onRetryImage?: () => void;
  onDownloadAll?: DownloadAll;
  busy: boolean;
}

const isDone = ({ image, status }: ToolRow) => !image || status === 'ok';

function withoutMedia(out: ToolRow): ToolRow {
  if (!isDone(out)) return out;
  const { image: _shown, ...rest } = out;
  return { ...rest, files: out.files.filter((file) => !isMediaFile(file)) };
}

/** What a turn produced. Two or more pictures and videos come first, as tiles. */
export function TurnOutputs({ outs, onRetryImage, onDownloadAll, busy, ...files }: TurnOutputsProps) {
  const strings = useUiStrings();
  const media = outs.filter(isDone).flatMap((out) => out.files.filter(isMediaFile));
  const asTiles = media.length >= 2;
  const rest = asTiles ? outs.map(withoutMedia).filter((out) => out.image || out.files.length > 0) : outs;
  return (
    <div className="av-outputs">
      {asTiles && <MediaRow files={media} fileHref={files.fileHref} onOpenFile={files.onOpenFile} />}
      {rest.map((out) => {
        // Nothing works on it any more, so the picture will not come.
        const row: ToolRow = !busy && out.image && out.status === 'running' ? { ...out, status: 'error' } : out;
        return <ToolBlock key={out.id} row={row} label={strings.activityDone} outputOnly onRetryImage={busy ? undefined : onRetryImage} {...files} />;
      })}
      {!busy && onDownloadAll && <DownloadAllButton files={outs.flatMap((out) => out.files)} onDownloadAll={onDownloadAll} />}
    </div>
  );
}

/** Whether the chat works. A context, so that the start and end of a turn draw only what depends on it, not every answer. */
export const ThreadBusy = createContext(false);

export const ThreadOutputs = (props: Omit<TurnOutputsProps, 'busy'>) => <TurnOutputs busy={useContext(ThreadBusy)} {...props} />;
