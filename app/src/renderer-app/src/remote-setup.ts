import type { RemoteSettings } from '@agent-vantle/contract';

/** A Mac that may be viewed shows nothing until its system allows the application to record the screen. */
export const needsScreenAccess = (settings: RemoteSettings | null): boolean =>
  settings?.host === true && settings.screenAccess !== undefined && settings.screenAccess !== 'granted';
