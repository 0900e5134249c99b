/*
 * Runs the skills folder on real temporary folders and checks what is left on the disk, in the
 * reports and in the log lines. Each test starts with an empty shipped folder and an empty root;
 * put() fills them, open() makes a new instance as a fresh start would, and sync() brings the root
 * up to date with what ships. Those instances share nothing but the disk, so a repeated sync()
 * also tests what the one before it recorded. Disk changes go through a replaceable set, which
 * lets a test cut work off at a chosen step or make a single rename fail.
 */
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, symlinkSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { withLinks } from '@agent-vantle/system/testing';
import { beforeEach, describe, expect, test } from 'vitest';
import { type Changes, changes, contentDigest } from './disk';
import { createSkillsFolder } from './folder';
import { stagingName } from './names';

let base: string;
let shipped: string;
let root: string;
let home: string;

beforeEach(() => {
  base = mkdtempSync(join(tmpdir(), 'av-skills-'));
  // The root lies one level down, in agents, because staging and unreadable entries are kept
  // beside it and have to land inside this test's base. The home folder is only named here and not
  // made.
  [shipped, root, home] = ['shipped', 'agents/skills', 'home'].map((name) => join(base, name)) as [string, string, string];
  mkdirSync(shipped, { recursive: true });
  mkdirSync(root, { recursive: true });
});

function write(file: string, text: string): void {
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, text);
}

const skillText = (name: string, body = 'Do it well.') => `---\nname: ${name}\ndescription: Helps with ${name}\n---\n\n${body}\n`;

function put(folder: string, name: string, body?: string): void {
  write(join(folder, name, 'SKILL.md'), skillText(name, body));
  write(join(folder, name, 'scripts', 'run.py'), 'print(1)\n');
}

/**
 * Replaced changes are laid over the real ones, so a test names just the operation it wants to
 * fail. The empty pause keeps waiting out of the tests.
 */
const open = (replaced: Partial<Changes> = {}) => createSkillsFolder({ home, skillsHome: root, changes: { ...changes, ...replaced }, pause: () => {} });
const body = (folder: string, name: string) => readFileSync(join(folder, name, 'SKILL.md'), 'utf8');
/**
 * The platform is fixed to linux unless a test says otherwise, so the result does not depend on
 * the machine that runs it.
 */
const sync = (lines: string[] = [], platform = 'linux') => open().sync(shipped, (line) => lines.push(line), { platform });

/** Every file below a folder with its contents. */
function contents(folder: string, prefix = ''): Record<string, string> {
  // A missing folder counts as empty, so a place that was never made can be compared too. Links
  // are noted as such and not followed.
  const entries = existsSync(folder) ? readdirSync(folder, { withFileTypes: true }) : [];
  return Object.assign(
    {},
    ...entries.map((entry) =>
      entry.isDirectory()
        ? contents(join(folder, entry.name), `${prefix}${entry.name}/`)
        : { [prefix + entry.name]: entry.isFile() ? readFileSync(join(folder, entry.name), 'utf8') : 'link' },
    ),
  );
}

