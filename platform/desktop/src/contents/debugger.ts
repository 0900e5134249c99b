// `webContents.debugger`: a DevTools session of the application's own, beside the one that this layer uses.
import { EventEmitter } from 'node:events';
import type { Page } from '../chromium/browser';
import type { Params, Session as Target } from '../chromium/connection';

/**
 * The one thing kept here is the promise in `session`: set from attach() until detach() or the
 * closing of the target, and every method decides by it whether a debugger is attached. Events of
 * the target come out as 'message'.
 */
export class Debugger extends EventEmitter {
  private session: Promise<Target> | undefined;

  constructor(private readonly page: Promise<Page>) {
    super();
  }

  attach(_protocolVersion?: string): void {
    if (this.session) throw new Error('Debugger is already attached to the target');
    const session = this.open();
    // The promise is stored before it settles, so a second attach() throws and isAttached() is
    // true even while the session is still opening.
    this.session = session;
    // Each command tells of the failure.
    session.catch(() => undefined);
  }

  private async open(): Promise<Target> {
    const { browser, targetId } = await this.page;
    const { sessionId } = await browser.send('Target.attachToTarget', { targetId, flatten: true });
    const session = browser.child(sessionId);
    session.onAny((method, params) => this.emit('message', {}, method, params, ''));
    session.onClosed(() => {
      // Where detach() has already cleared the field and emitted 'detach', the closing that
      // follows must not emit it again.
      if (!this.session) return;
      this.session = undefined;
      this.emit('detach', {}, 'target closed');
    });
    return session;
  }

  detach(): void {
    const { session } = this;
    if (!session) return;
    this.session = undefined;
    // The session may still be opening, so the detach command waits for its id. If opening failed,
    // there is nothing to detach.
    Promise.all([session, this.page]).then(
      ([{ id: sessionId }, { browser }]) => browser.post('Target.detachFromTarget', { sessionId }),
      () => undefined,
    );
    this.emit('detach', {}, 'target closed');
  }

  isAttached = () => this.session !== undefined;

  async sendCommand(method: string, params: Params = {}, _sessionId?: string): Promise<Params> {
    if (!this.session) throw new Error('No target available');
    // If opening the session failed, the awaited promise rejects here, so the caller learns of it
    // with the command.
    return (await this.session).send(method, params);
  }
}
