import type { AttachedFile } from '@agent-vantle/contract';
import type { ReactNode, Ref } from 'react';
import type { ComposerDraft } from '../chat/drafts';

/** One attachment of the message being written. */
export interface ComposerFile {
  id: string;
  name: string;
  size: number;
  /** Empty for an attachment that comes from a draft: only `saved` matters then. */
  file: File;
  status: 'uploading' | 'ready' | 'error';
  error?: string;
  /** Where the agent finds it on this computer. */
  saved?: AttachedFile;
  /** Thumbnail of a picture. */
  imageUrl?: string;
}

/** What other parts of the screen may do with the message box. */
export interface ComposerHandle {
  focus(): void;
  /** Replaces the text; attachments stay. `quietly` leaves the focus where it is. */
  setDraft(text: string | ((now: string) => string), quietly?: boolean): void;
  /** Puts a message that comes back in front of what was written since. */
  putBack(text: string, files?: AttachedFile[]): void;
  /** Takes a message out again that was put back, unless it was changed since. */
  takeOut(text: string, files: AttachedFile[]): void;
  /** Adds files as the file picker does, with all its checks. */
  attach(files: Iterable<File>): void;
  openFilePicker(): void;
}

export interface AttachmentRules {
  maxFiles: number;
  /** Throws the sentence that tells why a file may not be attached. */
  validate(file: File): void;
  upload(file: File, signal: AbortSignal): Promise<Pick<ComposerFile, 'saved' | 'imageUrl'>>;
}

export interface ComposerProps<Content> extends AttachmentRules {
  ref?: Ref<ComposerHandle>;
  placeholder?: string;
  /** The agent is answering: the send button stops it, and so does Escape. */
  busy?: boolean;
  /** Messages may be sent while busy; the host lets them wait. */
  queueWhileBusy?: boolean;
  disabled?: boolean;
  /** The form of the new-chat screen. */
  large?: boolean;
  accept?: string;
  /** Packs the message; may throw a sentence for the person. */
  build(text: string, files: ComposerFile[]): Content;
  readyLabel?: string;
  attachmentNote?: string;
  quote?: { text: string } | null;
  onQuoteRemove?(): void;
  /** Waits for words that are still on their way into the box; false when some of them will not come, and the message had better stay. Null when there are none. */
  complete?(): Promise<boolean> | null;
  /** False when the message was not taken, null when the person thought better of it: it then comes back into the box. */
  onSend(content: Content): Promise<boolean | null>;
  onStop(): void;
  picker?: ReactNode;
  extraControls?: ReactNode;
  menuItems?(close: () => void): ReactNode;
  slashItems?: readonly SlashItem[];
  /** Where the unsent message is kept; without it none is. */
  draftKey?: string;
  onDraft?(key: string, draft: ComposerDraft | null): void;
  /** Where words belong that were typed while a message went out, when its sending has replaced this box meanwhile. */
  keyAfterSend?(): string | undefined;
}

export interface SlashItem {
  key: string;
  hint?: string;
}
