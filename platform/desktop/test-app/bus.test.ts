// Notifications, tray, file manager and power events over a real message bus whose desktop side is played by this test.
import { type ChildProcess, spawn } from 'node:child_process';
import { createInterface } from 'node:readline';
import { findProgram } from '@agent-vantle/system/programs';
import dbus, { type MessageBus } from 'dbus-next';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { build } from '../../../scripts/build.mjs';
import { type Driver, startApp, until } from './driver';

let daemon: ChildProcess;
let bus: MessageBus;
let app: Driver;
/**
 * Holds the latest arguments by method name alone: a second call replaces the first, and both
 * keepers below write to the same Inhibit and UnInhibit entries.
 */
const heard: Record<string, unknown[]> = {};

/** An object whose methods note what they were asked and answer what is given here. */
function play(
  name: string,
  path: string,
  methods: Record<string, { inSignature?: string; outSignature?: string; answer?: unknown }>,
  signals: Record<string, string> = {},
) {
  // Every call makes a class of its own, because the methods and signals are put on its prototype;
  // one shared class would mix the members of one interface into the next.
  class Part extends dbus.interface.Interface {}
  for (const [method, { answer }] of Object.entries(methods)) {
    Object.assign(Part.prototype, {
      [method](...args: unknown[]) {
        heard[method] = args;
        return answer;
      },
    });
  }
  // What a signal function returns is the body that goes out: ActionInvoked(7, 'default') gives
  // [7, 'default'] for the signature 'us', while PrepareForSleep(true) gives plain true for 'b'.
  // These functions must stand on the prototype before configureMembers wraps them.
  for (const signal of Object.keys(signals)) Object.assign(Part.prototype, { [signal]: (...args: unknown[]) => (args.length === 1 ? args[0] : args) });
  Part.configureMembers({
    methods: Object.fromEntries(Object.entries(methods).map(([method, { inSignature = '', outSignature = '' }]) => [method, { inSignature, outSignature }])),
    signals: Object.fromEntries(Object.entries(signals).map(([signal, signature]) => [signal, { signature }])),
  });
  const part = new Part(name) as Record<string, (...args: unknown[]) => void> & InstanceType<typeof Part>;
  bus.export(path, part);
  return part;
}

/**
 * Each name serves twice, as the interface given to play() and as the bus name that beforeAll
 * requests.
 */
const KEEPERS = [
  ['org.freedesktop.ScreenSaver', '/org/freedesktop/ScreenSaver'],
  ['org.freedesktop.PowerManagement.Inhibit', '/org/freedesktop/PowerManagement/Inhibit'],
] as const;

let notifications: ReturnType<typeof play>;
let login: ReturnType<typeof play>;

class LoginSession extends dbus.interface.Interface {
  Id = '1';
  IdleHint = true;
  /**
   * Microseconds in 64 bits, hence BigInt: 90 seconds before this module loaded, in milliseconds,
   * times 1000. The time since then only grows, so the power test can expect at least 90.
   */
  IdleSinceHint = BigInt(Date.now() - 90_000) * 1000n;
  LockedHint = false;
}
LoginSession.configureMembers({
  properties: {
    Id: { signature: 's', access: 'read' },
    IdleHint: { signature: 'b', access: 'read' },
    IdleSinceHint: { signature: 't', access: 'read' },
    LockedHint: { signature: 'b', access: 'read' },
  },
});
const loginSession = new LoginSession('org.freedesktop.login1.Session');

const available = findProgram('dbus-daemon') !== null;
if (!available) console.warn('Skipped: notifications, tray, file manager and power events. Their tests need the program dbus-daemon.');

