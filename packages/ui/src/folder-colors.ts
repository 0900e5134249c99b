/** The colours a project folder can carry, in the order its menu offers them. Each is drawn from `--folder-<name>`. */
export const FOLDER_COLORS = ['red', 'orange', 'amber', 'yellow', 'lime', 'green', 'teal', 'cyan', 'blue', 'indigo', 'purple', 'pink'] as const;
export type FolderColor = (typeof FOLDER_COLORS)[number];
