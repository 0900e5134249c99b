import { execFileSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import {
  appendFileSync,
  chmodSync,
  chownSync,
  closeSync,
  constants,
  cpSync,
  existsSync,
  linkSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  openSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  realpathSync,
  renameSync,
  rmSync,
  symlinkSync,
  truncateSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, dirname, join } from 'node:path';
import { GIT_HEAVY, isPosix, onPosix, withLinks } from '@agent-vantle/system/testing';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import type { Leave, Snapshots, Step, StepOptions } from '../tool';
import { type Contents, createContents } from './contents';
import { createSnapshots } from './index';
import { type Look, lookAt } from './look';
import { ownChanges } from './own-changes';
import { Outdated, putBack } from './put-back';
import { type Batch, createRecord } from './record';

const broken = vi.hoisted(() => ({ after: Number.POSITIVE_INFINITY, code: '' }));
vi.mock('./carry', async (load) => {
  const real = await load<typeof import('./carry')>();
  return {
    ...real,
    carry(from: string, to: string) {
      if (broken.after-- === 0) throw Object.assign(new Error('The disk broke.'), { code: broken.code });
      return real.carry(from, to);
    },
  };
});

/** Whether the disk takes "Report" and "report" for the same, as most do outside Linux. */
const foldsNames = (() => {
  const made = mkdtempSync(join(tmpdir(), 'av-case-'));
  const isFound = existsSync(join(tmpdir(), basename(made).toUpperCase()));
  rmSync(made, { recursive: true });
  return isFound;
})();

let base: string;
let folder: string;
let snapshots: Snapshots;

const at = (file: string) => join(folder, file);
const put = (file: string, text: string | Buffer) => {
  mkdirSync(dirname(at(file)), { recursive: true });
  writeFileSync(at(file), text);
};
const text = (file: string) => readFileSync(at(file), 'utf8');
const large = (file: string) => {
  put(file, file);
  truncateSync(at(file), 21 * 1024 * 1024);
};
/** Disks tell apart what is at least this old. */
const age = () => new Promise((done) => setTimeout(done, 30));

async function step(work: () => unknown, options: Partial<StepOptions> = {}): Promise<Step & { files: string[] }> {
  const { directory, from, end } = await snapshots.begin([folder], { chat: 'a', home: folder, ...options });
  await work();
  return { directory, from, ...(await end()) };
}

/** Copies are made behind the steps. */
const copied = (done: Step, chat = 'a') => snapshots.preview(chat, [done]);

async function back(steps: readonly Step[], leave?: Leave, chat = 'a') {
  const done = await snapshots.takeBack(chat, steps, leave);
  await done.finish();
  return done;
}

/** All that people may notice of a folder. */
function tree(): string[] {
  return readdirSync(folder, { recursive: true, encoding: 'utf8' })
    .sort()
    .map((file) => {
      const found = lstatSync(at(file));
      const content = found.isSymbolicLink()
        ? readlinkSync(at(file))
        : found.isFile() && found.size < 1e6
          ? `${readFileSync(at(file), 'latin1')} ${Math.floor(found.mtimeMs)}`
          : '';
      return `${file} ${found.mode.toString(8)} ${found.isFile() ? found.size : ''} ${content}`;
    });
}

beforeEach(() => {
  base = realpathSync(mkdtempSync(join(tmpdir(), 'av-snapshots-')));
  folder = join(base, 'project');
  mkdirSync(folder);
  snapshots = createSnapshots({ dataRoot: join(base, 'data') });
  Object.assign(broken, { after: Number.POSITIVE_INFINITY, code: '' });
});
afterEach(() => rmSync(base, { recursive: true, force: true }));

describe('an undo', () => {
  const move = (from: string, to: string) => renameSync(at(from), at(to));
  const drop = (file: string) => rmSync(at(file), { recursive: true });
  function fill() {
    for (const file of ['a.txt', 'b.txt', 'docs/deep/c.txt', '.cache/x', 'ignored.log']) put(file, file);
    put('windows.txt', 'one\r\ntwo\r\n');
    put('picture.bin', Buffer.from([0, 255, 13, 10, 1]));
    put('.gitignore', '*.log\n');
    large('film.mov');
    mkdirSync(at('empty'));
    for (const file of ['a.txt', 'docs/deep/c.txt']) utimesSync(at(file), 1.5e9, 1.5e9 + 0.123457);
    if (isPosix) {
      symlinkSync('a.txt', at('link'));
      linkSync(at('b.txt'), at('same'));
      chmodSync(at('docs/deep'), 0o700);
      chmodSync(at('b.txt'), 0o444);
    }
  }

  it.each<[string, () => void]>([
    ['changes', () => ['a.txt', 'windows.txt', 'ignored.log'].map((file) => appendFileSync(at(file), 'more'))],
    ['removals', () => readdirSync(folder).map(drop)],
    ['moves', () => [mkdirSync(at('all')), ...['docs', 'film.mov', 'a.txt'].map((file) => move(file, `all/${file}`)), move('.cache', 'backup')]],
    ['a move and a change', () => [move('a.txt', 'z.txt'), appendFileSync(at('z.txt'), 'more')]],
    ['swapped names', () => [move('film.mov', 'x'), move('picture.bin', 'film.mov'), move('x', 'picture.bin')]],
    ['new files and folders', () => [put('new/deep/file', 'x'), mkdirSync(at('bare')), put('node_modules/x/y.js', 'x'), large('new.mov')]],
    ['files and folders in each other’s place', () => [drop('a.txt'), put('a.txt/in', 'x'), drop('docs'), put('docs', 'x')]],
    ['a text of the same length and time', () => [writeFileSync(at('a.txt'), 'A.TXT'), utimesSync(at('a.txt'), 1.5e9, 1.5e9 + 0.123457)]],
    ['rights', () => isPosix && [chmodSync(at('a.txt'), 0o600), chmodSync(at('docs'), 0o700)]],
    ['one of two names of a file', () => isPosix && drop('same')],
  ])('takes %s back bit for bit, and can be taken back itself', async (_, work) => {
    fill();
    const before = tree();
    await age();
    const done = await step(work);
    const after = tree();
    const undone = await back([done]);
    expect([tree(), undone.lost, undone.stayed, undone.asides]).toEqual([before, [], [], []]);
    if (isPosix) expect(lstatSync(at('same')).ino).toBe(lstatSync(at('b.txt')).ino);
    await back([undone.step]);
    expect(tree()).toEqual(after);
  });

  it('deletes nothing that may have been moved here from elsewhere, and names it', async () => {
    const elsewhere = (file: string) => join(base, file);
    writeFileSync(elsewhere('photo.jpg'), 'the only copy');
    mkdirSync(elsewhere('letters'));
    writeFileSync(elsewhere('letters/one'), 'x');
    await age();
    const done = await step(() => {
      renameSync(elsewhere('photo.jpg'), at('photo.jpg'));
      renameSync(elsewhere('letters'), at('letters'));
      // As moves from another disk leave it.
      put('copied.jpg', 'copied');
      utimesSync(at('copied.jpg'), 1e9, 1e9);
      put('made', 'x');
      // As an office document leaves it that is unpacked.
      put('styles.xml', 'x');
      utimesSync(at('styles.xml'), new Date(1980, 0, 1), new Date(1980, 0, 1));
    });
    expect((await back([done])).stayed.sort()).toEqual(['copied.jpg', 'letters/one', 'photo.jpg']);
    expect([text('photo.jpg'), existsSync(at('made')), existsSync(at('styles.xml'))]).toEqual(['the only copy', false, false]);
  });

  it('knows whose a file is wherever it went in later steps', async () => {
    const elsewhere = (file: string) => {
      writeFileSync(join(base, file), file);
      return age();
    };
    put('over', 'old');
    await elsewhere('photo');
    const first = await step(() => {
      for (const file of ['draft', 'report', 'removed']) put(file, 'agent\n');
      mkdirSync(at('made'));
      renameSync(join(base, 'photo'), at('photo'));
      drop('removed');
    });
    appendFileSync(at('report'), 'person\n');
    for (const file of ['removed', 'other']) await elsewhere(file);
    const second = await step(() => {
      for (const file of ['draft', 'report', 'made']) move(file, `${file} 2`);
      renameSync(join(base, 'removed'), at('removed'));
      renameSync(join(base, 'other'), at('over'));
      drop('photo');
    });
    const { stayed, asides } = await back([first, second]);
    expect([stayed.sort(), asides]).toEqual([['photo', 'removed', 'report'], [{ file: 'over', name: 'over (before undo)' }]]);
    expect(readdirSync(folder).sort()).toEqual(['over', 'over (before undo)', 'photo', 'removed', 'report']);
    expect(['over', 'over (before undo)', 'photo'].map(text)).toEqual(['old', 'other', 'photo']);
  });

  it('takes back what became of a file that a copy took the place of', async () => {
    put('a.docx', 'person');
    await age();
    const done = await step(() => [move('a.docx', 'a.bak'), put('a.docx', 'person'), appendFileSync(at('a.bak'), 'agent')]);
    expect((await back([done])).stayed).toEqual([]);
    expect([readdirSync(folder), text('a.docx')]).toEqual([['a.docx'], 'person']);
  });

  it.runIf(isPosix)('takes back copies that have the time of what an earlier step made', async () => {
    const steps = [await step(() => [put('report/a.md', 'agent'), put('report/b.md', 'agent too')])];
    await age();
    steps.push(await step(() => execFileSync('cp', ['-a', at('report'), at('backup')])));
    expect((await back(steps)).stayed).toEqual([]);
    expect(readdirSync(folder)).toEqual([]);
  });

  it('gives back what the person wrote before a later step merged and removed it', async () => {
    const lines = (...changes: Record<number, string>[]) => Array.from({ length: 9 }, (_, line) => `${Object.assign({}, ...changes)[line] ?? line}\n`).join('');
    put('report.md', lines());
    const first = await step(() => put('report.md', lines({ 1: 'agent' })));
    await copied(first);
    put('report.md', lines({ 1: 'agent' }, { 7: 'person' }));
    const second = await step(() => [put('all.md', text('report.md')), drop('report.md')]);
    await back([first, second]);
    expect([readdirSync(folder), text('report.md')]).toEqual([['report.md'], lines({ 7: 'person' })]);
  });

  it.runIf(foldsNames)('gives names back their capitals, whoever went on with the files', async () => {
    for (const file of ['Docs/a', 'Docs/b', 'Plan', 'Notes']) put(file, file);
    const rename = (from: string, to: string) => [move(from, 'between'), move('between', to)];
    const steps = [await step(() => [rename('Docs', 'docs'), rename('Plan', 'plan'), rename('Notes', 'notes')])];
    appendFileSync(at('notes'), ' person');
    steps.push(await step(() => rename('notes', 'NOTES')));
    const later = readdirSync(folder).sort();
    const { step: undone } = await back(steps);
    expect(readdirSync(folder).sort()).toEqual(['Docs', 'Notes', 'Plan', 'notes (before undo)']);
    expect(['Docs/b', 'Notes', 'notes (before undo)'].map(text)).toEqual(['Docs/b', 'Notes', 'Notes person']);
    await back([undone]);
    expect(readdirSync(folder).sort()).toEqual(later);
  });

  it('keeps what was copied or made of what the person deleted since, as it may be all that is left', async () => {
    for (const file of ['in/a.jpg', 'in/b.jpg', 'letter.docx', 'notes.docx', 'trips/map', 'node_modules/main/index.js']) put(file, file);
    for (const file of ['plan.odt', 'in/plan.odt']) put(file, 'plan');
    put('../plan.txt', 'from elsewhere');
    large('in/c.raw');
    await age();
    const made = await step(() => {
      cpSync(at('in'), at('album'), { recursive: true });
      move('../plan.txt', 'plan.txt');
      for (const file of ['new', 'copy', 'letter.pdf', 'notes.pdf', 'trips.zip', 'index.html']) put(file, `agent ${file}`);
    });
    for (const file of ['in/a.jpg', 'in/c.raw', 'new', 'letter.docx', 'plan.odt', 'trips', 'node_modules']) drop(file);
    const { stayed } = await back([made]);
    expect([stayed.sort(), readdirSync(folder).sort(), readdirSync(at('album'))]).toEqual([
      ['album/a.jpg', 'album/c.raw', 'letter.pdf', 'plan.txt', 'trips.zip'],
      ['album', 'in', 'letter.pdf', 'notes.docx', 'plan.txt', 'trips.zip'],
      ['a.jpg', 'c.raw'],
    ]);
  });

  it('keeps a version beside a file whose name is as long as can be', async () => {
    const name = `${'ü'.repeat(125)}.md`;
    put(name, 'old');
    const done = await step(() => put(name, 'agent'));
    put(name, 'person');
    const { asides } = await back([done]);
    expect([text(name), text(asides[0]!.name)]).toEqual(['old', 'person']);
  });

  it('follows files that took each other’s place step by step', async () => {
    for (const file of ['logo.png', 'l1', 'l2']) put(file, file);
    const steps = [];
    for (const [from, to] of [
      ['l1', 'logo.png'],
      ['l2', 'logo-new.png'],
      ['logo-new.png', 'logo.png'],
    ] as const)
      steps.push(await step(() => move(from, to)));
    await back(steps);
    expect(['logo.png', 'l1', 'l2'].map(text)).toEqual(['logo.png', 'l1', 'l2']);
  });

  it('makes room on a full disk, and tries again', async () => {
    put('a', 'old');
    const done = await step(() => put('a', 'new'));
    Object.assign(broken, { after: 0, code: 'ENOSPC' });
    await back([done]);
    expect(text('a')).toBe('old');
  });

  it.runIf(process.platform === 'linux')('finds files whose names are no text', async () => {
    const name = Buffer.concat([Buffer.from(at('caf')), Buffer.from([0xe9])]);
    writeFileSync(name, 'odd');
    const done = await step(() => rmSync(name));
    await back([done]);
    expect(readFileSync(name, 'utf8')).toBe('odd');
  });

  it('names a large file that was written over, and leaves it', async () => {
    large('film.mov');
    await age();
    const done = await step(() => writeFileSync(at('film.mov'), 'cut', { flag: 'r+' }));
    expect(await back([done])).toMatchObject({ lost: ['film.mov'], files: [] });
    expect(readFileSync(at('film.mov')).subarray(0, 3).toString()).toBe('cut');
  });

  it('brings a large file back that a command was to write over', async () => {
    large('film.mov');
    await age();
    const before = tree();
    const done = await step(() => writeFileSync(at('film.mov'), 'cut'), { targets: [at('film.mov')] });
    expect(await back([done])).toMatchObject({ lost: [] });
    expect([tree(), text('film.mov').slice(0, 8)]).toEqual([before, 'film.mov']);
  });

  it('tells large files apart that have the same size and time, and knows one again that came back', async () => {
    for (const file of ['1.raw', '2.raw']) large(file);
    for (const file of ['1.raw', '2.raw']) utimesSync(at(file), 1.5e9, 1.5e9);
    await age();
    const moved = await step(() => move('2.raw', '1.raw'));
    await back([moved]);
    expect(['1.raw', '2.raw'].map((file) => readFileSync(at(file)).subarray(0, 5).toString())).toEqual(['1.raw', '2.raw']);
    const made = await step(() => large('3.raw'));
    for (let count = 0; count < 3; count++) {
      const undone = await back([made]);
      expect([undone.stayed, existsSync(at('3.raw'))]).toEqual([[], false]);
      await back([undone.step]);
    }
  });

  it.runIf(process.platform === 'linux')('brings a large file back when the record lies on another disk', async () => {
    const dataRoot = mkdtempSync('/dev/shm/av-snapshots-');
    try {
      snapshots = createSnapshots({ dataRoot });
      const made = await step(() => large('film.mov'));
      const { step: undone } = await back([made]);
      const again = await back([undone]);
      expect(readFileSync(at('film.mov')).subarray(0, 8).toString()).toBe('film.mov');
      // The engine ends when the chat has noted the undo.
      const { step: cutOff } = await snapshots.takeBack('a', [again.step]);
      snapshots = createSnapshots({ dataRoot });
      snapshots.mend(() => true);
      expect((await back([cutOff])).lost).toEqual([]);
      expect(readFileSync(at('film.mov')).subarray(0, 8).toString()).toBe('film.mov');
    } finally {
      rmSync(dataRoot, { recursive: true });
    }
  });

  it.runIf(process.platform === 'linux')('holds files also where another disk is mounted in the folder', async () => {
    const mounted = mkdtempSync('/dev/shm/av-mounted-');
    writeFileSync(join(mounted, 'a'), 'a');
    put('b', 'b');
    const contents = createContents(join(base, 'data'));
    const files = [join(mounted, 'a'), at('b')].map((path) => [path, lookAt(path)!] as const);
    await contents.name(files);
    expect(files.map(([, look]) => contents.isHeld(look))).toEqual([false, true]);
    rmSync(mounted, { recursive: true });
  });

  it('leaves a large file as it was last when something wrote into it and moved it', async () => {
    large('film.mov');
    await age();
    const done = await step(() => [writeFileSync(at('film.mov'), 'cut', { flag: 'r+' }), move('film.mov', 'final.mov')]);
    expect(await back([done])).toMatchObject({ lost: ['film.mov'] });
    expect([readdirSync(folder), readFileSync(at('film.mov')).subarray(0, 3).toString()]).toEqual([['film.mov'], 'cut']);
  });

  withLinks('keeps the last name of a file that the person deleted, also when the step gave it new rights', async () => {
    put('a', 'person');
    await age();
    const done = await step(() => [chmodSync(at('a'), 0o600), linkSync(at('a'), at('b'))]);
    drop('a');
    expect((await back([done])).stayed).toEqual(['b']);
    expect(text('b')).toBe('person');
  });

  it('keeps what others wrote into the same files since', async () => {
    const lines = (...changes: Record<number, string>[]) =>
      Array.from({ length: 20 }, (_, line) => `${Object.assign({}, ...changes)[line] ?? line}\n`).join('');
    const [agent, person] = [{ 1: 'agent' }, { 15: 'person' }];
    const write = (files: Record<string, string>) => () => Object.entries(files).map(([file, content]) => put(file, content));
    write({ apart: lines(), before: lines(), 'same.md': lines(), only: lines() })();
    const first = await step(write({ apart: lines(agent), before: lines(agent), 'same.md': lines(agent), only: lines(agent), made: '1', unread: '1' }));
    await copied(first);
    put('before', lines(agent, person));
    const second = await step(write({ before: lines(agent, person, { 8: 'again' }) }));
    write({ apart: lines(agent, person), 'same.md': lines({ 1: 'person' }), made: '1 and more' })();

    const { files, stayed, asides } = await back([first, second]);
    expect([stayed, asides]).toEqual([['made'], [{ file: 'same.md', name: 'same (before undo).md' }]]);
    expect(files.map(({ file }) => file).sort()).toEqual(['apart', 'before', 'only', 'same.md', 'unread']);
    expect(['apart', 'before', 'only', 'same.md'].map(text)).toEqual([lines(person), lines(person), lines(), lines()]);
    expect([text('same (before undo).md'), text('made'), existsSync(at('unread'))]).toEqual([lines({ 1: 'person' }), '1 and more', false]);
  });

  it('throws nothing away where two chats worked at the same time', async () => {
    for (const file of ['both', 'a/own', 'b/own']) put(file, 'old');
    const work = (chat: string) => () => [put('both', chat), put(`${chat}/own`, chat), put(`${chat}/new`, chat), put(`${chat}.txt`, chat)];
    const home = (chat: string) => ({ chat, home: at(chat) });
    let other: Promise<Step> | undefined;
    const done = await step(async () => {
      other = step(work('b'), home('b'));
      await copied(await other, 'b');
      work('a')();
    }, home('a'));
    const { stayed, asides } = await back([done]);
    expect([text('a/own'), text('b/own'), existsSync(at('a/new')), text('b/new')]).toEqual(['old', 'b', false, 'b']);
    expect([stayed, asides, text('both'), text('both (before undo)')]).toEqual([['b.txt'], [{ file: 'both', name: 'both (before undo)' }], 'old', 'b']);
  });

  // An administrator may change everything.
  it.runIf(isPosix && process.geteuid?.() !== 0)('leaves what lies in a folder of another user, and takes the rest back', async () => {
    put('a', 'old');
    const done = await step(() => [put('a', 'agent'), put('dist/x', 'agent')]);
    chmodSync(at('dist'), 0o555);
    const other = vi.spyOn(process, 'geteuid').mockReturnValue(4242);
    const { stayed } = await back([done]).finally(() => other.mockRestore());
    chmodSync(at('dist'), 0o755);
    expect([stayed, text('a'), text('dist/x')]).toEqual([['dist'], 'old', 'agent']);
  });

  it('leaves a file that a server writes all the time, and takes the others back', async () => {
    for (const file of ['a', 'server.log']) put(file, 'old');
    const done = await step(() => ['a', 'server.log'].map((file) => put(file, 'agent')));
    const server = setInterval(() => appendFileSync(at('server.log'), '.'), 1);
    try {
      expect(await back([done])).toMatchObject({ stayed: ['server.log'], asides: [] });
    } finally {
      clearInterval(server);
    }
    expect([text('a'), text('server.log').slice(0, 6)]).toEqual(['old', 'agent.']);
  });

  it('does nothing by a plan that is older than what somebody wrote just now', async () => {
    put('a.txt', 'agent');
    const plan = {
      takes: [{ file: 'a.txt', now: lookAt(at('a.txt'))! }],
      puts: [],
      madeFolders: [],
      goneFolders: [],
      rights: [],
      asides: [],
      lost: [],
      present: new Map(),
    };
    put('a.txt', 'agent, and the person');
    const place = join(base, 'record');
    mkdirSync(place);
    const record = { root: folder, place, canLink: true, now: new Map() };
    await expect(putBack({ ...plan, stayed: [], history: [], apart: new Set(), unnamed: new Set() }, record as never, 'a', () => {})).rejects.toThrow(Outdated);
    expect(text('a.txt')).toBe('agent, and the person');
  });

  it('leaves out what the person wants to keep', async () => {
    const done = await step(() => ['one', 'two'].map((file) => put(file, file)));
    await back([done], { files: ['one'], steps: [] });
    expect(readdirSync(folder)).toEqual(['one']);
    put('two', 'two');
    const moved = await step(() => move('two', 'one'));
    await back([moved], { files: ['two'], steps: [] });
    expect(['one', 'one (before undo)'].map(text)).toEqual(['one', 'two']);
  });

  withLinks('never writes through a link that leads out of the folder', async () => {
    for (const file of ['docs/a', 'docs/deep/b', 'docs/run']) put(file, 'old');
    const done = await step(() => [put('docs/a', 'agent'), put('docs/deep/b', 'agent'), renameSync(at('docs/run'), at('run')), chmodSync(at('run'), 0o700)]);
    const outside = join(base, 'outside');
    renameSync(at('docs'), outside);
    rmSync(join(outside, 'deep'), { recursive: true });
    symlinkSync(outside, at('docs'));
    writeFileSync(join(outside, 'run'), 'private', { mode: 0o600 });
    expect((await back([done])).lost).toEqual([]);
    expect([readFileSync(join(outside, 'a'), 'utf8'), readlinkSync(at('docs'))]).toEqual(['agent', outside]);
    expect(['a', 'deep/b', 'run'].map((file) => text(`docs (before undo)/${file}`))).toEqual(['old', 'old', 'old']);
    if (isPosix) expect(lstatSync(join(outside, 'run')).mode & 0o777).toBe(0o600);
  });

  withLinks('gives a file its own rights back where somebody put a link in its place', async () => {
    put('a', 'old');
    const { mode } = lstatSync(at('a'));
    const done = await step(() => put('a', 'agent'));
    drop('a');
    symlinkSync(base, at('a'));
    await back([done]);
    expect([text('a'), lstatSync(at('a')).mode]).toEqual(['old', mode]);
  });

  it.skipIf(isPosix)('waits a moment for programs that hold a file, and then names it and changes nothing', async () => {
    for (const file of ['a', 'b']) put(file, 'old');
    const done = await step(() => ['a', 'b'].map((file) => put(file, 'agent')));
    await copied(done);
    const alone = 0x10000000;
    const held = openSync(at('b'), constants.O_RDWR | alone);
    await expect(back([done])).rejects.toThrow('Another program holds "b"');
    setTimeout(() => closeSync(held), 300);
    expect(text('a')).toBe('agent');
    await back([done]);
    expect(['a', 'b'].map(text)).toEqual(['old', 'old']);
  });

  it('that fails at any point leaves everything as it was', async () => {
    fill();
    await age();
    const done = await step(() => {
      drop('docs');
      put('docs', 'a file');
      move('a.txt', 'moved.txt');
      for (const file of ['windows.txt', 'made/new']) put(file, 'agent');
      drop('empty');
    });
    const after = tree();
    let failures = 0;
    for (; ; failures++) {
      broken.after = failures;
      const undone = await back([done]).catch(() => null);
      if (undone) break;
      expect(tree()).toEqual(after);
    }
    expect(failures).toBeGreaterThan(5);
  });

  it('brings a deleted repository back, and never rolls its history back', async () => {
    const git = (...args: string[]) => execFileSync('git', ['-c', 'user.name=a', '-c', 'user.email=a@b', ...args], { cwd: folder, encoding: 'utf8' });
    put('a.txt', 'a');
    git('init', '-q');
    git('add', '.');
    git('commit', '-qm', 'first');
    const removed = await step(() => drop('.git'));
    expect((await back([removed])).files.map(({ file }) => file)).toEqual(['.git']);
    expect(git('status', '--short')).toBe('');
    const committed = await step(() => [put('b.txt', 'b'), git('add', '.'), git('commit', '-qm', 'second')]);
    expect(await back([committed])).toMatchObject({ history: ['.'], files: [{ file: 'b.txt', status: 'deleted' }] });
    expect(git('log', '--format=%s').trim()).toBe('second\nfirst');
  });

  it('brings back what a repository lost, or another took the place of', async () => {
    const git = (...args: string[]) => execFileSync('git', ['-c', 'user.name=a', '-c', 'user.email=a@b', ...args], { cwd: folder, encoding: 'utf8' });
    const start = () => [git('init', '-q', '-b', 'main'), put('a.txt', 'a'), git('add', '.'), git('commit', '-qm', 'first')];
    start();
    git('branch', 'plan');
    const config = text('.git/config');
    for (const work of [() => [drop('.git'), start()], () => [put('b.txt', 'b'), git('add', '.'), git('config', 'user.name', 'b')]]) {
      const done = await step(work);
      expect((await back([done], { files: ['.git'], steps: [] })).files.map(({ file }) => file)).not.toContain('.git');
      await back([done]);
      expect([git('branch', '--format=%(refname:short)'), git('status', '--short'), text('.git/config')]).toEqual(['main\nplan\n', '', config]);
    }
    // Another takes its place, and the person deletes that.
    const replaced = await step(() => [drop('.git'), start()]);
    drop('.git');
    await back([replaced]);
    expect(git('branch', '--format=%(refname:short)')).toBe('main\nplan\n');
    const done = await step(() => [git('branch', '-D', 'plan'), put('b.txt', 'b'), git('add', '.'), git('commit', '-qm', 'second')]);
    expect((await back([done])).history).toEqual(['.']);
    expect(git('branch', '--format=%(refname:short) %(subject)')).toBe('main second\nplan first\n');
  });

  it(
    'takes a switch of branches back whole, and leaves a repository in which the person committed',
    async () => {
      const git = (...args: string[]) => execFileSync('git', ['-c', 'user.name=a', '-c', 'user.email=a@b', ...args], { cwd: folder, encoding: 'utf8' });
      const commit = (file: string, content: string) => [put(file, content), git('add', '.'), git('commit', '-qm', content)];
      const made = await step(() => [git('init', '-q', '-b', 'main'), commit('a.txt', 'agent')]);
      await back([made]);
      expect(readdirSync(folder)).toEqual([]);
      const again = await step(() => [git('init', '-q', '-b', 'main'), commit('a.txt', 'agent')]);
      commit('b.txt', 'person');
      expect((await back([again])).history).toEqual(['.']);
      expect(git('log', '--format=%s')).toBe('person\nagent\n');

      git('checkout', '-q', '-b', 'other');
      commit('b.txt', 'other');
      git('checkout', '-q', 'main');
      const before = git('status', '-sb');
      const switched = await step(() => git('checkout', '-q', 'other'));
      await age();
      git('status');
      await back([switched]);
      expect([git('status', '-sb'), text('b.txt'), git('branch', '--format=%(refname:short)')]).toEqual([before, 'person', 'main\nother\n']);

      // What was committed elsewhere stays there.
      const apart = await step(() => [git('checkout', '-q', 'other'), commit('b.txt', 'fourth')]);
      await back([apart]);
      expect([git('status', '-sb'), git('log', 'other', '-1', '--format=%s')]).toEqual([before, 'fourth\n']);

      const removed = await step(() => commit('c.txt', 'third'));
      commit('d.txt', 'mine');
      const last = await step(() => drop('.git'));
      await back([removed, last]);
      expect(git('log', '-1', '--format=%s')).toBe('mine\n');
    },
    GIT_HEAVY.timeout,
  );

  it('loses neither what was staged, nor a repository that another took the place of', async () => {
    const git = (...args: string[]) =>
      execFileSync('git', ['-c', 'user.name=a', '-c', 'user.email=a@b', ...args], { cwd: folder, encoding: 'utf8', stdio: 'pipe' });
    const start = (name: string) => [git('init', '-q'), git('commit', '-qm', name, '--allow-empty')];
    const logOf = (repository: string) => git(`--git-dir=${repository}`, 'log', '--format=%s').trim();
    start('first');

    // In each format of the index, after the last step and between two.
    for (const format of ['2', '4']) {
      git('update-index', '--index-version', format);
      put('docs/one.txt', 'one');
      const steps = [await step(() => [git('checkout', '-q', '-b', `idea-${format}`), git('add', '.')])];
      for (const file of ['docs/two.txt', 'docs/three.txt']) put(file, 'staged');
      git('add', '.');
      put('docs/two.txt', 'changed since');
      if (format === '4') steps.push(await step(() => git('rm', '-q', '--cached', 'docs/one.txt')));
      expect((await back(steps)).asides).toEqual([{ file: 'docs/two.txt', name: 'docs/two (before undo).txt' }]);
      expect([text('docs/two.txt'), text('docs/two (before undo).txt')]).toEqual(['changed since', 'staged']);
      drop('docs');
    }

    const tree = await step(() => git('worktree', 'add', '-q', 'tree'));
    put('tree/idea.txt', 'staged');
    git('-C', 'tree', 'add', '.');
    rmSync(at('tree/idea.txt'));
    await back([tree]);
    expect(text('tree/idea.txt')).toBe('staged');

    // Brought back, and undone again.
    git('commit', '-qm', 'latest', '--allow-empty');
    const reset = await step(() => git('reset', '-q', '--hard', 'HEAD~1'));
    await back([(await back([reset])).step]);
    await back([reset]);
    expect(logOf('.git')).toBe('latest\nfirst');

    const removed = [await step(() => drop('.git'))];
    start('second');
    removed.push(await step(() => drop('.git')));
    await back(removed);
    expect([logOf('.git'), logOf('.git (before undo)')]).toEqual(['second', 'latest\nfirst']);

    // A clone shares its objects with the one that it was made of.
    drop('.git (before undo)');
    const cloned = await step(() => [git('clone', '-q', '.', '../clone'), drop('.git'), renameSync(join(base, 'clone/.git'), at('.git'))]);
    git('commit', '-qm', 'third', '--allow-empty');
    await back([cloned]);
    expect([logOf('.git'), logOf('.git (before undo)')]).toEqual(['third\nsecond', 'second']);
  });
});

it(
  'an undo loses no commit, branch or stash, wherever its repository lies',
  async () => {
    const git = (...args: string[]) =>
      execFileSync('git', ['-c', 'user.name=a', '-c', 'user.email=a@b', ...args], { cwd: folder, encoding: 'utf8', stdio: 'pipe' });
    const commit = (repository: string, name: string) => git('-C', repository, 'commit', '-q', '--allow-empty', '-m', name);
    const logOf = (repository: string, branch = 'main') => git('-C', repository, 'log', branch, '--format=%s').trim().split('\n');
    const work = join(base, 'origin');
    git('init', '-q', '-b', 'main', work);
    put('../origin/a.txt', 'a\n');
    git('-C', work, 'add', '.');
    commit(work, 'first');

    // One without files, as servers have them.
    git('clone', '-q', '--bare', work, 'server');
    const push = (name: string) => [commit(work, name), git('-C', work, 'push', '-q', at('server'), 'main')];
    const pushed = await step(() => push('agent'));
    push('person');
    expect((await back([pushed])).history).toEqual(['server']);
    expect([logOf('server'), git('-C', 'server', 'fsck', '--no-dangling')]).toEqual([['person', 'agent', 'first'], '']);

    // The only one there is.
    git('clone', '-q', work, join(base, 'mine'));
    await age();
    const fetched = await step(() => renameSync(join(base, 'mine'), at('mine')));
    const renamed = await step(() => renameSync(at('mine'), at('ours')));
    expect((await back([fetched, renamed])).stayed).toContain('mine/.git');
    expect([logOf('mine'), git('-C', 'mine', 'status', '--short')]).toEqual([['person', 'agent', 'first'], '']);

    // Files that were committed belong to it.
    const cloned = await step(() => git('clone', '-q', work, 'copy'));
    commit('copy', 'mine');
    const deleted = await step(() => rmSync(at('copy'), { recursive: true }));
    for (const steps of [[cloned, deleted], [cloned]]) {
      await back(steps);
      expect([logOf('copy')[0], git('-C', 'copy', 'status', '--short')]).toEqual(['mine', '']);
    }

    // Somebody goes on in the same one.
    const inMine = (...args: string[]) => git('-C', 'mine', ...args);
    const branch = (name: string) => inMine('branch', name, inMine('commit-tree', '-m', name, 'HEAD^{tree}').trim());
    branch('idea');
    inMine('pack-refs', '--all');
    for (const words of ['one', 'two']) [put('mine/a.txt', words), inMine('stash')];
    const removed = await step(() => [inMine('branch', '-D', 'idea'), inMine('stash', 'drop')]);
    commit('mine', 'later');
    await back([removed]);
    expect([logOf('mine', 'idea')[0], logOf('mine')[0], inMine('show', 'stash:a.txt')]).toEqual(['idea', 'later', 'two']);

    const cleared = [await step(() => inMine('stash', 'drop')), await step(() => inMine('stash', 'clear'))];
    put('mine/a.txt', 'three');
    inMine('stash');
    await back(cleared);
    expect([0, 1, 2].map((index) => inMine('show', `stash@{${index}}:a.txt`))).toEqual(['three', 'two', 'one']);

    // Somebody makes them anew in between.
    const twice = [await step(() => [inMine('stash', 'clear'), inMine('branch', '-D', 'idea')])];
    put('mine/a.txt', 'four');
    [inMine('stash'), inMine('branch', 'idea', 'main')];
    twice.push(await step(() => [inMine('stash', 'clear'), inMine('branch', '-D', 'idea')]));
    expect((await back(twice)).asides.map(({ name }) => name)).toEqual(['mine/.git/refs/heads/idea-before-undo']);
    expect([0, 1, 2].map((index) => inMine('show', `stash@{${index}}:a.txt`))).toEqual(['four', 'three', 'two']);
    expect([logOf('mine', 'idea')[0], logOf('mine', 'idea-before-undo')[0]]).toEqual(['later', 'idea']);

    branch('again');
    await back([await step(() => inMine('branch', '-D', 'again')), await step(() => [inMine('branch', 'again', 'main'), commit('mine', 'agent')])]);
    expect(logOf('mine', 'again-before-undo')[0]).toBe('again');

    // Packing deletes no branch, whoever commits next.
    for (const by of ['agent', 'person']) {
      const packed = await step(() => inMine('pack-refs', '--all'));
      if (by === 'agent') await back([await step(() => commit('mine', by))]);
      else commit('mine', by);
      expect((await back([packed])).asides).toEqual([]);
      expect([logOf('mine')[0], inMine('branch', '--list', 'main*')]).toEqual([by, '* main\n']);
    }

    // Packed once, and gone on with.
    inMine('pack-refs', '--all');
    inMine('branch', '-f', 'idea', 'main');
    const deletedIdea = await step(() => inMine('branch', '-D', 'idea'));
    commit('mine', 'latest');
    expect((await back([deletedIdea])).asides).toEqual([]);
    expect(logOf('mine', 'idea')[0]).toBe('person');
    for (const name of ['loose', 'packed']) {
      branch(name);
      if (name === 'packed') inMine('pack-refs', '--all');
      const deletedAgain = await step(() => inMine('branch', '-D', name));
      inMine('branch', name, 'main');
      await back([deletedAgain]);
      expect([logOf('mine', name)[0], logOf('mine', `${name}-before-undo`)[0]]).toEqual(['latest', name]);
    }

    inMine('branch', 'plan/one');
    const deletedPlan = await step(() => inMine('branch', '-D', 'plan/one'));
    inMine('branch', 'plan');
    await back([deletedPlan]);
    expect([logOf('mine', 'plan')[0], logOf('mine', 'plan-one-before-undo')[0]]).toEqual(['latest', 'latest']);

    // What is outside needs it.
    const tree = await step(() => inMine('worktree', 'add', '-q', join(base, 'tree')));
    await back([tree]);
    expect(git('-C', join(base, 'tree'), 'status', '--short')).toBe('');

    // A merge that was committed isn't under way any more.
    inMine('checkout', '-q', 'idea');
    commit('mine', 'aside');
    inMine('merge', '-q', '--no-commit', '--no-ff', 'main');
    await back([await step(() => commit('mine', 'merged'))]);
    expect([logOf('mine', 'idea')[0], existsSync(at('mine/.git/MERGE_HEAD'))]).toEqual(['merged', false]);
  },
  GIT_HEAVY.timeout,
);

it.each<[string, agent: string[], person: string[], before?: string[]]>([
  ['a branch that was made anew and packed', ['branch -D idée'], ['branch idée main', 'pack-refs --all']],
  ['a branch in whose place another has a folder', ['branch -D idée'], ['branch idée/one', 'pack-refs --all']],
  ['a packed branch that was moved', ['branch -f idée main'], ['pack-refs --all']],
  ['a branch that was reset', ['reset -q --hard HEAD~1'], ['commit -qm person --allow-empty']],
  ['a commit that was written anew', ['commit -q --amend -m agent --allow-empty'], []],
  ['a commit without a branch', ['checkout -q main'], ['commit -qm person --allow-empty'], ['checkout -q --detach', 'commit -qm apart --allow-empty']],
  [
    'a commit in a worktree that was made anew',
    ['worktree remove -f tree'],
    ['worktree add -q --detach tree'],
    ['worktree add -q --detach tree', '-C tree commit -qm apart --allow-empty'],
  ],
  [
    'one that was fetched without its history',
    ['fetch -q --depth 1 ../up'],
    ['merge -q --allow-unrelated-histories -m person FETCH_HEAD'],
    ['clone -q . ../up', '-C ../up commit -qm one --allow-empty', '-C ../up commit -qm two --allow-empty'],
  ],
  ['a packed stash', ['stash drop -q'], ['commit -qm person --allow-empty'], ['rm -q --cached a.txt', 'stash -q', 'pack-refs --all']],
])('an undo leaves no commit without a name: %s', async (_, agent, person, before = []) => {
  const git = (line: string) =>
    execFileSync('git', ['-c', 'user.name=a', '-c', 'user.email=a@b', ...line.split(' ')], { cwd: folder, encoding: 'utf8', stdio: 'pipe' });
  const refs = () => git('for-each-ref').split('\n');
  put('a.txt', 'a');
  for (const line of ['init -q -b main', 'add .', 'commit -qm first', 'checkout -q -b idée', 'commit -qm idea --allow-empty']) git(line);
  for (const line of ['checkout -q main', 'commit -qm second --allow-empty', 'pack-refs --all', ...before]) git(line);
  const commits = git('rev-list --all HEAD').split('\n');
  const done = await step(() => agent.map(git));
  person.map(git);
  const made = refs();
  await back([done]);
  expect(git('rev-list --all HEAD').split('\n')).toEqual(expect.arrayContaining(commits));
  expect(refs()).toEqual(expect.arrayContaining(made));
  expect(git('fsck --no-dangling')).toBe('');
});

it.each([
  ['reset -q --hard HEAD~1', [{ file: '.git/refs/heads/main', name: '.git/refs/heads/main-before-undo' }]],
  ['checkout -q -b idea', []],
])('turns that are taken back one by one leave what the later one committed: %s', async (command, asides) => {
  const git = (line: string) =>
    execFileSync('git', ['-c', 'user.name=a', '-c', 'user.email=a@b', ...line.split(' ')], { cwd: folder, encoding: 'utf8', stdio: 'pipe' });
  const commit = (file: string) => [put(file, file), git('add .'), git(`commit -qm ${file}`)];
  [git('init -q -b main'), commit('a'), commit('b')];
  const steps = [await step(() => git(command)), await step(() => commit('c'))];
  const commits = git('rev-list --all').split('\n');
  await back([steps[1]!]);
  expect(await back([steps[0]!])).toMatchObject({ history: ['.'], stayed: [], lost: [], asides });
  expect([readdirSync(folder), git('branch --show-current').trim(), git('fsck --no-dangling')]).toEqual([['.git', 'a', 'b'], 'main', '']);
  expect(git('rev-list --all').split('\n')).toEqual(expect.arrayContaining(commits));
});

it('an undo leaves a repository whole that lists its branches in tables', async () => {
  const commit = (table: string) => {
    put(`.git/reftable/${table}`, table);
    put('.git/index.lock', table);
    renameSync(at('.git/index.lock'), at('.git/index'));
    appendFileSync(at('.git/reftable/tables.list'), `${table}\n`);
  };
  for (const file of ['HEAD', 'config', 'objects/aa/bb']) put(`.git/${file}`, file);
  commit('first');
  const lacking = () =>
    text('.git/reftable/tables.list')
      .split('\n')
      .filter((table) => !existsSync(at(`.git/reftable/${table}`)));
  for (const others of [[], ['person']]) {
    const done = await step(() => commit('agent'));
    others.map(commit);
    await back([done]);
    expect([lacking(), text('.git/index')]).toEqual([[], others[0] ?? 'first']);
  }
});

it(
  'an undo settles what git had begun, and leaves repositories to the person who went on with them',
  async () => {
    const git = (...args: string[]) =>
      execFileSync('git', ['-c', 'user.name=a', '-c', 'user.email=a@b', ...args], { cwd: folder, encoding: 'utf8', stdio: 'pipe' });
    const commit = (content: string) => [put('a.txt', content), git('add', '.'), git('commit', '-qm', content)];
    git('init', '-q', '-b', 'main');
    commit('first');
    git('checkout', '-q', '-b', 'other');
    commit('other');
    git('checkout', '-q', 'main');
    commit('second');
    for (const command of ['merge', 'rebase']) {
      const begun = await step(() => expect(() => git(command, 'other')).toThrow());
      expect(git('status', '--short')).toBe('UU a.txt\n');
      await back([begun]);
      expect(git('status', '-sb')).toBe('## main\n');
    }

    const made = await step(() => git('worktree', 'add', '-q', 'tree'));
    git('-C', 'tree', 'commit', '-q', '--allow-empty', '-m', 'person');
    expect((await back([made])).history.sort()).toEqual(['.', 'tree']);
    expect(git('-C', 'tree', 'log', '-1', '--format=%s')).toBe('person\n');

    // Many programs fetch by themselves.
    const switched = await step(() => git('checkout', '-q', 'other'));
    git('update-ref', 'refs/remotes/origin/main', 'HEAD');
    expect((await back([switched])).history).toEqual([]);
    expect(git('status', '-sb', '-uno')).toBe('## main\n');

    // Git writes the index anew whenever somebody looks.
    const status = git('status', '--short');
    const added = await step(() => [put('new.txt', 'new'), git('add', '.')]);
    await age();
    put('a.txt', text('a.txt'));
    git('status');
    await back([added]);
    expect(git('status', '--short')).toBe(status);

    // Its notes on a worktree go with that, or the branch would seem to be in use.
    const grown = await step(() => [git('worktree', 'add', '-q', 'grown', 'other'), git('commit', '-q', '--allow-empty', '-m', 'agent')]);
    await back([grown]);
    git('checkout', '-q', 'other');

    // Whoever writes them does it in place.
    put('.git/hooks/pre-push', 'person');
    await back([await step(() => appendFileSync(at('.git/hooks/pre-push'), 'agent'))]);
    expect(text('.git/hooks/pre-push')).toBe('person');

    // Without its commits a branch would break the repository.
    git('branch', 'gone', git('commit-tree', '-m', 'gone', 'HEAD^{tree}').trim());
    const pruned = await step(() => git('branch', '-D', 'gone'));
    git('prune', '--expire=now');
    expect((await back([pruned])).lost).toEqual(['.git/refs/heads/gone']);
    git('fsck');

    const branched = await step(() => git('branch', 'third'));
    rmSync(at('.git'), { recursive: true });
    expect(await back([branched])).toMatchObject({ files: [] });
  },
  GIT_HEAVY.timeout,
);

it('tells what tools say they wrote from what else changed meanwhile, and sees who went on with it', async () => {
  for (const file of ['old.pdf', 'notes.txt', 'deck.pptx']) put(file, file);
  await age();
  const begun = await snapshots.begin([folder], { chat: 'a', home: folder });
  const write = async (...files: string[]) => {
    for (const file of files) {
      rmSync(at(file), { force: true });
      put(file, `${file} by a tool`);
    }
    // Another chat's step looks at the folder before the tool has said a word.
    if (files.includes('seen.docx')) await step(() => {}, { chat: 'b', files: [] });
    await begun.wrote([...files.map(at), join(base, 'elsewhere.txt')]);
  };
  await write('deck.pptx', 'new/deck.pdf');
  await write('seen.docx', 'continued.docx');
  rmSync(at('old.pdf'));
  await begun.wrote([at('old.pdf')]);
  put('notes.txt', 'by the person');
  put('continued.docx', 'continued by the person');
  const done = { directory: begun.directory, from: begun.from, to: (await begun.end()).to };
  const { files, meanwhile } = await snapshots.preview('a', [done]);
  expect(files.map(({ file }) => file).sort()).toEqual(['continued.docx', 'deck.pptx', 'new/deck.pdf', 'notes.txt', 'old.pdf', 'seen.docx']);
  expect(meanwhile.sort()).toEqual(['continued.docx', 'notes.txt']);
  await back([done]);
  expect(readdirSync(folder).sort()).toEqual(['deck.pptx', 'notes.txt', 'old.pdf']);
  expect(text('deck.pptx')).toBe('deck.pptx');
});

it('takes back only what its tools tell where these tell all, whoever looks in between', async () => {
  for (const file of ['old.docx', 'old.pdf', 'notes.txt']) put(file, file);
  await age();
  const done = await snapshots.begin([folder], { chat: 'a', home: folder, files: [] });
  for (const isSeen of [false, true]) {
    const files = [`new/${isSeen}/a.docx`, isSeen ? 'old.docx' : 'b.docx'];
    for (const file of files) put(file, `${file} by a tool`);
    put('notes.txt', `by the person ${isSeen}`);
    if (isSeen) {
      rmSync(at('old.pdf'));
      await step(() => {}, { chat: 'b', files: [] });
    }
    await done.wrote([...files, 'old.pdf'].map(at));
  }
  const { to, files } = await done.end();
  expect(files.sort()).toEqual(['b.docx', 'new/false/a.docx', 'new/true/a.docx', 'old.docx', 'old.pdf']);
  expect(await back([{ ...done, to }])).toMatchObject({ meanwhile: [], asides: [], stayed: [] });
  expect([readdirSync(folder), text('old.docx'), text('notes.txt')]).toEqual([['notes.txt', 'old.docx', 'old.pdf'], 'old.docx', 'by the person true']);
});

it('leaves what another chat’s tool wrote while a command ran, also when something looked at the folder before the tool told', async () => {
  put('notes.txt', 'old');
  await age();
  const done = await step(async () => {
    const other = await snapshots.begin([folder], { chat: 'b', home: folder, files: [at('notes.txt')], tellsFiles: true });
    put('notes.txt', 'by the other');
    await step(() => {}, { chat: 'c', files: [] });
    await other.wrote([at('notes.txt')]);
    await other.end();
  });
  expect(await back([done])).toMatchObject({ files: [] });
  expect(text('notes.txt')).toBe('by the other');
});

it('a file that a step fetched and then changed is kept, also when something looked at the folder in between', async () => {
  const outside = join(base, 'letter.txt');
  writeFileSync(outside, "the person's\n");
  await age();
  const done = await step(async () => {
    renameSync(outside, at('letter.txt'));
    await step(() => {}, { chat: 'b', files: [] });
    appendFileSync(at('letter.txt'), "the agent's\n");
  });
  await back([done]);
  expect(text('letter.txt')).toContain("the person's");
});

describe('a record', () => {
  it('tells what steps changed, without what programs make', async () => {
    put('.gitignore', 'dist/\n');
    put('windows.txt', 'one\r\ntwo\r\n');
    put('trip.txt', 'trip');
    const done = await step(() => {
      for (const file of ['node_modules/x.js', 'dist/out.js', '.env', 'new.txt']) put(file, 'x\n');
      put('windows.txt', 'one\r\n2\r\n');
      mkdirSync(at('old'));
      renameSync(at('trip.txt'), at('old/trip.txt'));
    });
    expect(done.files.sort()).toEqual(['.env', 'new.txt', 'old/trip.txt', 'trip.txt', 'windows.txt']);
    const rows = await snapshots.diff('a', [done], true);
    expect(rows.map(({ file, from, status, additions, deletions }) => [file, from ?? status, additions, deletions])).toEqual([
      ['.env', 'added', 1, 0],
      ['new.txt', 'added', 1, 0],
      ['old/trip.txt', 'trip.txt', 0, 0],
      ['windows.txt', 'modified', 1, 1],
    ]);
    expect(rows[3]!.patch).toContain('@@ -1,2 +1,2 @@\n one\r\n-two\r\n+2\r\n');
  });

  it.runIf(process.platform === 'linux')('goes on with a stick that was plugged in again, and believes nothing deleted meanwhile', async () => {
    const other = mkdtempSync('/dev/shm/av-stick-');
    const stick = join(base, 'stick');
    const plug = (into: string) => {
      rmSync(stick, { force: true });
      symlinkSync(into, stick);
    };
    put('a', 'a');
    plug(base);
    const record = createRecord({ root: join(stick, 'project'), place: join(base, 'data'), own: new Set(), most: 10, workers: new Set(), log: () => {} });
    await record.update();
    // Another disk has its place: first an empty one.
    mkdirSync(join(other, 'project'));
    plug(other);
    await expect(record.update()).rejects.toThrow('no longer there');
    expect([...record.now.keys()]).toEqual(['', 'a']);
    writeFileSync(join(other, 'project', 'b'), 'b');
    await record.update();
    expect([...record.now.keys()]).toEqual(['', 'b']);
    record.close();
    rmSync(other, { recursive: true });
  });

  it('goes on after the end of the engine, and settles a step that was cut off', async () => {
    put('a.txt', 'old');
    const begun = await snapshots.begin([folder], { chat: 'a', home: folder });
    put('a.txt', 'half');
    const records = join(base, 'data', 'undo');
    const note = join(records, readdirSync(records)[0]!, 'folder');
    utimesSync(note, 1e9, 1e9);
    snapshots = createSnapshots({ dataRoot: join(base, 'data') });
    const { to } = await snapshots.settle({ ...begun, since: Date.now() }, { chat: 'a', home: folder });
    // Were it written again, the end of the engine could leave the record without its folder.
    expect(lstatSync(note).mtimeMs).toBe(1e12);
    // Whose work it is nobody knows.
    expect((await back([{ ...begun, to }])).asides).toHaveLength(1);
    expect([text('a.txt'), text('a (before undo).txt')]).toEqual(['old', 'half']);
  });

  it('with a damaged copy still takes the rest back', async () => {
    for (const file of ['a', 'b']) put(file, file);
    const done = await step(() => ['a', 'b'].map((file) => rmSync(at(file))));
    await copied(done);
    const data = join(base, 'data', 'undo');
    const place = join(data, readdirSync(data)[0]!);
    rmSync(join(place, 'links'), { recursive: true });
    truncateSync(join(place, 'copies', createHash('sha256').update('a').digest('hex')), 0);
    snapshots = createSnapshots({ dataRoot: join(base, 'data') });
    expect([(await back([done])).lost, text('b')]).toEqual([['a'], 'b']);
  });

  it('of a project with too many files is left to the chat’s own folder, where at least what the agent names returns', async () => {
    snapshots = createSnapshots({ dataRoot: join(base, 'data'), most: 20 });
    for (let index = 0; index < 30; index++) put(`many/${index}`, 'old');
    put('own/a.txt', 'old');
    const options = { chat: 'a', home: at('own') };
    const { end, ...begun } = await snapshots.begin([folder, at('own')], options);
    expect(begun).toMatchObject({ directory: at('own'), isPart: true });
    await end();
    const done = await step(() => ['many/3', 'many/new'].map((file) => put(file, 'agent')), { files: ['many/3', 'many/new'].map(at) });
    await back([done]);
    expect([text('many/3'), existsSync(at('many/new')), text('many/4')]).toEqual(['old', false, 'old']);
    const { wrote } = await snapshots.begin([folder], { chat: 'a', home: folder, files: [at('many/3')] });
    expect([await wrote([at('many/3')]), await wrote([at('many/5')])]).toEqual([true, false]);
  });

  it('goes with the last chat that could go back to it', async () => {
    const [first, second] = [await step(() => put('a', '1')), await step(() => put('a', '2'), { chat: 'b' })];
    const records = () => readdirSync(join(base, 'data', 'undo')).length;
    const tidy = (...chats: string[]) => {
      snapshots = createSnapshots({ dataRoot: join(base, 'data') });
      return snapshots.removeOld((id) => chats.includes(id));
    };
    await tidy('b');
    await back([second], undefined, 'b');
    expect([text('a'), records(), first.from < second.from]).toEqual(['1', 1, true]);
    await tidy();
    expect(records()).toBe(0);
  });
});

it.each([
  ['win32', 1, false],
  ['linux', 1, true],
  ['linux', 0, false], // as network disks tell it
])('on %s a file that looks born at %i like the one that it replaced was fetched: %s', async (platform, born, isFetched) => {
  const look = (inode: number, time: number): Look => ({ mode: 0o100644, size: 1, time, born, changed: time, inode });
  const by = [{ chat: 'a', since: 1000, home: '' }];
  const batches: Batch[] = [{ id: 2, by, changes: [['a', look(1, 1), look(2, 2000)]] }];
  vi.spyOn(process, 'platform', 'get').mockReturnValue(platform as NodeJS.Platform);
  const contents = { hashOf: () => undefined, isSame: () => false } as unknown as Contents;
  expect(ownChanges({ batches, contents }, 'a', [{ from: 1, to: 2 }])).toMatchObject([{ file: 'a', isFetched }]);
  vi.restoreAllMocks();
});

it('hundreds of photos that just went can all return, and make room after days', async () => {
  const day = 24 * 3_600_000;
  const went = new Map(['now', 'today', 'lately', 'long ago'].map((version, index) => [version, Date.now() - [0, 0.1, 6, 8][index]! * day]));
  mkdirSync(at('copies'));
  for (const version of went.keys()) {
    const size = 400 * 1024 ** 2;
    put(`copies/${version}`, '');
    truncateSync(at(`copies/${version}`), size);
    appendFileSync(at('copies.jsonl'), `${JSON.stringify({ version, hash: version, size })}\n`);
  }
  await createContents(folder).tidy(went, new Set());
  expect(readdirSync(at('copies')).sort()).toEqual(['lately', 'now', 'today']);
});

it('second names that are wanted again while others are given up stay', async () => {
  const contents = createContents(join(base, 'data'));
  const files = Array.from({ length: 3000 }, (_, index) => {
    put(`${index}`, 'x');
    return [at(`${index}`), lookAt(at(`${index}`))!] as const;
  });
  await contents.name(files);
  const tidying = contents.tidy(new Map(), new Set());
  while (contents.linked.size) await new Promise((done) => setImmediate(done));
  await contents.name(files);
  await tidying;
  expect(files.filter(([, look]) => contents.isHeld(look))).toHaveLength(files.length);
  await contents.tidy(new Map(), new Set());
  expect(readdirSync(join(base, 'data/links'))).toEqual([]);
});

onPosix.each([0, 0o444, 0o644])('what the agent did in a folder that it closed with rights %i is taken back', async (rights) => {
  for (const file of ['closed/a', 'closed/deep/b']) put(file, 'mine');
  const isRoot = process.geteuid!() === 0;
  // Nothing is closed to an administrator.
  if (isRoot) {
    for (const path of [base, ...readdirSync(base, { recursive: true, encoding: 'utf8' }).map((name) => join(base, name))]) chownSync(path, 65534, 65534);
    process.seteuid!(65534);
  }
  try {
    await step(() => {});
    const changed = await step(() => [put('closed/a', 'agent'), put('closed/new', 'agent'), rmSync(at('closed/deep/b'))]);
    const closed = await step(() => chmodSync(at('closed'), rights));
    for (const after of [0, 1, 2, 3]) {
      Object.assign(broken, { after, code: 'EIO' });
      await expect(back([changed, closed])).rejects.toThrow('broke');
      expect(lstatSync(at('closed')).mode & 0o777).toBe(rights);
    }
    Object.assign(broken, { after: Number.POSITIVE_INFINITY });
    await back([changed, closed]);
    expect([lstatSync(at('closed')).mode & 0o777, text('closed/a'), text('closed/deep/b'), readdirSync(at('closed'))]).toEqual([
      0o755,
      'mine',
      'mine',
      ['a', 'deep'],
    ]);
  } finally {
    if (isRoot) process.seteuid!(0);
  }
});
