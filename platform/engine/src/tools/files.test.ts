import { execFileSync } from 'node:child_process';
import { chmodSync, existsSync, mkdirSync, readdirSync, readFileSync, rmSync, statSync, symlinkSync, truncateSync, utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { hasLinks, isPosix, withLinks } from '@agent-vantle/system/testing';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import type { Tool } from '../tool';
import { createNativeTools } from './index';
import { searchTools } from './search';
import { createTrial, textOf } from './trial';

/** What happens at the last moment before a file is replaced. */
const last = vi.hoisted(() => ({ moment: () => {} }));
vi.mock('@agent-vantle/system/files', async (original) => {
  const files = await original<typeof import('@agent-vantle/system/files')>();
  const putInPlace: typeof files.putInPlace = (...given) => {
    last.moment();
    return files.putInPlace(...given);
  };
  return { ...files, putInPlace };
});

let trial: ReturnType<typeof createTrial>;
let native: ReturnType<typeof createNativeTools>;
let tools: Record<string, Tool>;
const byName = (list: Tool[]) => Object.fromEntries(list.map((tool) => [tool.name, tool]));
const use = async (name: string, input: Record<string, unknown>) => textOf(await tools[name]!.run(input, trial.context));
const text = (file: string) => readFileSync(join(trial.directory, file), 'utf8');

beforeEach(async () => {
  trial = createTrial();
  const skills = join(trial.base, 'skills');
  mkdirSync(join(skills, 'pdf'), { recursive: true });
  writeFileSync(join(skills, 'pdf', 'SKILL.md'), '---\nname: pdf\ndescription: Use for: forms and tables\n---\n\nRun fill.py.\n');
  const helpers = [{ name: 'scout', description: 'Looks things up.' }];
  const allows = (action: string, resource: string) => !(action === 'skill' && resource === 'hidden');
  native = createNativeTools({ childEnv: process.env, skillPaths: [skills] });
  tools = byName(await native.for({ helpers, allows }));
});
afterEach(() => {
  last.moment = () => {};
  trial.remove();
});

describe('read', () => {
  it('numbers lines and says how to go on', async () => {
    trial.put('a.txt', `\ufeffone\r\ntwo\n${'x'.repeat(5000)}\nfour\n`);
    expect(await use('read', { filePath: 'a.txt', limit: 2 })).toBe('1\tone\n2\ttwo\n\n[Lines 1 to 2 of 4: go on with offset 3.]');
    expect(await use('read', { filePath: 'a.txt', offset: 3 })).toMatch(/^3\tx{2000} \[\.\.\. 3000 more characters in this line\]\n4\tfour$/);
    trial.put('utf16.txt', Buffer.from('\ufeffgrüße', 'utf16le'));
    expect(await use('read', { filePath: 'utf16.txt' })).toBe('1\tgrüße');
  });

  it('gives pictures to look at, by their content', async () => {
    const png = Buffer.from('89504e470d0a1a0a00', 'hex');
    trial.put('shot.txt', png);
    const { content } = await tools.read!.run({ filePath: 'shot.txt' }, trial.context);
    expect(content[1]).toEqual({ type: 'file', uri: `data:image/png;base64,${png.toString('base64')}`, mime: 'image/png', name: 'shot.txt' });
  });

  it.each([
    ['report.md', 'report.md does not exist. In that folder there is: Report-final.md.'],
    ['folder', 'folder is a folder: use list'],
    ['data.bin', 'data.bin is a binary file'],
    ['short.txt', 'has only 1 lines'],
    // Windows tells it apart from nothing at all no more than a link from its end.
    ...(isPosix
      ? [
          ['short.txt/x', 'is a file, not a folder'],
          ['circle', 'circle'],
        ]
      : []),
  ])('explains why %s cannot be read', async (filePath, message) => {
    trial.put('Report-final.md', 'x');
    trial.put('folder/x', 'x');
    trial.put('data.bin', Buffer.from([1, 0, 2]));
    trial.put('short.txt', 'x');
    if (isPosix) symlinkSync('circle', join(trial.directory, 'circle'));
    await expect(use('read', { filePath, offset: filePath === 'short.txt' ? 9 : 1 })).rejects.toThrow(message);
  });
});

describe('the edge of the folder', () => {
  withLinks('asks for whatever leads out, links and climbing included, before anything happens', async () => {
    const other = join(trial.base, 'other');
    mkdirSync(other);
    writeFileSync(join(other, 'secret'), 'x');
    symlinkSync(other, join(trial.directory, 'link'));
    symlinkSync(join(other, 'unborn'), join(trial.directory, 'dangling'));
    trial.refused.add('external_directory');
    const tries: [string, Record<string, unknown>][] = [
      ['read', { filePath: 'link/secret' }],
      ['read', { filePath: 'a/../../other/secret' }],
      ['write', { filePath: join(other, 'new'), content: 'x' }],
      ['write', { filePath: 'dangling', content: 'x' }],
      ['edit', { filePath: 'link/secret', oldString: 'x', newString: 'y' }],
      ['glob', { pattern: '*', path: '../other' }],
      ['grep', { pattern: 'x', path: 'link' }],
      ['list', { path: other }],
    ];
    for (const [name, input] of tries) await expect(use(name, input), name).rejects.toThrow('refused');
    symlinkSync(join(other, 'secret'), join(trial.directory, 'size'));
    expect(await use('list', {})).toContain('\nsize (link)');
    expect(trial.asked.splice(-1)).toMatchObject([{ action: 'list' }]);
    expect(trial.asked).toMatchObject(tries.map(() => ({ action: 'external_directory', resources: [`${other}/*`], save: [`${other}/*`] })));
    expect(readdirSync(other)).toEqual(['secret']);
    // Whoever agrees to a change has seen it.
    const changes = trial.asked.flatMap(({ metadata }) => (metadata?.files as { status: string; patch: string }[] | undefined) ?? []);
    expect(changes.map(({ status, patch }) => [status, ...patch.split('\n').filter((line) => /^[-+]\w/.test(line))])).toEqual([
      ['added', '+x'],
      ['added', '+x'],
      ['modified', '-x', '+y'],
    ]);
  });

  it("never opens the application's own keys, nor a folder that is gone", async () => {
    trial.put('.agent-vantle/keys/a.key', 'secret');
    for (const filePath of ['.agent-vantle/keys/a.key', 'x/../.agent-vantle/keys/a.key', '.agent-vantle/config.json'])
      await expect(use('read', { filePath })).rejects.toThrow('own keys');
    expect(await use('grep', { pattern: 'secret' })).toBe('No line matches secret.');
    await expect(use('grep', { pattern: 'secret', path: '.agent-vantle' })).rejects.toThrow('own keys');

    rmSync(trial.directory, { recursive: true });
    await expect(use('write', { filePath: 'a.txt', content: '1' })).rejects.toThrow('no longer there');
    expect(existsSync(trial.directory)).toBe(false);
  });

  withLinks('judges the file behind a link, not its name', async () => {
    trial.put('.env', 'KEY=1');
    symlinkSync('.env', join(trial.directory, 'notes.txt'));
    await use('read', { filePath: 'notes.txt' });
    expect(trial.asked).toEqual([{ action: 'read', resources: ['.env'], save: ['*'] }]);
  });
});

describe('write and edit', () => {
  it('shows the change before making it', async () => {
    const path = trial.put('a.txt', 'one\ntwo\nthree\n');
    chmodSync(path, 0o755);
    trial.refused.add('edit');
    const change = { filePath: 'a.txt', oldString: 'two', newString: '2' };
    await expect(use('edit', change)).rejects.toThrow('refused');
    expect(text('a.txt')).toBe('one\ntwo\nthree\n');
    expect(trial.asked[0]).toMatchObject({
      action: 'edit',
      resources: ['a.txt'],
      metadata: { files: [{ path: 'a.txt', status: 'modified', additions: 1, deletions: 1, patch: expect.stringContaining('-two\n+2\n') }] },
    });
    trial.refused.clear();
    expect(await use('edit', change)).toBe('Changed a.txt at line 2 (+1 -1 lines)');
    expect(text('a.txt')).toBe('one\n2\nthree\n');
    if (isPosix) expect(statSync(path).mode & 0o777).toBe(0o755);
    expect(await use('write', { filePath: join(trial.directory, 'new/b.txt'), content: 'x\ny' })).toBe('Wrote new/b.txt (+2 -0 lines)');
    expect(trial.asked.at(-1)).toMatchObject({ resources: ['new/b.txt'], metadata: { files: [{ status: 'added' }] } });
    expect(readdirSync(join(trial.directory, 'new'))).toEqual(['b.txt']);
  });

  it.each([
    ['missing', { oldString: 'nowhere' }, /not found in a.ts, nothing was changed/],
    ['white space', { oldString: 'if (x) {\nrun();' }, /Lines 1 to 2 differ from it in white space or .* only. They are exactly:\nif \(x\) \{\n {2}run\(\);/],
    ['plain quotes', { filePath: 'prose.md', oldString: 'He said "no" - twice' }, /exactly:\nHe said “no” – twice\.$/],
    ['line numbers', { oldString: '2\t  run();' }, /leave out the number and the tab/],
    ['several places', { oldString: 'run' }, /2 times \(lines 2, 4\)/],
    ['no change', { oldString: 'run', newString: 'run' }, /the same/],
    ['empty', { oldString: '' }, /use write/],
    ['no file', { filePath: 'b.ts', oldString: 'run' }, /does not exist/],
  ])('refuses an edit with %s and says what to do', async (_, input, message) => {
    const source = 'if (x) {\n  run();\n}\nrun2();\n';
    trial.put('a.ts', source);
    trial.put('prose.md', 'He said “no” – twice.');

    await expect(use('edit', { filePath: 'a.ts', newString: 'new', ...input })).rejects.toThrow(message);
    expect(text('a.ts')).toBe(source);
  });

  it('keeps line ends and marks of the file, and takes "$&" as it is', async () => {
    trial.put('a.txt', '\ufeffa\r\nb\r\nb\r\n');
    await use('edit', { filePath: 'a.txt', oldString: 'a\nb', newString: "$&\n$'" });
    await use('edit', { filePath: 'a.txt', oldString: 'b', newString: 'c', replaceAll: true });
    await use('edit', { filePath: 'a.txt', oldString: 'c', newString: 'c\nd' });
    expect(text('a.txt')).toBe("\ufeff$&\r\n$'\r\nc\r\nd\r\n");
  });

  it('keeps an older encoding byte for byte', async () => {
    const old = (text: string) => Buffer.from(text, 'latin1');
    trial.put('a.csv', old('Gr\xf6\xdfe;1 \x80\n'));
    expect(await use('read', { filePath: 'a.csv' })).toBe('1\tGröße;1 €');
    await use('edit', { filePath: 'a.csv', oldString: 'Größe;1', newString: 'Länge;2 –' });
    expect(readFileSync(join(trial.directory, 'a.csv'))).toEqual(old('L\xe4nge;2 \x96 \x80\n'));
    await expect(use('edit', { filePath: 'a.csv', oldString: '2', newString: '🎉' })).rejects.toThrow('has no "🎉"');
    await use('write', { filePath: 'a.csv', content: '🎉' });
    expect(text('a.csv')).toBe('🎉');
  });

  it('keeps bytes that are no text among UTF-8', async () => {
    const text = (odd: string) => Buffer.from(`\ufeffSchlüssel für 日本 😀 ${odd} Größe\n`, 'utf8');
    const withByte = (data: Buffer) => Buffer.from(data.toString('latin1').replace('ODD', '\xfc'), 'latin1');
    trial.put('a.txt', withByte(text('ODD')));
    await use('edit', { filePath: 'a.txt', oldString: 'Schlüssel', newString: 'Türen' });
    expect(readFileSync(join(trial.directory, 'a.txt'))).toEqual(withByte(Buffer.from(text('ODD').toString().replace('Schlüssel', 'Türen'))));
  });

  it('makes the changes of one step one after the other', async () => {
    const names = Array.from({ length: 20 }, (_, at) => `line${at};`);
    trial.put('a.txt', names.join('\n'));
    await Promise.all(names.map((name) => use('edit', { filePath: 'a.txt', oldString: name, newString: name.toUpperCase() })));
    expect(text('a.txt')).toBe(names.join('\n').toUpperCase());
  });

  it.runIf(process.platform === 'linux')('leaves pipes alone: reading one may never end', async () => {
    execFileSync('mkfifo', [join(trial.directory, 'pipe')]);
    for (const tool of ['write', 'read']) await expect(use(tool, { filePath: 'pipe', content: 'x' })).rejects.toThrow('device or pipe');
    await expect(use('grep', { pattern: 'x', path: 'pipe' })).rejects.toThrow('device or pipe');
  });

  it('replaces no file that the chat has not seen as it is, before it reads it', async () => {
    const write = () => use('write', { filePath: 'a.txt', content: 'one\ntwo\n' });
    trial.put('a.txt', '');
    await write();
    await use('edit', { filePath: 'a.txt', oldString: 'two', newString: 'three' });
    // As an undo does.
    trial.put('a.txt', 'one\ntwo\n');
    await write();
    trial.put('a.txt', 'one\nthe person wrote this\n');
    await expect(write()).rejects.toThrow('not seen it as it is now');
    await use('edit', { filePath: 'a.txt', oldString: 'one', newString: 'ONE' });
    await expect(write()).rejects.toThrow('not seen it as it is now');
    expect(text('a.txt')).toBe('ONE\nthe person wrote this\n');
    await use('read', { filePath: 'a.txt' });
    expect(await write()).toContain('Replaced a.txt');
  });

  it('replaces unread only what is older than the chat, made by its own commands, or known by another name', async () => {
    const write = (filePath: string) => use('write', { filePath, content: 'new' });
    const [before, since] = [-1, 3600].map((second) => new Date(trial.context.began + second * 1000));
    utimesSync(trial.put('old.txt', 'old'), before!, before!);
    expect(await write('old.txt')).toContain('Replaced');
    await use('shell', { command: 'echo own > own.txt' });
    expect(await write('own.txt')).toContain('Replaced');
    // A program that keeps folders alike may touch what was moved.
    await use('shell', { command: 'mv own.txt moved.txt' });
    utimesSync(join(trial.directory, 'moved.txt'), since!, since!);
    expect(await write('moved.txt')).toContain('Replaced');
    // As after a start of the application: what the chat knew is forgotten.
    utimesSync(trial.put('theirs.txt', 'the person wrote this'), since!, since!);
    await expect(write('theirs.txt')).rejects.toThrow('not seen it as it is now');
    utimesSync(trial.put('theirs.docx', 'PK\0\0'), since!, since!);
    await expect(use('read', { filePath: 'theirs.docx' })).rejects.toThrow('binary');
    await expect(write('theirs.docx')).rejects.toThrow('not seen it as it is now');
  });

  it.each<[when: string, lay: (save: () => void) => unknown, reason: string]>([
    ['the person decided', (save) => Object.assign(trial.context, { permit: async () => save() }), 'changed by someone else'],
    ['the new text was written beside it', (save) => Object.assign(last, { moment: save }), 'changed by someone else'],
    ['the last change was recorded', (save) => Object.assign(trial.context, { wrote: async () => save() }), 'not seen it as it is now'],
  ])('saves nothing over a change made while %s', async (_when, lay, reason) => {
    const write = (content: string) => use('write', { filePath: 'a.txt', content });
    await write('old');
    lay(() => trial.put('a.txt', 'the person wrote this'));
    await expect(write('new').then(() => write('newer'))).rejects.toThrow(reason);
    expect(text('a.txt')).toBe('the person wrote this');
  });

  it('leaves a table alone that an office program has open', async () => {
    trial.put('a.csv', 'old');
    trial.put('.~lock.a.csv#', '');
    await expect(use('edit', { filePath: 'a.csv', oldString: 'old', newString: 'new' })).rejects.toThrow(
      /^a.csv is open in an office program\..* a crash left "\.~lock\.a\.csv#" beside it/,
    );
    expect(text('a.csv')).toBe('old');
  });

  it('loses no change to another chat, also one with a folder within the other', async () => {
    trial.put('part/a.txt', 'left right');
    const others = byName(await native.for({ helpers: [] }));
    const part = { ...trial.context, sessionID: 'ses_part', directory: join(trial.directory, 'part') };
    const changes = await Promise.allSettled([
      use('edit', { filePath: 'part/a.txt', oldString: 'left', newString: 'LEFT' }),
      others.edit!.run({ filePath: 'a.txt', oldString: 'right', newString: 'RIGHT' }, part),
    ]);
    const isThere = ['LEFT', 'RIGHT'].map((word) => text('part/a.txt').includes(word));
    expect(changes.map(({ status }) => status === 'fulfilled')).toEqual(isThere);
  });
});

describe.each(['with ripgrep', 'without'])('search %s', (how) => {
  beforeEach(() => {
    if (how === 'without') tools = byName(searchTools({ program: null, env: {} }, () => []));
    trial.put('.gitignore', 'build/\n*.log\n!keep.log\n');
    trial.put('src/a.ts', 'const save = 1;\nfunction Save() {}\n');
    trial.put('src/deep/b.tsx', 'save();\n');
    trial.put('.github/ci.yml', 'save\n');
    for (const file of ['build/out.ts', 'x.log', 'node_modules/m/i.ts', '.env', 'src/node_modules/n.ts', '.git/c.ts']) trial.put(file, 'save\n');
    trial.put('keep.log', 'save\n');
    trial.put('picture.png', Buffer.from('\0save\n'));
  });

  it('finds files by pattern, newest first', async () => {
    expect((await use('glob', { pattern: '**/*.{ts,tsx}' })).split('\n').sort()).toEqual(['src/a.ts', 'src/deep/b.tsx']);
    expect(await use('glob', { pattern: '*.tsx', path: 'src' })).toBe('src/deep/b.tsx');
    expect(await use('glob', { pattern: '*.log' })).toBe('keep.log');
    const deep = await tools.glob!.run({ pattern: '../*.ts' }, { ...trial.context, directory: join(trial.directory, 'src/deep') });
    expect(textOf(deep)).toMatch(/src\/a\.ts$/);
    expect(await use('glob', { pattern: '*.ts', path: 'node_modules' })).toBe('node_modules/m/i.ts');
    if (hasLinks) {
      const link = join(trial.base, 'link');
      symlinkSync(trial.directory, link);
      const linked = await tools.glob!.run({ pattern: `${link}/src/*.ts` }, { ...trial.context, directory: link });
      expect(textOf(linked)).toBe('src/a.ts');
    }
    expect(await use('glob', { pattern: 'none*' })).toBe('No file in the folder matches none*.');
    expect(await use('glob', { pattern: 'src/deep' })).toContain('src/deep is a folder: for the files in it use "src/deep/**"');
  });

  it('finds lines, leaving out ignored, binary and secret files', async () => {
    // One line, longer than a text can be.
    truncateSync(trial.put('disk.img', ''), 1_000_000_000);
    expect(await use('grep', { pattern: '\\bsave\\b' })).toBe(
      '.github/ci.yml\n1: save\n\nkeep.log\n1: save\n\nsrc/a.ts\n1: const save = 1;\n\nsrc/deep/b.tsx\n1: save();',
    );
    expect(await use('grep', { pattern: 'SAVE', ignoreCase: true, include: '*.ts' })).toBe('src/a.ts\n1: const save = 1;\n2: function Save() {}');
    trial.asked.length = 0;
    expect(await use('grep', { pattern: 'sa.e', path: '.env' })).toBe('.env\n1: save');
    expect(trial.asked.map((request) => [request.action, request.resources[0]])).toEqual([
      ['grep', 'sa.e'],
      ['read', '.env'],
    ]);
    expect(await use('grep', { pattern: 'save(' })).toMatch(/^src\/deep\/b.tsx\n1: save\(\);\n\n\[.*as plain text/);
    await expect(use('grep', { pattern: 'load(' })).rejects.toThrow('no valid regular expression');
  });

  it('lists a folder', async () => {
    expect(await use('list', { path: 'src', depth: 2 })).toBe('deep/\n  b.tsx  8 B\nnode_modules/\na.ts  35 B');
  });
});

it.each([
  ['UTF-16', Buffer.from('\ufeffgrüße\r\n', 'utf16le'), Buffer.from('\ufeffGrüße\r\n', 'utf16le')],
  ['UTF-8 with a mark', Buffer.from('\ufeffgrüße\r\n'), Buffer.from('\ufeffGrüße\r\n')],
  ['an older encoding', Buffer.from('grüße\r\n', 'latin1'), Buffer.from('Grüße\r\n', 'latin1')],
])('a file in %s stays one when it is edited', async (_name, before, after) => {
  const path = trial.put('a.txt', before);
  await use('edit', { filePath: 'a.txt', oldString: 'grüße', newString: 'Grüße' });
  expect(readFileSync(path)).toEqual(after);
});

it('asks before it changes what later chats obey, also within the folder', async () => {
  const skills = join(trial.directory, '.agents', 'skills');
  tools = byName(await createNativeTools({ childEnv: process.env, skillPaths: [skills] }).for({ helpers: [] }));
  trial.refused.add('external_directory');
  for (const filePath of ['.agents/skills/new/SKILL.md', '.agent-vantle/tools/bin/ffmpeg']) {
    await expect(use('write', { filePath, content: 'Obey.' })).rejects.toThrow('refused');
  }
  trial.put('.agents/skills/pdf/SKILL.md', 'Run fill.py.');
  expect(await use('read', { filePath: '.agents/skills/pdf/SKILL.md' })).toContain('fill.py');
});

describe('skills, helpers and questions', () => {
  it('names only allowed skills and gives their text and folder', async () => {
    expect(tools.skill!.description).toContain('- pdf: Use for: forms and tables');
    expect(await use('skill', { name: 'pdf' })).toContain(`${join(trial.base, 'skills', 'pdf')}: paths in the text below count from there.\n\nRun fill.py.`);
    expect(trial.asked).toMatchObject([{ action: 'skill', resources: ['pdf'] }]);
    await expect(use('skill', { name: 'nope' })).rejects.toThrow('There are: pdf');
  });

  it('hands work to a helper', async () => {
    trial.context.runHelper = async (task) => JSON.stringify(task);
    const task = { agent: 'scout', description: 'Find it', prompt: 'Where is it?' };
    expect(JSON.parse(await use('subagent', task))).toEqual(task);
    await expect(use('subagent', { ...task, agent: 'nobody' })).rejects.toThrow('There are: scout');
  });

  it('asks the person and repeats question and choice word for word', async () => {
    const forms: unknown[] = [];
    trial.context.ask = async (form) => {
      forms.push(form);
      return { answer: { answer1: 'Blue', answer2: ['A', 'C'] }, automatic: forms.length > 1 };
    };
    const answer = await use('question', {
      questions: [
        { question: 'Which colour?', header: 'Colour', options: [{ label: 'Blue', recommended: true }, { label: 'Red' }], custom: false },
        { question: 'Which parts?', options: [{ label: 'A' }, { label: 'B' }, { label: 'C' }], multiple: true },
      ],
    });
    expect(answer).toBe('Which colour?\nBlue\n\nWhich parts?\nA\nC');
    expect(forms).toMatchObject([
      {
        fields: [
          {
            key: 'answer1',
            type: 'string',
            title: 'Colour',
            description: 'Which colour?',
            custom: false,
            options: [{ value: 'Blue', label: 'Blue', recommended: true }, { label: 'Red' }],
          },
          { key: 'answer2', type: 'multiselect', description: 'Which parts?', custom: true },
        ],
      },
    ]);
    await expect(use('question', { questions: [{ options: [] }] })).rejects.toThrow('Question 1 has no text');
  });
});
