/** Runs before the main window's page, in a context of its own, and leaves it one object: `agentVantle`. */
import { contextBridge, ipcRenderer, webUtils } from 'electron';
import { buildApi } from './api';

contextBridge.exposeInMainWorld(
  'agentVantle',
  buildApi(ipcRenderer, (file) => webUtils.getPathForFile(file), process.platform),
);
