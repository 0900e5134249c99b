/**
 * Gives the page a `bridge` to the main process. The first `early` message is kept here, so the
 * page can fetch it whenever it is ready; until then `early()` gives null.
 */
const { contextBridge, ipcRenderer, webUtils } = require('electron');

// Listens before any script of the page can.
let early = null;
ipcRenderer.once('early', (_event, value) => {
  early = value;
});

contextBridge.exposeInMainWorld('bridge', {
  platform: process.platform,
  early: () => early,
  invoke: (channel, ...args) => ipcRenderer.invoke(channel, ...args),
  path: (file) => webUtils.getPathForFile(file),
  on(channel, handler) {
    // Removal needs this same wrapper, not `handler`, so it is kept for the returned function.
    const listener = (_event, payload) => handler(payload);
    ipcRenderer.on(channel, listener);
    return () => ipcRenderer.removeListener(channel, listener);
  },
});
