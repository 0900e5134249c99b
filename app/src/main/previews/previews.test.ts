/*
 * Checks previews without Electron: which page or app of a folder is shown, how a live app and the
 * static server behave, what names in a chat stand for, how web files are fetched, and how
 * pictures and video copies are made. Each test gets a new temporary folder, which `put` fills.
 * Processes, local servers and files are real, while the orphans, the web and the window's session
 * are small fakes. The tests of the live app share one preview and its list of states, which are
 * stopped and emptied after each. Those that need npm or ffmpeg run only where the program is
 * found.
 */
import { execFileSync } from 'node:child_process';
import { EventEmitter, once } from 'node:events';
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, realpathSync, symlinkSync, utimesSync, writeFileSync } from 'node:fs';
import { createServer, get } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { dirname, join, resolve } from 'node:path';
import { PassThrough } from 'node:stream';
import { pathToFileURL } from 'node:url';
import type { AppState } from '@agent-vantle/contract';
import { findProgram } from '@agent-vantle/system/programs';
import { afterEach, beforeEach, describe, expect, test } from 'vitest';
import { createAppPreview } from './app';
import { detect } from './app/detect';
import { addressIn, portArgs } from './app/ports';
import { type StaticServer, serveStatic, TOKEN } from './app/static-server';
import { guardWindowRequests } from './app/window-requests';
import { publicAddress, remoteURL } from './artifact-address';
import { createArtifacts, pruneCache, safeName } from './artifacts';
import { localReference, resolveFiles } from './chat-references';
import { classify } from './docked/kinds';
import { commandThumbnail, outputTarget } from './run-pictures';
import { createVideos } from './videos';

let folder: string;
beforeEach(() => {
  // The temporary folder itself can be a link, as on macOS. Code that resolves links would then
  // return other paths than those the tests build from `folder`.
  folder = realpathSync(mkdtempSync(join(tmpdir(), 'av-previews-')));
});

/**
 * Without content a file holds its own name, so it isn't empty.
 */
function put(name: string, content: string | Buffer = name): string {
  const path = join(folder, name);
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, content);
  return path;
}

/**
 * Does without any bookkeeping: a process tree is the process alone, nothing is left to wait for,
 * and kill ends it at once. The cast makes it fit wherever the type is asked for.
 */
const orphans = {
  adopt: <T>(child: T) => child,
  track() {},
  untrack() {},
  treeOf: (pid: number) => [pid],
  waitGone: async () => [],
  kill: (pid: number) => process.kill(pid, 'SIGKILL'),
} as never;
/**
 * Short marks instead of the real page scripts, so a test can see which were added and where.
 */
const scripts = { fit: '<script>fit</script>', picker: '<script>picker</script>' };

describe('what of a project is shown', () => {
  // Each row gives the files, the hinted page and what is to be shown: a path ending in .html for
  // a static page, otherwise the kind found. The hint decides between a page and its app:
  // about.html wins over the dev script, index.html gives way to it, except in a video project.
  test.each<[string, { [name: string]: string }, string | undefined, string]>([
    ['a page beside an app', { 'package.json': '{"scripts":{"dev":"vite"}}', 'about.html': '' }, 'about.html', 'about.html'],
    ["an app's own first page", { 'package.json': '{"scripts":{"dev":"vite"}}', 'index.html': '' }, 'index.html', 'node'],
    ["a video project's scene", { 'package.json': '{"scripts":{"dev":"x"},"dependencies":{"remotion":"4"}}', 'index.html': '' }, 'index.html', 'index.html'],
    ['the app around a nested page', { 'package.json': '{"scripts":{"start":"x"}}', 'src/pages/index.html': '' }, 'src/pages/index.html', 'node'],
    ['a site without an app', { 'package.json': '{"scripts":{"test":"x"}}', 'public/index.html': '' }, undefined, 'public/index.html'],
    ['nothing', { 'notes.txt': '' }, undefined, 'nothing'],
  ])('%s', (_what, files, hint, expected) => {
    for (const [name, content] of Object.entries(files)) put(name, content);
    const found = detect(folder, hint);
    // A static page is compared by its full path, an app by its kind, and a folder without either
    // counts as 'nothing'.
    expect(found?.kind === 'static' ? found.entry : (found?.kind ?? 'nothing')).toBe(expected.endsWith('.html') ? join(folder, expected) : expected);
  });

  // The tool is recognized behind a prefix such as cross-env. A script of unknown make gets no
  // arguments, since it might not understand them.
  test.each([
    ['next dev', ' -p 5000 -H 127.0.0.1'],
    ['cross-env X=1 vite', ' --port 5000 --host 127.0.0.1'],
    ['node server.js', ''],
  ])('%s is told its port', (script, expected) => expect(portArgs(script, 5000)).toBe(expected));

  test.each([
    ['  Local:   http://localhost:5174/app/', 'http://127.0.0.1:5174/app/'],
    ['ready on "https://0.0.0.0:3000"', 'http://127.0.0.1:3000/'],
    ['Serving HTTP on 127.0.0.1 port 80 (http://127.0.0.1:8000/) ...', 'http://127.0.0.1:8000/'],
    ['Listening on http://localhost:3000/app.', 'http://127.0.0.1:3000/app'],
    ['see http://example.com:3000/', null],
  ])('the address in %s', (line, expected) => expect(addressIn(line)).toBe(expected));
});

