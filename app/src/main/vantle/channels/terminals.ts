/** Terminals of the window: the engine runs them, their output goes to the main window. */
import { isAbsolute } from 'node:path';
import type { Requests } from '../../requests';
import type { EngineHost, PtyConnection } from '../host/options';

export function installTerminalChannels({ requests, host }: { requests: Requests; host: () => EngineHost }): { closeTerminals: () => void } {
  // Says which connection is live for an id. The handlers below compare against it, so a stream
  // that was closed or replaced can no longer speak for that id.
  const open = new Map<string, PtyConnection>();
  const { handleRuntime, push } = requests;

  handleRuntime('vantle:pty:create', async ({ directory, cols = 100, rows = 30 }) => {
    if (!isAbsolute(directory)) throw new Error('Choose a project folder first.');
    const { pty } = host();
    const { id } = await pty.create({ directory, cols, rows });
    // A terminal that nobody can connect to is removed again. A failure of that removal is
    // swallowed, so the caller gets the error of the connection.
    const stream = await pty.connect(id).catch(async (error) => {
      await pty.remove(id).catch(() => {});
      throw error;
    });
    // Stored before the handlers are attached, as they drop whatever comes from a stream that is
    // not in the map.
    open.set(id, stream);
    stream.onData((data) => {
      if (open.get(id) === stream) push('vantle:pty', { id, data });
    });
    stream.onExit(({ code }) => {
      if (open.get(id) !== stream) return;
      open.delete(id);
      push('vantle:pty', { id, exit: code });
    });
    return { id };
  });

  handleRuntime('vantle:pty:write', (id, data) => {
    // An id that is not open is ignored, and the answer is still true.
    open.get(id)?.write(data);
    return true;
  });
  handleRuntime('vantle:pty:drawn', (id) => {
    open.get(id)?.drawn();
    return true;
  });
  handleRuntime('vantle:pty:resize', (id, size) => host().pty.resize(id, size));
  handleRuntime('vantle:pty:close', async (id) => {
    open.get(id)?.close();
    // Taken out before the removal is awaited, so output or an exit that comes during the wait is
    // not pushed.
    open.delete(id);
    // The terminal may have ended by itself.
    await host()
      .pty.remove(id)
      .catch(() => {});
    return true;
  });

  return {
    closeTerminals() {
      for (const stream of open.values()) stream.close();
      open.clear();
    },
  };
}
