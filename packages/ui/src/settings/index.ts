export * from './percent';
export * from './shell';
export * from './usage';
