/** Checks, prints and draws in real hidden windows. */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, realpathSync, symlinkSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { dirname, join, resolve } from 'node:path';
import { pathToFileURL } from 'node:url';
import { WRITTEN_FILES } from '@agent-vantle/contract/agent-tools';
import { hasLinks } from '@agent-vantle/system/testing';
import { build as bundle } from 'esbuild';
import { afterAll, beforeAll, describe, expect, it, test } from 'vitest';
import { type Driver, startApp } from '../../../../platform/desktop/test-app/driver';
import type { PageCheckResult } from '../../base/page-results';
import { writeInto } from '../../base/write-into';
import { buildPages } from '../../renderer/build.mjs';
import { checkText } from '../../servers/browser/pages';
import { askApplication } from '../../servers/door';
import { answer } from '../../servers/serving';
import { createToolDoor } from './door';
import { mayLoad } from './guard';
import { brandCss, pageCount } from './print';
import { page } from './testing/pages';

/**
 * The real path is taken because the system's temporary folder can itself be a link, as on macOS,
 * and the paths compared below are resolved ones.
 */
const folder = realpathSync(mkdtempSync(join(tmpdir(), 'av-page-check-')));
/**
 * Writes a file below the test folder, makes the folders it needs and gives back its full path.
 * The tests share this one folder, so each uses names of its own.
 */
function put(name: string, content: string): string {
  const path = join(folder, name);
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, content);
  return path;
}

test('the door for tools opens only to who has its key', async () => {
  const door = createToolDoor({ file: join(folder, 'door.json'), log: () => {} });
  door.handle('job', async () => 'done');
  await door.open();
  const { origin, key } = JSON.parse(readFileSync(door.file, 'utf8')) as { origin: string; key: string };
  // Knocks with the right key, with a wrong one of the same length, and with none. Only the first
  // may get 200.
  const knock = async (given: string) => (await fetch(`${origin}/job`, { method: 'POST', headers: { 'x-av-door': given }, body: '{}' })).status;
  expect([await knock(key), await knock(key.replace(/./g, 'x')), await knock('')]).toEqual([200, 403, 403]);
  // What the application writes for a tool counts as written by it.
  door.handle('print', async () => {
    // The file is written before the job fails. The answer must be an error and still list the
    // file, or a half-finished job would leave files that nobody is told about.
    writeInto(folder, join(folder, 'book.pdf'), 'x');
    throw new Error('No preview could be drawn.');
  });
  const said = await answer(() => askApplication('print', {}, door.file));
  expect(said).toMatchObject({ isError: true, _meta: { [WRITTEN_FILES]: [join(folder, 'book.pdf')] } });
  door.close();
});

test('a checked page reaches its project, its own server and a few libraries, and nothing else', () => {
  put('one/index.html', '');
  put('two/secret.txt', '');
  if (hasLinks) symlinkSync(join(folder, 'two/secret.txt'), join(folder, 'one/link.txt'));
  const root = join(folder, 'one');
  const file = (path: string) => `${pathToFileURL(folder).href}/${path}`;
  // The app's address is localhost on port 3000. The lists below vary its scheme, host and port
  // one at a time.
  const reaches = (address: string) => mayLoad(address, root, 'http://localhost:3000/app');
  // A query or a fragment does not change which file is meant. A file that is missing inside the
  // project may be asked for too: it is the page's own fault, not a forbidden address.
  const open = [
    'data:,x',
    'http://localhost:3000/api',
    'ws://localhost:3000/',
    'https://fonts.gstatic.com/a.woff2',
    file('one/index.html?x#y'),
    file('one/missing.png'),
  ];
  const shut = [
    'http://localhost:3001/',
    'http://127.0.0.1:3000/',
    'https://example.com/',
    'wss://fonts.gstatic.com/',
    file('two/secret.txt'),
    file('one/../two/secret.txt'),
    ...(hasLinks ? [file('one/link.txt')] : []),
    'file://host/share',
    'nonsense',
  ];
  expect([open.map(reaches), shut.map(reaches)]).toEqual([open.map(() => true), shut.map(() => false)]);
});

