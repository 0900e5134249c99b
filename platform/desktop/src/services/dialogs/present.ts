import type { MessageBoxOptions, OpenDialogOptions, SaveDialogOptions } from 'electron';
import type { BrowserWindow } from '../../window';

export async function showFiles(_kind: 'open' | 'save', _options: OpenDialogOptions | SaveDialogOptions, _owner: BrowserWindow | undefined, signal: AbortSignal): Promise<string[]> {
  if (process.env.AV_CONTROL !== '1') throw new Error('Dialogs are not available in this desktop layer.');
  return new Promise((resolve) => signal.addEventListener('abort', () => resolve([])));
}

export async function showMessage(_options: MessageBoxOptions, _owner: BrowserWindow | undefined, signal: AbortSignal): Promise<number> {
  if (process.env.AV_CONTROL !== '1') throw new Error('Dialogs are not available in this desktop layer.');
  return new Promise((resolve) => signal.addEventListener('abort', () => resolve(0)));
}