describe('a live app', () => {
  const states: AppState[] = [];
  const reports: string[] = [];
  const agreed = new Set<string>();
  // One preview serves the whole block. Apps run with the Node that runs the tests.
  const preview = createAppPreview({
    tools: { node: { bin: process.execPath, kind: 'application', env: {} } },
    scripts: () => scripts,
    orphans,
    // push returns the new length, so this is true each time, as the report's type wants.
    report: ({ code }) => reports.push(String(code)) > 0,
    // Nothing may run unasked, so each new set of commands has to be confirmed first.
    mayRun: () => false,
    agreed,
    onState: (state) => void states.push(state),
  });
  const until = async (phase: AppState['phase']) => {
    // Looks at the last state only; phases in between may be missed. The long wait leaves time for
    // a process to start.
    await expect.poll(() => states.at(-1)?.phase, { timeout: 20_000 }).toBe(phase);
    return states.at(-1)!;
  };
  afterEach(() => {
    // Stops before emptying the list, so states that stopping reports at once don't reach the next
    // test.
    preview.stop();
    states.length = 0;
  });

  test('runs where its server says, and its end is told', async () => {
    // Takes a free port, prints an address with a path under the name localhost, and exits with
    // code 3 when /end is asked for.
    put(
      'server.mjs',
      `import { createServer } from 'node:http'; const server = createServer((request, response) => { response.end('x'); if (request.url === '/end') process.exit(3); }).listen(0, '127.0.0.1', () => console.log('http://localhost:' + server.address().port + '/app/'));`,
    );
    put('package.json', '{"scripts":{"dev":"node server.mjs"}}');
    // The first start runs nothing and tells what it would run; the same call with `confirm`
    // starts it.
    expect(await preview.start(folder)).toMatchObject({ phase: 'confirm', commands: ['node server.mjs'] });
    expect(await preview.start(folder, undefined, { confirm: true })).toMatchObject({ phase: 'starting', log: [] });
    const { url } = await until('ready');
    expect(url).toMatch(/^http:\/\/127\.0\.0\.1:\d+\/app\/$/);
    // Starting an app that already runs returns the running one and asks for no new confirmation.
    expect((await preview.start(folder)).url).toBe(url);
    // The server exits while it answers, so the request itself may fail; what counts is the state
    // that follows.
    await fetch(new URL('/end', url!)).catch(() => {});
    expect((await until('failed')).message).toBe('The app stopped (exit code 3).');
    // Of the whole run, only the unexpected end is reported.
    expect(reports).toEqual(['preview_node']);
  });

  test('shows the server that runs already where a project allows one', async () => {
    const running = createServer((_request, response) => response.end('x')).listen(0, '127.0.0.1');
    await once(running, 'listening');
    const { port } = running.address() as AddressInfo;
    // The script names a server that is already running and then fails, as a dev server does that
    // allows one instance per project. The preview is to show that server instead of calling the
    // app failed.
    put('package.json', JSON.stringify({ scripts: { dev: `echo Another runs at http://localhost:${port}/shop/ && exit 1` } }));
    await preview.start(folder);
    await preview.start(folder, undefined, { confirm: true });
    expect((await until('ready')).url).toBe(`http://127.0.0.1:${port}/shop/`);
    await expect.poll(() => preview.state()?.phase).toBe('ready');
    running.close();
  });

  test.runIf(findProgram('npm'))('installs only with leave, and shows what a build left', async () => {
    put('package.json', '{"scripts":{"build":"node build.mjs"},"dependencies":{"x":"1"}}');
    put('build.mjs', `import { mkdirSync, writeFileSync } from 'node:fs'; mkdirSync('dist'); writeFileSync('dist/index.html', 'built');`);
    expect((await preview.start(folder)).phase).toBe('confirm');
    // With this folder in place there is nothing to install, so the commands change between the
    // question and the yes.
    mkdirSync(join(folder, 'node_modules'));
    // Other commands than those that were shown: the yes doesn't count for them.
    expect(await preview.start(folder, undefined, { confirm: true })).toMatchObject({ phase: 'confirm', commands: ['npm run build', 'node build.mjs'] });
    await preview.start(folder, undefined, { confirm: true });
    const { url } = await until('ready');
    // The header with the token goes only to the exact address of the page's server. The same port
    // under the name localhost doesn't get it, and after the stop nothing does.
    expect(preview.headerFor(url!)).toEqual({ 'x-av-preview': TOKEN });
    expect(preview.headerFor(url!.replace('127.0.0.1', 'localhost'))).toBeNull();
    preview.stop();
    expect(preview.headerFor(url!)).toBeNull();
  });

  test("keeps its page's frame away from the computer's other services", async () => {
    put('index.html');
    const { url } = await preview.start(folder);
    type Judge = (details: { url: string; frame: { url: string } }, done: (answer: { cancel: boolean }) => void) => void;
    let judge: Judge = () => {};
    // The fake session keeps the listener that guardWindowRequests registers, so the test can put
    // requests to it directly.
    guardWindowRequests({ webRequest: { onBeforeSendHeaders() {}, onBeforeRequest: (listener: Judge) => (judge = listener) } } as never, preview);
    const cancels = (to: string, from = url!) => {
      let cancelled = false;
      // Relies on the listener answering at once; a later answer would leave `cancelled` false.
      judge({ url: to, frame: { url: from } }, ({ cancel }) => (cancelled = cancel));
      return cancelled;
    };
    // Different ways to write this computer: by name, with another protocol, as IPv6, as a
    // subdomain of localhost and as a single number, 127 × 16777216 + 1 = 2130706433.
    for (const address of [
      'http://127.0.0.1:1/',
      'http://localhost:1/',
      'https://127.0.0.1/',
      'http://[::1]:1/',
      'ws://a.localhost:1/',
      'http://2130706433:1/',
    ]) {
      expect(cancels(address), address).toBe(true);
    }
    // What has to pass: the page's own server, a public site, and a local service when the
    // application's page asks for it instead of the preview's frame.
    expect([cancels(`${url}?x`), cancels('https://example.com/'), cancels('http://127.0.0.1:1/', 'agentvantle-app://app/')]).toEqual([false, false, false]);
  });

  test('refuses a folder that is none and one with nothing to show', async () => {
    // A relative path fails before anything is searched, while an empty folder is searched and has
    // nothing to show. The messages tell the two apart.
    await expect(preview.start('relative')).rejects.toThrow('Choose a project folder first.');
    await expect(preview.start(folder)).rejects.toThrow('No web page or app was found in this folder.');
  });
});

