/** macOS lets an application record the screen and post input only with the person's consent, given in the system's settings. */
import type { App } from 'electron';
import type { Desktop } from './desktop';

const SCREEN_SETTINGS = 'x-apple.systempreferences:com.apple.preference.security?Privacy_ScreenCapture';

export interface PermissionsOptions {
  app: Pick<App, 'relaunch' | 'quit'>;
  desktop: Pick<Desktop, 'desktopCapturer' | 'systemPreferences'>;
  platform: string;
  openOutside: (address: string) => void;
}

export type Permissions = ReturnType<typeof createPermissions>;

export function createPermissions({ app, desktop, platform, openOutside }: PermissionsOptions) {
  const { desktopCapturer, systemPreferences } = desktop;
  const isMac = platform === 'darwin';

  /** Asking for a picture makes the system list the application among those that may be allowed. */
  async function askScreen(): Promise<void> {
    await desktopCapturer.getSources({ types: ['screen'], thumbnailSize: { width: 1, height: 1 } }).catch(() => []);
  }

  return {
    /** The system's word for what it allows. */
    screen: (): string => (isMac ? systemPreferences.getMediaAccessStatus('screen') : 'granted'),
    askScreen,
    request(kind: 'accessibility' | 'screen' | 'relaunch'): boolean {
      if (!isMac) return false;
      if (kind === 'accessibility') systemPreferences.isTrustedAccessibilityClient(true);
      else if (kind === 'screen') void askScreen().then(() => openOutside(SCREEN_SETTINGS));
      else if (kind === 'relaunch') {
        // Whoever started the application with a service of its own does it again; that one would be gone otherwise.
        if (process.connected) process.send?.('reopen');
        else app.relaunch();
        app.quit();
      } else return false;
      return true;
    },
  };
}
