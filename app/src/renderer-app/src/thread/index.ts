export { lastTurnWebFile } from './files';
export { applyLive, isPending, keepLive, type LiveMessage } from './live';
export { isHarnessNote, lastPersonMessage, ownWords, userVisibleText } from './person-text';
export { buildRows, createRowBuilder, type RowOptions } from './rows';
