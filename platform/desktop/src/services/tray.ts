import { EventEmitter } from 'node:events';
import type { TrayEntry } from '../control/requests';
import { Menu } from './menu';

const trays = new Map<number, Tray>();

export class Tray extends EventEmitter {
  menu = new Menu();
  toolTip = '';

  constructor(..._args: unknown[]) {
    super();
    throw new Error('tray unavailable');
  }
}

export const listTrays = (): TrayEntry[] => [...trays].map(([id, { toolTip, menu }]) => ({ id, toolTip, menu: menu.describe() }));
export function findTray(id: number): Tray {
  const tray = trays.get(id);
  if (!tray) throw new Error(`There is no tray ${id}.`);
  return tray;
}