describe('the server of a static page', () => {
  let server: StaticServer;
  beforeEach(async () => {
    server = await serveStatic(folder, scripts);
  });
  // Closes whatever `server` holds at the end, so a test that replaces it has to close the first
  // one itself.
  afterEach(() => server.close());

  async function ask(path: string, { method = 'GET', headers = {} as Record<string, string> } = {}) {
    // Uses get from node:http because fetch would set the Host header itself and resolve %2e%2e in
    // a path before sending it. Headers given by a test replace the right token.
    const request = get({ port: server.port, host: '127.0.0.1', path, method, headers: { 'x-av-preview': TOKEN, ...headers } });
    const [response] = await once(request, 'response');
    let body = '';
    for await (const chunk of response) body += chunk;
    return { status: response.statusCode as number, body, length: response.headers['content-length'], policy: response.headers['content-security-policy'] };
  }

  test('lets a page that lies outside the project read none of its neighbours', async () => {
    put('page.html', 'text');
    expect((await ask('/page.html')).policy).toContain("connect-src 'self' https:");
    server.close();
    // The third argument marks a page from outside the project.
    server = await serveStatic(folder, scripts, true);
    const { policy } = await ask('/page.html');
    // Instead of 'self', which would cover each file beside the page, the policy names only the
    // reload address of its own server.
    for (const kind of ['connect', 'frame', 'object']) expect(policy).toContain(`${kind}-src http://127.0.0.1:${server.port}/__av_reload https:`);
  });

  test('answers only the main window, and only with what lies openly in the folder', async () => {
    put('sub/index.html', 'page');
    put('.env', 'secret');
    // A second folder beside the first, to be reached by a path with an encoded slash and by a
    // link.
    const elsewhere = mkdtempSync(join(tmpdir(), 'av-elsewhere-'));
    writeFileSync(join(elsewhere, 'secret.txt'), 'secret');
    symlinkSync(join(elsewhere, 'secret.txt'), join(folder, 'link.txt'));
    // This link stays within the folder but leads to a hidden file, so its harmless name must not
    // help.
    symlinkSync('.env', join(folder, 'hidden.txt'));
    const statuses = await Promise.all([
      ask('/sub', { headers: { 'x-av-preview': 'guess' } }),
      ask('/sub', { headers: { host: `localhost:${server.port}` } }),
      ask('/sub', { method: 'POST' }),
      ask('/%ff'),
      ...['/.env', '/sub/%2e%2e/.env', `/..%2f${elsewhere.split('/').pop()}/secret.txt`, '/link.txt', '/hidden.txt', '/', '/absent'].map((path) => ask(path)),
      ask('/sub'),
    ]);
    // In the order asked: a wrong token and a wrong host get 403, POST 405, a broken escape 400.
    // The seven paths that are hidden, outside or absent get 404, as does / without an index.html.
    // The last shows that /sub works with the right token.
    expect(statuses.map(({ status }) => status)).toEqual([403, 403, 405, 400, 404, 404, 404, 404, 404, 404, 404, 200]);
  });

  test('adds its scripts to pages and leaves other files alone', async () => {
    put('page.html', '<BODY>text</BODY></html>');
    put('open.html', 'text');
    put('style.css', '</body>');
    // The scripts go in front of the closing body tag, whose capitals are kept. The picker comes
    // along only with av_pick=1.
    expect((await ask('/page.html?av_pick=1')).body).toMatch(/^<BODY>text<style>.*<script>.*<script>fit<\/script><script>picker<\/script><\/BODY><\/html>$/);
    // Without a closing body tag they are added at the end.
    expect((await ask('/open.html')).body).toMatch(/fit<\/script>$/);
    expect((await ask('/style.css')).body).toBe('</body>');
    const head = await ask('/style.css', { method: 'HEAD' });
    // A HEAD answer has no body but still tells the length: `</body>` has 7 characters.
    expect([head.body, head.length]).toEqual(['', '7']);
  });

  test('tells pages of a change, also in a new folder, but not of one in node_modules', async () => {
    put('node_modules/x/a.js');
    const request = get({ port: server.port, host: '127.0.0.1', path: '/__av_reload', headers: { 'x-av-preview': TOKEN } });
    const [response] = await once(request, 'response');
    let heard = '';
    response.on('data', (chunk: Buffer) => (heard += chunk));
    // Splitting gives one piece more than there are messages, hence the minus one.
    const reloads = () => heard.split('data: reload').length - 1;
    mkdirSync(join(folder, 'new'));
    // Waits for the first message before changing more, so that two changes can't be told as one.
    await expect.poll(reloads, { timeout: 20_000 }).toBe(1);
    put('node_modules/x/b.js');
    // Lies in a folder that was made after the server began to watch, so it is noticed only if new
    // folders are watched too.
    put('new/page.css');
    await expect.poll(reloads, { timeout: 20_000 }).toBe(2);
    // The reload stream doesn't end by itself, so the test ends it.
    response.destroy();
  });
});

