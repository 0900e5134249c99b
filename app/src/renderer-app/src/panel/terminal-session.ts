import type { PtyPush } from '@agent-vantle/contract';
import { call, host } from '../bridge';
import { failureText } from '../host-errors';
import { t } from '../i18n';
import { reportPanelError } from './panel-errors';
import type { TerminalScreen } from './terminal-screen';

const MOST_EARLY = 500;
/** Pasted text goes in pieces that one request takes whole, with no character split in two. */
const PIECE = /.{1,32768}/gsu;

interface Callbacks {
  onExit: () => void;
  onError: (message: string) => void;
}

/** Starts a terminal in a folder and joins it to its screen; the answer ends both. */
export function openTerminal(screen: TerminalScreen, folder: string, { onExit, onError }: Callbacks): () => void {
  const { engine } = host();
  /** Output may come before the terminal's id is known, and so may the person's first words. */
  let early: PtyPush[] = [];
  let typed = '';
  let id: string | undefined;
  let ended = false;

  // The engine may be gone, and the terminal with it; then there is nothing to tell.
  const quietly = (request: Promise<unknown>) => void request.catch(() => {});

  const write = (text: string) => {
    for (const piece of text.match(PIECE) ?? []) quietly(engine.ptyWrite(id!, piece));
  };

  const show = (push: PtyPush) => {
    if ('data' in push) return screen.write(push.data, () => quietly(engine.ptyDrawn(push.id)));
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

  call(engine.ptyCreate({ directory: folder, ...screen.size() })).then(
    (created) => {
      if (ended) return quietly(engine.ptyClose(created.id));
      id = created.id;
      for (const push of early) if (push.id === id) show(push);
      early = [];
      write(typed);
    },
    (error: Error) => {
      if (ended) return;
      reportPanelError('terminal_failed', error.message, folder);
      onError(failureText(error));
    },
  );
  screen.onText((text) => {
    if (id === undefined) typed += text;
    else write(text);
  });
  screen.onSize((size) => {
    if (id !== undefined) quietly(engine.ptyResize(id, size));
  });

  return () => {
    ended = true;
    stopListening();
    if (id !== undefined) quietly(engine.ptyClose(id));
    screen.dispose();
  };
}
