import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, vi } from 'vitest';
import { writeInto } from './write-into';

vi.mock('node:fs', async (original) => {
  const fs = await original<typeof import('node:fs')>();
  const writeFileSync: typeof fs.writeFileSync = (path, data, options) => {
    if (data !== 'too long') return fs.writeFileSync(path, data, options);
    fs.writeFileSync(path, 'too', options);
    throw Object.assign(new Error('no space left'), { code: 'ENOSPC' });
  };
  return { ...fs, writeFileSync };
});

it('leaves the document as it was, and nothing beside it, when the disk fills up', () => {
  const folder = mkdtempSync(join(tmpdir(), 'av-full-'));
  writeFileSync(join(folder, 'letter.txt'), 'Dear Ann');
  expect(() => writeInto(folder, join(folder, 'letter.txt'), 'too long')).toThrow('no space');
  expect([readdirSync(folder), readFileSync(join(folder, 'letter.txt'), 'utf8')]).toEqual([['letter.txt'], 'Dear Ann']);
  rmSync(folder, { recursive: true });
});