describe('names in a chat', () => {
  // File addresses and paths with a drive letter are decoded, and an address on localhost becomes
  // a path without its leading slash and query. Other hosts, user names, network shares and line
  // breaks give null.
  test.each([
    ['a/b.png', 'a/b.png'],
    [pathToFileURL(resolve('/home/sam/logo a.png')).href, resolve('/home/sam/logo a.png')],
    ['/C:/home/sam/a%20b.png', 'C:/home/sam/a b.png'],
    ['http://localhost:5173/assets/hero.webp?x', 'assets/hero.webp'],
    ['https://example.com/hero.webp', null],
    ['http://me:pw@localhost/x.png', null],
    ['//host/share/x.png', null],
    ['\\\\host\\share\\x.png', null],
    ['a\nb', null],
  ])('%j', (text, path) => expect(localReference(text)).toBe(path));

  test('become the one file that they can mean', async () => {
    for (const name of ['a/b/hero.png', 'x/two.png', 'y/two.png', 'node_modules/hidden.png', 'docs/page.md', 'docs/part.txt', 'tool.exe']) put(name);
    // Three of these drop out: two.png fits two files, hidden.png lies only in node_modules, and
    // tool.exe has no kind that can be shown.
    const names = ['hero.png', 'two.png', 'hidden.png', 'part.txt', 'tool.exe', 'docs/page.md', join(folder, 'x/two.png')];
    const { files } = await resolveFiles(names, folder, classify, ['docs/page.md']);
    // The files don't come back in the order of the names, and the comparison fixes the order they
    // do come in. Backslashes are turned so that it also holds on Windows.
    expect(files.map(({ asked, relative, kind }) => [asked, relative?.replaceAll('\\', '/'), kind])).toEqual([
      ['part.txt', 'docs/part.txt', 'text'],
      ['docs/page.md', 'docs/page.md', 'markdown'],
      [join(folder, 'x/two.png'), 'x/two.png', 'image'],
      ['hero.png', 'a/b/hero.png', 'image'],
    ]);
    // One file seven folders down is enough to leave hero.png unresolved, although it was found a
    // moment ago and hasn't moved.
    put('1/2/3/4/5/6/7/deep.txt');
    expect(await resolveFiles(['hero.png'], folder, classify)).toEqual({ files: [] });
  });
});

