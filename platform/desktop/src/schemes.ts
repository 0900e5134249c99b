// An installed Chromium can't be taught new address schemes. Pages of `scheme://host/path` therefore live at
// `https://host.scheme/path`, an origin that exists only inside this layer, stays the same on every start (so the
// page's storage lasts) and counts as secure. The application never sees it: addresses are translated both ways.

export interface SchemePrivileges {
  standard?: boolean;
  secure?: boolean;
  supportFetchAPI?: boolean;
  corsEnabled?: boolean;
  codeCache?: boolean;
  stream?: boolean;
  bypassCSP?: boolean;
  allowServiceWorkers?: boolean;
}

const registered = new Map<string, SchemePrivileges>();

export function registerSchemes(schemes: { scheme: string; privileges?: SchemePrivileges }[]): void {
  for (const { scheme, privileges = {} } of schemes) {
    if (!/^[a-z][a-z0-9-]*$/.test(scheme)) throw new Error(`"${scheme}" can't be used as a page scheme.`);
    registered.set(scheme, privileges);
  }
}

export const schemeNames = () => [...registered.keys()];
export const standInHosts = () => schemeNames().map((scheme) => `*.${scheme}`);

const custom = /^([a-z][a-z0-9-]*):\/\/([a-z0-9.-]+)(?=[/?#]|$)/i;
const standIn = /^https:\/\/([a-z0-9.-]+)\.([a-z][a-z0-9-]*)(?=[/?#]|$)/i;

/** The address to give to Chromium; anything but an address of a registered scheme stays as it is. */
export function toStandIn(url: string): string {
  const match = custom.exec(url);
  return match && registered.has(match[1].toLowerCase()) ? `https://${match[2]}.${match[1].toLowerCase()}${url.slice(match[0].length)}` : url;
}

/** The address as the application knows it. */
export function fromStandIn(url: string): string {
  const match = url.startsWith('https://') ? standIn.exec(url) : null;
  return match && registered.has(match[2]) ? `${match[2]}://${match[1]}${url.slice(match[0].length)}` : url;
}

export const schemeOf = (url: string) => url.slice(0, url.indexOf(':')).toLowerCase();
export const isCustom = (url: string) => registered.has(schemeOf(url));

/** A header such as a content policy may name custom origins between other words. */
export function headerToStandIn(value: string): string {
  let result = value;
  for (const scheme of registered.keys()) result = result.replace(new RegExp(`\\b${scheme}://([a-z0-9.-]+)`, 'gi'), `https://$1.${scheme}`);
  return result;
}
