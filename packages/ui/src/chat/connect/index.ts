export * from './app-logo';
export * from './apps';
export * from './banner';
export * from './popup';
