/** What is signed in to, and signing in. */
import type { ConnectorView, GithubStatus, OAuthStart, SignInState } from '@agent-vantle/contract';
import { host } from '../bridge';
import { CONNECTORS } from '../connector-catalog';
import { t } from '../i18n';
import { toast } from '../store';

export interface Connections {
  /** By the id of each app or host that is signed in to on this computer. */
  services: Readonly<Record<string, SignInState>>;
  github: GithubStatus | null;
}

export const NO_SIGN_IN: SignInState = { authorized: false, signingIn: false, expired: false };

/** How often a sign-in under way is looked after. */
export const SIGN_IN_LOOK_MS = 2_000;

/** What can't be read counts as not connected. */
export async function readConnections(): Promise<Connections> {
  const [oauth, github] = await Promise.all([
    host()
      .mcpOAuthStatus()
      .catch(() => null),
    host()
      .githubStatus()
      .catch(() => null),
  ]);
  return { services: (oauth?.ok && oauth.services) || {}, github };
}

/** The connected apps and servers first: their tools may begin with other names than the catalog has for the same app. */
export const knownApps = (connected: readonly ConnectorView[]): { id: string; name: string }[] => [...connected, ...CONNECTORS];

const HOSTS: Readonly<Record<string, string>> = {
  'cloudflare-api': 'Cloudflare',
  'cloudflare-builds': 'Cloudflare Builds',
  'cloudflare-bindings': 'Cloudflare Bindings',
  'ovhcloud-eu': 'OVHcloud (EU)',
  'ovhcloud-us': 'OVHcloud (US)',
  'ovhcloud-ca': 'OVHcloud (Canada)',
};

export const serviceName = (id: string): string =>
  CONNECTORS.find((app) => app.id === id)?.name ?? HOSTS[id] ?? `${id.charAt(0).toUpperCase()}${id.slice(1).replaceAll('-', ' ')}`;

/** Opens the app's sign-in in the browser. The answer comes when it is over. */
export const startSignIn = (id: string): Promise<OAuthStart> =>
  host()
    .mcpOAuthStart(id)
    .catch(() => ({ ok: false }));

export const finishInBrowser = (name: string): string => t('Finish signing in to {name} in your browser. This page updates when you are done.', { name });

/** The same from a card in a chat, which tells how it goes; whether the app is connected now. */
export async function signInFromChat(id: string): Promise<boolean> {
  const name = serviceName(id);
  toast(finishInBrowser(name));
  const answer = await startSignIn(id);
  if (answer.ok) toast(t('{name} connected: its tools are available', { name }));
  else if (!answer.superseded) toast(answer.error || t('That did not work.'));
  return answer.ok;
}
