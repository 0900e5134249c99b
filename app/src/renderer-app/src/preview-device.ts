/** The widths at which the preview panel shows a web page. */
import { msg } from './i18n';
import { savedValue } from './saved-value';

/** In pixels. A desktop is as wide as the panel, but never so narrow that a page takes it for a tablet. */
export const NARROWEST_DESKTOP = 1024;

export const DEVICES = [
  { id: 'desktop', label: msg('Desktop'), width: '100%' },
  { id: 'laptop', label: msg('Laptop 1280'), width: 1280 },
  { id: 'tablet', label: msg('Tablet 768'), width: 768 },
  { id: 'iphone', label: msg('iPhone'), width: 393 },
  { id: 'small', label: msg('Phone 360'), width: 360 },
] as const;

export type Device = (typeof DEVICES)[number];

const byId = (id: unknown) => DEVICES.find((device) => device.id === id);
const lastChosen = savedValue('av.previewDevice', (stored) => byId(stored)?.id);

/** A page named for a phone opens in the phone frame, any other in the width last chosen. */
export function firstDevice(name: string): Device {
  if (/mobile|iphone|phone/i.test(name)) return byId('iphone')!;
  return byId(lastChosen.get()) ?? DEVICES[0];
}

export const saveDevice = (device: Device): void => lastChosen.set(device.id);
