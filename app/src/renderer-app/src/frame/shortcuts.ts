/** The window's keys. The first row that matches acts. */
import { getState, newChat, stop } from '../store';

const isTyping = (target: EventTarget | null): boolean =>
  target instanceof Element && target.closest('input, textarea, [contenteditable]:not([contenteditable="false"])') !== null;

export function handleShortcut(event: KeyboardEvent, search: () => HTMLElement | null): void {
  const { key } = event;
  const mod = event.ctrlKey || event.metaKey;
  const act = (action: () => void) => {
    event.preventDefault();
    action();
  };
  if (mod && !event.shiftKey && key.toLowerCase() === 'n') {
    act(() => {
      newChat();
      requestAnimationFrame(() => document.getElementById('av-prompt')?.focus());
    });
  } else if (mod && key.toLowerCase() === 'k') {
    act(() => search()?.focus());
  } else if (mod && key === '/') {
    act(() => document.querySelector<HTMLElement>('.av-sb-collapse')?.click());
  } else if (key === '/' && !mod && !isTyping(event.target)) {
    act(() => search()?.focus());
  } else if (key === 'Escape' && !isTyping(event.target) && !document.querySelector('dialog[open]')) {
    const { activeId, busy } = getState();
    if (activeId && busy[activeId]) void stop();
  }
}
