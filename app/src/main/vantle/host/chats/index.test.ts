/*
 * Runs the chat list against a fake engine that holds 900 chats of two accounts, to show that a
 * page is filled with own chats across several engine pages, and that the last `updatedAt` of one
 * page leads to the next.
 */
import { expect, it } from 'vitest';
import { fakeParts } from '../testing/fake-engine';
import { createChats } from '.';

it('lists full pages of the own chats, though those of others lie between', async () => {
  const { state, calls, made, answer } = fakeParts();
  const { owners } = state.options;
  const all = Array.from({ length: 900 }, (_, age) => ({
    id: `ses_${age}`,
    title: '',
    location: { directory: '/w' },
    time: { created: 0, updated: 10_000 - age },
  }));
  // The fake engine honours `before` and `limit` only, newest first.
  answer(({ query = {} }) => all.filter(({ time }) => time.updated < Number(query.before ?? Number.POSITIVE_INFINITY)).slice(0, Number(query.limit)));
  const chats = createChats(state, calls);
  // The first listing claims all 900 chats; the loop below then gives the odd ones among the first
  // 600 to another account.
  await chats.list();
  for (const { id } of all.slice(0, 600)) owners.set(id, Number(id.slice(4)) % 2 ? 'acct:other' : 'local');

  const first = await chats.list();
  expect([first.length, first.at(-1)?.id]).toEqual([200, 'ses_398']);
  const second = await chats.list({ before: first.at(-1)?.updatedAt, only: ({ id }) => id !== 'ses_400' });
  // From 402 to 598 there are 99 even ids, and 600 to 700 add 101, which makes 200.
  expect([second.length, second[0]?.id, second.at(-1)?.id]).toEqual([200, 'ses_402', 'ses_700']);
  const last = await chats.list({ before: second.at(-1)?.updatedAt });
  expect(last.at(-1)?.id).toBe('ses_899');
  made.length = 0;
  // The oldest chat has 10000 - 899 = 9101, and `before` excludes its own value, so one empty
  // engine page settles it.
  expect(await chats.list({ before: 9101 })).toEqual([]);
  expect(made).toHaveLength(1);
});
