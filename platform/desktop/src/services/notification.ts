// Desktop notifications, through whichever service the desktop offers.
import { EventEmitter } from 'node:events';
import type { NotificationConstructorOptions } from 'electron';
import type { NotificationEntry } from '../control/requests';

/** Shows one notification; its callbacks may be called once each. */
export interface NotificationService {
  show(options: NotificationConstructorOptions, on: { click(): void; close(): void; failed(error: Error): void }): { close(): void };
}

/**
 * Stays null until a service is put in place, and isSupported() reads it anew at each call.
 */
let service: NotificationService | null = null;
export function useNotificationService(next: NotificationService | null): void {
  service = next;
}

export class Notification extends EventEmitter {
  private shown: { close(): void } | undefined;
  title: string;
  body: string;

  static isSupported = () => service !== null;

  constructor(private readonly options: NotificationConstructorOptions = {}) {
    super();
    this.title = options.title ?? '';
    this.body = options.body ?? '';
  }

  show(): void {
    // Showing again replaces the earlier notification instead of adding a second one.
    this.shown?.close();
    // Title and body come from the fields, so changes made after construction count. The other
    // options are those given to the constructor.
    const { title, body } = this;
    if (!service) {
      // Emitted after the current code has run, so a listener added right after show() still hears
      // it.
      queueMicrotask(() => this.emit('failed', {}, 'Notifications are not available on this system.'));
      return;
    }
    this.shown = service.show(
      { ...this.options, title, body },
      {
        click: () => this.emit('click', {}),
        close: () => this.emit('close', {}),
        failed: (error) => this.emit('failed', {}, error.message),
      },
    );
    // Emitted as soon as the service has taken the request. A service that answers later may still
    // report a failure after this.
    this.emit('show', {});
  }

  close(): void {
    this.shown?.close();
    this.shown = undefined;
  }
}

/** Stands in for the desktop's service in tests: everything counts as shown, and a test clicks. */
export function createRecordingService() {
  // Closed entries stay in the list, so length + 1 never gives the same id twice.
  const entries: (NotificationEntry & { click(): void })[] = [];
  const service: NotificationService = {
    show({ title = '', body = '', silent = false }, on) {
      const entry = { id: entries.length + 1, title, body, silent, open: true, click: on.click };
      entries.push(entry);
      const close = () => {
        // Closing again does nothing, which keeps the close callback to one call.
        if (!entry.open) return;
        entry.open = false;
        on.close();
      };
      return { close };
    },
  };
  return {
    service,
    // Copies without the callback, including closed entries; their open flag is the one at the
    // time of the call.
    list: (): NotificationEntry[] => entries.map(({ click: _click, ...entry }) => entry),
    click(id: number): void {
      const entry = entries.find((candidate) => candidate.id === id);
      if (!entry?.open) throw new Error(`No notification ${id} is shown.`);
      // A click uses the notification up: a second click throws, and a later close() no longer
      // calls back.
      entry.open = false;
      entry.click();
    },
  };
}
