/** What the application asks about the signed-in account. */
import type { Account, Accounts } from './accounts';
import { type Call, type Handler, Refused } from './http';
import type { Store } from './state';
import { imageQuota, modelRows, PLANS, periodEnd, planModels, usageAnswer } from './usage-answer';

const REPORTS_KEPT = 500;

/**
 * A missing header, a malformed one and an unknown key all end in the same 401, so the answer
 * doesn't tell them apart. Without a match, no lookup is made.
 */
export function accountOf(accounts: Accounts, { request }: Call): Account {
  const key = /^Bearer (av_[\w-]+)$/.exec(request.headers.authorization ?? '')?.[1];
  const account = key && accounts.ofKey(key);
  if (!account) throw new Refused(401, 'invalid_api_key', 'This key is not valid.');
  return account;
}

/**
 * Lowercased runs of four or more letters, without duplicates: "Fix my login page" gives login and
 * page. Text with no such run gives an empty set.
 */
const words = (text: unknown) =>
  new Set(
    String(text)
      .toLowerCase()
      .match(/\p{L}{4,}/gu) ?? [],
  );

/** Another subject when hardly a word of the request was said before. */
function differs({ title, recent, request }: { title?: unknown; recent?: unknown; request?: unknown }): boolean {
  // Both sides need enough words before a difference counts, and one shared word is enough to make
  // it false. After "Garden fence repair" (three words), "Write python sorting function" (four)
  // differs, while "Repair python sorting function" does not. A missing request becomes the single
  // word "undefined" and so never differs.
  const said = words([title, ...(Array.isArray(recent) ? recent : [])].join(' '));
  const asked = [...words(request)];
  return said.size >= 3 && asked.length >= 4 && !asked.some((word) => said.has(word));
}

interface AccountParts {
  accounts: Accounts;
  store: Store;
  /** Of the person's own model, in tokens. */
  context?: number;
  now?: () => number;
}

export function accountApi({ accounts, store, context, now = Date.now }: AccountParts): Record<string, Handler> {
  // The account is looked up before the handler runs, so a bad key is refused before the body is
  // read. That refusal is thrown synchronously, even when the handler is async.
  const signedIn =
    (handler: (account: Account, call: Call) => ReturnType<Handler>): Handler =>
    (call) =>
      handler(accountOf(accounts, call), call);

  return {
    'GET /v1/models': signedIn((account) => ({ json: { object: 'list', data: modelRows(account, context) } })),
    'GET /v1/usage': signedIn((account, { request }) => ({
      json: usageAnswer(account, accounts.stateOf(account), now(), `https://${request.headers.host}`),
    })),
    'GET /v1/media/quota': signedIn((account) => ({ json: imageQuota(account, accounts.stateOf(account), periodEnd(account, now())) })),
    'GET /v1/memory': signedIn((account) => {
      const { memory } = accounts.stateOf(account);
      return { json: { enabled: true, profile: memory ? `<user_profile>\n${memory}\n</user_profile>` : '' } };
    }),
    'GET /v1/plans': () => ({ json: { revision: 1, plans: PLANS.map(({ id, priceCents }) => ({ id, priceCents, models: planModels(id) })) } }),
    'POST /v1/topic': signedIn(async (_account, call) => ({ json: { different: differs(await call.json()) } })),
    'POST /v1/insights': signedIn(async (_account, call) => {
      // Real insights are made from this text; here nothing is kept of it.
      await call.json();
      return { status: 202, json: { accepted: true } };
    }),
    'POST /v1/errors': signedIn(async (account, call) => {
      const { errors } = (await call.json()) as { errors?: unknown };
      // The batch is checked as a whole before anything is stored; an empty array passes and is
      // accepted as 0.
      if (!Array.isArray(errors) || errors.length > 20) throw new Refused(400, 'reports_invalid');
      const at = new Date(now()).toISOString();
      store.state.reports.push(...errors.map((report) => ({ at, account: account.id, report })));
      // Drops the oldest reports, as new ones go at the end: 495 kept plus 20 new make 515, and
      // the first 15 go.
      store.state.reports = store.state.reports.slice(-REPORTS_KEPT);
      store.save();
      return { status: 202, json: { accepted: errors.length } };
    }),
    'POST /v1/ledger/batch': signedIn(async (_account, call) => {
      const { ops } = (await call.json()) as { ops?: unknown };
      if (!Array.isArray(ops) || ops.length > 400) throw new Refused(400, 'ledger_invalid');
      // Just the number of operations is added to the running total; their contents are not
      // stored.
      store.state.ledger += ops.length;
      store.save();
      return { status: 202, json: { accepted: ops.length, recording: true } };
    }),
    'GET /v1/connect-banner': signedIn((account) => ({ json: { show: !accounts.stateOf(account).bannerDismissed } })),
    'POST /v1/connect-banner': signedIn((account) => {
      accounts.update(account, { bannerDismissed: true });
      return { json: { show: false } };
    }),
    'GET /api/announcements': () => ({ json: { items: store.state.announcements } }),
  };
}
