import { execFileSync, spawnSync } from 'node:child_process';
import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  truncateSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { GIT_HEAVY, hasLinks, isPosix, onPosix, withLinks } from '@agent-vantle/system/testing';
import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import type { Snapshots } from '../tool';
import { createSnapshots } from './index';
import { filesOf } from './record';

let base: string;
let folder: string;
let snapshots: Snapshots;

const put = (file: string, text: string | Buffer) => {
  mkdirSync(dirname(join(folder, file)), { recursive: true });
  writeFileSync(join(folder, file), text);
};
const text = (file: string) => readFileSync(join(folder, file), 'utf8');
const take = async () => {
  const state = await snapshots.take(folder);
  if (!state) throw new Error('no snapshot');
  return state;
};
/** Takes everything back that changed since, or only these files. */
const back = async (from: string, files?: string[], named = files !== undefined) => {
  const to = await take();
  return snapshots.takeBack(folder, [{ from, to, files: files ?? (await snapshots.changed(folder, from, to)), named }]);
};
const diff = async (from: string) => snapshots.diff(folder, [{ from, files: await snapshots.changed(folder, from, await take()) }], true);

beforeEach(() => {
  base = mkdtempSync(join(tmpdir(), 'av-snapshots-'));
  folder = join(base, 'project');
  mkdirSync(folder);
  snapshots = createSnapshots({ dataRoot: base });
});
afterEach(() => rmSync(base, { recursive: true, force: true }));

describe('old states', () => {
  const repository = () => join(base, 'snapshots', readdirSync(join(base, 'snapshots'))[0]!);
  const git = (...args: string[]) => spawnSync('git', ['--git-dir', repository(), ...args]).status;
  const makeOld = (path: string) => {
    for (const name of readdirSync(path, { recursive: true, encoding: 'utf8' })) utimesSync(join(path, name), 1, 1);
  };

  it('go when no chat needs them, and the folder with its last chat', async () => {
    const states: string[] = [];
    for (const content of ['1', '2', '3']) {
      put('a.txt', content);
      states.push(await take());
    }
    await snapshots.keep(folder, states[0]!, 'ses_a');
    makeOld(repository());
    await createSnapshots({ dataRoot: base }).removeOld();
    // The last one is the folder's present state.
    expect(states.map((state) => git('cat-file', '-e', state.split('-')[0]!) === 0)).toEqual([true, false, true]);
    expect((await back(states[0]!)).files.map((row) => row.file)).toEqual(['a.txt']);
    expect(text('a.txt')).toBe('1');
    await expect(snapshots.changed(folder, states[1]!, states[2]!)).rejects.toThrow('no longer stored');

    await snapshots.forget('ses_a');
    makeOld(repository());
    await snapshots.removeOld();
    expect(existsSync(repository())).toBe(true);
    await createSnapshots({ dataRoot: base }).removeOld();
    expect(readdirSync(join(base, 'snapshots'))).toEqual([]);
  });
});

