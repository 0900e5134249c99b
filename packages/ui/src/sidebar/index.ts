export * from './account-menu';
export { FolderChip, pathTip } from './folder-chip';
export { FolderChipMenu } from './folder-menu';
export * from './session-code';
export { Sidebar } from './sidebar';
export { TodoList } from './todo-list';
export type * from './types';
export { useRename } from './use-rename';
