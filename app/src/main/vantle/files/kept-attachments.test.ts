/*
 * Plays through two chats that share attachment copies, checking what is left on disk after each
 * chat is forgotten.
 */
import { mkdirSync, mkdtempSync, readdirSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { createKeptAttachments } from './kept-attachments';

test('copies go with the last chat that has them, and others are left alone', () => {
  const base = mkdtempSync(join(tmpdir(), 'av-kept-'));
  const root = join(base, 'attachments');
  const kept = createKeptAttachments(root);
  // The root does not exist yet; forgetting must cope with that, and it creates the folder in
  // which the copies below are made.
  kept.forget('a');
  const copy = (name: string) => {
    mkdirSync(join(root, name));
    writeFileSync(join(root, name, 'x.pdf'), '');
    return join(root, name, 'x.pdf');
  };
  const [one, shared, unsent] = ['one', 'shared', 'unsent', 'other'].map(copy);
  const own = join(base, 'own.pdf');
  writeFileSync(own, '');
  kept.sent('a', one!);
  for (const chat of ['a', 'b']) kept.sent(chat, shared!);
  kept.sent('a', own);
  // "shared" still belongs to chat b, and own.pdf lies outside the root, so both stay.
  kept.forget('a', [unsent!, shared!, own, join(root, 'gone', 'x.pdf')]);
  expect([readdirSync(root).sort(), readdirSync(base).sort()]).toEqual([
    ['other', 'shared'],
    ['attachments', 'own.pdf'],
  ]);
  kept.forget('b');
  expect(readdirSync(root)).toEqual(['other']);
});
