// What only a window on a screen shows. The screen is a virtual one without a window manager.
import { promisify } from 'node:util';
import { afterAll, beforeAll, expect, it } from 'vitest';
import x11, { type Client } from 'x11';
import { build } from '../../../scripts/build.mjs';
import { virtualDisplay } from '../../../scripts/display.mjs';
import { type Driver, processesOf, startApp, until } from './driver';

let display: Awaited<ReturnType<typeof virtualDisplay>>;
let app: Driver;
let client: Client;
let root: number;

beforeAll(async () => {
  await build(['desktop']);
  display = await virtualDisplay();
  ({ client, root } = await new Promise<{ client: Client; root: number }>((resolve, reject) => {
    x11.createClient({}, (error, opened) => (error ? reject(error) : resolve({ client: opened.client, root: opened.screen[0].root })));
  }));
  app = await startApp({ env: { AV_HEADLESS: '' } });
});
afterAll(async () => {
  await app?.dispose();
  display?.close();
  if (display) delete process.env.DISPLAY;
});

const atom = (name: string) => (promisify(client.InternAtom.bind(client)) as (only: boolean, name: string) => Promise<number>)(false, name);

async function windowNamed(title: string): Promise<number | undefined> {
  const name = await atom('_NET_WM_NAME');
  const { children } = await (promisify(client.QueryTree.bind(client)) as (window: number) => Promise<{ children: number[] }>)(root);
  const read = promisify(client.GetProperty.bind(client)) as (...args: number[]) => Promise<{ data: Buffer }>;
  const names = await Promise.all(children.map((window) => read(0, window, name, 0, 0, 100)));
  return children[names.findIndex(({ data }) => data.toString() === title)];
}

it('keeps its title, and asks the application before it closes', async () => {
  await app.main(`
    window.on('page-title-updated', (event) => event.preventDefault());
    window.setTitle('My title');
    window.on('close', (event) => { if (window.mayGo) return; event.preventDefault(); window.hide(); say('kept') })`);
  await app.page(`document.title = 'Another'; await new Promise((done) => setTimeout(done, 300))`);
  const window = await windowNamed('My title');
  expect(window).toBeDefined();

  client.SendClientMessage(window!, window!, await atom('WM_PROTOCOLS'), 32, [await atom('WM_DELETE_WINDOW'), 0], 0);
  await app.heard('kept');
  expect(await app.main('return window.isVisible()')).toBe(false);
  expect(await app.page(`return bridge.invoke('who')`)).toMatchObject({ window: true });
  await app.main('window.show(); window.mayGo = true; app.quit()').catch(() => undefined);
  expect(await app.ended).toEqual({ code: 0, signal: null });
});

it('leaves no process behind when it is killed', async () => {
  const second = await startApp({ env: { AV_HEADLESS: '' } });
  second.process.kill('SIGKILL');
  expect(await until(() => processesOf(second.home).length === 0)).toBe(true);
  await second.dispose();
});
