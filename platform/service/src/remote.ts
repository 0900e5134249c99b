/** How an account's computers find each other: a mailbox for each, the list of those that can be viewed, and who can wake whom. */
import { accountOf } from './account-api';
import { type Accounts, findAccount } from './accounts';
import { type Call, type Handler, Refused } from './http';

const PATH = '/api/remote';
const COMPUTER_ID = /^[a-z\d][\w.:-]{0,127}$/i;
const LONGEST_WAIT_S = 30;
const MOST_MESSAGES = 500;
/** A computer is gone when it has not asked for so long. */
const POLL_GAP_MS = 40_000;
const PRESENCE_GAP_MS = 130_000;

interface Message {
  from: string;
  data: Record<string, unknown>;
}

interface Computer {
  messages: Message[];
  /** Ends the request that waits for messages. */
  deliver: () => void;
  polledAt: number;
  presentAt: number;
  /** Null while it can't be viewed. */
  shown: { name: string; platform: string } | null;
  macs: string[];
  /** What the next sign of life brings it. */
  wakes: string[][];
  disabled: boolean;
}

/** What a test does in place of the web site. */
export interface RemoteChange {
  account: string;
  /** The person ends remote access on the account's page. */
  disable?: string;
  /** A browser that is signed in to the site speaks to one of the computers. */
  browser?: { from: string; to: string; data: Record<string, unknown> };
}

export function createRemote(accounts: Accounts, now: () => number = Date.now) {
  const computers = new Map<string, Computer>();

  function computer(account: string, id: unknown): Computer {
    if (typeof id !== 'string' || !COMPUTER_ID.test(id) || id === 'server') throw new Refused(400, 'agent_invalid');
    const key = `${account}/${id}`;
    const known = computers.get(key) ?? {
      messages: [],
      deliver: () => {},
      polledAt: 0,
      presentAt: 0,
      shown: null,
      macs: [],
      wakes: [],
      disabled: false,
    };
    computers.set(key, known);
    return known;
  }
  const othersOf = (account: string, id: unknown) =>
    [...computers]
      .filter(([key]) => key.startsWith(`${account}/`))
      .map(([key, other]) => ({ agentId: key.slice(account.length + 1), other }))
      .filter(({ agentId }) => agentId !== id);

  const polls = ({ polledAt }: Computer) => now() - polledAt < POLL_GAP_MS;

  function post(to: Computer, message: Message): void {
    if (to.messages.length >= MOST_MESSAGES) throw new Refused(429, 'mailbox_full');
    to.messages.push(message);
    to.deliver();
  }

  async function poll(call: Call) {
    const account = accountOf(accounts, call).id;
    const query = call.url.searchParams;
    const own = computer(account, query.get('agentId'));
    if (query.get('host') === '1') {
      own.shown = { name: query.get('name') ?? '', platform: query.get('platform') ?? '' };
      own.macs = (query.get('macs') ?? '').split(',').filter(Boolean);
    }
    own.polledAt = now();
    own.deliver();
    const { response } = call;
    if (!own.messages.length && !own.disabled) {
      await new Promise<void>((resolve) => {
        const timer = setTimeout(resolve, Math.min(LONGEST_WAIT_S, Number(query.get('wait')) || 0) * 1000);
        own.deliver = () => {
          clearTimeout(timer);
          resolve();
        };
        response.once('close', own.deliver);
      });
    }
    // Whoever has hung up gets nothing, so that nothing is lost.
    if (response.destroyed) return undefined;
    own.polledAt = now();
    if (own.disabled) {
      own.disabled = false;
      own.shown = null;
      return { json: { disable: true } };
    }
    return { json: { messages: own.messages.splice(0) } };
  }

  async function wake(call: Call) {
    const account = accountOf(accounts, call).id;
    const { agentId } = (await call.json()) as { agentId?: unknown };
    const { macs } = computer(account, agentId);
    if (!macs.length) throw new Refused(409, 'cannot_wake');
    const awake = othersOf(account, agentId).filter(({ other }) => polls(other) || now() - other.presentAt < PRESENCE_GAP_MS);
    for (const { other } of awake) {
      if (polls(other)) post(other, { from: 'server', data: { kind: 'wake', macs } });
      else other.wakes.push(macs);
    }
    return { json: { neighbours: awake.length } };
  }

  const routes: Record<string, Handler> = {
    [`GET ${PATH}/signal`]: poll,
    async [`POST ${PATH}/signal`](call) {
      const account = accountOf(accounts, call).id;
      const { from, to, data } = (await call.json()) as { from?: unknown; to?: unknown; data?: Record<string, unknown> };
      computer(account, from);
      // Only the site itself knows who comes from a browser; a program's own word for it counts for nothing.
      const { web: _claimed, ...rest } = data ?? {};
      post(computer(account, to), { from: String(from), data: rest });
      return { json: { ok: true } };
    },
    [`DELETE ${PATH}/signal`](call) {
      computer(accountOf(accounts, call).id, call.url.searchParams.get('agentId')).shown = null;
      return { json: { ok: true } };
    },
    [`GET ${PATH}/turn`](call) {
      accountOf(accounts, call);
      // On one machine, and on one network, computers find each other without help.
      return { json: { iceServers: [] } };
    },
    [`POST ${PATH}/wake`]: wake,
    [`GET ${PATH}/devices`](call) {
      const account = accountOf(accounts, call).id;
      const devices = othersOf(account, call.url.searchParams.get('agentId'))
        .filter(({ other }) => other.shown)
        .map(({ agentId, other }) => ({
          agentId,
          ...other.shown!,
          online: polls(other),
          canWake: other.macs.length > 0,
          lastSeenAt: new Date(Math.max(other.polledAt, other.presentAt)).toISOString(),
        }));
      return { json: { devices } };
    },
    async 'POST /api/chat/desktop/presence'(call) {
      const { agentId } = (await call.json()) as { agentId?: unknown };
      const own = computer(accountOf(accounts, call).id, agentId);
      own.presentAt = now();
      return { json: { ok: true, wake: own.wakes.splice(0).map((macs) => ({ macs })) } };
    },
  };

  const controls: Record<string, Handler> = {
    async 'POST /remote'(call) {
      const { account: id, disable, browser } = (await call.json()) as RemoteChange;
      const account = findAccount(id)?.id;
      if (!account) throw new Refused(400, 'account_unknown');
      if (disable) {
        const own = computer(account, disable);
        own.disabled = true;
        own.deliver();
      }
      if (browser) post(computer(account, browser.to), { from: browser.from, data: { ...browser.data, web: true } });
      return { json: { ok: true } };
    },
  };

  return { routes, controls };
}
