import { execFileSync, spawnSync } from 'node:child_process';
import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  truncateSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import type { Snapshots } from '../tool';
import { createSnapshots } from './index';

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
    expect(states.map((state) => git('cat-file', '-e', state) === 0)).toEqual([true, false, true]);
    expect((await snapshots.restore(folder, states[0]!)).map((row) => row.file)).toEqual(['a.txt']);
    expect(text('a.txt')).toBe('1');
    await expect(snapshots.diff(folder, states[1]!)).rejects.toThrow('no longer stored');

    await snapshots.forget('ses_a');
    makeOld(repository());
    await snapshots.removeOld();
    expect(existsSync(repository())).toBe(true);
    await createSnapshots({ dataRoot: base }).removeOld();
    expect(readdirSync(join(base, 'snapshots'))).toEqual([]);
  });
});

describe('snapshots', () => {
  it('tells what changed and puts it back byte for byte', async () => {
    const binary = Buffer.from([0, 255, 13, 10, 1]);
    put('.gitattributes', '* text=auto\n');
    put('windows.txt', 'one\r\ntwo\r\n');
    put('gone.txt', 'here\n');
    put('picture.bin', binary);
    put('run.sh', '#!/bin/sh\n');
    chmodSync(join(folder, 'run.sh'), 0o755);
    symlinkSync('gone.txt', join(folder, 'link'));
    const before = await take();
    expect(await take()).toBe(before);

    put('windows.txt', 'one\r\n2\r\n');
    put('new/deep/nämé "x"\n.txt', 'diff --git a b\n-- x\n');
    put('picture.bin', 'text now');
    for (const name of ['gone.txt', 'link', 'run.sh']) rmSync(join(folder, name));
    const after = await take();

    expect((await snapshots.changed(folder, before, after)).sort()).toEqual([
      'gone.txt',
      'link',
      'new/deep/nämé "x"\n.txt',
      'picture.bin',
      'run.sh',
      'windows.txt',
    ]);
    const rows = Object.fromEntries((await snapshots.diff(folder, before)).map((row) => [row.file, row]));
    expect(rows['windows.txt']).toMatchObject({ status: 'modified', additions: 1, deletions: 1 });
    expect(rows['windows.txt']!.patch).toContain('@@ -1,2 +1,2 @@\n one\r\n-two\r\n+2\r\n');
    expect(rows['new/deep/nämé "x"\n.txt']).toMatchObject({ status: 'added', additions: 2, deletions: 0 });
    expect(rows['gone.txt']).toMatchObject({ status: 'deleted', additions: 0, deletions: 1 });

    await snapshots.restore(folder, before);
    expect(text('windows.txt')).toBe('one\r\ntwo\r\n');
    expect(readFileSync(join(folder, 'picture.bin'))).toEqual(binary);
    expect(text('link')).toBe('here\n');
    expect(statSync(join(folder, 'run.sh')).mode & 0o111).not.toBe(0);
    expect(existsSync(join(folder, 'new'))).toBe(false);
    expect(await take()).toBe(before);
  });

  it('restores only the files asked for', async () => {
    put('mine', '1');
    put('theirs', '1');
    const before = await take();
    put('mine', '2');
    put('theirs', '2');
    expect((await snapshots.restore(folder, before, ['mine'])).map((row) => row.file)).toEqual(['mine']);
    expect([text('mine'), text('theirs')]).toEqual(['1', '2']);
  });

  it("follows files, folders and links that take each other's place, and never writes through a link", async () => {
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
    await snapshots.restore(folder, before);
    expect([text('docs/a'), text('plan'), readFileSync(join(outside, 'a'), 'utf8')]).toEqual(['inside', 'a file', 'outside']);
    expect(await take()).toBe(before);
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

    const { files: rows, stayed } = await snapshots.takeBack(folder, [first, second]);
    expect(stayed).toBe(true);
    expect(rows.map((row) => row.file).sort()).toEqual(['apart', 'before', 'only', 'same.md', 'unread']);
    expect([text('apart'), text('before'), text('only'), text('same.md')]).toEqual([lines(person), lines(person), lines(), lines()]);
    expect(text('same (before undo).md')).toBe(lines({ 1: 'person' }));
    expect([text('made'), existsSync(join(folder, 'unread'))]).toEqual(['1 and more', false]);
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
    await snapshots.restore(folder, before);
    expect(text('inner/b.txt')).toBe('b\n');
    expect(state()).toEqual(own);
    expect(existsSync(join(folder, 'inner/.git/HEAD'))).toBe(true);
  });

  it('leaves out what programs made, but not settings written by hand', async () => {
    put('.gitignore', '.env\ndist/\n');
    const before = await take();
    for (const file of ['node_modules/x/index.js', 'dist/out.js', 'sub/node_modules/y.js', '.env', 'sub/.env.local']) put(file, 'x');
    expect((await snapshots.changed(folder, before, await take())).sort()).toEqual(['.env', 'sub/.env.local']);

    // Unless the agent itself writes there.
    const covered = await snapshots.cover(folder, ['dist/out.js', 'dist/new.js', '.env']);
    put('dist/out.js', 'changed');
    put('dist/new.js', 'x');
    expect(await snapshots.cover(folder, ['dist/new.js'])).not.toBeNull();
    expect(await snapshots.changed(folder, covered!, await take())).toEqual(['dist/new.js', 'dist/out.js']);
    await snapshots.restore(folder, covered!, ['dist/out.js', 'dist/new.js']);
    expect([text('dist/out.js'), existsSync(join(folder, 'dist/new.js'))]).toEqual(['x', false]);
    expect(await snapshots.cover(folder, ['dist/out.js'])).toBeNull();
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
    expect((await snapshots.restore(folder, before)).map((row) => row.file)).toEqual(['video']);
    expect(text('video')).toBe('small');
    expect(text('old.mov')).toBe('cut');
    expect(existsSync(join(folder, 'new.mov'))).toBe(true);
  });

  it('serves many callers at once, and a folder that holds its own data', async () => {
    snapshots = createSnapshots({ dataRoot: join(folder, 'home') });
    mkdirSync(join(folder, 'home'));
    put('a', '1');
    const states = await Promise.all(Array.from({ length: 8 }, () => snapshots.take(folder)));
    expect(new Set(states).size).toBe(1);
    expect(states[0]).toMatch(/^[0-9a-f]{40}$/);
  });

  it('goes on after a snapshot was cut off, and says so plainly without git', async () => {
    put('a', '1');
    const before = await take();
    const repository = join(base, 'snapshots', readdirSync(join(base, 'snapshots'))[0]!);
    writeFileSync(join(repository, 'index.lock'), '');
    expect(await createSnapshots({ dataRoot: base }).take(folder)).toBe(before);

    const path = process.env.PATH;
    process.env.PATH = base;
    try {
      expect(await createSnapshots({ dataRoot: base }).take(folder)).toBeNull();
    } finally {
      process.env.PATH = path;
    }
  });
});
