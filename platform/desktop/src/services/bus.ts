// The desktop's message bus: calls, signals, and objects of our own. Where there is no bus, connecting answers null.
import { existsSync } from 'node:fs';
import type { Message as BusMessage, MessageBus } from 'dbus-next';

export interface Call {
  to: string;
  path: string;
  interface: string;
  member: string;
  signature?: string;
  body?: unknown[];
}

export interface Bus {
  /** The answer's values; rejects when nobody answers or the other side refuses. */
  call(call: Call): Promise<unknown[]>;
  onSignal(from: string, interfaceName: string, member: string, listener: (body: unknown[]) => void): Promise<void>;
  /** Whether someone runs, or can be started, under this name. */
  offers(name: string): Promise<boolean>;
  raw: MessageBus;
}

const DBUS = { to: 'org.freedesktop.DBus', path: '/org/freedesktop/DBus', interface: 'org.freedesktop.DBus' };
const CONNECT_MS = 1000;

function busAddress(kind: 'session' | 'system', env: NodeJS.ProcessEnv): string | undefined {
  const own = kind === 'session' ? env.DBUS_SESSION_BUS_ADDRESS : env.DBUS_SYSTEM_BUS_ADDRESS;
  if (own) return own;
  const socket = kind === 'session' ? `${env.XDG_RUNTIME_DIR}/bus` : '/run/dbus/system_bus_socket';
  return existsSync(socket) ? `unix:path=${socket}` : undefined;
}

export async function connectBus(kind: 'session' | 'system', env: NodeJS.ProcessEnv = process.env): Promise<Bus | null> {
  const address = process.platform === 'linux' ? busAddress(kind, env) : undefined;
  if (!address) return null;
  const { default: dbus } = await import('dbus-next');
  let raw: MessageBus;
  try {
    raw = dbus.sessionBus({ busAddress: address });
  } catch {
    // An address of a kind that can't be reached from here.
    return null;
  }
  const connected = await new Promise<boolean>((resolve) => {
    raw.once('connect', () => resolve(true));
    // Also later on, when the desktop ends before we do: the services then answer with errors of their own.
    raw.on('error', () => resolve(false));
    setTimeout(() => resolve(false), CONNECT_MS).unref();
  });
  if (!connected) return null;

  const bus: Bus = {
    raw,
    async call({ to, ...rest }) {
      const answer = await raw.call(new dbus.Message({ destination: to, ...rest }));
      return answer?.body ?? [];
    },
    async onSignal(from, interfaceName, member, listener) {
      raw.on('message', (message: BusMessage) => {
        if (message.interface !== interfaceName || message.member !== member) return;
        // An answer that came just before, and may name what this signal is about, is taken first.
        setImmediate(() => listener(message.body));
      });
      const rule = `type='signal',sender='${from}',interface='${interfaceName}',member='${member}'`;
      await bus.call({ ...DBUS, member: 'AddMatch', signature: 's', body: [rule] });
    },
    async offers(name) {
      const [running] = await bus.call({ ...DBUS, member: 'NameHasOwner', signature: 's', body: [name] });
      if (running) return true;
      const [startable] = await bus.call({ ...DBUS, member: 'ListActivatableNames' });
      return (startable as string[]).includes(name);
    },
  };
  return bus;
}

let shared: Promise<Bus | null> | undefined;
/** The one connection for everything that needs no connection of its own. */
export const sessionBus = (): Promise<Bus | null> => {
  shared ??= connectBus('session');
  return shared;
};
