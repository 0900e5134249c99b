/** Sign-in by a code that the person approves in their browser. At most one sign-in runs at a time. */

import type { AccountRecord, AppConfig, DeviceLoginStart, DeviceLoginUpdate } from '@agent-vantle/contract';
import { isText } from '@agent-vantle/contract/reading';
import { accountRecord, githubOf, isPaid, planOf } from './account';
import type { Config } from './config';
import { firstParty, PROVIDER_ID, SITE } from './providers';
import type { RequestService } from './service-request';

/**
 * Runs a device sign-in from the request for a code to the stored key. `start` gets the codes,
 * makes a `Flow` the running one, opens the browser and sets a timer; each `poll` then sets the
 * next timer or ends the flow through `finish`, which tells the listener. An approval goes through
 * `storeApproval`, which saves the key and may switch provider and model. The variable `running`
 * is shared by all of it, and since it can change during any request, answers are checked against
 * it again.
 */
const MOST_FAILURES = 6;
/** A timer can't hold more than some weeks, and would fire at once. */
const LONGEST_WAIT_S = 86_400;
/**
 * For an account that isn't paid but has managed access; a paid one gets its model from `choice`.
 */
const TRIAL_MODEL = 'vantle-flash';

type Reporter = (update: DeviceLoginUpdate) => void;
type Body = Record<string, unknown> | null;
/**
 * `body` is null when the answer wasn't a JSON object, and `retryAfter` is 0 when the service
 * named no usable wait.
 */
interface Answer {
  status: number;
  body: Body;
  retryAfter: number;
}

/**
 * State of one attempt. `interval` is in seconds but `expiresAt` is in milliseconds on the clock
 * of `now`. `done` stays true once set, and a later start makes a new object.
 */
interface Flow {
  deviceCode: string;
  userCode: string;
  verifyUrl: string;
  /** Seconds. */
  interval: number;
  expiresAt: number;
  failures: number;
  timer: NodeJS.Timeout | null;
  done: boolean;
  onUpdate: Reporter;
}

/**
 * What a window needs to show the sign-in again. The `deviceCode` used for polling is left out.
 */
export type RunningLogin = Pick<Flow, 'userCode' | 'verifyUrl' | 'expiresAt'>;

export interface DeviceLogin {
  start(onUpdate?: Reporter): Promise<DeviceLoginStart>;
  /** Whether there was a sign-in to stop; its listener hears nothing. */
  cancel(): boolean;
  current(): RunningLogin | null;
  /** Gives the running sign-in a new listener, for a window that was loaded anew. */
  attach(onUpdate?: Reporter): RunningLogin | null;
  storeApproval(answer: Record<string, unknown>): DeviceLoginUpdate;
}

/**
 * `now`, `site` and `log` have defaults, so a caller can leave them out or put in its own clock,
 * site and log.
 */
interface DeviceLoginParts {
  config: Pick<Config, 'read' | 'write' | 'saveKey' | 'maskKey'>;
  request: RequestService;
  openExternal(address: string): Promise<unknown>;
  version: string;
  now?: () => number;
  site?: string;
  log?: (line: string) => void;
}

/**
 * Takes numbers in text form too: `"5"` gives 5. An empty text counts as 0 and so gives the
 * default, as does infinity.
 */
function positive(value: unknown, otherwise: number): number {
  const number = isText(value) || typeof value === 'number' ? Number(value) : Number.NaN;
  return Number.isFinite(number) && number > 0 ? number : otherwise;
}

