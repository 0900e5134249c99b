/*
 * Runs offerMove through a table of cases: the state of the app, the button the person presses,
 * and how many times the question and the move must have been called. No real dialog or folder is
 * touched.
 */
import { expect, it, vi } from 'vitest';
import { offerMove } from './applications-folder';

it.each([
  ['a packaged program elsewhere', {}, 0, 1, 1],
  ['which the person leaves there', {}, 1, 1, 0],
  ['one that is there already', { inside: true }, 0, 0, 0],
  ['a build in development', { isPackaged: false }, 0, 0, 0],
  ['another system', { platform: 'linux' as const }, 0, 0, 0],
])(
  '%s',
  async (_case, {
    inside = false,
    isPackaged = true,
    platform = 'darwin',
  }: { inside?: boolean; isPackaged?: boolean; platform?: NodeJS.Platform }, response, asked, moved) => {
    // Throws in every case, so the one that gets this far also shows that a failed move ends in
    // one log line while offerMove still resolves.
    const move = vi.fn(() => {
      throw new Error('The disk is read-only.');
    });
    const ask = vi.fn(async () => ({ response, checkboxChecked: false }));
    const lines: string[] = [];
    const app = { isPackaged, isInApplicationsFolder: () => inside, moveToApplicationsFolder: move };
    await offerMove({ app, dialog: { showMessageBox: ask }, log: (line) => lines.push(line), platform });
    expect([ask.mock.calls.length, move.mock.calls.length]).toEqual([asked, moved]);
    expect(lines).toEqual(moved ? ['move to Applications failed: The disk is read-only.'] : []);
  },
);
