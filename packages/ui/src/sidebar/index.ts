export * from './account-menu';
export { FolderChip } from './folder-chip';
export * from './session-code';
export { Sidebar } from './sidebar';
export { TodoList } from './todo-list';
export type * from './types';
export { useRename } from './use-rename';
