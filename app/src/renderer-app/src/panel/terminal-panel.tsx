/** A command line in the chat's folder, below the conversation. The engine runs the shell. */
import { Icon, IconButton, leave, Separator, useFocusWhileOpen } from '@agent-vantle/ui';
import { useEffect, useRef, useState } from 'react';
import { t } from '../i18n';
import { setState, useStore } from '../store';
import { createScreen, LEAVE_KEY } from './terminal-screen';
import { openTerminal } from './terminal-session';

const FIRST_HEIGHT = 280;
const LOWEST = 140;
const TALLEST_SHARE = 0.7;
const STEP = 24;

/**
 * The outer maximum keeps the upper bound from falling below the lower one in a low window: an
 * inner height of 1000 gives 700, while 150 gives 105 and so ends at 140.
 */
const tallest = () => Math.max(LOWEST, Math.round(innerHeight * TALLEST_SHARE));

export function TerminalPanel() {
  const folder = useStore(({ sessions, archived, activeId, folder }) => {
    // The active chat may be an archived one, and that list may be absent. With no chat found, or
    // one without a directory, the store's own folder is used.
    const open = [...sessions, ...(archived ?? [])].find(({ id }) => id === activeId);
    return open?.directory || folder;
  });
  const panel = useRef<HTMLElement>(null);
  const closeButton = useRef<HTMLButtonElement>(null);
  const box = useRef<HTMLDivElement>(null);
  useFocusWhileOpen(panel, closeButton);
  const [height, setHeight] = useState(FIRST_HEIGHT);
  const [exited, setExited] = useState(false);
  const [failure, setFailure] = useState<{ folder: string; message: string } | null>(null);
  // What went wrong in one folder is no news of another.
  const error = failure?.folder === folder ? failure?.message : undefined;
  const dragFrom = useRef({ height: 0, y: 0 });

  const isNew = useRef(true);

  useEffect(() => {
    // While an error is shown, its paragraph stands in place of the box, and there is nothing to
    // draw in.
    if (!folder || !box.current) return;
    setExited(false);
    const screen = createScreen(box.current);
    // Who opens it writes there next. With another chat it changes beside their work.
    if (isNew.current) screen.focus();
    isNew.current = false;
    // The function it returns ends the shell and disposes of the screen too, so the cleanup makes
    // no separate call for that.
    const close = openTerminal(screen, folder, { onExit: () => setExited(true), onError: (message) => setFailure({ folder, message }) });
    return () => {
      close();
      // Coming back to a folder that failed must find no error: with one still standing, the box
      // would be missing when the effect runs, and no new terminal would start.
      setFailure(null);
    };
  }, [folder]);

  const resize = (next: number) => setHeight(Math.max(LOWEST, Math.min(tallest(), Math.round(next))));
  return (
    <section
      ref={panel}
      className="av-terminal"
      aria-label={t('Terminal')}
      style={{ blockSize: height }}
      onKeyDownCapture={(event) => {
        // Every other key belongs to the programs that run here.
        if (event.key !== 'Tab' || !event.ctrlKey) return;
        // This handler runs in the capture phase, before the emulator's own, so stopping the event
        // here keeps the key from the shell.
        event.preventDefault();
        event.stopPropagation();
        leave(event.currentTarget);
      }}
    >
      <Separator
        label={t('Resize terminal')}
        orientation="horizontal"
        value={height}
        min={LOWEST}
        max={tallest()}
        onDragStart={({ clientY }) => {
          // Each move is reckoned from where the drag began. Upwards makes the panel taller: from
          // 280 at y 600, a move to 550 gives 330.
          dragFrom.current = { height, y: clientY };
        }}
        onDrag={({ clientY }) => resize(dragFrom.current.height + dragFrom.current.y - clientY)}
        onStep={(direction) => resize(height + direction * STEP)}
      />
      <header className="av-terminal__head">
        <Icon name="terminal" />
        <strong>{t('Terminal')}</strong>
        {folder && (
          <span className="av-hint av-cut av-grow" title={folder}>
            <bdi dir="ltr">{folder}</bdi>
          </span>
        )}
        {exited && <span className="av-badge">{t('Closed')}</span>}
        <span className="av-hint">{t('{key} leaves the terminal', { key: LEAVE_KEY })}</span>
        <IconButton ref={closeButton} icon="x" label={t('Close terminal')} className="is-small" onClick={() => setState({ terminalOpen: false })} />
      </header>
      {error === undefined ? (
        <div ref={box} className="av-terminal__screen" dir="ltr" />
      ) : (
        <p role="alert" className="av-preview__state" dir="auto">
          {error}
        </p>
      )}
    </section>
  );
}
