/*
 * Runs markCutOff on a real chat log whose journal can be read but not written. The log applies a
 * change in memory before it writes, so the turn shows as interrupted although each write throws,
 * and the error is only reported.
 */
import { expect, it } from 'vitest';
import { markCutOff } from '../chats';
import { createChatLog } from './chat-log';
import type { Store } from './store';

it('lets the engine start on a full disk, with the cut-off turn marked', () => {
  // Serves for append and rewrite alike, since after a failed append the log's next change goes
  // through rewrite.
  const full = () => {
    throw new Error('ENOSPC');
  };
  const part = { type: 'tool' as const, id: 'call_1', name: 'shell', state: { status: 'running' as const, input: {} }, time: { created: 1 } };
  const answer = { id: 'msg_1', type: 'assistant' as const, agent: 'build', model: { id: 'm' }, content: [part], time: { created: 1 } };
  const log = createChatLog({ read: () => [{ put: answer }], append: full, rewrite: full, tidy: () => {}, remove: () => {} });
  const said: string[] = [];
  markCutOff({ store: { cutOff: ['ses_1'], log: () => log, working: full as Store['working'] } as unknown as Store, log: (message) => said.push(message) });
  expect(log.messages).toMatchObject([
    { finish: 'interrupted', content: [{ state: { status: 'error' } }] },
    { type: 'idle', outcome: 'interrupted' },
  ]);
  expect(said[0]).toContain('ENOSPC');
});