describe('keeping up with what ships', () => {
  test('an empty folder fills, an untouched skill follows, an edited one stays, a retired one goes', () => {
    for (const name of ['calm', 'edited', 'same-size', 'retired', 'kept-though-retired']) put(shipped, name, 'version 1');
    const lines: string[] = [];
    expect(sync(lines).installed).toHaveLength(5);
    expect(lines).toEqual(['Installed skills: calm, edited, kept-though-retired, retired, same-size']);
    // Nothing changed in between, so a second run has to report nothing.
    expect(sync()).toMatchObject({ installed: [], updated: [], kept: [], skipped: [] });

    write(join(root, 'edited', 'SKILL.md'), skillText('edited', 'version 1, and mine'));
    // Has as many characters as "version 1", so every file keeps its size and only the contents
    // show the edit.
    write(join(root, 'same-size', 'SKILL.md'), skillText('same-size', 'VERSION 1'));
    write(join(root, 'kept-though-retired', 'notes.md'), 'mine');
    // Generated files are passed over when folders are compared, so calm still counts as untouched
    // and follows the new version.
    write(join(root, 'calm', 'scripts', '__pycache__', 'run.pyc'), 'left by a run');
    for (const name of ['retired', 'kept-though-retired']) rmSync(join(shipped, name), { recursive: true });
    // The new text is longer than "version 1", so the shipped copies differ in size as well as in
    // contents.
    for (const name of ['calm', 'edited', 'same-size']) put(shipped, name, 'version 2.0');

    const report = sync();
    expect(report).toMatchObject({ updated: ['calm'], removed: ['retired'], installed: [] });
    expect(report.kept.sort()).toEqual(['edited', 'kept-though-retired', 'same-size']);
    expect(body(root, 'calm')).toContain('version 2.0');
    expect(body(root, 'edited')).toContain('and mine');
    expect(body(root, 'same-size')).toContain('VERSION 1');
    expect(readdirSync(root).sort()).toEqual(['calm', 'edited', 'kept-though-retired', 'same-size']);
  });

  test("a person's own skill of a shipped name, and what only looks like a staging copy, stay as they are", () => {
    put(shipped, 'report', 'shipped');
    put(root, 'report', 'my own');
    put(root, 'report.new-style', 'my own too');
    // Two and a half hours back, so that it is not a recent date that spares these folders from
    // being cleared away as leftovers.
    const old = new Date(Date.now() - 9e6);
    for (const folder of ['report', 'report.new-style']) utimesSync(join(root, folder), old, old);
    const before = contents(root);
    expect(sync().skipped).toEqual(['report']);
    expect(contents(root)).toEqual(before);
    // The name also ships, but this copy is the person's, so the refusal for bundled skills does
    // not apply.
    expect(open().remove('report')).toMatchObject({ ok: true });
  });

  test('a damaged list of skills is set aside and makes every copy count as the person’s', () => {
    put(shipped, 'calm', 'version 1');
    sync();
    // Cut off in the middle, so it can't be parsed. Without its entries nothing shows that calm
    // was installed from the shipped folder, and it is skipped instead of updated.
    writeFileSync(join(home, 'skills.json'), '{"calm": ');
    put(shipped, 'calm', 'version 2.0');
    expect(sync().skipped).toEqual(['calm']);
    expect(body(root, 'calm')).toContain('version 1');
    expect(readdirSync(home).some((name) => name.startsWith('skills.json.damaged-'))).toBe(true);
  });

  test('skills for another system or kind of project wait outside until they are of use', () => {
    put(shipped, 'expo-router');
    put(shipped, 'color-grading');
    expect(sync([], 'darwin').installed).toEqual(['color-grading']);
    const lines: string[] = [];
    // The same disk is now read as linux: color-grading, installed a moment ago, has to leave the
    // root, which ends up empty.
    expect(sync(lines)).toMatchObject({ gated: ['color-grading', 'expo-router'], installed: [] });
    expect(lines).toEqual(['Skills this machine cannot use, kept out of the way: color-grading, expo-router']);
    expect(readdirSync(root)).toEqual([]);

    write(join(base, 'project', 'package.json'), '{"dependencies":{"expo":"53"}}');
    // Recent projects are found through this index; the expo dependency in the package.json there
    // is what makes expo-router useful.
    write(join(home, 'engine', 'session-index.json'), JSON.stringify({ recentFolders: [{ path: join(base, 'project') }] }));
    // color-grading is back in the root as well, but it only returns from where it waited, so it
    // is not reported as installed.
    expect(sync([], 'darwin').installed).toEqual(['expo-router']);
    expect(readdirSync(root).sort()).toEqual(['color-grading', 'expo-router']);
  });
});

