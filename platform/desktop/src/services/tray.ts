// An icon in the desktop's panel. Without a panel that takes icons the constructor throws.
import { EventEmitter } from 'node:events';
import type { TrayEntry } from '../control/requests';
import { Menu } from './menu';
import { type NativeImage, nativeImage } from './native-image';

export interface TrayHost {
  add(tray: Tray): { changed(): void; remove(): void };
}

/**
 * Stays null until a host is set, and a tray made before that throws.
 */
let host: TrayHost | null = null;
export function useTrayHost(next: TrayHost | null): void {
  host = next;
}

/**
 * Holds each tray until `destroy`, so an icon does not vanish because the application dropped its
 * own reference.
 */
const trays = new Map<number, Tray>();
let nextId = 0;

export class Tray extends EventEmitter {
  readonly id = ++nextId;
  image: NativeImage;
  toolTip = '';
  menu = new Menu();
  private readonly place: ReturnType<TrayHost['add']>;
  private destroyed = false;

  constructor(image: NativeImage | string) {
    super();
    // Checked before the tray is listed, so a refused one can't be found later, though its number
    // is used up.
    if (!host) throw new Error('This desktop has no place for tray icons.');
    this.image = typeof image === 'string' ? nativeImage.createFromPath(image) : image;
    trays.set(this.id, this);
    // Comes last, because the host may read the image, the tool tip and the menu as soon as it
    // gets the tray.
    this.place = host.add(this);
  }

  setImage(image: NativeImage | string): void {
    this.image = typeof image === 'string' ? nativeImage.createFromPath(image) : image;
    this.place.changed();
  }

  setToolTip(text: string): void {
    this.toolTip = text;
    this.place.changed();
  }

  setContextMenu(menu: Menu | null): void {
    // Null becomes an empty menu, so that the host and `listTrays` always find one.
    this.menu = menu ?? new Menu();
    this.place.changed();
  }

  destroy(): void {
    // A second call does nothing, so the host is told to remove the icon only once.
    if (this.destroyed) return;
    this.destroyed = true;
    trays.delete(this.id);
    this.place.remove();
  }

  isDestroyed = () => this.destroyed;
}

export const listTrays = (): TrayEntry[] => [...trays].map(([id, { toolTip, menu }]) => ({ id, toolTip, menu: menu.describe() }));

export function findTray(id: number): Tray {
  const tray = trays.get(id);
  if (!tray) throw new Error(`There is no tray ${id}.`);
  return tray;
}
