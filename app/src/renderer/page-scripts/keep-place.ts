/** Runs in a previewed page: loaded anew, so that its parts can be pointed at, it still shows the place where the person was. */
export {};

const KEY = 'av-place';
const SOON_MS = 3000;

try {
  addEventListener('pagehide', () => sessionStorage.setItem(KEY, JSON.stringify({ page: location.pathname, top: scrollY, at: Date.now() })));
  const { page, top, at } = JSON.parse(sessionStorage.getItem(KEY) ?? '{}');
  if (page === location.pathname && Date.now() - at < SOON_MS) addEventListener('load', () => scrollTo({ top, behavior: 'instant' }));
} catch {
  // A page without storage begins at its top.
}
