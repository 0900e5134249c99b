/**
 * Plays every app of the connector catalog: its authorization server and its tool server, by the protocols that the apps
 * themselves speak. `/stand-in/apps/mcp.notion.com/mcp` answers what `https://mcp.notion.com/mcp` would.
 */
import { createHash, randomBytes } from 'node:crypto';
import type { Answer, Call } from '../http';
import { html, page } from '../pages';
import type { Tokens } from './tokens';
import type { Workspace } from './workspace';

export interface AppsBehaviour {
  /** Lifetime of access tokens. */
  tokenSeconds: number;
  /** Refuses to register applications, with this reason. */
  refuseRegistration: string;
}

/**
 * What is kept with an access or refresh token; `isGood` decides from it whether the token still
 * counts.
 */
interface Grant {
  host: string;
  client: string;
  /** In ms; access tokens only. */
  expiresAt?: number;
  /**
   * In ms, compared with the time of the last revocation.
   */
  issuedAt: number;
}

/**
 * What the person agreed to, kept under the code until it is exchanged. `token` must be given the
 * same values again.
 */
interface Asked {
  host: string;
  client: string;
  redirect: string;
  challenge: string;
}

const REGISTERED = 'app_client_';
const ACCESS = 'app_access_';
const REFRESH = 'app_refresh_';

export const APPS = '/stand-in/apps/';

const refused = (status: number, error: string, error_description: string): Answer => ({ status, json: { error, error_description } });
const elsewhere = (location: string | URL): Answer => ({ status: 302, headers: { location: String(location) } });

/**
 * All apps share one behaviour and one time of revocation, but each host has its own workspace,
 * and its tokens and codes are good for that host only. An application registers, sends the person
 * to `authorize`, exchanges the code in `token` and then calls `tools` with the access token.
 */