describe('files at web addresses', () => {
  // Private, shared, link-local, multicast and loopback ranges, and also 1.2.3, which isn't a
  // complete address.
  test.each([
    '10.1.2.3',
    '100.64.0.1',
    '169.254.169.254',
    '172.31.0.1',
    '192.168.1.10',
    '198.19.0.1',
    '224.0.0.1',
    '255.255.255.255',
    '127.0.0.1',
    '1.2.3',
    '::1',
  ])('%s is not public', (address) => expect(publicAddress(address)).toBe(false));
  test.each(['9.255.255.255', '11.0.0.0', '100.128.0.0', '172.32.0.1', '223.255.255.255'])('%s is public', (address) =>
    expect(publicAddress(address)).toBe(true),
  );
  // The address alone is enough to refuse these: no https, a user name, another port, names of a
  // home network, also with a final dot, and a host without a domain.
  test.each(['http://a.com/x', 'https://me@a.com/', 'https://a.com:8443/', 'https://printer.local/', 'https://intranet.home./', 'https://host/'])(
    '%s is refused unseen',
    (address) => expect(() => remoteURL(address)).toThrow('Only public HTTPS artifacts are supported.'),
  );
  // con is a device name on Windows, and dots with spaces leave no name at all, so both get the
  // general one. Otherwise the last part of the path stays, with : and ? replaced.
  test.each([
    ['con.txt', 'generated-file'],
    ['..  ', 'generated-file'],
    ['a/b\\c:d?.png', 'c_d_.png'],
  ])('the name %j', (name, safe) => expect(safeName(name)).toBe(safe));

  interface Answer {
    status?: number;
    headers?: Record<string, string>;
    body?: string;
  }
  /** Web servers by address; each entry says what a GET brings. */
  function web(answers: Record<string, Answer>, hosts: Record<string, string[]> = {}) {
    // Holds each address that was really asked for, so a test can count requests.
    const seen: string[] = [];
    const send = (url: URL, _options: object, done: (response: object) => void) => {
      seen.push(url.href);
      const { status = 200, headers = {}, body = '' } = answers[url.href] ?? { status: 404 };
      const response = Object.assign(new PassThrough(), { statusCode: status, headers });
      response.end(body);
      // Like a real request, it answers only after end() is called. An address without an entry
      // gets a 404.
      return Object.assign(new EventEmitter(), { setTimeout() {}, end: () => done(response) });
    };
    // Hosts that a test doesn't list resolve to a public address.
    const resolveHost = async (host: string) => hosts[host] ?? ['93.184.216.34'];
    return { seen, artifacts: createArtifacts({ cacheDir: join(folder, 'cache'), send: send as never, resolveHost }) };
  }

  test('are fetched once, named by what they are, and shared by addresses that differ in their fragment', async () => {
    const { artifacts, seen } = web({
      'https://a.com/render': { headers: { 'content-type': 'image/jpeg; q=1' }, body: 'picture' },
      'https://a.com/report.PDF': { headers: { 'content-type': 'application/octet-stream' }, body: 'pages' },
      'https://a.com/moved': { status: 302, headers: { location: '/render' } },
    });
    // Both start before either has finished, so they have to share one download and not merely a
    // cached file.
    const [first, again] = await Promise.all(['https://a.com/render', 'https://a.com/render#part'].map((address) => artifacts.fetchToCache(address)));
    expect(again).toEqual(first);
    expect([first!.name, readFileSync(first!.file, 'utf8')]).toEqual(['render.jpg', 'picture']);
    expect((await artifacts.fetchToCache('https://a.com/render')).name).toBe('render.jpg');
    // Three calls so far, but one request.
    expect(seen).toHaveLength(1);
    // The general content type says nothing of the kind, so the ending comes from the address, in
    // lower case.
    expect((await artifacts.fetchToCache('https://a.com/report.PDF')).file).toMatch(/\.pdf$/);
    expect(await artifacts.imageDataUrl('https://a.com/moved')).toBe(`data:image/jpeg;base64,${Buffer.from('picture').toString('base64')}`);
  });

  test('leave nothing behind when they are too large, private, or lead in circles', async () => {
    const { artifacts } = web(
      {
        'https://a.com/long': { body: 'x'.repeat(20) },
        'https://a.com/inside': { status: 302, headers: { location: 'https://inside.com/' } },
        'https://a.com/round': { status: 302, headers: { location: '/round' } },
      },
      { 'inside.com': ['93.184.216.34', '10.0.0.1'] },
    );
    // 20 bytes against a limit of 10.
    await expect(artifacts.fetchToCache('https://a.com/long', 10)).rejects.toThrow('Artifact exceeds the download size limit.');
    await expect(artifacts.fetchToCache('https://a.com/inside')).rejects.toThrow('Artifact address is not public.');
    await expect(artifacts.fetchToCache('https://a.com/round')).rejects.toThrow('Too many artifact redirects.');
    await expect(artifacts.fetchToCache('https://a.com/gone')).rejects.toThrow('The link may have expired.');
    // No partial file stays behind after any of the four failures.
    expect(readdirSync(join(folder, 'cache'))).toEqual([]);
  });

  test('make room, oldest first', async () => {
    const name = (digit: string) => `${digit.repeat(64)}.png`;
    const now = Date.now();
    for (const [digit, hours] of Object.entries({ a: 30, b: 3, c: 2, d: 1 })) {
      // utimes counts in seconds, Date.now() in milliseconds.
      const time = (now - hours * 3_600_000) / 1000;
      utimesSync(put(name(digit), 'x'.repeat(10)), time, time);
    }
    // 40 bytes have to shrink to 20. b is older than c but is preserved, so a and c go, and b and
    // d stay.
    await pruneCache(folder, { maxBytes: 20, now, preserve: join(folder, name('b')) });
    expect(readdirSync(folder)).toEqual([name('b'), name('d')]);
  });
});

