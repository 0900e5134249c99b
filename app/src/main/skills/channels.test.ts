/*
 * Drives the skill channels as the window would, by channel name and arguments, against a real
 * skills folder in a temporary place. The setup stands in for dialog, notifications and account,
 * and keeps the registered handlers in a map that ask calls. Tests steer the dialog through picked
 * and read what was announced from notices. Order matters within a test, because a dropped path
 * must be inspected before it can be installed.
 */
import { cpSync, existsSync, mkdtempSync, readFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { installSkillChannels, proposedSkill, type SkillChannelParts } from './channels';
import { createSkillsFolder } from './folder';

const FIXTURES = join(import.meta.dirname, 'fixtures');
const COUNT = join(FIXTURES, 'word-count');
/**
 * All four are set anew before each test; the handlers read picked and notices at the time of a
 * call, so assigning a new array takes effect.
 */
let base: string;
let picked: string[];
let notices: string[];
let ask: (channel: string, ...args: unknown[]) => Promise<unknown>;

beforeEach(() => {
  base = mkdtempSync(join(tmpdir(), 'av-skill-channels-'));
  [picked, notices] = [[], []];
  const handlers = new Map<string, (...args: unknown[]) => unknown>();
  // Being async, it turns an error thrown by a handler, or a channel that was never registered,
  // into a rejection.
  ask = async (channel, ...args) => handlers.get(channel)!(...args);
  // Only the members used here are given, hence the cast. A new dependency of the channels shows
  // up as a failing call, not as a type error.
  installSkillChannels({
    requests: { handle: (channel: string, handler: (...args: unknown[]) => unknown) => handlers.set(channel, handler) },
    dialog: { showOpenDialog: async () => ({ canceled: picked.length === 0, filePaths: picked }) },
    notifications: { notify: (_tag: string, { body }: { body: string }) => notices.push(body) },
    getWindow: () => null,
    skills: createSkillsFolder({ home: join(base, 'home'), skillsHome: join(base, 'skills') }),
    // Makes plain-notes the one skill that belongs to the account; word-count stays free to
    // change.
    owned: (name: string) => name === 'plain-notes',
  } as unknown as SkillChannelParts);
});

test('a dropped skill is installed after the answer, once', async () => {
  // Nothing was inspected yet, so there is no drop to install.
  expect(await ask('skill:install', COUNT, false)).toEqual({ ok: false, error: 'That drop expired. Drop it again.' });
  expect(await ask('skill:inspect', COUNT)).toMatchObject({ ok: true, name: 'word-count', kind: 'folder', exists: false });
  // Inspecting must not write: even the skills folder is not there until the install.
  expect(existsSync(join(base, 'skills'))).toBe(false);
  expect(await ask('skill:install', COUNT, false)).toMatchObject({ ok: true });
  expect(notices).toEqual(['word-count is ready. The agent can use it from the next message.']);
  expect(await ask('skill:inspect', COUNT)).toMatchObject({ exists: true });
  // Discarding withdraws the inspection just made, so the install after it fails even with true as
  // its last argument.
  await ask('skill:discard', COUNT);
  expect(await ask('skill:install', COUNT, true)).toMatchObject({ ok: false });
  picked = [COUNT];
  // Picking a folder that is already installed reports exists instead of replacing it.
  expect(await ask('skills:installPickFolder')).toMatchObject({ ok: false, exists: true });
  picked = [];
  expect(await ask('skills:installPickFile')).toEqual({ ok: false, cancelled: true });
});

test('a skill of the account’s is changed there', async () => {
  const refused = { ok: false, error: 'Manage account tools in Account sync.' };
  const notes = join(FIXTURES, 'plain-notes');
  // Without this the install would be refused as an expired drop, and the test would not reach the
  // account's rule.
  await ask('skill:inspect', notes);
  // An empty choice would count as cancelled before the skill's name is known.
  picked = [notes];
  const proposal = { name: 'plain-notes', description: 'x', instructions: 'x' };
  for (const [channel, ...args] of [
    ['skill:install', notes, true],
    ['skills:setEnabled', 'plain-notes', false],
    ['skills:remove', 'plain-notes'],
    ['skills:update', 'plain-notes'],
    ['skills:installPickFolder'],
    ['skills:saveProposed', proposal],
  ] as const) {
    // The channel is given as the message, so a failure names the one that let the change through.
    expect(await ask(channel, ...args), channel).toEqual(refused);
  }
});

test.each([true, false])('a proposed skill takes the place of one of its name, which is kept; it was switched on: %s', async (on) => {
  cpSync(COUNT, join(base, 'skills', 'word-count'), { recursive: true });
  // With false the installed copy is switched off first; the new version must stand at the same
  // path in both cases.
  await ask('skills:setEnabled', 'word-count', on);
  // Awkward on purpose: the name is trimmed and lowered, the line break in the description becomes
  // one space, its quotes are escaped, and the instructions lose their outer line breaks.
  const proposal = { name: ' Word-Count ', description: 'Counts "all"\r\nwords', instructions: '\r\nStep one.\r\n' };
  expect(await ask('skills:saveProposed', proposal)).toMatchObject({ ok: true, name: 'word-count' });
  expect(readFileSync(join(base, 'skills', 'word-count', 'SKILL.md'), 'utf8')).toBe(
    '---\nname: word-count\ndescription: "Counts \\"all\\" words"\n---\n\nStep one.\n',
  );
  expect(existsSync(join(base, 'home', 'skills-replaced'))).toBe(true);
  // Its instructions changed, not its scripts.
  expect(existsSync(join(base, 'skills', 'word-count', 'scripts', 'count.py'))).toBe(true);
  // The new text came from a proposal, so there is no source path to update from.
  expect(await ask('skills:update', 'word-count')).toMatchObject({ error: 'This skill was not installed from a path, so it cannot be updated.' });
});

test('an imported skill is saved with its scripts, and not at all when they are gone', async () => {
  const proposal = { name: 'word-count', description: 'Counts', instructions: 'Run scripts/count.py', folder: COUNT };
  // The missing folder must fail the whole save. The next call reuses the name and would not prove
  // a clean first save if half of this one had stayed.
  expect(await ask('skills:saveProposed', { ...proposal, folder: join(base, 'gone') })).toMatchObject({ ok: false });
  expect(await ask('skills:saveProposed', proposal)).toMatchObject({ ok: true });
  expect(existsSync(join(base, 'skills', 'word-count', 'scripts', 'count.py'))).toBe(true);
});

test('a proposal needs a name, a description and instructions, and is cut to size', () => {
  const whole = { name: 'a', description: 'x'.repeat(300), instructions: 'y'.repeat(20_000) };
  // The frame is 34 characters long. The description is cut from 300 to 240 and the instructions
  // from 20,000 to 16,384, which makes 16,658 in all.
  expect(proposedSkill(whole)?.text).toHaveLength('---\nname: a\ndescription: ""\n---\n\n\n'.length + 240 + 16_384);
  // Each case spoils one field of a valid proposal: a space in the name, a description of white
  // space only, and empty instructions.
  for (const lacking of [{ name: 'a b' }, { description: ' \n' }, { instructions: '' }]) expect(proposedSkill({ ...whole, ...lacking })).toBeNull();
});
