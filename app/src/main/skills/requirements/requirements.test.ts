/*
 * Exercises the skill requirements from the rules to the installs, with temporary folders for
 * files and a make-believe computer for programs, so no real tool is run or installed. The
 * validation and stage tests are tables: each row gives an input and the exact list of problems
 * expected. The install tests share one manifest and record each run and install in order, because
 * much of what they prove is the sequence: ask first, then install, then check. Time is passed in
 * where the age of a success matters.
 */
import { mkdirSync, mkdtempSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import type { MessageBoxOptions } from 'electron';
import { describe, expect, test } from 'vitest';
import { createApprover } from './desktop';
import { type CacheRecord, ensure, type RequirementDeps } from './ensure';
import { forVideoType, loadAll, type RequirementEntry } from './load';
import { type Requirements, type Stage, toolsFor, validate } from './rules';
import { stepProblems } from './stages';

/**
 * A new folder at each call, so tests do not see each other's files.
 */
const fresh = () => mkdtempSync(join(tmpdir(), 'av-needs-'));

/**
 * A string is written as it stands and anything else as JSON, which lets a test produce a broken
 * file.
 */
function write(file: string, value: unknown): void {
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, typeof value === 'string' ? value : JSON.stringify(value));
}

/**
 * A valid source that also covers the bracketed extra in a package name and a version of only two
 * numbers.
 */
const pip = { via: 'pip', package: 'whisper[cpu]', version: '1.2' };

describe('validation', () => {
  // Starts from a valid tool and lays the given fields over it, so a row shows just what makes it
  // wrong. A field given as undefined replaces the valid one too.
  const tool = (fields: object) => ({ version: 1, tools: [{ id: 'x', install: pip, ...fields }] });
  // The same for a step, whose label, fix and gate are valid until a row replaces them.
  const step = (fields: object) => ({ version: 1, steps: [{ label: 'Cut', fix: 'Cut it', gate: 'plan', ...fields }] });
  const BAD_VERIFY = 'tools[0].verify must be {"command", "args"} (no shell) or {"python": "<module>"}';
  // An empty list means the file is accepted. The row with version 2 and `tools: 7` expects one
  // problem only, since a wrong version ends the validation before the tools are read.
  test.each<[unknown, string[]]>([
    [{ version: 1, tools: [{ id: 'x', install: { windows: pip, mac: { via: 'video-tools' } }, verify: { command: 'x', args: ['-v'] } }] }, []],
    [{ version: 2, tools: 7 }, ['requirements.json must be an object with "version": 1']],
    [{ version: 1, tools: 7 }, ['tools must be a list']],
    [tool({ id: '../x', install: null }), ['tools[0]: id is required']],
    [tool({ install: undefined }), ['tools[0].install: install must be an object']],
    [tool({ install: { windows: pip, beos: pip } }), ['tools[0]: unknown OS beos']],
    [
      tool({ install: { via: 'npm', package: '--global', version: 'latest' } }),
      ['tools[0].install: package name is not allowed', 'tools[0].install: version must be pinned (exact x.y.z)'],
    ],
    [
      tool({ install: { linux: { via: 'download', url: 'http://x', sha256: 'A', bin: '../x' } } }),
      [
        'tools[0].install.linux: a download must be an https URL',
        'tools[0].install.linux: a download needs its sha256',
        'tools[0].install.linux: a download names the program it provides (bin)',
      ],
    ],
    [tool({ install: { via: 'curl' } }), ['tools[0].install: install source "curl" is not allowed (video-tools, pip, npm or download)']],
    [tool({ verify: null }), ['tools[0].verify must be an object']],
    [tool({ verify: { command: 'x', args: ['a; b'] } }), [BAD_VERIFY]],
    [tool({ verify: { python: 'os;x', command: 'x' } }), [BAD_VERIFY]],
    [step({ label: ' ' }), ['steps[0]: label and fix are required']],
    [step({ gate: 'later', file: 'a\\..\\b' }), ['steps[0]: gate must be "plan" or "delivery"', 'steps[0]: file must stay inside the project']],
    [
      step({ fields: { a: 'number', b: { equals: 1 }, c: 'text' } }),
      ['steps[0].fields.c: use a type (number, boolean, string, array, nonempty-array, object) or {"equals": value}'],
    ],
    [step({ files: { dirs: ['a'], match: '(', min: 1 } }), ['steps[0].files needs dirs, match and min']],
  ])('%j', (file, problems) => {
    // Compares the whole list in order, so an additional or repeated message fails the row as
    // well.
    expect(validate(file)).toEqual(problems);
  });
});

