/** For tests: speaks to the controls of a running service. */
import { readFileSync } from 'node:fs';
import { request } from 'node:https';
import type { ToolChange } from './account-tools';
import type { Fault } from './controls';
import type { SeenRequest } from './gateway/gateway';
import type { ScriptTarget } from './gateway/script';
import type { RemoteChange } from './remote';
import type { StandInChange } from './stand-ins';

export type ServiceControls = ReturnType<typeof createControls>;

export function createControls(address: string, caFile: string) {
  const ca = readFileSync(caFile);

  const ask = <T>(method: string, path: string, body?: object) =>
    new Promise<T>((resolve, reject) => {
      const call = request(`${address}${path}`, { method, ca, agent: false }, (response) => {
        let text = '';
        response.setEncoding('utf8').on('data', (part) => {
          text += part;
        });
        response.on('error', reject).on('end', () => {
          const answer = JSON.parse(text);
          if (response.statusCode === 200) resolve(answer);
          else reject(new Error(answer.error.message));
        });
      });
      call.on('error', reject).end(body && JSON.stringify(body));
    });

  return {
    /** A good key of a test account, as a sign-in would give it. */
    key: (account: string) => ask<{ apiKey: string }>('POST', '/key', { account }).then((answer) => answer.apiKey),
    revoke: (account: string) => ask('POST', '/revoke', { account }),
    approve: (code: string, account = 'paid') => ask('POST', '/device', { code, account }),
    deny: (code: string) => ask('POST', '/device', { code }),
    /** `answer` holds fields that replace those of the usage answer. */
    usage: (account: string, change: { used?: number; answer?: Record<string, unknown>; memory?: string }) => ask('POST', '/usage', { account, ...change }),
    announcements: (items: object[]) => ask('POST', '/announcements', { items }),
    /** How the stand-ins of outside apps behave from now on. */
    standIns: (change: StandInChange) => ask('POST', '/stand-ins', change),
    /** Changes a tool of the account, as another computer would; gives its id. */
    tool: (change: ToolChange) => ask<{ id: string }>('POST', '/account-tools', change).then(({ id }) => id),
    /** What the web site does to the account's computers. */
    remote: (change: RemoteChange) => ask('POST', '/remote', change),
    fault: (fault: Fault) => ask('POST', '/fault', fault),
    clearFaults: () => ask('DELETE', '/fault'),
    /** The model's next turns, in the language of `gateway/script.ts`. */
    script: (script: string, target: ScriptTarget = {}) => ask('POST', '/script', { ...target, script }),
    clearScripts: () => ask('DELETE', '/script'),
    requests: (chat?: string) => ask<{ requests: SeenRequest[]; turnsLeft: number }>('GET', `/requests${chat ? `?chat=${encodeURIComponent(chat)}` : ''}`),
    reports: () => ask<{ reports: { account: string; report: unknown }[]; ledger: number }>('GET', '/reports'),
  };
}
