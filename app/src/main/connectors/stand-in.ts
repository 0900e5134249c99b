/**
 * For development and tests: the development service plays every app of the catalog. Requests keep their real addresses up to
 * the last moment, so that all checks of a sign-in hold as they do with the apps themselves.
 */

export interface WayOut {
  fetchImpl?: typeof fetch;
  openExternal: (address: string) => Promise<void>;
}

const throughService = (service: string, address: string | URL): string => {
  const { host, pathname, search } = new URL(address);
  return `${service}/stand-in/apps/${host}${pathname}${search}`;
};

export function wayToApps(service: string | null, openExternal: WayOut['openExternal']): WayOut {
  if (!service) return { openExternal };
  return {
    fetchImpl: (input, init) => fetch(throughService(service, input instanceof Request ? input.url : input), init),
    openExternal: (address) => openExternal(throughService(service, address)),
  };
}
