/** Listens after every listener that the page has, on the window too, whenever that one was added. */
export function addLastListener<Type extends keyof WindowEventMap>(type: Type, listener: (event: WindowEventMap[Type]) => void): void {
  window.addEventListener(
    type,
    () => {
      window.removeEventListener(type, listener);
      window.addEventListener(type, listener);
    },
    true,
  );
}
