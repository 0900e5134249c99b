export { AccountActionCard } from './account-action-card';
export { EngineBanner } from './engine-banner';
export { HeaderFolderChip } from './folder-chip';
export { Topbar } from './top-bar';
