/** What the library's sign-in procedure reads, keeps and asks for, for one service. */
import type { OAuthClientProvider } from '@modelcontextprotocol/sdk/client/auth.js';
import { allowedOAuthUrl } from '../services';
import type { SignInFlow } from './flow';
import type { StoredSignIn } from './store';

/**
 * Adapts one stored sign-in to the provider interface through which the library's auth procedure
 * reads and writes its state. With a flow the procedure can go through the browser; without one,
 * the steps that need a browser throw, which ends a renewal. Registration and tokens go into the
 * shared signIn object and are saved, while verifier and issuer live only in the flow. Changes to
 * signIn call checkCurrent first, so a late answer can't write to a sign-in that was dropped.
 */
export interface CredentialsOptions {
  id: string;
  /** The service's sign-in as stored; changed in place. */
  signIn: StoredSignIn;
  /** Absent when an access token is renewed, which must never open a browser. */
  flow?: SignInFlow;
  /** Throws once the sign-in was dropped or replaced. */
  checkCurrent(): void;
  save(): void;
  openExternal(address: string): Promise<void>;
  now(): number;
}

export function createCredentials({ id, signIn, flow, checkCurrent, save, openExternal, now }: CredentialsOptions): OAuthClientProvider {
  const redirectUrl = flow?.redirectUrl ?? signIn.redirectUrl ?? '';
  const interactive = (otherwise: string): SignInFlow => {
    if (flow) return flow;
    throw new Error(otherwise);
  };

  return {
    redirectUrl,
    clientMetadata: {
      client_name: 'Agent Vantle',
      redirect_uris: [redirectUrl],
      grant_types: ['authorization_code', 'refresh_token'],
      response_types: ['code'],
      token_endpoint_auth_method: 'none',
    },
    state: () => interactive('Sign in again from Plugins.').state,

    clientInformation: () => signIn.client,
    saveClientInformation(client) {
      checkCurrent();
      signIn.client = client;
      save();
    },
    saveDiscoveryState({ authorizationServerUrl, authorizationServerMetadata: metadata }) {
      if (!flow) return;
      flow.issuer = metadata?.issuer ?? authorizationServerUrl;
      // Only ever turns the demand on: secureFetch may already have set it from the OpenID
      // document.
      flow.issuerRequired ||= (metadata as Record<string, unknown> | undefined)?.authorization_response_iss_parameter_supported === true;
    },

    tokens: () => signIn.tokens,
    saveTokens(tokens) {
      checkCurrent();
      // A renewal may bring no new refresh token; the old one is then kept, or the next renewal
      // would have nothing to present.
      const { refresh_token = signIn.tokens?.refresh_token } = tokens;
      signIn.tokens = { ...tokens, ...(refresh_token && { refresh_token }) };
      // With expires_in 3600 and now() at 1,000,000 this gives 4,600,000. Without a lifetime it is
      // 0, which accessToken takes as no known end, renewing only after a refusal.
      signIn.expiresAt = tokens.expires_in ? now() + tokens.expires_in * 1000 : 0;
      save();
    },

    saveCodeVerifier(verifier) {
      interactive('Interactive sign-in required.').verifier = verifier;
    },
    codeVerifier() {
      if (flow?.verifier) return flow.verifier;
      throw new Error('Authorization session expired.');
    },

    async redirectToAuthorization(address) {
      checkCurrent();
      const { state, failure } = interactive('Sign in again from Plugins.');
      // Cancelled a moment ago: no page should open now.
      if (failure) throw failure;
      const { searchParams } = address;
      const secure = searchParams.get('state') === state && searchParams.get('code_challenge_method') === 'S256' && searchParams.get('code_challenge');
      if (!secure || !allowedOAuthUrl(id, address)) throw new Error('The provider did not supply a secure PKCE sign-in request.');
      await openExternal(address.href);
    },

    invalidateCredentials(scope) {
      checkCurrent();
      const all = scope === 'all';
      if (all || scope === 'tokens') {
        delete signIn.tokens;
        delete signIn.expiresAt;
      }
      if (all || scope === 'client') delete signIn.client;
      // Without the verifier, codeVerifier throws until a new one is saved.
      if (flow && (all || scope === 'verifier')) delete flow.verifier;
      save();
    },
  };
}
