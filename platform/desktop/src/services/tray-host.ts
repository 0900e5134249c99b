// Tray icons by the StatusNotifierItem protocol: the panel's watcher is told of an object that describes the icon.
import { app } from '../app';
import { type Bus, connectBus } from './bus';
import type { NativeImage } from './native-image';
import type { Tray, TrayHost } from './tray';
import { createTrayMenu } from './tray-menu';

const WATCHER = 'org.kde.StatusNotifierWatcher';
const REGISTER = { to: WATCHER, path: '/StatusNotifierWatcher', interface: WATCHER, member: 'RegisterStatusNotifierItem', signature: 's' };
const ITEM_PATH = '/StatusNotifierItem';
const MENU_PATH = '/MenuBar';

type Picture = [width: number, height: number, argb: Buffer];

/**
 * Moves the fourth byte of each pixel to the front, as the protocol wants alpha first: 10, 20, 30,
 * 255 becomes 255, 10, 20, 30. An image without pixels gives an empty list.
 */
function trayPicture({ pixels }: NativeImage): Picture[] {
  if (!pixels) return [];
  const { width, height, data } = pixels;
  const argb = Buffer.alloc(data.length);
  for (let at = 0; at < data.length; at += 4) argb.set([data[at + 3], data[at], data[at + 1], data[at + 2]], at);
  return [[width, height, argb]];
}

/**
 * The order counts: the item and its menu are exported before the name is requested and
 * registered, so that a panel that asks at once finds both.
 */
async function showIcon(tray: Tray, bus: Bus): Promise<{ changed(): void }> {
  const { default: dbus } = await import('dbus-next');
  const menu = createTrayMenu(dbus, () => tray.menu);

  class Item extends dbus.interface.Interface {
    Category = 'ApplicationStatus';
    Status = 'Active';
    IconName = '';
    ItemIsMenu = false;
    Menu = MENU_PATH;
    Id = app.name;
    Title = app.name;

    /**
     * Read from the tray whenever the panel asks. That is why `changed` only has to send signals
     * and carries no data.
     */
    get IconPixmap() {
      return trayPicture(tray.image);
    }
    get ToolTip() {
      // Icon name, pictures, title and text; the tool tip goes into the title.
      return ['', [], tray.toolTip, ''];
    }
    Activate(): void {
      tray.emit('click', {});
    }
    SecondaryActivate(): void {
      tray.emit('middle-click', {});
    }
    ContextMenu(): void {
      tray.emit('right-click', {});
    }
    Scroll(): void {}
    /**
     * Once configured as a signal below, calling this sends it over the bus; the empty body means
     * that it has no arguments.
     */
    NewIcon(): void {}
    NewToolTip(): void {}
  }
  // The library writes into these, so that each member needs one of its own.
  const property = (signature: string) => ({ signature, access: 'read' }) as const;
  // The two integers are the place of the click on the screen, which the handlers above leave
  // unused.
  const atPlace = () => ({ inSignature: 'ii' });
  Item.configureMembers({
    properties: {
      Category: property('s'),
      Id: property('s'),
      Title: property('s'),
      Status: property('s'),
      IconName: property('s'),
      IconPixmap: property('a(iiay)'),
      ToolTip: property('(sa(iiay)ss)'),
      ItemIsMenu: property('b'),
      Menu: property('o'),
    },
    methods: { Activate: atPlace(), SecondaryActivate: atPlace(), ContextMenu: atPlace(), Scroll: { inSignature: 'is' } },
    signals: { NewIcon: { signature: '' }, NewToolTip: { signature: '' } },
  });

  const item = new Item('org.kde.StatusNotifierItem');
  bus.raw.export(ITEM_PATH, item);
  bus.raw.export(MENU_PATH, menu.exported);
  // Process and tray number keep the names apart: tray 2 of process 4211 becomes
  // org.kde.StatusNotifierItem-4211-2.
  const name = `org.kde.StatusNotifierItem-${process.pid}-${tray.id}`;
  await bus.raw.requestName(name, 0);
  const register = () => bus.call({ ...REGISTER, body: [name] });
  // A panel that was started anew has forgotten its icons.
  await bus.onSignal('org.freedesktop.DBus', 'org.freedesktop.DBus', 'NameOwnerChanged', ([changed, , owner]) => {
    // The third value is the new owner. It is empty when the watcher goes away, and then there is
    // nobody to register with.
    if (changed === WATCHER && owner) register().catch(() => undefined);
  });
  // Comes after the subscription, so that a watcher restarting in between is noticed. A failure
  // here rejects the whole promise and is logged by `add`.
  await register();
  return {
    changed() {
      item.NewIcon();
      item.NewToolTip();
      menu.changed();
    },
  };
}

export async function createTrayHost(bus: Bus): Promise<TrayHost | null> {
  if (!(await bus.offers(WATCHER))) return null;
  return {
    // Returns at once while the icon is still being set up, which lets the constructor of `Tray`
    // stay synchronous. Changes made meanwhile wait for `shown`.
    add(tray) {
      // The icon's object has a fixed path, so each icon has a connection of its own.
      const own = connectBus('session');
      const shown = own.then((connection) => {
        if (!connection) throw new Error('the message bus is gone');
        return showIcon(tray, connection);
      });
      // Only logs; `shown` itself stays rejected, so `changed` has to swallow the failure once
      // more.
      shown.catch((error) => console.error(`[desktop] the tray icon is not shown: ${error.message}`));
      return {
        changed: () =>
          void shown.then(
            (icon) => icon.changed(),
            () => undefined,
          ),
        // Closing the connection takes the name and both objects off the bus. It waits for `own`
        // and not for `shown`, so it also cleans up after an icon that could not be shown.
        remove: () => void own.then((connection) => connection?.raw.disconnect()),
      };
    },
  };
}
