/** Outside services that the application signs in to, played here so that sign-ins can be tried from end to end. */
import { accountOf } from '../account-api';
import type { Accounts } from '../accounts';
import { type Call, type Handler, Refused } from '../http';
import { APPS, type AppsBehaviour, createApps } from './apps';
import { createGithub, GITHUB } from './github';
import { openTokens } from './tokens';

export interface StandInChange extends Partial<AppsBehaviour> {
  /** The apps forget who was signed in. */
  revoke?: boolean;
  /** Answers a code that the application shows for GitHub. */
  githubCode?: string;
}

export function createStandIns({ data, accounts, origin }: { data: string; accounts: Accounts; origin: () => string }) {
  const tokens = openTokens(data);
  const apps = createApps(tokens);
  const github = createGithub({ tokens, origin });

  return {
    /** Answers everything below its own paths. */
    handlerOf(path: string): Handler | undefined {
      if (path.startsWith(APPS)) return apps.answer;
      return path.startsWith(`${GITHUB}/`) ? github.answer : undefined;
    },
    routes: {
      async 'POST /v1/github/revoke'(call: Call) {
        accountOf(accounts, call);
        const { token } = (await call.json()) as { token?: unknown };
        return { json: { revoked: github.revoke(token) } };
      },
    } satisfies Record<string, Handler>,
    controls: {
      async 'POST /stand-ins'(call: Call) {
        const { githubCode, ...change } = (await call.json()) as StandInChange;
        if (githubCode && !github.decide(githubCode, 'allowed')) throw new Refused(404, 'code_unknown');
        if (!githubCode) apps.control(change);
        return { json: { ok: true } };
      },
    } satisfies Record<string, Handler>,
  };
}
