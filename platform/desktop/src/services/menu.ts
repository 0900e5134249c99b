// Menus as a model. Chromium's application windows have no menu bar: the items work through their shortcuts, F10
// opens them over the page, and a tray hands its menu to the desktop.
import type { MenuItemConstructorOptions } from 'electron';
import { app } from '../app';
import type { WebContents } from '../contents/contents';
import type { MenuEntry } from '../control/requests';
import type { KeyPress } from '../page/notes';
import { BrowserWindow } from '../window';
import { pressed } from './accelerators';
import { chooseFromMenu } from './menu-popup';
import { ROLES } from './menu-roles';

let applicationMenu: Menu | null = null;

export class MenuItem {
  readonly id: string;
  readonly type: NonNullable<MenuItemConstructorOptions['type']>;
  readonly role?: string;
  readonly accelerator?: string;
  readonly submenu?: Menu;
  label: string;
  enabled: boolean;
  visible: boolean;
  checked: boolean;
  /**
   * The menu that holds this item, set by Menu.insert. A radio item needs it to reach its
   * neighbours.
   */
  menu?: Menu;

  constructor(private readonly options: MenuItemConstructorOptions) {
    const { submenu } = options;
    this.role = options.role?.toLowerCase();
    // An unknown role is accepted only with a submenu, where the item merely opens something and
    // needs no action of its own.
    if (this.role && !ROLES[this.role] && !submenu) throw new Error(`The menu role "${options.role}" is not available in this desktop layer.`);
    // A template is built recursively into a Menu; a Menu that is already built is taken as it is.
    this.submenu = Array.isArray(submenu) ? Menu.buildFromTemplate(submenu) : (submenu as unknown as Menu | undefined);
    this.id = options.id ?? '';
    this.type = options.type ?? (submenu ? 'submenu' : 'normal');
    this.label = options.label ?? this.ownRole?.label ?? '';
    // The item's own accelerator comes first, then the first of the role's. Without either, flat()
    // leaves one undefined element and the field stays undefined.
    this.accelerator = options.accelerator ?? [this.ownRole?.accelerator].flat()[0];
    this.enabled = options.enabled !== false;
    this.visible = options.visible !== false;
    this.checked = options.checked === true;
  }

  private get ownRole() {
    return this.role ? ROLES[this.role] : undefined;
  }

  /**
   * Whether the key press should click this item. An accelerator given in the options replaces
   * those of the role and counts even for roles with pageKeys: a plain "copy" item never answers,
   * since the page copies by itself, but one with its own accelerator does.
   */
  answersTo(press: KeyPress): boolean {
    if (!this.enabled || !this.visible || this.options.registerAccelerator === false) return false;
    if (this.options.accelerator) return pressed(this.options.accelerator, press);
    const { accelerator, pageKeys } = this.ownRole ?? {};
    // A role without an accelerator gives an empty list, which matches nothing.
    return !pageKeys && [accelerator ?? []].flat().some((keys) => pressed(keys, press));
  }

  /**
   * Without a window given, the focused one is used, then the first of all, then null. The checked
   * state changes before the action runs, so a click handler already sees the new one. A role's
   * action takes precedence over a click handler in the options.
   */
  click(window: BrowserWindow | null = BrowserWindow.getFocusedWindow() ?? BrowserWindow.getAllWindows()[0] ?? null): void {
    if (!this.enabled) return;
    if (this.type === 'checkbox') this.checked = !this.checked;
    if (this.type === 'radio') this.menu?.choose(this);
    if (this.ownRole) this.ownRole.act(window);
    else (this.options.click as ((...args: unknown[]) => void) | undefined)?.(this, window ?? undefined, {});
  }
}

export class Menu {
  readonly items: MenuItem[] = [];

  static buildFromTemplate(template: (MenuItemConstructorOptions | MenuItem)[]): Menu {
    const menu = new Menu();
    for (const item of template) menu.append(item instanceof MenuItem ? item : new MenuItem(item));
    return menu;
  }

