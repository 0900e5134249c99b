/** Under a long or picture-making command: how long it took, and what came of it. */
import type { RunPicture } from '@agent-vantle/contract';
import { isVideoFile, useImageViewer } from '@agent-vantle/ui';
import type { ToolRow } from '@agent-vantle/ui/rows';
import { type ReactNode, useEffect, useState } from 'react';
import { call, host } from '../bridge';
import { t } from '../i18n';
import { formatElapsed, makesMedia, RUN_LABELS, runKind } from '../run-progress';

const LONG_MS = 10_000;

interface RunResultProps {
  line: string;
  /** Given when the command made a picture or video. */
  picture?: { command: string; folder: string; since: number };
}

function RunResult({ line, picture }: RunResultProps) {
  const [made, setMade] = useState<RunPicture | null>(null);
  const open = useImageViewer();
  const { command, folder, since } = picture ?? {};
  // The effect depends on the three values and not on picture, which runResultFor builds anew on
  // each call; with the object as dependency, the same thumbnail would be asked for at every
  // redraw.
  useEffect(() => {
    if (command === undefined || folder === undefined) return;
    let wanted = true;
    call(host().engine.runThumbnail({ command, cwd: folder, since })).then(
      (found) => wanted && setMade(found),
      () => undefined, // the line tells enough
    );
    // An answer that comes after the command changed or the row went away is dropped, so it can't
    // take the place of a newer one.
    return () => {
      wanted = false;
    };
  }, [command, folder, since]);
  const label = t('Open the latest preview');
  return (
    <p className="av-runresult av-number">
      {made && (
        <button
          type="button"
          className="av-thumb"
          aria-label={label}
          title={label}
          onClick={() => open?.([{ file: { id: made.dataUrl, name: made.file ?? command ?? '', url: '' }, src: made.dataUrl, caption: line }], 0)}
        >
          <img src={made.dataUrl} alt="" />
        </button>
      )}
      {line}
    </p>
  );
}

/**
 * Gives null for anything but a shell or bash row that ended well and has both times. A command
 * that makes no media must also have lasted LONG_MS: 9,999 ms shows nothing, 10,000 ms shows the
 * line. One that makes media gets its line however short it was.
 */
export function runResultFor({ id, name, status, startedAt, endedAt, command = '', files, noPicture }: ToolRow, folder: string): ReactNode {
  if ((name !== 'shell' && name !== 'bash') || status !== 'ok' || !startedAt || !endedAt) return null;
  const time = endedAt - startedAt;
  const makes = makesMedia(command);
  if (time < LONG_MS && !makes) return null;
  const line = t(RUN_LABELS[runKind(name, command)].finished, { time: formatElapsed(time) });
  // A row that already carries a video file, or is marked noPicture, gets the line alone, and
  // RunResult then asks the engine for nothing.
  const hasPicture = makes && !noPicture && !files.some(isVideoFile);
  return <RunResult key={id} line={line} picture={hasPicture ? { command, folder, since: startedAt } : undefined} />;
}