test('a brand file colours a document, and can do nothing more', () => {
  // Here ink passes as it is. The text for primary holds a semicolon and braces, so --lime is left
  // out. There is no secondary, so danger fills --violet. The paper entry is a number, not a text,
  // and is dropped.
  expect(brandCss('{"palette":{"ink":"#123","primary":"red;} body{display:none","danger":"rgb(1, 2, 3)","paper":7}}')).toBe(
    ':root:root{--ink:#123;--violet:rgb(1, 2, 3)}',
  );
  // Of the four marks, /Pages and /PageLabel do not count; /Type/Page and /Type /Page do, with or
  // without the space.
  expect(pageCount(Buffer.from('/Type /Pages /Type/Page\n/Type /Page /Type /PageLabel'))).toBe(2);
});

test('the agent reads each fault once, with the widths at which it shows', () => {
  // Both faults share kind and message, so the text must join them into one fault with two items
  // instead of repeating the message.
  const fault = (selector: string) => ({ kind: 'text-cut', message: 'Texts are cut off.', items: [{ selector, detail: 'x' }] });
  const widths = [
    { width: 360, problems: [fault('h1'), fault('p')] },
    { width: 1280, problems: [], tested: 3, advice: [{ kind: 'vqa-focus', message: 'Focus.' }] },
  ];
  const text = checkText({ widths, screenshots: {} });
  expect(text).toContain('1 fault found (360, 1280 px wide, 3 controls clicked):\n- Texts are cut off. (at 360 px)\n  - h1: x\n  - p: x\n');
  // With the sound width alone the check passes, and the advice is still passed on: advice is no
  // fault.
  expect(checkText({ widths: widths.slice(1), screenshots: {} })).toMatch(/^Page check passed \(1280 px wide, 3 controls clicked\)\.\n\nWorth knowing/);
});

