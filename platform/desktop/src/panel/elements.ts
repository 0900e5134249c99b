/*
 * Builds the HTML nodes and icons that the panel's scripts put together. `element` makes a node,
 * assigns its properties, then sets its attributes and appends the children that are left after
 * empty ones are dropped. `icon` turns a short name into a drawing, keeps the first one in a map
 * that lives as long as the script, and hands out copies.
 */
import {
  ArrowUp,
  CircleQuestionMark,
  Clock,
  createElement,
  Download,
  Eye,
  File,
  FileText,
  Folder,
  FolderPlus,
  HardDrive,
  House,
  type IconNode,
  Info,
  Monitor,
  OctagonAlert,
  TriangleAlert,
} from 'lucide';

/**
 * The empty values let a caller write `condition && element(...)` in place. An empty string isn't
 * dropped.
 */
type Child = Node | string | null | undefined | false;
type Properties<Tag extends keyof HTMLElementTagNameMap> = Partial<Omit<HTMLElementTagNameMap[Tag], 'style' | 'dataset' | 'attributes'>> & {
  attributes?: Record<string, string>;
};

export function element<Tag extends keyof HTMLElementTagNameMap>(tag: Tag, { attributes = {}, ...properties }: Properties<Tag> = {}, ...children: Child[]) {
  const node = document.createElement(tag);
  Object.assign(node, properties);
  for (const [name, value] of Object.entries(attributes)) node.setAttribute(name, value);
  node.append(...children.filter((child) => child !== null && child !== undefined && child !== false));
  return node;
}

const ICONS = {
  up: ArrowUp,
  home: House,
  desktop: Monitor,
  documents: FileText,
  downloads: Download,
  drive: HardDrive,
  recent: Clock,
  folder: Folder,
  file: File,
  newFolder: FolderPlus,
  hidden: Eye,
  info: Info,
  question: CircleQuestionMark,
  warning: TriangleAlert,
  error: OctagonAlert,
} satisfies Record<string, IconNode>;

export type IconName = keyof typeof ICONS;
const drawn = new Map<IconName, SVGElement>();

/** Drawn once and copied, since a folder may hold thousands. */
export function icon(name: IconName): Node {
  // The kept original never leaves this function: a node has only one parent, so handing it out
  // twice would move it.
  const original = drawn.get(name) ?? createElement(ICONS[name], { class: 'icon', 'aria-hidden': 'true', width: 16, height: 16, 'stroke-width': 1.75 });
  drawn.set(name, original);
  return original.cloneNode(true);
}
