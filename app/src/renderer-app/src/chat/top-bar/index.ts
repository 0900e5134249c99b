export { AccountActionCard } from './account-action-card';
export { EngineBanner } from './engine-banner';
export { Topbar } from './top-bar';
