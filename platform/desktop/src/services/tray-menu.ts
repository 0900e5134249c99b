// A menu as the desktop's panel asks for it: numbered items with properties. The panel draws it and reports the clicks.

import type dbus from 'dbus-next';
import type { interface as service } from 'dbus-next';
import type { Menu, MenuItem } from './menu';

type Library = typeof dbus;
type Node = [id: number, properties: Record<string, unknown>, children: unknown[]];

const NAME = 'com.canonical.dbusmenu';

/**
 * Pairs each value with its D-Bus type, since the library can't tell from a JavaScript value which
 * type the panel expects.
 */
function itemProperties(item: MenuItem): Record<string, [signature: string, value: unknown]> {
  if (item.type === 'separator') return { type: ['s', 'separator'] };
  return {
    // A single underscore would mark the next letter as a key.
    label: ['s', item.label.replaceAll('_', '__')],
    enabled: ['b', item.enabled],
    visible: ['b', item.visible],
    ...(item.submenu && { 'children-display': ['s', 'submenu'] }),
    ...((item.type === 'checkbox' || item.type === 'radio') && {
      'toggle-type': ['s', item.type === 'radio' ? 'radio' : 'checkmark'],
      'toggle-state': ['i', item.checked ? 1 : 0],
    }),
  };
}

export function createTrayMenu({ interface: { Interface }, Variant }: Library, menu: () => Menu): { exported: service.Interface; changed(): void } {
  let revision = 1;
  // An item's number is its index here plus 1, as 0 stands for the menu itself. The list is
  // renewed only by `GetLayout`, so a click is matched with the layout that was last handed out,
  // even if the tray has got a new menu since.
  let items: MenuItem[] = [];

  // Each item comes directly before its own submenu: for A, B with B1 and B2, then C, the numbers
  // are A 1, B 2, B1 3, B2 4, C 5.
  const list = (within: Menu): MenuItem[] => within.items.flatMap((item) => [item, ...(item.submenu ? list(item.submenu) : [])]);
  const variants = (item: MenuItem) =>
    Object.fromEntries(Object.entries(itemProperties(item)).map(([name, [signature, value]]) => [name, new Variant(signature, value)]));

  // Depth counts the levels still wanted. 1 gives the items without their children; -1 never
  // reaches 0 on the way down and gives the whole tree. `items` must already hold this menu,
  // because the numbers are looked up in it.
  function nodes(within: Menu, depth: number): unknown[] {
    return within.items.map(
      (item) =>
        new Variant('(ia{sv}av)', [items.indexOf(item) + 1, variants(item), item.submenu && depth !== 0 ? nodes(item.submenu, depth - 1) : []] satisfies Node),
    );
  }

  class TrayMenu extends Interface {
    Version = 3;
    Status = 'normal';

    GetLayout(parent: number, depth: number): [number, Node] {
      // Renewed first, since both the parent's number and the numbers in the answer refer to this
      // list.
      items = list(menu());
      const item = items[parent - 1];
      // Number 0 finds no item, so the root gets the menu itself and a property that marks it as
      // having children. An item without a submenu gets an empty list of children.
      const within = parent === 0 ? menu() : item?.submenu;
      const properties = item ? variants(item) : { 'children-display': new Variant('s', 'submenu') };
      return [revision, [parent, properties, within && depth !== 0 ? nodes(within, depth - 1) : []]];
    }

    GetGroupProperties(ids: number[]): [number, Record<string, unknown>][] {
      // An empty list asks for all items. Numbers that match no item, 0 among them, are dropped
      // from the answer.
      const wanted = ids.length ? ids : items.map((_, index) => index + 1);
      return wanted.filter((id) => items[id - 1]).map((id) => [id, variants(items[id - 1])]);
    }

    GetProperty(id: number, name: string): unknown {
      return variants(items[id - 1])[name];
    }

    Event(id: number, kind: string): void {
      // Other kinds, such as hovering, are ignored, and a number that is no longer in the list
      // does nothing.
      if (kind === 'clicked') items[id - 1]?.click();
    }

    EventGroup(events: [number, string, unknown, number][]): number[] {
      for (const [id, kind] of events) this.Event(id, kind);
      return [];
    }

    AboutToShow(): boolean {
      // No new layout has to be fetched before showing; changes are announced by `LayoutUpdated`.
      return false;
    }

    AboutToShowGroup(): [number[], number[]] {
      return [[], []];
    }

    LayoutUpdated(): [number, number] {
      // What is returned becomes the signal's arguments: the raised revision, and 0 for the whole
      // menu. The first change sends 2 and 0, and `GetLayout` then answers with the same revision.
      return [++revision, 0];
    }
  }
  TrayMenu.configureMembers({
    properties: { Version: { signature: 'u', access: 'read' }, Status: { signature: 's', access: 'read' } },
    methods: {
      GetLayout: { inSignature: 'iias', outSignature: 'u(ia{sv}av)' },
      GetGroupProperties: { inSignature: 'aias', outSignature: 'a(ia{sv})' },
      GetProperty: { inSignature: 'is', outSignature: 'v' },
      Event: { inSignature: 'isvu' },
      EventGroup: { inSignature: 'a(isvu)', outSignature: 'ai' },
      AboutToShow: { inSignature: 'i', outSignature: 'b' },
      AboutToShowGroup: { inSignature: 'ai', outSignature: 'aiai' },
    },
    signals: { LayoutUpdated: { signature: 'ui' } },
  });
  const exported = new TrayMenu(NAME);
  return { exported, changed: () => void exported.LayoutUpdated() };
}
