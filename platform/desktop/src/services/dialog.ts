// Asks the person: for files, folders, a place to save, or a decision.
import type { MessageBoxOptions, MessageBoxReturnValue, OpenDialogOptions, OpenDialogReturnValue, SaveDialogOptions, SaveDialogReturnValue } from 'electron';
import type { BrowserWindow } from '../window';
import { dialogAnswers } from './dialogs/answers';
import { showFiles, showMessage } from './dialogs/present';

/**
 * The two shapes are told apart by the number of arguments, so an owner passed as null or
 * undefined still counts as the first of two.
 */
type Arguments<Options> = [Options] | [BrowserWindow | null | undefined, Options];

/** The owner window may be left out. */
const split = <Options>(args: Arguments<Options>): { owner: BrowserWindow | undefined; options: Options } =>
  args.length === 1 ? { owner: undefined, options: args[0] } : { owner: args[0] ?? undefined, options: args[1] };

export const dialog = {
  async showOpenDialog(...args: Arguments<OpenDialogOptions>): Promise<OpenDialogReturnValue> {
    // The default covers a call without options: with no arguments at all, split takes its second
    // branch and finds undefined for both values.
    const { owner, options = {} } = split(args);
    const filePaths = await dialogAnswers.ask('open', options, (signal) => showFiles('open', options, owner, signal));
    // An empty list is the one sign of cancelling, whether it comes from the picker or from a
    // test's answer.
    return { canceled: filePaths.length === 0, filePaths };
  },

  async showSaveDialog(...args: Arguments<SaveDialogOptions>): Promise<SaveDialogReturnValue> {
    const { owner, options = {} } = split(args);
    // A cancelled dialog gives an empty list, so the path falls back to '' and canceled follows
    // from that. Paths after the first are dropped.
    const [filePath = ''] = await dialogAnswers.ask('save', options, (signal) => showFiles('save', options, owner, signal));
    return { canceled: filePath === '', filePath };
  },

  async showMessageBox(...args: Arguments<MessageBoxOptions>): Promise<MessageBoxReturnValue> {
    const { owner, options } = split(args);
    // The outcome already has the two fields that Electron's result needs, response and
    // checkboxChecked, so it is passed on unchanged.
    return dialogAnswers.ask('message', options, (signal) => showMessage(options, owner, signal));
  },

  // Returns at once, without waiting for the box to be closed.
  showErrorBox(title: string, content: string): void {
    console.error(`${title}\n${content}`);
    const shown = dialog.showMessageBox({ type: 'error', message: title, detail: content });
    // It already stands in the log when no window can be shown.
    shown.catch(() => undefined);
  },
};