describe('what a command makes', () => {
  // A cd before the command moves the folder, and quotes keep spaces together. An input such as
  // --props x.png and a web address are no output, and a numbered pattern is returned as it is
  // written.
  test.each([
    ['ffmpeg -i in.mov out.mp4', '/home/sam/out.mp4'],
    ['cd "my site" && convert a.png -o "b c.png" --verbose', '/home/sam/my site/b c.png'],
    ['render --props x.png https://a.com/y.png', null],
    ['ffmpeg -i a.mp4 frames/%04d.png', '/home/sam/frames/%04d.png'],
  ])('%s', (command, target) => expect(outputTarget(command, '/home/sam')).toBe(target && resolve(target)));

  test('is pictured by its newest frame as long as the file itself is missing', async () => {
    // Disks note times a little behind the clock.
    const since = Date.now() - 100;
    const frame = put('frames/0001.png');
    // Dated one second after the start of 1970 and so older than the command: a frame of an
    // earlier run must not be shown.
    utimesSync(put('frames/old.png'), 1, 1);
    // Puts the path into the result, which shows which file was pictured.
    const picture = async (path: string) => `data:${path}`;
    expect(await commandThumbnail({ command: 'ffmpeg -i a.mp4 frames/%04d.png', cwd: folder, since }, picture)).toEqual({
      dataUrl: `data:${frame}`,
      file: frame,
    });
  });
});