beforeAll(async () => {
  // Without the daemon there is nothing to build or start. The shared variables then stay unset,
  // which afterAll allows for.
  if (!available) return;
  await build(['desktop']);
  // With --nofork the daemon stays this very child, so that afterAll can kill it; --print-address
  // writes the address to the stdout that the next line reads.
  daemon = spawn('dbus-daemon', ['--session', '--nofork', '--print-address'], { stdio: ['ignore', 'pipe', 'inherit'] });
  const address = await new Promise<string>((resolve) => createInterface({ input: daemon.stdout! }).once('line', resolve));
  bus = dbus.sessionBus({ busAddress: address });
  // The 7 that Notify answers is the notification's id, so the signals that the test sends back
  // have to name 7 as well.
  notifications = play(
    'org.freedesktop.Notifications',
    '/org/freedesktop/Notifications',
    {
      GetCapabilities: { outSignature: 'as', answer: ['actions', 'body-markup'] },
      Notify: { inSignature: 'susssasa{sv}i', outSignature: 'u', answer: 7 },
      CloseNotification: { inSignature: 'u' },
    },
    { ActionInvoked: 'us', NotificationClosed: 'uu' },
  );
  play('org.kde.StatusNotifierWatcher', '/StatusNotifierWatcher', { RegisterStatusNotifierItem: { inSignature: 's' } });
  play('org.freedesktop.FileManager1', '/org/freedesktop/FileManager1', { ShowItems: { inSignature: 'ass' } });
  for (const [name, path] of KEEPERS) play(name, path, { Inhibit: { inSignature: 'ss', outSignature: 'u', answer: 5 }, UnInhibit: { inSignature: 'u' } });
  login = play('org.freedesktop.login1.Manager', '/org/freedesktop/login1', {}, { PrepareForSleep: 'b' });
  bus.export('/org/freedesktop/login1/session/auto', loginSession);
  // The names are taken after the objects are exported and before the application starts, so
  // whoever finds a name also finds its object behind it.
  for (const name of [
    'org.freedesktop.login1',
    'org.freedesktop.Notifications',
    'org.kde.StatusNotifierWatcher',
    'org.freedesktop.FileManager1',
    ...KEEPERS.map(([name]) => name),
  ])
    await bus.requestName(name, 0);
  // Both addresses lead to the one daemon, because login1 is looked for on the system bus and the
  // desktop's other services on the session bus.
  app = await startApp({ env: { DBUS_SESSION_BUS_ADDRESS: address, DBUS_SYSTEM_BUS_ADDRESS: address } });
});
afterAll(async () => {
  await app?.dispose();
  bus?.disconnect();
  daemon?.kill();
});

it.runIf(available)('shows a notification, tells its click, and closes it', async () => {
  expect(await app.main('return Notification.isSupported()')).toBe(true);
  await app.main(`
    globalThis.notice = new Notification({ title: 'Done <b>', body: '1 < 2 & 3', silent: true });
    notice.on('click', () => say('clicked')); notice.on('close', () => say('closed')); notice.show()`);
  await until(() => heard.Notify !== undefined);
  // The positions follow the signature 'susssasa{sv}i': application name, replaced id and icon are
  // skipped, and the timeout at the end is left out.
  const [, , , title, body, actions, hints] = heard.Notify as [string, number, string, string, string, string[], Record<string, { value: unknown }>];
  // The title arrives as it was given, while < and & in the body are escaped, which suits the
  // 'body-markup' that GetCapabilities announced.
  expect([title, body, actions[0], hints['suppress-sound'].value]).toEqual(['Done <b>', '1 &lt; 2 &amp; 3', 'default', true]);
  notifications.ActionInvoked(7, 'default');
  await app.heard('clicked');
  await app.main('notice.close()');
  await until(() => heard.CloseNotification !== undefined);
  // CloseNotification was only the request. The test now plays the desktop's confirmation, with
  // the same id 7.
  notifications.NotificationClosed(7, 3);
  await app.heard('closed');
});

