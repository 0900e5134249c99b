/** Runs before the page of a remote-access window, in a context of its own, and leaves it one object: `avRemote`. */
import { contextBridge, ipcRenderer } from 'electron';
import { buildRemoteApi } from './remote-api';

contextBridge.exposeInMainWorld('avRemote', buildRemoteApi(ipcRenderer));
