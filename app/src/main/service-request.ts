/** One HTTPS request to a service, read whole: identity headers, a limit on silence and one on size. */
import { request as httpsRequest } from 'node:https';
import type { ClientIdentity } from './client-identity';

export interface ServiceRequest {
  method?: 'GET' | 'POST';
  headers?: Record<string, string>;
  body?: string;
  /** Longest silence, and longest duration. */
  idleMs?: number;
  totalMs?: number;
  /** Largest answer, in characters. */
  limit?: number;
  /** Sentences for the person when a limit is passed. */
  timeoutError?: string;
  limitError?: string;
}

export interface ServiceAnswer {
  status: number;
  headers: Record<string, string | string[] | undefined>;
  text: string;
}

export type RequestService = (address: string | URL, request?: ServiceRequest) => Promise<ServiceAnswer>;

/**
 * That is 16,777,216 characters, used when the caller sets no limit.
 */
const DEFAULT_LIMIT = 16 * 1024 * 1024;

export function createRequestService(identity: Pick<ClientIdentity, 'headersFor' | 'noteResponseHeaders'>): RequestService {
  return (address, options = {}) =>
    new Promise((resolve, reject) => {
      // Zero for idleMs means no idle limit in Node, and without totalMs no timer is set, so a
      // caller that gives neither puts no bound on the wait.
      const { method = 'GET', headers, body, idleMs = 0, totalMs, limit = DEFAULT_LIMIT } = options;
      const late = () => call.destroy(new Error(options.timeoutError ?? 'request timed out'));
      const call = httpsRequest(address, { method, headers: identity.headersFor(address, headers), timeout: idleMs }, (response) => {
        identity.noteResponseHeaders(response.headers);
        let text = '';
        response.setEncoding('utf8');
        response.on('data', (part: string) => {
          text += part;
          // Counts UTF-16 units after decoding, not bytes; a text of exactly limit units still
          // passes.
          if (text.length > limit) call.destroy(new Error(options.limitError ?? 'answer too large'));
        });
        response.on('error', reject);
        // A 404 or 500 resolves like a 200, so callers have to look at status themselves.
        response.on('end', () => resolve({ status: response.statusCode ?? 0, headers: response.headers, text }));
      });
      const timer = totalMs === undefined ? null : setTimeout(late, totalMs);
      // Node only reports the silence and leaves the socket open, so late has to destroy the call;
      // its error then arrives as an 'error' event and rejects.
      call.on('timeout', late);
      call.on('error', reject);
      // Comes after success and failure alike. A timer left running would hold the process open
      // until totalMs had passed.
      call.on('close', () => {
        if (timer) clearTimeout(timer);
      });
      call.end(body);
    });
}
