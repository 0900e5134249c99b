// The main process's end of the request channels.
import { EventEmitter } from 'node:events';
import type { WebContents } from './contents/contents';
import type { WebFrameMain } from './contents/frames';

export interface IpcEvent {
  type: 'frame';
  sender: WebContents;
  senderFrame: WebFrameMain;
  reply(channel: string, ...args: unknown[]): void;
}
type Handler = (event: IpcEvent, ...args: unknown[]) => unknown;

class IpcMain extends EventEmitter {
  private readonly handlers = new Map<string, Handler>();

  handle(channel: string, handler: Handler): void {
    // A channel has one handler at most, since a request gets one answer. To replace it, call
    // `removeHandler` first.
    if (this.handlers.has(channel)) throw new Error(`Attempted to register a second handler for '${channel}'`);
    this.handlers.set(channel, handler);
  }

  handleOnce(channel: string, handler: Handler): void {
    this.handle(channel, (event, ...args) => {
      // Removed before it runs: a second request during a slow handler finds none, and the handler
      // may register its channel anew.
      this.removeHandler(channel);
      return handler(event, ...args);
    });
  }

  removeHandler(channel: string): void {
    this.handlers.delete(channel);
  }

  /**
   * Being async, it turns a missing handler or one that throws at once into a rejected promise, so
   * the caller has one way of failure to deal with.
   */
  async answer(channel: string, event: IpcEvent, args: unknown[]): Promise<unknown> {
    const handler = this.handlers.get(channel);
    if (!handler) throw new Error(`No handler registered for '${channel}'`);
    return handler(event, ...args);
  }
}

export const ipcMain = new IpcMain();
