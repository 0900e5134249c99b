/** The frame around a page that the agent works in, with the button that takes the page back. */

export const MARK = 'agent-vantle-mark';

const STYLE = `
  :host { all: initial; position: fixed; inset: 0; width: auto; height: auto; margin: 0; padding: 0; border: 0; background: none; pointer-events: none; overflow: hidden; }
  .frame { position: absolute; inset: 0; border: 3px solid #2b6b5c; }
  .note { position: absolute; left: 50%; bottom: 12px; transform: translateX(-50%); display: flex; align-items: center; gap: 12px; white-space: nowrap;
    padding: 6px 6px 6px 14px; border-radius: 12px; background: #2b6b5c; color: #fff; font: 13px/1.3 system-ui, sans-serif; box-shadow: 0 4px 16px rgb(0 0 0 / 0.25); pointer-events: auto; }
  button { all: unset; padding: 4px 10px; border-radius: 8px; background: #fff; color: #10201b; cursor: pointer; }
  button:focus-visible { outline: 2px solid #fff; outline-offset: 2px; }
`;

let mark: HTMLElement | null = null;

export function showMark(): void {
  if (mark?.isConnected) return;
  mark = document.createElement(MARK);
  mark.popover = 'manual';
  // Closed: the page can neither press the button nor change its words.
  const root = mark.attachShadow({ mode: 'closed' });
  const style = document.createElement('style');
  style.textContent = STYLE;
  const frame = Object.assign(document.createElement('div'), { className: 'frame' });
  const note = Object.assign(document.createElement('div'), { className: 'note' });
  const back = Object.assign(document.createElement('button'), { type: 'button', textContent: 'Take it back' });
  back.addEventListener('click', (event) => {
    if (!event.isTrusted) return;
    hideMark();
    void chrome.runtime.sendMessage('take-back');
  });
  note.append('This tab is with Agent Vantle', back);
  root.append(style, frame, note);
  document.documentElement.append(mark);
  // Above everything that the page itself puts on top.
  mark.showPopover();
}

export function hideMark(): void {
  mark?.remove();
  mark = null;
}
