/** Plays GitHub: its sign-in by a code and the reading half of its API, as an enterprise server of one's own would offer them. */
import { randomBytes, randomInt } from 'node:crypto';
import type { Answer, Call } from '../http';
import { html, page } from '../pages';
import { OWNER, readApi } from './github-data';
import type { Tokens } from './tokens';

/**
 * Stands before each path here: `handlerOf` picks this handler by it, `answer` cuts it off again,
 * and the links and the form are built with it.
 */
export const GITHUB = '/stand-in/github';

/**
 * `tokens.read` refuses whatever does not begin with this, so changing it would shut out the
 * tokens already issued.
 */
const TOKEN = 'gho_';
/**
 * In seconds, as `expires_in` is sent; the clock counts milliseconds, hence the factor 1000 in
 * `deviceCode`.
 */
const LIFETIME_S = 900;
/**
 * Only capitals and digits may stand here, because `decide` raises what was typed to capitals and
 * drops all else. Without vowels the codes do not spell words.
 */
const LETTERS = 'BCDFGHJKLMNPQRSTVWXZ0123456789';

/**
 * A flow begins pending, is decided once and is removed when the application collects the outcome.
 * It lives in memory, so a restart ends a sign-in that is under way.
 */
interface Flow {
  userCode: string;
  expiresAt: number;
  decision: 'pending' | 'allowed' | 'denied';
}

export function createGithub({ tokens, origin, now = Date.now }: { tokens: Tokens; origin: () => string; now?: () => number }) {
  const flows = new Map<string, Flow>();

  function decide(code: string, decision: 'allowed' | 'denied'): boolean {
    // Typing is forgiven: 'bcdf 2345' becomes 'BCDF2345', which matches the stored 'BCDF-2345'
    // once its hyphen is gone.
    const wanted = code.toUpperCase().replace(/[^A-Z0-9]/g, '');
    const flow = [...flows.values()].find((row) => row.userCode.replace('-', '') === wanted && row.decision === 'pending' && row.expiresAt > now());
    if (flow) flow.decision = decision;
    return flow !== undefined;
  }

  // Makes two codes for one flow: the long one is the map's key, with which the application asks
  // for its token, and the short one is for the person to type.
  function deviceCode(): Answer {
    const letters = Array.from({ length: 8 }, () => LETTERS[randomInt(LETTERS.length)]).join('');
    const userCode = `${letters.slice(0, 4)}-${letters.slice(4)}`;
    const device = randomBytes(20).toString('hex');
    flows.set(device, { userCode, expiresAt: now() + LIFETIME_S * 1000, decision: 'pending' });
    const verification_uri = `${origin()}${GITHUB}/login/device`;
    return { json: { device_code: device, user_code: userCode, verification_uri, expires_in: LIFETIME_S, interval: 1 } };
  }

  // The application calls this again and again until the flow is decided. Refusals set no status,
  // so the caller has to look at the `error` field.
  async function accessToken(call: Call): Promise<Answer> {
    const { device_code: device = '' } = (await call.json()) as { device_code?: string };
    const flow = flows.get(device);
    const refuse = (error: string, error_description: string): Answer => ({ json: { error, error_description } });
    // An unknown code and an expired one get the same answer. An allowed flow that is collected
    // too late counts as expired too.
    if (!flow || flow.expiresAt <= now()) return refuse('expired_token', 'The code has expired.');
    if (flow.decision === 'pending') return refuse('authorization_pending', 'The person has not decided yet.');
    // Removed before either outcome, so a flow yields at most one token and a repeated request
    // hears 'expired_token'. Nothing is awaited since the lookup, so two requests at once cannot
    // both succeed.
    flows.delete(device);
    if (flow.decision === 'denied') return refuse('access_denied', 'The person refused.');
    return { json: { access_token: tokens.issue(TOKEN, { login: OWNER.login }), token_type: 'bearer', scope: 'repo' } };
  }

  const enterCode = (missing = '') =>
    page(
      'Device activation',
      html`<p class="notice">This is a stand-in for GitHub, with one small repository.</p>
        ${missing ? html`<p role="alert">The code ${missing} is not waiting for an answer.</p>` : ''}
        <form method="post" action="${GITHUB}/login/device">
          <label for="code">Enter the code shown in the application</label>
          <input id="code" name="code" class="code" autocomplete="off" spellcheck="false" placeholder="ABCD-1234" required autofocus>
          <div class="actions"><button name="decision" value="allow">Authorize</button><button name="decision" value="deny" class="quiet">Cancel</button></div>
        </form>`,
    );

  async function submit(call: Call): Promise<Answer> {
    const form = await call.form();
    const code = form.get('code') ?? '';
    const allowed = form.get('decision') !== 'deny';
    // The code is unknown, expired or already decided; the form comes back with a message that
    // shows it.
    if (!decide(code, allowed ? 'allowed' : 'denied')) return { status: 410, html: enterCode(code) };
    const words = allowed ? 'Agent Vantle can read your repositories now.' : 'Agent Vantle was not connected.';
    return { html: page(allowed ? 'Your device is connected' : 'Cancelled', html`<p>${words}</p><p>You can close this page.</p>`) };
  }

  function api(call: Call, path: string): Answer {
    // Accepts both words in any case. Without a usable header the token is undefined, which
    // `tokens.read` answers with null.
    const token = /^(?:token|bearer) (.+)$/i.exec(call.request.headers.authorization ?? '')?.[1];
    if (!tokens.read(TOKEN, token)) return { status: 401, json: { message: 'Bad credentials' } };
    // Other methods than GET end as a 404. Decoding lets 'data%2F2026.csv' reach the data as a
    // path with a slash.
    const found = call.method === 'GET' ? readApi(decodeURIComponent(path), call.url.searchParams) : undefined;
    return found === undefined ? { status: 404, json: { message: 'Not Found' } } : { json: found };
  }

  return {
    decide,
    // `handlerOf` hands this function on without its object, so it must not use `this`.
    async answer(call: Call): Promise<Answer> {
      const path = call.url.pathname.slice(GITHUB.length);
      // The slice leaves the slash in place, as `readApi` expects: '/api/v3/user' becomes '/user'.
      if (path.startsWith('/api/v3/')) return api(call, path.slice('/api/v3'.length));
      switch (`${call.method} ${path}`) {
        case 'POST /login/device/code':
          return deviceCode();
        case 'POST /login/oauth/access_token':
          return accessToken(call);
        case 'GET /login/device':
          return { html: enterCode() };
        case 'POST /login/device':
          return submit(call);
        default:
          return { status: 404, json: { message: 'Not Found' } };
      }
    },
    /** As the service does for an application that lets a token go. */
    revoke(token: unknown): boolean {
      // Reading first proves that the token is a string issued here, which the cast below relies
      // on. A token already ended reads as null, so a second call returns false.
      if (!tokens.read(TOKEN, token)) return false;
      tokens.end(token as string);
      return true;
    },
  };
}
