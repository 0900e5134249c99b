// What the services must know of this desktop before the application is told that it is ready: Electron answers at once
// whether there are notifications or a tray, the message bus does not.
import { app } from '../app';
import { isControlled, startControl, useTestKeyring } from '../control/start';
import { type Bus, sessionBus } from './bus';
import { useNotificationService } from './notification';
import { createNotificationService } from './notification-service';
import { startPower } from './power';
import { useTrayHost } from './tray';
import { createTrayHost } from './tray-host';

/** A desktop that takes longer to answer is treated as one without these services. */
const PATIENCE_MS = 1500;

export async function startServices(): Promise<void> {
  if (isControlled()) {
    useTestKeyring();
    // By then the application has said where its data lies.
    app.once('will-finish-launching', startControl);
    return;
  }
  startPower().catch((error) => console.error(`[desktop] power events are not available: ${error.message}`));
  const bus = await sessionBus();
  if (!bus) return;
  const ask = async <T>(create: (bus: Bus) => Promise<T | null>, use: (service: T | null) => void) => use(await create(bus).catch(() => null));
  const asked = Promise.all([ask(createNotificationService, useNotificationService), ask(createTrayHost, useTrayHost)]);
  await Promise.race([asked, new Promise((resolve) => setTimeout(resolve, PATIENCE_MS).unref())]);
}
