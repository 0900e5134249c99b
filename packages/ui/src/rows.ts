/** The rows of a conversation: the row model builds them, the thread draws them. */
import type { ReactNode } from 'react';

/** A file that a row shows. */
export interface UiFile {
  /** Unique within the thread. */
  id: string;
  /** A path, a file name or the address's last segment. */
  name: string;
  /** Empty for a local file, which is read through the application; else an https address. */
  url: string;
  kind?: 'image' | 'video' | 'file';
  mediaType?: string;
  size?: number;
  /** Told where another file shown beside it has the same name. */
  folder?: string;
  caption?: string;
  /** The creation that the file belongs to. */
  creation?: string;
  /** A card of its own in the conversation has it already. */
  onCard?: true;
}

export type RowStatus = 'running' | 'ok' | 'error';

/** A helper agent's line on the parallel agents card. */
export interface UiAgent {
  agentId: string;
  title: string;
  status: RowStatus;
  startedAt?: number;
  endedAt?: number;
}

/** A job of a creative connector, as a tool row lists it. */
export interface CreationRef {
  id: string;
  status: string;
  webUrl?: string;
}

/** The placeholder of pictures that are still being made. */
export interface ImageFrame {
  count: number;
  /** Width to height, such as "16:9". */
  aspect: string;
  etaMs: number;
}

export interface AskedQuestion {
  question: string;
  options: { label: string; description?: string; recommended?: boolean }[];
  multiple?: boolean;
}

export interface UserRow {
  kind: 'user';
  id: string;
  text: string;
  images: string[];
  /** Names of attached files. */
  chips?: string[];
  at?: number;
  /** Set when the row is the answer to a question of the agent; `automatic` when nobody gave it. */
  answer?: AskedQuestion & { words: string; at?: number; automatic?: boolean };
}

export interface AssistantRow {
  kind: 'assistant';
  id: string;
  text: string;
  streaming: boolean;
  files?: UiFile[];
  at?: number;
  /** An answer that keeps its place, although work follows it. */
  stands?: true;
  /** Goes on in the middle of the text before it. */
  continues?: true;
}

export interface ReasoningRow {
  kind: 'reasoning';
  id: string;
  text: string;
  streaming: boolean;
  durationMs?: number;
}

export interface ToolRow {
  kind: 'tool';
  id: string;
  /** The tool's short name, without the prefix of a built-in server. */
  name: string;
  status: RowStatus;
  summary: string;
  files: UiFile[];
  startedAt?: number;
  endedAt?: number;
  command?: string;
  /** The end of the output, with secrets hidden: for showing only. */
  output?: string;
  /** The whole output as the tool gave it, on the few tools whose card is read from it (skill proposals, galleries). Never shown as text. */
  source?: string;
  image?: ImageFrame;
  creations?: CreationRef[];
  agent?: UiAgent;
  /** The step never ran: the person or a rule said no, or the turn ended before the answer. */
  refused?: 'denied' | 'skipped';
  /** The step's preview picture is not drawn: a later row plays the video. */
  noPicture?: boolean;
  link?: { href: string; label: string };
}

export interface SystemRow {
  kind: 'system';
  id: string;
  message: string;
  /** Shows between steps too, where other lines of the application give way. */
  stays?: true;
}

export interface ErrorRow {
  kind: 'error';
  id: string;
  message: string;
}

/** A card that the conversation supplies: approval, question, connection, skill, deck. */
export interface CustomRow {
  kind: 'custom';
  id: string;
  node: ReactNode;
}

export type UiRow = UserRow | AssistantRow | ReasoningRow | ToolRow | SystemRow | ErrorRow | CustomRow;

/** A designed slide deck, before the conversation wraps it into its card. */
export interface DeckRow {
  kind: 'deck';
  id: string;
  /** The tool call that makes it. */
  callId: string;
  status: RowStatus;
  title: string;
  slides: number;
  /** Slides that have a picture. */
  pictures: number;
  pptx?: string;
  pdf?: string;
}

/** Turns that were taken back, before the conversation gives the row its button. */
export interface UndoneRow {
  kind: 'undone';
  id: string;
  /** What the person had asked. */
  text: string;
  /** How many files went with them. */
  removed?: number;
}

export type ThreadRow = UiRow | DeckRow | UndoneRow;
