/** What tests change from outside, below a path that only they know. */
import { ACCOUNTS, type Account, type Accounts, findAccount } from './accounts';
import type { DeviceSignIn } from './device';
import type { SeenRequest } from './gateway/gateway';
import type { createScripts, ScriptTarget } from './gateway/script';
import { type Call, type Handler, Refused } from './http';
import type { Store } from './state';

export interface Fault {
  /** Beginning of the paths it applies to. */
  path: string;
  /** Without a status the request is only delayed. */
  status?: number;
  code?: string;
  delayMs?: number;
  retryAfter?: number;
  /** How many requests it applies to; without it, until faults are cleared. */
  times?: number;
}

export interface Faults {
  set(fault: Fault): void;
  clear(): void;
  take(path: string): Fault | null;
}

/**
 * Faults are kept in memory in the order they were set, and for a path the earliest match wins,
 * even if a later one names a longer path.
 */
export function createFaults(): Faults {
  let faults: Fault[] = [];
  return {
    // Copied, because `take` counts `times` down in the object.
    set: (fault) => faults.push({ ...fault }),
    clear: () => {
      faults = [];
    },
    // Looking up a fault also uses it up, so it should be called once for each request.
    take(path) {
      const fault = faults.find((candidate) => path.startsWith(candidate.path));
      if (fault?.times !== undefined) {
        // With `times` at 2, the first request leaves 1 and the second leaves 0. The fault is then
        // removed but still returned, so it applies to both.
        fault.times -= 1;
        if (fault.times <= 0) faults = faults.filter((candidate) => candidate !== fault);
      }
      return fault ?? null;
    },
  };
}

interface ControlParts {
  accounts: Accounts;
  store: Store;
  device: DeviceSignIn;
  scripts: ReturnType<typeof createScripts>;
  faults: Faults;
  seen: SeenRequest[];
}

export function controlRoutes({ accounts, store, device, scripts, faults, seen }: ControlParts): Record<string, Handler> {
  // Puts the handler's fields beside `ok: true`. A handler that returns nothing adds nothing,
  // because spreading undefined gives no fields; an error it throws passes through.
  const withBody =
    <T>(handler: (body: T) => unknown): Handler =>
    async (call: Call) => ({ json: { ok: true, ...(handler((await call.json()) as T) as object) } });

  // Turns an id or email into the account, so the routes below need no check of their own. The
  // refusal lists the known ids.
  function account(id: unknown): Account {
    const found = findAccount(id);
    if (!found) throw new Refused(400, 'account_unknown', `Known accounts: ${ACCOUNTS.map((row) => row.id).join(', ')}.`);
    return found;
  }

  return {
    'POST /key': withBody<{ account: string }>((body) => ({ apiKey: accounts.issueKey(account(body.account)) })),
    'POST /revoke': withBody<{ account: string }>((body) => ({ revoked: accounts.revoke(account(body.account)) })),
    'POST /device': withBody<{ code: string; account?: string }>(({ code, account: id }) => {
      // Without an account the code is refused on the person's behalf. The 404 also covers codes
      // that have expired or were answered before.
      if (!device.decide(code, id ? account(id) : 'denied')) throw new Refused(404, 'code_unknown');
    }),
    'POST /usage': withBody<{ account: string; used?: number; answer?: Record<string, unknown>; memory?: string }>((body) => {
      const target = account(body.account);
      // Compared with undefined, so that 0 is set as a value; the same holds for an empty `memory`
      // below. Fields left out stay unchanged.
      if (body.used !== undefined) accounts.setUsed(target, body.used);
      if (body.answer) accounts.update(target, { usage: body.answer });
      if (body.memory !== undefined) accounts.update(target, { memory: body.memory });
    }),
    'POST /announcements': withBody<{ items: unknown[] }>(({ items }) => {
      // Replaces the whole list, so an empty one clears the announcements.
      store.state.announcements = items;
      store.save();
    }),
    'POST /fault': withBody<Fault>((fault) => faults.set(fault)),
    'DELETE /fault': () => {
      faults.clear();
      return { json: { ok: true } };
    },
    'POST /script': withBody<ScriptTarget & { script: string }>(({ script, ...target }) => ({ id: scripts.add(script, target) })),
    'DELETE /script': () => {
      scripts.clear();
      return { json: { ok: true } };
    },
    'GET /requests': ({ url }) => {
      // `chat` narrows the requests, while `turnsLeft` is asked for without it.
      const chat = url.searchParams.get('chat');
      return { json: { requests: chat ? seen.filter((request) => request.chat === chat) : seen, turnsLeft: scripts.left() } };
    },
    'GET /reports': () => ({ json: { reports: store.state.reports, ledger: store.state.ledger } }),
  };
}