export function createDeviceLogin({ config, request, openExternal, version, now = Date.now, site = SITE, log = () => {} }: DeviceLoginParts): DeviceLogin {
  const host = new URL(site).hostname;
  let running: Flow | null = null;

  // Keeps only the origin of the upstream, so a path in its address plays no part. A failed
  // request rejects, and both callers turn that into an update or a result.
  async function post(path: string, body: object): Promise<Answer> {
    const upstream = new URL(firstParty().upstream);
    if (upstream.protocol !== 'https:') throw new Error('The Agent Vantle upstream must be https.');
    const text = JSON.stringify(body);
    const answer = await request(`${upstream.origin}${path}`, {
      method: 'POST',
      headers: { 'content-type': 'application/json', 'content-length': String(Buffer.byteLength(text)), accept: 'application/json' },
      body: text,
      idleMs: 10_000,
    });
    // Retry-After may also be a date, which becomes NaN here and so 0; the caller then uses its
    // own interval.
    const wait = Number(answer.headers['retry-after']);
    return { status: answer.status, body: objectOf(answer.text), retryAfter: Number.isInteger(wait) && wait > 0 ? wait : 0 };
  }

  // Removes the service's own full stop, as the sentence adds one: status 503 with the error
  // `Down.` ends in `(503): Down.`
  function failureText(what: string, { status, body }: Answer): string {
    if (status === 429) return 'Too many sign-in attempts. Wait a minute and try again.';
    const detail = isText(body?.error) && body.error ? `: ${body.error.replace(/\.$/, '')}` : '';
    return `${host} ${what} (${status})${detail}.`;
  }

  // The address is opened in the browser, so one from another origin is not used. In its place
  // comes the site's own device page with the code filled in.
  function verifyAddress(given: unknown, userCode: string): string {
    const url = isText(given) && URL.canParse(given) ? new URL(given) : null;
    return url?.origin === new URL(site).origin ? url.href : `${site}/device?code=${encodeURIComponent(userCode)}`;
  }

  // Clearing the old timer keeps one timer per flow. The wait is held between one second and a
  // day, so an interval of 0.2 becomes 1.
  function schedule(flow: Flow, seconds: number): void {
    if (flow.timer) clearTimeout(flow.timer);
    flow.timer = setTimeout(() => void poll(flow), Math.min(LONGEST_WAIT_S, Math.max(1, seconds)) * 1000);
  }

  function stop(flow: Flow): void {
    flow.done = true;
    if (flow.timer) clearTimeout(flow.timer);
    // The comparison matters for an approval that arrives after its flow was cancelled: a newer
    // flow has to stay the running one.
    if (running === flow) running = null;
  }

  function finish(flow: Flow, update: DeviceLoginUpdate): void {
    // Stops before reporting, so a listener that asks for `current` or starts anew meets no
    // running sign-in. Its exception is logged and goes no further.
    stop(flow);
    try {
      flow.onUpdate(update);
    } catch (error) {
      log(`sign-in: its listener failed: ${(error as Error).message}`);
    }
  }

  // Failures count in a row, as a good answer resets them. With an interval of 3 the first five
  // are each followed by a wait of 6 seconds, and the sixth ends the sign-in.
  function countFailure(flow: Flow, sentence: string): void {
    flow.failures += 1;
    if (flow.failures >= MOST_FAILURES) finish(flow, { status: 'error', error: sentence });
    else schedule(flow, flow.interval * 2);
  }

  const isActive = (flow: Flow) => running === flow && !flow.done;

  async function poll(flow: Flow): Promise<void> {
    if (!isActive(flow)) return;
    // Looks at the clock before asking, so an expired code costs no further request.
    if (now() >= flow.expiresAt) return finish(flow, { status: 'expired' });
    let answer: Answer;
    try {
      answer = await post('/api/device/poll', { deviceCode: flow.deviceCode });
    } catch (error) {
      // If the flow was stopped while the request ran, its failure has nobody to go to and no
      // timer may be set.
      if (isActive(flow)) countFailure(flow, `Lost the connection to ${host}: ${(error as Error).message}`);
      return;
    }
    const { status, body, retryAfter } = answer;
    // The service hands the key out once: an approval counts even when the person has just cancelled.
    if (status === 200 && body?.status === 'approved') return finish(flow, approve(body));
    if (!isActive(flow)) return;
    // Being told to slow down neither counts as a failure nor resets the count.
    if (status === 429) return schedule(flow, retryAfter || flow.interval);
    if (status !== 200 || !isText(body?.status)) return countFailure(flow, failureText('is not answering', answer));
    flow.failures = 0;
    if (body.status === 'pending') schedule(flow, flow.interval);
    else finish(flow, { status: body.status === 'denied' ? 'denied' : 'expired' });
  }

  // Turns an exception into an error update. The timer calls `poll` without awaiting it, so a
  // throw here would become an unhandled rejection, and the listener would hear nothing.
  function approve(body: Record<string, unknown>): DeviceLoginUpdate {
    try {
      return storeApproval(body);
    } catch (error) {
      return { status: 'error', error: (error as Error).message };
    }
  }

  /** The provider and model to work with from now on; nothing for an account that can't work yet. */
  function choice(settings: AppConfig, paid: boolean, managedAccess: boolean): Partial<AppConfig> {
    // The empty object leaves provider and model untouched when it is spread into the settings.
    if (!paid && !managedAccess) return {};
    const { models, defaultModel } = firstParty();
    // A model that belongs to this provider's list is kept. One left over from another provider
    // gives way to the default.
    const kept = models.some((model) => model.id === settings.model) ? settings.model : defaultModel;
    return { provider: PROVIDER_ID, model: paid ? kept : TRIAL_MODEL };
  }

  function storeApproval(answer: Record<string, unknown>): DeviceLoginUpdate {
    const key = isText(answer.apiKey) ? answer.apiKey.trim() : '';
    // Checked before anything is saved, so a malformed answer leaves the stored key and account as
    // they were.
    if (!key.startsWith(firstParty().keyPrefix)) throw new Error(`The key ${host} returned does not look like an Agent Vantle key.`);
    config.saveKey(PROVIDER_ID, key);
    const settings = config.read();
    const earlier = accountRecord(settings);
    // Remembers the provider used before. On a second sign-in the provider is already this one, so
    // the earlier record's values are carried over instead of being lost.
    const hadOther = Boolean(settings.provider) && settings.provider !== PROVIDER_ID;
    const record: AccountRecord = {
      email: isText(answer.email) ? answer.email : '',
      plan: planOf(answer.plan),
      signedInAt: new Date(now()).toISOString(),
      managedAccess: answer.managedAccess === true,
      previousProvider: hadOther ? settings.provider : (earlier?.previousProvider ?? null),
      previousModel: hadOther ? (settings.model ?? null) : (earlier?.previousModel ?? null),
      github: githubOf(answer.github),
    };
    // `settings` still holds the values from before the write, which is what `switched` compares
    // with. If nothing was chosen, the old provider is reported and `switched` is false.
    const chosen = choice(settings, isPaid(record.plan), record.managedAccess);
    config.write({ account: record, ...chosen });
    const { email, plan, github } = record;
    return {
      status: 'approved',
      email,
      plan,
      github,
      maskedKey: config.maskKey(key),
      provider: chosen.provider ?? settings.provider ?? null,
      switched: chosen.provider !== undefined && settings.provider !== PROVIDER_ID,
    };
  }

  const current = (): RunningLogin | null =>
    running && !running.done ? { userCode: running.userCode, verifyUrl: running.verifyUrl, expiresAt: running.expiresAt } : null;

  function cancel(): boolean {
    const flow = running;
    if (flow) stop(flow);
    return flow !== null;
  }

  return {
    cancel,
    current,
    storeApproval,

    attach(onUpdate) {
      // Updates go to whichever listener is set when the flow ends, so a reloaded window needs no
      // new code. Without a listener given, the present one stays.
      if (running && onUpdate) running.onUpdate = onUpdate;
      return current();
    },

    async start(onUpdate = () => {}) {
      // Ends the earlier sign-in before the request, so even a start that then fails leaves none
      // running.
      cancel();
      let answer: Answer;
      try {
        answer = await post('/api/device/start', { app: 'agent-vantle', version });
      } catch (error) {
        return { ok: false, error: `Could not reach ${host}: ${(error as Error).message}` };
      }
      const { status, body } = answer;
      // Both codes are required: one for polling, the other for the person to type or compare.
      if (status !== 200 || !isText(body?.deviceCode) || !isText(body.userCode)) {
        return { ok: false, error: failureText('could not start a sign-in', answer) };
      }
      // Without a usable value the code lasts 600 seconds, which puts `expiresAt` 600,000 ms
      // ahead, and polls are 3 seconds apart.
      const expiresIn = positive(body.expiresIn, 600);
      const flow: Flow = {
        deviceCode: body.deviceCode,
        userCode: body.userCode,
        verifyUrl: verifyAddress(body.verifyUrl, body.userCode),
        interval: positive(body.interval, 3),
        expiresAt: now() + expiresIn * 1000,
        failures: 0,
        timer: null,
        done: false,
        onUpdate,
      };
      // Another start may have been answered meanwhile; the latest answer counts.
      cancel();
      // Has to be set for polling to work, because `poll` returns at once for a flow that isn't
      // the running one.
      running = flow;
      // The window shows the address too, so a browser that doesn't open is no reason to give up.
      openExternal(flow.verifyUrl).catch((error: Error) => log(`sign-in: the browser did not open: ${error.message}`));
      schedule(flow, flow.interval);
      return { ok: true, userCode: flow.userCode, verifyUrl: flow.verifyUrl, expiresIn };
    },
  };
}

/**
 * An array or a bare value counts as no body, so callers can read fields after a single null
 * check.
 */
function objectOf(text: string): Body {
  try {
    const value: unknown = JSON.parse(text);
    return value && typeof value === 'object' && !Array.isArray(value) ? (value as Record<string, unknown>) : null;
  } catch {
    // An answer without a readable body is judged by its status.
    return null;
  }
}