describe('stopped in the middle', () => {
  // A class of its own, so that atEachStep can tell the planned stop from a real failure, which it
  // throws on.
  class Killed extends Error {}

  /** Lets `steps` changes happen; the next one happens half, and nothing after it. */
  function dying(steps: number): { changes: Changes; died: () => boolean } {
    let left = steps;
    const step =
      <A extends unknown[]>(change: (...args: A) => void, half?: (...args: A) => void) =>
      (...args: A) => {
        left -= 1;
        if (left >= 0) return change(...args);
        // With steps = 2 the first two changes run in full, the third brings left to -1 and is
        // done by half, and any later one only throws. So code that catches the error can't tidy
        // up either, just as after a real kill.
        if (left === -1) half?.(...args);
        throw new Killed('killed');
      };
    return {
      // Asks the counter and not the error, as the code under test may have swallowed what was
      // thrown.
      died: () => left < 0,
      changes: {
        makeFolder: step(changes.makeFolder),
        copy: step(changes.copy, (_from, to) => write(join(to, 'SKILL.md'), 'half')),
        rename: step(changes.rename),
        remove: step(changes.remove, (path) => rmSync(join(path, 'SKILL.md'), { force: true })),
        write: step(changes.write),
      },
    };
  }

  // Sets the times to 1000 seconds after the epoch, far older than any limit for leftovers.
  const later = (folder: string) => {
    if (!existsSync(folder)) return;
    for (const name of readdirSync(folder)) utimesSync(join(folder, name), 1000, 1000);
  };

  /** Runs `work` again and again, killed one step later each time, with a fresh start and a look at the result after each. */
  function atEachStep(prepare: () => void, work: (skills: ReturnType<typeof open>) => unknown, check: (step: number) => void): void {
    // Has no upper bound: it ends with the first run that gets through all its changes without
    // being stopped.
    for (let step = 0; ; step += 1) {
      // Only these three are cleared and not the whole base, so what a test puts directly into
      // base lasts through all the steps.
      for (const folder of [shipped, join(base, 'agents'), home]) rmSync(folder, { recursive: true, force: true });
      for (const folder of [shipped, root]) mkdirSync(folder, { recursive: true });
      prepare();
      const death = dying(step);
      try {
        work(open(death.changes));
      } catch (error) {
        if (!(error instanceof Killed)) throw error;
      }
      // Long enough for everything left behind to count as stale.
      for (const folder of [join(base, 'agents', '.skills-staging'), join(home, 'skills-disabled')]) later(folder);
      // The next start, with the real changes: whatever was left half done has to be put right
      // here before the check.
      sync();
      check(step);
      if (!death.died()) {
        // The last step equals the number of changes the work made. Fewer than four would mean
        // that it hardly went through the replaced changes and the test proved little.
        expect(step).toBeGreaterThan(3);
        return;
      }
    }
  }

  test('a sync loses nothing of the person’s, and the next one finishes it', { timeout: 180_000 }, () => {
    // Three things a sync must not touch: a skill of the person's own, one whose name starts to
    // ship later, and a loose file that is no skill.
    const mine = { 'own/SKILL.md': skillText('own', 'mine'), 'clash/SKILL.md': skillText('clash', 'mine as well'), 'loose notes.txt': 'mine' };
    atEachStep(
      () => {
        for (const name of ['updated', 'edited', 'retired', 'color-grading']) put(shipped, name, 'version 1');
        // Prepared as darwin so that color-grading gets installed; the interrupted run is linux
        // and has to take it out again.
        open().sync(shipped, undefined, { platform: 'darwin' });
        for (const [file, text] of Object.entries(mine)) write(join(root, file), text);
        write(join(root, 'edited', 'SKILL.md'), skillText('edited', 'mine too'));
        rmSync(join(shipped, 'retired'), { recursive: true });
        // One run now has an install, an update, a removal, an edited copy and a name clash to
        // deal with, so the stops fall into each kind of work.
        for (const name of ['fresh', 'updated', 'edited', 'clash']) put(shipped, name, 'version 2.0');
      },
      (skills) => skills.sync(shipped, undefined, { platform: 'linux' }),
      (step) => {
        const after = contents(root);
        expect(after, `step ${step}`).toMatchObject({ ...mine, 'edited/SKILL.md': skillText('edited', 'mine too') });
        // The full list also shows that no staging copy, retired skill or color-grading stayed
        // behind in the root.
        expect(readdirSync(root).sort(), `step ${step}`).toEqual(['clash', 'edited', 'fresh', 'loose notes.txt', 'own', 'updated']);
        for (const name of ['fresh', 'updated']) expect(contentDigest(join(root, name)), `step ${step}`).toBe(contentDigest(join(shipped, name)));
        // Both still count as shipped: the next version reaches them.
        for (const name of ['fresh', 'updated']) put(shipped, name, 'version 3.00');
        // Had the stop lost the record of either one, it would count as the person's and be
        // skipped here.
        expect(sync().updated.sort(), `step ${step}`).toEqual(['fresh', 'updated']);
      },
    );
  });

  test('switching a skill off and on leaves one whole copy of it', () => {
    for (const on of [false, true]) {
      atEachStep(
        () => {
          put(shipped, 'shipped', 'version 1');
          put(root, 'own', 'mine');
          sync();
          // Switched off by separate instances with the real changes, so only switching on is
          // counted and interrupted.
          if (on) for (const name of ['own', 'shipped']) open().setEnabled(name, false);
        },
        (skills) => {
          for (const name of ['own', 'shipped']) skills.setEnabled(name, on);
        },
        (step) => {
          const rows = open().list();
          // A copy in both places would show as a conflict, and a lost one would be missing.
          // Whether the skill is on is not checked, as that depends on where the work stopped.
          expect(
            rows.map(({ name, conflict }) => ({ name, conflict })),
            `step ${step}`,
          ).toEqual([
            { name: 'own', conflict: false },
            { name: 'shipped', conflict: false },
          ]);
          expect(body(dirname(rows[0]!.path), 'own')).toContain('mine');
        },
      );
    }
  });

  test('replacing a skill leaves the old one or the new one, and what the person wrote', async () => {
    put(base, 'own', 'the next version');
    // Inspected once and handed to each run; its source lies directly in base, which the steps do
    // not clear.
    const inspected = await open().inspect(join(base, 'own'));
    atEachStep(
      () => {
        put(root, 'own', 'mine');
        // The next version has no such file, so it shows what became of the person's folder.
        write(join(root, 'own', 'scripts', 'mine.sh'), 'mine');
      },
      (skills) => skills.install(inspected, { replace: true }),
      (step) => {
        expect(body(root, 'own'), `step ${step}`).toMatch(/mine|the next version/);
        const all = { ...contents(root), ...contents(join(home, 'skills-replaced')) };
        // Exactly one, in the root or among the replaced skills: none would be a loss, and two
        // would mean that the old copy was kept twice.
        expect(
          Object.keys(all).filter((file) => file.endsWith('mine.sh')),
          `step ${step}`,
        ).toHaveLength(1);
      },
    );
    expect(body(root, 'own')).toContain('the next version');
  });
});

