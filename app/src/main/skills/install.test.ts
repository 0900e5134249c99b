/*
 * Runs the inspecting, installing and updating of skills against real files, with nothing mocked
 * but the clock. Before each test a new base folder is made that holds the home, the skills folder
 * and a temp folder of its own, so a test can check that nothing was left unpacked. Archives are
 * built on the spot, and damaged by hand where the ZIP writer would refuse the entry. The tests
 * follow the order a caller needs: `inspect` first, then `install` with its answer.
 */
import { cpSync, createWriteStream, existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { beforeEach, describe, expect, test } from 'vitest';
import { ZipFile } from 'yazl';
import { createSkillsFolder } from './folder';

const FIXTURES = join(import.meta.dirname, 'fixtures');
const COUNT = join(FIXTURES, 'word-count');
/**
 * Read once, before `beforeEach` redirects the variables; otherwise each base would be made inside
 * the temp folder of the test before it.
 */
const temp = tmpdir();
let base: string;
let skills: ReturnType<typeof createSkillsFolder>;

beforeEach(() => {
  base = mkdtempSync(join(temp, 'av-install-'));
  // Windows calls it TEMP.
  process.env.TMPDIR = process.env.TEMP = join(base, 'tmp');
  // `mkdtempSync` does not create missing parents, so the folder has to be there before a ZIP is
  // inspected.
  mkdirSync(process.env.TMPDIR);
  // The clock stands at 0, which is why `installedAt` can be compared with
  // 1970-01-01T00:00:00.000Z.
  skills = createSkillsFolder({ home: join(base, 'home'), skillsHome: join(base, 'skills'), now: () => 0 });
});

/**
 * `mode` is a full Unix mode with the file type in it: 0o100644 is a plain file, 0o120777 a
 * symbolic link whose content is its target.
 */
type Entry = [name: string, content: string | Buffer, mode?: number];

async function zip(name: string, entries: Entry[]): Promise<string> {
  const file = new ZipFile();
  for (const [path, content, mode] of entries) file.addBuffer(Buffer.from(content), path, { mode: mode ?? 0o100644 });
  file.end();
  const archive = join(base, name);
  await pipeline(file.outputStream, createWriteStream(archive));
  return archive;
}

/** The writer refuses such names, so they are put into the finished archive. */
function rename(archive: string, from: string, to: string): string {
  // Latin-1 turns each byte into one character and back, so the binary parts survive. `from` and
  // `to` must be equally long, because the archive stores name lengths and offsets: `xx/evil` and
  // `../evil` are both 7 bytes. The name stands in the entry's header and in the central
  // directory, hence `replaceAll`.
  const bytes = readFileSync(archive).toString('latin1').replaceAll(from, to);
  writeFileSync(archive, bytes, 'latin1');
  return archive;
}

const instructions = readFileSync(join(COUNT, 'SKILL.md'));
/**
 * Asks for the temp folder at each call and so gets the redirected one, not `temp`.
 */
const leftInTemp = () => readdirSync(tmpdir());

test('a ZIP is only looked at until it is installed, and leaves nothing behind', async () => {
  // The skill lies two levels down: the search enters `outer` as the single folder, skips `.git`
  // for its dot and finds `count`.
  const archive = await zip('count.zip', [
    ['outer/count/SKILL.md', instructions],
    ['outer/count/scripts/count.py', 'print(1)'],
    ['outer/.git/config', 'x'],
  ]);
  const skill = await skills.inspect(archive);
  expect(skill).toMatchObject({ ok: true, kind: 'zip', name: 'word-count', origin: archive });
  expect(skills.list()).toEqual([]);
  expect(skills.install(skill)).toEqual({ ok: true, name: 'word-count', path: join(base, 'skills', 'word-count') });
  expect(readdirSync(join(base, 'skills', 'word-count')).sort()).toEqual(['.agent-vantle-source.json', 'SKILL.md', 'scripts']);
  expect(leftInTemp()).toEqual([]);
  expect(skills.list()).toMatchObject([{ source: 'user', enabled: true, origin: archive, installedAt: '1970-01-01T00:00:00.000Z' }]);
});

describe('an archive that is no sound skill changes nothing', () => {
  // Each row makes its archive in a function, because `base` is only set once `beforeEach` has
  // run.
  test.each<[string, () => Promise<string>, string]>([
    [
      'a path outside',
      async () =>
        rename(
          await zip('a.zip', [
            ['SKILL.md', instructions],
            ['xx/evil.md', 'x'],
          ]),
          'xx/evil',
          '../evil',
        ),
      'That zip could not be opened.',
    ],
    [
      'an absolute path',
      async () =>
        rename(
          await zip('a.zip', [
            ['SKILL.md', instructions],
            ['x/tmp/evil', 'x'],
          ]),
          'x/tmp',
          '//tmp',
        ),
      'That zip could not be opened.',
    ],
    [
      'a link',
      () =>
        zip('a.zip', [
          ['SKILL.md', instructions],
          ['passwords', '/etc/passwd', 0o120777],
        ]),
      'That zip could not be opened.',
    ],
    [
      'too many files',
      () =>
        zip(
          'a.zip',
          Array.from({ length: 5001 }, (_file, index): Entry => [`${index}`, '']),
        ),
      'That zip is too large for a skill: it holds more than 5000 files.',
    ],
    [
      'two skills',
      () =>
        zip('a.zip', [
          ['a/SKILL.md', instructions],
          ['b/SKILL.md', instructions],
        ]),
      'No SKILL.md found inside that zip.',
    ],
    [
      'a name that is no folder name',
      () => zip('a.zip', [['SKILL.md', '---\nname: ../up\ndescription: x\n---\n']]),
      'The SKILL.md in that zip has no valid name and description.',
    ],
    [
      'no archive',
      async () => {
        writeFileSync(join(base, 'a.zip'), 'text');
        return join(base, 'a.zip');
      },
      'That zip could not be opened.',
    ],
  ])('%s', async (_what, make, error) => {
    const archive = await make();
    const skill = await skills.inspect(archive);
    expect(skill).toEqual({ ok: false, error });
    // The refusal goes straight into `install`, which has to turn it down before it creates the
    // skills folder.
    expect(skills.install(skill)).toEqual({ ok: false, error: 'Nothing valid to install.' });
    expect(leftInTemp()).toEqual([]);
    expect(existsSync(join(base, 'skills'))).toBe(false);
  });
});

// The match ignores case, but the copy is always called `SKILL.md`; `private.txt` must stay
// behind.
test('a lone file is installed without its neighbours, whatever the letters of its name', async () => {
  mkdirSync(join(base, 'notes'));
  writeFileSync(join(base, 'notes', 'skill.md'), instructions);
  writeFileSync(join(base, 'notes', 'private.txt'), 'x');
  expect(skills.install(await skills.inspect(join(base, 'notes', 'skill.md')))).toMatchObject({ ok: true });
  expect(readdirSync(join(base, 'skills', 'word-count')).sort()).toEqual(['.agent-vantle-source.json', 'SKILL.md']);
});

test('an installed skill is replaced only when asked, and an update keeps it off and the earlier copy safe', async () => {
  const source = join(base, 'source');
  cpSync(COUNT, source, { recursive: true });
  // Inspects again at each call, so later changes to `source` are seen.
  const install = async (replace = false) => skills.install(await skills.inspect(source), { replace });
  await install();
  expect(await install()).toEqual({ ok: false, exists: true, error: 'A skill called "word-count" is already installed.' });
  skills.setEnabled('word-count', false);
  // A skill that is switched off lies in another folder but still counts as installed.
  expect(await install()).toMatchObject({ exists: true });

  writeFileSync(join(source, 'new.md'), 'new');
  writeFileSync(join(base, 'home', 'skills-disabled', 'word-count', 'mine.md'), 'my notes');
  // The update puts the new copy among the live ones, sets the parked one with `mine.md` aside and
  // switches the skill off again.
  expect(await skills.updateFromOrigin('word-count')).toMatchObject({ ok: true });
  const [row] = skills.list();
  expect(row).toMatchObject({ enabled: false, conflict: false });
  expect(readdirSync(row!.path)).toContain('new.md');
  const [kept] = readdirSync(join(base, 'home', 'skills-replaced'));
  expect(readdirSync(join(base, 'home', 'skills-replaced', kept!))).toContain('mine.md');

  // Also when the person has said yes to another one: nobody told them that it holds less.
  writeFileSync(join(row!.path, 'mine.sh'), 'my script');
  skills.setEnabled('word-count', true);
  const replaced = await install(true);
  expect(replaced.ok && readdirSync(replaced.kept!)).toContain('mine.sh');

  writeFileSync(join(source, 'SKILL.md'), '---\nname: other\ndescription: x\n---\n');
  expect(await skills.updateFromOrigin('word-count')).toEqual({ ok: false, error: 'The source now contains a different skill (other).' });
  // No `replace` is needed here, as nothing called `other` is installed yet; it sorts before
  // `word-count` in the list below.
  expect(await install()).toMatchObject({ ok: true, name: 'other' });
  expect(basename(skills.list()[0]!.path)).toBe('other');
});