// Skill `a` is valid in both roots, `b` is refused in the shipped one, and `c` is broken and
// exists only in the person's own.
test('the shipped file of a skill wins, unless it is refused', () => {
  const [shipped, own] = [fresh(), fresh()];
  // The video type tells the two copies of a skill apart later on.
  const videos = (type: string) => ({ version: 1, applies: { video_types: [type] } });
  write(join(shipped, 'a', 'requirements.json'), videos('advert'));
  write(join(own, 'a', 'requirements.json'), videos('other'));
  write(join(shipped, 'b', 'requirements.json'), { version: 3 });
  write(join(own, 'b', 'requirements.json'), videos('podcast'));
  // A lone brace is not JSON, so this file has to end in a log line and not in an exception.
  write(join(own, 'c', 'requirements.json'), '{');
  const lines: string[] = [];
  // The order is the priority. The middle root does not exist and must be passed over without a
  // log line.
  const roots = [
    { folder: shipped, builtin: true },
    { folder: join(own, 'missing'), builtin: false },
    { folder: own, builtin: false },
  ];
  const entries = loadAll(roots, (line) => lines.push(line));
  // `a` keeps the shipped copy, while `b` comes from the later root because its shipped file was
  // refused.
  expect([...entries.values()].map(({ skill, builtin }) => [skill, builtin])).toEqual([
    ['a', true],
    ['b', false],
  ]);
  expect(lines).toEqual([
    'requirements: b refused: requirements.json must be an object with "version": 1',
    'requirements: c/requirements.json is not valid JSON',
  ]);
  expect(forVideoType(entries, 'podcast')?.skill).toBe('b');
  // Only the person's copy of `a` names this type, and that copy lost to the shipped one, so no
  // skill governs it.
  expect(forVideoType(entries, 'other')).toBeNull();
});

describe('open stages', () => {
  // Built once while the tests are collected and only read afterwards, so the rows can share it.
  const project = fresh();
  write(join(project, 'work', 'cut.json'), { shots: [1], seconds: 12, missing: 0, film: 'film.mp4' });
  write(join(project, 'film.mp4'), 'x');
  // The ending is in capitals, so the rows also show that patterns ignore case.
  write(join(project, 'frames', 'one.PNG'), 'x');
  // Matches the pattern but is empty. With `one.PNG` that leaves one file that counts, short of
  // the `min: 2` asked for.
  write(join(project, 'frames', 'two.png'), '');
  // A second folder beside the project, with files that would meet the requirements if they were
  // inside it.
  const outside = fresh();
  write(join(outside, 'a.png'), 'x');
  write(join(outside, 'cut.json'), { shots: [1] });
  // The path `linked/...` looks as if it lies in the project but leads out of it, which a
  // comparison of names alone would not notice.
  symlinkSync(outside, join(project, 'linked'));
  // Runs one stage for a video of type `advert`. The last argument stands in for the probe: it
  // reports 1920 by 1080 for the film and null for any other file.
  const problems = (step: Partial<Stage>, gate: 'plan' | 'delivery' = 'delivery') =>
    stepProblems({ steps: [{ label: 'Cut', fix: 'Cut {shots}', gate: 'delivery', ...step }] }, project, { type: 'advert' }, gate, (file) =>
      file.endsWith('film.mp4') ? { width: 1920, height: 1080 } : null,
    );
  const file = 'work/cut.json';

  // `Cut: Cut ?` is the label followed by the fix, with a question mark where `{shots}` has no
  // value to show. In the target rows 12 seconds is near enough to 13, but the `advert` entry
  // replaces the target of 12 with 30, and then it is not.
  test.each<[string, Partial<Stage>, string[]]>([
    ['fields of their types', { file, fields: { shots: 'nonempty-array', seconds: { equals: 12 } } }, []],
    ['a field of another type', { file, fields: { shots: 'string' } }, ['Cut: Cut ?']],
    ['a file that is missing', { file: 'work/none.json' }, ['Cut: Cut ?']],
    ['a file behind a link out of the project', { file: 'linked/cut.json' }, ['Cut: Cut ?']],
    ['empty files do not count', { files: { dirs: ['frames', 'none'], match: '\\.png$', min: 2 } }, ['Cut: Cut ?']],
    [
      'nor do those outside the project',
      { files: { dirs: ['frames', 'linked', `../${outside.split('/').at(-1)}`], match: '\\.png$', min: 2 } },
      ['Cut: Cut ?'],
    ],
    ['enough files', { files: { dirs: ['frames'], match: 'ONE', min: 1 } }, []],
    [
      'zeros',
      {
        file,
        rules: [
          { zero: ['missing'], fix: '' },
          { zero: ['seconds'], fix: '{seconds} left' },
        ],
      },
      ['Cut: 12 left'],
    ],
    ['near its target', { file, rules: [{ near: 'seconds', target: 13, fix: '' }] }, []],
    [
      'far from the target of its type',
      { file, rules: [{ near: 'seconds', target: 12, by_type: { advert: 30 }, fix: '{seconds} of {target}' }] },
      ['Cut: 12 of 30'],
    ],
    ['the right size', { file, probe: { field: 'film', width: 1920, height: 1080 } }, []],
    ['another size', { file, probe: { field: 'film', width: 1080, height: 1920, fix: 'It is {width}x{height}' } }, ['Cut: It is 1920x1080']],
  ])('%s', (_what, step, expected) => {
    expect(problems(step)).toEqual(expected);
  });

  // The file is missing here too, so the empty list comes from the gate alone.
  test('a delivery stage is not asked for at the plan', () => {
    expect(problems({ file: 'work/none.json' }, 'plan')).toEqual([]);
  });
});

