// What the layer's own dialog windows and the main process say to each other.

export interface Place {
  path: string;
  name: string;
  icon: 'home' | 'desktop' | 'documents' | 'downloads' | 'drive' | 'recent';
}

export interface FileEntry {
  name: string;
  folder: boolean;
  /** Milliseconds; unknown in very large folders. */
  modified?: number;
}

export interface Listing {
  path: string;
  entries: FileEntry[];
}

export interface FileFilter {
  name: string;
  extensions: string[];
}

export interface PickerSettings {
  view: 'picker';
  kind: 'open' | 'save';
  title: string;
  buttonLabel: string;
  message: string;
  start: string;
  home: string;
  /** Selected at the start, or the name to save under. */
  name: string;
  places: Place[];
  recent: Place[];
  filters: FileFilter[];
  files: boolean;
  folders: boolean;
  multiple: boolean;
  showHidden: boolean;
}

export interface MessageSettings {
  view: 'message';
  kind: 'none' | 'info' | 'error' | 'question' | 'warning';
  title: string;
  message: string;
  detail: string;
  buttons: string[];
  defaultId: number;
  cancelId: number;
  checkboxLabel: string;
  checkboxChecked: boolean;
}

export type PanelSettings = (PickerSettings | MessageSettings) & { theme?: 'light' | 'dark' };

/** Every failure is a sentence for the person. */
export type Answer<T> = { value: T } | { error: string };

export interface PickerRequests {
  list(path: string): Promise<Listing>;
  makeFolder(parent: string, name: string): Promise<string>;
  /** What a typed path means, seen from the open folder. */
  find(text: string, from: string): Promise<{ path: string; parent: string; name: string; kind: 'folder' | 'file' | 'missing' }>;
  /** The typed path, as far as there is only one way to go on. */
  complete(text: string, from: string): Promise<string>;
}

export interface PanelHost {
  request<Name extends keyof PickerRequests>(name: Name, ...args: Parameters<PickerRequests[Name]>): ReturnType<PickerRequests[Name]>;
  finish(result: unknown): void;
  /** Message boxes are as high as their text. */
  resize(height: number): void;
}
