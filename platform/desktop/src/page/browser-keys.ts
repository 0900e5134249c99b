// Which keys are commands of the browser, in every page of this layer.

/** With Control these edit text; anything else would reach a command of the browser. */
const EDITING = /^(Key[ACVXYZ]|Arrow.*|Home|End|Backspace|Delete|Insert|Enter|Tab)$/;
/** With Shift as well, Control+C and Control+Delete are the browser's. */
const EDITING_SHIFTED = /^(Key[VZ]|Arrow.*|Home|End|Backspace|Enter|Tab)$/;

/** Opens the browser's list of processes. */
export const isTaskManager = ({ key, shiftKey }: KeyboardEvent) => shiftKey && key === 'Escape';

/** Would go on to the browser's own commands. Alt alone writes characters on many keyboards, but with an arrow it would go through the history. */
export function reachesBrowser(event: KeyboardEvent): boolean {
  const { key, code, ctrlKey, metaKey, altKey, shiftKey } = event;
  if (ctrlKey || metaKey) return !(shiftKey ? EDITING_SHIFTED : EDITING).test(code);
  return /^F\d+$/.test(key) || (altKey && /^Arrow(Left|Right)$/.test(code)) || isTaskManager(event);
}