test.runIf(findProgram('ffmpeg'))('a video that the window can not stream gets one small copy, made once', async () => {
  const make = (name: string, ...args: string[]) => {
    const path = join(folder, name);
    // One second of a test picture, 2400 by 1200. The extra arguments stand before the path
    // because ffmpeg applies them to the output that follows.
    execFileSync('ffmpeg', ['-loglevel', 'error', '-f', 'lavfi', '-i', 'testsrc=size=2400x1200:rate=5:duration=1', '-pix_fmt', 'yuv420p', ...args, path]);
    return path;
  };
  const cacheDir = join(folder, 'copies');
  const programs = () => ({ ffmpeg: '/usr/bin/ffmpeg', ffprobe: '/usr/bin/ffprobe' });
  const playable = createVideos({ programs, cacheDir, orphans });
  // Small, and with its index at the front, so it is returned as it is and no copy is made.
  const fit = make('fit.mp4', '-vf', 'scale=640:-2', '-movflags', '+faststart');
  expect(await playable(fit)).toBe(fit);
  const large = make('large.mkv');
  // Two calls at once have to share one conversion; the folder then holds a single file, without
  // leftovers.
  const [copy, same] = await Promise.all([playable(large), playable(large)]);
  expect(same).toBe(copy);
  expect(readdirSync(cacheDir)).toEqual([copy.split('/').pop()]);
  const size = execFileSync('ffprobe', ['-v', 'error', '-show_entries', 'stream=width,height', '-of', 'csv=p=0', copy], { encoding: 'utf8' });
  // 2400 shrinks to 1920, a factor of 0.8, so 1200 becomes 960.
  expect(size.trim()).toBe('1920,960');
  // The copy meets the conditions itself, so it isn't copied again.
  expect(await playable(copy)).toBe(copy);
  const broken = put('broken.mkv', 'no video');
  // A file that can't be read as a video comes back unchanged instead of throwing.
  expect(await playable(broken)).toBe(broken);
  // One that is called a video would have other files opened, also those of another computer.
  const playlist = put('playlist.mp4', `#EXTM3U\n#EXT-X-TARGETDURATION:1\n#EXTINF:1,\n${large}\n#EXT-X-ENDLIST\n`);
  expect(await playable(playlist)).toBe(playlist);
  // Still the one copy of large.mkv: neither the broken file nor the playlist has led to another.
  expect(readdirSync(cacheDir)).toHaveLength(1);
});
