/** The emulator behind the terminal panel, in the page's own type and colours. */

import { prefersReducedMotion } from '@agent-vantle/ui';
import { FitAddon } from '@xterm/addon-fit';
import { Terminal } from '@xterm/xterm';
import { t } from '../i18n';
import '@xterm/xterm/css/xterm.css';

export const LEAVE_KEY = 'Ctrl+Tab';

export interface TerminalScreen {
  write(text: string, drawn?: () => void): void;
  size(): { cols: number; rows: number };
  focus(): void;
  onText(handler: (text: string) => void): void;
  onSize(handler: (size: { cols: number; rows: number }) => void): void;
  dispose(): void;
}

export function createScreen(box: HTMLElement): TerminalScreen {
  const style = getComputedStyle(box);
  const colour = (name: string, otherwise: string) => style.getPropertyValue(name).trim() || otherwise;
  Terminal.strings.promptLabel = `${t('Terminal')}${t(', ')}${t('{key} leaves the terminal', { key: LEAVE_KEY })}`;
  const terminal = new Terminal({
    fontFamily: '"JetBrains Mono Variable", "JetBrains Mono", Consolas, monospace',
    fontSize: 15,
    lineHeight: 1.35,
    cursorBlink: !prefersReducedMotion(),
    scrollback: 5000,
    // Programs choose colours for a black or a white ground; dark red would hardly be read on this one.
    minimumContrastRatio: 4.5,
    theme: {
      background: colour('--code-bg', '#1C1B19'),
      foreground: colour('--code-ink', '#ECEAE4'),
      cursor: colour('--accent', '#3DB8A8'),
      selectionBackground: 'rgba(61,184,168,0.3)',
    },
  });
  const fitting = new FitAddon();
  terminal.loadAddon(fitting);
  terminal.open(box);
  const fit = () => {
    try {
      fitting.fit();
    } catch {
      // The box has no size yet; its first one brings this here again.
    }
  };
  fit();
  const size = () => ({ cols: terminal.cols, rows: terminal.rows });
  const observers: ResizeObserver[] = [];
  return {
    write: (text, drawn) => terminal.write(text, drawn),
    size,
    focus: () => terminal.focus(),
    onText: (handler) => void terminal.onData(handler),
    onSize(handler) {
      const observer = new ResizeObserver(() => {
        fit();
        handler(size());
      });
      observer.observe(box);
      observers.push(observer);
    },
    dispose() {
      for (const observer of observers) observer.disconnect();
      terminal.dispose();
    },
  };
}