it.runIf(available)('puts an icon with its menu into the panel', async () => {
  await app.main(`
    const image = nativeImage.createFromDataURL('data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mP8z8DwHwAFBQIAX8jx0gAAAABJRU5ErkJggg==');
    globalThis.tray = new Tray(image);
    tray.setToolTip('Test');
    tray.on('click', () => say('tray'));
    tray.setContextMenu(Menu.buildFromTemplate([{ label: 'Open', click: () => say('opened') }, { type: 'separator' }, { label: 'More', submenu: [{ label: 'Deep', click: () => say('deep') }] }]))`);
  await until(() => heard.RegisterStatusNotifierItem !== undefined);
  const [name] = heard.RegisterStatusNotifierItem as [string];
  const item = (await bus.getProxyObject(name, '/StatusNotifierItem')).getInterface('org.freedesktop.DBus.Properties');
  const properties = await item.GetAll('org.kde.StatusNotifierItem');
  // One picture of 1 by 1 pixel, whose 4 bytes are that single pixel.
  expect(properties.IconPixmap.value).toEqual([[1, 1, expect.objectContaining({ length: 4 })]]);
  expect(properties.ToolTip.value[2]).toBe('Test');
  const icon = (await bus.getProxyObject(name, '/StatusNotifierItem')).getInterface('org.kde.StatusNotifierItem');
  await icon.Activate(0, 0);
  await app.heard('tray');

  const menu = (await bus.getProxyObject(name, properties.Menu.value)).getInterface('com.canonical.dbusmenu');
  // Asks from the root, 0, to any depth, -1, for all properties, []. The answer is a revision and
  // the root as [id, fields, children], where each child is such a triple inside a variant.
  const [, [, , children]] = await menu.GetLayout(0, -1, []);
  // A separator carries no label, so its type is compared instead.
  const labels = children.map(({ value: [, fields] }: { value: [number, Record<string, { value: unknown }>] }) => fields.label?.value ?? fields.type.value);
  expect(labels).toEqual(['Open', 'separator', 'More']);
  // The third entry is 'More' and its only child is 'Deep', whose id goes into the event below.
  const [deep] = children[2].value[2];
  await menu.Event(deep.value[0], 'clicked', new dbus.Variant('s', ''), 0);
  await app.heard('deep');
  const names = (await bus.getProxyObject('org.freedesktop.DBus', '/org/freedesktop/DBus')).getInterface('org.freedesktop.DBus');
  // Listening starts before destroy(), or the signal could pass unheard. A name without a new
  // owner has left the bus.
  const gone = new Promise((resolve) => names.on('NameOwnerChanged', (changed, _before, owner) => changed === name && !owner && resolve(true)));
  await app.main('tray.destroy()');
  expect(await gone).toBe(true);
});

it.runIf(available)('shows a file in the file manager', async () => {
  await app.main(`shell.showItemInFolder('/tmp/a b#1.txt')`);
  await until(() => heard.ShowItems !== undefined);
  // The path travels as a URI: the space becomes %20 and # becomes %23, as a bare # would start a
  // fragment.
  expect(heard.ShowItems?.[0]).toEqual(['file:///tmp/a%20b%231.txt']);
});

it.runIf(available)('tells of sleep, lock and idle time', async () => {
  await app.main(`for (const name of ['suspend', 'resume', 'lock-screen']) powerMonitor.on(name, () => say(name))`);
  expect(await app.main('return powerMonitor.getSystemIdleTime()')).toBeGreaterThanOrEqual(90);
  login.PrepareForSleep(true);
  await app.heard('suspend');
  login.PrepareForSleep(false);
  await app.heard('resume');
  loginSession.LockedHint = true;
  // Setting the field alone tells nobody; this sends the change over the bus.
  dbus.interface.Interface.emitPropertiesChanged(loginSession, { LockedHint: true }, []);
  await app.heard('lock-screen');
});

it.runIf(available).each(['prevent-display-sleep', 'prevent-app-suspension'])('keeps the computer awake until it is told to stop: %s', async (kind) => {
  const forget = () => {
    // The second kind would otherwise find the calls of the first. One shared empty array is
    // enough, since a call replaces its entry and does not add to it.
    heard.Inhibit = heard.UnInhibit = [];
  };
  forget();
  const id = await app.main(`return powerSaveBlocker.start('${kind}')`);
  expect(await until(() => heard.Inhibit[0] === 'Desktop Test')).toBe(true);
  expect(await app.main(`return [powerSaveBlocker.isStarted(${id}), powerSaveBlocker.stop(${id}), powerSaveBlocker.isStarted(${id})]`)).toEqual([
    true,
    true,
    false,
  ]);
  // The 5 is what Inhibit answered, so the request is ended by the desktop's own number and not by
  // the id that powerSaveBlocker.start returned.
  expect(await until(() => heard.UnInhibit[0] === 5)).toBe(true);
});