describe('entries that can’t be opened', () => {
  // A function, because base gets its value only when a test begins.
  const drive = () => join(base, 'drive');

  withLinks('a link to a drive that is away moves out of the way, and back when the drive returns', () => {
    // The target does not exist yet. The link still takes up its name but can't be resolved, so it
    // counts as unreadable.
    symlinkSync(drive(), join(root, 'linked'));
    put(shipped, 'calm');
    const lines: string[] = [];
    expect(sync(lines)).toMatchObject({ installed: ['calm'], blocked: [] });
    expect(lines[0]).toContain(join(base, 'agents', 'skills-unreadable'));
    expect(readdirSync(root)).toEqual(['calm']);

    // With the target there the link can be opened, and the next sync moves it back under its old
    // name.
    put(base, 'drive');
    sync();
    expect(readdirSync(root).sort()).toEqual(['calm', 'linked']);
  });

  withLinks('one that won’t move makes a clean copy stand in, and nothing made meanwhile is lost', async () => {
    put(shipped, 'calm', 'version 1');
    sync();
    put(root, 'own', 'mine');
    put(root, 'gone', 'mine');
    symlinkSync(drive(), join(root, 'stuck'));
    const locked: Partial<Changes> = {
      rename(from, to) {
        // Only moving this one entry fails. It therefore can't be put aside and stays blocked,
        // which brings in the clean copy.
        if (from === join(root, 'stuck')) throw Object.assign(new Error('locked'), { code: 'EPERM' });
        changes.rename(from, to);
      },
    };
    const skills = open(locked);
    const lines: string[] = [];
    put(shipped, 'calm', 'version 2.0');
    // The update goes into the clean copy; the root still holds version 1 of calm.
    expect(skills.sync(shipped, (line) => lines.push(line))).toMatchObject({ blocked: ['stuck'], updated: ['calm'] });
    expect(lines[0]).toMatch(/holds 1 entry Windows will not let this app open or delete \(stuck\)/);
    expect(skills.home()).toBe(join(home, 'agents-home', 'skills'));
    expect(readdirSync(skills.home()).sort()).toEqual(['calm', 'gone', 'own']);

    put(base, 'added', 'new');
    expect(skills.install(await skills.inspect(join(base, 'added')))).toMatchObject({ ok: true });
    write(join(skills.home(), 'own', 'SKILL.md'), skillText('own', 'mine, improved'));
    // The skill also exists in the root, so it would reappear there later if the removal reached
    // the clean copy alone.
    expect(skills.remove('gone')).toMatchObject({ ok: true });

    // The link still can't be moved, but now it can be opened, and that is enough for the root to
    // be used again.
    put(base, 'drive');
    // calm is updated a second time, now in the root. The skill that was added and the later
    // version of own come over from the clean copy.
    expect(skills.sync(shipped)).toMatchObject({ blocked: [], updated: ['calm'], kept: [] });
    expect(skills.home()).toBe(root);
    expect(readdirSync(root).sort()).toEqual(['added', 'calm', 'own', 'stuck']);
    expect(body(root, 'own')).toContain('improved');
  });
});