describe('snapshots', GIT_HEAVY, () => {
  /** Windows has no such names. */
  const odd = isPosix ? 'new/deep/nämé "x"\n.txt' : 'new/deep/nämé x.txt';

  it('tells what changed and puts it back byte for byte', async () => {
    const binary = Buffer.from([0, 255, 13, 10, 1]);
    put('.gitattributes', '* text=auto\n');
    put('windows.txt', 'one\r\ntwo\r\n');
    put('gone.txt', 'here\n');
    put('picture.bin', binary);
    put('run.sh', '#!/bin/sh\n');
    chmodSync(join(folder, 'run.sh'), 0o755);
    if (hasLinks) symlinkSync('gone.txt', join(folder, 'link'));
    else put('link', 'here\n');
    const before = await take();
    expect(await take()).toBe(before);

    put('windows.txt', 'one\r\n2\r\n');
    put(odd, 'diff --git a b\n-- x\n');
    put('picture.bin', 'text now');
    for (const name of ['gone.txt', 'link', 'run.sh']) rmSync(join(folder, name));
    const after = await take();

    expect((await snapshots.changed(folder, before, after)).sort()).toEqual(['gone.txt', 'link', odd, 'picture.bin', 'run.sh', 'windows.txt']);
    const rows = Object.fromEntries((await diff(before)).map((row) => [row.file, row]));
    expect(rows['windows.txt']).toMatchObject({ status: 'modified', additions: 1, deletions: 1 });
    expect(rows['windows.txt']!.patch).toContain('@@ -1,2 +1,2 @@\n one\r\n-two\r\n+2\r\n');
    expect(rows[odd]).toMatchObject({ status: 'added', additions: 2, deletions: 0 });
    expect(rows['gone.txt']).toMatchObject({ status: 'deleted', additions: 0, deletions: 1 });

    await back(before);
    expect(text('windows.txt')).toBe('one\r\ntwo\r\n');
    expect(readFileSync(join(folder, 'picture.bin'))).toEqual(binary);
    expect(text('link')).toBe('here\n');
    if (isPosix) expect(statSync(join(folder, 'run.sh')).mode & 0o111).not.toBe(0);
    expect(existsSync(join(folder, 'new'))).toBe(false);
    expect(filesOf(await take())).toBe(filesOf(before));
  });

  it('restores only the files asked for', async () => {
    put('mine', '1');
    put('theirs', '1');
    const before = await take();
    put('mine', '2');
    put('theirs', '2');
    expect((await snapshots.restore(folder, before, ['mine'])).files.map((row) => row.file)).toEqual(['mine']);
    expect([text('mine'), text('theirs')]).toEqual(['1', '2']);
  });

  withLinks("follows files, folders and links that take each other's place, and never writes through a link", async () => {
    const outside = join(base, 'outside');
    mkdirSync(outside);
    writeFileSync(join(outside, 'a'), 'outside');
    put('docs/a', 'inside');
    put('plan', 'a file');
    const before = await take();
    rmSync(join(folder, 'docs'), { recursive: true });
    symlinkSync(outside, join(folder, 'docs'));
    rmSync(join(folder, 'plan'));
    put('plan/b', 'in a folder');
    expect((await snapshots.changed(folder, before, await take())).sort()).toEqual(['docs', 'docs/a', 'plan', 'plan/b']);
    await back(before);
    expect([text('docs/a'), text('plan'), readFileSync(join(outside, 'a'), 'utf8')]).toEqual(['inside', 'a file', 'outside']);
    expect(filesOf(await take())).toBe(filesOf(before));
  });

  it("takes the agent's steps back and keeps what others wrote into the same files", async () => {
    const lines = (...changes: Record<number, string>[]) => Array.from({ length: 20 }, (_, at) => `${Object.assign({}, ...changes)[at] ?? at}\n`).join('');
    const [agent, person] = [{ 1: 'agent' }, { 15: 'person' }];
    const step = async (files: Record<string, string>) => {
      const from = await take();
      for (const [file, content] of Object.entries(files)) put(file, content);
      return { from, to: await take(), files: Object.keys(files) };
    };
    for (const file of ['apart', 'before', 'same.md', 'only']) put(file, lines());
    const first = await step({ apart: lines(agent), before: lines(agent), 'same.md': lines(agent), only: lines(agent), made: '1', unread: '1' });
    put('before', lines(agent, person));
    const second = await step({ before: lines(agent, person, { 8: 'again' }) });
    put('apart', lines(agent, person));
    put('same.md', lines({ 1: 'person' }));
    put('made', '1 and more');

    const { files: rows, stayed, asides } = await snapshots.takeBack(folder, [first, second]);
    expect([stayed, asides]).toEqual([['made'], [{ file: 'same.md', name: 'same (before undo).md' }]]);
    expect(rows.map((row) => row.file).sort()).toEqual(['apart', 'before', 'only', 'same.md', 'unread']);
    expect([text('apart'), text('before'), text('only'), text('same.md')]).toEqual([lines(person), lines(person), lines(), lines()]);
    expect(text('same (before undo).md')).toBe(lines({ 1: 'person' }));
    expect([text('made'), existsSync(join(folder, 'unread'))]).toEqual(['1 and more', false]);
  });

  it('takes back steps whose states were recorded without marks', async () => {
    put('edited', '1');
    put('gone/deep', '1');
    const from = await take();
    put('edited', '2');
    put('made/new', '2');
    rmSync(join(folder, 'gone'), { recursive: true });
    const to = await take();
    const files = await snapshots.changed(folder, from, to);
    const { lost, stayed, asides } = await snapshots.takeBack(folder, [{ from: filesOf(from), to: filesOf(to), files }]);
    expect([lost, stayed, asides, text('edited'), text('gone/deep'), readdirSync(folder).sort()]).toEqual([[], [], [], '1', '1', ['edited', 'gone']]);
  });

  it('leaves repositories in the folder untouched and still sees the files in them', async () => {
    const git = (cwd: string, ...args: string[]) => execFileSync('git', ['-c', 'user.name=a', '-c', 'user.email=a@b', ...args], { cwd, encoding: 'utf8' });
    put('a.txt', 'a\n');
    put('inner/b.txt', 'b\n');
    for (const place of [folder, join(folder, 'inner')]) git(place, 'init', '-q');
    git(folder, 'add', 'a.txt');
    git(folder, 'commit', '-qm', 'first');
    const state = () => [
      git(folder, 'status', '--porcelain'),
      readFileSync(join(folder, '.git/index')).toString('hex'),
      readdirSync(join(folder, '.git/objects')).join(),
    ];
    const own = state();

    const before = await take();
    put('inner/b.txt', 'changed\n');
    put('inner/c.txt', 'new\n');
    expect((await snapshots.changed(folder, before, await take())).sort()).toEqual(['inner/b.txt', 'inner/c.txt']);
    await back(before);
    expect(text('inner/b.txt')).toBe('b\n');
    expect(state()).toEqual(own);
    expect(existsSync(join(folder, 'inner/.git/HEAD'))).toBe(true);
  });

  it('leaves out what programs made, but not settings written by hand', async () => {
    put('.gitignore', '.env\ndist/\n');
    const before = await take();
    for (const file of ['node_modules/x/index.js', 'dist/out.js', 'sub/node_modules/y.js', '.env', 'sub/.env.local']) put(file, 'x');
    expect((await snapshots.changed(folder, before, await take())).sort()).toEqual(['.env', 'sub/.env.local']);

    // What the agent itself writes there is its change, and what commands lose there comes back.
    const start = await take();
    put('dist/out.js', 'changed');
    put('dist/new.js', 'x');
    rmSync(join(folder, '.env'));
    expect(await snapshots.changed(folder, start, await take(), ['dist/new.js'])).toEqual(['.env', 'dist/new.js']);
    rmSync(join(folder, 'node_modules'), { recursive: true });
    const { files, lost } = await back(start, ['dist/new.js', '.env'], false);
    expect(files.map((row) => row.file).sort()).toEqual(['.env', 'dist/new.js', 'dist/out.js']);
    expect([text('dist/out.js'), text('.env'), existsSync(join(folder, 'dist/new.js')), lost]).toEqual(['x', 'x', false, ['node_modules']]);
  });

  onPosix('gives files and folders their times and rights back', async () => {
    const paths = ['moved.txt', 'edited.txt', 'removed/key', 'opened'];
    for (const [index, file] of paths.entries()) {
      put(file, file);
      chmodSync(join(folder, file), 0o600);
      utimesSync(join(folder, file), 1.5e9, 1.5e9 + index + 0.123457);
    }
    chmodSync(join(folder, 'removed'), 0o700);
    mkdirSync(join(folder, 'empty'));
    const looks = () =>
      [...paths, 'removed', 'empty'].map((file) => [file, statSync(join(folder, file)).mode, paths.includes(file) && statSync(join(folder, file)).mtimeMs]);
    const former = looks();
    const before = await take();
    mkdirSync(join(folder, 'made/deep'), { recursive: true });
    renameSync(join(folder, 'moved.txt'), join(folder, 'made/deep/moved.txt'));
    put('edited.txt', 'by the agent');
    for (const name of ['removed', 'empty']) rmSync(join(folder, name), { recursive: true });
    chmodSync(join(folder, 'opened'), 0o644);
    const { files } = await back(before);
    expect(files.map((row) => row.file).sort()).toEqual([...paths].sort());
    expect(looks()).toEqual(former);
    expect(existsSync(join(folder, 'made'))).toBe(false);
  });

  it('moves back what was never stored, also where names were swapped or a folder took the place', async () => {
    const large = (file: string, size: number) => {
      put(file, file);
      truncateSync(join(folder, file), size * 1024 * 1024);
    };
    const start = (file: string) => readFileSync(join(folder, file)).subarray(0, file.length).toString();
    const names = ['one.mov', 'two.mov', 'three', 'four.mov'];
    for (const [index, file] of names.entries()) large(file, 21 + index);
    put('node_modules/x.js', 'x');
    const before = await take();
    const move = (from: string, to: string) => renameSync(join(folder, from), join(folder, to));
    move('one.mov', 'spare');
    move('two.mov', 'one.mov');
    move('spare', 'two.mov');
    move('three', 'spare');
    mkdirSync(join(folder, 'three'));
    move('spare', 'three/three');
    move('node_modules', 'three/node_modules');
    rmSync(join(folder, 'four.mov'));
    const to = await take();
    const steps = [{ from: before, to, files: await snapshots.changed(folder, before, to) }];
    expect((await snapshots.preview(folder, steps)).lost).toEqual(['four.mov']);
    const { lost, files } = await snapshots.takeBack(folder, steps);
    expect([lost, files.map((row) => row.file).sort()]).toEqual([['four.mov'], ['node_modules', 'one.mov', 'three', 'two.mov']]);
    expect(names.slice(0, 3).map(start)).toEqual(names.slice(0, 3));
    expect(readdirSync(folder).sort()).toEqual(['node_modules', 'one.mov', 'three', 'two.mov']);
  });

  it('tells a file that was only moved as one', async () => {
    for (const file of ['a.txt', 'b.txt', 'c.txt']) put(file, file === 'c.txt' ? 'other' : 'same');
    const before = await take();
    mkdirSync(join(folder, 'old'));
    for (const file of ['a.txt', 'c.txt']) renameSync(join(folder, file), join(folder, 'old', file));
    put('old/c.txt', 'edited since');
    const rows = (await diff(before)).map(({ file, status, from }) => [status, from, file]);
    expect(rows).toEqual([
      ['deleted', undefined, 'c.txt'],
      ['moved', 'a.txt', 'old/a.txt'],
      ['added', undefined, 'old/c.txt'],
    ]);
  });

  it('records at least what the agent names in a folder of too many files', async () => {
    snapshots = createSnapshots({ dataRoot: base, most: 20 });
    for (let index = 0; index < 30; index++) put(`many/${index}`, 'same');
    await take();
    const before = (await snapshots.cover(folder, ['many/3', 'many/new']))!;
    put('many/3', 'by the agent');
    put('many/new', 'by the agent');
    await snapshots.cover(folder, ['many/3', 'many/new']);
    expect(await snapshots.isWhole(folder)).toBe(false);
    expect((await back(before)).files.map((row) => row.file)).toEqual(['many/3', 'many/new']);
    expect([text('many/3'), existsSync(join(folder, 'many/new')), text('many/4')]).toEqual(['same', false, 'same']);
  });

  it('never removes or damages a file too large to keep, yet tells that it changed', async () => {
    put('video', 'small');
    put('old.mov', '');
    truncateSync(join(folder, 'old.mov'), 30 * 1024 * 1024);
    const before = await take();
    put('new.mov', '');
    truncateSync(join(folder, 'new.mov'), 30 * 1024 * 1024);
    put('old.mov', 'cut');
    truncateSync(join(folder, 'video'), 30 * 1024 * 1024);
    expect((await snapshots.changed(folder, before, await take())).sort()).toEqual(['new.mov', 'old.mov', 'video']);
    expect((await back(before)).files.map((row) => row.file)).toEqual(['video']);
    expect(text('video')).toBe('small');
    expect(text('old.mov')).toBe('cut');
    expect(existsSync(join(folder, 'new.mov'))).toBe(true);
  });

  it('takes a large file that was stored only later for the same one', async () => {
    const large = (file: string) => truncateSync(join(folder, file), 30 * 1024 * 1024);
    for (const file of ['trip.mov', 'film.mov']) {
      put(file, '');
      large(file);
    }
    const before = await take();
    mkdirSync(join(folder, 'old'));
    renameSync(join(folder, 'trip.mov'), join(folder, 'old/trip.mov'));
    const after = await take();
    await snapshots.cover(folder, ['old/trip.mov', 'film.mov']);
    expect(await snapshots.changed(folder, after, await take())).toEqual([]);
    const taken = await snapshots.takeBack(folder, [{ from: before, to: after, files: ['trip.mov', 'old/trip.mov'] }]);
    expect(taken).toMatchObject({ files: [{ file: 'trip.mov', from: 'old/trip.mov', status: 'moved' }], stayed: [], lost: [], asides: [] });
    expect([existsSync(join(folder, 'old')), statSync(join(folder, 'trip.mov')).size]).toEqual([false, 30 * 1024 * 1024]);
  });

  it('serves many callers at once, and a folder that holds its own data', async () => {
    snapshots = createSnapshots({ dataRoot: join(folder, 'home') });
    mkdirSync(join(folder, 'home'));
    put('a', '1');
    const states = await Promise.all(Array.from({ length: 8 }, () => snapshots.take(folder)));
    expect(new Set(states).size).toBe(1);
    expect(states[0]).toMatch(/^[0-9a-f]{40}-[0-9a-f]{40}$/);
  });

  it('goes on after a snapshot was cut off, and says so plainly without git', async () => {
    put('a', '1');
    const before = await take();
    const repository = join(base, 'snapshots', readdirSync(join(base, 'snapshots'))[0]!);
    for (const lock of ['index.lock', 'marks-index.lock']) writeFileSync(join(repository, lock), '');
    put('b', '2');
    expect(await createSnapshots({ dataRoot: base }).take(folder)).not.toBe(before);

    const path = process.env.PATH;
    process.env.PATH = base;
    try {
      expect(await createSnapshots({ dataRoot: base }).take(folder)).toBeNull();
    } finally {
      process.env.PATH = path;
    }
  });
});
