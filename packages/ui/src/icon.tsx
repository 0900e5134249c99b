/*
 * Draws the interface's line icons through one table that maps the interface's own names to
 * lucide-react components, and draws the product mark from a path of its own. The name type and
 * the run-time name list both derive from the table's keys, so a new entry extends both. Without a
 * label, either drawing is hidden from assistive technology; with one it is exposed as a named
 * image.
 */
import {
  Archive,
  ArrowLeft,
  ArrowUp,
  AudioLines,
  BookOpen,
  Box,
  Check,
  ChevronDown,
  ChevronRight,
  ChevronsDownUp,
  CircleQuestionMark,
  Clock,
  CodeXml,
  Copy,
  createLucideIcon,
  Download,
  Ellipsis,
  ExternalLink,
  File,
  Folder,
  FolderPlus,
  Gauge,
  Globe,
  Image,
  Laptop,
  ListTodo,
  Lock,
  LogOut,
  type LucideIcon,
  Maximize2,
  Menu,
  MessageSquareReply,
  Mic,
  MicOff,
  Monitor,
  Moon,
  PanelLeft,
  PanelRight,
  Paperclip,
  Pencil,
  PenLine,
  PhoneOff,
  Pin,
  Play,
  Plus,
  Presentation,
  RefreshCw,
  Route,
  Save,
  Search,
  Settings,
  Shield,
  SlidersHorizontal,
  Square,
  SquareMousePointer,
  Sun,
  Table,
  Terminal,
  ThumbsDown,
  ThumbsUp,
  Trash2,
  TriangleAlert,
  Undo2,
  User,
  Users,
  Volume2,
  WandSparkles,
  X,
  Zap,
} from 'lucide-react';

/**
 * `satisfies` checks the values yet keeps the literal keys; a `Record<string, LucideIcon>`
 * annotation would widen `IconName` to string. Mind the near names: `up` is a thumb, `arrow-up` an
 * arrow.
 */
const DRAWINGS = {
  alert: TriangleAlert,
  archive: Archive,
  'arrow-up': ArrowUp,
  'auto-route': Route,
  back: ArrowLeft,
  bolt: Zap,
  book: BookOpen,
  check: Check,
  'chev-down': ChevronDown,
  'chev-right': ChevronRight,
  clip: Paperclip,
  clock: Clock,
  code: CodeXml,
  compress: ChevronsDownUp,
  copy: Copy,
  cube: Box,
  dots: Ellipsis,
  down: ThumbsDown,
  download: Download,
  expand: Maximize2,
  external: ExternalLink,
  file: File,
  folder: Folder,
  'folder-plus': FolderPlus,
  gauge: Gauge,
  globe: Globe,
  handset: PhoneOff,
  help: CircleQuestionMark,
  image: Image,
  laptop: Laptop,
  list: ListTodo,
  lock: Lock,
  logout: LogOut,
  menu: Menu,
  mic: Mic,
  'mic-off': MicOff,
  monitor: Monitor,
  moon: Moon,
  'panel-right': PanelRight,
  pen: PenLine,
  pencil: Pencil,
  pick: SquareMousePointer,
  pin: Pin,
  play: Play,
  plus: Plus,
  refresh: RefreshCw,
  reply: MessageSquareReply,
  save: Save,
  search: Search,
  settings: Settings,
  shield: Shield,
  sidebar: PanelLeft,
  sliders: SlidersHorizontal,
  slides: Presentation,
  speaker: Volume2,
  stop: Square,
  sun: Sun,
  table: Table,
  team: Users,
  terminal: Terminal,
  trash: Trash2,
  undo: Undo2,
  up: ThumbsUp,
  user: User,
  wand: WandSparkles,
  waveform: AudioLines,
  x: X,
} satisfies Record<string, LucideIcon>;

export type IconName = keyof typeof DRAWINGS;
export const ICON_NAMES = Object.keys(DRAWINGS) as IconName[];

/**
 * Has no shapes but still takes an icon's room. It is made once out here, since a component
 * created during rendering would be a new type each time and remount.
 */
const EmptyBox = createLucideIcon('empty', []);

/** A line drawing in the current text colour; without a label it is decoration. */
export function Icon({ name, className, label }: { name: IconName; className?: string; label?: string }) {
  // An own-key check, because a plain lookup of a name like "constructor" would find an inherited
  // member and hand that to React.
  const Drawing = Object.hasOwn(DRAWINGS, name) ? DRAWINGS[name] : EmptyBox;
  const naming = label ? { role: 'img', 'aria-label': label } : { 'aria-hidden': true };
  return <Drawing strokeWidth={1.75} className={className ? `av-icon ${className}` : 'av-icon'} focusable={false} {...naming} />;
}

/** The product mark: a wheel of four half discs, alike after every quarter turn. */
export function Mark({ className, label }: { className?: string; label?: string }) {
  // The arc's radius of 4.9 is half the straight edge from 1.6 to 11.4, which makes an exact half
  // disc; each turn is about the centre, 12 12.
  return (
    <svg
      viewBox="0 0 24 24"
      width={24}
      height={24}
      fill="currentColor"
      focusable={false}
      className={className ? `av-mark ${className}` : 'av-mark'}
      role={label ? 'img' : undefined}
      aria-label={label}
      aria-hidden={!label}
    >
      {[0, 90, 180, 270].map((turn) => (
        <path key={turn} transform={`rotate(${turn} 12 12)`} d="M12 11.4V1.6a4.9 4.9 0 0 1 0 9.8Z" />
      ))}
    </svg>
  );
}
