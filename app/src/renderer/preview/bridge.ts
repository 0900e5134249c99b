/** Runs before the docked preview's page and leaves it one object: `avPreview`. */
import { contextBridge, ipcRenderer } from 'electron';
import { buildPreviewApi } from '../../preload/api';

contextBridge.exposeInMainWorld('avPreview', buildPreviewApi(ipcRenderer));
