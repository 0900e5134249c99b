export { isHarnessNote, lastPersonMessage, ownWords } from './person-text';
export { createRowBuilder } from './rows';
