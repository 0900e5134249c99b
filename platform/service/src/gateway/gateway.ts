/** `/v1/chat/completions`: checks the account, then lets the person's own model, a script or the demonstration answer. */

import { accountOf } from '../account-api';
import type { Account, Accounts, TokenCount } from '../accounts';
import { type Handler, Refused } from '../http';
import { planModels } from '../usage-answer';
import { type ChatRequest, personsRequest, readChatRequest } from './chat-request';
import { demoTurn } from './demo';
import { createForward, type OwnModel } from './forward';
import { playStream, playWhole } from './play';
import type { createScripts, Turn } from './script';

/**
 * Bound on the kept requests: the 101st pushes out the oldest, so a long run doesn't pile up
 * bodies.
 */
const SEEN = 100;

export interface SeenRequest {
  at: number;
  chat: string | null;
  purpose: string | null;
  account: string;
  client: string | null;
  task: string | null;
  body: unknown;
}

interface Gateway {
  complete: Handler;
  /** The latest requests, for tests that look at what the model was sent. */
  seen: SeenRequest[];
}

/**
 * Throws to refuse and returns nothing to allow, so it has to run before a scripted turn is taken
 * or an answer begins.
 */
function checkAllowance(account: Account, accounts: Accounts, model: string): void {
  if (model === 'vantle-ultra' && !planModels(account.plan.id).includes(model)) throw new Refused(403, 'model_not_permitted');
  // A toppedUp account passes whatever it has used; for the others 99 still passes and 100 is
  // refused.
  if (account.toppedUp || accounts.stateOf(account).used < 100) return;
  throw new Refused(402, account.kind === 'trial' ? 'trial_quota_exceeded' : 'weekly_quota_exceeded');
}

/**
 * Four characters of JSON count as one token, rounded up: an empty array is "[]", two characters,
 * so one token.
 */
const roughTokens = (value: unknown) => Math.ceil(JSON.stringify(value).length / 4);

export function createModelGateway({
  accounts,
  scripts,
  own,
}: {
  accounts: Accounts;
  scripts: ReturnType<typeof createScripts>;
  own: OwnModel | null;
}): Gateway {
  const seen: SeenRequest[] = [];
  // The size of each chat's latest counted request, by chat id. Forwarded requests never reach
  // count, so they leave it alone.
  const sizes = new Map<string, number>();
  const forward = own && createForward(own);

  /** Counts as a provider does: what the chat's previous request already held comes from the cache. */
  function count(chat: string | null, request: ChatRequest, turn: Turn): TokenCount {
    // A script's tokens step wins over the estimate and returns before sizes is written, so the
    // next estimate compares with the last estimated request.
    const written = turn.find((step) => step.do === 'tokens');
    if (written) return { input: written.input, cached: written.cached, output: written.output };
    const size = roughTokens([request.messages, request.tools]);
    const before = chat ? (sizes.get(chat) ?? 0) : 0;
    if (chat) sizes.set(chat, size);
    // Cached tokens come in blocks of 64: with 1000 before and 1200 now, 960 are cached and 240
    // are input. A chat that shrank no longer begins with the old text, so nothing counts as
    // cached.
    const cached = before <= size ? Math.floor(before / 64) * 64 : 0;
    return { input: size - cached, cached, output: roughTokens(turn.filter((step) => step.do !== 'pace')) };
  }

  return {
    seen,
    async complete(call) {
      const { headers } = call.request;
      const account = accountOf(accounts, call);
      const body = await call.json();
      const request = readChatRequest(body);
      if (!request) throw new Refused(400, 'request_incomplete', 'A chat request needs a model and messages.');
      const chat = (headers['x-agent-vantle-session-id'] as string) ?? null;
      const purpose = (headers['x-agent-vantle-purpose'] as string) ?? null;
      const client = (headers['x-agent-vantle-client'] as string) ?? null;
      // Noted before the allowance check, so a request refused for its quota still shows up here,
      // while one that can't be read does not.
      seen.push({ at: Date.now(), chat, purpose, account: account.id, client, task: (headers['x-agent-vantle-task'] as string) ?? null, body });
      if (seen.length > SEEN) seen.shift();
      checkAllowance(account, accounts, request.model);

      // Stops the waits in playing, and the forwarded request, once the connection closes.
      const gone = new AbortController();
      call.response.on('close', () => gone.abort());
      // Taking a turn uses it up, so this comes after the checks: a refused request leaves the
      // script where it was. A script also goes before the person's own model.
      const scripted = scripts.next({ chat, purpose, request: personsRequest(request.messages).text });
      if (forward && !scripted) {
        // Paid for elsewhere, so it takes nothing from the account's allowance.
        await forward(body, call.response, gone.signal);
        return undefined;
      }
      const turn = scripted ?? demoTurn(request, purpose);
      // Counted before playing, because the answer itself reports these numbers and the account
      // must be charged the same ones.
      const tokens = count(chat, request, turn);
      await (request.stream ? playStream : playWhole)({ response: call.response, turn, model: request.model, tokens, signal: gone.signal });
      // A turn with a fail step costs nothing, and an abort during a wait throws past this line. A
      // turn that ends in cut is still charged.
      if (!turn.some((step) => step.do === 'fail')) accounts.spend(account, request.model, tokens);
      return undefined;
    },
  };
}
