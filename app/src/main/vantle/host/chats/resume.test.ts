/*
 * Checks how the list of working chats is written, read at the next start and worked off. Each
 * test builds its own resume on fake parts and a real resume.json in their folder. Sets stand for
 * what the neighbours know, and the chats that were told to go on are collected in a list, so a
 * test changes a set and then looks at that list or at the file.
 */
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { createChildRouter } from '../../child-sessions';
import { fakeParts } from '../testing/fake-engine';
import { createResume } from './resume';

const HOUR = 3_600_000;
const ids = ['a', 'b', 'c', 'd', 'e', 'f'];

function resumeAt(stored?: object) {
  const parts = fakeParts();
  const file = join(parts.folder, 'resume.json');
  if (stored) writeFileSync(file, JSON.stringify(stored));
  const steered: string[] = [];
  const known = new Set<string>();
  const finished = new Set<string>();
  const accepting = new Set<string>();
  const resume = createResume({
    state: parts.state,
    router: createChildRouter(),
    chats: {
      // Chat c fails only here, after it was found cut off, so the error comes from the middle of
      // carrying on.
      folderOf: async (chat) => (chat === 'c' ? Promise.reject(new Error('gone')) : '/w'),
      latest: async (chat) => (finished.has(chat) ? [] : [{ id: 'm', role: 'system', kind: 'interrupted', createdAt: 0, text: '', parts: [] }]),
    },
    connectors: { syncFolder: async () => {} },
    approvals: {
      acceptsAll: (chat) => accepting.has(chat),
      setAcceptAll: (chat) => !!accepting.add(chat),
    },
    recall: { chat: async (chat) => void known.add(chat) },
    // Marks a chat that is steered before its messages were recalled; the plain ids expected below
    // thus prove the order.
    steer: async (chat) => void steered.push(known.has(chat) ? chat : `${chat} as a stranger`),
  });
  return { ...parts, file, resume, steered, finished, accepting };
}

// One hour is fresh, but only five of the six chats are taken. Seven hours is past the limit of
// six, and a list without a time counts as old.
it.each([
  [{ at: Date.now() - HOUR, ids }, ids.slice(0, 5)],
  [{ at: Date.now() - 7 * HOUR, ids }, []],
  [{ ids }, []],
  [{ at: Date.now(), ids: 'a' }, []],
  [undefined, []],
])('of the list %j resumes %j, once', async (stored, expected) => {
  const { resume, file } = resumeAt(stored);
  expect(resume.take()).toEqual(expected);
  // The run may end before its engine is up.
  expect(existsSync(file)).toBe(expected.length > 0);
  await resume.carryOn(expected);
  expect(existsSync(file)).toBe(false);
});

it('passes over chats that are busy, of another account, gone, or no longer cut off', async () => {
  const { resume, steered, state, log, finished } = resumeAt();
  finished.add('f');
  state.busy.add('a');
  state.options.owners.set('b', 'acct:0');
  // 7 is no id, a is busy, b has another owner and f has no interrupted message. The failure of c
  // is logged and must not keep d and e from their turn.
  await resume.carryOn([7, ...ids]);
  expect(steered).toEqual(['d', 'e']);
  expect(log).toContain('resume c: gone');
});

it('keeps the list in step with the working chats', () => {
  const { resume, state, file, accepting } = resumeAt();
  state.busy.add('b').add('a');
  resume.noteRunning();
  const stored = () => JSON.parse(readFileSync(file, 'utf8'));
  expect(stored()).toMatchObject({ ids: ['a', 'b'], acceptAll: [] });
  accepting.add('b');
  resume.noteRunning();
  // The ids are the same as before, yet the file is written again: the comparison covers the
  // choice to accept all, too.
  expect(stored().acceptAll).toEqual(['b']);
  accepting.clear();
  expect(resume.take()).toEqual(['a', 'b']);
  resume.noteRunning();
  state.busy.clear();
  resume.noteRunning();
  expect(existsSync(file)).toBe(false);
});
