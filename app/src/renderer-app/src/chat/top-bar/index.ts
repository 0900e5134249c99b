export { AccountActionCard } from './account-action-card';
export { EngineBanner, UnsavedBanner } from './engine-banner';
export { Topbar } from './top-bar';
