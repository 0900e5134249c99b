// What a test can ask of a running application, where no page script reaches.

export interface MenuEntry {
  label: string;
  type: 'normal' | 'separator' | 'submenu' | 'checkbox' | 'radio';
  role?: string;
  accelerator?: string;
  enabled: boolean;
  checked: boolean;
  submenu?: MenuEntry[];
}

export interface DialogEntry {
  id: number;
  kind: 'open' | 'save' | 'message';
  /** As the application gave them: title, message, buttons, defaultPath ... */
  options: Record<string, unknown>;
  open: boolean;
}

/** Paths for a file dialog, a button by its text or place for a message box. */
export type DialogAnswer = { paths: string[] } | { button: string | number } | 'cancel';

export interface NotificationEntry {
  id: number;
  title: string;
  body: string;
  silent: boolean;
  open: boolean;
}

export interface TrayEntry {
  id: number;
  toolTip: string;
  menu: MenuEntry[];
}

export interface WindowEntry {
  title: string;
  visible: boolean;
  focused: boolean;
}

export interface ControlRequests {
  windows(): WindowEntry[];
  /** Runs in the page whose address contains this text: also in one that has a browser of its own, such as a view. */
  inPage(address: string, script: string): unknown;
  menu(): MenuEntry[];
  /** Labels from the menu bar down, such as `['View', 'Reload']`. */
  pressMenu(labels: string[]): void;
  /** Every dialog since the start; those that wait for an answer are `open`. */
  dialogs(): DialogEntry[];
  answerDialog(id: number, answer: DialogAnswer): void;
  /** Answers the dialog that waits, or else the next one, which is then never shown. */
  answerNextDialog(answer: DialogAnswer): void;
  /** Every notification since the start. */
  notifications(): NotificationEntry[];
  clickNotification(id: number): void;
  trays(): TrayEntry[];
  clickTray(id: number): void;
  pressTrayMenu(id: number, labels: string[]): void;
  openLink(url: string): void;
  /** As the running instance sees a second start of the program. */
  secondLaunch(argv: string[], cwd?: string): void;
  power(event: 'suspend' | 'resume' | 'lock-screen' | 'unlock-screen'): void;
  setIdleTime(seconds: number): void;
}

export type ControlName = keyof ControlRequests;
export type Control = { [Name in ControlName]: (...args: Parameters<ControlRequests[Name]>) => Promise<Awaited<ReturnType<ControlRequests[Name]>>> } & {
  close(): void;
};

export const SOCKET_NAME = 'control.sock';