  static setApplicationMenu(menu: Menu | null): void {
    applicationMenu = menu;
  }

  static getApplicationMenu = () => applicationMenu;

  append(item: MenuItem): void {
    this.insert(this.items.length, item);
  }

  /**
   * Each way of adding an item ends here, which keeps item.menu in step with the list.
   */
  insert(place: number, item: MenuItem): void {
    item.menu = this;
    this.items.splice(place, 0, item);
  }

  /** Items of a kind, without anything else between them, are one choice. */
  choose(chosen: MenuItem): void {
    // The run of radio items around the chosen one is bounded by the nearest other kind on each
    // side. For normal, radio, radio, separator with index 2 chosen, start is 0 and end is 3, so
    // items 1 and 2 are set. With no boundary both are -1, and the slice covers the whole menu.
    const place = this.items.indexOf(chosen);
    const end = this.items.findIndex(({ type }, index) => index > place && type !== 'radio');
    const start = this.items.findLastIndex(({ type }, index) => index < place && type !== 'radio');
    for (const item of this.items.slice(start + 1, end < 0 ? undefined : end)) item.checked = item === chosen;
  }

  /**
   * Items that open a submenu are replaced by what is in it, at any depth, so they never answer to
   * keys themselves.
   */
  flat(): MenuItem[] {
    return this.items.flatMap((item) => (item.submenu ? item.submenu.flat() : [item]));
  }

  getMenuItemById(id: string): MenuItem | null {
    // This level is searched before the submenus, so an id here wins over the same id further
    // down.
    return this.items.find((item) => item.id === id) ?? this.items.map((item) => item.submenu?.getMenuItemById(id)).find(Boolean) ?? null;
  }

  /**
   * Plain data for drawing the menu elsewhere. Hidden items are left out, and no ids are passed
   * on: a choice comes back as a path of labels, which press() follows.
   */
  describe(): MenuEntry[] {
    return this.items
      .filter(({ visible }) => visible)
      .map(({ label, type, role, accelerator, enabled, checked, submenu }) => ({
        label,
        type: type as MenuEntry['type'],
        role,
        accelerator,
        enabled,
        checked,
        submenu: submenu?.describe(),
      }));
  }

  /**
   * Follows one label per level and clicks the last: ["View", "Reload"] opens View and clicks
   * Reload. Among visible items with the same label the first is taken. An unknown or disabled
   * item on the way throws, as does an empty path.
   */
  press([label, ...rest]: string[]): void {
    const item = this.items.find((entry) => entry.visible && entry.label === label);
    if (!item) throw new Error(`The menu has no item "${label}"; it has ${this.items.map((entry) => `"${entry.label}"`).join(', ')}.`);
    if (!item.enabled) throw new Error(`"${label}" is disabled.`);
    if (rest.length && !item.submenu) throw new Error(`"${label}" opens no menu.`);
    if (rest.length) item.submenu?.press(rest);
    else item.click();
  }
}

async function openMenu(window: BrowserWindow, menu: Menu): Promise<void> {
  const labels = await chooseFromMenu(window, menu.describe());
  if (labels) menu.press(labels);
}

/**
 * Accelerators are tried first, so an item that uses F10 itself keeps the menu from opening.
 */
function followKey(window: BrowserWindow, press: KeyPress): void {
  const menu = applicationMenu;
  const item = menu?.flat().find((entry) => entry.answersTo(press));
  if (item) item.click(window);
  // The window may go, or load another page, while its menu is open.
  else if (menu && pressed('F10', press)) openMenu(window, menu).catch(() => undefined);
}

// Registered when this module is loaded, and it reaches contents created after that. The window is
// looked up at each key press, not at creation.
app.on('web-contents-created', (_event, contents: WebContents) => {
  contents.on('-key', (press: KeyPress) => {
    const window = BrowserWindow.holding(contents);
    if (window?.hasMenu) followKey(window, press);
  });
});
