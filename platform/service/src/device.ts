/** Device sign-in: the application gets a code, the person approves it on a page. */
import { randomBytes, randomInt } from 'node:crypto';
import { ACCOUNTS, type Account, type Accounts, findAccount } from './accounts';
import { type Handler, Refused } from './http';
import { html, page } from './pages';

/**
 * In seconds, as the application receives it; `start` multiplies it by 1000 for its own clock.
 */
const LIFETIME_S = 600;
const INTERVAL_S = 3;
/**
 * Capital letters alone, because `waiting` drops everything else from a typed code. Eight places
 * of 20 letters give 25.6 billion codes.
 */
const LETTERS = 'BCDFGHJKLMNPQRSTVWXZ';

/**
 * `decision` leaves 'pending' once and does not change after that.
 */
interface Flow {
  userCode: string;
  expiresAt: number;
  decision: 'pending' | 'denied' | Account;
}

/**
 * `start` and `poll` serve the application, which holds the device code; `page` and `submit` serve
 * the person, who knows the user code. The two sides meet in the flow that both codes lead to.
 */
export interface DeviceSignIn {
  start: Handler;
  poll: Handler;
  page: Handler;
  submit: Handler;
  /** False when no such code waits for an answer. */
  decide(code: string, decision: 'denied' | Account): boolean;
}

export function createDeviceSignIn({ accounts, origin, now = Date.now }: { accounts: Accounts; origin: () => string; now?: () => number }): DeviceSignIn {
  // Keyed by the device code, which the pages do not show. Flows live in memory, so a restart ends
  // the open ones.
  const flows = new Map<string, Flow>();

  // Forgives case, spaces and hyphens: 'bcdf ghjk' finds BCDF-GHJK. Flows that are answered or
  // expired do not match, so an answer cannot be changed later.
  const waiting = (code: string) => {
    const wanted = code.toUpperCase().replace(/[^A-Z]/g, '');
    return [...flows.values()].find((flow) => flow.userCode.replace('-', '') === wanted && flow.decision === 'pending' && flow.expiresAt > now());
  };

  function decide(code: string, decision: 'denied' | Account): boolean {
    const flow = waiting(code);
    if (flow) flow.decision = decision;
    return flow !== undefined;
  }

  return {
    decide,

    async start() {
      // Expired flows are cleared here and not by a timer, which is why the other methods check
      // the time themselves.
      for (const [id, flow] of flows) if (flow.expiresAt <= now()) flows.delete(id);
      const deviceCode = randomBytes(24).toString('base64url');
      const letters = Array.from({ length: 8 }, () => LETTERS[randomInt(LETTERS.length)]).join('');
      const userCode = `${letters.slice(0, 4)}-${letters.slice(4)}`;
      flows.set(deviceCode, { userCode, expiresAt: now() + LIFETIME_S * 1000, decision: 'pending' });
      return { json: { deviceCode, userCode, interval: INTERVAL_S, expiresIn: LIFETIME_S, verifyUrl: `${origin()}/device?code=${userCode}` } };
    },

    async poll(call) {
      const { deviceCode } = (await call.json()) as { deviceCode?: unknown };
      if (typeof deviceCode !== 'string') throw new Refused(400, 'device_code_missing');
      const flow = flows.get(deviceCode);
      // A code that is unknown, too old or already collected gets the same answer.
      if (!flow || flow.expiresAt <= now()) return { json: { status: 'expired' } };
      if (flow.decision === 'pending') return { json: { status: 'pending' } };
      // Removed before the key is issued, so one approval gives one key; polling again says
      // 'expired'.
      flows.delete(deviceCode);
      if (flow.decision === 'denied') return { json: { status: 'denied' } };
      const { email, plan, managedAccess } = flow.decision;
      return { json: { status: 'approved', apiKey: accounts.issueKey(flow.decision), email, plan, github: null, managedAccess } };
    },

    page(call) {
      const code = call.url.searchParams.get('code') ?? '';
      const flow = code ? waiting(code) : undefined;
      if (!flow) return { html: enterCode(code) };
      // Shows the code as it was issued and not as it was typed, so the person can compare it with
      // the application.
      return { html: chooseAccount(flow.userCode) };
    },

    async submit(call) {
      const form = await call.form();
      const code = form.get('code') ?? '';
      const refused = form.get('decision') === 'deny';
      const account = findAccount(form.get('account'));
      // Refusing needs no account; approving does.
      if (!refused && !account) throw new Refused(400, 'account_missing', 'Choose an account.');
      // The code is looked up again, since it may have expired or been answered while the page was
      // open.
      if (!decide(code, refused ? 'denied' : account!)) return { status: 410, html: enterCode(code) };
      return {
        html: refused
          ? closed('Sign-in refused', 'Agent Vantle was not signed in.')
          : closed('You are signed in', `Agent Vantle now works as ${account!.email}.`),
      };
    },
  };
}

const closed = (title: string, text: string) => page(title, html`<p class="lead">${text}</p><p>You can close this page and go back to the application.</p>`);

/**
 * An empty code means that none was given yet, so no notice appears. The form names no method and
 * is therefore sent as a GET, with the code in the query, where `page` reads it.
 */
function enterCode(code: string): string {
  return page(
    'Sign in to Agent Vantle',
    html`
      ${code ? html`<p class="notice" role="alert">The code ${code} is not waiting for an answer. It may have expired: start again in the application.</p>` : ''}
      <form action="/device">
        <label for="code">Code shown in the application</label>
        <input id="code" name="code" class="code" autocomplete="off" spellcheck="false" placeholder="ABCD-EFGH" required autofocus>
        <div class="actions"><button>Continue</button></div>
      </form>`,
  );
}

/**
 * The value is the account's id, which `submit` passes to `findAccount`.
 */
const choice = ({ id, name, email, about }: Account, chosen = false) => html`
  <label class="choice">
    <input type="radio" name="account" value="${id}" ${chosen ? 'checked' : ''}>
    <span><strong>${name}</strong> <small>${email}</small><br>${about}</span>
  </label>`;

/**
 * The hidden field carries the code on to `submit`. The first account is already checked, so
 * approving works without opening the list of others.
 */
function chooseAccount(code: string): string {
  const [usual, ...others] = ACCOUNTS;
  return page(
    'Sign in to Agent Vantle',
    html`
      <p class="lead">Does the application show this code?</p>
      <p class="code" aria-label="Code">${code}</p>
      <form method="post" action="/device">
        <input type="hidden" name="code" value="${code}">
        <fieldset>
          <legend>Sign in as</legend>
          ${choice(usual!, true)}
          <details>
            <summary>Other test accounts</summary>
            ${others.map((account) => choice(account))}
          </details>
        </fieldset>
        <div class="actions">
          <button name="decision" value="approve">Approve</button>
          <button name="decision" value="deny" class="quiet">Refuse</button>
        </div>
        <p class="muted">This is a test account on your own computer. It needs no password and costs nothing.</p>
      </form>`,
  );
}
