export * from './account';
export * from './events';
export * from './folder-name';
export * from './host-channels';
export * from './product';
export * from './records';
export * from './runtime-channels';
export * from './settings-file';
