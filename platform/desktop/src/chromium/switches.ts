// The command line that turns an installed browser into a quiet window host.

export interface LaunchOptions {
  profile: string;
  /** Where a page's downloads go; without it they are refused. */
  downloads?: string;
  headless: boolean;
  /** Host names that exist only inside this layer; they must never reach a name server. */
  standInHosts: string[];
  root: boolean;
  /** Under this name the desktop groups the windows. */
  windowGroup?: string;
  /** `host:port` of a proxy for everything, loopback addresses included. */
  proxy?: string;
  env: NodeJS.ProcessEnv;
}

const FEATURES_OFF = [
  // Pages of the application show previews from loopback ports in frames.
  'LocalNetworkAccessChecks',
  // Everything below either calls home or puts the browser's own furniture into the window.
  'AutofillServerCommunication',
  'CertificateTransparencyComponentUpdater',
  'DialMediaRouteProvider',
  'InterestFeedContentSuggestions',
  'MediaRouter',
  'NetworkTimeServiceQuerying',
  'OptimizationGuideModelDownloading',
  'OptimizationHints',
  'Translate',
  'GlobalMediaControls',
  'DestroyProfileOnBrowserClose',
  // Covered windows keep working, as a desktop program's do.
  'CalculateNativeWinOcclusion',
];

/** The browser's maker. Some of these calls have no switch, so the names lead nowhere. */
export const HOME_HOSTS = [
  'accounts.google.com',
  'clients*.google.com',
  'update.googleapis.com',
  'safebrowsing.googleapis.com',
  'optimizationguide-pa.googleapis.com',
  '*.gvt1.com',
];

export function chromiumSwitches({ profile, headless, standInHosts, root, windowGroup, proxy, env }: LaunchOptions): string[] {
  const switches = [
    `--user-data-dir=${profile}`,
    '--remote-debugging-pipe',
    '--no-first-run',
    '--no-default-browser-check',
    '--no-service-autorun',
    '--no-pings',
    '--disable-background-networking',
    '--disable-breakpad',
    '--disable-client-side-phishing-detection',
    '--disable-component-extensions-with-background-pages',
    '--disable-component-update',
    '--disable-default-apps',
    '--disable-domain-reliability',
    '--disable-extensions',
    '--disable-search-engine-choice-screen',
    '--disable-sync',
    '--metrics-recording-only',
    '--safebrowsing-disable-auto-update',
    '--disable-back-forward-cache',
    '--disable-background-timer-throttling',
    '--disable-backgrounding-occluded-windows',
    '--disable-renderer-backgrounding',
    '--disable-hang-monitor',
    '--disable-infobars',
    '--disable-session-crashed-bubble',
    '--hide-crash-restore-bubble',
    '--autoplay-policy=no-user-gesture-required',
    '--password-store=basic',
    '--use-mock-keychain',
    // Removes the warning bar that some of these switches would put into the window.
    '--test-type',
    `--host-resolver-rules=${[...standInHosts, ...HOME_HOSTS].map((host) => `MAP ${host} ~NOTFOUND`).join(',')}`,
    `--disable-features=${FEATURES_OFF.join(',')}`,
    '--disable-blink-features=AutomationControlled',
  ];
  if (headless) switches.push('--headless=new', '--hide-scrollbars', '--mute-audio');
  else {
    // Every page in these windows was opened by the application, and its request for a screen goes through the session's
    // rules first: nothing is left to ask.
    switches.push('--auto-select-screen-capture-source');
    // Hiding, raising and titling windows goes through X11, also on a Wayland desktop.
    if (env.DISPLAY) switches.push('--ozone-platform=x11');
  }
  if (windowGroup) switches.push(`--class=${windowGroup}`);
  if (proxy) switches.push(`--proxy-server=${proxy}`, '--proxy-bypass-list=<-loopback>');
  if (root) switches.push('--no-sandbox');
  if (env.AV_REMOTE_DEBUGGING_PORT && /^\d{1,5}$/.test(env.AV_REMOTE_DEBUGGING_PORT)) {
    switches.push(`--remote-debugging-port=${env.AV_REMOTE_DEBUGGING_PORT}`, '--remote-debugging-address=127.0.0.1');
  }
  return switches;
}