describe('switching off, on and away', () => {
  test('a skill that is off stays off, and gives way to nothing', () => {
    put(shipped, 'calm');
    sync();
    expect(open().setEnabled('calm', false)).toEqual({ ok: true });
    // Neither installed nor skipped: the sync knows the copy that is off and puts no second one
    // into the root.
    expect(sync()).toMatchObject({ installed: [], skipped: [] });
    expect(open().list()).toMatchObject([{ name: 'calm', enabled: false, source: 'bundled' }]);

    // Now there are two of that name, the shipped one that is off and the person's in the root.
    // The list shows one row for the live one and marks the conflict.
    put(root, 'calm', 'mine');
    expect(open().list()).toMatchObject([{ name: 'calm', enabled: true, conflict: true }]);
    expect(open().setEnabled('calm', true)).toEqual({
      ok: false,
      error: 'Another skill called "calm" is already in the skills folder. Remove that one first.',
    });
    // The place for skills that are off is taken, so the shipped copy there moves to the replaced
    // ones and makes room for the person's.
    expect(open().setEnabled('calm', false)).toEqual({ ok: true });
    expect(body(join(home, 'skills-disabled'), 'calm')).toContain('mine');
    expect(readdirSync(join(home, 'skills-replaced'))).toHaveLength(1);
  });

  test("one of the person's own that is removed can still be found", () => {
    put(root, 'letters', 'mine');
    expect(open().remove('letters')).toMatchObject({ ok: true });
    expect(open().list()).toEqual([]);
    // The name of the kept folder is read from the disk, as the test does not settle how it is
    // formed.
    const [kept] = readdirSync(join(home, 'skills-replaced'));
    expect(body(join(home, 'skills-replaced'), kept!)).toContain('mine');
  });

  // Covers a path that leads out of the folder, a bundled skill, an unknown name and a name
  // reserved for staging copies. Each must be refused with its own words and leave the root as it
  // was.
  test.each([
    ['../calm', 'Invalid skill name.'],
    ['calm', 'Bundled skills cannot be removed; disable it instead.'],
    ['nothing', 'No such skill.'],
    [stagingName('calm', 'old'), 'Invalid skill name.'],
  ])('removing %s is refused', (name, error) => {
    put(shipped, 'calm');
    sync();
    expect(open().remove(name)).toEqual({ ok: false, error });
    expect(readdirSync(root)).toEqual(['calm']);
  });
});
