import { createContext, useContext } from 'react';
import type { UiFile } from '../rows';

export interface ViewerItem {
  file: UiFile;
  src: string;
  /** Address for the filmstrip. */
  thumb?: string;
  /** Text under the picture, and its alternative text. */
  caption?: string;
  title?: string;
  /** Label of the step that made the picture, and when. */
  step?: string;
  at?: string;
}

/** What the viewer asks of the application; without an operation it does what a page can. */
export interface ViewerHost {
  load?(file: UiFile): Promise<string | null | undefined>;
  download?(file: UiFile, src: string): unknown;
  downloadAll?(files: UiFile[]): unknown;
  reveal?(file: UiFile): void;
  openInPanel?(file: UiFile): void;
}

export interface ViewerCopy {
  dialog: string;
  close: string;
  previous: string;
  next: string;
  zoomIn: string;
  zoomOut: string;
  actualSize: string;
  fit: string;
  download: string;
  copyImage: string;
  copied: string;
  copyFailed: string;
  showInFolder: string;
  openInPanel: string;
  loading: string;
  failed: string;
  view(name: string): string;
  position(n: number, total: number): string;
  downloadAll?: string;
  filmstrip?: string;
}

export type OpenViewer = (items: ViewerItem[], start: number) => void;

export const ViewerContext = createContext<OpenViewer | null>(null);

/** Opens the image viewer around this view; nothing where there is none. */
export const useImageViewer = (): OpenViewer | null => useContext(ViewerContext);
