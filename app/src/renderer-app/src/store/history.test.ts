/*
 * Checks how the store pages through a long chat's messages. Each test opens a recorded chat in a
 * window with a fake engine and compares the ids the store shows with those the engine holds.
 * `all` reads the same array that the first test lengthens and cuts, so the expected ids follow
 * along.
 */
import { expect, it, vi } from 'vitest';
import { longChat, longTurn } from '../dev/fixtures/long-chat';
import { answer, person, says } from '../dev/fixtures/recording';
import { openWindow } from '../dev/open-window';

const opened = async (recorded: ReturnType<typeof longChat>) => {
  const window = await openWindow({ chats: [recorded] });
  const { id } = recorded.session;
  await window.store.openSession(id);
  const { messages } = window.fake.engine.chatOf(id);
  const shown = () => window.store.chat(id).messages.map((message) => message.id);
  const all = () => messages.map((message) => message.id);
  return { ...window, id, messages, shown, all };
};

it('shows the newest page first and earlier ones as they are asked for, and keeps them when a turn ends', async () => {
  const { store, id, messages, shown, all } = await opened(longChat(500));
  expect(shown()).toEqual(all().slice(300));
  // Two calls at once move the start from 300 to 100, just as far as the next single call can at
  // most be seen to share: they load one page between them, not two.
  await Promise.all([store.loadEarlier(id), store.loadEarlier(id)]);
  expect(shown()).toEqual(all().slice(100));
  const before = store.chat(id).messages[0];
  messages.push(person('Next'), ...Array.from({ length: 250 }, () => answer(says('Step'))));
  await store.loadMessages(id);
  expect(shown()).toEqual(all().slice(100));
  expect(store.chat(id).messages[0]).toBe(before);
  messages.splice(450);
  await store.loadMessages(id);
  expect(shown()).toEqual(all().slice(100));
  await store.loadEarlier(id);
  expect([shown(), store.chat(id).earlier]).toEqual([all(), null]);
});

it('reads a long turn back to what the person asked for', async () => {
  const { store, id, shown, all } = await opened(longTurn(700));
  await vi.waitFor(() => expect(shown()).toEqual(all()), 20_000);
  expect(store.chat(id).earlier).toBeNull();
});
