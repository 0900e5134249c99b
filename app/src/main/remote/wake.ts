/** Wakes sleeping computers of the account on this computer's networks. */
import { createSocket } from 'node:dgram';
import { type NetworkInterfaceInfo, networkInterfaces } from 'node:os';

const PORT = 9;
const MOST_ADDRESSES = 4;
const MAC = /^[\da-f]{2}(:[\da-f]{2}){5}$/i;

type Interfaces = NodeJS.Dict<NetworkInterfaceInfo[]>;

const outward = (interfaces: Interfaces): NetworkInterfaceInfo[] =>
  Object.values(interfaces)
    .flatMap((entries) => entries ?? [])
    .filter(({ family, internal }) => family === 'IPv4' && !internal);

/** Under these addresses others can wake this computer. */
export function wakeAddresses(interfaces: Interfaces = networkInterfaces()): string[] {
  const macs = outward(interfaces)
    .map(({ mac }) => mac.toLowerCase())
    .filter((mac) => MAC.test(mac) && mac !== '00:00:00:00:00:00');
  return [...new Set(macs)].slice(0, MOST_ADDRESSES);
}

/** Everyone on each of the networks. */
export function wakeTargets(interfaces: Interfaces = networkInterfaces()): string[] {
  const directed = outward(interfaces)
    .filter(({ netmask }) => netmask)
    .map(({ address, netmask }) => {
      const mask = netmask.split('.').map(Number);
      return address
        .split('.')
        .map((octet, index) => Number(octet) | (~mask[index]! & 0xff))
        .join('.');
    });
  return [...new Set(['255.255.255.255', ...directed])];
}

export function magicPacket(mac: string): Buffer {
  const address = Buffer.from(mac.replaceAll(':', ''), 'hex');
  return Buffer.concat([Buffer.alloc(6, 0xff), ...Array<Buffer>(16).fill(address)]);
}

export function wake(given: unknown, log: (text: string) => void, { port = PORT, targets = wakeTargets() } = {}): void {
  const macs = (Array.isArray(given) ? given : []).filter((mac): mac is string => typeof mac === 'string' && MAC.test(mac)).slice(0, MOST_ADDRESSES);
  if (!macs.length) return;
  const socket = createSocket('udp4');
  let left = macs.length * targets.length;
  const sent = () => {
    left -= 1;
    if (left === 0) socket.close();
  };
  socket.on('error', () => socket.close());
  socket.bind(0, () => {
    socket.setBroadcast(true);
    for (const mac of macs) for (const target of targets) socket.send(magicPacket(mac), port, target, sent);
  });
  log(`Remote: wake sent for ${macs.length} address(es)`);
}
