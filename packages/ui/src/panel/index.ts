export * from './deck-card';
export * from './deck-slideshow';
export * from './deck-texts';
export * from './phone-frame';
export * from './preview-panel';
export { Separator } from './separator';
export * from './video-card';
export * from './video-viewer';
