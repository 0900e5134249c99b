// Sleep, lock and idle time, as the system's login service tells them. An unknown idle time counts as none.
import { EventEmitter } from 'node:events';
import { type Bus, connectBus } from './bus';

const LOGIN = 'org.freedesktop.login1';
const SESSION = { to: LOGIN, path: '/org/freedesktop/login1/session/auto' };
const PROPERTIES = 'org.freedesktop.DBus.Properties';

/**
 * Held as a function, so that the idle time is worked out anew at each question instead of being
 * stored and growing stale.
 */
let idleSeconds = () => 0;
export function setIdleSeconds(seconds: number): void {
  idleSeconds = () => seconds;
}

let locked = false;

export const powerMonitor = Object.assign(new EventEmitter(), {
  getSystemIdleTime: () => idleSeconds(),
  // A locked session counts as locked however short the idle time. The threshold is inclusive:
  // with 60, an idle time of 60 seconds gives idle and 59 gives active.
  getSystemIdleState: (threshold: number) => (locked ? 'locked' : idleSeconds() >= threshold ? 'idle' : 'active'),
});
// The state follows the event, so emitting it is enough to change what `getSystemIdleState`
// answers.
powerMonitor.on('lock-screen', () => {
  locked = true;
});
powerMonitor.on('unlock-screen', () => {
  locked = false;
});

async function followPower(bus: Bus | null): Promise<void> {
  if (!bus || !(await bus.offers(LOGIN))) return;
  await bus.onSignal(LOGIN, `${LOGIN}.Manager`, 'PrepareForSleep', ([asleep]) => powerMonitor.emit(asleep ? 'suspend' : 'resume'));

  const read = async () => {
    const [answer] = await bus.call({ ...SESSION, interface: PROPERTIES, member: 'GetAll', signature: 's', body: [`${LOGIN}.Session`] });
    const { Id, IdleHint, IdleSinceHint, LockedHint } = answer as Record<string, { value: unknown }>;
    // The login service counts in microseconds, Date.now() in milliseconds. A missing property
    // gives NaN, which the next line turns into undefined.
    const since = Number(IdleSinceHint?.value) / 1000;
    return { id: String(Id?.value), idleSince: IdleHint?.value && since ? since : undefined, locked: LockedHint?.value === true };
  };
  // A program that runs outside of any login session has no such facts.
  let known = await read().catch(() => undefined);
  if (!known) return;
  locked = known.locked;
  // Reads `known` at each call, so the signal handler below only has to replace that variable.
  // Idle since 90.5 seconds ago gives 90; a clock that was set back gives 0 instead of a negative
  // number.
  idleSeconds = () => (known?.idleSince ? Math.max(0, Math.floor((Date.now() - known.idleSince) / 1000)) : 0);
  await bus.onSignal(LOGIN, PROPERTIES, 'PropertiesChanged', async ([changed]) => {
    if (changed !== `${LOGIN}.Session`) return;
    const now = await read().catch(() => undefined);
    // The signal also comes for other properties of the session, so only a real change of the lock
    // is passed on.
    if (now && known && now.locked !== known.locked) powerMonitor.emit(now.locked ? 'lock-screen' : 'unlock-screen');
    known = now ?? known;
  });
}

export const startPower = async (): Promise<void> => followPower(await connectBus('system'));