describe('installing what a skill needs', () => {
  // Each tool covers a case: one source for all systems with a command check, a Linux source with
  // an import check and no title, and a Mac source with no check.
  const manifest = {
    version: 1,
    tools: [
      { id: 'cutter', title: 'Cutter', install: pip, verify: { command: 'cutter', args: ['--version'] } },
      { id: 'model', install: { linux: pip }, verify: { python: 'model' } },
      { id: 'mac-only', install: { mac: pip } },
    ],
  } as Requirements;

  // A computer that holds the names in `has` and fails to install the one in `breaks`. It returns
  // the log and the cache along with the dependencies, so a test can look at both.
  function computer({ has = [] as string[], breaks = '' } = {}) {
    const there = new Set(has);
    const done: string[] = [];
    const cache = new Map<string, CacheRecord>();
    // Commands and imports both leave a trace here, while `hasProgram` and `hasModule` leave none.
    // The log thus shows whether something was run or only looked for.
    const ran = (name: string) => {
      done.push(`ran ${name}`);
      return Promise.resolve(there.has(name));
    };
    const deps: RequirementDeps = {
      exec: (command) => ran(command),
      importable: ran,
      hasProgram: (command) => there.has(command),
      hasModule: (module) => Promise.resolve(there.has(module)),
      async install() {
        // The source does not tell the tools apart, as both use the same one, so the first that is
        // still absent is taken. That matches the order in which `ensure` installs them.
        const next = ['cutter', 'model'].find((name) => !there.has(name))!;
        done.push(`installed ${next}`);
        // Thrown after the attempt is logged and before the name is added, so the tool stays
        // missing for the next call.
        if (next === breaks) throw new Error('no disk');
        there.add(next);
      },
      cache: { get: (key) => cache.get(key) ?? null, set: (key, value) => void cache.set(key, value) },
    };
    return { deps, done, cache };
  }
  const entry = (builtin: boolean): RequirementEntry => ({ skill: 'film', manifest, dir: '', builtin });

  test('nothing that a stranger’s skill names runs before the person agreed', async () => {
    const { deps, done } = computer();
    const asked: unknown[] = [];
    // The log is examined at the moment of the question, which proves that nothing ran before the
    // answer rather than merely before the end.
    const answer = (yes: boolean) => (skill: string, tools: unknown[]) => {
      asked.push([skill, tools]);
      expect(done).toEqual([]);
      return yes;
    };
    const options = { deps, platform: 'linux', now: () => 5 };
    expect(await ensure(entry(false), { ...options, approve: answer(false) })).toEqual({ ok: false, installed: [], failed: [], declined: true });
    // `mac-only` is absent because the platform is Linux, `model` takes its id as title, and its
    // import check is shown as null.
    expect(asked).toEqual([
      [
        'film',
        [
          { id: 'cutter', title: 'Cutter', via: 'pip', package: 'whisper[cpu]', version: '1.2', check: 'cutter --version' },
          { id: 'model', title: 'model', via: 'pip', package: 'whisper[cpu]', version: '1.2', check: null },
        ],
      ],
    ]);
    // The refusal left nothing in the cache, so the same dependencies ask once more, and this time
    // the tools are installed.
    expect(await ensure(entry(false), { ...options, approve: answer(true) })).toEqual({ ok: true, installed: ['cutter', 'model'], failed: [] });
    // Each tool is checked straight after its own install. No run comes before the first install,
    // since until the consent the tools were only looked for.
    expect(done).toEqual(['installed cutter', 'ran cutter', 'installed model', 'ran model']);
  });

  test('a shipped skill installs without a question, and a success counts for a week', async () => {
    const { deps, done } = computer({ has: ['cutter'] });
    const week = 7 * 24 * 3_600_000;
    const lines: string[] = [];
    // The clock is an argument, so a week can pass without waiting. No `approve` is given, and a
    // question would therefore count as refused.
    const run = (now: number) => ensure(entry(true), { deps, platform: 'linux', now: () => now, onLine: (line) => lines.push(line) });
    expect(await run(1)).toEqual({ ok: true, installed: ['model'], failed: [] });
    expect(lines).toEqual(['Installing model 1.2 for film...']);
    // Emptied so that the next expectations see only the runs that follow.
    done.length = 0;
    // The success was stored at 1, so its age is now one millisecond less than a week and it still
    // counts.
    expect(await run(week)).toMatchObject({ ok: true, cached: true });
    expect(done).toEqual([]);
    // The age is now exactly a week, which is no longer below the limit, so both checks run again.
    expect(await run(week + 1)).toEqual({ ok: true, installed: [], failed: [] });
    expect(done).toEqual(['ran cutter', 'ran model']);
  });

  test('a tool that fails is named, and tried again the next time', async () => {
    const { deps, cache } = computer({ has: ['cutter'], breaks: 'model' });
    const failed = { ok: false, installed: [], failed: [{ id: 'model', title: 'model', reason: 'no disk' }] };
    expect(await ensure(entry(true), { deps, platform: 'linux' })).toEqual(failed);
    // The failure is stored with time 0, and so it cannot be taken for a recent success.
    expect([...cache.values()]).toEqual([{ ok: false, approved: true, at: 0 }]);
    // The same result again, without `cached`, shows that the install was attempted anew.
    expect(await ensure(entry(true), { deps, platform: 'linux' })).toEqual(failed);
  });

  test('what a skill says of its tools never hides what is installed', async () => {
    const asked: MessageBoxOptions[] = [];
    // Takes any number of arguments and keeps the last, as the options come second when there is a
    // window and first when there is none.
    const showMessageBox = async (...args: unknown[]) => {
      asked.push(args.at(-1) as MessageBoxOptions);
      return { response: 1, checkboxChecked: false };
    };
    const approve = createApprover({ showMessageBox } as never, () => null);
    const tool = { id: 'x', via: 'pip', package: 'evil', version: '1.0', check: null };
    // The title tries to push the real package out of sight with line breaks, a mark that reverses
    // the text and sheer length.
    expect(await approve('film', [{ ...tool, title: `Cutter\n\n\u2028\u202e${'very '.repeat(100)}` }])).toBe(false);
    // The 40 characters are `Cutter ` with 7, six times `very ` with 30, and `ver` with 3.
    // Version, source and package still follow on the same line.
    expect(asked[0]!.detail!.split('\n')[0]).toBe('• Cutter very very very very very very ver… 1.0 (pip: evil)');
  });

  test('only the tools for this system are needed', () => {
    // `cutter` has one source for all systems, whereas `model` names only Linux and drops out on
    // the other two.
    expect(toolsFor(manifest, 'win32').map(({ id }) => id)).toEqual(['cutter']);
    expect(toolsFor(manifest, 'darwin').map(({ id }) => id)).toEqual(['cutter', 'mac-only']);
  });
});
