export { Composer } from './composer';
export * from './model-menu';
export * from './picker';
export * from './queue-bar';
export type * from './types';
