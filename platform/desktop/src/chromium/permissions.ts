// Chromium would ask the person in a bubble of its own. Here the answer is settled beforehand: the application's pages may
// use the microphone and camera as far as the session's rules say so, and everything else is refused to every page.
import type { Session } from './connection';

const REFUSED = [
  'background-sync',
  'camera',
  'clipboard-read',
  'geolocation',
  'idle-detection',
  'local-fonts',
  'microphone',
  'midi',
  'nfc',
  'notifications',
  'payment-handler',
  'persistent-storage',
  'storage-access',
  'window-management',
];

/** The page's own calls are checked by the layer's script before they reach the browser. */
const GRANTED = ['microphone', 'camera', 'clipboard-write'];

/** Chromium forgets these settings with the session that made them, so they are made by the browser's own. */
export function refusePermissions(browser: Session): void {
  for (const name of REFUSED) browser.post('Browser.setPermission', { permission: { name }, setting: 'denied' });
}

export function grantPermissions(browser: Session, origin: string): void {
  for (const name of GRANTED) browser.post('Browser.setPermission', { permission: { name }, setting: 'granted', origin });
}
