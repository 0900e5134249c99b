export * from './chat/copy-text';
export * from './chat/drafts';
export * from './folder-colors';
export * from './icon';
export * from './icon-button';
export * from './popover';
export * from './rows';
export * from './strings';
