/** Tells the web site once a minute that this application runs, and hears which sleeping computers nearby it wants woken. */
import { messageOf, record } from '@agent-vantle/contract/reading';
import type { RequestService } from '../service-request';
import { COMPUTER_ID } from './computer-id';

const PATH = '/api/chat/desktop/presence';
const INTERVAL_MS = 60_000;
const TIMEOUT_MS = 6_000;
const LONGEST_ANSWER = 4_096;
const MOST_WAKES = 4;
const VERSION = /^\d{1,3}\.\d{1,3}\.\d{1,3}$/;

export interface PresenceResult {
  ok: boolean;
  status: number | null;
  reason: string | null;
}

export interface PresenceOptions {
  site: string;
  ask: RequestService;
  getKey: () => string | null;
  agentId: string;
  version: string;
  /** The hardware addresses of one computer to wake. */
  onWake: (macs: unknown) => void;
  log: (text: string) => void;
}

export type Presence = ReturnType<typeof startPresence>;

function wakesIn(text: string): unknown[] {
  try {
    const { wake } = record(JSON.parse(text));
    return Array.isArray(wake) ? wake.slice(0, MOST_WAKES) : [];
  } catch {
    // The status alone says whether it arrived.
    return [];
  }
}

export function startPresence({ site, ask, getKey, agentId, version, onWake, log }: PresenceOptions) {
  const body = JSON.stringify({ agentId, kind: 'desktop', version: VERSION.test(version) ? version : null });
  let underWay = false;
  let warned = false;
  let failures = 0;

  async function post(key: string): Promise<PresenceResult & { wake?: unknown[] }> {
    const headers = { authorization: `Bearer ${key}`, 'content-type': 'application/json', accept: 'application/json' };
    try {
      const answer = await ask(`${site}${PATH}`, {
        method: 'POST',
        headers,
        body,
        idleMs: TIMEOUT_MS,
        timeoutError: 'presence timed out',
        limit: LONGEST_ANSWER,
      });
      const ok = answer.status === 200;
      return { ok, status: answer.status, reason: ok ? null : `status ${answer.status}`, wake: wakesIn(answer.text) };
    } catch (error) {
      return { ok: false, status: null, reason: messageOf(error) };
    }
  }

  async function beat(): Promise<PresenceResult> {
    const notSent = (reason: string) => ({ ok: false, status: null, reason });
    if (underWay) return notSent('in flight');
    const key = getKey();
    if (!key) return notSent('signed out');
    if (!COMPUTER_ID.test(agentId)) return notSent('no agent id');
    underWay = true;
    const { wake = [], ...result } = await post(key);
    underWay = false;
    if (result.ok) {
      failures = 0;
      for (const request of wake) onWake(record(request).macs);
      return result;
    }
    failures += 1;
    if (!warned) log(`Desktop presence is not reaching the web app (${result.reason}); the web chat will show this desktop as offline.`);
    warned = true;
    return result;
  }

  const timer = setInterval(() => void beat(), INTERVAL_MS);
  timer.unref();
  void beat();
  return { beat, failures: () => failures, stop: () => clearInterval(timer) };
}
