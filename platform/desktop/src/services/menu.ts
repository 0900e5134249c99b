// The application menu's model. Nothing draws it yet.
export interface MenuItemTemplate {
  label?: string;
  role?: string;
  type?: string;
  accelerator?: string;
  click?(...args: unknown[]): void;
  submenu?: MenuItemTemplate[] | Menu;
  [option: string]: unknown;
}

let applicationMenu: Menu | null = null;

export class Menu {
  items: MenuItemTemplate[] = [];

  static buildFromTemplate(template: MenuItemTemplate[]): Menu {
    const menu = new Menu();
    menu.items = template.map((item) => ({ ...item, submenu: Array.isArray(item.submenu) ? Menu.buildFromTemplate(item.submenu) : item.submenu }));
    return menu;
  }

  static setApplicationMenu(menu: Menu | null): void {
    applicationMenu = menu;
  }

  static getApplicationMenu = () => applicationMenu;
}
