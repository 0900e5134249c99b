/** Whether a web page works without a connection: what it loads, and from where. */

export interface PageAssets {
  external: string[];
  missingLocal: string[];
  /** It holds the script of a web-analytics service. */
  beacon: boolean;
}

const MOST = 20;
/**
 * A double-quoted value lands in the first group and a single-quoted one in the second, so one of
 * the two is undefined.
 */
const LINKED = /\s(?:src|href)\s*=\s*(?:"([^"#]*)"|'([^'#]*)')/gi;
const STYLED = /url\(\s*["']?([^"')]+)["']?\s*\)/gi;
const NO_FILE = /^(?:data:|mailto:|tel:|javascript:|#|$)/i;
const ASSET = /\.(?:png|jpe?g|webp|gif|svg|avif|css|js|woff2?|ttf|otf|mp4|webm)(?:\?.*)?$/i;
const WEB_FONT = /^(?:https?:)?\/\/fonts\.(?:googleapis|gstatic)\.com\b/i;
const ELSEWHERE = /^(?:https?:)?\/\//i;
const BEACON = /cloudflareinsights/i;

export function htmlOffline(html: string, exists: (path: string) => boolean): PageAssets {
  const named = [...html.matchAll(LINKED), ...html.matchAll(STYLED)].map(([, first, second]) => (first ?? second ?? '').trim());
  // An ordinary link to another page is dropped here: only a known asset ending or a web-font host
  // lets a reference through. The set lists a picture used ten times once.
  const assets = [...new Set(named)].filter((reference) => !NO_FILE.test(reference) && (ASSET.test(reference) || WEB_FONT.test(reference)));
  // The check on disk needs the bare path: "./img/a.png?v=2" becomes "img/a.png".
  const pathOf = (reference: string) => reference.replace(/^\.\//, '').replace(/[?#].*$/, '');
  return {
    external: assets.filter((reference) => ELSEWHERE.test(reference)).slice(0, MOST),
    missingLocal: assets.filter((reference) => !ELSEWHERE.test(reference) && !exists(pathOf(reference))).slice(0, MOST),
    beacon: BEACON.test(html),
  };
}
