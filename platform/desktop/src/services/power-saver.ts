// Keeps the computer or its screen awake while something runs, through whichever service the desktop has for it.
import { app } from '../app';
import { type Bus, type Call, sessionBus } from './bus';

type Kind = 'prevent-app-suspension' | 'prevent-display-sleep';

interface Service {
  to: string;
  path: string;
  interface: string;
  /**
   * Builds the arguments, which have to match the signature in number and order.
   */
  start: Pick<Call, 'member' | 'signature'> & { body(name: string, reason: string): unknown[] };
  stop: string;
}

const NO_WINDOW = 0;
const AGAINST_SUSPENSION = 4;
/**
 * For services that take just the application and a reason, and are addressed by one name for both
 * bus and interface.
 */
const plain = (name: string, path: string): Service => ({
  to: name,
  path,
  interface: name,
  start: { member: 'Inhibit', signature: 'ss', body: (application, reason) => [application, reason] },
  stop: 'UnInhibit',
});

/**
 * Only the address, so that start and stop do not end up in the message.
 */
const place = ({ to, path, interface: name }: Service) => ({ to, path, interface: name });

/** The first one that answers is used. */
const SERVICES: Record<Kind, Service[]> = {
  'prevent-display-sleep': [plain('org.freedesktop.ScreenSaver', '/org/freedesktop/ScreenSaver')],
  'prevent-app-suspension': [
    {
      to: 'org.gnome.SessionManager',
      path: '/org/gnome/SessionManager',
      interface: 'org.gnome.SessionManager',
      start: { member: 'Inhibit', signature: 'susu', body: (application, reason) => [application, NO_WINDOW, reason, AGAINST_SUSPENSION] },
      stop: 'Uninhibit',
    },
    plain('org.freedesktop.PowerManagement.Inhibit', '/org/freedesktop/PowerManagement/Inhibit'),
  ],
};

interface Hold {
  service: Service;
  /**
   * What the service answered to the request. Only with it can the same request be withdrawn.
   */
  cookie: unknown;
}

/**
 * Asks the services in order and stops at the first one offered. Undefined means that there is no
 * bus or no such service; an error from the chosen service is passed on, and the next one is not
 * tried.
 */
async function hold(bus: Bus | null, kind: Kind): Promise<Hold | undefined> {
  for (const service of SERVICES[kind]) {
    if (!(await bus?.offers(service.to))) continue;
    const { member, signature, body } = service.start;
    const [cookie] = await bus!.call({ ...place(service), member, signature, body: body(app.name, 'Work is under way') });
    return { service, cookie };
  }
  return undefined;
}

async function release(bus: Bus | null, { service, cookie }: Hold): Promise<void> {
  await bus?.call({ ...place(service), member: service.stop, signature: 'u', body: [cookie] });
}

/**
 * Holds the promise, not its outcome, so stop() can be called while the service has yet to answer.
 */
const held = new Map<number, Promise<Hold | undefined>>();
let nextId = 0;

/**
 * Returning undefined turns a failed request into one that holds nothing, so stop() finds nothing
 * to release.
 */
const complain = (error: Error) => {
  console.error(`[desktop] the computer could not be kept awake: ${error.message}`);
  return undefined;
};

export const powerSaveBlocker = {
  start(kind: Kind): number {
    const id = ++nextId;
    // The id is given out at once and counts as started from then on, whether or not a service
    // answers.
    held.set(
      id,
      sessionBus()
        .then((bus) => hold(bus, kind))
        .catch(complain),
    );
    return id;
  },
  stop(id: number): boolean {
    const holding = held.get(id);
    // Releases once the request has been answered, without making the caller wait. The result only
    // tells whether the id was known: a second stop() with it gives false.
    holding?.then(async (known) => known && release(await sessionBus(), known)).catch(complain);
    return held.delete(id);
  },
  isStarted: (id: number) => held.has(id),
};