/** The desktop layer has them on Linux. */
describe.runIf(process.platform === 'linux')('in hidden windows', () => {
  // One application serves all the tests below. What they set on its globalThis therefore stays
  // for the tests that follow.
  let app: Driver;
  beforeAll(async () => {
    const built = join(folder, 'build');
    await buildPages(built, { logLevel: 'error', bundle: true, platform: 'node', external: ['electron'] });
    // The tools need Electron's main process, so they are bundled into one module that the running
    // application imports. Electron itself stays outside the bundle.
    const entry = `export * from './check'; export * from './print'; export * from './draw'; export * from './hidden-page';`;
    const stdin = { contents: entry, resolveDir: import.meta.dirname, loader: 'ts' as const };
    await bundle({ stdin, bundle: true, platform: 'node', format: 'esm', outfile: join(built, 'tools.mjs'), external: ['electron'] });
    app = await startApp();
    // The text runs in the main process. The tools are kept on globalThis there because functions
    // cannot be sent back to the test; later calls reach them by name. The permission is read
    // through a function at the time of use, so a test can change it between two checks.
    await app.main(`
      const { createPageCheck, createPrinter, createDrawer, withHiddenPage } = await import(${JSON.stringify(join(built, 'tools.mjs'))});
      const { readFileSync } = await import('node:fs');
      const read = (name) => readFileSync(${JSON.stringify(join(built, 'pages/'))} + name + '.js', 'utf8');
      const store = (name) => () => session.fromPartition(name);
      globalThis.tools = {
        check: createPageCheck({ mayUse: () => globalThis.mayUse, BrowserWindow, sessions: () => ({ looks: store('looks')(), clicks: store('clicks')(), phoneClicks: store('phone')() }), scripts: () => ({ check: read('page-check'), audit: read('visual-audit') }) }),
        print: createPrinter({ BrowserWindow, session: store('print'), nativeImage }),
        draw: createDrawer({ BrowserWindow, session: store('draw') }),
        shoot: (address) => withHiddenPage({ BrowserWindow, session: store('shoot')(), width: 9, height: 9 }, async (page) => {
          await page.load(address, 1000);
          return page.capture({ width: 9, height: 9 });
        }, 4000),
      };`);
  });
  afterAll(() => app?.dispose());
  // Arguments travel as JSON inside the code text, so only plain data can be handed to a tool.
  const ask = (tool: string, ...args: unknown[]) => app.main(`return tools.${tool}(...${JSON.stringify(args)})`);

  it('two projects are checked at once, each by its own rules, with what only the application sees', async () => {
    // Three faults for project a: the logo lies in project b, outside its own folder, so it may
    // not load; the link leads to no file; and the script calls a function that does not exist.
    // Project b shows the same logo from its own folder and must come out clean, which fails if
    // the rules of the two checks mix.
    const body = `<h1>Bakery</h1><img src="../b/logo.svg" alt="Logo" width="50" height="50"><a href="gone.html">More</a><script>missing()</script>`;
    put('a/index.html', page(body));
    put('b/logo.svg', '<svg xmlns="http://www.w3.org/2000/svg" width="50" height="50"><rect width="50" height="50"/></svg>');
    put('b/index.html', page(`<h1>Bakery</h1><img src="logo.svg" alt="Logo" width="50" height="50">`));
    const [first, second] = (await Promise.all(['a', 'b'].map((name) => ask('check', 'index.html', join(folder, name))))) as [PageCheckResult, PageCheckResult];
    const kinds = ({ widths }: PageCheckResult) => [...new Set(widths.flatMap(({ problems }) => problems.map(({ kind }) => kind)))].sort();
    expect([kinds(first), kinds(second)]).toEqual([['console', 'image-broken', 'link-file'], []]);
    expect(first.widths.map(({ width }) => width)).toEqual([360, 768, 1280, 1920]);
    // Every JPEG starts with the bytes ff d8.
    expect(Object.values(second.screenshots).every((shot) => Buffer.from(shot!, 'base64').readUInt16BE(0) === 0xffd8)).toBe(true);
    // Neither a path that climbs out of the project nor an address elsewhere in the network may be
    // opened at all, so both calls are refused with an error and give no result.
    await expect(ask('check', '../b/index.html', join(folder, 'a'))).rejects.toThrow('Only HTML files inside the open project folder can be checked.');
    await expect(ask('check', '', folder, 'http://192.168.1.5:3000/')).rejects.toThrow('Only an app running on this computer can be checked');
  });

  it('a menu that only a phone shows is tried there', async () => {
    const css = '.menu{display:none}@media(max-width:600px){.menu{display:block}}';
    put('d/index.html', page('<h1>Bakery</h1><button class="menu">Menu</button>', css));
    const { widths } = (await ask('check', 'index.html', join(folder, 'd'))) as PageCheckResult;
    const dead = widths.filter(({ problems }) => problems.some(({ kind }) => kind === 'control-dead')).map(({ width }) => width);
    // The button does nothing, so it is dead where it is visible, at 360. Clicks are tried at 360
    // and 1280 only: there the count is 1 and 0, where 0 means tried without finding a control. At
    // 768 and 1920 it is undefined, which means not tried.
    expect([dead, widths.map(({ tested }) => tested)]).toEqual([[360], [1, undefined, 0, undefined]]);
  });

  // The button sends a POST, so the server itself can tell whether the check pressed it.
  it('an app that runs already is only looked at where the agent may change nothing', async () => {
    let changes = 0;
    const server = createServer(({ method }, response) => {
      if (method === 'POST') changes += 1;
      response.setHeader('content-type', 'text/html').end(page(`<h1>Orders</h1><button onclick="fetch('/all', { method: 'POST' })">Cancel all</button>`));
    });
    // Port 0 lets the system choose a free one, which is read from the server afterwards.
    await new Promise<void>((done) => server.listen(0, '127.0.0.1', done));
    const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
    const check = async (mayUse: boolean) => {
      await app.main(`globalThis.mayUse = ${mayUse}`);
      const { widths } = (await ask('check', '', folder, address)) as PageCheckResult;
      return [widths.length, changes > 0];
    };
    // The order matters: the counter is never set back, so the check without permission has to
    // come first. Both give all four widths; only the second may change something.
    expect([await check(false), await check(true)]).toEqual([
      [4, false],
      [4, true],
    ]);
    server.close();
  });

  it('what could not be judged is not passed as good', async () => {
    // The page gets hold of both names first. Reading them gives a function that throws, and the
    // empty setter swallows the assignment when the real scripts arrive, so the audit and the
    // clicks both fail.
    const broken = `for (const name of ['__vantleVisualAudit', '__vantleClickThrough'])
      Object.defineProperty(window, name, { get: () => () => { throw new Error('no'); }, set() {} });`;
    put('c/index.html', page(`<h1>Bakery</h1><script>${broken}</script>`));
    const { widths } = (await ask('check', 'index.html', join(folder, 'c'))) as PageCheckResult;
    const unknown = widths.map(({ width, advice = [] }) => [width, advice.filter(({ kind }) => kind === 'not-judged').length]);
    // Each part that fails leaves its own note. The widths that are clicked through, 360 and 1280,
    // have two: one for the look and one for the controls.
    expect(unknown).toEqual([
      [360, 2],
      [768, 1],
      [1280, 2],
      [1920, 0],
    ]);
  });

  it('a document is printed page by page, and what spills over is named', async () => {
    // The decoration reaches from 780 to 980 px on a page about 794 px wide, but it is placed
    // absolutely, so it does not count as overflow. The block of 1300 px on the second page is
    // taller than the 1123 px of A4 and does count.
    const css =
      '@page{size:A4;margin:0}.page{width:210mm;height:297mm;padding:20mm;break-after:page}.deco{position:absolute;left:780px;width:200px;height:9px}';
    const pages = ['One<i class="deco"></i>', `Two<div style="height:1300px">long</div>`, 'Three <img src="no.png">'];
    put('doc.html', page(pages.map((text) => `<section class="page">${text}</section>`).join(''), css));
    const report = await ask('print', { html: 'doc.html', out: 'out/doc.pdf' }, folder);
    expect(report).toMatchObject({ out: 'out/doc.pdf', sections: 3, overflow: [2], missing: ['no.png'] });
    expect(report.fails).toContain('content overflows (down or sideways) on page(s) 2');
    expect(report.previews).toEqual([1, 2, 3].map((number) => `work/pdf-preview/page-0${number}.png`));
    const preview = readFileSync(resolve(folder, report.previews[0]));
    // A PNG holds its width at byte 16 and its height at byte 20. A page of 794 by 1123 px at half
    // size gives 397 by 561.5, rounded to 562.
    expect([preview.readUInt32BE(16), preview.readUInt32BE(20)]).toEqual([397, 562]);
    expect(readdirSync(join(folder, 'work/pdf-preview'))).toEqual(['contact-sheet.png', 'page-01.png', 'page-02.png', 'page-03.png']);
    // All three pages stand on it: a picture of nothing would be a few hundred bytes.
    expect(Buffer.from(report.sheet, 'base64').length).toBeGreaterThan(5000);
    // The preview folder lies inside the project, but the name of its first picture is already a
    // link to a photo outside. The print must refuse to write through it, and the photo must keep
    // its content.
    const photo = put('photos/mine.png', 'mine');
    mkdirSync(join(folder, 'trap/pages'), { recursive: true });
    put('trap/doc.html', readFileSync(join(folder, 'doc.html'), 'utf8'));
    symlinkSync(photo, join(folder, 'trap/pages/page-01.png'));
    await expect(ask('print', { html: 'doc.html', out: 'doc.pdf', previewDir: 'pages' }, join(folder, 'trap'))).rejects.toThrow('leads out of the folder');
    expect(readFileSync(photo, 'utf8')).toBe('mine');
    // The same for the PDF: the path looks like one inside the project, while its folder is a link
    // that leads out.
    symlinkSync(tmpdir(), join(folder, 'away'));
    await expect(ask('print', { html: 'doc.html', out: 'away/doc.pdf' }, folder)).rejects.toThrow(
      'The PDF must be a .pdf path inside the open project folder.',
    );
  });

  it('a page that keeps itself busy for ever holds up no later one', async () => {
    // Mostly it gives no picture; one taken before it began is as good.
    await ask('shoot', 'data:text/html,<script>for(;;);</script>').catch(() => {});
    // The window of the busy page must be gone, even though the page never answers; otherwise it
    // would go on using the processor.
    expect(await app.main('return BrowserWindow.getAllWindows().filter((window) => !window.isVisible()).length')).toBe(0);
    // This is how a PNG begins once it is written as base64.
    expect(await ask('shoot', 'data:text/html,fine')).toMatch(/^iVBOR/);
  });

  it('a picture is drawn at its size, from what it brings along', async () => {
    const drawn = Buffer.from(await ask('draw', { html: '<body style="margin:0;background:#f00"></body>', width: 300, height: 120, type: 'png' }), 'base64');
    // The size is read from the PNG itself, so a picture scaled by the screen's pixel density
    // would be noticed.
    expect([drawn.readUInt32BE(16), drawn.readUInt32BE(20)]).toEqual([300, 120]);
  });
});
