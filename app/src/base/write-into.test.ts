/** The folder is the attacker's: whatever lies in it, nothing outside is touched. */
import { chmodSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, realpathSync, renameSync, rmSync, statSync, symlinkSync, writeFileSync } from 'node:fs';
import { copyFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { hasLinks, onPosix, withLinks } from '@agent-vantle/system/testing';
import { afterEach, beforeEach, describe, expect, it, test } from 'vitest';
import { fillInto, isWindowsTrap, makeFolderIn, placeIn, writeInto } from './write-into';
import { watchWriting } from './written-files';

let home: string;
let project: string;
/**
 * Only builds a path below the project; nothing is created.
 */
const at = (...names: string[]) => join(project, ...names);
/**
 * Lists the whole neighbouring folder with contents, so a file added there shows up just like a
 * changed one.
 */
const outside = () => readdirSync(join(home, 'outside')).map((name) => [name, readFileSync(join(home, 'outside', name), 'utf8')]);

beforeEach(() => {
  // The system's temporary folder may itself lie behind a link. With the real path, the paths that
  // the tests expect equal those that `writeInto` returns.
  home = realpathSync(mkdtempSync(join(tmpdir(), 'av-write-')));
  project = join(home, 'project');
  mkdirSync(at('real'), { recursive: true });
  mkdirSync(join(home, 'outside'));
  writeFileSync(join(home, 'outside/key'), 'mine');
});
afterEach(() => rmSync(home, { recursive: true, force: true }));

describe.runIf(hasLinks)('no link leads out', () => {
  // `lay` runs within the test, once `beforeEach` has made a new project. Link targets are
  // relative to the link's own folder, so "../outside" leads from the project to its neighbour.
  const attacks: [name: string, lay: () => void, path: string][] = [
    ['a file that is a link', () => symlinkSync('../outside/key', at('page.png')), 'page.png'],
    ['a link to nothing yet', () => symlinkSync('../outside/new', at('page.png')), 'page.png'],
    ['a link to a link', () => [symlinkSync('two', at('one')), symlinkSync('../outside/key', at('two'))], 'one'],
    ['a folder that is a link', () => symlinkSync('../outside', at('work')), 'work/key'],
    ['a folder to make below a link', () => symlinkSync('../outside', at('work')), 'work/a/b/key'],
    ['a folder that is a link to nothing', () => symlinkSync('../outside/new', at('work')), 'work/key'],
    ['a link in a circle', () => symlinkSync('loop', at('loop')), 'loop'],
    ['steps upwards', () => {}, 'real/../../outside/key'],
    ['steps upwards behind a link', () => symlinkSync('../outside', at('work')), 'work/../../outside/key'],
    ['a full path', () => {}, '/../outside/key'],
  ];
  it.each(attacks)('%s', async (_name, lay, path) => {
    lay();
    // Glued together by hand, because `join` would resolve the ".." steps before the tested code
    // could see them. A leading slash only marks the case that uses a full path.
    const target = path.startsWith('/') ? join(home, 'outside/key') : `${project}/${path}`;
    expect(() => writeInto(project, target, 'theirs')).toThrow();
    await expect(fillInto(project, target, async (draft) => writeFileSync(draft, 'theirs'))).rejects.toThrow();
    expect(() => makeFolderIn(project, target)).toThrow();
    // Throwing isn't enough: a call could write first and fail afterwards.
    expect(outside()).toEqual([['key', 'mine']]);
  });

  it('while the folder is exchanged for a link as the file is being written', async () => {
    mkdirSync(at('work'));
    writeFileSync(at('work/key'), 'old');
    // The exchange happens inside the callback, after the target was first looked at and before
    // the draft takes its place.
    await fillInto(project, at('work/key'), async (draft) => {
      // With "wx" the write fails if the draft already exists, so the callback must get a name
      // that is still free.
      writeFileSync(draft, 'theirs', { flag: 'wx' });
      renameSync(at('work'), at('moved'));
      symlinkSync('../outside', at('work'));
    }).catch(() => {});
    // Whether the call fails is left open, as its error is swallowed above. What counts is that
    // nothing outside changed and no draft stayed in the moved folder.
    expect(outside()).toEqual([['key', 'mine']]);
    expect(readdirSync(at('moved'))).toEqual(['key']);
  });
});

it('leaves alone what all chats use, but for whoever opened a folder there', () => {
  // Neither file exists at this point, so the refusal has to come from the path alone.
  for (const path of ['.agent-vantle/tools/bin/ffmpeg', '.agent-vantle/config.json']) {
    expect(() => writeInto(project, at(path), 'theirs')).toThrow('leads out of the folder');
  }
  mkdirSync(at('.agent-vantle/tools/mine'), { recursive: true });
  // The same area is open to writing when the given folder itself lies in it.
  writeInto(at('.agent-vantle/tools/mine'), at('.agent-vantle/tools/mine/notes.txt'), 'mine');
});

withLinks('a link inside the folder is followed, and stays one', () => {
  symlinkSync('real', at('short'));
  // Neither "new" nor the file exists below "real" yet; the write has to make the folder too.
  writeInto(project, at('short/new/a.txt'), 'x');
  symlinkSync('real/new/a.txt', at('a.txt'));
  expect(writeInto(project, at('a.txt'), 'y')).toBe(at('real/new/a.txt'));
  // If the link had been replaced by a plain file, the second read would still give "x".
  expect([readFileSync(at('a.txt'), 'utf8'), readFileSync(at('real/new/a.txt'), 'utf8')]).toEqual(['y', 'y']);
});

onPosix.each([0o600, 0o664, 0o755])('a file of mode %o keeps it', (mode) => {
  writeFileSync(at('book.xlsx'), 'old');
  chmodSync(at('book.xlsx'), mode);
  writeInto(project, at('book.xlsx'), 'new');
  // The mask cuts off the bits for the file type, which `mode` holds as well.
  expect(statSync(at('book.xlsx')).mode & 0o777).toBe(mode);
});

it('what fails on the way leaves the old file and nothing beside it', async () => {
  writeFileSync(at('a.txt'), 'old');
  // Leaves a half-written draft behind, as a disk that fills up would.
  const half = async (draft: string) => {
    writeFileSync(draft, 'ne');
    throw new Error('The disk is full.');
  };
  await expect(fillInto(project, at('a.txt'), half)).rejects.toThrow('The disk is full.');
  expect(() => writeInto(project, at('real'), 'x')).toThrow('real is a folder, not a file.');
  expect(() => writeInto(project, at('a.txt/b'), 'x')).toThrow('is a file, not a folder.');
  // "real" comes from `beforeEach`; a leftover draft would be a third name.
  expect([readdirSync(project), readFileSync(at('a.txt'), 'utf8')]).toEqual([['a.txt', 'real'], 'old']);
});

// Three ways to lose the file that was found: new contents in it, another file under its name, or
// no file at all.
describe.each<[what: string, save: () => void]>([
  ['saved it', () => writeFileSync(at('plan.docx'), 'theirs')],
  ['saved it beside and renamed it', () => [writeFileSync(at('new'), 'theirs'), renameSync(at('new'), at('plan.docx'))]],
  ['moved it away', () => renameSync(at('plan.docx'), at('theirs.docx'))],
])('what somebody else left when they %s meanwhile stays', (_what, save) => {
  const files = () => readdirSync(project, { withFileTypes: true }).map((entry) => [entry.name, entry.isFile() && readFileSync(at(entry.name), 'utf8')]);
  const refused = 'plan.docx was changed by someone else meanwhile';
  let theirs: ReturnType<typeof files>;
  const meanwhile = () => {
    save();
    // Taken right after the other's change, so comparing with it later also reveals a draft left
    // behind.
    theirs = files();
  };
  beforeEach(() => writeFileSync(at('plan.docx'), 'old'));

  it('while a file is filled', async () => {
    const fill = async (draft: string) => {
      meanwhile();
      writeFileSync(draft, 'mine');
    };
    await expect(fillInto(project, at('plan.docx'), fill)).rejects.toThrow(refused);
    expect(files()).toEqual(theirs);
  });

  it('while a tool call works on what it found', async () => {
    const { done, written } = watchWriting(async () => {
      // Has to come before the other's change: the later `writeInto` is refused because the file
      // no longer is what this call found.
      placeIn(project, at('plan.docx'));
      meanwhile();
      writeInto(project, at('plan.docx'), 'mine');
    });
    await expect(done).rejects.toThrow(refused);
    // A refused write mustn't be reported as written either.
    expect([files(), written.size]).toEqual([theirs, 0]);
    // The next call works on what is there now, and may write it twice.
    await watchWriting(async () => ['mine', 'again'].map((text) => writeInto(project, at('plan.docx'), text))).done;
    expect(readFileSync(at('plan.docx'), 'utf8')).toBe('again');
  });
});

// The marks carry the document's name in full or, after "~$", without its first two letters:
// "report.docx" gives "~$port.docx".
it.each(['.~lock.report.docx#', '~$report.docx', '~$port.docx'])('a document that an office program has open, as %s tells, stays as it is', (mark) => {
  writeFileSync(at('report.docx'), 'old');
  writeFileSync(at(mark), '');
  expect(() => writeInto(project, at('report.docx'), 'new')).toThrow('report.docx is open in an office program.');
  expect(readFileSync(at('report.docx'), 'utf8')).toBe('old');
  // The mark holds up only its own document, not others in the folder.
  writeInto(project, at('other.docx'), 'new');
});

it('of writers that want a name for themselves, one gets it', async () => {
  writeFileSync(at('source'), 'x');
  // All five start before any is awaited, so they compete for the name. With `fresh`, a name that
  // is taken is an error instead of a file to replace.
  const writes = Array.from({ length: 5 }, () => fillInto(project, at('copy'), (draft) => copyFile(at('source'), draft), { fresh: true }));
  // Runs that succeed add nothing, so four codes out of five runs mean exactly one winner.
  const failures = (await Promise.allSettled(writes)).flatMap((run) => (run.status === 'rejected' ? [run.reason.code] : []));
  expect(failures).toEqual(Array(4).fill('EEXIST'));
});

test('names that mean something else on Windows are known', () => {
  // Device names count in any letter case and with any ending; a colon, or a dot or space at the
  // end, also changes what is meant.
  const traps = ['NUL', 'con.txt', 'Com1.tar.gz', 'LPT¹', 'a.txt:hidden', 'a.txt::$DATA', 'run.exe.', 'run.exe ', 'C:x', 'aux .txt'];
  // Near misses that have to pass: "com10" and "console" only begin like device names.
  const names = ['nullable.ts', 'console.log', 'com10.txt', '.env', 'a b.txt', 'naïve.md'];
  expect([traps.filter(isWindowsTrap), names.filter(isWindowsTrap)]).toEqual([traps, []]);
});
