/** Terminals of the window: the engine runs them, their output goes to the main window. */
import { isAbsolute } from 'node:path';
import { type Requests, record, text } from '../../requests';
import type { EngineHost, PtyConnection } from '../host/options';

export function installTerminalChannels({ requests, host }: { requests: Requests; host: () => EngineHost }): { closeTerminals: () => void } {
  const open = new Map<string, PtyConnection>();
  const { handleRuntime, push } = requests;

  handleRuntime('vantle:pty:create', async (value) => {
    const options = record(value);
    const directory = text(options.directory);
    if (!isAbsolute(directory)) throw new Error('Choose a project folder first.');
    const size = (number: unknown, fallback: number) => (typeof number === 'number' && number > 0 ? number : fallback);
    const { pty } = host();
    const { id } = await pty.create({ directory, cols: size(options.cols, 100), rows: size(options.rows, 30) });
    const stream = await pty.connect(id).catch(async (error) => {
      await pty.remove(id).catch(() => {});
      throw error;
    });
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
    open.get(text(id, 200))?.write(text(data, 65_536));
    return true;
  });
  handleRuntime('vantle:pty:resize', (id, size) => {
    const { cols, rows } = record(size);
    return host().pty.resize(text(id, 200), { cols: Number(cols) || 0, rows: Number(rows) || 0 });
  });
  handleRuntime('vantle:pty:close', async (value) => {
    const id = text(value, 200);
    open.get(id)?.close();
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
