/** A command line in the chat's folder, below the conversation. The engine runs the shell. */
import type { PtyPush } from '@agent-vantle/contract';
import { Icon, IconButton, Separator } from '@agent-vantle/ui';
import { useEffect, useRef, useState } from 'react';
import { call, host } from '../bridge';
import { failureText } from '../host-errors';
import { t } from '../i18n';
import { setState, useStore } from '../store';
import { reportPanelError } from './panel-errors';
import { createScreen } from './terminal-screen';

const FIRST_HEIGHT = 280;
const LOWEST = 140;
const TALLEST_SHARE = 0.7;
const STEP = 24;
const MOST_EARLY = 500;

const tallest = () => Math.max(LOWEST, Math.round(innerHeight * TALLEST_SHARE));

interface Callbacks {
  onExit: () => void;
  onError: (message: string) => void;
}

/** Starts a terminal and draws it into the box; the answer ends both. */
function openTerminal(box: HTMLElement, folder: string, { onExit, onError }: Callbacks): () => void {
  const { engine } = host();
  const screen = createScreen(box);
  /** Output may come before the terminal's id is known. */
  let early: PtyPush[] = [];
  let id: string | undefined;
  let ended = false;

  const show = (push: PtyPush) => {
    if ('data' in push) return screen.write(push.data);
    onExit();
    screen.write(`\r\n${t('[process exited]')}\r\n`);
  };
  const stopListening = engine.onPty((push) => {
    if (id === undefined) {
      if (early.length < MOST_EARLY) early.push(push);
    } else if (push.id === id) {
      show(push);
    }
  });
  const closeTerminal = (terminal: string) => void engine.ptyClose(terminal).catch(() => {}); // The engine may be gone, and the terminal with it.

  call(engine.ptyCreate({ directory: folder, ...screen.size() })).then(
    (created) => {
      if (ended) return closeTerminal(created.id);
      id = created.id;
      for (const push of early) if (push.id === id) show(push);
      early = [];
      screen.focus();
    },
    (error: Error) => {
      if (ended) return;
      reportPanelError('terminal_failed', error.message, folder);
      onError(failureText(error));
    },
  );
  screen.onText((text) => {
    if (id !== undefined) void engine.ptyWrite(id, text).catch(() => {});
  });
  screen.onSize((size) => {
    if (id !== undefined) void engine.ptyResize(id, size).catch(() => {});
  });

  return () => {
    ended = true;
    stopListening();
    if (id !== undefined) closeTerminal(id);
    screen.dispose();
  };
}

export function TerminalPanel() {
  const folder = useStore(({ sessions, activeId, folder }) => sessions.find(({ id }) => id === activeId)?.directory || folder);
  const box = useRef<HTMLDivElement>(null);
  const [height, setHeight] = useState(FIRST_HEIGHT);
  const [exited, setExited] = useState(false);
  const [error, setError] = useState<string | null>(null);
  const dragFrom = useRef({ height: 0, y: 0 });

  useEffect(() => {
    if (!folder || !box.current) return;
    setExited(false);
    return openTerminal(box.current, folder, { onExit: () => setExited(true), onError: setError });
  }, [folder]);

  const resize = (next: number) => setHeight(Math.max(LOWEST, Math.min(tallest(), Math.round(next))));
  return (
    <section className="av-terminal" aria-label={t('Terminal')} style={{ blockSize: height }}>
      <Separator
        label={t('Resize terminal')}
        orientation="horizontal"
        value={height}
        min={LOWEST}
        max={tallest()}
        onDragStart={({ clientY }) => {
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
        <IconButton icon="x" label={t('Close terminal')} className="is-small" onClick={() => setState({ terminalOpen: false })} />
      </header>
      {error === null ? (
        <div ref={box} className="av-terminal__screen" dir="ltr" />
      ) : (
        <p role="alert" className="av-preview__state">
          {error}
        </p>
      )}
    </section>
  );
}
