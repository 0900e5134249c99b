// Notifications by the desktop's own service on the message bus.
import type { NotificationConstructorOptions } from 'electron';
import { app } from '../app';
import type { Bus } from './bus';
import { NativeImage } from './native-image';
import type { NotificationService } from './notification';

const NAME = 'org.freedesktop.Notifications';
const SERVICE = { to: NAME, path: '/org/freedesktop/Notifications', interface: NAME };
/**
 * The last argument of Notify is the time until expiry; -1 leaves that to the service.
 */
const BY_DESKTOP = -1;

/** Some services read the text as markup. */
const asMarkup = (text: string) => text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;');

/**
 * Gives null when the bus does not offer the service, before dbus-next is loaded. The signal
 * handlers are in place before the first notification can be sent.
 */
export async function createNotificationService(bus: Bus): Promise<NotificationService | null> {
  if (!(await bus.offers(NAME))) return null;
  const { Variant } = (await import('dbus-next')).default;
  const [capabilities] = await bus.call({ ...SERVICE, member: 'GetCapabilities' });
  const markup = (capabilities as string[]).includes('body-markup');
  // Callbacks by the id that the service gave. Signals with an id not held here are ignored.
  const shown = new Map<number, { click(): void; close(): void }>();

  await bus.onSignal(NAME, NAME, 'ActionInvoked', ([id]) => shown.get(id as number)?.click());
  await bus.onSignal(NAME, NAME, 'NotificationClosed', ([id]) => {
    // The callback runs before its entry goes, and without the entry no later signal can reach it.
    shown.get(id as number)?.close();
    shown.delete(id as number);
  });

  async function send({ title = '', body = '', icon, silent }: NotificationConstructorOptions): Promise<number> {
    const hints: Record<string, unknown> = {};
    if (silent) hints['suppress-sound'] = new Variant('b', true);
    if (icon instanceof NativeImage && icon.pixels) {
      const { width, height, data } = icon.pixels;
      // Width, height, bytes per row, whether there is alpha, bits per sample, channels and the
      // pixels. A picture 64 wide has rows of 256 bytes.
      hints['image-data'] = new Variant('(iiibiiay)', [width, height, width * 4, true, 8, 4, Buffer.from(data)]);
    }
    // Escaped only for a service that reads markup; any other would show "&lt;" literally where
    // the text has "<".
    const text = markup ? asMarkup(body) : body;
    const actions = ['default', 'Open'];
    // The 0 means that no earlier notification is replaced. An icon given as a string goes in the
    // icon field, while an image travels in the hints.
    const values = [app.name, 0, typeof icon === 'string' ? icon : '', title, text, actions, hints, BY_DESKTOP];
    const [id] = await bus.call({ ...SERVICE, member: 'Notify', signature: 'susssasa{sv}i', body: values });
    return id as number;
  }

  return {
    show(options, on) {
      // The promise is kept so that close() can wait for the id, even when it is called before the
      // service has answered.
      const sent = send(options).then((id) => {
        shown.set(id, on);
        return id;
      });
      sent.catch(on.failed);
      return {
        close: () =>
          void sent
            .then((id) => bus.call({ ...SERVICE, member: 'CloseNotification', signature: 'u', body: [id] }))
            // It was gone already, or never came to be.
            .catch(() => undefined),
      };
    },
  };
}
