export { Composer } from './composer';
export * from './model-menu';
export * from './picker';
export * from './queue-bar';
export { QuoteChip } from './quote-chip';
export type * from './types';
