/** Runs in a previewed page: loaded anew, so that its parts can be pointed at, it still shows the place where the person was. */
export {};

const key = `av-place ${location.pathname}`;
/** Who follows a link within the site begins at the top of the next page. */
const followedLink = location.hash !== '' || document.referrer.startsWith(location.origin);

try {
  const top = Number(sessionStorage.getItem(key));
  // A frame that is taken away has no time left to save anything.
  addEventListener('scroll', () => sessionStorage.setItem(key, String(scrollY)), { passive: true });
  if (top > 0 && !followedLink) addEventListener('load', () => scrollTo({ top, behavior: 'instant' }));
} catch {
  // A page without storage begins at its top.
}
