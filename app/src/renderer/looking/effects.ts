/** Notices whether a click did anything that a person could see, hear or get. */

/** What pages call for effects that leave no trace in their elements. */
const CALLS: [object | undefined, string[]][] = [
  [window, ['open', 'alert', 'confirm', 'prompt', 'print', 'fetch', 'scrollTo', 'scrollBy', 'postMessage']],
  [history, ['pushState', 'replaceState', 'back', 'forward', 'go']],
  [navigator, ['share', 'vibrate', 'sendBeacon']],
  [navigator.clipboard, ['writeText', 'write']],
  [HTMLMediaElement.prototype, ['play', 'pause', 'load']],
  [Element.prototype, ['requestFullscreen', 'scrollIntoView', 'scrollTo', 'scrollBy']],
  [HTMLElement.prototype, ['focus']],
  [XMLHttpRequest.prototype, ['send']],
  [CanvasRenderingContext2D.prototype, ['clearRect', 'fillRect', 'fill', 'stroke', 'drawImage', 'fillText']],
  [window.AudioContext?.prototype, ['createOscillator', 'createBufferSource', 'resume']],
  [window.speechSynthesis, ['speak', 'cancel']],
  [URL, ['createObjectURL']],
];
const EVENTS = ['submit', 'invalid', 'toggle', 'change', 'input', 'hashchange', 'popstate', 'close', 'cancel'];
/** Asked of a page that nobody watches, these would wait for an answer for ever. */
const ANSWERS: Record<string, unknown> = { confirm: true, prompt: 'Test', alert: undefined, print: undefined, open: null };

const SCROLL_MS = 80;

export interface Effects {
  /** Starts over, and forgets what has been noticed. */
  begin(): void;
  any(): boolean;
  errors: string[];
}

const fieldsOf = () => [...document.querySelectorAll<HTMLInputElement>('input,textarea,select')].map((field) => `${field.value}${field.checked}`).join('|');

export async function watchEffects(idleMs: number): Promise<Effects> {
  let noticed = 0;
  const busy = new WeakSet<Node>();
  let idle = true;
  const errors: string[] = [];
  let fields = '';
  let address = '';
  let begun = 0;

  const note = () => {
    noticed += 1;
  };
  for (const [owner, names] of CALLS) {
    if (!owner) continue;
    for (const name of names) {
      const original = (owner as Record<string, unknown>)[name];
      if (typeof original !== 'function') continue;
      const replacement = function (this: unknown, ...args: unknown[]) {
        note();
        return Object.hasOwn(ANSWERS, name) && owner === window ? ANSWERS[name] : original.apply(this, args);
      };
      try {
        Object.defineProperty(owner, name, { value: replacement, configurable: true, writable: true });
      } catch {
        // The browser keeps this one; its effects show in other ways too.
      }
    }
  }
  new MutationObserver((records) => {
    for (const { target } of records) {
      // A clock or a ticker changes by itself.
      if (idle) busy.add(target);
      else if (!busy.has(target)) note();
    }
  }).observe(document, { subtree: true, childList: true, attributes: true, characterData: true });
  for (const name of EVENTS) document.addEventListener(name, note, true);
  // The click's own way there scrolls too, and is heard of late.
  document.addEventListener('scroll', () => performance.now() - begun > SCROLL_MS && note(), true);
  addEventListener('beforeunload', (event) => {
    note();
    // The page stays for the next click.
    event.preventDefault();
  });
  addEventListener('error', ({ message }) => message && errors.push(message));
  addEventListener('unhandledrejection', ({ reason }) => errors.push(String(reason?.message ?? reason)));

  await new Promise((done) => setTimeout(done, idleMs));
  idle = false;
  return {
    begin() {
      noticed = 0;
      begun = performance.now();
      errors.length = 0;
      fields = fieldsOf();
      address = location.href;
    },
    any: () => noticed > 0 || fieldsOf() !== fields || location.href !== address,
    errors,
  };
}
