/*
 * Tests the downloads, the media tools, Node.js with the render engines, the tool versions, the
 * video kit and the registry, mostly with real files and processes. A local HTTP server hands out
 * whatever a test puts in a shared map and notes each path asked for, while the code under test
 * sees only https addresses that a wrapped fetch leads there. Each test gets a new home folder
 * under one temporary base, and the map and the notes are emptied before it. Sources made by serve
 * carry the true digest of their bytes, so a test breaks one thing at a time by changing such a
 * source. Tests that need a POSIX shell, or Python and ffprobe, are skipped where these are
 * absent.
 */
import { execFileSync, spawnSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { chmodSync, createWriteStream, existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, statSync, symlinkSync, writeFileSync } from 'node:fs';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { delimiter, dirname, join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { isPosix, onPosix } from '@agent-vantle/system/testing';
import { afterAll, beforeAll, beforeEach, describe, expect, test } from 'vitest';
import { ZipFile } from 'yazl';
import type { Reporter } from '../error-reporter';
import { TooLarge, unpackZip } from './archive';
import { createDownloads, UNREACHED } from './downloads';
import { createEngines } from './engines';
import { createMedia, type MediaOptions } from './media';
import { nodeDist } from './node-dist';
import { createRegistry, videoKitRow } from './registry';
import type { Source, ToolSource } from './sources';
import { clean, createVersions, type VersionOptions } from './versions';
import { createVideoKit, videoDetail } from './video-kit';

const HOST = 'https://downloads.test';
/**
 * Made while the module loads, because the video kit's tests use it to look for Python before any
 * hook has run; home exists only from beforeEach on.
 */
const base = mkdtempSync(join(tmpdir(), 'av-tools-'));
const files = new Map<string, Buffer>();
/**
 * The paths in the order of the requests. Tests compare the whole list to show that something was
 * fetched once, or not again.
 */
const asked: string[] = [];
let server: Server;
let home: string;

beforeAll(async () => {
  server = createServer((request, response) => {
    const path = request.url!;
    asked.push(path);
    // The answer is a relative address: /moved/tool leads to ../tool, which is /tool. The
    // downloader therefore has to resolve it against the address it asked, and must do so with the
    // https one to go on.
    if (path.startsWith('/moved/')) return response.writeHead(302, { location: `../${path.slice(7)}` }).end();
    if (path === '/plain-http') return response.writeHead(302, { location: 'http://downloads.test/tool' }).end();
    // Leads to itself, so only a limit on the number of redirects ends the download.
    if (path === '/round') return response.writeHead(302, { location: '/round' }).end();
    const file = files.get(path.slice(1));
    // An unknown path gets 404 without headers. The length of a known one is sent because the
    // progress in percent needs a total.
    response.writeHead(file ? 200 : 404, file && { 'content-length': file.length }).end(file);
  });
  // Port 0 lets the system pick a free one, which is known only after listening; toServer
  // therefore reads it at each call.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
});
afterAll(() => server.close());

beforeEach(() => {
  home = mkdtempSync(join(base, 'home-'));
  files.clear();
  // The array is emptied in place, since the server's handler and the tests hold the same one.
  asked.length = 0;
});

/** The downloads' addresses are https; here they lead to the server above. */
const toServer = ((address: string, options: RequestInit) =>
  fetch(address.replace(HOST, `http://127.0.0.1:${(server.address() as AddressInfo).port}`), options)) as typeof fetch;
/**
 * This one instance serves most tests; the test of a changing release makes its own to step in
 * between the requests.
 */
const downloads = createDownloads({ fetch: toServer });

const digest = (bytes: Buffer) => createHash('sha256').update(bytes).digest('hex');

/** Puts a file on the server. */
function serve(name: string, content: Buffer | string): Source {
  // The digest is taken from the same bytes that are served, so the source is right until a test
  // alters it or the map.
  const bytes = Buffer.from(content);
  files.set(name, bytes);
  return { url: `${HOST}/${name}`, sha256: digest(bytes) };
}

async function zip(entries: Record<string, string>): Promise<Buffer> {
  const archive = new ZipFile();
  // The mode marks a regular file with execute rights for all, so the unpacking test can see
  // whether these rights survive.
  for (const [path, content] of Object.entries(entries)) archive.addBuffer(Buffer.from(content), path, { mode: 0o100755 });
  // Without end() the output stream would not finish, and the pipeline below would wait forever.
  archive.end();
  const file = join(mkdtempSync(join(base, 'zip-')), 'a.zip');
  await pipeline(archive.outputStream, createWriteStream(file));
  return readFileSync(file);
}

/**
 * Makes an executable file with its folders. The rights are set in a separate step, as those given
 * at creation are narrowed by the process's umask.
 */
function program(file: string, script: string): string {
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, script);
  chmodSync(file, 0o755);
  return file;
}

/**
 * The options come last, so a test can replace any default, such as the platform or the search
 * path, while the tools folder stays inside the test's home.
 */
const media = (options: Partial<MediaOptions> = {}) =>
  createMedia({ toolsHome: join(home, 'tools'), resourcesDir: join(home, 'resources'), downloads, version: () => '1.2.3', ...options });

describe('downloads', () => {
  // The folder is expected to hold the file alone, so a partial file under another name would be
  // noticed too. The folder bin doesn't exist beforehand.
  test('a checked file lands whole, after a redirect, and tells how far it is', async () => {
    const source = serve('tool', 'x'.repeat(300_000));
    const lines: string[] = [];
    await downloads.fetchFile({ ...source, url: `${HOST}/moved/tool` }, join(home, 'bin', 'tool'), { label: 'Tool', log: (line) => lines.push(line) });
    expect(readdirSync(join(home, 'bin'))).toEqual(['tool']);
    expect(lines.at(-1)).toBe('Tool 100%');
  });

  // Each row turns a good source into one that fails at a single point: digest, checksum list,
  // status, protocol or number of redirects.
  test.each<[string, (source: Source) => Source, string]>([
    ['a changed file', (source) => ({ ...source, sha256: 'a'.repeat(64) }), 'the download did not match its sha256'],
    ['no checksum', (source) => ({ url: source.url, checksums: `${HOST}/sums` }), 'there is no checksum for tool'],
    ['a missing file', (source) => ({ ...source, url: `${HOST}/none` }), `download failed 404: ${HOST}/none`],
    ['a redirect off https', (source) => ({ ...source, url: `${HOST}/plain-http` }), 'download refused, as it is not https: http://downloads.test/tool'],
    ['a redirect without end', (source) => ({ ...source, url: `${HOST}/round` }), `download failed, as it is redirected without end: ${HOST}/round`],
  ])('%s leaves nothing', async (_what, change, message) => {
    // The list names only another file, so the second row finds the list but no line for tool.
    files.set('sums', Buffer.from(`${'a'.repeat(64)}  other\n`));
    await expect(downloads.fetchFile(change(serve('tool', 'x')), join(home, 'tool'))).rejects.toThrow(message);
    // Home itself is the target folder here, so an empty listing shows that neither the file nor a
    // partial one is left.
    expect(readdirSync(home)).toEqual([]);
  });

  test('a release that changes between its checksums and its file is asked for once more', async () => {
    const bytes = Buffer.from('new');
    files.set('tool', bytes);
    let lists = 0;
    const changing = createDownloads({
      fetch: (async (address: string, options: RequestInit) => {
        // The first list (lists is 0) carries a wrong digest, the second the right one, as if the
        // release had changed in between. The star before the name is the mark for binary mode in
        // sha256sum lists, and must not be taken as part of the name.
        if (address.endsWith('/sums')) files.set('sums', Buffer.from(`${lists++ ? digest(bytes) : 'b'.repeat(64)} *tool\n`));
        return toServer(address, options);
      }) as typeof fetch,
    });
    await changing.fetchFile({ url: `${HOST}/tool`, checksums: `${HOST}/sums` }, join(home, 'tool'));
    // Exactly two lists: the mismatch was worth one more try, and that try read the checksums anew
    // instead of using the old ones.
    expect(lists).toBe(2);
  });

  test('an archive is unpacked within its limits', async () => {
    const archive = join(home, 'a.zip');
    // Two million equal letters compress to very little, so the limit below is exceeded by the
    // unpacked size, not by that of the archive.
    writeFileSync(archive, await zip({ 'top/bin/run': 'x'.repeat(2_000_000), 'top/b': 'b' }));
    // With strip 1 the first folder goes: top/bin/run lands as out/bin/run.
    await unpackZip(archive, join(home, 'out'), { strip: 1 });
    if (isPosix) expect(statSync(join(home, 'out', 'bin', 'run')).mode & 0o111).toBe(0o111);
    // 2,000,000 bytes are over the limit of 1,048,576, and the message tells the limit in MB. The
    // next line allows one entry where the archive has two.
    await expect(unpackZip(archive, join(home, 'small'), { maxBytes: 1_048_576 })).rejects.toThrow(new TooLarge('more than 1 MB'));
    await expect(unpackZip(archive, join(home, 'few'), { maxEntries: 1 })).rejects.toThrow(TooLarge);
  });
});

describe('media tools', () => {
  // The failing tool comes last among the sources, so the result is not ok although the two before
  // it are installed and stay so.
  test('on Windows the missing ones are fetched once, and a failure waits for the next start', async () => {
    const sources: ToolSource[] = [
      {
        key: 'ffmpeg',
        label: 'ffmpeg',
        source: serve('ffmpeg.zip', await zip({ 'build/bin/ffmpeg.exe': 'x' })),
        dir: 'ffmpeg',
        probe: 'ffmpeg/bin/ffmpeg.exe',
      },
      { key: 'model', label: 'Whisper model', source: serve('model', 'm'), dir: 'whisper', probe: 'whisper/ggml-base.bin', raw: true },
      { key: 'ytdlp', label: 'yt-dlp', source: { url: `${HOST}/none`, sha256: 'a'.repeat(64) }, dir: 'yt-dlp', probe: 'yt-dlp/yt-dlp.exe', raw: true },
    ];
    const tools = media({ platform: 'win32', sources });
    const lines: string[] = [];
    const log = (line: string) => lines.push(line);
    // Both calls run at once, yet the messages below appear one time each, so they share one run
    // and get the same result.
    expect(await Promise.all([tools.ensure(log), tools.ensure(log)])).toEqual([{ ok: false }, { ok: false }]);
    // Progress lines end in a percent sign and depend on how the data arrives, so they are left
    // out of the comparison.
    expect(lines.filter((line) => !line.endsWith('%'))).toEqual([
      'Fetching ffmpeg...',
      'ffmpeg ready.',
      'Fetching Whisper model...',
      'Whisper model ready.',
      'Fetching yt-dlp...',
      `Could not fetch yt-dlp: download failed 404: ${HOST}/none (will retry next launch)`,
    ]);
    expect(tools.resolveBinaries()).toMatchObject({ ffmpeg: join(home, 'tools/ffmpeg/bin/ffmpeg.exe'), ytdlp: null });
    // From here on only the third call counts. It asks for the missing tool alone, because the
    // probes of the others exist. The bytes now served still don't fit the digest; the request is
    // what matters.
    asked.length = 0;
    files.set('none', Buffer.from('x'));
    await tools.ensure(log);
    expect(asked).toEqual(['/none']);
  });

  // An ffmpeg in the project could be anybody's file, so it must not run just because the search
  // path reaches the working folder.
  onPosix('a program in the working folder is never taken, nor one behind a link to it', () => {
    const project = join(home, 'project');
    program(join(project, 'ffmpeg'), '');
    program(join(home, 'system', 'ffprobe'), '');
    mkdirSync(join(home, 'links'));
    symlinkSync(join(project, 'ffmpeg'), join(home, 'links', 'ffmpeg'));
    const real = program(join(home, 'last', 'ffmpeg'), '');
    // An empty entry and a dot both mean the working folder, the third names it outright, and the
    // link in the fourth leads back to it. So the ffmpeg in last is the first that may be taken.
    const PATH = ['', '.', project, join(home, 'links'), join(home, 'last')].join(delimiter);
    const tools = media({ env: { PATH }, cwd: () => project, systemDirs: [join(home, 'system')], platform: 'linux' });
    // ffprobe is on no folder of the search path and is found in systemDirs.
    expect(tools.resolveBinaries()).toEqual({ ffmpeg: real, ffprobe: join(home, 'system/ffprobe'), whisper: null, ytdlp: null, model: null });
    // The search path starts with four folders of the application's own, hence the slice. Of the
    // person's five entries, the three that mean the project are dropped.
    const env = tools.env();
    // The person's own programs keep their order, and what lies elsewhere comes after them.
    expect(env.PATH!.split(delimiter).slice(4)).toEqual([
      join(home, 'links'),
      join(home, 'last'),
      nodeDist('linux', process.arch, join(home, 'tools')).bin,
      join(home, 'system'),
    ]);
    expect(env).toMatchObject({ FFMPEG: real, HYPERFRAMES_VERSION: '1.2.3', HYPERFRAMES_SKIP_SKILLS: '1' });
  });

  // The folder system holds ffmpeg but also an older choice of python3 and node. Moving it to the
  // front for ffmpeg's sake would hide the ones in pyenv.
  onPosix("the agent's shell finds the person's python and node first, wherever ffmpeg lies", () => {
    const [pyenv, system] = [join(home, 'pyenv'), join(home, 'system')];
    for (const name of ['python3', 'node']) for (const folder of [pyenv, system]) program(join(folder, name), `echo ${folder}\n`);
    program(join(system, 'ffmpeg'), '');
    const own = nodeDist('linux', 'x64', join(home, 'tools'));
    // The private Node.js is present too, and its folder still comes after both of the person's.
    program(own.node, 'echo own\n');
    const tools = media({ env: { PATH: [pyenv, system].join(delimiter) }, systemDirs: [system], platform: 'linux', arch: 'x64' });
    // The environment is taken before ffprobe is installed and is not renewed, as with an engine
    // that is already running. The late program is found because its folder was on the path before
    // it existed.
    const before = { ...process.env, ...tools.env() };
    expect(before.PATH!.split(delimiter).slice(4)).toEqual([pyenv, system, own.bin]);
    // What is installed while the agent's engine runs is there for its next command.
    program(join(home, 'tools/ffmpeg/bin/ffprobe'), '#!/bin/sh\necho late\n');
    expect(execFileSync('/bin/sh', ['-c', 'ffprobe'], { env: before, encoding: 'utf8' })).toBe('late\n');
  });

  // Windows treats Path and PATH as one variable, so adding the second beside the first would
  // leave it open which one a child process gets. The separator follows the given platform, not
  // the computer that runs the test.
  test('Windows keeps its own name for the search path', () => {
    const tools = media({ platform: 'win32', env: { Path: 'C:\\x' } });
    expect(tools.env()).not.toHaveProperty('PATH');
    expect(tools.env().Path!.split(';')).toEqual(expect.arrayContaining([tools.shimDir, 'C:\\x']));
  });

  onPosix('a command runs its script whatever its folder is called', () => {
    const tools = media();
    // In double quotes a shell would still expand $HOME and the backticks and end at the inner
    // quote, so the path works only if these are escaped.
    const script = program(join(home, 'a $HOME `x` "b"', 'say.sh'), 'echo "$1"\n');
    tools.installShimFor('say', '/bin/sh', script);
    expect(execFileSync(join(tools.shimDir, 'say'), ['two words'], { encoding: 'utf8' })).toBe('two words\n');
    // Windows paths leave two files: one for a POSIX shell, where C:\Python becomes /c/Python, and
    // a .cmd with CRLF line ends for the command prompt.
    tools.installShimFor('win', 'C:\\Python\\python.exe', 'D:\\a\\b.py');
    expect(readFileSync(join(tools.shimDir, 'win'), 'utf8')).toBe('#!/bin/sh\nexec "/c/Python/python.exe" "/d/a/b.py" "$@"\n');
    expect(readFileSync(join(tools.shimDir, 'win.cmd'), 'utf8')).toBe('@echo off\r\n"C:\\Python\\python.exe" "D:\\a\\b.py" %*\r\n');
  });

  // The last line of stderr becomes the error's message and also reaches the log. A program that
  // says nothing is told by its exit code.
  onPosix('a failing program is told by its last line', async () => {
    const lines: string[] = [];
    await expect(media().run('/bin/sh', ['-c', 'echo one >&2; echo "the reason" >&2; exit 3'], {}, (line) => lines.push(line))).rejects.toThrow('the reason');
    await expect(media().run('/bin/sh', ['-c', 'exit 3'])).rejects.toThrow('exit 3');
    expect(lines.at(-1)).toBe('the reason');
  });
});

test.each([
  ['darwin', 'arm64', 'node-v22.23.3-darwin-arm64', 'bin/node'],
  ['win32', 'x64', 'node-v22.23.3-win-x64', 'node.exe'],
  ['freebsd', 'ia32', 'node-v22.23.3-linux-x64', 'bin/node'],
])('Node.js for %s on %s', (platform, arch, name, node) => {
  const dist = nodeDist(platform, arch, '/tools');
  expect(dist).toMatchObject({ name, node: join('/tools/node', name, node) });
  // The in check narrows the union to a source with a digest. A source with a checksum list would
  // give false and fail the match.
  expect('sha256' in dist.source && dist.source.sha256).toMatch(/^[0-9a-f]{64}$/);
});

describe('render engines and their Node.js', () => {
  /** A Node.js distribution whose program writes down how it was called. */
  function nodeArchive(): Source {
    // Only the name is used, so the tools folder doesn't matter. The archive's top folder must
    // carry this name, as a real distribution does.
    const { name } = nodeDist(process.platform, process.arch, '');
    const folder = mkdtempSync(join(base, 'node-'));
    // Each call is written down before the check for the file fail, so a failing call is counted
    // as well. The path of home is fixed when the script is made, so nodeArchive has to be called
    // inside a test.
    program(join(folder, name, 'bin', 'node'), `#!/bin/sh\necho "$@" >> "${home}/calls"\n[ ! -e "${home}/fail" ] || { echo "no browser" >&2; exit 1; }\n`);
    execFileSync('tar', ['-czf', join(folder, 'node.tar.gz'), '-C', folder, name]);
    return serve('node.tar.gz', readFileSync(join(folder, 'node.tar.gz')));
  }
  const calls = () =>
    existsSync(join(home, 'calls'))
      ? readFileSync(join(home, 'calls'), 'utf8')
          .trim()
          .split('\n')
          .map((line) => line.replace(/^\S+\//, ''))
      : [];

  onPosix('one download serves everybody, and a version is prepared once', async () => {
    const engines = createEngines({ media: media(), downloads, skills: {} as never, version: () => '1.2.3', plugin: null, nodeSource: nodeArchive() });
    const [first, second] = await Promise.all([engines.ensureNode(() => {}), engines.ensureNode(() => {})]);
    expect(first).toEqual(second);
    expect(asked).toEqual(['/node.tar.gz']);
    // From now on the program exits with 1, so the preparation fails and must not be noted as
    // done.
    writeFileSync(join(home, 'fail'), '');
    await expect(engines.ensureRenderEngines(() => {})).rejects.toThrow('no browser');
    expect(engines.prepared()).toBe(false);
    // The calls of the failed attempt go as well, so the list below holds only what comes after
    // it.
    execFileSync('rm', [join(home, 'fail'), join(home, 'calls')]);
    // Two rounds but one call for each engine: the second round sees that this version is
    // prepared.
    for (let time = 0; time < 2; time += 1) await engines.ensureRenderEngines(() => {});
    expect(calls()).toEqual(['npx-cli.js -y hyperframes@1.2.3 browser ensure', 'npx-cli.js -y -p @remotion/cli@1.2.3 remotion browser ensure']);
  });

  onPosix('a step that fails is told, and the others still run', async () => {
    const engines = createEngines({
      media: media(),
      downloads,
      skills: {} as never,
      version: () => '1.2.3',
      plugin: null,
      nodeSource: { url: `${HOST}/none`, sha256: 'a'.repeat(64) },
    });
    // The program writes its second argument to a file; called as python -c code, that is the
    // code, in which the names of the models can be found.
    const python = program(join(home, 'python'), `#!/bin/sh\necho "$2" > "${home}/models"\n`);
    const failed: string[] = [];
    await engines.ensureAll(
      python,
      () => {},
      (step) => failed.push(step),
    );
    // Only the engines fail, since their Node.js answers 404. The models are fetched all the same,
    // and the state file notes them alone, so the engines are still open for a later run.
    expect(failed).toEqual(['engines']);
    expect(readFileSync(join(home, 'models'), 'utf8')).toContain('["small","medium"]');
    expect(JSON.parse(readFileSync(join(home, 'tools/video-engines.json'), 'utf8'))).toEqual({ models: 'small,medium' });
  });
});

describe('tool versions', () => {
  // Prepared tools and reported failures go into the one list done, so a test sees both and their
  // order. Given options replace the defaults, of which inUse names hyperframes alone.
  function versions(options: Partial<VersionOptions> & { answer?: string } = {}) {
    const done: string[] = [];
    const made = createVersions({
      toolsHome: home,
      site: 'https://site.test',
      askService: async () => ({ status: 200, headers: {}, text: options.answer ?? '' }),
      prefetch: async (tool) => void done.push(tool),
      inUse: (tool) => tool === 'hyperframes',
      log: () => {},
      report: (tool, _version, error) => done.push(`${tool}: ${(error as Error).message}`),
      ...options,
    });
    return { ...made, done };
  }
  const manifest = (tools: object, version = 1) => JSON.stringify({ version, tools });

  test('a version in use is prepared before it is taken up', async () => {
    const { sync, done, version } = versions({ answer: manifest({ hyperframes: '0.9.0', '@remotion/cli': '4.0.1', 'rea-agents': 'v7' }) });
    expect(await sync()).toEqual(['hyperframes@0.9.0', '@remotion/cli@4.0.1']);
    expect(done).toEqual(['hyperframes']);
    expect([version('hyperframes'), version('rea-agents')]).toEqual(['0.9.0', '6.4.0']);
  });

  // Both instances share one home. The first can't prepare 0.9.0 and stays at the built-in
  // version, but the wish is kept on disk; the second gets no answer from the site and takes it up
  // from there.
  test('one that can’t be prepared is tried again, also without the site', async () => {
    const failing = versions({ answer: manifest({ hyperframes: '0.9.0' }), prefetch: () => Promise.reject(new Error('offline')) });
    expect(await failing.sync()).toEqual([]);
    expect(failing.done).toEqual(['hyperframes: offline']);
    expect(failing.version('hyperframes')).toBe('0.8.116');
    expect(await versions({ askService: () => Promise.reject(new Error('offline')) }).sync()).toEqual(['hyperframes@0.9.0']);
  });

  // A manifest of another format version, text that is no JSON, and JSON that is no object. None
  // of them may leave a file behind.
  test.each([manifest({ hyperframes: '0.9.0' }, 2), '<html>', 'null'])('an answer like %s changes nothing', async (answer) => {
    expect(await versions({ answer }).sync()).toEqual([]);
    expect(existsSync(join(home, 'tool-versions.json'))).toBe(false);
  });

  test('only known tools with whole versions count', () => {
    // Refused are a version of two parts, one inside an array, and a tool that isn't known.
    expect(clean({ hyperframes: '1.2', '@remotion/cli': ['1.2.3'], 'rea-agents': '1.2.3', other: '1.2.3' })).toEqual({ 'rea-agents': '1.2.3' });
  });
});

describe('the video kit', () => {
  // Only checks that are present and failed are told: the first call lacks opencv and the filters
  // altogether and still reads ok. A failed filter check replaces the ok of ffmpeg with its
  // detail.
  test('its state in one sentence', () => {
    const used = { source: 'system', path: '/usr/bin/ffmpeg' } as const;
    const ok = { ok: true };
    const python = { ok: true, detail: '3.11' };
    expect(videoDetail({ ffmpeg: ok, ffprobe: ok, python, numpy: ok }, used)).toBe('ffmpeg (system, /usr/bin/ffmpeg): ok. Python 3.11: ok.');
    const checks = { ffmpeg: ok, ffmpeg_filters: { ok: false, detail: 'no ass' }, python, numpy: { ok: false }, opencv: { ok: false } };
    expect(videoDetail(checks, used)).toBe('ffmpeg (system, /usr/bin/ffmpeg): filters no ass. Python 3.11: missing numpy, opencv.');
  });

  /** The real Python and ffmpeg of this computer, and packages from a folder in the place of the package index. */
  const python = createMedia({ toolsHome: base, resourcesDir: base, downloads, version: () => '' }).systemPython();
  // Decided while the tests are collected, as skipIf needs the answer then. ensurepip is tried
  // because some systems ship Python without it, and a private environment gets its pip from
  // there.
  const equipped = spawnSync('ffprobe', ['-version']).status === 0 && spawnSync(python ?? 'python3', ['-c', 'import ensurepip']).status === 0;
  test.skipIf(!equipped)('"Install video tools" ends in "Ready"', async () => {
    const wheels = join(home, 'wheels');
    mkdirSync(wheels);
    // The package's name and the module it brings can differ: opencv_python is imported as cv2.
    // The versions are part of the file names that pip reads.
    const modules = {
      numpy: ['numpy', '1.26.4'],
      faster_whisper: ['faster_whisper', '1.1.1'],
      requests: ['requests', '2.32.3'],
      opencv_python: ['cv2', '4.10.0.84'],
    };
    for (const [name, [module, version]] of Object.entries(modules)) {
      const info = `${name}-${version}.dist-info`;
      // The least that pip accepts as a wheel: an empty module and its metadata. The tag in WHEEL
      // agrees with the one in the file name.
      const wheel = await zip({
        [`${module}.py`]: '',
        [`${info}/METADATA`]: `Metadata-Version: 2.1\nName: ${name}\nVersion: ${version}\n`,
        [`${info}/WHEEL`]: 'Wheel-Version: 1.0\nRoot-Is-Purelib: true\nTag: py3-none-any\n',
        [`${info}/RECORD`]: '',
      });
      writeFileSync(join(wheels, `${name}-${version}-py3-none-any.whl`), wheel);
    }
    // The script checks the programs and modules for real, but prints a line before its JSON, so
    // whoever reads the answer has to take the last line. A missing node doesn't count against
    // ready.
    program(
      join(home, 'resources/skills/footage-editing/scripts/videotools.py'),
      `import importlib, json, os, platform, subprocess, sys
def runs(name):
    return {"ok": subprocess.run([os.environ.get(name.upper(), name), "-version"], capture_output=True).returncode == 0, "detail": ""}
def imports(name):
    try:
        importlib.import_module(name)
        return {"ok": True, "detail": ""}
    except ImportError as error:
        return {"ok": False, "detail": str(error)}
checks = {"ffmpeg": runs("ffmpeg"), "ffprobe": runs("ffprobe"), "python": {"ok": True, "detail": platform.python_version()},
          "numpy": imports("numpy"), "faster_whisper": imports("faster_whisper"), "opencv": imports("cv2"), "node": {"ok": False}}
checks["ready"] = all(check["ok"] for name, check in checks.items() if name != "node")
print("checking")
print(json.dumps(checks))
`,
    );
    // Child processes inherit these. The computer's own pip settings are shut out, and the index
    // is a local port where no answer is expected, so the first install fails quickly and without
    // the network.
    Object.assign(process.env, { PIP_CONFIG_FILE: '/dev/null', PIP_FIND_LINKS: '', PIP_INDEX_URL: 'http://127.0.0.1:9/', PIP_RETRIES: '1' });
    const tools = media();
    const reports: Parameters<Reporter['report']>[0][] = [];
    // push returns the new length, so the result is true, as the reporter's type wants a boolean.
    const report: Reporter['report'] = (entry) => reports.push(entry) > 0;
    const noNode = { url: `${HOST}/none`, sha256: 'a'.repeat(64) };
    const engines = createEngines({ media: tools, downloads, skills: {} as never, version: () => '1.2.3', plugin: null, nodeSource: noNode });
    const kit = createVideoKit({ media: tools, engines, downloads, report });
    const registry = createRegistry({ kits: [videoKitRow(kit)], report });
    const lines: string[] = [];
    registry.onProgress((id, line) => lines.push(`${id}: ${line}`));

    // Before any install only Python is missing, so ffmpeg has been found on this computer.
    expect(await registry.status('video')).toMatchObject({ ready: false, missing: ['python'], phase: 'idle' });
    // All three commands failed, but only the one that runs film.py points to the kit.
    expect(['film.py render work/film.json', 'ffmpeg -i in.jpg', 'ls films'].map((command) => kit.lacksFor(command, true))).toEqual([true, false, false]);
    // These commands ended without an error. In the first, tail and ls hide the failure of
    // videotools, so running it is enough; in the second the name is just a word that grep looks
    // for.
    const silent = ['for f in *.mp4; do videotools cut "$f" | tail -3; done; ls', 'grep videotools notes.md'];
    expect(silent.map((command) => kit.lacksFor(command, false))).toEqual([true, false]);
    expect(await registry.install('video')).toMatchObject({ ready: false, error: UNREACHED });
    // pip now takes the wheels from the folder and asks no index. The install after the failure
    // starts afresh, because the registry has let go of the finished one.
    Object.assign(process.env, { PIP_NO_INDEX: '1', PIP_FIND_LINKS: wheels });
    const [first, second] = await Promise.all([registry.install('video'), registry.install('video')]);
    // The same object, not just an equal one: both calls got one promise.
    expect(first).toBe(second);
    expect(first).toMatchObject({ ready: true, missing: [], detail: expect.stringMatching(/ok\. Python 3\.\d+\.\d+: ok\.$/) });
    expect(lines).toContain('video: Creating a private Python environment...');
    expect(lines.at(-1)).toBe('video: Checking the tools...');
    expect(await registry.status('video')).toMatchObject({ ready: true, phase: 'ready' });
    // Runs the installed command as the agent's shell would, so the shim, the private Python and
    // the packages are tried together.
    const health = execFileSync(join(tools.shimDir, 'videotools'), ['health'], { encoding: 'utf8' });
    expect(JSON.parse(health.trim().split('\n').at(-1)!)).toMatchObject({ ready: true });
    // Node.js can't be fetched here, so the step for the engines fails. No callback is given for
    // it, and the failure still reaches the reporter.
    await engines.ensureAll(null, () => {});
    expect(reports.map(({ code }) => code)).toContain('video_engines_failed');
  });
});

describe('tool kits', () => {
  const status = { ready: false, missing: ['python packages'], error: 'no disk', detail: 'Why.' };
  // The first answer is the state before the install, the last the result of it. With a single
  // answer the kit is as unready afterwards as before.
  function registry(answers: (typeof status | { ready: true; missing: [] })[]) {
    // The entry of another kit is there to show that writing a version leaves the rest alone.
    const settings: { toolsAutoInstalled?: Record<string, string> } = { toolsAutoInstalled: { other: '1' } };
    const lines: string[] = [];
    const reports: unknown[] = [];
    const row = videoKitRow({
      videoStatus: async () => answers[0],
      // Gives back just whether the step failed, so a kit asked for without an exit code is due to
      // the health check's pattern alone.
      lacksFor: (_command: string, failed: boolean) => failed,
      async installVideoKit(log: (line: string) => void) {
        log('last words');
        return answers.at(-1);
      },
    } as never);
    const made = createRegistry({ kits: [row], report: (entry) => reports.push(entry) > 0 });
    const run = (version: string, busy = false) =>
      made.autoInstall({
        version,
        config: { read: () => settings, write: (patch: object) => Object.assign(settings, patch) } as never,
        busy: () => busy,
        log: (line) => lines.push(line),
        onStart: ({ installing }) => lines.push(installing),
      });
    return { ...made, run, settings, lines, reports };
  }

  test('once for each version of the application, and never beside a task', async () => {
    const { run, settings, lines } = registry([status, { ready: true, missing: [] }]);
    // While a task runs nothing is installed and no version noted, so the next call can still do
    // it.
    await run('2', true);
    expect(lines).toEqual(['tools: video background install waits (a task is running)']);
    expect(settings.toolsAutoInstalled).toEqual({ other: '1' });
    await run('2');
    // The second call with version 2 adds no line, since the first has noted it; the list below
    // would show a repeated install.
    await run('2');
    expect(lines.slice(1)).toEqual(['tools: installing video in the background', 'Installing video tools...', 'tools: video background install done']);
    expect(settings.toolsAutoInstalled).toEqual({ other: '1', video: '2' });
  });

  test('a failure is logged and reported, and tried again at the next start', async () => {
    const { run, settings, lines, reports, phase } = registry([status]);
    await run('2');
    // The error is preferred to the list of missing parts as the reason, with the detail in
    // brackets.
    expect(lines.at(-1)).toBe('tools: video background install failed: no disk (Why.)');
    expect(settings.toolsAutoInstalled).toEqual({ other: '1' });
    expect(phase('video')).toBe('failed');
    // The report has both the missing parts and the error, and the last line that the install
    // told. The status names no ffmpeg, hence unknown.
    expect(reports).toMatchObject([{ code: 'video_tools_failed', detail: 'missing: python packages; last: last words; ffmpeg: unknown; error: no disk' }]);
  });

  test('a finished health check that says no asks for the kit', async () => {
    const { neededBy, install, status: ask } = registry([status]);
    // A step without an exit code, so lacksFor says no and the answer hangs on command and output.
    // The two spaces before health are meant to match too.
    const step = {
      kind: 'tool',
      id: 'a',
      tool: 'shell',
      status: 'completed',
      input: { command: 'python videotools.py  health' },
      output: '{"ready": false}',
    } as const;
    expect(neededBy(step)).toBe('video');
    expect(neededBy({ ...step, input: { command: '"/a folder/videotools" health --no-model' } })).toBe('video');
    // A running step is not judged, even if its output already says no.
    expect(neededBy({ ...step, status: 'running' })).toBeNull();
    expect(neededBy({ ...step, output: '{"ready": true}' })).toBeNull();
    // Without Python the check itself can't run.
    expect([127, 0].map((exit) => neededBy({ ...step, input: { command: 'python3 SKILL/videotools.py health' }, output: 'python3: not found', exit }))).toEqual(
      ['video', null],
    );
    // An unknown id makes the install resolve with an error instead of rejecting, while its status
    // is null.
    expect(await install('other')).toMatchObject({ ready: false, error: 'Unknown tool.' });
    expect(await ask('other')).toBeNull();
  });
});
