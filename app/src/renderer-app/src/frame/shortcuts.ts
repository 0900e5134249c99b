/** The window's keys. The first row that matches acts. */
import { chatOf, getState, newChat, setState, stop } from '../store';

const isTyping = (target: EventTarget | null): boolean =>
  target instanceof Element && target.closest('input, textarea, [contenteditable]:not([contenteditable="false"])') !== null;

/** Whether a dialog has the key: a drawn one, or one that has just closed because of it. */
const isInDialog = (target: EventTarget | null): boolean =>
  document.querySelector('dialog[open]') !== null || (target instanceof Element && target.closest('dialog') !== null);

/** The chats may be folded away, as a rail or a drawer; their box then can't take the focus before they are back. */
function searchChats(box: HTMLElement | null): void {
  box?.focus();
  if (!box || document.activeElement === box || document.querySelector('dialog[open]')) return;
  const openers = [...document.querySelectorAll<HTMLElement>('.av-sb-collapse, .av-topbar__menu')];
  openers.find((opener) => opener.checkVisibility({ visibilityProperty: true }))?.click();
  requestAnimationFrame(() => box.focus());
}

export function handleShortcut(event: KeyboardEvent, search: () => HTMLElement | null): void {
  const { key } = event;
  const mod = event.ctrlKey || event.metaKey;
  const act = (action: () => void) => {
    event.preventDefault();
    // A key held down a moment too long is pressed once.
    if (!event.repeat) action();
  };
  if (mod && !event.shiftKey && key.toLowerCase() === 'n') {
    act(() => {
      newChat();
      requestAnimationFrame(() => document.getElementById('av-prompt')?.focus());
    });
  } else if (mod && key === ',') {
    act(() => setState({ view: { name: 'settings', page: 'account' } }));
  } else if (mod && key.toLowerCase() === 'k') {
    act(() => searchChats(search()));
  } else if (mod && key === '`') {
    act(() => setState(({ terminalOpen }) => ({ terminalOpen: !terminalOpen })));
  } else if (mod && key === '/') {
    act(() => document.querySelector<HTMLElement>('.av-sb-collapse')?.click());
  } else if (key === '/' && !mod && !isTyping(event.target)) {
    act(() => searchChats(search()));
  } else if (key === 'Escape' && !event.repeat && !isTyping(event.target) && !isInDialog(event.target)) {
    const { view, activeId } = getState();
    // Whoever can't see the work can't mean to stop it.
    if (view.name !== 'chat') setState({ view: { name: 'chat' } });
    else if (chatOf(getState(), activeId).busy) void stop();
  }
}
