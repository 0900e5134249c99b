/*
 * Holds the questions that running tool calls have put to the person, in one map for permissions
 * and one for forms. Asking registers a record under a new id, publishes an event and leaves the
 * caller waiting on a promise. A reply looks the entry up, publishes its closing event and settles
 * it; an abort of the call's signal closes it as well. Both ways take the entry out of its map, so
 * the lists show open questions only.
 */
import type { WireForm, WirePermissionRequest } from '@agent-vantle/contract/wire';
import type { EventStream } from './events';
import { newId } from './identifiers';
import { gone } from './refusal';
import { type Answered, ToolError } from './tool';

export type Decision = 'once' | 'always' | 'reject';

interface Pending<T, R> {
  record: T;
  settle(result: R): void;
}

/** What waits for the person: permission requests and forms. They live as long as the tool call that asked. */
export interface Requests {
  /**
   * `inChat` picks by session id whose requests are listed; the methods that reply use the same
   * kind of test to refuse an id from elsewhere.
   */
  permissions(inChat: (sessionID: string) => boolean): WirePermissionRequest[];
  forms(inChat: (sessionID: string) => boolean): WireForm[];
  /** Resolves with the person's decision; throws when the call is interrupted. */
  askPermission(request: Omit<WirePermissionRequest, 'id'>, signal: AbortSignal): Promise<{ decision: Decision; message?: string }>;
  askForm(form: Omit<WireForm, 'id' | 'metadata'>, signal: AbortSignal): Promise<Answered>;
  decide(id: string, inChat: (sessionID: string) => boolean, decision: Decision, message?: string): WirePermissionRequest;
  answer(id: string, inChat: (sessionID: string) => boolean, answer: Answered): void;
  dismiss(id: string, inChat: (sessionID: string) => boolean): void;
}

const interrupted = () => new ToolError('The turn was interrupted before this step began.', 'unanswered');

export function createRequests(events: EventStream): Requests {
  const permissions = new Map<string, Pending<WirePermissionRequest, { decision: Decision; message?: string } | null>>();
  const forms = new Map<string, Pending<WireForm, Answered | null>>();

  /** Waits for the answer; an interrupted call closes its request. */
  function wait<T, R>(pending: Map<string, Pending<T, R | null>>, id: string, record: T, signal: AbortSignal, close: () => void): Promise<R | null> {
    // The function given to a promise runs at once, so the entry is already in the map, or
    // refused, when `wait` returns. Both askers count on that when they look with `has`.
    return new Promise((resolve, reject) => {
      const onAbort = () => {
        pending.delete(id);
        close();
        reject(interrupted());
      };
      // A signal that has already been aborted fires no further event, so waiting for one would
      // hang. Nothing is registered and `close` isn't called, since nobody has been told of the
      // question yet.
      if (signal.aborted) return reject(interrupted());
      signal.addEventListener('abort', onAbort, { once: true });
      pending.set(id, {
        record,
        settle(result) {
          // The signal can outlive the question: a later abort would otherwise publish a second
          // closing event for a request already answered.
          signal.removeEventListener('abort', onAbort);
          pending.delete(id);
          resolve(result);
        },
      });
    });
  }

  function find<T extends { sessionID: string }, R>(pending: Map<string, Pending<T, R>>, id: string, inChat: (sessionID: string) => boolean) {
    const found = pending.get(id);
    // An unknown id, one already settled and one from another chat all get the same 404.
    if (!found || !inChat(found.record.sessionID)) throw gone('request');
    return found;
  }

  const replied = (sessionID: string, requestID: string, decision: Decision) =>
    events.publish({ type: 'permission.replied', data: { sessionID, requestID, reply: decision, decision } });
  const closeForm = (sessionID: string, id: string, type: 'form.replied' | 'form.cancelled') => events.publish({ type, data: { sessionID, id, formID: id } });

  return {
    permissions: (inChat) => [...permissions.values()].map((each) => each.record).filter((record) => inChat(record.sessionID)),
    forms: (inChat) => [...forms.values()].map((each) => each.record).filter((record) => inChat(record.sessionID)),
    async askPermission(request, signal) {
      const record = { id: newId('per'), ...request };
      const answer = wait(permissions, record.id, record, signal, () => replied(record.sessionID, record.id, 'reject'));
      // Missing from the map means that the call was aborted beforehand: no question is announced
      // then, and the await below throws.
      if (permissions.has(record.id)) events.publish({ type: 'permission.asked', data: record });
      // Only `decide` settles a permission, and with an object, so the null that the type allows
      // doesn't occur.
      return (await answer)!;
    },
    async askForm(form, signal) {
      const record: WireForm = { id: newId('frm'), metadata: { kind: 'question' }, ...form };
      const answer = wait(forms, record.id, record, signal, () => closeForm(record.sessionID, record.id, 'form.cancelled'));
      if (forms.has(record.id)) events.publish({ type: 'form.created', data: { sessionID: record.sessionID, form: record } });
      const given = await answer;
      // Null comes from `dismiss` alone; an interrupted call has already thrown at the await.
      if (!given) throw new ToolError('The person closed the question without an answer. Go on with your best judgement, or ask differently.', 'dismissed');
      return given;
    },
    decide(id, inChat, decision, message) {
      const { record, settle } = find(permissions, id, inChat);
      replied(record.sessionID, id, decision);
      settle({ decision, message });
      return record;
    },
    answer(id, inChat, answer) {
      const { record, settle } = find(forms, id, inChat);
      closeForm(record.sessionID, id, 'form.replied');
      settle(answer);
    },
    dismiss(id, inChat) {
      const { record, settle } = find(forms, id, inChat);
      closeForm(record.sessionID, id, 'form.cancelled');
      settle(null);
    },
  };
}
