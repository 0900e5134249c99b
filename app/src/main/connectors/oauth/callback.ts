/** Takes a browser's answer to the sign-in that waits for it, and to no other. */
import type { IncomingMessage, ServerResponse } from 'node:http';
import { serviceLabel } from '../services';
import { type SignInFlow, safeEqual } from './flow';
import { answerPlainly, CANCELLED, connected, EXPIRED, showNotice, UNVERIFIED } from './pages';

/**
 * Matches a browser's answer to a waiting sign-in by its state, checks it, then settles that
 * flow's code promise, on which authorize in index.ts waits. An answer turned away before the flow
 * is marked used leaves it waiting, so the genuine one can still arrive.
 */
export const createCallback = (pending: ReadonlyMap<string, SignInFlow>) => (request: IncomingMessage, response: ServerResponse, url: URL) => {
  if (request.method !== 'GET') return answerPlainly(response, 405, 'Method not allowed.');
  const given = (name: string) => url.searchParams.getAll(name);
  const [state = ''] = given('state');
  const [id, flow] = [...pending].find(([, waiting]) => safeEqual(waiting.state, state)) ?? [];
  if (!id || !flow || flow.used) return showNotice(response, EXPIRED);
  if (given('state').length > 1 || given('code').length > 1) return answerPlainly(response, 400, 'Invalid authorization response.');
  const issuers = given('iss');
  // An issuer that is given must match even where none is required; a missing one passes only
  // while issuerRequired is false.
  if ((issuers.length > 0 || flow.issuerRequired) && (issuers.length !== 1 || issuers[0] !== flow.issuer)) return showNotice(response, UNVERIFIED);
  flow.used = true;
  const [code] = given('code');
  if (!code || url.searchParams.has('error')) {
    flow.fail(new Error('Authorization was declined.'));
    return showNotice(response, CANCELLED);
  }
  flow.succeed(code);
  showNotice(response, connected(serviceLabel(id)));
};