export function createApps(tokens: Tokens, now: () => number = Date.now) {
  const usual: AppsBehaviour = { tokenSeconds: 3600, refuseRegistration: '' };
  let behaviour = usual;
  /** Sign-ins made earlier no longer count. */
  let revokedAt = 0;
  // Codes and workspaces live in memory only: a restart drops open sign-ins and puts the
  // workspaces back to their first state.
  const codes = new Map<string, Asked>();
  const workspaces = new Map<string, Workspace>();

  const metadata = (issuer: string) => ({
    issuer,
    authorization_endpoint: `${issuer}/authorize`,
    token_endpoint: `${issuer}/token`,
    registration_endpoint: `${issuer}/register`,
    response_types_supported: ['code'],
    grant_types_supported: ['authorization_code', 'refresh_token'],
    token_endpoint_auth_methods_supported: ['none'],
    code_challenge_methods_supported: ['S256'],
    authorization_response_iss_parameter_supported: true,
  });

  async function register(call: Call): Promise<Answer> {
    const asked = (await call.json()) as { redirect_uris?: string[]; client_name?: string };
    if (behaviour.refuseRegistration) return refused(403, 'access_denied', behaviour.refuseRegistration);
    if (!asked.redirect_uris?.length) return refused(400, 'invalid_redirect_uri', 'Name the addresses to come back to.');
    // The addresses are issued together with the client id; `authorize` reads them back by it and
    // needs no list of clients here.
    const client_id = tokens.issue(REGISTERED, { redirects: asked.redirect_uris, name: asked.client_name });
    return { status: 201, json: { ...asked, client_id, client_id_issued_at: Math.floor(now() / 1000) } };
  }

  /** The page on which the person decides, and where it leads. */
  function authorize(host: string, { url }: Call): Answer {
    const given = (name: string) => url.searchParams.get(name) ?? '';
    const client = tokens.read<{ redirects: string[]; name?: string }>(REGISTERED, given('client_id'));
    const redirect = given('redirect_uri');
    // Must come before any redirect: until the address is known to be registered, errors are shown
    // on a page and not sent there. The address has to match exactly.
    if (!client?.redirects.includes(redirect))
      return { status: 400, html: page('Unknown application', html`<p>Nobody registered this address to come back to.</p>`) };
    const back = new URL(redirect);
    back.searchParams.set('state', given('state'));
    // The metadata promises this parameter; by it the application can tell which server the answer
    // comes from.
    back.searchParams.set('iss', `https://${host}`);
    if (given('decision') === 'refuse') {
      back.searchParams.set('error', 'access_denied');
      return elsewhere(back);
    }
    // PKCE ties the code to the application that asked for it, so without a challenge neither the
    // page nor a code is given.
    if (given('code_challenge_method') !== 'S256' || !given('code_challenge')) return refused(400, 'invalid_request', 'PKCE is required.');
    if (given('decision') === 'allow') {
      const code = randomBytes(18).toString('base64url');
      codes.set(code, { host, client: given('client_id'), redirect, challenge: given('code_challenge') });
      back.searchParams.set('code', code);
      return elsewhere(back);
    }
    // Links, not a form: a form's answer may not lead to another address.
    const to = (decision: string) => `${url.pathname}?${new URLSearchParams([...url.searchParams, ['decision', decision]])}`;
    // Reached while no decision is in the address. Each link repeats the whole request with the
    // decision added, so it passes through all the checks above again.
    return {
      html: page(
        `Connect to ${host}`,
        html`<p class="notice">This is a stand-in for ${host}. It holds a few pages to try things with.</p>
          <p>${client.name ?? 'An application'} wants to read and change your workspace there.</p>
          <p class="actions"><a class="button" href="${to('allow')}">Allow</a><a class="button quiet" href="${to('refuse')}">Refuse</a></p>`,
      ),
    };
  }

  // Issues an access token, and a refresh token unless one is passed in. With the usual 3600
  // seconds, the access token ends 3,600,000 ms after its issue. A refresh gives the same refresh
  // token back, which keeps its first time of issue, so a later revocation still ends it.
  function grant(host: string, client: string, refreshToken?: string): Answer {
    const issuedAt = now();
    const expires_in = behaviour.tokenSeconds;
    const access_token = tokens.issue(ACCESS, { host, client, issuedAt, expiresAt: issuedAt + expires_in * 1000 } satisfies Grant);
    const refresh_token = refreshToken ?? tokens.issue(REFRESH, { host, client, issuedAt } satisfies Grant);
    return { json: { access_token, token_type: 'Bearer', expires_in, refresh_token } };
  }

  // A token issued in the very millisecond of a revocation is refused too. Refresh tokens have no
  // end of their own, so for them `Infinity` stands in and only a revocation ends them.
  const isGood = (found: Grant | null, host: string): found is Grant =>
    found?.host === host && found.issuedAt > revokedAt && (found.expiresAt ?? Infinity) > now();

  async function token(host: string, call: Call): Promise<Answer> {
    const form = await call.form();
    const given = (name: string) => form.get(name) ?? '';
    if (given('grant_type') === 'refresh_token') {
      const found = tokens.read<Grant>(REFRESH, given('refresh_token'));
      // A refresh token works only for the client that it was issued to.
      if (!isGood(found, host) || found.client !== given('client_id')) return refused(400, 'invalid_grant', 'The sign-in has ended.');
      return grant(host, found.client, given('refresh_token'));
    }
    const asked = codes.get(given('code'));
    // Deleted before it is checked, so a code works once at most, and a failed attempt uses it up
    // as well.
    codes.delete(given('code'));
    // The challenge was the SHA-256 of the verifier in base64url. Only the application that began
    // the sign-in can name the verifier that leads to the same value.
    const challenge = createHash('sha256').update(given('code_verifier')).digest('base64url');
    const fits = asked?.host === host && asked.client === given('client_id') && asked.redirect === given('redirect_uri') && asked.challenge === challenge;
    return fits ? grant(host, asked.client) : refused(400, 'invalid_grant', 'The code is not valid.');
  }

  async function tools(host: string, path: string, { method, request, response }: Call): Promise<Answer | undefined> {
    const bearer = /^Bearer (.+)$/.exec(request.headers.authorization ?? '')?.[1];
    if (!isGood(tokens.read<Grant>(ACCESS, bearer), host)) {
      const where = `https://${host}/.well-known/oauth-protected-resource${path}`;
      return { ...refused(401, 'invalid_token', 'Sign in first.'), headers: { 'www-authenticate': `Bearer resource_metadata="${where}"` } };
    }
    // Every request is answered by itself, so there is nothing to listen to or to end.
    if (method !== 'POST') return { status: 405, headers: { allow: 'POST' } };
    // Loaded with the first call: it takes a while, which the service's start must not wait for.
    const { createWorkspace, Transport, workspaceServer } = await import('./workspace');
    // There is no `await` between looking up and storing, so two first calls at once still share
    // one workspace.
    const workspace = workspaces.get(host) ?? createWorkspace();
    workspaces.set(host, workspace);
    // No session is kept, so each request gets its own transport and server; what the tools change
    // lasts in the shared workspace.
    const transport = new Transport({ sessionIdGenerator: undefined });
    await workspaceServer(host, workspace).connect(transport);
    await transport.handleRequest(request, response);
    // The transport has already written the response, and nothing more may be sent.
    return undefined;
  }

  async function answer(call: Call): Promise<Answer | undefined> {
    const [host = '', ...rest] = call.url.pathname.slice(APPS.length).split('/');
    const path = `/${rest.join('/')}`;
    const issuer = `https://${host}`;
    if (path.startsWith('/.well-known/oauth-protected-resource')) {
      return { json: { resource: `${issuer}${path.slice('/.well-known/oauth-protected-resource'.length)}`, authorization_servers: [issuer] } };
    }
    if (path === '/.well-known/oauth-authorization-server') return { json: metadata(issuer) };
    // Kept away from `tools`, which would answer 401 and make a document that doesn't exist look
    // like one that needs a sign-in.
    if (path.startsWith('/.well-known/')) return { status: 404, json: {} };
    if (path === '/register' && call.method === 'POST') return register(call);
    if (path === '/authorize' && call.method === 'GET') return authorize(host, call);
    if (path === '/token' && call.method === 'POST') return token(host, call);
    return tools(host, path, call);
  }

  return {
    answer,
    /** For tests: how the apps behave from now on, and whether they forget who was signed in. */
    control({ revoke, ...change }: Partial<AppsBehaviour> & { revoke?: boolean }): void {
      // Starts from the usual behaviour each time, so a setting left out goes back to its default,
      // and an empty change resets them all.
      behaviour = { ...usual, ...change };
      // Ends the access and refresh tokens issued up to now. Registrations stay, so an application
      // can sign in again with the same client id.
      if (revoke) revokedAt = now();
    },
  };
}
