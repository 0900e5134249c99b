/** Failures worth knowing about, cleaned of anything private, merged and sent in small batches. */
import { redact } from './redact';

export const KINDS = [
  'engine_crash',
  'mcp_failure',
  'preview_failure',
  'update_failure',
  'renderer_exception',
  'main_exception',
  'turn_error',
  'extension_error',
  'extension_exception',
  'other',
] as const;

export interface ErrorReport {
  kind: (typeof KINDS)[number];
  message: string;
  code?: string;
  detail?: string;
  sessionId?: string;
  version?: string;
  count?: number;
}

const FLUSH_MS = 15_000;
const MAX_QUEUE = 50;
const MAX_BATCH = 20;
const DEDUPE_MS = 600_000;
const TIMEOUT_MS = 6000;

const CODE = /^[A-Za-z0-9][A-Za-z0-9_.:-]{0,63}$/;
const SESSION = /^[A-Za-z0-9][A-Za-z0-9._:-]{0,199}$/;
const VERSION = /^\d{1,3}\.\d{1,3}\.\d{1,3}$/;

const clean = (text: unknown, limit: number): string =>
  redact(String(text ?? ''))
    .replace(/[\u0000-\u001f\u007f]+/g, ' ')
    .replace(/\s+/g, ' ')
    .trim()
    .slice(0, limit);

const identity = ({ kind, code = '', message, sessionId = '' }: ErrorReport) => [kind, code, message, sessionId].join('|');

export interface ReporterOptions {
  /** Sends one batch and says whether the service took it. */
  send: (batch: ErrorReport[]) => Promise<boolean>;
  now?: () => number;
  schedule?: (run: () => void, delay: number) => void;
}

export type Reporter = ReturnType<typeof createReporter>;

export function createReporter({ send, now = Date.now, schedule = (run, delay) => void setTimeout(run, delay).unref() }: ReporterOptions) {
  let queue: ErrorReport[] = [];
  let waiting = false;
  const sentAt = new Map<string, number>();

  function build(input: Partial<Record<keyof ErrorReport, unknown>>): ErrorReport | null {
    const kind = KINDS.find((known) => known === input?.kind);
    const message = kind ? clean(input.message, 300) : '';
    if (!kind || !message) return null;
    const detail = clean(input.detail, 500);
    const matching = (key: 'code' | 'sessionId' | 'version', form: RegExp) => {
      const value = input[key];
      return typeof value === 'string' && form.test(value) ? { [key]: value } : {};
    };
    return { kind, message, ...(detail && { detail }), ...matching('code', CODE), ...matching('sessionId', SESSION), ...matching('version', VERSION) };
  }

  function report(input: Partial<Record<keyof ErrorReport, unknown>>): boolean {
    let record: ErrorReport | null = null;
    try {
      record = build(input);
    } catch {
      // A value that can't be turned into text: a failed report must not add a failure.
    }
    if (!record) return false;
    const id = identity(record);
    const queued = queue.find((other) => identity(other) === id);
    if (queued) {
      queued.count = (queued.count ?? 1) + 1;
      return true;
    }
    const before = sentAt.get(id);
    if ((before !== undefined && now() - before < DEDUPE_MS) || queue.length >= MAX_QUEUE) return false;
    queue.push(record);
    if (!waiting) {
      waiting = true;
      schedule(() => {
        waiting = false;
        void flush();
      }, FLUSH_MS);
    }
    return true;
  }

  async function flush(): Promise<number> {
    let accepted = 0;
    while (queue.length > 0) {
      const batch = queue.splice(0, MAX_BATCH);
      for (const record of batch) sentAt.set(identity(record), now());
      if (sentAt.size > 500) for (const [id, at] of sentAt) if (now() - at >= DEDUPE_MS) sentAt.delete(id);
      if (!(await send(batch).catch(() => false))) {
        queue = [];
        break;
      }
      accepted += batch.length;
    }
    return accepted;
  }

  return { report, flush, pending: () => structuredClone(queue) };
}

export interface SenderOptions {
  origin: () => string | undefined;
  key: () => string | null;
  headersFor: (url: string, headers: Record<string, string>) => Record<string, string>;
  fetch?: typeof fetch;
}

/** Sends batches to the service, only for a signed-in account and only over https. */
export function createErrorSender({ origin, key, headersFor, fetch: request = fetch }: SenderOptions): ReporterOptions['send'] {
  return async (batch) => {
    const base = origin();
    const secret = key();
    if (!base || !secret) return false;
    const address = `${base}/v1/errors`;
    if (!address.startsWith('https://')) return false;
    const response = await request(address, {
      method: 'POST',
      headers: headersFor(address, { authorization: `Bearer ${secret}`, 'content-type': 'application/json' }),
      body: JSON.stringify({ errors: batch }),
      redirect: 'error',
      signal: AbortSignal.timeout(TIMEOUT_MS),
    });
    await response.arrayBuffer();
    return response.status === 202;
  };
}
